#pragma once

#include <cstdint>

namespace AVE {

// The largest picture that is decoded, in pixels: that of H.264 level 5.1, 4096x2304. What a
// stream announces decides how much memory its decoder takes.
inline constexpr int64_t kMaxDecodedPixels = int64_t{4096} * 2304;

// What the pictures of one stream may take, in bytes: those that its decoder refers to, and those
// that wait to be shown. 4K streams fit with 8 references, of the 5 that their usual levels allow.
// One that takes more loses pictures up to its next key frame.
inline constexpr int64_t kMaxPictureBytes = 155'000'000;

}  // namespace AVE
