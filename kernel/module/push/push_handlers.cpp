// Reads what was pushed and hands it to the callback. Names and texts that don't fit the records of
// the public interface are left out here, and so are the user's own messages.
#include "base/json.h"
#include "base/log.h"
#include "kernel/module/push/push_client.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "VumoPush";

using AV::CVumoJson;

enum SubCommand : uint32_t {
    kUserInfo = 10001,
    kKickout = 10002,
    kRequestJoin = 11001,
    kJoinLiveResult = 11002,
    kInviteJoin = 11003,
    kEndJoin = 11004,
    kCustomCommand = 11005,
    kStreamAdded = 12001,
    kStreamDeleted = 12002,
    kStreamUpdated = 12003,
    kRoomMessage = 13001,
    kConversationMessage = 13105,
    kBigRoomMessage = 14001,  // in merged pushes only
    kReliableMessage = 15001,
};

constexpr size_t kMaxUserID = 63;
constexpr size_t kMaxText = 511;
constexpr int kAudience = 2;

bool IsWithin(const std::string& text, size_t max) {
    return !text.empty() && text.size() <= max;
}

std::string Text(const CVumoJson& json, const char* key) {
    return json[key].GetStdString();
}

int RoleOf(const CVumoJson& json) {
    return json.HasMember("role") ? json["role"].GetInt() : kAudience;
}

// Another user's message, with an ID that the public records can hold.
bool IsFromOther(const std::string& userID, const std::string& ownID) {
    return IsWithin(userID, kMaxUserID) && userID != ownID;
}

struct StreamPush {
    std::vector<StreamInfo> streams;
    std::string roomID;
    int streamSeq = 0;
};

StreamPush ParseStreamPush(const std::string& payload) {
    const CVumoJson json(payload.c_str());
    StreamPush push{.roomID = Text(json, "room_id"), .streamSeq = json["stream_seq"].GetInt()};
    const CVumoJson list = json["stream_info"];
    for (unsigned i = 0; i < list.GetArraySize(); ++i) {
        const CVumoJson item = list[i];
        StreamInfo stream{.userID = Text(item, "id_name"),
                          .userName = Text(item, "nick_name"),
                          .streamID = Text(item, "stream_id"),
                          .streamGID = Text(item, "stream_sid"),
                          .extraInfo = Text(item, "extra_info"),
                          .version = item["stream_ver"].GetInt(),
                          .createTime = item["create_time"].GetUInt64()};
        if (IsWithin(stream.userID, kMaxUserID) && IsWithin(stream.streamID, kMaxText))
            push.streams.push_back(std::move(stream));
    }
    return push;
}

}  // namespace

void VumoPushClient::HandlePush(uint32_t subCommand, const std::string& payload) {
    switch (subCommand) {
        case kUserInfo:
            return HandleRecvUserInfoMsg(payload);
        case kKickout:
            return HandleRecvKickoutMsg(payload);
        case kRequestJoin:
        case kJoinLiveResult:
        case kInviteJoin:
        case kEndJoin:
        case kCustomCommand:
            return HandleRecvPushLiveMsg(payload, subCommand);
        case kStreamAdded:
            return HandleRecvStreamAdded(payload);
        case kStreamDeleted:
            return HandleRecvStreamDeleted(payload);
        case kStreamUpdated:
            return HandleRecvStreamUpdated(payload);
        case kRoomMessage:
            return HandleRecvRoomMsg(payload);
        case kConversationMessage:
            return HandleRecvConversationMsg(payload);
        case kReliableMessage:
            return HandleRecvReliableMessage(payload);
        default:
            break;
    }
}

void VumoPushClient::HandleMergedPush(uint32_t subCommand, const std::string& payload) {
    if (subCommand == kBigRoomMessage) HandleRecvBigRoomMessage(payload);
}

void VumoPushClient::HandleRecvUserInfoMsg(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvUserInfoMsg] receive %s", payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback) return;
    std::vector<RoomUser> users;
    const CVumoJson list = json["user_list"];
    for (unsigned i = 0; i < list.GetArraySize(); ++i) {
        const CVumoJson item = list[i];
        users.push_back({.userID = Text(item, "id_name"),
                         .userName = Text(item, "nick_name"),
                         .updateFlag = item["action"].GetInt(),
                         .role = item["role"].GetInt()});
    }
    m_callback->OnRecvUserInfoUpdateMsg(users, Text(json, "room_id"),
                                        json["server_user_seq"].GetInt());
}

void VumoPushClient::HandleRecvKickoutMsg(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvKickoutMsg] receive %s", payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback || !IsLoggedIn()) return;
    m_callback->OnRecvKickoutMsg(Text(json, "id_name"), json["session_id"].GetUInt64(),
                                 Text(json, "room_id"),
                                 json["kickout_reason"].GetInt() == 2 ? 2 : 1);
}

void VumoPushClient::HandleRecvStreamAdded(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvStreamAdded] %s", payload.c_str());
    const StreamPush push = ParseStreamPush(payload);
    if (m_callback) m_callback->OnRecvStreamAddedMsg(push.streams, push.roomID, push.streamSeq);
}

void VumoPushClient::HandleRecvStreamDeleted(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvStreamDeleted] %s", payload.c_str());
    const StreamPush push = ParseStreamPush(payload);
    if (m_callback) m_callback->OnRecvStreamDeletedMsg(push.streams, push.roomID, push.streamSeq);
}

void VumoPushClient::HandleRecvStreamUpdated(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvStreamUpdated] %s", payload.c_str());
    const StreamPush push = ParseStreamPush(payload);
    if (m_callback) m_callback->OnRecvStreamUpdateMsg(push.streams, push.roomID, push.streamSeq);
}

void VumoPushClient::HandleRecvRoomMsg(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvRoomMsg] %s", payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback) return;
    std::vector<RoomMessage> messages;
    const std::string ownID = m_setting.GetUserID();
    const CVumoJson list = json["msg_data"];
    for (unsigned i = 0; i < list.GetArraySize(); ++i) {
        const CVumoJson item = list[i];
        RoomMessage message{.userID = Text(item, "id_name"),
                            .userName = Text(item, "nick_name"),
                            .role = RoleOf(item),
                            .messageID = item["msg_id"].GetUInt64(),
                            .category = item["msg_category"].GetInt(),
                            .type = item["msg_type"].GetInt(),
                            .priority = item["msg_priority"].GetInt(),
                            .content = Text(item, "msg_content"),
                            .sendTime = item["send_time"].GetUInt64()};
        if (IsFromOther(message.userID, ownID) && IsWithin(message.content, kMaxText))
            messages.push_back(std::move(message));
    }
    m_callback->OnRecvRoomMsg(messages, json["ret_msg_id"].GetInt(), json["server_msg_id"].GetInt(),
                              Text(json, "room_id"));
}

void VumoPushClient::HandleRecvConversationMsg(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvConversationMsg] %s", payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback) return;
    const ConversationMessage message{.userID = Text(json, "id_name"),
                                      .userName = Text(json, "nick_name"),
                                      .messageID = json["msg_id"].GetUInt64(),
                                      .type = json["msg_type"].GetInt(),
                                      .content = Text(json, "msg_content"),
                                      .sendTime = json["send_time"].GetUInt64()};
    m_callback->OnRecvConversationMsg(message, Text(json, "room_id"), Text(json, "cvst_id"));
}

void VumoPushClient::HandleRecvBigRoomMessage(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvBigRoomMessage] %s", payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback) return;
    std::vector<BigRoomMessage> messages;
    const std::string ownID = m_setting.GetUserID();
    const CVumoJson list = json["msg_data"];
    for (unsigned i = 0; i < list.GetArraySize(); ++i) {
        const CVumoJson item = list[i];
        BigRoomMessage message{.userID = Text(item, "id_name"),
                               .userName = Text(item, "nick_name"),
                               .role = RoleOf(item),
                               .messageID = Text(item, "msg_id"),
                               .category = item["msg_category"].GetInt(),
                               .type = item["msg_type"].GetInt(),
                               .content = Text(item, "msg_content"),
                               .sendTime = item["msg_timestamp"].GetUInt64()};
        if (IsFromOther(message.userID, ownID) && IsWithin(message.content, kMaxText))
            messages.push_back(std::move(message));
    }
    m_callback->OnRecvBigRoomMsg(messages, Text(json, "room_id"));
}

void VumoPushClient::HandleRecvReliableMessage(const std::string& payload) {
    TV_LOG(ESYSLOG_DEBUG, "[HandleRecvReliableMessage] %s", payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback) return;
    const ReliableMessage message{.type = Text(json, "trans_type"),
                                  .data = Text(json, "trans_data"),
                                  .seq = json["trans_seq"].GetUInt(),
                                  .fromUserID = Text(json, "trans_idname"),
                                  .fromUserName = Text(json, "trans_nickname"),
                                  .sendTime = json["trans_send_time"].GetUInt64(),
                                  .role = json["trans_role"].GetUInt()};
    if (IsFromOther(message.fromUserID, m_setting.GetUserID()))
        m_callback->OnRecvReliableMsg(message, Text(json, "room_id"));
}

void VumoPushClient::HandleRecvPushLiveMsg(const std::string& payload, uint32_t subCommand) {
    const char* name = subCommand == kRequestJoin      ? "HandleRecvRequestJoinMsg] receive"
                       : subCommand == kJoinLiveResult ? "HandleRecvJoinLiveResult] recevie"
                       : subCommand == kInviteJoin     ? "HandleRecvInviteJoinMsg] receive"
                       : subCommand == kEndJoin        ? "HandleRecvEndJoinMsg] receive"
                                                       : "HandleRecvCustomMsg] recevie";
    TV_LOG(ESYSLOG_DEBUG, "[%s %s", name, payload.c_str());
    const CVumoJson json(payload.c_str());
    if (!json.IsValid() || !m_callback) return;
    const std::string requestID = Text(json, "request_id");
    if (requestID.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[HandleRecvPushLiveMsg] requestId is empty");
        return;
    }
    // A custom command has a list of addressees, and the service sends it to those only.
    const std::string toUserID = Text(json, "to_userid");
    if (subCommand != kCustomCommand && (toUserID.empty() || toUserID != m_setting.GetUserID())) {
        TV_LOG(ESYSLOG_ERROR, "[HandleRecvPushLiveMsg] strUserId is not equal");
        return;
    }
    const std::string roomID = Text(json, "room_id");
    const std::string userID = Text(json, "from_userid");
    const std::string userName = Text(json, "from_username");
    if (userID.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[HandleRecvPushLiveMsg] from UserId is empty");
        return;
    }
    switch (subCommand) {
        case kRequestJoin:
            return m_callback->OnRecvRequestJoinMsg(requestID, userID, userName, roomID);
        case kJoinLiveResult:
            return m_callback->OnRecvJoinLiveResultMsg(requestID, userID, userName,
                                                       json["result"].GetInt() != 0, roomID);
        case kInviteJoin:
            return m_callback->OnRecvInviteJoinMsg(requestID, userID, userName, roomID);
        case kEndJoin:
            return m_callback->OnRecvEndJoinLiveMsg(requestID, userID, userName, roomID);
        default:
            return m_callback->OnRecvCustomCommandMsg(requestID, userID, userName, roomID,
                                                      Text(json, "custom_content"));
    }
}

}  // namespace VUMO::ROOM
