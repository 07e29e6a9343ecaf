// The exported functions of the room: its login, and what its users say to each other.

#include "facade/tivora_impl.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVAPI";

VumoTivoraImpl& Impl() {
    return VumoTivoraImpl::Get();
}

}  // namespace

void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) {
    TV_LOG(ESYSLOG_NOTICE, "[SetRoomConfig]");
    Impl().GetLogin().SetConfig(audienceCreateRoom, userStateUpdate);
}

// Only the call is logged, never the token, which would otherwise end up in the log.
void SetCustomToken(const char* token) {
    TV_LOG(ESYSLOG_NOTICE, "[SetCustomToken]");
    Impl().GetLogin().SetToken(token);
}

// The role is fixed: whoever logs in through this function does so as audience. There is only one
// text to give, so the room ID also fills the third argument of Login.
bool LoginRoom(const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[LoginRoom] %s", Shown(roomID));
    return Impl().GetLogin().Login(roomID, ROOM::kRoleAudience, roomID);
}

// Goes to the implementation object as a whole and not to the login object, as LoginRoom does. The
// answer is true in each case, so it doesn't tell whether there was a room to leave.
bool LogoutRoom() {
    TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom] enter");
    Impl().LogoutRoom();
    return true;
}

// --- Messages ---

int SendRoomMessage(VumoMessageType type, VumoMessageCategory category,
                    VumoMessagePriority priority, const char* content) {
    return Impl().GetMessages().SendRoomMessage(type, category, priority, content);
}
// The short form: it fills in the default priority and takes the same path as SendRoomMessage.
int SendRoomMessageEx(VumoMessageType type, VumoMessageCategory category, const char* content) {
    return SendRoomMessage(type, category, ROOM::kPriorityDefault, content);
}
// The bool speaks for the request alone. No argument can carry messages back, so those that are
// found can't be read from this call.
bool GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID, int count) {
    return Impl().GetMessages().GetRoomMessage(priority, ascending, messageID, count);
}
// The members are an array of count entries. Pointer and count go on unchecked and uncopied, so
// the array must stay valid for at least the length of the call.
int CreateConversation(const char* name, VumoUser* members, unsigned count) {
    return Impl().GetMessages().CreateConversation(name, members, count);
}
bool GetConversationInfo(const char* conversationID) {
    return Impl().GetMessages().GetConversationInfo(conversationID);
}
int SendConversationMessage(const char* conversationID, VumoMessageType type, const char* content) {
    return Impl().GetMessages().SendConversationMessage(conversationID, type, content);
}
// Takes no priority, unlike SendRoomMessage, and is a separate method of the message object.
int SendBigRoomMessage(VumoMessageType type, VumoMessageCategory category, const char* content) {
    return Impl().GetMessages().SendBigRoomMessage(type, category, content);
}
int SendReliableMessage(const char* type, const char* data) {
    return Impl().GetMessages().SendReliableMessage(type, data);
}
int GetReliableMessage(const char* type, unsigned localSeq) {
    return Impl().GetMessages().GetReliableMessage(type, localSeq);
}
int SendCustomCommand(VumoUser* members, unsigned count, const char* content) {
    return Impl().GetMessages().SendCustomCommand(members, count, content);
}
// The log gets the type only; the data is left out of it.
int Relay(VumoRelayType type, const char* data) {
    TV_LOG(ESYSLOG_NOTICE, "[Relay] relayType:%d", type);
    return Impl().GetMessages().Relay(type, data);
}

// --- Join-live ---

int RequestJoinLive() {
    return Impl().GetJoinLive().Request();
}
// The seq picks the request that is being answered, and result carries the answer as a plain
// number.
bool RespondJoinLiveReq(int seq, int result) {
    return Impl().GetJoinLive().Respond(seq, result);
}
int InviteJoinLive(const char* userID) {
    return Impl().GetJoinLive().Invite(userID);
}
// An invitation is answered through RespondToInvitation, a request through Respond. The two paths
// are separate, so a seq from one shouldn't be given to the other.
bool RespondInviteJoinLiveReq(int seq, int result) {
    return Impl().GetJoinLive().RespondToInvitation(seq, result);
}
int EndJoinLive(const char* userID) {
    return Impl().GetJoinLive().End(userID);
}

// --- Chat room ---

int SendBroadMessage(VumoMessageType type, VumoMessageCategory category,
                     VumoMessagePriority priority, const char* content) {
    return Impl().GetChatRoom().SendBroadMessage(type, category, priority, content);
}
// The same arguments as CreateConversation, but handled by the chat room object, which keeps its
// groups apart from the conversations of the message object.
int CreateGroupChat(const char* name, VumoUser* members, unsigned count) {
    return Impl().GetChatRoom().CreateGroupChat(name, members, count);
}
bool GetGroupChatInfo(const char* groupID) {
    return Impl().GetChatRoom().GetGroupChatInfo(groupID);
}
int SendGroupChatMessage(const char* groupID, VumoMessageType type, const char* content) {
    return Impl().GetChatRoom().SendGroupChatMessage(groupID, type, content);
}
int RequestVideoTalk(VumoUser* members, unsigned count, const char* content) {
    return Impl().GetChatRoom().RequestVideoTalk(members, count, content);
}
// Takes the number of the request to be cancelled, so the caller has to keep what RequestVideoTalk
// answered.
bool CancelVideoTalk(int requestSeq) {
    return Impl().GetChatRoom().CancelVideoTalk(requestSeq);
}
bool RespondVideoTalk(int respondSeq, bool accept) {
    return Impl().GetChatRoom().RespondVideoTalk(respondSeq, accept);
}
// They name no room, and so do nothing.
bool LoginChatRoom() {
    // True lets the caller go on as after a success. Nothing is called, so no callback results
    // from it either.
    return true;
}
bool LogoutChatRoom() {
    return true;
}

}  // namespace VUMO::TIVORA
