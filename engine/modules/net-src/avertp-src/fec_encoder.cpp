/*
 * Makes the m packets of error correction for a group of media packets, in the layout that
 * FECDecoder reads. Every media packet is shaped into blocks A and B, the two kinds are coded
 * apart from each other, and coded pair i goes into packet i. Groups that break the limits give an
 * empty result.
 */
#include "engine/modules/net-src/avertp-src/fec_encoder.h"

#include <algorithm>

#include "engine/modules/net-src/avertp-src/cauchy_code.h"

namespace AVE {

std::vector<PacketBytes> EncodeFec(FecKind kind, std::span<const PacketBytes> group, int m) {
    constexpr uint8_t kFecPayload = static_cast<uint8_t>(PayloadType::kFec) << 6;
    const FecLayout layout(kind);
    const size_t k = group.size();
    if (k < 1 || m < 1 || k + m > 256 || k * layout.blockB > kMaxFecBlocksB) return {};
    const auto [shortest, longest] = std::ranges::minmax(group, {}, &PacketBytes::size);
    if (shortest.size() <= layout.payloadAt) return {};

    // Nothing of the payload has to go into block B, and the code wants multiples of 8.
    const size_t blockA = (longest.size() - layout.payloadAt + 7) / 8 * 8;
    const size_t body = blockA + layout.blockB;
    PacketBytes memory(k * body);
    std::vector<const uint8_t*> blocksA;
    std::vector<const uint8_t*> blocksB;
    for (size_t i = 0; i < k; ++i) {
        const auto blocks = std::span(memory).subspan(i * body, body);
        // Cannot be too long, as block A has room for the longest payload.
        WriteFecBlocks(layout, group[i], blocks);
        blocksA.push_back(blocks.data());
        blocksB.push_back(blocks.data() + blockA);
    }
    PacketBytes codedA(m * blockA);
    PacketBytes codedB(m * layout.blockB);
    if (!CauchyEncode(blocksA, m, blockA, codedA.data()) ||
        !CauchyEncode(blocksB, m, layout.blockB, codedB.data()))
        return {};

    std::vector<PacketBytes> packets;
    // 5 bytes for video, none for audio.
    const PacketBytes filling(layout.fecHeader - kFecFields);
    // Only the number of the first packet is sent. The decoder derives the others by counting on,
    // so the group must be in order and without gaps.
    for (int i = 0; i < m; ++i)
        packets.push_back(CPacketWriter(layout.cls)
                              .U8(kFecPayload)
                              .U16(ReadPacketHeader(group[0]).number)
                              .U8(static_cast<uint8_t>(k))
                              .U8(static_cast<uint8_t>(m))
                              .U8(static_cast<uint8_t>(i))
                              .Raw(filling)
                              .Raw(std::span(codedA).subspan(i * blockA, blockA))
                              .Raw(std::span(codedB).subspan(i * layout.blockB, layout.blockB))
                              .Take());
    return packets;
}

}  // namespace AVE
