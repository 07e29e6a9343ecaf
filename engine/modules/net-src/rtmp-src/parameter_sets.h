// Decoder configuration records, as FLV sequence headers carry them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Reads the record's parameter sets into `out`, each behind a start code. False, with `out` empty
// and the reason logged: the record is refused.
bool ParseAvcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out);
bool ParseHevcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out);

}  // namespace AVE
