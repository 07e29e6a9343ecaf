// What a session tells the room object that owns it, on the room task.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "kernel/module/push/push_connector.h"

namespace VUMO::ROOM {

class IVumoRoomShowCallback {
public:
    virtual ~IVumoRoomShowCallback() = default;

    // The HTTP login succeeded: log the push connection in. False: it cannot.
    virtual bool OnLoginRoomShowResult(uint64_t uid, const std::vector<PushServer>& servers,
                                       const std::string& key, const std::string& roomID,
                                       const std::string& token) = 0;
    virtual bool OnHeartBeatError(int error, const std::string& roomID) = 0;
    // The service no longer knows the session. Comes back into the session as a kick-out.
    virtual bool OnSessionError(const std::string& roomID, uint64_t sessionID,
                                const std::string& userID) = 0;
    // The session leaves this room for another one.
    virtual bool OnLogoutRoom(const std::string& roomID) = 0;
};

}  // namespace VUMO::ROOM
