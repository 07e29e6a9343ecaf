// Follows the streams that the other users publish. The service counts every change: a push that
// fits the count is applied, and everything else is answered by fetching the whole list.
#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "base/log.h"
#include "room/public_records.h"
#include "room/room_show.h"

namespace VUMO::ROOM {
namespace {

// Keeps m_streamList in step with the service and tells the application what changed through
// m_callbackCenter. A push goes through AcceptStreamPush, which compares its number with
// m_streamSeq; if they fit, the handler changes the list and reports. If not, GetServerStreamList
// asks for the list, and its answer passes through OnGetCurrentStreamList into
// StreamUpdateCallback, which works out the differences itself. m_isQueryingStreamList allows one
// fetch at a time. In the push handlers, versions decide whether a pushed stream may change the
// known one.
constexpr char kTag[] = "RoomShow";

using StreamIndex = std::unordered_map<std::string, size_t>;

// Position of each stream; the first one counts when the service repeats itself.
StreamIndex IndexOf(const std::vector<StreamInfo>& streams) {
    StreamIndex index;
    for (size_t i = 0; i < streams.size(); ++i) index.emplace(streams[i].streamID, i);
    return index;
}

// The pointer leads into the vector, so it is good until the vector grows or shrinks. The index
// has to belong to the same vector in its present order, or the position is another stream's.
StreamInfo* Find(std::vector<StreamInfo>& streams, const StreamIndex& index,
                 const std::string& streamID) {
    const auto known = index.find(streamID);
    return known == index.end() ? nullptr : &streams[known->second];
}

// Streams without versions are always taken.
bool IsNewer(const StreamInfo& pushed, const StreamInfo& known) {
    // Known version 3 gives way to 4 but not to 3 or 0, while 0 against 0 passes.
    return pushed.version > known.version || (pushed.version == 0 && known.version == 0);
}

void LogStream(const char* what, const StreamInfo& stream) {
    TV_LOG(ESYSLOG_NOTICE, "%s stream: %s, user: %s", what, stream.streamID.c_str(),
           stream.userID.c_str());
}

}  // namespace

// Answers from the list kept here, without asking the service, and calls back before it returns.
// Without a login the application gets both an error callback and false.
bool VumoRoomShow::GetCurrentStreamList() {
    if (m_state != State::LoggedIn) {
        TV_LOG(ESYSLOG_ERROR, "[GetCurrentStreamList] is not login");
        m_callbackCenter->OnGetCurrentStreamList(kRoomNotLoggedIn, nullptr, 0u, nullptr);
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetCurrentStreamList]");
    const std::string roomID = m_roomInfo.session.roomID;
    const auto streams = MakeStreamInfoArray(m_streamList);
    m_callbackCenter->OnGetCurrentStreamList(0, streams.data(), streams.size(), roomID.c_str());
    return true;
}

void VumoRoomShow::GetServerStreamList() {
    if (m_state != State::LoggedIn || m_isQueryingStreamList) {
        TV_LOG(ESYSLOG_ERROR, "[GetServerStreamList] is %s",
               m_isQueryingStreamList ? "querying" : "not login");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetServerStreamList]");
    // Taken before the request goes out: if m_streamSeq differs from it when the answer comes, a
    // push was accepted in between.
    m_streamSeqBeforeQuery = m_streamSeq;
    // The flag takes over what the client returns, so a request that it turns down with false
    // doesn't block the next one.
    m_isQueryingStreamList = m_roomClient->GetCurrentStreamList();
}

void VumoRoomShow::OnGetCurrentStreamList(int code, StreamListRsp& rsp) {
    // Cleared ahead of the checks, since an answer that fails them would otherwise leave the flag
    // set and later fetches refused.
    m_isQueryingStreamList = false;
    if (!CheckSafeCallback(rsp.roomID, code)) return;
    if (code != 0) {
        TV_LOG(ESYSLOG_ERROR, "[OnGetCurrentStreamList] errorCode %d", code);
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentStreamList] vecStreamList %zu, seq %d, m_streamSeq %d",
           rsp.streams.size(), rsp.streamSeq, m_streamSeq);
    // A push overtook the list, which would take back what that one told.
    if (rsp.streamSeq < m_streamSeq && m_streamSeq != m_streamSeqBeforeQuery)
        return GetServerStreamList();
    // Example: the fetch starts at 5, a push makes it 6, and a list numbered 5 is fetched again.
    // Without that push a lower number is taken over as it is.
    m_streamSeq = rsp.streamSeq;
    StreamUpdateCallback(rsp.streams);
}

void VumoRoomShow::StreamUpdateCallback(std::vector<StreamInfo>& streams) {
    const std::string self = m_setting.GetUserID();
    std::erase_if(streams, [&](const StreamInfo& stream) { return stream.userID == self; });

    // Known a and b against listed b and c: c is added, a deleted, and b updated if its extra info
    // differs.
    std::vector<StreamInfo> added, deleted, updated;
    const StreamIndex known = IndexOf(m_streamList);
    for (const StreamInfo& stream : streams)
        if (!known.contains(stream.streamID)) added.push_back(stream);
    const StreamIndex listed = IndexOf(streams);
    for (const StreamInfo& before : m_streamList) {
        const StreamInfo* now = Find(streams, listed, before.streamID);
        if (!now) {
            if (before.userID != self) deleted.push_back(before);
        } else if (now->extraInfo != before.extraInfo) {
            // Extra info alone makes an update. A new title or version gets into the kept list
            // without a report.
            updated.push_back(*now);
        }
    }
    // Comes after the comparison, which needs the old list, and before the reports, so that the
    // application finds the new list if it asks during a callback.
    m_streamList = std::move(streams);
    TV_LOG(ESYSLOG_NOTICE,
           "[StreamUpdateCallback] addStreams %zu, deletedStreams %zu, updateStreamd %zu",
           added.size(), deleted.size(), updated.size());

    const std::string roomID = m_roomInfo.session.roomID;
    const auto report = [&](VumoStreamUpdateType type, const std::vector<StreamInfo>& changed) {
        if (changed.empty()) return;
        const auto array = MakeStreamInfoArray(changed);
        m_callbackCenter->OnRecvStreamUpdated(type, array.data(), array.size(), roomID.c_str());
    };
    report(kStreamAdded, added);
    report(kStreamDeleted, deleted);
    if (updated.empty()) return;
    const auto array = MakeStreamInfoArray(updated);
    m_callbackCenter->OnRecvStreamInfoUpdated(array.data(), array.size(), roomID.c_str());
}

bool VumoRoomShow::AcceptStreamPush(const char* name, const std::vector<StreamInfo>& streams,
                                    const std::string& roomID, int streamSeq) {
    if (!CheckSafeCallback(roomID)) return false;
    TV_LOG(ESYSLOG_NOTICE, "[%s] current %d, server %d, streamInfoSize %zu", name, m_streamSeq,
           streamSeq, streams.size());
    // Each pushed stream counts as one: at 10, a push of two streams has to carry 12, and 13 means
    // that a change was missed. The sum is 64 bits wide so that it can't overflow an int.
    if (int64_t{m_streamSeq} + static_cast<int64_t>(streams.size()) != streamSeq) {
        TV_LOG(ESYSLOG_ERROR, "[%s] seq is not same, current is %d, server is %d", name,
               m_streamSeq, streamSeq);
        GetServerStreamList();
        return false;
    }
    // The number moves on for the whole push, even for streams that the handler then skips,
    // because the service counted them too.
    m_streamSeq = streamSeq;
    return true;
}

void VumoRoomShow::OnRecvStreamAddedMsg(const std::vector<StreamInfo>& streams,
                                        const std::string& roomID, int streamSeq) {
    if (!AcceptStreamPush("OnRecvStreamAddedMsg", streams, roomID, streamSeq)) return;
    const std::string self = m_setting.GetUserID();
    StreamIndex index = IndexOf(m_streamList);
    std::vector<StreamInfo> added;
    for (const StreamInfo& pushed : streams) {
        if (pushed.userID == self) continue;
        // A known stream that is pushed as added again serves as an update, and if it is newer it
        // is reported as added too.
        if (StreamInfo* known = Find(m_streamList, index, pushed.streamID)) {
            if (!IsNewer(pushed, *known)) continue;
            known->version = pushed.version;
            known->title = pushed.title;
            known->extraInfo = pushed.extraInfo;
            known->streamGID = pushed.streamGID;
        } else {
            LogStream("[OnRecvStreamAddedMsg] add", pushed);
            // This is the position it is about to get. With the entry, a second copy in the same
            // push is found and has to pass the version check.
            index.emplace(pushed.streamID, m_streamList.size());
            m_streamList.push_back(pushed);
        }
        added.push_back(pushed);
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamAddedMsg] roomID %s, AddedSize %zu", roomID.c_str(),
           added.size());
    if (added.empty()) return;
    const auto array = MakeStreamInfoArray(added);
    m_callbackCenter->OnRecvStreamUpdated(kStreamAdded, array.data(), array.size(), roomID.c_str());
}

void VumoRoomShow::OnRecvStreamDeletedMsg(const std::vector<StreamInfo>& streams,
                                          const std::string& roomID, int streamSeq) {
    if (!AcceptStreamPush("OnRecvStreamDeletedMsg", streams, roomID, streamSeq)) return;
    const StreamIndex index = IndexOf(m_streamList);
    // The views point into the push, which stays unchanged to the end. Views into m_streamList
    // would break when erase_if moves its elements.
    std::unordered_set<std::string_view> deleted;
    for (const StreamInfo& pushed : streams) {
        const StreamInfo* known = Find(m_streamList, index, pushed.streamID);
        if (!known || !IsNewer(pushed, *known)) continue;
        if (deleted.insert(pushed.streamID).second)
            LogStream("[OnRecvStreamDeletedMsg] delete", pushed);
    }
    // Erased after the loop because the positions in the index would shift with each removal.
    std::erase_if(m_streamList,
                  [&](const StreamInfo& stream) { return deleted.contains(stream.streamID); });
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamDeletedMsg] roomID %s, deletedSize %zu", roomID.c_str(),
           deleted.size());
    if (deleted.empty()) return;
    const auto array = MakeStreamInfoArray(streams);
    m_callbackCenter->OnRecvStreamUpdated(kStreamDeleted, array.data(), array.size(),
                                          roomID.c_str());
}

void VumoRoomShow::OnRecvStreamUpdateMsg(const std::vector<StreamInfo>& streams,
                                         const std::string& roomID, int streamSeq) {
    if (!AcceptStreamPush("OnRecvStreamUpdateMsg", streams, roomID, streamSeq)) return;
    const StreamIndex index = IndexOf(m_streamList);
    bool changed = false;
    for (const StreamInfo& pushed : streams) {
        StreamInfo* known = Find(m_streamList, index, pushed.streamID);
        if (!known || !IsNewer(pushed, *known)) continue;
        LogStream("[OnRecvStreamUpdateMsg] update", pushed);
        // An update replaces extra info and version; the title and streamGID stay as they were.
        known->extraInfo = pushed.extraInfo;
        known->version = pushed.version;
        changed = true;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamUpdateMsg] roomID %s, info size %zu", roomID.c_str(),
           streams.size());
    if (!changed) return;
    const auto array = MakeStreamInfoArray(streams);
    m_callbackCenter->OnRecvStreamInfoUpdated(array.data(), array.size(), roomID.c_str());
}

}  // namespace VUMO::ROOM
