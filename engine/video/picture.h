// How a raw picture lies in memory. Decoders, converter, mixer and encoders all take it from here.
#pragma once

#include <array>
#include <cstdint>

#include "engine/framework/media_frame.h"

namespace AVE {

struct PictureLayout {
    int32_t planes = 0;                // 0: not a raw picture format, or a size that no picture has
    std::array<int32_t, 4> strides{};  // bytes a row
    std::array<int32_t, 4> rows{};
    int32_t bytes = 0;  // of all planes
};

// Rows without gaps, each plane behind the former; chroma of odd sizes is rounded up.
// `codec` is one of the raw pictures of Codec. Neither side may be above kMaxPictureSide.
inline constexpr int32_t kMaxPictureSide = 16384;
PictureLayout LayOutPicture(int32_t codec, int32_t width, int32_t height);

// Gives the frame one fresh pool block with room for the picture and some spare bytes (scalers
// write past a row's end), points its planes into it, and sets its format and kFrameFormat.
// -1: not a picture format, or no memory.
int AllocPicture(MediaFrame& frame, int32_t codec, int32_t width, int32_t height);

}  // namespace AVE
