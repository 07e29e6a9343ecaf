// The session of one room: login over HTTP, then over the push connection, the heartbeat that keeps
// it, and what the room is known to carry. Every outcome goes to the application through the
// callback centre.
//
// Only on the room task, callbacks included. These may end the session, so that its values are not
// to be relied on after one.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/timer.h"
#include "kernel/module/push/room_records.h"
#include "kernel/module/push/setting.h"
#include "room/callback_center.h"
#include "room/room_client.h"
#include "room/room_client_callback.h"
#include "room/room_info.h"
#include "room/room_show_callback.h"

namespace VUMO::ROOM {

class VumoRoomShow : private CVUMOTimer, public IVumoRoomClientCallback {
public:
    VumoRoomShow(Setting& setting, CVUMOTaskBase* roomTask);
    ~VumoRoomShow() override;

    bool Init();
    bool Uninit();
    void SetCallback(IVumoRoomShowCallback* callback) { m_showCallback = callback; }
    CallbackCenter& GetCallbackCenter() { return *m_callbackCenter; }

    // For the next login.
    void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate);
    void SetCustomToken(const std::string& token) { m_roomInfo.customToken = token; }

    // The session (room_show.cpp).
    bool LoginRoom(const std::string& userID, VumoRoomRole role, const std::string& roomID,
                   const std::string& roomName);
    bool LogoutRoom();
    bool IsLoggedIn() const { return m_state == State::LoggedIn; }
    // Logged in, but without pushes until their connection is back.
    bool IsReconnecting() const {
        return m_state == State::LoggingIn && m_loginStep == LoginStep::None;
    }
    void OnPushLogin(bool ok);

    // What keeps it or ends it (room_show_alive.cpp).
    void HandleNetTypeDidChange(int type);
    void OnPushReconnecting();
    void OnPushReloginSuccess();
    void OnPushDisconnect();
    void OnDoPushInnerHandShake(bool ok);
    void OnDoPushInnerLogin(int error);
    void OnDoPushInnerConnect(bool ok, const std::string& address);
    // True: it was meant for this user and session, which is over.
    bool OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID, int reason);

    // Streams of the other users (room_show_streams.cpp).
    bool GetCurrentStreamList();
    void OnRecvStreamAddedMsg(const std::vector<StreamInfo>& streams, const std::string& roomID,
                              int streamSeq);
    void OnRecvStreamDeletedMsg(const std::vector<StreamInfo>& streams, const std::string& roomID,
                                int streamSeq);
    void OnRecvStreamUpdateMsg(const std::vector<StreamInfo>& streams, const std::string& roomID,
                               int streamSeq);

    // Users (room_show_users.cpp).
    void GetServerUserList();
    void GetServerLatestUserList();
    void OnRecvUserInfoUpdateMsg(const std::vector<RoomUser>& users, const std::string& roomID,
                                 int userSeq);

    // Own streams.
    bool UpdateStreamInfo(VumoStreamUpdateType type, const std::string& streamID,
                          const std::string& extraInfo, const std::string& title, int sendSeq);
    bool UpdateStreamExtraInfo(const std::string& streamID, const std::string& extraInfo,
                               int sendSeq);

    // Signals.
    bool RequestJoinLive(const std::string& requestID);
    bool JoinLiveResult(const std::string& requestID, const std::string& toUserID, bool accept);
    bool InviteJoinLive(const std::string& toUserID, const std::string& requestID);
    bool EndJoinLive(const std::string& toUserID, const std::string& requestID);
    bool SendCustomCommand(const std::vector<std::string>& userIDs, const std::string& content,
                           const std::string& requestID);
    bool RequestVideoTalk(const std::vector<std::string>& userIDs, const std::string& content,
                          const std::string& requestID);
    bool CancelVideoTalk(const std::vector<std::string>& userIDs, const std::string& requestID);
    bool RespondRequestVideoTalk(const std::string& requestID, const std::string& toUserID,
                                 bool accept);
    void OnRecvRequestJoinLive(const std::string& requestID, const std::string& fromUserID,
                               const std::string& fromUserName, const std::string& roomID);
    void OnRecvJoinLiveResultMsg(const std::string& requestID, const std::string& fromUserID,
                                 const std::string& fromUserName, bool accepted,
                                 const std::string& roomID);
    void OnRecvEndJoinLiveMsg(const std::string& requestID, const std::string& fromUserID,
                              const std::string& fromUserName, const std::string& roomID);
    void OnRecvInviteJoinMsg(const std::string& requestID, const std::string& fromUserID,
                             const std::string& fromUserName, const std::string& roomID);
    void OnRecvCustomCommandMsg(const std::string& requestID, const std::string& fromUserID,
                                const std::string& fromUserName, const std::string& roomID,
                                const std::string& content);

    // Messages.
    bool SendRoomMessage(VumoMessageType type, VumoMessageCategory category,
                         VumoMessagePriority priority, const std::string& content, int seq);
    bool GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID, int count);
    bool SendCreateConversation(const std::string& name,
                                const std::vector<std::pair<std::string, std::string>>& members,
                                int seq);
    bool GetConversationInfo(const std::string& conversationID);
    bool SendConversationMessage(const std::string& conversationID, VumoMessageType type,
                                 const std::string& content, int seq);
    bool SendBigRoomMessage(VumoMessageType type, VumoMessageCategory category,
                            const std::string& content, int seq);
    bool Relay(VumoRelayType type, const std::string& data, int seq);
    bool SendReliableMessage(const std::string& type, const std::string& data, int seq);
    bool GetReliableMessage(const std::string& type, uint32_t localSeq, int seq);
    void OnRecvRoomMsg(const std::vector<RoomMessage>& messages, int lastMessageID,
                       int serverMessageID, const std::string& roomID);
    void OnRecvConversationMsg(const ConversationMessage& message, const std::string& roomID,
                               const std::string& conversationID);
    void OnRecvBigRoomMsg(const std::vector<BigRoomMessage>& messages, const std::string& roomID);
    void OnRecvReliableMsg(const ReliableMessage& message, const std::string& roomID);

private:
    enum class State { LoggingIn = 1, LoggedIn = 2, LoggedOut = 3 };
    // Which answer a login waits for.
    enum class LoginStep { None, Http, Push };

    static constexpr unsigned kHeartBeatTimer = 10001;
    static constexpr unsigned kNetworkLostTimer = 10002;
    static constexpr int kMaxHeartBeatFailures = 4;
    // A service that lists more users than this is not believed; the fetch fails.
    static constexpr size_t kMaxUsers = 200000;

    void OnTimer(unsigned id) override;
    void OnNetworkLostTimer();
    void StartRoomHeartBeat();
    void StopRoomHeartBeat();
    void RepeatHeartBeat();
    void Reset();
    // The same for a session that its room object still believes alive.
    void EndSession();

    bool SendLogin();
    void OnLoginRoomResult(int code, RoomLoginRsp& rsp) override;
    void StoreLogin(RoomLoginRsp& rsp);
    void ReportLoginFailure(int reloginCode, int loginCode);
    void ProcessLoginSuccess();
    void ProcessReloginSuccess();
    void SetLoginEvent(const char* name, AV::TaskMsg msg);
    void FinishLoginTask(int code, const char* text);
    void OnLogoutRoom(int code, const std::string& roomID) override;

    void OnHeartBeat(int code, const RoomHeartBeatRsp& rsp, const std::string& roomID) override;
    void HandleHeartBeatError(int code);
    void EndByHeartBeat(int error, int reported);
    void ApplyHeartBeat(const RoomHeartBeatRsp& rsp);

    // May a push or an answer of this room be handled now? An answer that says that the session is
    // unknown ends the session first.
    bool CheckSafeCallback(const std::string& roomID) const;
    bool CheckSafeCallback(const std::string& roomID, int code);

    void GetServerStreamList();
    void OnGetCurrentStreamList(int code, StreamListRsp& rsp) override;
    // Reports what changes when the known streams are replaced by the list, without this user's.
    void StreamUpdateCallback(std::vector<StreamInfo>& streams);
    bool AcceptStreamPush(const char* name, const std::vector<StreamInfo>& streams,
                          const std::string& roomID, int streamSeq);
    StreamInfo* FindOlderStream(const StreamInfo& pushed);

    void GetServerUserListWithPage(uint32_t index);
    void OnGetCurrentUserList(int code, uint32_t index, const UserListRsp& rsp) override;
    void AbandonUserList();
    void ReportUsers(const std::vector<RoomUser>& users, VumoUserUpdateType type);
    void MergePendingUserUpdates();
    void UpdateAnchorInfo(const std::vector<RoomUser>& users);

    Setting& m_setting;
    const std::shared_ptr<CallbackCenter> m_callbackCenter;
    const std::shared_ptr<VumoRoomClient> m_roomClient;
    IVumoRoomShowCallback* m_showCallback = nullptr;
    RoomInfo m_roomInfo;

    State m_state = State::LoggedOut;
    LoginStep m_loginStep = LoginStep::None;
    bool m_isRelogin = false;       // a login has completed before
    bool m_loginAsked = false;      // the application waits for OnLoginRoom
    bool m_firstHeartBeat = false;  // until one was answered
    bool m_logoutPending = false;
    int m_hbFailCount = 0;
    uint32_t m_loginTask = 0;  // open statistics task of the login

    int m_streamSeq = 0;  // the service's count of stream changes
    int m_streamSeqBeforeQuery = 0;
    std::vector<StreamInfo> m_streamList;
    std::vector<StreamInfo> m_reloginStreamList;
    bool m_isQueryingStreamList = false;

    int m_userSeq = 0;
    int m_userSeqBeforeQuery = 0;
    std::vector<RoomUser> m_fetchedUsers;        // pages of the running fetch
    std::vector<RoomUser> m_pendingUserUpdates;  // pushed meanwhile
    bool m_isQueryingUserList = false;
    bool m_userListAscending = false;  // the order of the running fetch, the same for all its pages
    bool m_userListWanted = false;     // the application has asked for one
};

}  // namespace VUMO::ROOM
