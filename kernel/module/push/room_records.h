// What the room service tells about streams, users and messages, as the push connection, the room's
// HTTP client and the room session hand it to each other. Plain values; nothing is checked here.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace VUMO::ROOM {

struct StreamInfo {
    std::string userID;
    std::string userName;
    std::string streamID;
    std::string streamGID;  // the service's own name of the stream
    std::string extraInfo;
    std::string title;
    int32_t version = 0;
    uint64_t createTime = 0;
};

constexpr int32_t kUserAdded = 1;
constexpr int32_t kUserDeleted = 2;

struct RoomUser {
    std::string userID;
    std::string userName;
    int32_t updateFlag = 0;  // kUserAdded or kUserDeleted
    int32_t role = 0;        // VumoRoomRole
};

struct RoomMessage {
    std::string userID;
    std::string userName;
    int32_t role = 0;
    uint64_t messageID = 0;
    int32_t category = 0;
    int32_t type = 0;
    int32_t priority = 0;
    std::string content;
    uint64_t sendTime = 0;
};

struct BigRoomMessage {
    std::string userID;
    std::string userName;
    int32_t role = 0;
    std::string messageID;
    int32_t category = 0;
    int32_t type = 0;
    std::string content;
    uint64_t sendTime = 0;
};

struct ReliableMessage {
    std::string type;
    std::string data;
    uint32_t seq = 0;
    std::string fromUserID;
    std::string fromUserName;
    uint64_t sendTime = 0;
    uint32_t role = 0;
};

struct ConversationMessage {
    std::string userID;
    std::string userName;
    uint64_t messageID = 0;
    int32_t type = 0;
    std::string content;
    uint64_t sendTime = 0;
};

struct ConversationInfo {
    std::string name;
    std::string creator;
    int32_t createTime = 0;
    std::vector<std::pair<std::string, std::string>> members;  // user ID and name
};

}  // namespace VUMO::ROOM
