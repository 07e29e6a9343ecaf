// Hands what the room reports to the part of the top-level interface that it concerns, or straight
// to the application: one line for each report. On "mt".
#pragma once

#include "facade/join_live.h"
#include "facade/publisher.h"
#include "facade/room_login.h"
#include "facade/snapshots.h"
#include "tivora/room_callback.h"

namespace VUMO::TIVORA {

// The receiver of the room's reports. Its overrides are private because they are meant to be
// reached through ROOM::IVumoRoomCallback alone, the type that RoomObject::Create() takes. An
// object registered there must live until RoomObject::Release() or until another callback replaces
// it.
class RoomReports final : public ROOM::IVumoRoomCallback {
public:
    // Keeps references only and calls none of the parts, so it can be built before they have
    // anything to do; all five must outlive it.
    RoomReports(CallbackCenter& callbacks, RoomLogin& login, JoinLive& joinLive,
                Publisher& publisher, Snapshots& snapshots)
        : m_callbacks(callbacks),
          m_login(login),
          m_joinLive(joinLive),
          m_publisher(publisher),
          m_snapshots(snapshots) {}

private:
    // For this and the other reports with a list, the count says how many elements the pointer
    // leads to. With a count of 0 the pointer must not be read.
    void OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                     unsigned count) override;
    void OnLogoutRoom(int error, const char* roomID) override;
    void OnKickOut(const char* roomID, unsigned reason) override;
    // Comes without a call of the application, so it may arrive between any two other reports.
    void OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) override;
    void OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                      ROOM::VumoUserUpdateType type) override;
    void OnUpdateOnlineCount(int count, const char* roomID) override;
    // One report carries one type for all its streams, so the type is looked at once for the whole
    // list.
    void OnRecvStreamUpdated(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                             unsigned count, const char* roomID) override;
    void OnRecvStreamInfoUpdated(const ROOM::VumoStreamInfo* streams, unsigned count,
                                 const char* roomID) override;

    // sendSeq is the number of the sending that is answered; m_publisher gets it together with the
    // stream ID.
    void OnSendStreamUpdateInfo(int error, const char* roomID, unsigned sendSeq,
                                const char* streamID) override;
    void OnSendStreamExtraInfo(int error, const char* roomID, unsigned sendSeq,
                               const char* streamID) override;

    // The OnSend methods report how a sending went, the OnRecv methods what another user did. Both
    // carry the request ID that ties the steps of one join-live together.
    void OnSendRequestJoinLive(int error, const char* requestID, const char* roomID) override;
    void OnSendInviteJoinLive(int error, const char* requestID, const char* roomID) override;
    void OnSendEndJoinLive(int error, const char* requestID, const char* roomID) override;
    void OnSendJoinLiveResult(int error, const char* requestID, const char* roomID) override;
    void OnRecvRequestJoinLive(const char* requestID, const char* userID, const char* userName,
                               const char* roomID) override;
    void OnRecvInviteJoinLive(const char* requestID, const char* userID, const char* userName,
                              const char* roomID) override;
    // The other user's answer, not to be confused with OnSendJoinLiveResult, which tells whether
    // this user's own answer was sent.
    void OnRecvJoinLiveResult(const char* requestID, const char* userID, const char* userName,
                              bool isAccepted, const char* roomID) override;
    void OnRecvEndJoinLive(const char* requestID, const char* userID, const char* userName,
                           const char* roomID) override;

    // In the message reports seq identifies the application's call, while messageID or messageSeq
    // identifies the message. Reports of received messages have no seq.
    void OnSendRoomMessage(int error, const char* roomID, int seq, uint64_t messageID) override;
    void OnGetRoomMessage(int error, const ROOM::VumoRoomMessage* messages, unsigned count,
                          const char* roomID, bool hasMore) override;
    void OnRecvRoomMessage(const ROOM::VumoRoomMessage* messages, unsigned count,
                           const char* roomID) override;
    void OnCreateConversation(int error, const char* roomID, int seq,
                              const char* conversationID) override;
    // info is one object and members an array of memberCount elements; the count doesn't concern
    // info.
    void OnGetConversationInfo(int error, const char* roomID, const char* conversationID,
                               const ROOM::VumoConversationInfo* info,
                               const ROOM::VumoUser* members, unsigned memberCount) override;
    void OnSendConversationMessage(int error, const char* roomID, const char* conversationID,
                                   int seq, uint64_t messageID) override;
    void OnRecvConversationMessage(const ROOM::VumoConversationMessage* message,
                                   const char* conversationID, const char* roomID) override;
    void OnSendBigRoomMessage(int error, const char* roomID, int seq,
                              const char* messageID) override;
    void OnRecvBigRoomMessage(const ROOM::VumoBigRoomMessage* messages, unsigned count,
                              const char* roomID) override;
    void OnSendReliableMessage(int error, const char* roomID, int seq, const char* type,
                               unsigned messageSeq) override;
    // Answers a call for a message, and so has error and seq; OnRecvReliableMessage carries the
    // same message fields without them.
    void OnGetReliableMessage(int error, const char* roomID, int seq, const char* type,
                              const char* data, unsigned messageSeq, const char* fromUserID,
                              const char* fromUserName, uint64_t sendTime) override;
    void OnRecvReliableMessage(const char* roomID, const char* type, const char* data,
                               unsigned messageSeq, const char* fromUserID,
                               const char* fromUserName, uint64_t sendTime) override;
    void OnRelay(int error, const char* roomID, int seq, ROOM::VumoRelayType type,
                 const char* result) override;
    void OnSendCustomCommand(int error, const char* requestID, const char* roomID) override;
    // The implementation uses the request ID and the user ID only.
    void OnRecvCustomCommand(const char* requestID, const char* userID, const char* userName,
                             const char* roomID, const char* content) override;

    // References to parts owned elsewhere. They can't be set anew, so one RoomReports serves the
    // same parts for its whole life.
    CallbackCenter& m_callbacks;
    RoomLogin& m_login;
    JoinLive& m_joinLive;
    Publisher& m_publisher;
    Snapshots& m_snapshots;
};

}  // namespace VUMO::TIVORA
