#include "engine/modules/net-src/avertp-src/client_auth.h"

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/commands.h"
#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"

namespace AVE {

void CCSAuthClient::SetSession(uint32_t address, uint16_t port) {
    m_address = address;
    m_port = port;
}

std::optional<PacketBytes> CCSAuthClient::Answer(std::span<const uint8_t> packet) {
    constexpr size_t kMaxToken = 42;
    const auto request = ReadAuthRequest(packet);
    if (!request) {
        LogError("[ERROR] cs_conn decode auth request error\n");
        return {};
    }
    const bool expected = request->address == m_address && request->port == m_port;
    LogWithLevel(expected ? 3 : 1, "%s auth -- %p client recv auth req[%08X:%u] token size:%zu\n",
                 expected ? "[DEBUG]" : "[WARNING]", this, request->address, request->port,
                 request->token.size());
    SetSession(request->address, request->port);
    if (request->token.size() > kMaxToken) {
        LogError("[ERROR] auth -- %p client recv auth req token buffer size error\n", this);
        return {};
    }

    PacketBytes message(request->token.begin(), request->token.end());
    for (int i = 0; i < 4; ++i) message.push_back(static_cast<uint8_t>(request->address >> 8 * i));
    for (int i = 0; i < 2; ++i) message.push_back(static_cast<uint8_t>(request->port >> 8 * i));
    const auto signature = CEasyECDSA::Shared().Sign(message);
    if (!signature) return {};
    return AuthReplyCommand(*request, *signature);
}

}  // namespace AVE
