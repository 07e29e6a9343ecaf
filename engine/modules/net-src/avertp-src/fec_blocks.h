// What error correction protects of a media packet, alike at both ends of a connection.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {

enum class FecKind { kVideo, kAudio };

constexpr size_t kFecFields = 18;  // of a packet of error correction; the last are k, m, index
constexpr size_t kFecTrailer = 6;  // checksum, number, bytes of filling; 2 each
constexpr size_t kMaxFecBlocksB = 1536;  // of a group's media packets together

// What differs between the media. Of each packet are protected, apart from each other:
//   block A: its bytes from "payloadAt" on, filled up to a common length
//   block B: what did not fit into A, the bytes from 12 to payloadAt, and a trailer
struct FecLayout {
    explicit FecLayout(FecKind kind)
        : cls(kind == FecKind::kVideo ? PacketClass::kVideo : PacketClass::kAudio),
          payloadAt(kind == FecKind::kVideo ? 23 : kPacketHeaderSize),
          blockB(kind == FecKind::kVideo ? 24 : 8),
          fecHeader(kind == FecKind::kVideo ? 23 : kFecFields) {}

    PacketClass cls;
    size_t payloadAt;
    size_t blockB;     // length
    size_t fecHeader;  // both recovery blocks stand behind it
    size_t Extra() const { return payloadAt - kPacketHeaderSize; }
    // Room in block B for what did not fit into A.
    size_t Overflow() const { return blockB - kFecTrailer - Extra(); }
};

uint16_t FecChecksum(std::span<const uint8_t> bytes);

// Writes both blocks of a packet of at least layout.payloadAt bytes one behind the other and fills
// "out" with them. False: it is too long for that.
bool WriteFecBlocks(const FecLayout& layout, std::span<const uint8_t> packet,
                    std::span<uint8_t> out);

}  // namespace AVE
