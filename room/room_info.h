// What one session knows about its room. Only on the room task.
#pragma once

#include <cstdint>
#include <string>

#include "tivora/room_types.h"

namespace VUMO::ROOM {

constexpr uint32_t kFirstHeartBeatMs = 3000;
constexpr uint32_t kHeartBeatMs = 30000;
constexpr uint32_t kMinHeartBeatMs = 1000;  // whatever the service asks for
constexpr uint32_t kHeartBeatTimeoutMs = 100000;

struct RoomSession {
    int32_t role = 0;  // VumoRoomRole
    std::string roomID;
    std::string userID;  // who logged in; the next login may be another user's
    uint64_t uid = 0;
    uint64_t sessionID = 0;
    std::string tvKey;  // of the last login answer, for the next login and the heartbeats
    std::string vpKey;  // for the push login
    std::string anchorUserID;
    std::string anchorUserName;
    uint64_t anchorNumber = 0;
    int32_t onlineCount = 0;
    int64_t serverClockOffsetMs = 0;  // the service's clock minus ours
    uint32_t heartBeatMs = kHeartBeatMs;
    uint32_t heartBeatTimeoutMs = kHeartBeatTimeoutMs;  // what a lost network is given
};

struct RoomInfo {
    RoomInfo() = default;
    // Which room it is and what was chosen for it, without the session that the service gave.
    RoomInfo(const RoomInfo& other)
        : roomCreateFlag(other.roomCreateFlag),
          userStateFlag(other.userStateFlag),
          roomName(other.roomName),
          session{.role = other.session.role,
                  .roomID = other.session.roomID,
                  .userID = other.session.userID,
                  .anchorUserID = other.session.anchorUserID,
                  .anchorUserName = other.session.anchorUserName,
                  .anchorNumber = other.session.anchorNumber} {}
    RoomInfo& operator=(const RoomInfo&) = delete;

    // Chosen by the application; these outlive the session.
    bool roomCreateFlag = true;  // an audience may create the room
    bool userStateFlag = false;  // the service reports users coming and going
    std::string customToken;
    std::string roomName;

    RoomSession session{.role = kRoleAudience};

    void Reset() { session = {}; }
};

}  // namespace VUMO::ROOM
