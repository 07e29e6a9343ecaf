/*
 * Carries signals between the users of a room: joining the live show, custom commands and video
 * talk. Each sending method fills a Signal and passes it to Send, which checks it, builds the JSON
 * and asks the service through m_room; the outcome reaches the application through the callback
 * that the Signal names, for refused signals too. In the other direction OnPush checks a pushed
 * signal and calls the matching callback. Video talk has no command number of its own: it travels
 * as a JSON text inside a custom command, which OnCustomCommand takes apart again.
 */
#include "room/room_signals.h"

#include <algorithm>

#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr size_t kMaxID = 511;  // of the others' requests and users: they are kept until answered

// Sent to the service as push_subcmd, so the values belong to the protocol. Incoming signals are
// told apart by the kPush constants instead.
enum SignalCommand : int {
    kRequestJoin = 1001,
    kJoinResult = 1002,
    kInviteJoin = 1003,
    kEndJoin = 1004,
    kCustomCommand = 1005,
};

// Commands of video talk, inside custom commands.
constexpr char kRequestTalk[] = "RequestVideoTalk";
constexpr char kCancelTalk[] = "CancelVideoTalk";
constexpr char kRespondTalk[] = "RespondVideoTalk";

constexpr char kCustomSent[] = "[OnSendCustomCommand] errorCode %d, requestId %s, command %s";
constexpr char kCustomAnswer[] = "[SendCustomCommand] errorCode: %d, rsp: %s";

}  // namespace

// One outgoing signal, filled with designated initializers: these must follow the order of the
// fields, so moving a field breaks the calls. The const char pointers are kept without a copy, and
// sentText and talk are read when the answer comes, so they need text that lives long enough, such
// as literals.
struct RoomSignals::Signal {
    int command;
    const char* operation;  // in the log
    const char* task;       // of the statistics
    const char* answerText;
    const char* sentText;  // with the error, the request ID and the command of a video talk
    // Empty rather than null, as Send passes it to the log for every signal, including the join
    // signals, whose texts have no place for it.
    const char* talk = "";
    Report report;
    std::string requestID;
    UserIDs to;
    JsonObject contents;  // behind the common ones
    // Serves the check in Send; what is sent stands in contents. For a video talk request the two
    // differ, since contents holds the wrapped text.
    std::string text;     // the application's, inside the contents
    std::vector<AV::TaskMsg> msgs;
};

// Checks first and sends last. A failed check ends in the signal's own callback with the error and
// no room, and nothing goes to the service.
void RoomSignals::Send(const Signal& signal) {
    const bool isCustom = signal.command == kCustomCommand;
    std::vector<JsonObject> receivers;
    // Empty IDs are left out here and allowed by the check below, so a list of "a" and "" goes to
    // a alone.
    for (const std::string& userID : signal.to)
        if (!userID.empty()) receivers.push_back({{"id_name", userID}});
    int error =
        Refuse(signal.operation, {{signal.requestID}, {.text = signal.text, .mayBeEmpty = true}});
    for (const std::string& userID : signal.to)
        if (!error) error = Refuse(signal.operation, {{.text = userID, .mayBeEmpty = true}});
    // Without a known anchor the service finds him. A command may have nobody in its list.
    const bool mayHaveNone = signal.command == kRequestJoin || (isCustom && signal.to.empty());
    // For custom commands an empty list passes, but a list with nothing but empty IDs is refused.
    // A join request passes with an empty anchor; the other join signals need their addressee.
    if (!error && receivers.empty() && !mayHaveNone) {
        TV_LOG(ESYSLOG_ERROR, "[%s] has no receiver", signal.operation);
        error = kRoomBadArgument;
    }
    // Copies the member pointer and refers to the callbacks of the room, so it needs nothing of
    // signal if the answer comes after Send has returned.
    const auto report = [&callbacks = m_room.callbacks, report = signal.report](
                            int result, const char* requestID, const char* roomID) {
        (callbacks.*report)(result, requestID, roomID);
    };
    if (error) return report(error, signal.requestID.c_str(), nullptr);

    const std::string roomID = m_room.info.session.roomID;
    // These become the text of push_message, from which OnPush takes the request and the users
    // again. front() relies on each signal that isn't custom putting one entry into its list, even
    // if that is an empty ID.
    JsonObject contents = {{"request_id", signal.requestID},
                           {"room_id", roomID},
                           {"from_userid", m_room.setting.GetUserID()},
                           {"from_username", m_room.setting.GetUserName()},
                           {"to_userid", isCustom ? "" : signal.to.front()}};
    JsonObject members = {{"push_subcmd", signal.command}};
    // A custom command carries dst_ids even when the list is empty; a join request without a known
    // anchor goes without the member.
    if (isCustom || !receivers.empty()) members.emplace_back("dst_ids", std::move(receivers));
    contents.insert(contents.end(), signal.contents.begin(), signal.contents.end());
    std::vector<AV::TaskMsg> msgs = signal.msgs;
    msgs.emplace_back("RoomId", roomID);
    members.emplace_back("push_message", JsonText(contents));
    // Statistics are switched off for custom commands, which covers video talk. The answer handler
    // captures copies because signal refers to a temporary of the caller, and it uses this, so the
    // object has to exist when the answer arrives.
    m_room.Ask({.path = "/tivora/signal",
                .name = signal.task,
                .answerText = signal.answerText,
                .members = std::move(members),
                .msgs = std::move(msgs),
                .uploadStatistics = !isCustom},
               [this, report, text = signal.sentText, talk = signal.talk,
                requestID = signal.requestID](const RoomAnswer& answer) {
                   TV_LOG(ESYSLOG_NOTICE, text, answer.result, requestID.c_str(), talk);
                   // Read anew, so the callback names the room that the session has when the
                   // answer arrives, not the one the signal was sent in.
                   const std::string room = m_room.info.session.roomID;
                   report(answer.result, requestID.c_str(), room.c_str());
               });
}

// --- Joining the live show ---

void RoomSignals::RequestJoinLive(const std::string& requestID) {
    TV_LOG(ESYSLOG_NOTICE, "[RequestJoinLive] requestId %s", requestID.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[RequestJoinLive] toUserId %s, requestId %s",
           m_room.info.session.anchorUserID.c_str(), requestID.c_str());
    // The addressee is the anchor known at this moment. If there is none, the list holds one empty
    // ID, which Send lets pass for this command.
    Send({.command = kRequestJoin,
          .operation = "RequestJoinLive",
          .task = "RequestJoinLive",
          .answerText = "[SendRequestJoinLive] errorCode: %d, rsp: %s",
          .sentText = "[OnSendRequestJonLive] errorCode %d, requestId %s",
          .report = &CallbackCenter::OnSendRequestJoinLive,
          .requestID = requestID,
          .to = {m_room.info.session.anchorUserID},
          .msgs = {{"RequestId", requestID}, {"toUserId", m_room.info.session.anchorUserID}}});
}

void RoomSignals::InviteJoinLive(const std::string& toUserID, const std::string& requestID) {
    TV_LOG(ESYSLOG_NOTICE, "[InviteJoinLive] toUserId %s", toUserID.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::InviteJoinLive] toUserId %s", toUserID.c_str());
    // Unlike a join request, an invitation with an empty toUserID is refused with
    // kRoomBadArgument.
    Send({.command = kInviteJoin,
          .operation = "InviteJoinLive",
          .task = "InviteJoinLive",
          .answerText = "[SendInviteJoinLive] errorCode: %d, rsp; %s",
          .sentText = "[OnSendInviteJoinLive] errorCode %d, requestId %s",
          .report = &CallbackCenter::OnSendInviteJoinLive,
          .requestID = requestID,
          .to = {toUserID},
          .msgs = {{"RequestId", requestID}, {"ToUserId", toUserID}}});
}

void RoomSignals::EndJoinLive(const std::string& toUserID, const std::string& requestID) {
    TV_LOG(ESYSLOG_NOTICE, "[EndJoinLive] toUserId %s", toUserID.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::EndJoinLive] toUserId %s", toUserID.c_str());
    // requestID goes out unchanged as request_id; nothing here compares it with an earlier
    // request.
    Send({.command = kEndJoin,
          .operation = "EndJoinLive",
          .task = "SendEndJoinLive",
          .answerText = "[SendEndJoinLive] errorCode: %d, rsp: %s",
          .sentText = "[OnSendEndJoinLive] errorCode %d, requestId %s",
          .report = &CallbackCenter::OnSendEndJoinLive,
          .requestID = requestID,
          .to = {toUserID},
          .msgs = {{"requestId", requestID}, {"toUserId", toUserID}}});
}

void RoomSignals::JoinLiveResult(const std::string& requestID, const std::string& toUserID,
                                 bool accept) {
    TV_LOG(ESYSLOG_NOTICE, "[JoinLiveResult] requestId %s, toUserId %s, result %d",
           requestID.c_str(), toUserID.c_str(), accept);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::JoinLiveResult] toUserId %s, requestId %s",
           toUserID.c_str(), requestID.c_str());
    // The result goes out as 1 or 0, and OnPush takes any value but 0 as accepted.
    Send({.command = kJoinResult,
          .operation = "JoinLiveResult",
          .task = "SendJoinLiveResult",
          .answerText = "[SendJoinLiveResult] errorCode: %d, rsp: %s",
          .sentText = "[OnSendJoinLiveResult] errorCode %d, requestId %s",
          .report = &CallbackCenter::OnSendJoinLiveResult,
          .requestID = requestID,
          .to = {toUserID},
          .contents = {{"result", accept ? 1 : 0}},
          .msgs = {{"joinResult", accept}, {"requestId", requestID}, {"toUserId", toUserID}}});
}

// --- Custom commands ---

void RoomSignals::SendCustomCommand(const UserIDs& userIDs, const std::string& content,
                                    const std::string& requestID) {
    TV_LOG(ESYSLOG_NOTICE, "[SendCustomCommand] content %s", Hidden(content));
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::SendCustomCommand] requestId %s", requestID.c_str());
    // The content travels as it is. If it is itself a JSON object with one of the talk commands,
    // OnCustomCommand at the other end reports a video talk instead.
    Send({.command = kCustomCommand,
          .operation = "SendCustomCommand",
          .task = "SendCustomCommand",
          .answerText = kCustomAnswer,
          .sentText = kCustomSent,
          .report = &CallbackCenter::OnSendCustomCommand,
          .requestID = requestID,
          .to = userIDs,
          .contents = {{"custom_content", content}},
          .text = content,
          .msgs = {{"command", ""}, {"requestId", requestID}}});
}

void RoomSignals::RequestVideoTalk(const UserIDs& userIDs, const std::string& content,
                                   const std::string& requestID) {
    TV_LOG(ESYSLOG_NOTICE, "[RequestVideoTalk] content %s, requestId %s", Hidden(content),
           requestID.c_str());
    // The content "hi" becomes an object with the command RequestVideoTalk and the content "hi",
    // and this object goes as a string into custom_content.
    const std::string text =
        JsonText({{"command", kRequestTalk}, {"content", content, JsonEmpty::kWritten}});
    TV_LOG(ESYSLOG_NOTICE, "[RequestVideoTalk] content %s", Hidden(content));
    Send({.command = kCustomCommand,
          .operation = "RequestVideoTalk",
          .task = "SendCustomCommand",
          .answerText = kCustomAnswer,
          .sentText = kCustomSent,
          .talk = kRequestTalk,
          .report = &CallbackCenter::OnSendRequestVideoTalk,
          .requestID = requestID,
          .to = userIDs,
          .contents = {{"custom_content", text}},
          .text = content,
          .msgs = {{"command", kRequestTalk}, {"requestId", requestID}}});
}

void RoomSignals::CancelVideoTalk(const UserIDs& userIDs, const std::string& requestID) {
    TV_LOG(ESYSLOG_NOTICE, "[CancelVideoTalk] requestId %s", requestID.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[CancelVideoTalk] content %s", kCancelTalk);
    // Just the command is wrapped: OnCustomCommand reads no content for a cancellation.
    Send({.command = kCustomCommand,
          .operation = "CancelVideoTalk",
          .task = "SendCustomCommand",
          .answerText = kCustomAnswer,
          .sentText = kCustomSent,
          .talk = kCancelTalk,
          .report = &CallbackCenter::OnSendCancelVideoTalk,
          .requestID = requestID,
          .to = userIDs,
          .contents = {{"custom_content", JsonText({{"command", kCancelTalk}})}},
          .msgs = {{"command", kCancelTalk}, {"requestId", requestID}}});
}

void RoomSignals::RespondRequestVideoTalk(const std::string& requestID, const std::string& toUserID,
                                          bool accept) {
    TV_LOG(ESYSLOG_NOTICE, "[RespondVideoTalk] requestId %s", requestID.c_str());
    // Here content is a number, where a request has text. The other end counts exactly 1 as yes.
    const std::string text = JsonText({{"command", kRespondTalk}, {"content", accept ? 1 : 0}});
    TV_LOG(ESYSLOG_NOTICE, "[RespondRequestVideoTalk] content %s", text.c_str());
    Send({.command = kCustomCommand,
          .operation = "RespondRequestVideoTalk",
          .task = "SendCustomCommand",
          .answerText = kCustomAnswer,
          .sentText = kCustomSent,
          .talk = kRespondTalk,
          .report = &CallbackCenter::OnSendRespondVideoTalk,
          .requestID = requestID,
          .to = {toUserID},
          .contents = {{"custom_content", text}},
          .msgs = {{"command", kRespondTalk}, {"requestId", requestID}}});
}

// --- Signals of the others ---

bool RoomSignals::OnPush(uint32_t command, const AV::CVumoJson& push) {
    // False says that the push is no signal; true says that it was one, even if it is dropped
    // below. The range relies on the kPush constants lying next to each other: a value inside it
    // without a case of its own ends up as a custom command.
    if (command < kPushRequestJoin || command > kPushCustomCommand) return false;
    const std::string requestID = push["request_id"].GetStdString();
    const std::string toUserID = push["to_userid"].GetStdString();
    const std::string userID = push["from_userid"].GetStdString();
    const std::string userName = push["from_username"].GetStdString();
    const std::string roomID = m_room.info.session.roomID;
    // A custom command has a list of addressees, and the service sends it to those only.
    const bool isForUs = command == kPushCustomCommand ||
                         (!toUserID.empty() && toUserID == m_room.setting.GetUserID());
    // The longer of the two decides: 511 bytes still pass, 512 don't.
    const bool isTooLong = std::max(requestID.size(), userID.size()) > kMaxID;
    if (requestID.empty() || userID.empty() || !isForUs || isTooLong) {
        // The reasons are tried in this order, so the last text is left for an empty sender.
        TV_LOG(ESYSLOG_ERROR, isTooLong           ? "[HandleRecvPushLiveMsg] an ID is too long"
                              : requestID.empty() ? "[HandleRecvPushLiveMsg] requestId is empty"
                              : !isForUs          ? "[HandleRecvPushLiveMsg] strUserId is not equal"
                                                  : "[HandleRecvPushLiveMsg] from UserId is empty");
        return true;
    }
    // Pointers into the local strings above, good until OnPush returns; a callback that needs the
    // text for longer has to copy it.
    const char *const id = requestID.c_str(), *const from = userID.c_str(),
                      *const name = userName.c_str(), *const room = roomID.c_str();
    CallbackCenter& callbacks = m_room.callbacks;
    switch (command) {
        case kPushRequestJoin:
            TV_LOG(ESYSLOG_NOTICE, "[OnRecvRequestJoinLive] requestId %s, userId %s", id, from);
            callbacks.OnRecvRequestJoinLive(id, from, name, room);
            break;
        case kPushJoinResult: {
            const bool isAccepted = push["result"].GetInt() != 0;
            TV_LOG(ESYSLOG_NOTICE, "[OnRecvJoinLiveResultMsg] requestId %s, userId %s, result %d",
                   id, from, isAccepted);
            callbacks.OnRecvJoinLiveResult(id, from, name, isAccepted, room);
            break;
        }
        case kPushInviteJoin:
            TV_LOG(ESYSLOG_NOTICE, "[OnRecvInviteJoinMsg] requestId %s, userId %s", id, from);
            callbacks.OnRecvInviteJoinLive(id, from, name, room);
            break;
        case kPushEndJoin:
            TV_LOG(ESYSLOG_NOTICE, "[OnRecvEndJoinLiveMsg] requestId %s, userId %s", id, from);
            callbacks.OnRecvEndJoinLive(id, from, name, room);
            break;
        default:
            OnCustomCommand(requestID, userID, userName, roomID,
                            push["custom_content"].GetStdString());
    }
    return true;
}

void RoomSignals::OnCustomCommand(const std::string& requestID, const std::string& userID,
                                  const std::string& userName, const std::string& roomID,
                                  const std::string& content) {
    const char *const id = requestID.c_str(), *const from = userID.c_str(),
                      *const name = userName.c_str(), *const room = roomID.c_str();
    // Text that doesn't begin with a brace, even one with a space before it, isn't parsed. It gets
    // an empty object instead, whose command matches none of the three.
    const bool isObject = content.starts_with('{');
    const AV::CVumoJson talk = isObject ? AV::CVumoJson(content.c_str()) : AV::CVumoJson();
    const std::string command = talk["command"].GetStdString();
    if (command == kRequestTalk) {
        const std::string text = talk["content"].GetStdString();
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvCustomCommandMsg] RequestVideoTalk requestId %s, content %s",
               id, Hidden(text));
        m_room.callbacks.OnRecvRequestVideoTalk(id, from, name, room, text.c_str());
    } else if (command == kCancelTalk) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvCustomCommandMsg] cancelVideoTalk requestId %s", id);
        m_room.callbacks.OnRecvCancelVideoTalk(id, from, name, room);
    } else if (command == kRespondTalk) {
        const int result = talk["content"].GetInt();
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvCustomCommandMsg] respondVideoTalk requestId %s, rersult %d",
               id, result);
        // Stricter than for a join result: 2 would count as accepted there but as refused here.
        m_room.callbacks.OnRecvRespondVideoTalk(id, from, name, room, result == 1);
    } else {
        // Plain text and objects with an unknown command arrive here, and the application gets the
        // content unaltered.
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvCustomCommandMsg] requestId %s, content %s", id,
               Hidden(content));
        m_room.callbacks.OnRecvCustomCommand(id, from, name, room, content.c_str());
    }
}

}  // namespace VUMO::ROOM
