#pragma once

#include <cstdint>

namespace AVE {

// The largest picture that is decoded, in pixels: that of H.264 level 5.1, 4096x2304. What a
// stream announces decides how much memory its decoder takes.
inline constexpr int64_t kMaxDecodedPixels = int64_t{4096} * 2304;

// A decoder gets no further picture while those that it has take so many bytes, and its stream
// loses pictures up to the next key frame. Those that wait to be shown count too, unless they are
// converted copies, as of 10 bits.
//
// With the 5 references that levels 5.1 and 5.2 allow at 4096x2160, libavcodec holds 7 pictures.
// In 4:2:0 there is room for 8 of 10 bits, or for 15 of 8 bits, of which up to 6 are with the mix.
// In 4:2:2 of 10 bits it is 6, and in 4:4:4 of 10 bits 4.
inline constexpr int64_t kMaxPictureBytes = 190'000'000;

}  // namespace AVE
