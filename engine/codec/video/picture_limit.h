#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// The largest picture that is decoded, in pixels: that of H.264 level 5.1, 4096x2304. What a
// stream announces decides how much memory its decoder takes.
inline constexpr int64_t kMaxDecodedPixels = int64_t{4096} * 2304;

// Whether the unit, with a start code before it, is a sequence parameter set for larger pictures
// or for none. libavcodec refuses them too, but libavutil writes each refusal to stderr.
bool AnnouncesRefusedSize(std::span<const uint8_t> nalu, bool h265);

}  // namespace AVE
