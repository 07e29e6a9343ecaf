/*
 * Runs a chat room beside the main one. A public call checks its arguments on the caller's thread,
 * copies the texts it needs and posts a job to m_main, which talks to the room later. So a good
 * return value means only that the job is queued, and the outcome comes back through the On...
 * methods, which hand it to m_callbacks. Where a call returns a sequence number, the report
 * carries the same number. Video talks are kept by m_talk, which gets both the calls and the
 * reports. Calls are refused before Begin() and after End().
 */
#include "facade/chat_room.h"

#include "facade/log.h"
#include "facade/room_texts.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "CRImpl";

// Logs the refusal and gives the -1 that functions with a sequence number return. Functions that
// return bool must drop this value and return false themselves, since -1 would turn into true.
int Refuse(const char* function, const char* reason) {
    TV_LOG(ESYSLOG_ERROR, "[%s] %s", function, reason);
    return -1;
}

}  // namespace

void ChatRoom::Begin(unsigned appID) {
    // An application that does not use the chat room gets no room object, and Exists() then stays
    // false.
    if (!m_isUsed) return;
    m_appID = appID;
    m_room.Create(this);
    // Set last, so that calls are let through only when there is a room to take them.
    m_exists = true;
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InitSDK] alloc chatRoom");
}

// The flag falls first, so new calls are refused while the room is being released. Jobs that are
// still queued are caught by the null check in Post().
void ChatRoom::End() {
    m_exists = false;
    m_room.Release();
    m_talk.Forget();
}

// Logs only when the chat room is wanted but not there, between End() and the next Begin() for
// example. If it is not used at all, the answer is a silent false.
bool ChatRoom::Exists() const {
    if (m_isUsed && !m_exists) Refuse("CheckChatRoomExist", "object not alloc");
    return m_isUsed && m_exists;
}

// A job runs after the call that made it has returned, so it must own what it uses: strings by
// value, no pointers of the caller's. It is kept inside a lambda that is not mutable, hence a job
// that changes its own captures would not compile.
template <class Job>
void ChatRoom::Post(Job job) {
    m_main.Post([this, job = std::move(job)] {
        // The room is fetched when the job runs, not when it is posted, as End() may have come in
        // between. The job is then dropped without a report.
        if (ROOM::IVumoRoom* const room = m_room.Get()) job(*room);
    });
}

// --- Login ---

bool ChatRoom::Login(const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[LoginChatRoom] roomId %s", Shown(roomID));
    if (!roomID) Refuse("LoginChatRoom", "roomId Invalid");
    // The null check stands first, so a missing ID logs one refusal and not a second one from
    // Exists().
    if (!roomID || !Exists()) return false;
    // Copying is allowed only now: a std::string must not be made from null.
    Post([this, roomID = std::string(roomID)](ROOM::IVumoRoom& room) {
        // The user of the main room: all rooms share one.
        const CurrentUser::Names user = m_user.GetOrMakeUp(m_appID);
        room.SetRoomConfig(true, true);
        // True means that the login is under way and OnLoginRoom will bring its result. False
        // means no such report, so the application is told below instead.
        if (room.LoginRoom(user.id.c_str(), user.name.c_str(), ROOM::kRoleAudience, roomID.c_str(),
                           ""))
            return;
        m_callbacks.Tell(&IChatRoomCallback::OnLoginChatRoom, int(kErrorNotStarted));
    });
    return true;
}

bool ChatRoom::Logout() {
    if (!Exists()) return false;
    Post([this](ROOM::IVumoRoom& room) {
        // Done inside the job, so that talks are forgotten in turn, after the jobs posted earlier
        // and just before the room is left.
        m_talk.Forget();
        room.LogoutRoom();
    });
    return true;
}

// --- Messages ---

int ChatRoom::SendBroadMessage(ROOM::VumoMessageType type, ROOM::VumoMessageCategory category,
                               ROOM::VumoMessagePriority priority, const char* content) {
    if (!Exists()) return -1;
    // What users say to each other is no matter of the log's.
    TV_LOG(ESYSLOG_NOTICE, "[SendBroadMessage] type %d, messageContent %s", type, Hidden(content));
    // Must come before strlen, which cannot take null. The log line above can, since Hidden() gets
    // the pointer first.
    if (!content) return Refuse("VumoChatRoom::SendRoomMessage", "content is NULL");
    // The limit counts bytes, not characters: an "é" in UTF-8 takes two. A text of exactly
    // kMaxMessageLength bytes still passes.
    if (strlen(content) > kMaxMessageLength)
        return Refuse("VumoChatRoom::SendRoomMessage", "content is too large");
    // Drawn before posting, so the caller has the number in hand to match with OnSendBroadMessage.
    const int seq = int(m_main.NextSeq());
    // The string named content replaces the pointer of that name inside the job. A plain [=] would
    // keep only the pointer, which may be dead by then.
    Post([=, content = std::string(content)](ROOM::IVumoRoom& room) {
        room.SendRoomMessage(seq, type, category, priority, content.c_str());
    });
    return seq;
}

int ChatRoom::CreateGroupChat(const char* name, const ROOM::VumoUser* members, unsigned count) {
    if (!Exists()) return -1;
    if (!members) return Refuse("CreateGroupChat", "member is Invalid");
    TV_LOG(ESYSLOG_NOTICE, "[CreateGroupChat] groupName %s", Shown(name));
    if (count == 0) return Refuse("VumoChatRoom::CreateConversation", "member is NULL");
    const int seq = int(m_main.NextSeq());
    // A missing name is allowed and becomes an empty one, unlike missing members.
    Post([seq, name = std::string(name ? name : ""),
          members = List(members, count)](ROOM::IVumoRoom& room) {
        room.CreateConversation(seq, name.c_str(), members.data(), unsigned(members.size()));
    });
    return seq;
}

bool ChatRoom::GetGroupChatInfo(const char* groupID) {
    if (!Exists()) return false;
    if (!groupID) {
        Refuse("GetGroupChatInfo", "groupId is Invalid");
        return false;
    }
    // Logged after the check, because groupID goes to %s without Shown().
    TV_LOG(ESYSLOG_NOTICE, "[GetGroupChatInfo] groupId %s", groupID);
    // There is no sequence number for this query, so the answer can be matched only by the group's
    // ID.
    Post([id = std::string(groupID)](ROOM::IVumoRoom& room) {
        room.GetConversationInfo(id.c_str());
    });
    return true;
}

int ChatRoom::SendGroupChatMessage(const char* groupID, ROOM::VumoMessageType type,
                                   const char* content) {
    if (!Exists()) return -1;
    if (!groupID || !content)
        return Refuse("SendGroupChatMessage", "groupId or messageContent is Invalid");
    TV_LOG(ESYSLOG_NOTICE, "[SendGroupChatMessage] groudId %s, content %s", groupID,
           Hidden(content));
    const int seq = int(m_main.NextSeq());
    Post([seq, id = std::string(groupID), type,
          content = std::string(content)](ROOM::IVumoRoom& room) {
        room.SendConversationMessage(seq, id.c_str(), type, content.c_str());
    });
    return seq;
}

int ChatRoom::RequestVideoTalk(const ROOM::VumoUser* members, unsigned count, const char* content) {
    // The arguments go on unchecked, and m_talk supplies the number that CancelVideoTalk takes
    // later.
    return Exists() ? m_talk.Request(members, count, content) : -1;
}

bool ChatRoom::CancelVideoTalk(int requestSeq) {
    if (!Exists()) return false;
    TV_LOG(ESYSLOG_NOTICE, "[CancelVideoTalk] requestSeq %d", requestSeq);
    // Zero is no request's number here, so m_talk is not troubled with it.
    if (requestSeq == 0) return false;
    m_talk.Cancel(requestSeq);
    return true;
}

bool ChatRoom::RespondVideoTalk(int respondSeq, bool accept) {
    if (!Exists()) return false;
    TV_LOG(ESYSLOG_NOTICE, "[RespondVideoTalk] respondSeq %d result %d", respondSeq, accept);
    m_talk.Respond(respondSeq, accept);
    return true;
}

// --- What the room reports ---

void ChatRoom::OnLoginRoom(int error, const char*, const ROOM::VumoStreamInfo*, unsigned count) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::OnLoginRoom] error %d", error);
    if (count) TV_LOG(ESYSLOG_ERROR, "[VumoChatRoom::OnLoginRoom] should be empty");
    // A chat room should have no streams, so any stream turns the result into a failure: error 0
    // with 2 streams is told as -1, error 0 with none as 0.
    m_callbacks.Tell(&IChatRoomCallback::OnLoginChatRoom, count ? -1 : error);
    // Asked for only after a login that was told as good, and posted like any other job, so a room
    // released meanwhile is not touched.
    if (error == 0 && count == 0) Post([](ROOM::IVumoRoom& room) { room.GetUserList(); });
}

void ChatRoom::OnLogoutRoom(int error, const char*) {
    m_callbacks.Tell(&IChatRoomCallback::OnLogoutChatRoom, error);
}

void ChatRoom::OnKickOut(const char*, unsigned reason) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::OnKickOut] reason %u", reason);
    // The application gets one fixed code. The room's own reason is found in the log only.
    m_callbacks.Tell(&IChatRoomCallback::OnKickOutChatRoom, int(kErrorKickedOut));
}

void ChatRoom::OnConnectState(ROOM::VumoConnectState state, int error, const char*) {
    m_callbacks.Tell(&IChatRoomCallback::OnChatRoomConnectState, int(state), error);
}

void ChatRoom::OnUpdateOnlineCount(int count, const char* roomID) {
    // The one report here that goes to IIMCallback instead of IChatRoomCallback.
    m_callbacks.Tell(&IIMCallback::OnUpdateOnlineCount, count, roomID);
}

void ChatRoom::OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char*,
                            ROOM::VumoUserUpdateType type) {
    m_callbacks.Tell(&IChatRoomCallback::OnChatRoomUserUpdate, List(users, count), type);
}

void ChatRoom::OnSendRoomMessage(int error, const char* roomID, int seq, uint64_t messageID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::OnSendRoomMessage] sendSeq: %d, errorCode: %d, roomID: %s, messageId: "
           "%llu",
           seq, error, Shown(roomID), static_cast<unsigned long long>(messageID));
    // The number is the one SendBroadMessage returned. The room's ID is left out, as there is only
    // one chat room at a time.
    m_callbacks.Tell(&IChatRoomCallback::OnSendBroadMessage, error, seq, messageID);
}

void ChatRoom::OnRecvRoomMessage(const ROOM::VumoRoomMessage* messages, unsigned count,
                                 const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::OnRecvRoomMessage] messageCount: %u, roomID: %s", count,
           Shown(roomID));
    m_callbacks.Tell(&IChatRoomCallback::OnRecvBroadMessage, List(messages, count));
}

void ChatRoom::OnCreateConversation(int error, const char* roomID, int seq,
                                    const char* conversationID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::OnCreateConversation] errorCode: %d, roomID: %s, conversationID: %s, "
           "sendSeq %d",
           error, Shown(roomID), Shown(conversationID), seq);
    m_callbacks.Tell(&IChatRoomCallback::OnCreateGroupChat, error, seq, conversationID);
}

void ChatRoom::OnGetConversationInfo(int error, const char* roomID, const char* conversationID,
                                     const ROOM::VumoConversationInfo* info,
                                     const ROOM::VumoUser* members, unsigned memberCount) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::OnGetConversationInfo] errorCode: %d, roomID: %s, conversationID: %s",
           error, Shown(roomID), Shown(conversationID));
    // Carries no sequence number: the conversation's ID tells the application which query this
    // answers.
    m_callbacks.Tell(&IChatRoomCallback::OnGetGroupChatInfo, error, conversationID, info,
                     List(members, memberCount));
}

void ChatRoom::OnSendConversationMessage(int error, const char* roomID, const char* conversationID,
                                         int seq, uint64_t messageID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::OnSendConversationMessage] errorCode: %d, roomID: %s, conversationID: "
           "%s, sendSeq: %d, messageID: %llu",
           error, Shown(roomID), Shown(conversationID), seq,
           static_cast<unsigned long long>(messageID));
    m_callbacks.Tell(&IChatRoomCallback::OnSendGroupChatMessage, error, conversationID, seq,
                     messageID);
}

void ChatRoom::OnRecvConversationMessage(const ROOM::VumoConversationMessage* message,
                                         const char* conversationID, const char*) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::OnRecvConversationMessage] conversationID: %s",
           Shown(conversationID));
    m_callbacks.Tell(&IChatRoomCallback::OnRecvGroupChatMessage, message, conversationID);
}

void ChatRoom::OnSendRequestVideoTalk(int error, const char* requestID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[OnSendRequestVideoTalk] error %d, requestId %s, roomId %s", error,
           Shown(requestID), Shown(roomID));
    // The report names the talk by its text ID, while the application cancels by number. Linking
    // the two is left to m_talk, here and in the reports below.
    m_talk.OnRequestSent(error, requestID);
}

void ChatRoom::OnSendCancelVideoTalk(int error, const char* requestID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[OnSendCancelVideoTalk] error %d, requestId %s, roomId %s", error,
           Shown(requestID), Shown(roomID));
    m_talk.OnCancelSent(error, requestID);
}

void ChatRoom::OnSendRespondVideoTalk(int error, const char* requestID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[OnSendRespondVideoTalk] error %d, requestId %s, roomId %s", error,
           Shown(requestID), Shown(roomID));
    m_talk.OnAnswerSent(error, requestID);
}

void ChatRoom::OnRecvRequestVideoTalk(const char* requestID, const char* userID,
                                      const char* userName, const char*, const char* content) {
    // Someone else's request: it has no number from a call of ours, so m_talk gets the ID along
    // with the user.
    m_talk.OnRequest(requestID, userID, userName, content);
}

void ChatRoom::OnRecvCancelVideoTalk(const char* requestID, const char* userID,
                                     const char* userName, const char*) {
    m_talk.OnCancel(requestID, userID, userName);
}

void ChatRoom::OnRecvRespondVideoTalk(const char* requestID, const char* userID,
                                      const char* userName, const char*, bool isAccepted) {
    // The other side's answer to our request, not to be confused with OnSendRespondVideoTalk,
    // which tells how the sending of our own answer went.
    m_talk.OnAnswer(requestID, userID, userName, isAccepted);
}

}  // namespace VUMO::TIVORA
