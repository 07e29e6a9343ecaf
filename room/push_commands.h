// What the service pushes into rooms. Most of it answers a request of another user, whose number is
// lower by 10000.
#pragma once

#include <cstdint>

namespace VUMO::ROOM {

enum PushCommand : uint32_t {
    kPushUserInfo = 10001,
    kPushKickOut = 10002,
    kPushRequestJoin = 11001,
    kPushJoinResult = 11002,
    kPushInviteJoin = 11003,
    kPushEndJoin = 11004,
    kPushCustomCommand = 11005,
    kPushStreamAdded = 12001,
    kPushStreamDeleted = 12002,
    kPushStreamUpdated = 12003,
    kPushRoomMessage = 13001,
    kPushConversationMessage = 13105,
    kPushBigRoomMessage = 14001,  // only in packets with others, and nothing else is in those
    kPushReliableMessage = 15001,
};

}  // namespace VUMO::ROOM
