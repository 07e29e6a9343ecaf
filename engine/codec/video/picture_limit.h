#pragma once

#include <cstdint>

namespace AVE {

// The largest picture that is decoded, in pixels: that of H.264 level 5.1, 4096x2304. What a
// stream announces decides how much memory its decoder takes.
inline constexpr int64_t kMaxDecodedPixels = int64_t{4096} * 2304;

}  // namespace AVE
