/*
 * Turns login answers, pushes and fetched lists into one table of streams, m_list, and tells the
 * application what changed. OnLoginAnswer parks the login's list until BeginWithLoginList or
 * ReportLoginList takes it over; OnPush then applies single changes to the table. When a push or a
 * heartbeat doesn't fit m_seq, GetServerStreamList fetches the whole list, and
 * StreamUpdateCallback compares it with m_list to find what to report. One fetch runs at a time,
 * guarded by m_isQuerying, and m_query tells its answer from late ones. The state is updated
 * before the application is called, because a callback may end the current stay.
 */
#include "room/room_streams.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr size_t kMaxStreamID = 511;
constexpr int kListCommand = 2004;
constexpr unsigned kRetryMs = 2000;  // doubled with every failure
constexpr int kMaxRetries = 4;       // then the heartbeats ask
// Changes that are reported together. Those of a whole list would take over 60 MB at once.
constexpr size_t kMaxReported = 1000;

// Streams without versions are always taken.
bool IsNewer(const StreamInfo& pushed, const StreamInfo& known) {
    // Known version 3: a pushed 4 is taken, a repeated 3 or a pushed 0 is not. With 0 on both
    // sides there is nothing to compare, so the push wins.
    return pushed.version > known.version || (pushed.version == 0 && known.version == 0);
}

// What the log says of each kind of push.
struct PushTexts {
    // OnPush passes these as format strings, so their conversions must match its arguments: three
    // ints here, two ints for a gap, then a C string and an int.
    const char* received;
    const char* gap;
    const char* done;
};
constexpr PushTexts kAddedTexts = {
    "[OnRecvStreamAddedMsg] current %d, server %d, streamInfoSize %d",
    "[OnRecvStreamAddedMsg] seq is not same, current is %d, server is %d",
    "[OnRecvStreamAddedMsg] roomID %s, AddedSize %d"};
constexpr PushTexts kDeletedTexts = {
    "[OnRecvStreamDeletedMsg] current %d, server %d, streamInfoSize %d",
    "[OnRecvStreamDeletedMsg] seq is not same, current is %d, server is %d",
    "[OnRecvStreamDeletedMsg] roomID %s, deletedSize %d"};
constexpr PushTexts kUpdatedTexts = {
    "[OnRecvStreamUpdateMsg] current %d, server %d, streamInfoSize %d",
    "[OnRecvStreamUpdateMsg] seq is not same, current is %d, server is %d",
    "[OnRecvStreamUpdateMsg] roomID %s, info size %d"};

// Removes the user's streams from the list and returns them.
StreamList TakeOwn(StreamList& streams, const std::string& userID) {
    // The order within both groups survives: A, own1, B, own2 becomes A, B, own1, own2, and first
    // points at own1.
    const auto first = std::stable_partition(
        streams.begin(), streams.end(), [&](const StreamInfo& s) { return s.userID != userID; });
    // The own streams have to be moved out before the erase, which destroys that tail.
    StreamList own(std::make_move_iterator(first), std::make_move_iterator(streams.end()));
    streams.erase(first, streams.end());
    return own;
}

}  // namespace

StreamList ReadStreams(const AV::CVumoJson& list, const StreamReading& reading) {
    StreamList streams;
    const unsigned count = list.GetArraySize();
    // The limit counts the streams that were kept, so unusable entries don't use up room in the
    // table.
    for (unsigned i = 0; i < count && streams.size() < StreamTable::kMaxStreams; ++i) {
        const AV::CVumoJson item = list[i];
        StreamInfo stream{
            .userID = ReadText(item["id_name"]),
            .userName = ReadText(item["nick_name"]),
            .streamID = ReadText(item["stream_id"]),
            .streamGID = ReadText(item["stream_sid"]),
            .extraInfo = ReadText(item["extra_info"]),
            .createTime = item["create_time"].GetUInt64(),
        };
        if (reading.hasTitles) stream.title = ReadText(item["title"]);
        if (reading.hasVersions) stream.version = item["stream_ver"].GetInt();
        // The stream ID is the key for all later lookups, so an entry without one can't be
        // followed. An ID of 511 bytes is kept, one of 512 drops the stream. In a push, a dropped
        // entry also makes the count fall short, which leads to a fetch of the whole list.
        if (!stream.userID.empty() && !stream.streamID.empty() &&
            stream.streamID.size() <= kMaxStreamID)
            streams.push_back(std::move(stream));
    }
    if (streams.size() < count)
        TV_LOG(ESYSLOG_ERROR,
               "[ReadStreams] %zu of %u streams are left out: no user, no ID, an ID of more than "
               "%zu bytes, or more than %zu streams",
               count - streams.size(), count, kMaxStreamID, StreamTable::kMaxStreams);
    return streams;
}

// A user ID that is too long leaves only its own field empty: the stream can still be recorded.
VumoStreamInfo MakeStreamInfo(const StreamInfo& stream) {
    VumoStreamInfo info;
    CopyText(info.userID, stream.userID);
    CopyText(info.userName, stream.userName);
    CopyText(info.streamID, stream.streamID);
    CopyText(info.extraInfo, stream.extraInfo);
    info.createTime = stream.createTime;
    return info;
}

void RoomStreams::Reset() {
    // The query is forgotten as well, or a late answer would fill the emptied table again.
    m_list.Clear();
    ForgetQuery();
}

void RoomStreams::GetCurrentStreamList() {
    // A refusal still reaches the application through the same callback, with the error and no
    // list.
    if (const int error = Refuse("GetCurrentStreamList"))
        return m_room.callbacks.OnGetCurrentStreamList(error, nullptr, 0u, nullptr);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetCurrentStreamList]");
    const std::string roomID = m_room.info.session.roomID;
    // The callback gets copies of the list and the room ID, so it may change either without
    // pulling the data from under itself.
    const auto array = MakeStreamInfoArray(m_list);
    m_room.callbacks.OnGetCurrentStreamList(0, array.data(), unsigned(array.size()),
                                            roomID.c_str());
}

// --- Login ---

void RoomStreams::OnLoginAnswer(const AV::CVumoJson& data) {
    // The list waits here until the login is complete, while m_seq counts from the login's number
    // at once.
    m_loginList = ReadStreams(data["stream_info"], {.hasVersions = true});
    m_seq = data["stream_seq"].GetInt();
}

StreamList RoomStreams::TakeOwnOfLoginList() {
    return TakeOwn(m_loginList, m_room.setting.GetUserID());
}

StreamList RoomStreams::BeginWithLoginList() {
    // Own streams must be taken out first: what is left in m_loginList becomes the table, without
    // any report.
    StreamList own = TakeOwnOfLoginList();
    m_list = StreamTable(std::exchange(m_loginList, {}));
    return own;
}

void RoomStreams::ReportLoginList() {
    // Unlike BeginWithLoginList, this compares with the table from before the login, so the
    // application hears just the differences.
    StreamUpdateCallback(std::exchange(m_loginList, {}));
}

// --- The whole list ---

void RoomStreams::ForgetQuery() {
    KillTimer(kAllTimers);
    m_isQuerying = false;
    m_failures = 0;
    // An answer still under way carries the old number, say 5 against 6 now, and is dropped when
    // it comes.
    ++m_query;
}

void RoomStreams::OnHeartBeat(const AV::CVumoJson& data) {
    const int seq = int(data["stream_seq"].GetUInt());
    // A number of 0 is ignored. During a fetch nothing is done either, since the list under way
    // brings its own number.
    if (seq == 0 || seq == m_seq || m_isQuerying) return;
    // A push was missed.
    TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] request seq %d, current seq %d", m_seq, seq);
    GetServerStreamList();
}

void RoomStreams::GetServerStreamList() {
    if (!m_room.IsLoggedIn()) {
        TV_LOG(ESYSLOG_ERROR, "[GetServerStreamList] is not login");
        return;
    }
    if (m_isQuerying) {
        TV_LOG(ESYSLOG_ERROR, "[GetServerStreamList] is querying");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetServerStreamList]");
    // A retry may still be waiting when a push or heartbeat starts this fetch, which makes it
    // needless.
    KillTimer(kAllTimers);
    // The answer is judged by these two: whether m_seq moved during the fetch, and whether a push
    // was missed meanwhile.
    m_seqBeforeQuery = m_seq;
    m_seqMissed = 0;
    m_isQuerying = true;
    m_room.Ask({.path = "/tivora/stream",
                .name = "GetCurrentStreamList",
                .answerText = "[GetCurrentStreamList] error: %u, rsp: %s",
                .members = {{"push_subcmd", kListCommand}},
                .uploadStatistics = true,
                .staleText = "Error on Stream seq"},
               [this, query = ++m_query](RoomAnswer& answer) {
                   if (query == m_query) OnGetCurrentStreamList(answer);
               });
}

void RoomStreams::OnGetCurrentStreamList(RoomAnswer& answer) {
    // Cleared before anything else, because the paths below may start the next fetch, which is
    // refused while this is set.
    m_isQuerying = false;
    const AV::CVumoJson contents = AnswerContents(answer);
    AV::CVumoJson list;
    // A success whose list can't be read becomes an error, so that it is retried and doesn't pass
    // for an empty room.
    if (answer.result == 0 && !ReadList(contents, "stream_info", "stream_seq", list))
        answer.result = kUnreadableAnswer;
    const std::string roomID = answer.data["room_id"].GetStdString();
    // An answer that names no room is accepted; one that names another room counts as a failure,
    // even with result 0.
    if (answer.result != 0 || (!roomID.empty() && roomID != m_room.info.session.roomID)) {
        if (answer.result == 0) {
            TV_LOG(ESYSLOG_ERROR, "[CheckSafeCallback] roomId is not equal");
        } else {
            TV_LOG(ESYSLOG_ERROR, "[OnGetCurrentStreamList] errorCode %d", answer.result);
        }
        // The shift gives waits of 2, 4, 8 and 16 seconds. The fifth failure in a row sets no
        // timer.
        if (m_failures < kMaxRetries) SetTimer(kRetryMs << m_failures++, 1, true);
        return;
    }
    m_failures = 0;
    StreamList streams = ReadStreams(list, {});
    // Say m_seq was 10 when the fetch began and a push has made it 12: a list numbered 11 is
    // dropped and fetched again. Had m_seq stayed 10, even a list numbered 9 would be taken, as
    // nothing was applied in between.
    const int seq = contents["stream_seq"].GetInt();
    TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentStreamList] vecStreamList %zu, seq %d, m_streamSeq %d",
           streams.size(), seq, m_seq);
    // A push overtook the list, which would take back what that one told.
    if (seq < m_seq && m_seq != m_seqBeforeQuery) return GetServerStreamList();
    m_seq = seq;
    // Else the change would stay unknown until another one or the next heartbeat.
    if (seq < m_seqMissed) GetServerStreamList();
    // Comes last because it calls the application; the count and any new fetch are settled by
    // then.
    StreamUpdateCallback(std::move(streams));
}

void RoomStreams::StreamUpdateCallback(StreamList streams) {
    const std::string self = m_room.setting.GetUserID();
    // Own streams are not reported as added, and they don't enter the table from a list.
    TakeOwn(streams, self);

    StreamTable listed(std::move(streams));
    StreamList added, deleted, updated;
    for (const StreamInfo& stream : listed)
        if (!m_list.Find(stream.streamID)) added.push_back(stream);
    for (const StreamInfo& before : m_list) {
        const StreamInfo* now = listed.Find(before.streamID);
        if (!now) {
            // This user's streams were just taken out of the new list, so their absence says
            // nothing about a deletion.
            if (before.userID != self) deleted.push_back(before);
        } else if (now->extraInfo != before.extraInfo) {
            updated.push_back(*now);
        }
    }
    // Replaced before the reports, so that an application that asks for the list from a callback
    // gets the new one.
    m_list = std::move(listed);
    TV_LOG(ESYSLOG_NOTICE,
           "[StreamUpdateCallback] addStreams %zu, deletedStreams %zu, updateStreamd %zu",
           added.size(), deleted.size(), updated.size());

    // Each report may lead the application to leave the room. Once the stay differs, the remaining
    // changes belong to a room that is over and are dropped.
    const uint64_t stay = m_room.stay;
    Report(kStreamAdded, added);
    if (stay == m_room.stay) Report(kStreamDeleted, deleted);
    if (stay == m_room.stay) ReportInfo(updated);
}

void RoomStreams::Report(VumoStreamUpdateType type, const StreamList& streams) {
    const std::string roomID = m_room.info.session.roomID;
    const uint64_t stay = m_room.stay;
    for (size_t at = 0; at < streams.size() && stay == m_room.stay; at += kMaxReported) {
        // 2,500 streams go out as 1,000, 1,000 and 500. An empty list makes no call at all.
        const auto part = std::span(streams).subspan(at);
        const auto array = MakeStreamInfoArray(part.first(std::min(part.size(), kMaxReported)));
        m_room.callbacks.OnRecvStreamUpdated(type, array.data(), unsigned(array.size()),
                                             roomID.c_str());
    }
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
    const PushTexts& texts = command == kPushStreamAdded     ? kAddedTexts
                             : command == kPushStreamDeleted ? kDeletedTexts
                                                             : kUpdatedTexts;
    const StreamList streams =
        ReadStreams(push["stream_info"], {.hasVersions = true, .hasTitles = false});
    const int seq = push["stream_seq"].GetInt();
    TV_LOG(ESYSLOG_NOTICE, texts.received, m_seq, seq, int(streams.size()));
    // Each stream in a push counts as one change: with m_seq 7, a push of two streams must be
    // numbered 9. A 10 means that something was missed. The sum is made in 64 bits so that it
    // can't overflow near the largest int.
    if (int64_t{m_seq} + int64_t(streams.size()) != seq) {
        TV_LOG(ESYSLOG_ERROR, texts.gap, m_seq, seq);
        // The fetch under way may have been answered before this change, and the call below does
        // nothing while it runs. If m_seqMissed is 14 and the list comes with 12, the list is
        // fetched once more.
        if (m_isQuerying) m_seqMissed = std::max(m_seqMissed, seq);
        GetServerStreamList();
        return true;
    }
    // Set before the change is applied, because applying it can call the application. The count
    // moves on even if all the streams turn out to be old.
    m_seq = seq;
    // Copied now, as the session may have changed by the time the last log line is written.
    const std::string roomID = m_room.info.session.roomID;
    const size_t count = command == kPushStreamAdded     ? OnAdded(streams)
                         : command == kPushStreamDeleted ? OnDeleted(streams)
                                                         : OnUpdated(streams);
    TV_LOG(ESYSLOG_NOTICE, texts.done, roomID.c_str(), int(count));
    return true;
}

size_t RoomStreams::OnAdded(const StreamList& streams) {
    const std::string self = m_room.setting.GetUserID();
    StreamList added;
    for (const StreamInfo& pushed : streams) {
        if (pushed.userID == self) continue;
        // A stream that is already listed is refreshed in place if the push is newer, and it is
        // then reported as added again.
        if (StreamInfo* known = m_list.Find(pushed.streamID)) {
            if (!IsNewer(pushed, *known)) continue;
            known->version = pushed.version;
            known->title = pushed.title;
            known->extraInfo = pushed.extraInfo;
            known->streamGID = pushed.streamGID;
        } else if (m_list.Add(pushed)) {
            TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamAddedMsg] add stream: %s, user: %s",
                   pushed.streamID.c_str(), pushed.userID.c_str());
        } else {
            TV_LOG(ESYSLOG_ERROR, "[OnRecvStreamAddedMsg] the room has too many streams");
            // Once the table takes no more, the rest of the push is neither listed nor reported.
            break;
        }
        added.push_back(pushed);
    }
    Report(kStreamAdded, added);
    return added.size();
}

size_t RoomStreams::OnDeleted(const StreamList& streams) {
    size_t count = 0;
    for (const StreamInfo& pushed : streams) {
        const StreamInfo* known = m_list.Find(pushed.streamID);
        // A deletion that is older than the known stream must not remove it: version 2 leaves a
        // stream of version 3 in place.
        if (!known || !IsNewer(pushed, *known)) continue;
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamDeletedMsg] delete stream: %s, user: %s",
               pushed.streamID.c_str(), pushed.userID.c_str());
        m_list.Remove(pushed.streamID);
        ++count;
    }
    if (count) Report(kStreamDeleted, streams);
    return count;
}

size_t RoomStreams::OnUpdated(const StreamList& streams) {
    bool isChanged = false;
    for (const StreamInfo& pushed : streams) {
        StreamInfo* known = m_list.Find(pushed.streamID);
        // An update never adds a stream: one that isn't in the table is passed over.
        if (!known || !IsNewer(pushed, *known)) continue;
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvStreamUpdateMsg] update stream: %s, user: %s",
               pushed.streamID.c_str(), pushed.userID.c_str());
        known->extraInfo = pushed.extraInfo;
        known->version = pushed.version;
        isChanged = true;
    }
    if (isChanged) ReportInfo(streams);
    return streams.size();
}

}  // namespace VUMO::ROOM
