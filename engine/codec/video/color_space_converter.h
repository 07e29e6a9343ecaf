#pragma once

#include <array>
#include <cstdint>

#include "engine/framework/media_frame.h"

namespace AVE {

// Converts pictures between the engine's raw formats, without scaling. YUV is BT.601 in limited
// range. Belongs to one thread at a time.
class CColorSpaceConverter {
public:
    // The formats, their common size and the strides of both pictures. -1 when there is no
    // conversion between the two, or the size is none; Convert refuses then, too.
    int Config(const MediaFormat& source, const MediaFormat& target);
    // 0, or -1.
    int Convert(const MediaFrame& source, MediaFrame& target);
};

}  // namespace AVE
