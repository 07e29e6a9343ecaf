#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {

// Proves to the server that the client holds the key that it named when it created the session.
// Used by the connection's thread.
class CCSAuthClient {
public:
    // The client's address as the session information gives it.
    void SetSession(uint32_t address, uint16_t port);
    // The answer to an authentication request; nothing when there is none to give.
    std::optional<PacketBytes> Answer(std::span<const uint8_t> packet);

private:
    uint32_t m_address = 0;
    uint16_t m_port = 0;
};

}  // namespace AVE
