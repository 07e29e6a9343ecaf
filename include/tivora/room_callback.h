// What a room tells the application. One object may serve several rooms: every notice names its
// room. Calls come on the room task ("mt" with the top-level interface), except OnLogoutRoom, which
// always comes on "mt". Texts and records are valid only during the call.
//
// An error is 0 or one of the codes in room_types.h. A request that was refused before it was sent
// has a null room ID.
//
// The order of the virtual functions is the binary interface: append, never insert.
#pragma once

#include <cstdint>

#include "tivora/room_types.h"

namespace VUMO::ROOM {

class IVumoRoomCallback {
public:
    // The session.
    virtual void OnLoginRoom(int /*error*/, const char* /*roomID*/,
                             const VumoStreamInfo* /*streams*/, unsigned /*count*/) {}
    virtual void OnLogoutRoom(int /*error*/, const char* /*roomID*/) {}
    virtual void OnKickOut(const char* /*roomID*/, unsigned /*reason*/) {}
    // Streams of this user that the room still lists, from an earlier session.
    virtual void OnRecvSelfStreams(const VumoStreamInfo* /*streams*/, unsigned /*count*/,
                                   const char* /*roomID*/) {}
    virtual void OnUserUpdate(const VumoUserInfo* /*users*/, unsigned /*count*/,
                              const char* /*roomID*/, VumoUserUpdateType /*type*/) {}
    virtual void OnConnectState(VumoConnectState /*state*/, int /*error*/, const char* /*roomID*/) {
    }
    virtual void OnUpdateOnlineCount(int /*count*/, const char* /*roomID*/) {}

    // Answers to signals.
    virtual void OnSendRequestJoinLive(int /*error*/, const char* /*requestID*/,
                                       const char* /*roomID*/) {}
    virtual void OnSendInviteJoinLive(int /*error*/, const char* /*requestID*/,
                                      const char* /*roomID*/) {}
    virtual void OnSendJoinLiveResult(int /*error*/, const char* /*requestID*/,
                                      const char* /*roomID*/) {}
    virtual void OnSendEndJoinLive(int /*error*/, const char* /*requestID*/,
                                   const char* /*roomID*/) {}
    virtual void OnSendRequestVideoTalk(int /*error*/, const char* /*requestID*/,
                                        const char* /*roomID*/) {}
    virtual void OnSendCancelVideoTalk(int /*error*/, const char* /*requestID*/,
                                       const char* /*roomID*/) {}
    virtual void OnSendRespondVideoTalk(int /*error*/, const char* /*requestID*/,
                                        const char* /*roomID*/) {}
    virtual void OnSendCustomCommand(int /*error*/, const char* /*requestID*/,
                                     const char* /*roomID*/) {}

    // Streams.
    virtual void OnSendStreamUpdateInfo(int /*error*/, const char* /*roomID*/, unsigned /*sendSeq*/,
                                        const char* /*streamID*/) {}
    virtual void OnSendStreamExtraInfo(int /*error*/, const char* /*roomID*/, unsigned /*sendSeq*/,
                                       const char* /*streamID*/) {}
    virtual void OnGetCurrentStreamList(int /*error*/, const VumoStreamInfo* /*streams*/,
                                        unsigned /*count*/, const char* /*roomID*/) {}
    virtual void OnRecvStreamUpdated(VumoStreamUpdateType /*type*/,
                                     const VumoStreamInfo* /*streams*/, unsigned /*count*/,
                                     const char* /*roomID*/) {}
    virtual void OnRecvStreamInfoUpdated(const VumoStreamInfo* /*streams*/, unsigned /*count*/,
                                         const char* /*roomID*/) {}

    // Answers to messages. The sequence number is the request's.
    virtual void OnSendRoomMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                   uint64_t /*messageID*/) {}
    virtual void OnCreateConversation(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                      const char* /*conversationID*/) {}
    virtual void OnGetConversationInfo(int /*error*/, const char* /*roomID*/,
                                       const char* /*conversationID*/,
                                       const VumoConversationInfo* /*info*/,
                                       const VumoUser* /*members*/, unsigned /*memberCount*/) {}
    virtual void OnSendConversationMessage(int /*error*/, const char* /*roomID*/,
                                           const char* /*conversationID*/, int /*seq*/,
                                           uint64_t /*messageID*/) {}
    virtual void OnSendBigRoomMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                      const char* /*messageID*/) {}
    virtual void OnSendReliableMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                       const char* /*type*/, unsigned /*messageSeq*/) {}
    virtual void OnGetReliableMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                      const char* /*type*/, const char* /*data*/,
                                      unsigned /*messageSeq*/, const char* /*fromUserID*/,
                                      const char* /*fromUserName*/, uint64_t /*sendTime*/) {}

    // Signals of other users.
    virtual void OnRecvRequestJoinLive(const char* /*requestID*/, const char* /*fromUserID*/,
                                       const char* /*fromUserName*/, const char* /*roomID*/) {}
    virtual void OnRecvInviteJoinLive(const char* /*requestID*/, const char* /*fromUserID*/,
                                      const char* /*fromUserName*/, const char* /*roomID*/) {}
    virtual void OnRecvJoinLiveResult(const char* /*requestID*/, const char* /*fromUserID*/,
                                      const char* /*fromUserName*/, bool /*accepted*/,
                                      const char* /*roomID*/) {}
    virtual void OnRecvEndJoinLive(const char* /*requestID*/, const char* /*fromUserID*/,
                                   const char* /*fromUserName*/, const char* /*roomID*/) {}
    virtual void OnRecvCustomCommand(const char* /*requestID*/, const char* /*fromUserID*/,
                                     const char* /*fromUserName*/, const char* /*roomID*/,
                                     const char* /*content*/) {}
    virtual void OnRecvRequestVideoTalk(const char* /*requestID*/, const char* /*fromUserID*/,
                                        const char* /*fromUserName*/, const char* /*roomID*/,
                                        const char* /*content*/) {}
    virtual void OnRecvCancelVideoTalk(const char* /*requestID*/, const char* /*fromUserID*/,
                                       const char* /*fromUserName*/, const char* /*roomID*/) {}
    virtual void OnRecvRespondVideoTalk(const char* /*requestID*/, const char* /*fromUserID*/,
                                        const char* /*fromUserName*/, const char* /*roomID*/,
                                        bool /*accepted*/) {}

    // Messages of other users.
    virtual void OnRecvRoomMessage(const VumoRoomMessage* /*messages*/, unsigned /*count*/,
                                   const char* /*roomID*/) {}
    virtual void OnGetRoomMessage(int /*error*/, const VumoRoomMessage* /*messages*/,
                                  unsigned /*count*/, const char* /*roomID*/, bool /*hasMore*/) {}
    virtual void OnRecvConversationMessage(const VumoConversationMessage* /*message*/,
                                           const char* /*conversationID*/, const char* /*roomID*/) {
    }
    virtual void OnRecvBigRoomMessage(const VumoBigRoomMessage* /*messages*/, unsigned /*count*/,
                                      const char* /*roomID*/) {}
    virtual void OnRecvReliableMessage(const char* /*roomID*/, const char* /*type*/,
                                       const char* /*data*/, unsigned /*messageSeq*/,
                                       const char* /*fromUserID*/, const char* /*fromUserName*/,
                                       uint64_t /*sendTime*/) {}
    virtual void OnRelay(int /*error*/, const char* /*roomID*/, int /*seq*/, VumoRelayType /*type*/,
                         const char* /*result*/) {}

protected:
    ~IVumoRoomCallback() = default;
};

}  // namespace VUMO::ROOM
