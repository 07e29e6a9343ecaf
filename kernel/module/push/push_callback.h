// What the push connection reports, on the room task. It serves every room of the process, so each
// notice about a room names it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "kernel/module/push/room_records.h"

namespace VUMO::ROOM {

class IVumoPushClientCallback {
public:
    virtual ~IVumoPushClientCallback() = default;

    // The connection.
    virtual void OnPushLogin(bool ok) = 0;  // of PushLogin() and PushRelogin()
    virtual void OnPushLogout(bool) = 0;
    virtual void OnPushReconnecting() = 0;
    virtual void OnPushReloginSuccess() = 0;  // after OnPushReconnecting()
    virtual void OnPushDisconnect() = 0;      // for good

    // Signals of other users.
    virtual void OnRecvRequestJoinMsg(const std::string& requestID, const std::string& fromUserID,
                                      const std::string& fromUserName,
                                      const std::string& roomID) = 0;
    virtual void OnRecvJoinLiveResultMsg(const std::string& requestID,
                                         const std::string& fromUserID,
                                         const std::string& fromUserName, bool accepted,
                                         const std::string& roomID) = 0;
    virtual void OnRecvEndJoinLiveMsg(const std::string& requestID, const std::string& fromUserID,
                                      const std::string& fromUserName,
                                      const std::string& roomID) = 0;
    virtual void OnRecvInviteJoinMsg(const std::string& requestID, const std::string& fromUserID,
                                     const std::string& fromUserName,
                                     const std::string& roomID) = 0;
    virtual void OnRecvCustomCommandMsg(const std::string& requestID, const std::string& fromUserID,
                                        const std::string& fromUserName, const std::string& roomID,
                                        const std::string& content) = 0;

    // Changes of the room. The sequence number is the service's after the change.
    virtual void OnRecvStreamAddedMsg(const std::vector<StreamInfo>& streams,
                                      const std::string& roomID, int streamSeq) = 0;
    virtual void OnRecvStreamDeletedMsg(const std::vector<StreamInfo>& streams,
                                        const std::string& roomID, int streamSeq) = 0;
    virtual void OnRecvStreamUpdateMsg(const std::vector<StreamInfo>& streams,
                                       const std::string& roomID, int streamSeq) = 0;
    virtual void OnRecvUserInfoUpdateMsg(const std::vector<RoomUser>& users,
                                         const std::string& roomID, int userSeq) = 0;
    virtual void OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID,
                                  const std::string& roomID, int reason) = 0;

    // Messages of other users.
    virtual void OnRecvRoomMsg(const std::vector<RoomMessage>& messages, int lastMessageID,
                               int serverMessageID, const std::string& roomID) = 0;
    virtual void OnRecvConversationMsg(const ConversationMessage& message,
                                       const std::string& roomID,
                                       const std::string& conversationID) = 0;
    virtual void OnRecvBigRoomMsg(const std::vector<BigRoomMessage>& messages,
                                  const std::string& roomID) = 0;
    virtual void OnRecvReliableMsg(const ReliableMessage& message, const std::string& roomID) = 0;

    // Steps of a login, for the statistics.
    virtual void OnDoPushInnerHandShake(bool /*ok*/) {}
    virtual void OnDoPushInnerLogin(int /*error*/) {}
    virtual void OnDoPushInnerConnect(bool /*ok*/, const std::string& /*address*/) {}
};

}  // namespace VUMO::ROOM
