// Decoder configuration records, as FLV sequence headers carry them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Reads the record's parameter sets into `out`, each behind a start code. False, with `out` empty
// and the reason logged: the record is refused.
//
// A file gets them before each key frame, however small that is, so `out` holds at most 8 KB. Of a
// longer record other units, such as SEI, are left out; if its sets alone are longer, it is
// refused.
bool ParseAvcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out);
bool ParseHevcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out);

}  // namespace AVE
