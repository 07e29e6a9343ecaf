#pragma once

#include <cstdint>

#include "engine/framework/media_frame.h"

namespace AVE {

// Converts pictures between the engine's raw formats, without scaling. YUV is BT.601 in limited
// range. Belongs to one thread at a time.
class CColorSpaceConverter {
public:
    // The formats, with size and strides, of the pictures to come. 0, or -1 when the sizes differ
    // or there is no conversion between the two: then Convert refuses. A code that is no picture
    // format at all is refused without effect.
    int Config(const MediaFormat& source, const MediaFormat& target);
    // The target's planes must be there. 0, or -1.
    int Convert(const MediaFrame& source, MediaFrame& target) const;

private:
    const struct PictureConversion* m_conversion = nullptr;
    MediaFormat m_source;
    MediaFormat m_target;
};

// Gives `target` the I420 picture with its colours in BT.601. -1: no memory.
int ConvertToBt601(const MediaFrame& source, MediaFrame& target);

}  // namespace AVE
