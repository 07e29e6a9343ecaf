// Big-endian fields of the RTMP and FLV formats. The caller has checked the length.
#pragma once

#include <cstdint>

#include "engine/video/nal_units.h"  // ReadU32

namespace AVE {

inline uint32_t ReadU16(const uint8_t* p) {
    return uint32_t{p[0]} << 8 | p[1];
}
inline uint32_t ReadU24(const uint8_t* p) {
    return uint32_t{p[0]} << 16 | ReadU16(p + 1);
}

}  // namespace AVE
