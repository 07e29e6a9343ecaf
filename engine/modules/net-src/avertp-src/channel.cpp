/*
 * Writes the header fields of outgoing packets and passes incoming ones through a row of checks:
 * length, version, session, then the loss measurement, and last the choice of receiver by packet
 * class. The session number that the owner sets decides both what is stamped and what is let in;
 * until it is set, control packets alone get through. The protocol version selects who numbers the
 * packets and which loss windows are filled and read.
 */
#include "engine/modules/net-src/avertp-src/channel.h"

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/commands.h"
#include "engine/modules/net-src/avertp-src/random.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr uint8_t kAux = 1;

// Big-endian. Higher bits of the value are dropped, which Send and WriteSession rely on.
void WriteU16(uint8_t* p, uint32_t value) {
    p[0] = static_cast<uint8_t>(value >> 8);
    p[1] = static_cast<uint8_t>(value);
}

// The number has 24 bits: 0x123456 becomes the bytes 12 34 56 at 5 to 7.
void WriteSession(uint8_t* packet, uint32_t id) {
    packet[5] = static_cast<uint8_t>(id >> 16);
    WriteU16(packet + 6, id);
}

bool IsHello(std::span<const uint8_t> packet) {
    // The size is checked first, as the command number lies behind the plain packet header.
    return packet.size() >= kCommandHeaderSize &&
           ReadPacketHeader(packet).cls == PacketClass::kControl &&
           ReadU24(&packet[13]) == kCommandHello;
}

}  // namespace

void CCSChannel::Reset() {
    m_session = kNoSession;
    m_nextNumber = 0;
    m_loss.Reset();
    m_losses.Reset();
}

// Must read the same windows that Measure fills for this protocol.
uint8_t CCSChannel::Loss() const {
    return m_protocol == kProtocolOld ? m_loss.Loss() : m_losses.Loss();
}

int CCSChannel::Send(std::span<uint8_t> packet) {
    if (IsHello(packet)) {
        // There is no session yet; the fields carry chance.
        const auto random = static_cast<uint32_t>(Random64());
        const uint32_t now = m_clock();
        packet[4] = static_cast<uint8_t>(random);
        WriteU16(&packet[2], random ^ now);
        WriteSession(packet.data(), random >> 8);
        WriteU32(&packet[16], random & ~now);
    } else {
        // Only the old protocol is numbered here, with a wrap from 65535 to 0; otherwise the
        // number that the caller wrote stays. A hello takes no number.
        if (m_protocol == kProtocolOld) WriteU16(&packet[2], m_nextNumber++);
        packet[4] = kAux;
        WriteSession(packet.data(), m_session);
    }
    // Stamped at each call, so a packet that is passed in again carries a new time.
    WriteU32(&packet[8], m_clock());
    return m_delegates.send(packet);
}

void CCSChannel::OnPacket(std::span<uint8_t> packet, uint32_t address, uint16_t port) {
    const auto refuse = [&] {
        if (m_refusals.Allows())
            Log("[WARNING] cs_channel: receive packet error [len=%zu]\n", packet.size());
    };
    if (packet.size() < kPacketHeaderSize) return refuse();
    if (packet[1] != kPacketVersion) {
        if (m_refusals.Allows())
            Log("[WARNING] cs_channel: packet version error [0x%x] [len=%zu] [sid=%u] "
                "[ip:port=0x%08x:%u]\n",
                packet[1], packet.size(), ReadPacketHeader(packet).session, address, port);
        return;
    }
    if (!IsExpected(packet)) return;
    // After the session check, so that foreign packets can't distort the loss.
    Measure(packet);
    if (ReadPacketHeader(packet).cls != PacketClass::kControl) return m_delegates.media(packet);
    if (packet.size() < kCommandHeaderSize) return refuse();
    const bool command = packet[12] & 2;
    (command ? m_delegates.command : m_delegates.acknowledgement)(packet);
}

bool CCSChannel::IsExpected(std::span<const uint8_t> packet) {
    // The session is made by commands, and its owner knows by which.
    if (m_session == kNoSession) return ReadPacketHeader(packet).cls == PacketClass::kControl;
    const uint32_t session = ReadPacketHeader(packet).session;
    if (session == m_session) return true;
    if (m_refusals.Allows())
        Log("[WARNING] packet check -- session id(%u, %u) error\n", m_session, session);
    return false;
}

void CCSChannel::Measure(std::span<const uint8_t> packet) {
    const PacketHeader header = ReadPacketHeader(packet);
    const uint32_t now = m_clock();
    if (m_protocol == kProtocolOld) {
        m_loss.Record(header.number, header.timeMs, now);
        return;
    }
    // Other, audio and video packets are each counted in a window of their own; control packets
    // aren't counted at all here.
    if (header.cls == PacketClass::kOther) {
        m_losses.Record(CLossWindowSet::kOther, header.number, header.timeMs, now);
        return;
    }
    if (header.cls != PacketClass::kAudio && header.cls != PacketClass::kVideo) return;
    // Error correction and what is sent again have no number of their own.
    if (header.resent || packet.size() <= kPacketHeaderSize) return;
    const PayloadType type = ReadPayloadType(packet);
    if (type == PayloadType::kFec || type == PayloadType::kReserved) return;
    const auto kind =
        header.cls == PacketClass::kAudio ? CLossWindowSet::kAudio : CLossWindowSet::kVideo;
    m_losses.Record(kind, header.number, header.timeMs, now);
}

}  // namespace AVE
