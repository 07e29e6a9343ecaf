// Who the push connection belongs to, as the server is told.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace VUMO::ROOM {

constexpr uint32_t kTerminalType = 5;  // Linux
constexpr uint32_t kProtocolVersion = 0x62010501;

struct PushUser {
    uint32_t appID = 0;
    uint64_t uid = 0;  // the user's number
    std::string userID;
    std::string userName;
};

// Asked for every packet: a later login may change it.
using PushUserGetter = std::function<PushUser()>;

}  // namespace VUMO::ROOM
