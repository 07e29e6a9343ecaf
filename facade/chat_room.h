// The chat room: a second room of the same user, beside that of the streams. Over it the
// application sends broadcast messages, chats in groups and asks for video talk.
//
// It exists when the application had asked for it before the SDK was initialised. No exported
// function brings it into a room: until Login() its requests are answered as not logged in.
// On "mt", but for the operations of the application.
#pragma once

#include <atomic>

#include "facade/current_user.h"
#include "facade/main_task.h"
#include "facade/room_object.h"
#include "facade/tivora_callback_center.h"
#include "facade/video_talk.h"
#include "tivora/room_callback.h"

namespace VUMO::TIVORA {

class ChatRoom final : private ROOM::IVumoRoomCallback {
public:
    ChatRoom(MainTask& main, CallbackCenter& callbacks, CurrentUser& user)
        : m_main(main), m_callbacks(callbacks), m_user(user) {}

    void SetUsed(bool isUsed) { m_isUsed = isUsed; }  // for the next Begin()
    bool IsUsed() const { return m_isUsed; }
    void Begin(unsigned appID);
    void End();

    // What the application asks for, from any thread. The number of what was sent, or -1 and false
    // when it was refused.
    bool Login(const char* roomID);
    bool Logout();
    int SendBroadMessage(ROOM::VumoMessageType type, ROOM::VumoMessageCategory category,
                         ROOM::VumoMessagePriority priority, const char* content);
    int CreateGroupChat(const char* name, const ROOM::VumoUser* members, unsigned count);
    bool GetGroupChatInfo(const char* groupID);
    int SendGroupChatMessage(const char* groupID, ROOM::VumoMessageType type, const char* content);
    int RequestVideoTalk(const ROOM::VumoUser* members, unsigned count, const char* content);
    bool CancelVideoTalk(int requestSeq);
    bool RespondVideoTalk(int respondSeq, bool accept);

private:
    bool Exists() const;
    // Has the room do it on "mt".
    template <class Job>
    void Post(Job job);

    // What the room reports.
    void OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                     unsigned count) override;
    void OnLogoutRoom(int error, const char* roomID) override;
    void OnKickOut(const char* roomID, unsigned reason) override;
    void OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) override;
    void OnUpdateOnlineCount(int count, const char* roomID) override;
    void OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                      ROOM::VumoUserUpdateType type) override;
    void OnSendRoomMessage(int error, const char* roomID, int seq, uint64_t messageID) override;
    void OnRecvRoomMessage(const ROOM::VumoRoomMessage* messages, unsigned count,
                           const char* roomID) override;
    void OnCreateConversation(int error, const char* roomID, int seq,
                              const char* conversationID) override;
    void OnGetConversationInfo(int error, const char* roomID, const char* conversationID,
                               const ROOM::VumoConversationInfo* info,
                               const ROOM::VumoUser* members, unsigned memberCount) override;
    void OnSendConversationMessage(int error, const char* roomID, const char* conversationID,
                                   int seq, uint64_t messageID) override;
    void OnRecvConversationMessage(const ROOM::VumoConversationMessage* message,
                                   const char* conversationID, const char* roomID) override;
    void OnSendRequestVideoTalk(int error, const char* requestID, const char* roomID) override;
    void OnSendCancelVideoTalk(int error, const char* requestID, const char* roomID) override;
    void OnSendRespondVideoTalk(int error, const char* requestID, const char* roomID) override;
    void OnRecvRequestVideoTalk(const char* requestID, const char* userID, const char* userName,
                                const char* roomID, const char* content) override;
    void OnRecvCancelVideoTalk(const char* requestID, const char* userID, const char* userName,
                               const char* roomID) override;
    void OnRecvRespondVideoTalk(const char* requestID, const char* userID, const char* userName,
                                const char* roomID, bool isAccepted) override;

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    CurrentUser& m_user;
    std::atomic<bool> m_isUsed{false};
    std::atomic<bool> m_exists{false};
    unsigned m_appID = 0;
    RoomObject m_room;
    VideoTalk m_talk{m_main, m_callbacks, m_room};
};

}  // namespace VUMO::TIVORA
