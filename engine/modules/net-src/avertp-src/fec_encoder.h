#pragma once

#include <span>
#include <vector>

#include "engine/modules/net-src/avertp-src/fec_blocks.h"

namespace AVE {

// The sender's side of error correction: makes m packets for a group of media packets with
// consecutive numbers, from which the receiver's FECDecoder rebuilds up to m lost ones.
// None for a group that no decoder takes: too many packets, or too short ones.
std::vector<PacketBytes> EncodeFec(FecKind kind, std::span<const PacketBytes> group, int m);

}  // namespace AVE
