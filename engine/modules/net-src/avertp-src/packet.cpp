/*
 * Turns packet bytes into structs and back. The header readers index fixed offsets and check no
 * length, so the caller must compare the packet with the header sizes first. Fields behind the
 * header are read through CPacketReader, which checks each one and remembers a failure, and are
 * written by chained calls on CPacketWriter.
 */
#include "engine/modules/net-src/avertp-src/packet.h"

#include "engine/net/byte_order.h"

namespace AVE {

// The first byte holds the class in its high half and four flags in its low one: 0x32 is a video
// packet with "resent" set.
PacketHeader ReadPacketHeader(std::span<const uint8_t> packet) {
    return {.cls = static_cast<PacketClass>(packet[0] >> 4),
            .repair = (packet[0] & 8) != 0,
            .sideInfo = (packet[0] & 4) != 0,
            .resent = (packet[0] & 2) != 0,
            .enciphered = (packet[0] & 1) != 0,
            .number = static_cast<uint16_t>(ReadU16(&packet[2])),
            .aux = packet[4],
            .session = ReadU24(&packet[5]),
            .timeMs = ReadU32(&packet[8])};
}

// Byte 12 also carries the payload type in its top two bits, hence the mask.
AudioHeader ReadAudioHeader(std::span<const uint8_t> packet) {
    return {.codec = static_cast<uint8_t>(packet[12] & 0x3F),
            .timeMs = ReadU32(&packet[13]),
            .number = static_cast<uint16_t>(ReadU16(&packet[17])),
            .firstFrame = static_cast<uint16_t>(ReadU16(&packet[19])),
            .layout = packet[21]};
}

VideoHeader ReadVideoHeader(std::span<const uint8_t> packet) {
    return {.codec = static_cast<uint8_t>(packet[12] >> 2 & 0xF),
            .number = static_cast<uint16_t>(ReadU16(&packet[14])),
            .timeMs = ReadU32(&packet[16]),
            .firstNumber = static_cast<uint16_t>(ReadU16(&packet[20]))};
}

std::optional<NetworkQuality> ReadNetworkQuality(std::span<const uint8_t> packet) {
    CPacketReader body(packet.subspan(kPacketHeaderSize));
    const NetworkQuality quality{.grade = body.U8(),
                                 .first = static_cast<int8_t>(body.U8()),
                                 .second = static_cast<int8_t>(body.U8())};
    // One check after the last field is enough, since a failed reader stays failed.
    return body.Ok() ? std::optional(quality) : std::nullopt;
}

PacketBytes NetworkQualityPacket(const NetworkQuality& quality) {
    return CPacketWriter(PacketClass::kQuality)
        .U8(quality.grade)
        .U8(static_cast<uint8_t>(quality.first))
        .U8(static_cast<uint8_t>(quality.second))
        .Take();
}

CPacketWriter& CPacketWriter::Text(std::string_view text) {
    U16(static_cast<uint16_t>(text.size() + 1));
    m_bytes.insert(m_bytes.end(), text.begin(), text.end());
    return U8(0);
}

// 300 bytes give the length 2C 01, the reverse of what U16 would write.
CPacketWriter& CPacketWriter::Blob(std::span<const uint8_t> bytes) {
    U8(static_cast<uint8_t>(bytes.size()));
    U8(static_cast<uint8_t>(bytes.size() >> 8));
    return Raw(bytes);
}

std::span<const uint8_t> CPacketReader::Take(size_t size) {
    if (!m_ok || size > m_rest.size()) {
        m_ok = false;
        return {};
    }
    const auto taken = m_rest.first(size);
    m_rest = m_rest.subspan(size);
    return taken;
}

uint64_t CPacketReader::Number(size_t size) {
    uint64_t value = 0;
    for (const uint8_t byte : Take(size)) value = value << 8 | byte;
    return value;
}

// An empty result is either a blob of length 0 or a failure; Ok tells them apart.
std::span<const uint8_t> CPacketReader::Blob() {
    const auto length = Take(2);
    return length.empty() ? length : Take(length[0] | size_t{length[1]} << 8);
}

}  // namespace AVE
