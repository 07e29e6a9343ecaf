/*
 * Carries packets over a byte stream by putting a small header before each, and finds them again
 * on the way in. The constructor hooks the callbacks of m_client to the delegates, which are
 * looked up at each call and so may be set after construction. Received bytes go through
 * ReadFrames, which reports how many were used.
 */
#include "engine/modules/net-src/avertp-src/connection_tcp.h"

#include <vector>

#include "engine/framework/log.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr uint8_t kMark = 0xA6;
constexpr size_t kHeader = 4;
constexpr size_t kMaxHeader = 64;

}  // namespace

CTCPClientConn::CTCPClientConn() {
    m_client.SetConnectDelegate([this] {
        if (m_delegates.connected) m_delegates.connected();
    });
    m_client.SetDisconnectDelegate([this] {
        if (m_delegates.closed) m_delegates.closed();
    });
    m_client.SetPollTimeoutDelegate(
        [this] { return m_delegates.pollTimeout ? m_delegates.pollTimeout() : 100; });
    m_client.SetDataDelegate([this](std::span<uint8_t> bytes) {
        return ReadFrames(bytes, [this](std::span<uint8_t> packet) {
            if (m_delegates.received) m_delegates.received({.bytes = packet, .port = m_port});
        });
    });
}

void CTCPClientConn::SetChannelIndex(int index) {
    CClientConn::SetChannelIndex(index);
    m_client.SetChannelIndex(index);
}

int CTCPClientConn::Open(const std::string& threadName) {
    Close();
    if (m_client.StartThread(threadName.c_str()) != 0) return -1;
    return m_client.Connect(m_host.c_str(), m_port);
}

int CTCPClientConn::Send(std::span<const uint8_t> packet) {
    if (packet.size() > kMaxSent) return -1;
    // The length goes high byte first: 300 bytes give 0x01, 0x2C, and the result is 304, the
    // frame's size.
    std::vector<uint8_t> frame = {kMark, kHeader, static_cast<uint8_t>(packet.size() >> 8),
                                  static_cast<uint8_t>(packet.size())};
    frame.insert(frame.end(), packet.begin(), packet.end());
    return m_client.Send(frame) == 0 ? static_cast<int>(frame.size()) : -1;
}

int CTCPClientConn::ReadFrames(std::span<uint8_t> bytes, const Receiver& receiver) {
    size_t used = 0;
    while (bytes.size() - used >= kHeader) {
        const auto frame = bytes.subspan(used);
        const size_t header = frame[1];
        const size_t payload = ReadU16(&frame[2]);
        // Checked before waiting for the rest, so that bad bytes give -1 at once. A header of 5 to
        // 64 bytes passes too, and what it holds beyond the first four is skipped.
        if (frame[0] != kMark || header < kHeader || header > kMaxHeader ||
            payload > kMaxReceived) {
            LogError("[ERROR] tcp recv error abort, len: %zu\n", frame.size());
            return -1;
        }
        // An unfinished frame stays uncounted and must come again from its first byte, with more
        // behind it. Of 10 bytes that begin with a frame of 7, 7 are used.
        if (frame.size() < header + payload) break;
        receiver(frame.subspan(header, payload));
        used += header + payload;
    }
    return static_cast<int>(used);
}

}  // namespace AVE
