// What the push connection reports, on the task that logged in.
#pragma once

#include <cstdint>
#include <string>

namespace VUMO::ROOM {

class IVumoPushClientCallback {
public:
    virtual ~IVumoPushClientCallback() = default;

    virtual void OnPushLogin(bool ok) = 0;  // of PushLogin() and PushRelogin()
    virtual void OnPushLogout(bool) = 0;
    virtual void OnPushReconnecting() = 0;
    virtual void OnPushReloginSuccess() = 0;  // after OnPushReconnecting()
    virtual void OnPushDisconnect() = 0;      // for good

    // A message of the service: what it is about, and its JSON text, which nobody has checked.
    // isMerged: it came in one packet with others.
    virtual void OnPushed(uint32_t command, const std::string& json, bool isMerged) = 0;

    // Something was pushed that is too large to be handled. Nobody knows for which room.
    virtual void OnPushMissed() = 0;

    // Steps of a login, for the statistics.
    virtual void OnDoPushInnerHandShake(bool /*ok*/) {}
    virtual void OnDoPushInnerLogin(int /*error*/) {}
    virtual void OnDoPushInnerConnect(bool /*ok*/, const std::string& /*address*/) {}
};

}  // namespace VUMO::ROOM
