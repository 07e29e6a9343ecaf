/*
 * Creates conversations, asks for their details, sends messages to them and hands on the messages
 * pushed from them. The three requests go to one path and are told apart by a command number.
 * Refuse checks the arguments first; an error goes straight to the callback with a null room ID,
 * and nothing is sent. Otherwise Ask sends the request, and its handler reads the contents of the
 * answer and reports the result, good or bad, through the same callback. The sequence number or
 * conversation ID of the call is handed back there, so that the application can match the two.
 */
#include "room/conversations.h"

#include <algorithm>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr char kPath[] = "/tivora/im";
constexpr int kCreateCommand = 3101;
constexpr int kInfoCommand = 3102;
constexpr int kSendCommand = 3105;
constexpr size_t kMaxContent = 511;  // what the receivers' records hold

}  // namespace

// Members without an ID are left out of the request, which is refused if none remains: an empty ID
// next to "u1" sends u1 alone, while an empty ID by itself gives kRoomBadArgument.
void Conversations::SendCreateConversation(const std::string& name, const Members& members,
                                           int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[CreateConversation] name %s", name.c_str());
    int error = Refuse("SendCreateConversation", {{.text = name, .mayBeEmpty = true}});
    std::vector<JsonObject> users;
    for (const auto& [userID, userName] : members) {
        // Once an error is known, later members aren't checked, so that the first one is reported.
        if (!error)
            error = Refuse("SendCreateConversation",
                           {{.text = userID, .max = kMaxUserID, .mayBeEmpty = true},
                            {.text = userName, .mayBeEmpty = true}});
        if (!userID.empty()) users.push_back({{"id_name", userID}, {"nick_name", userName}});
    }
    if (!error && users.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[SendCreateConversation] member is empty");
        error = kRoomBadArgument;
    }
    // No answer will come, so the callback is made here, before the call returns.
    if (error) return m_room.callbacks.OnCreateConversation(error, nullptr, seq, nullptr);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::SendCreateConversation] seq %d, %zu members", seq,
           users.size());
    m_room.Ask(
        {.path = kPath,
         .name = "SendCreateConversation",
         .answerText = "[SendCreateConversation] error: %u, rsp: %s",
         .members = RequestMembers(kCreateCommand, {{"cvst_name", name}, {"user_ids", users}}),
         .msgs = {{"SendSeq", uint32_t(seq)},
                  {"ConverName", name},
                  {"RoomId", m_room.info.session.roomID}}},
        [this, seq](RoomAnswer& answer) {
            // The handler takes the answer by a reference it may write to, since it changes the
            // result here: success without an ID is reported as kUnreadableAnswer.
            const std::string id = AnswerContents(answer)["cvst_id"].GetStdString();
            // Nobody could use it.
            if (answer.result == 0 && id.empty()) answer.result = kUnreadableAnswer;
            TV_LOG(ESYSLOG_NOTICE, "[OnSendCreateConversation] %d", answer.result);
            // A copy, so that the text passed on stays valid even if the callback changes the
            // session.
            const std::string roomID = m_room.info.session.roomID;
            m_room.callbacks.OnCreateConversation(answer.result, roomID.c_str(), seq, id.c_str());
        });
}

void Conversations::GetConversationInfo(const std::string& conversationID) {
    TV_LOG(ESYSLOG_NOTICE, "[GetConversationInfo] %s", conversationID.c_str());
    if (const int error =
            Refuse("GetConversationInfo", {{.text = conversationID, .what = "converID"}}))
        return m_room.callbacks.OnGetConversationInfo(error, nullptr, conversationID.c_str(),
                                                      nullptr, nullptr, 0u);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::GetConversationInfo]");
    // The ID is captured by value, because the caller's string may be gone when the answer comes.
    m_room.Ask({.path = kPath,
                .name = "GetConversationInfo",
                .answerText = "[GetConversationInfo] error: %u, rsp: %s",
                .members = RequestMembers(kInfoCommand, {{"cvst_id", conversationID}}),
                .msgs = {{"ConverId", conversationID}, {"RoomId", m_room.info.session.roomID}},
                .uploadStatistics = true},
               [this, conversationID](const RoomAnswer& answer) {
                   OnGetConversationInfo(conversationID, answer);
               });
}

// Runs for failed answers too; the application gets the result with whatever the contents yielded.
// The info and the members are locals here, so their pointers are good only during the callback.
void Conversations::OnGetConversationInfo(const std::string& conversationID,
                                          const RoomAnswer& answer) {
    TV_LOG(ESYSLOG_NOTICE, "[OnGetConversationInfo] %d", answer.result);
    const AV::CVumoJson contents = AnswerContents(answer);
    VumoConversationInfo info;
    CopyText(info.name, contents["cvst_name"].GetStdString());
    // An ID longer than kMaxUserID isn't copied at all; info.creator then keeps its initial value.
    if (const std::string creator = contents["cvst_creator"].GetStdString();
        creator.size() <= kMaxUserID)
        CopyText(info.creator, creator);
    info.createTime = contents["create_time"].GetInt();
    std::vector<VumoUser> members;
    const AV::CVumoJson list = contents["user_ids"];
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        VumoUser member;
        // An entry whose ID can't be copied is skipped, so the count reported may be below the
        // array's size: of three entries with one such ID, two are passed on.
        if (!CopyText(member.userID, list[i]["id_name"].GetStdString())) continue;
        CopyText(member.userName, list[i]["nick_name"].GetStdString());
        members.push_back(member);
    }
    const std::string roomID = m_room.info.session.roomID;
    m_room.callbacks.OnGetConversationInfo(answer.result, roomID.c_str(), conversationID.c_str(),
                                           &info, members.data(), unsigned(members.size()));
}

void Conversations::SendConversationMessage(const std::string& conversationID, VumoMessageType type,
                                            const std::string& content, int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[SendConversationMessage] %s, content %s", conversationID.c_str(),
           Hidden(content));
    // A refused message is reported with message ID 0, since the service gave it none.
    if (const int error =
            Refuse("SendConversationMessage",
                   {{.text = conversationID, .what = "converID"}, {content, kMaxContent}}))
        return m_room.callbacks.OnSendConversationMessage(error, nullptr, conversationID.c_str(),
                                                          seq, 0u);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::SendConversationMessage] seq %d, %zu bytes", seq,
           content.size());
    m_room.Ask({.path = kPath,
                .name = "SendConversationMessage",
                .answerText = "[SendConversationMessage] error: %u, rsp: %s",
                .members = RequestMembers(
                    kSendCommand,
                    {{"cvst_id", conversationID}, {"msg_type", type}, {"msg_content", content}}),
                .msgs = {{"SendSeq", uint32_t(seq)},
                         {"Content", content},
                         {"MsgType", type},
                         {"ConverId", conversationID},
                         {"RoomId", m_room.info.session.roomID}}},
               [this, conversationID, seq](const RoomAnswer& answer) {
                   TV_LOG(ESYSLOG_NOTICE, "[OnSendConversationMessage] %d", answer.result);
                   const uint64_t id = AnswerContents(answer)["msg_id"].GetUInt64();
                   const std::string roomID = m_room.info.session.roomID;
                   m_room.callbacks.OnSendConversationMessage(answer.result, roomID.c_str(),
                                                              conversationID.c_str(), seq, id);
               });
}

// True means that the command belongs here, not that a message was delivered: one without a usable
// sender or content is dropped and still counts as handled.
bool Conversations::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command != kPushConversationMessage) return false;
    const std::string conversationID = push["cvst_id"].GetStdString();
    const std::string content = push["msg_content"].GetStdString();
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvConversationMsg] %s, %zu bytes", conversationID.c_str(),
           content.size());
    VumoConversationMessage message;
    // The sender's ID and the content are required; a missing name doesn't stop the message.
    if (!CopyText(message.userID, push["id_name"].GetStdString()) || content.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvConversationMsg] userId or content is mepty");
        return true;
    }
    CopyText(message.userName, push["nick_name"].GetStdString());
    CopyText(message.content, content);
    message.messageID = push["msg_id"].GetUInt64();
    message.type = push["msg_type"].GetInt();
    message.sendTime = push["send_time"].GetUInt64();
    const std::string roomID = m_room.info.session.roomID;
    // The message is a local, so the application has to copy what it wants to keep.
    m_room.callbacks.OnRecvConversationMessage(&message, conversationID.c_str(), roomID.c_str());
    return true;
}

}  // namespace VUMO::ROOM
