/*
 * Shapes a media packet into the two blocks that the error correction codes. The encoder does this
 * to all packets of a group, the decoder to those that arrived, so both must get the same bytes.
 */
#include "engine/modules/net-src/avertp-src/fec_blocks.h"

#include <algorithm>

#include "engine/net/byte_order.h"

namespace AVE {

// Sum of 16-bit numbers with their low byte first.
uint16_t FecChecksum(std::span<const uint8_t> bytes) {
    // An odd last byte counts as a low one: 01 02 03 gives 0x0201 + 0x03 = 0x0204.
    uint32_t sum = 0;
    for (size_t i = 0; i < bytes.size(); ++i) sum += i % 2 ? bytes[i] << 8 : bytes[i];
    return static_cast<uint16_t>(sum);
}

bool WriteFecBlocks(const FecLayout& layout, std::span<const uint8_t> packet,
                    std::span<uint8_t> out) {
    const auto payload = packet.subspan(layout.payloadAt);
    if (payload.size() > out.size() - layout.blockB + layout.Overflow()) return false;
    std::ranges::fill(out, 0xFF);
    std::ranges::copy(payload, out.begin());
    uint8_t* trailer = &out[out.size() - kFecTrailer];
    const auto protectedBytes = packet.subspan(kPacketHeaderSize);
    std::copy_n(protectedBytes.begin(), layout.Extra(), trailer - layout.Extra());
    WriteU32(trailer,
             uint32_t{FecChecksum(protectedBytes)} << 16 | ReadPacketHeader(packet).number);
    // Counts all that is not payload, the trailer included: 1000 bytes of payload in 1024 give 24.
    const size_t filling = out.size() - payload.size();
    trailer[4] = static_cast<uint8_t>(filling >> 8);
    trailer[5] = static_cast<uint8_t>(filling);
    return true;
}

}  // namespace AVE
