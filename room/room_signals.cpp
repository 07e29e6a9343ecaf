#include "room/room_signals.h"

#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";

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

}  // namespace

struct RoomSignals::Signal {
    int command;
    const char* name;  // in the log, and unless it is a custom command of the statistics task
    Report report;
    std::string requestID;
    UserIDs to;
    JsonObject contents;  // behind the common ones
    std::string text;     // the application's, inside the contents
    std::vector<AV::TaskMsg> msgs;
};

void RoomSignals::Send(const Signal& signal) {
    const bool isCustom = signal.command == kCustomCommand;
    std::vector<JsonObject> receivers;
    for (const std::string& userID : signal.to)
        if (!userID.empty()) receivers.push_back({{"id_name", userID}});
    int error =
        Refuse(signal.name, {{signal.requestID}, {.text = signal.text, .mayBeEmpty = true}});
    for (const std::string& userID : signal.to)
        if (!error) error = Refuse(signal.name, {{.text = userID, .mayBeEmpty = true}});
    // Without a known anchor the service finds him.
    if (!error && receivers.empty() && signal.command != kRequestJoin) {
        TV_LOG(ESYSLOG_ERROR, "[%s] has no receiver", signal.name);
        error = kRoomBadArgument;
    }
    const auto report = [&callbacks = m_room.callbacks, report = signal.report](
                            int result, const char* requestID, const char* roomID) {
        (callbacks.*report)(result, requestID, roomID);
    };
    if (error) return report(error, signal.requestID.c_str(), nullptr);

    TV_LOG(ESYSLOG_NOTICE, "[%s] requestId %s, %zu receivers, %zu bytes", signal.name,
           signal.requestID.c_str(), receivers.size(), signal.text.size());
    const std::string roomID = m_room.info.session.roomID;
    JsonObject contents = {{"request_id", signal.requestID},
                           {"room_id", roomID},
                           {"from_userid", m_room.setting.GetUserID()},
                           {"from_username", m_room.setting.GetUserName()},
                           {"to_userid", isCustom ? "" : signal.to.front()}};
    JsonObject members = {{"push_subcmd", signal.command}};
    if (!receivers.empty()) members.emplace_back("dst_ids", std::move(receivers));
    contents.insert(contents.end(), signal.contents.begin(), signal.contents.end());
    std::vector<AV::TaskMsg> msgs = signal.msgs;
    msgs.emplace_back("RoomId", roomID);
    members.emplace_back("push_message", JsonText(contents));
    m_room.Ask(
        {.path = "/tivora/signal",
         .name = isCustom ? "SendCustomCommand" : signal.name,
         .members = std::move(members),
         .msgs = std::move(msgs),
         .uploadStatistics = !isCustom},
        [this, report, name = signal.name, requestID = signal.requestID](const RoomAnswer& answer) {
            TV_LOG(ESYSLOG_NOTICE, "[%s] errorCode %d, requestId %s", name, answer.result,
                   requestID.c_str());
            const std::string room = m_room.info.session.roomID;
            report(answer.result, requestID.c_str(), room.c_str());
        });
}

// --- Joining the live show ---

void RoomSignals::RequestJoinLive(const std::string& requestID) {
    Send({.command = kRequestJoin,
          .name = "RequestJoinLive",
          .report = &CallbackCenter::OnSendRequestJoinLive,
          .requestID = requestID,
          .to = {m_room.info.session.anchorUserID},
          .msgs = {{"RequestId", requestID}, {"toUserId", m_room.info.session.anchorUserID}}});
}

void RoomSignals::InviteJoinLive(const std::string& toUserID, const std::string& requestID) {
    Send({.command = kInviteJoin,
          .name = "InviteJoinLive",
          .report = &CallbackCenter::OnSendInviteJoinLive,
          .requestID = requestID,
          .to = {toUserID},
          .msgs = {{"RequestId", requestID}, {"ToUserId", toUserID}}});
}

void RoomSignals::EndJoinLive(const std::string& toUserID, const std::string& requestID) {
    Send({.command = kEndJoin,
          .name = "SendEndJoinLive",
          .report = &CallbackCenter::OnSendEndJoinLive,
          .requestID = requestID,
          .to = {toUserID},
          .msgs = {{"requestId", requestID}, {"toUserId", toUserID}}});
}

void RoomSignals::JoinLiveResult(const std::string& requestID, const std::string& toUserID,
                                 bool accept) {
    Send({.command = kJoinResult,
          .name = "SendJoinLiveResult",
          .report = &CallbackCenter::OnSendJoinLiveResult,
          .requestID = requestID,
          .to = {toUserID},
          .contents = {{"result", accept ? 1 : 0}},
          .msgs = {{"joinResult", accept}, {"requestId", requestID}, {"toUserId", toUserID}}});
}

// --- Custom commands ---

void RoomSignals::SendCustomCommand(const UserIDs& userIDs, const std::string& content,
                                    const std::string& requestID) {
    Send({.command = kCustomCommand,
          .name = "SendCustomCommand",
          .report = &CallbackCenter::OnSendCustomCommand,
          .requestID = requestID,
          .to = userIDs,
          .contents = {{"custom_content", content}},
          .text = content,
          .msgs = {{"command", ""}, {"requestId", requestID}}});
}

void RoomSignals::RequestVideoTalk(const UserIDs& userIDs, const std::string& content,
                                   const std::string& requestID) {
    const std::string text =
        JsonText({{"command", kRequestTalk}, {"content", content, JsonEmpty::kWritten}});
    Send({.command = kCustomCommand,
          .name = kRequestTalk,
          .report = &CallbackCenter::OnSendRequestVideoTalk,
          .requestID = requestID,
          .to = userIDs,
          .contents = {{"custom_content", text}},
          .text = content,
          .msgs = {{"command", kRequestTalk}, {"requestId", requestID}}});
}

void RoomSignals::CancelVideoTalk(const UserIDs& userIDs, const std::string& requestID) {
    Send({.command = kCustomCommand,
          .name = kCancelTalk,
          .report = &CallbackCenter::OnSendCancelVideoTalk,
          .requestID = requestID,
          .to = userIDs,
          .contents = {{"custom_content", JsonText({{"command", kCancelTalk}})}},
          .msgs = {{"command", kCancelTalk}, {"requestId", requestID}}});
}

void RoomSignals::RespondRequestVideoTalk(const std::string& requestID, const std::string& toUserID,
                                          bool accept) {
    const std::string text = JsonText({{"command", kRespondTalk}, {"content", accept ? 1 : 0}});
    Send({.command = kCustomCommand,
          .name = kRespondTalk,
          .report = &CallbackCenter::OnSendRespondVideoTalk,
          .requestID = requestID,
          .to = {toUserID},
          .contents = {{"custom_content", text}},
          .msgs = {{"command", kRespondTalk}, {"requestId", requestID}}});
}

// --- Signals of the others ---

bool RoomSignals::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command < kPushRequestJoin || command > kPushCustomCommand) return false;
    const std::string requestID = push["request_id"].GetStdString();
    const std::string toUserID = push["to_userid"].GetStdString();
    const std::string userID = push["from_userid"].GetStdString();
    const std::string userName = push["from_username"].GetStdString();
    const std::string roomID = m_room.info.session.roomID;
    // A custom command has a list of addressees, and the service sends it to those only.
    const bool isForUs = command == kPushCustomCommand ||
                         (!toUserID.empty() && toUserID == m_room.setting.GetUserID());
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvSignal] %u, requestId %s, userId %s", command, requestID.c_str(),
           userID.c_str());
    if (requestID.empty() || userID.empty() || !isForUs) {
        TV_LOG(ESYSLOG_ERROR, "[HandleRecvPushLiveMsg] %s",
               requestID.empty() ? "requestId is empty"
               : userID.empty()  ? "from UserId is empty"
                                 : "strUserId is not equal");
        return true;
    }
    const char *const id = requestID.c_str(), *const from = userID.c_str(),
                      *const name = userName.c_str(), *const room = roomID.c_str();
    CallbackCenter& callbacks = m_room.callbacks;
    switch (command) {
        case kPushRequestJoin:
            callbacks.OnRecvRequestJoinLive(id, from, name, room);
            break;
        case kPushJoinResult:
            callbacks.OnRecvJoinLiveResult(id, from, name, push["result"].GetInt() != 0, room);
            break;
        case kPushInviteJoin:
            callbacks.OnRecvInviteJoinLive(id, from, name, room);
            break;
        case kPushEndJoin:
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
    const bool isObject = content.starts_with('{');
    const AV::CVumoJson talk = isObject ? AV::CVumoJson(content.c_str()) : AV::CVumoJson();
    const std::string command = talk["command"].GetStdString();
    if (command == kRequestTalk) {
        const std::string text = talk["content"].GetStdString();
        m_room.callbacks.OnRecvRequestVideoTalk(id, from, name, room, text.c_str());
    } else if (command == kCancelTalk) {
        m_room.callbacks.OnRecvCancelVideoTalk(id, from, name, room);
    } else if (command == kRespondTalk) {
        m_room.callbacks.OnRecvRespondVideoTalk(id, from, name, room,
                                                talk["content"].GetInt() == 1);
    } else {
        m_room.callbacks.OnRecvCustomCommand(id, from, name, room, content.c_str());
    }
}

}  // namespace VUMO::ROOM
