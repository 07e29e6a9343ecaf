#pragma once

#include <cstdint>
#include <optional>

#include "engine/framework/log_limit.h"
#include "engine/modules/net-src/avertp-src/commands.h"

namespace AVE {

// Proves to the server that the client holds the key that it named when it created the session.
// Used by the connection's thread.
class CCSAuthClient {
public:
    // The client's address as the session information gives it. "header" is that packet's.
    void SetSession(const PacketHeader& header, uint32_t address, uint16_t port);
    // Nothing when there is no answer to give.
    std::optional<PacketBytes> Answer(const AuthRequest& request);

private:
    uint32_t m_address = 0;
    uint16_t m_port = 0;
    CLogLimit m_log;
};

}  // namespace AVE
