// The transport's packets as bytes: the header that all share and those of audio and video.
// Numbers are big-endian. Nothing here knows a socket or a clock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace AVE {

using PacketBytes = std::vector<uint8_t>;

enum class PacketClass : uint8_t { kOther = 0, kControl = 1, kAudio = 2, kVideo = 3, kQuality = 4 };

constexpr size_t kPacketHeaderSize = 12;
constexpr uint8_t kPacketVersion = 0x21;    // of the header's form; never changes
constexpr uint32_t kNoSession = 0xFFFFFF;   // 24 bits
constexpr size_t kMediaHeaderSize = 22;     // of audio and video packets, with the packet header
constexpr uint8_t kProtocolOld = 0x21;      // 2.1: major version in the high half
constexpr uint8_t kProtocolCurrent = 0x41;  // 4.1

// Distance from one 16-bit number to a later one, right across the wrap. Half of the range away, it
// is negative whichever comes first.
inline int NumberStep(uint16_t from, uint16_t to) {
    return static_cast<int16_t>(to - from);
}

struct PacketHeader {
    PacketClass cls = PacketClass::kOther;
    bool repair = false;      // rebuilt from error correction; protocol 2.1: sent again
    bool sideInfo = false;    // video: side information only; audio: silence
    bool resent = false;      // protocol 4.1
    bool enciphered = false;  // never by the peers of this client
    uint16_t number = 0;
    uint8_t aux = 0;
    uint32_t session = 0;
    uint32_t timeMs = 0;  // the sender's clock
};

// At least kPacketHeaderSize bytes.
PacketHeader ReadPacketHeader(std::span<const uint8_t> packet);

// What bits 7 and 6 of the first byte after the header say.
enum class PayloadType : uint8_t { kMedia = 0, kFec = 1, kReserved = 2, kMediaExtended = 3 };

inline PayloadType ReadPayloadType(std::span<const uint8_t> packet) {
    return static_cast<PayloadType>(packet[kPacketHeaderSize] >> 6);
}

struct AudioHeader {
    uint8_t codec = 0;
    uint32_t timeMs = 0;
    uint16_t number = 0;      // counts packets
    uint16_t firstFrame = 0;  // counts frames
    uint8_t layout = 0;       // sample rate, channels and frame size, see CAudioPayload
};

struct VideoHeader {
    uint8_t codec = 0;
    uint16_t number = 0;       // counts packets
    uint32_t timeMs = 0;       // of the frame
    uint16_t firstNumber = 0;  // of the frame's first packet
};

// At least kMediaHeaderSize bytes.
AudioHeader ReadAudioHeader(std::span<const uint8_t> packet);
VideoHeader ReadVideoHeader(std::span<const uint8_t> packet);

// What a server says of the way to this client. The two values have no meaning here.
struct NetworkQuality {
    uint8_t grade = 0;
    int8_t first = 0;
    int8_t second = 0;
};
// Nothing when it is cut short.
std::optional<NetworkQuality> ReadNetworkQuality(std::span<const uint8_t> packet);
PacketBytes NetworkQualityPacket(const NetworkQuality& quality);

// Builds a packet from its first byte to its last.
class CPacketWriter {
public:
    // The channel fills in what changes when it sends: number, session and time.
    explicit CPacketWriter(PacketClass cls) {
        m_bytes.assign(kPacketHeaderSize, 0);
        m_bytes[0] = static_cast<uint8_t>(static_cast<int>(cls) << 4);
        m_bytes[1] = kPacketVersion;
    }

    CPacketWriter& U8(uint8_t value) {
        m_bytes.push_back(value);
        return *this;
    }
    CPacketWriter& U16(uint16_t value) { return Number(value, 2); }
    CPacketWriter& U24(uint32_t value) { return Number(value, 3); }
    CPacketWriter& U32(uint32_t value) { return Number(value, 4); }
    CPacketWriter& U64(uint64_t value) { return Number(value, 8); }
    CPacketWriter& Raw(std::span<const uint8_t> bytes) {
        m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
        return *this;
    }
    // Length with the closing zero, text, zero.
    CPacketWriter& Text(std::string_view text);
    // Length, with its low byte first, and bytes.
    CPacketWriter& Blob(std::span<const uint8_t> bytes);

    PacketBytes Take() { return std::move(m_bytes); }

private:
    CPacketWriter& Number(uint64_t value, int size) {
        while (size-- > 0) m_bytes.push_back(static_cast<uint8_t>(value >> 8 * size));
        return *this;
    }

    PacketBytes m_bytes;
};

// Reads fields one after another. A field that is not wholly there reads as 0 and fails the
// reader, as every later one.
class CPacketReader {
public:
    explicit CPacketReader(std::span<const uint8_t> bytes) : m_rest(bytes) {}

    uint8_t U8() { return static_cast<uint8_t>(Number(1)); }
    uint16_t U16() { return static_cast<uint16_t>(Number(2)); }
    uint32_t U32() { return static_cast<uint32_t>(Number(4)); }
    uint64_t U64() { return Number(8); }
    // Length, with its low byte first, and bytes.
    std::span<const uint8_t> Blob();

    bool Ok() const { return m_ok; }
    size_t Left() const { return m_rest.size(); }

private:
    std::span<const uint8_t> Take(size_t size);
    uint64_t Number(size_t size);

    std::span<const uint8_t> m_rest;
    bool m_ok = true;
};

}  // namespace AVE
