#pragma once

#include <cstdint>
#include <span>

#include "engine/framework/log_limit.h"
#include "engine/framework/member_delegate.h"
#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/avertp-src/loss_window.h"
#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {

// Stamps what a session sends and sorts what it receives: commands, acknowledgements and media.
// Drops what doesn't name the session: strangers can forge the server's address, but don't know the
// number. Measures how much of the received is lost. Used by the connection's thread.
class CCSChannel {
public:
    using Receiver = MemberDelegate<void(std::span<uint8_t>)>;
    struct Delegates {
        MemberDelegate<int(std::span<const uint8_t>)> send;
        Receiver command;          // at least kCommandHeaderSize bytes, as the next
        Receiver acknowledgement;  //
        Receiver media;            // whatever is no control packet; at least kPacketHeaderSize
    };

    explicit CCSChannel(Delegates delegates, MemberDelegate<uint32_t()> clock = GetTickMs)
        : m_delegates(std::move(delegates)), m_clock(std::move(clock)) {}

    // No session, numbers from 0, nothing lost.
    void Reset();
    void SetSession(uint32_t id) { m_session = id; }
    // The version that the server speaks; stays over a reset.
    void SetProtocol(uint8_t version) { m_protocol = version; }
    uint8_t Protocol() const { return m_protocol; }

    // Fills in number, session and time of a whole packet and hands it to the connection.
    // More than 0: it was sent.
    int Send(std::span<uint8_t> packet);
    // "address" and "port" are the sender's, for the log.
    void OnPacket(std::span<uint8_t> packet, uint32_t address, uint16_t port);

    uint8_t Loss() const;  // of what the server sends, in 1/256

private:
    bool IsExpected(std::span<const uint8_t> packet);
    void Measure(std::span<const uint8_t> packet);

    const Delegates m_delegates;
    const MemberDelegate<uint32_t()> m_clock;
    uint32_t m_session = kNoSession;
    uint8_t m_protocol = kProtocolCurrent;
    uint16_t m_nextNumber = 0;
    CLogLimit m_refusals;
    CLossWindow m_loss{500};  // protocol 2.1, which numbers all packets in one row
    CLossWindowSet m_losses;
};

}  // namespace AVE
