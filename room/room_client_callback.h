// The answers of a room's HTTP client, on the room task. The first argument is the result as the
// application's callbacks carry it.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "kernel/module/push/room_records.h"
#include "room/room_answers.h"
#include "tivora/room_types.h"

namespace VUMO::ROOM {

// What became of one message of a batch: the sender's number and the service's message ID.
using BigimResult = std::pair<uint32_t, std::string>;

class IVumoRoomClientCallback {
public:
    virtual ~IVumoRoomClientCallback() = default;

    virtual void OnLoginRoomResult(int code, RoomLoginRsp& rsp) = 0;
    virtual void OnLogoutRoom(int code, const std::string& roomID) = 0;
    virtual void OnHeartBeat(int code, const RoomHeartBeatRsp& rsp, const std::string& roomID) = 0;

    virtual void OnSendRequestJonLive(int /*code*/, const std::string& /*requestID*/,
                                      const std::string& /*roomID*/) {}
    virtual void OnSendJoinLiveResult(int /*code*/, const std::string& /*requestID*/,
                                      const std::string& /*roomID*/) {}
    virtual void OnSendInviteJoinLive(int /*code*/, const std::string& /*requestID*/,
                                      const std::string& /*roomID*/) {}
    virtual void OnSendEndJoinLive(int /*code*/, const std::string& /*requestID*/,
                                   const std::string& /*roomID*/) {}
    virtual void OnSendCustomCommand(int /*code*/, const std::string& /*requestID*/,
                                     const std::string& /*roomID*/,
                                     const std::string& /*command*/) {}

    virtual void OnGetCurrentStreamList(int code, StreamListRsp& rsp) = 0;

    virtual void OnGetRoomMessageContent(int /*code*/, const std::vector<RoomMessage>& /*messages*/,
                                         int /*currentSeq*/, int /*serverSeq*/,
                                         const std::string& /*roomID*/, bool /*internal*/,
                                         bool /*ascending*/) {}
    virtual void OnSendRoomMessage(int /*code*/, const std::string& /*roomID*/, uint32_t /*seq*/,
                                   uint64_t /*messageID*/) {}

    virtual void OnSendStreamUpdateInfo(int /*code*/, const std::string& /*roomID*/,
                                        uint32_t /*sendSeq*/, const std::string& /*streamID*/,
                                        const std::string& /*streamGID*/,
                                        VumoStreamUpdateType /*type*/, int /*version*/) {}
    virtual void OnSendStreamExtraInfo(int /*code*/, const std::string& /*roomID*/,
                                       uint32_t /*sendSeq*/, const std::string& /*streamID*/,
                                       int /*version*/) {}

    // index: of the first user that was asked for.
    virtual void OnGetCurrentUserList(int code, uint32_t index, const UserListRsp& rsp) = 0;

    virtual void OnSendCreateConversation(int /*code*/, const std::string& /*roomID*/,
                                          uint32_t /*seq*/, const std::string& /*conversationID*/) {
    }
    virtual void OnGetConversationInfo(int /*code*/, const std::string& /*roomID*/,
                                       const std::string& /*conversationID*/,
                                       const ConversationInfo& /*info*/) {}
    virtual void OnSendConversationMessage(int /*code*/, const std::string& /*roomID*/,
                                           const std::string& /*conversationID*/, uint32_t /*seq*/,
                                           uint64_t /*messageID*/) {}
    virtual void OnSendBigRoomMessage(int /*code*/, const std::string& /*roomID*/,
                                      const std::vector<BigimResult>& /*results*/) {}
    virtual void OnRelay(int /*code*/, const std::string& /*roomID*/, uint32_t /*seq*/,
                         const std::string& /*type*/, const std::string& /*result*/) {}
    virtual void OnSendReliableMessage(int /*code*/, const std::string& /*roomID*/,
                                       uint32_t /*seq*/, const std::string& /*type*/,
                                       uint32_t /*messageSeq*/) {}
    virtual void OnGetReliableMessage(int /*code*/, const std::string& /*roomID*/, uint32_t /*seq*/,
                                      const ReliableMessage& /*message*/) {}
};

}  // namespace VUMO::ROOM
