/*
 * Queues requests for this user's streams and carries them through to a final answer. The
 * application's calls and Compare both end in AddTask, which appends to m_tasks and calls
 * SendTasks. OnAnswer finds the task by its sendSeq and either marks it for another try, which the
 * timer starts, or removes it, lets Apply bring m_own up to date, sends what waited and reports
 * the result. While the room isn't logged in tasks just gather, and OnReady sends them.
 */
#include "room/own_streams.h"

#include <algorithm>

#include "av/net/http_center.h"
#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr int kTooBusy = kServiceError | 201;
constexpr int kIllegalSession = kServiceError | 141;
constexpr int kExtraInfoCommand = 2003;

// On the way, because too much was asked for, or for a session that a newer one has replaced.
bool IsWorthRetrying(int error) {
    // Both ends are excluded: with T for kTransportError, T + 1 to 2T - 2 count as failures on the
    // way.
    const bool isTransport = error > kTransportError && error < 2 * kTransportError - 1;
    // The status is added to kHttpStatusError in such codes: kHttpStatusError + 503 gives 503
    // here, which is within the range retried below.
    const int status = error - BASE::kHttpStatusError;
    return isTransport || error == kTooBusy || error == kIllegalSession || error == kRoomNotSent ||
           error == kRoomTooManyRequests || (status >= 500 && status < 600);
}

bool Holds(const StreamList& streams, const std::string& streamID) {
    return std::any_of(streams.begin(), streams.end(),
                       [&](const StreamInfo& s) { return s.streamID == streamID; });
}

}  // namespace

// Waiting tasks are dropped without a report to the application.
void OwnStreams::Reset() {
    KillTimer(kAllTimers);
    m_own.clear();
    m_tasks.clear();
}

StreamInfo* OwnStreams::Find(const std::string& streamID) {
    const auto found = std::find_if(m_own.begin(), m_own.end(),
                                    [&](const StreamInfo& s) { return s.streamID == streamID; });
    return found == m_own.end() ? nullptr : &*found;
}

std::string OwnStreams::GetStreamGID(const std::string& streamID) {
    const StreamInfo* const stream = Find(streamID);
    if (!stream) return "";
    TV_LOG(ESYSLOG_NOTICE, "[GetStreamGID] find streamId %s, GID %s", streamID.c_str(),
           stream->streamGID.c_str());
    return stream->streamGID;
}

const OwnStreams::Task* OwnStreams::FindTask(Kind kind, const std::string& streamID) const {
    const auto found = std::find_if(m_tasks.begin(), m_tasks.end(), [&](const Task& task) {
        return task.kind == kind && task.stream.streamID == streamID;
    });
    return found == m_tasks.end() ? nullptr : &*found;
}

void OwnStreams::Report(Kind kind, int error, const char* roomID, int sendSeq,
                        const std::string& streamID) {
    const auto seq = unsigned(sendSeq);
    if (kind == Kind::ExtraInfo) {
        m_room.callbacks.OnSendStreamExtraInfo(error, roomID, seq, streamID.c_str());
    } else {
        m_room.callbacks.OnSendStreamUpdateInfo(error, roomID, seq, streamID.c_str());
    }
}

// --- Requests ---

void OwnStreams::UpdateStreamInfo(VumoStreamUpdateType type, const std::string& streamID,
                                  const std::string& extraInfo, const std::string& title,
                                  int sendSeq) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateStreamInfo] streamId %s, type %d", streamID.c_str(), type);
    // Any type but kStreamAdded is taken as a deletion.
    const Kind kind = type == kStreamAdded ? Kind::Add : Kind::Delete;
    int error = 0;
    if (kind == Kind::Add) {
        if (!m_room.IsLoggedIn())
            TV_LOG(ESYSLOG_NOTICE, "[UpdateStreamInfo] NotLoginError, Add Stream failed");
        error = Refuse("UpdateStreamInfo", {{streamID},
                                            {.text = extraInfo, .mayBeEmpty = true},
                                            {.text = title, .mayBeEmpty = true}});
    } else if (!IsSelfStream(streamID) && !FindTask(Kind::Add, streamID)) {
        // The stream is neither confirmed nor waiting to be added. A deletion made right after an
        // add, before its answer, passes this check and queues behind it.
        TV_LOG(ESYSLOG_ERROR, "[UpdateStreamInfo] RequestParamError, streamId not publish");
        error = kRoomBadArgument;
    }
    if (error) return Report(kind, error, nullptr, sendSeq, streamID);
    AddTask(kind, {.streamID = streamID, .extraInfo = extraInfo, .title = title}, sendSeq);
}

void OwnStreams::UpdateStreamExtraInfo(const std::string& streamID, const std::string& extraInfo,
                                       int sendSeq) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateStreamExtraInfo] streamId %s, extraInfo %s", streamID.c_str(),
           Hidden(extraInfo));
    // The stream must be confirmed already; an add that still waits isn't enough. Logged out, the
    // request is refused. In the states between that and logged in it is queued, and OnReady sends
    // it.
    int error = 0;
    if (!IsSelfStream(streamID)) {
        TV_LOG(ESYSLOG_ERROR,
               "[UpdateStreamExtraInfo] RequestParamError, not publish this stream %s",
               streamID.c_str());
        error = kRoomBadArgument;
    } else if (m_room.state == RoomState::LoggedOut) {
        TV_LOG(ESYSLOG_ERROR, "[UpdateStreamExtraInfo] is logouted");
        error = kRoomNotLoggedIn;
    } else if (m_room.IsLoggedIn()) {
        error = Refuse("UpdateStreamExtraInfo", {{.text = extraInfo, .mayBeEmpty = true}});
    }
    if (error) return Report(Kind::ExtraInfo, error, nullptr, sendSeq, streamID);
    AddTask(Kind::ExtraInfo, {.streamID = streamID, .extraInfo = extraInfo}, sendSeq);
}

void OwnStreams::AddTask(Kind kind, StreamInfo stream, int sendSeq) {
    // With kMaxTasks waiting, the next request is refused through the callback and leaves no task.
    if (m_tasks.size() >= kMaxTasks)
        return Report(kind, kRoomTooManyRequests, nullptr, sendSeq, stream.streamID);
    m_tasks.push_back({.kind = kind, .stream = std::move(stream), .sendSeq = sendSeq});
    SendTasks();
}

// Goes through the tasks in the order they came and sends the first one for each stream, unless it
// is on its way already. With Add s1, Add s2 and Delete s1 the two adds leave; the deletion waits
// until the first task is gone.
void OwnStreams::SendTasks() {
    if (!m_room.IsLoggedIn()) return;
    // These point into m_tasks, which must not grow or shrink during the loop.
    std::vector<const std::string*> busy;
    for (Task& task : m_tasks) {
        const std::string& streamID = task.stream.streamID;
        const bool isFree = std::none_of(
            busy.begin(), busy.end(), [&](const std::string* other) { return *other == streamID; });
        if (isFree && !task.isSent) Send(task);
        // Sent and held-back tasks alike block the later ones of their stream, which keeps the
        // order.
        busy.push_back(&streamID);
    }
}

void OwnStreams::Send(Task& task) {
    task.isSent = true;
    const bool isExtraInfo = task.kind == Kind::ExtraInfo;
    const int command = isExtraInfo              ? kExtraInfoCommand
                        : task.kind == Kind::Add ? kStreamAdded
                                                 : kStreamDeleted;
    const StreamInfo& stream = task.stream;
    // An empty extra_info is written when it is the point of the request, so that an old text can
    // be replaced by nothing; adds and deletions leave it out.
    RoomRequest request{
        .path = "/tivora/stream",
        .name = isExtraInfo ? "SendStreamExtraInfo" : "SendStreamUpdateInfo",
        .answerText = isExtraInfo ? "[SendStreamExtraInfo] error: %u, rsp: %s"
                                  : "[SendStreamUpdateInfo] error: %u, rsp: %s",
        .members =
            RequestMembers(command, {{"stream_id", stream.streamID},
                                     {"extra_info", stream.extraInfo,
                                      isExtraInfo ? JsonEmpty::kWritten : JsonEmpty::kLeftOut},
                                     {"stream_sid", stream.streamGID},
                                     {"title", stream.title}}),
        .uploadStatistics = !isExtraInfo,
        .seq = uint32_t(task.sendSeq),
    };
    if (!isExtraInfo) request.msgs.emplace_back("type", uint32_t(command));
    request.msgs.insert(request.msgs.end(), {{"streamId", stream.streamID},
                                             {"extraInfo", stream.extraInfo},
                                             {"RoomId", m_room.info.session.roomID},
                                             {"sendSeq", uint32_t(task.sendSeq)}});
    // The handler gets the kind and the number, not the task, whose place in m_tasks may have
    // changed when the answer comes.
    m_room.Ask(std::move(request), [this, kind = task.kind, seq = task.sendSeq](
                                       const RoomAnswer& answer) { OnAnswer(kind, seq, answer); });
}

// --- Answers ---

void OwnStreams::OnAnswer(Kind kind, int sendSeq, const RoomAnswer& answer) {
    const bool isExtraInfo = kind == Kind::ExtraInfo;
    TV_LOG(ESYSLOG_NOTICE,
           isExtraInfo ? "[OnSendStreamExtraInfo] errorCode %d"
                       : "[OnSendStreamUpdateInfo] errorCode %d",
           answer.result);
    if (answer.result == 0) {
        // Counted before the look-up, so a change that the service made counts even if its task is
        // gone.
        const int seq = m_streams.CountOwnChange();
        TV_LOG(ESYSLOG_NOTICE,
               isExtraInfo ? "[OnSendStreamExtraInfo] current streamSeq: %d"
                           : "[OnSendStreamUpdateInfo] current streamSeq: %d",
               seq);
    }
    // Tasks are found by sendSeq alone, so it has to be unique among those waiting.
    const auto found = std::find_if(m_tasks.begin(), m_tasks.end(),
                                    [&](const Task& task) { return task.sendSeq == sendSeq; });
    if (found == m_tasks.end()) {
        TV_LOG(ESYSLOG_ERROR,
               isExtraInfo ? "[OnSendStreamExtraInfo] no such StreamTask sendSeq:%d"
                           : "[OnSendStreamUpdateInfo] can't find StreamTask",
               sendSeq);
        return;
    }
    if (found->kind != Kind::ExtraInfo && IsWorthRetrying(answer.result)) {
        TV_LOG(ESYSLOG_NOTICE,
               "[OnSendStreamUpdateInfo] network error or QpsLimit, should retry, errorcode:%d",
               answer.result);
        // The task keeps its place, so later requests for the stream go on waiting behind it.
        // Extra information isn't sent again; its failure is reported at once.
        found->isSent = false;
        return SetTimer(kRetryMs, 1, true);
    }
    // Moved out before the erasure, since it is needed to the end. Apply comes before Report so
    // that the callback finds m_own up to date, and Report comes last because the application may
    // make new requests from it, which change m_tasks.
    const Task task = std::move(*found);
    m_tasks.erase(found);
    Apply(task, answer);
    SendTasks();  // what waited for this one
    const std::string roomID = m_room.info.session.roomID;
    Report(task.kind, answer.result, roomID.c_str(), task.sendSeq, task.stream.streamID);
}

// Runs for final failures too. An add needs result 0, but a deletion takes the stream out of m_own
// whatever the result: the user no longer wants it, and Compare asks for the deletion again if the
// room still lists it.
void OwnStreams::Apply(const Task& task, const RoomAnswer& answer) {
    StreamInfo* const known = Find(task.stream.streamID);
    const AV::CVumoJson contents = AnswerContents(answer);
    const int version = contents["stream_ver"].GetInt();
    if (task.kind == Kind::Delete) {
        TV_LOG(ESYSLOG_NOTICE, "[RemoveSelfStreamList] streamId=%s", task.stream.streamID.c_str());
        std::erase_if(m_own,
                      [&](const StreamInfo& s) { return s.streamID == task.stream.streamID; });
    } else if (task.kind == Kind::ExtraInfo) {
        // The stream may have gone meanwhile: a request made while a deletion was unanswered is
        // still accepted, and its own answer comes after the stream was removed.
        if (!known) return;
        known->extraInfo = task.stream.extraInfo;
        known->version = version;
    } else if (answer.result == 0) {
        StreamInfo stream = task.stream;
        stream.streamGID = contents["stream_sid"].GetStdString();
        stream.version = version;
        // The stream is stored all the same; GetStreamGID then returns an empty text for it.
        if (stream.streamGID.empty())
            TV_LOG(ESYSLOG_ERROR, "[OnSendStreamUpdateInfo] server dont have GID");
        // Replaced in place, so a stream that is added again appears once and takes its new
        // streamGID.
        if (known) {
            *known = std::move(stream);
        } else {
            m_own.push_back(std::move(stream));
        }
    }
}

// Brings the room's list in line with m_own: with a and b in m_own and b and c listed, a is added,
// c is deleted and b is left alone. Streams with an add or a deletion waiting are skipped, as that
// task will settle them.
void OwnStreams::Compare(const StreamList& listed) {
    // Loops over a copy, so that m_own may change while AddTask sends or reports.
    for (const StreamInfo& stream : StreamList(m_own)) {
        if (Holds(listed, stream.streamID) || FindTask(Kind::Add, stream.streamID) ||
            FindTask(Kind::Delete, stream.streamID))
            continue;
        // The streamGID isn't passed on, since the answer to the add brings a new one. The
        // application made no call here, so nextSendSeq supplies the number, and the result is
        // reported under it.
        AddTask(Kind::Add,
                {.streamID = stream.streamID, .extraInfo = stream.extraInfo, .title = stream.title},
                int(m_room.nextSendSeq()));
    }
    for (const StreamInfo& stream : listed) {
        if (IsSelfStream(stream.streamID) || FindTask(Kind::Add, stream.streamID) ||
            FindTask(Kind::Delete, stream.streamID))
            continue;
        AddTask(Kind::Delete,
                {.streamID = stream.streamID, .extraInfo = stream.extraInfo, .title = stream.title},
                int(m_room.nextSendSeq()));
    }
}

}  // namespace VUMO::ROOM
