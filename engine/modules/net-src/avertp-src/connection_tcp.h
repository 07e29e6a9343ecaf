#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "engine/modules/net-src/avertp-src/connection.h"
#include "engine/net/tcp_client.h"

namespace AVE {

// Each packet travels behind four bytes: 0xA6, the header's length, and the packet's.
class CTCPClientConn final : public CClientConn {
public:
    static constexpr size_t kMaxSent = 2044;
    static constexpr size_t kMaxReceived = 2048;
    using Receiver = MemberDelegate<void(std::span<uint8_t> packet)>;

    CTCPClientConn();

    void SetChannelIndex(int index) override;
    int Open(const std::string& threadName) override;
    void Close() override { m_client.Disconnect(); }
    void MarkClosing() override { m_client.Close(); }
    void WakeUp() override { m_client.WakeUp(); }
    int Send(std::span<const uint8_t> packet) override;

    // Hands on every whole packet. Returns how many bytes are done with, or -1 when the bytes are
    // not such a stream.
    static int ReadFrames(std::span<uint8_t> bytes, const Receiver& receiver);

private:
    CTcpClient m_client;
};

}  // namespace AVE
