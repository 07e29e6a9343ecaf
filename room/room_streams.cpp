#include "room/room_streams.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr size_t kMaxStreamID = 511;
constexpr int kListCommand = 2004;

using StreamIndex = std::unordered_map<std::string, size_t>;

// Position of each stream; the first one counts when the service repeats itself.
StreamIndex IndexOf(const StreamList& streams) {
    StreamIndex index;
    for (size_t i = 0; i < streams.size(); ++i) index.emplace(streams[i].streamID, i);
    return index;
}

StreamInfo* Find(StreamList& streams, const StreamIndex& index, const std::string& streamID) {
    const auto known = index.find(streamID);
    return known == index.end() ? nullptr : &streams[known->second];
}

// Streams without versions are always taken.
bool IsNewer(const StreamInfo& pushed, const StreamInfo& known) {
    return pushed.version > known.version || (pushed.version == 0 && known.version == 0);
}

void LogStream(const char* what, const StreamInfo& stream) {
    TV_LOG(ESYSLOG_NOTICE, "%s stream: %s, user: %s", what, stream.streamID.c_str(),
           stream.userID.c_str());
}

// Removes the user's streams from the list and returns them.
StreamList TakeOwn(StreamList& streams, const std::string& userID) {
    const auto first = std::stable_partition(
        streams.begin(), streams.end(), [&](const StreamInfo& s) { return s.userID != userID; });
    StreamList own(std::make_move_iterator(first), std::make_move_iterator(streams.end()));
    streams.erase(first, streams.end());
    return own;
}

}  // namespace

StreamList ReadStreams(const AV::CVumoJson& list, const StreamReading& reading) {
    StreamList streams;
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const AV::CVumoJson item = list[i];
        StreamInfo stream{
            .userID = item["id_name"].GetStdString(),
            .userName = item["nick_name"].GetStdString(),
            .streamID = item["stream_id"].GetStdString(),
            .streamGID = item["stream_sid"].GetStdString(),
            .extraInfo = item["extra_info"].GetStdString(),
            .createTime = item["create_time"].GetUInt64(),
        };
        if (reading.hasTitles) stream.title = item["title"].GetStdString();
        if (reading.hasVersions) stream.version = item["stream_ver"].GetInt();
        if (!stream.userID.empty() && stream.userID.size() <= reading.maxUserID &&
            !stream.streamID.empty() && stream.streamID.size() <= kMaxStreamID)
            streams.push_back(std::move(stream));
    }
    return streams;
}

std::vector<VumoStreamInfo> MakeStreamInfoArray(const StreamList& streams) {
    return MakeArray<VumoStreamInfo>(streams, [](VumoStreamInfo& to, const StreamInfo& from) {
        CopyText(to.streamID, from.streamID);
        CopyText(to.extraInfo, from.extraInfo);
        to.createTime = from.createTime;
    });
}

void RoomStreams::Reset() {
    m_list.clear();
    m_isQuerying = false;
    ++m_query;
}

void RoomStreams::GetCurrentStreamList() {
    if (const int error = Refuse("GetCurrentStreamList"))
        return m_room.callbacks.OnGetCurrentStreamList(error, nullptr, 0u, nullptr);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetCurrentStreamList]");
    const std::string roomID = m_room.info.session.roomID;
    const auto array = MakeStreamInfoArray(m_list);
    m_room.callbacks.OnGetCurrentStreamList(0, array.data(), unsigned(array.size()),
                                            roomID.c_str());
}

// --- Login ---

// The login brings a list: nothing that waits for one may go on.
void RoomStreams::OnLoginSent() {
    m_isQuerying = false;
    ++m_query;
}

void RoomStreams::OnLoginAnswer(const AV::CVumoJson& data) {
    m_loginList = ReadStreams(data["stream_info"], {.hasVersions = true});
    m_seq = data["stream_seq"].GetInt();
}

StreamList RoomStreams::TakeOwnOfLoginList() {
    return TakeOwn(m_loginList, m_room.setting.GetUserID());
}

StreamList RoomStreams::BeginWithLoginList() {
    StreamList own = TakeOwnOfLoginList();
    m_list = std::exchange(m_loginList, {});
    return own;
}

void RoomStreams::ReportLoginList() {
    StreamUpdateCallback(std::exchange(m_loginList, {}));
}

// --- The whole list ---

void RoomStreams::OnHeartBeat(const AV::CVumoJson& data) {
    const int seq = int(data["stream_seq"].GetUInt());
    if (seq == 0 || seq == m_seq || m_isQuerying) return;
    // A push was missed.
    TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] request seq %d, current seq %d", m_seq, seq);
    GetServerStreamList();
}

void RoomStreams::GetServerStreamList() {
    if (!m_room.IsLoggedIn() || m_isQuerying) {
        TV_LOG(ESYSLOG_ERROR, "[GetServerStreamList] is %s",
               m_isQuerying ? "querying" : "not login");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetServerStreamList]");
    m_seqBeforeQuery = m_seq;
    m_seqMissed = 0;
    m_isQuerying = true;
    m_room.Ask({.path = "/tivora/stream",
                .name = "GetCurrentStreamList",
                .members = {{"push_subcmd", kListCommand}},
                .uploadStatistics = true,
                .staleText = "Error on Stream seq"},
               [this, query = ++m_query](RoomAnswer& answer) {
                   if (query == m_query) OnGetCurrentStreamList(answer);
               });
}

void RoomStreams::OnGetCurrentStreamList(RoomAnswer& answer) {
    m_isQuerying = false;
    const AV::CVumoJson contents = AnswerContents(answer);
    AV::CVumoJson list;
    if (answer.result == 0 && !ReadList(contents, "stream_info", "stream_seq", list))
        answer.result = kUnreadableAnswer;
    const std::string roomID = answer.data["room_id"].GetStdString();
    if (answer.result != 0 || (!roomID.empty() && roomID != m_room.info.session.roomID)) {
        TV_LOG(ESYSLOG_ERROR, "[OnGetCurrentStreamList] errorCode %d, room %s", answer.result,
               roomID.c_str());
        return;
    }
    StreamList streams = ReadStreams(list, {});
    const int seq = contents["stream_seq"].GetInt();
    TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentStreamList] vecStreamList %zu, seq %d, m_streamSeq %d",
           streams.size(), seq, m_seq);
    // A push overtook the list, which would take back what that one told.
    if (seq < m_seq && m_seq != m_seqBeforeQuery) return GetServerStreamList();
    m_seq = seq;
    // Else the change would stay unknown until another one or the next heartbeat.
    if (seq < m_seqMissed) GetServerStreamList();
    StreamUpdateCallback(std::move(streams));
}

void RoomStreams::StreamUpdateCallback(StreamList streams) {
    const std::string self = m_room.setting.GetUserID();
    TakeOwn(streams, self);

    StreamList added, deleted, updated;
    const StreamIndex known = IndexOf(m_list);
    for (const StreamInfo& stream : streams)
        if (!known.contains(stream.streamID)) added.push_back(stream);
    const StreamIndex listed = IndexOf(streams);
    for (const StreamInfo& before : m_list) {
        const StreamInfo* now = Find(streams, listed, before.streamID);
        if (!now) {
            if (before.userID != self) deleted.push_back(before);
        } else if (now->extraInfo != before.extraInfo) {
            updated.push_back(*now);
        }
    }
    m_list = std::move(streams);
    TV_LOG(ESYSLOG_NOTICE,
           "[StreamUpdateCallback] addStreams %zu, deletedStreams %zu, updateStreamd %zu",
           added.size(), deleted.size(), updated.size());

    const uint64_t stay = m_room.stay;
    Report(kStreamAdded, added);
    if (stay == m_room.stay) Report(kStreamDeleted, deleted);
    if (stay == m_room.stay) ReportInfo(updated);
}

void RoomStreams::Report(VumoStreamUpdateType type, const StreamList& streams) {
    if (streams.empty()) return;
    const std::string roomID = m_room.info.session.roomID;
    const auto array = MakeStreamInfoArray(streams);
    m_room.callbacks.OnRecvStreamUpdated(type, array.data(), unsigned(array.size()),
                                         roomID.c_str());
}

void RoomStreams::ReportInfo(const StreamList& streams) {
    if (streams.empty()) return;
    const std::string roomID = m_room.info.session.roomID;
    const auto array = MakeStreamInfoArray(streams);
    m_room.callbacks.OnRecvStreamInfoUpdated(array.data(), unsigned(array.size()), roomID.c_str());
}

// --- Pushed changes ---

bool RoomStreams::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command != kPushStreamAdded && command != kPushStreamDeleted &&
        command != kPushStreamUpdated)
        return false;
    const StreamList streams = ReadStreams(
        push["stream_info"], {.maxUserID = kMaxUserID, .hasVersions = true, .hasTitles = false});
    const int seq = push["stream_seq"].GetInt();
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamMsg] %u, current %d, server %d, streamInfoSize %zu",
           command, m_seq, seq, streams.size());
    if (int64_t{m_seq} + int64_t(streams.size()) != seq) {
        TV_LOG(ESYSLOG_ERROR, "[OnRecvStreamMsg] seq is not same, current is %d, server is %d",
               m_seq, seq);
        if (m_isQuerying) m_seqMissed = std::max(m_seqMissed, seq);
        GetServerStreamList();
        return true;
    }
    m_seq = seq;
    if (command == kPushStreamAdded) {
        OnAdded(streams);
    } else if (command == kPushStreamDeleted) {
        OnDeleted(streams);
    } else {
        OnUpdated(streams);
    }
    return true;
}

void RoomStreams::OnAdded(const StreamList& streams) {
    const std::string self = m_room.setting.GetUserID();
    StreamIndex index = IndexOf(m_list);
    StreamList added;
    for (const StreamInfo& pushed : streams) {
        if (pushed.userID == self) continue;
        if (StreamInfo* known = Find(m_list, index, pushed.streamID)) {
            if (!IsNewer(pushed, *known)) continue;
            known->version = pushed.version;
            known->title = pushed.title;
            known->extraInfo = pushed.extraInfo;
            known->streamGID = pushed.streamGID;
        } else {
            LogStream("[OnRecvStreamAddedMsg] add", pushed);
            index.emplace(pushed.streamID, m_list.size());
            m_list.push_back(pushed);
        }
        added.push_back(pushed);
    }
    Report(kStreamAdded, added);
}

void RoomStreams::OnDeleted(const StreamList& streams) {
    const StreamIndex index = IndexOf(m_list);
    std::unordered_set<std::string> deleted;
    for (const StreamInfo& pushed : streams) {
        const StreamInfo* known = Find(m_list, index, pushed.streamID);
        if (!known || !IsNewer(pushed, *known)) continue;
        if (deleted.insert(pushed.streamID).second)
            LogStream("[OnRecvStreamDeletedMsg] delete", pushed);
    }
    std::erase_if(m_list, [&](const StreamInfo& s) { return deleted.contains(s.streamID); });
    if (!deleted.empty()) Report(kStreamDeleted, streams);
}

void RoomStreams::OnUpdated(const StreamList& streams) {
    const StreamIndex index = IndexOf(m_list);
    bool isChanged = false;
    for (const StreamInfo& pushed : streams) {
        StreamInfo* known = Find(m_list, index, pushed.streamID);
        if (!known || !IsNewer(pushed, *known)) continue;
        LogStream("[OnRecvStreamUpdateMsg] update", pushed);
        known->extraInfo = pushed.extraInfo;
        known->version = pushed.version;
        isChanged = true;
    }
    if (isChanged) ReportInfo(streams);
}

}  // namespace VUMO::ROOM
