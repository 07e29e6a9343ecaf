/*
 * Answers the server's request for proof: the token it sent, with the address and port it named,
 * is signed and goes back with the signature. The stored address and port serve the log alone,
 * where a request that names other values than the last known ones becomes a warning. The log
 * limit silences lines, not answers.
 */
#include "engine/modules/net-src/avertp-src/client_auth.h"

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"

namespace AVE {

void CCSAuthClient::SetSession(const PacketHeader& header, uint32_t address, uint16_t port) {
    m_address = address;
    m_port = port;
    Log("[DEBUG] auth -- %p client set session ip and port:[%d/%d -> %08X:%u]\n", this,
        static_cast<int>(header.session), header.aux, address, port);
}

std::optional<PacketBytes> CCSAuthClient::Answer(const AuthRequest& request) {
    constexpr size_t kMaxToken = 42;
    const int tokenSize = static_cast<int>(request.token.size());
    const bool logs = m_log.Allows();
    if (!logs) {
        // The server asks again and again.
    } else if (request.address == m_address && request.port == m_port) {
        Log("[DEBUG] auth -- %p client recv auth req[%08X:%u] token size:%d\n", this,
            request.address, request.port, tokenSize);
    } else {
        LogWithLevel(1, "[WARNING] auth -- %p client recv auth req[%08X:%u] token size:%d\n", this,
                     request.address, request.port, tokenSize);
    }
    // Stored before the size check, so even a refused request sets what the next one is compared
    // with.
    m_address = request.address;
    m_port = request.port;
    if (request.token.size() > kMaxToken) {
        if (logs)
            LogError("[ERROR] auth -- %p client recv auth req token buffer size error\n", this);
        return {};
    }

    PacketBytes message(request.token.begin(), request.token.end());
    // The signed bytes are the token, then the address and the port, each lowest byte first: port
    // 0x1F40 adds 0x40, 0x1F. A token of 42 bytes makes a message of 48.
    for (int i = 0; i < 4; ++i) message.push_back(static_cast<uint8_t>(request.address >> 8 * i));
    for (int i = 0; i < 2; ++i) message.push_back(static_cast<uint8_t>(request.port >> 8 * i));
    const auto signature = CEasyECDSA::Shared().Sign(message);
    if (!signature) return {};
    if (logs)
        Log("[DEBUG] auth -- %p client send auth rsp[%08X:%u] token size:%d, rsp signature "
            "size:%d\n",
            this, request.address, request.port, tokenSize, static_cast<int>(signature->size()));
    return AuthReplyCommand(request, *signature);
}

}  // namespace AVE
