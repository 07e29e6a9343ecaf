#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/framework/media_format.h"

namespace AVE {

// AAC-LC. The configurations of HE-AAC streams announce half the rate that is heard.
bool IsLowComplexityAac(const MediaFormat& format);

// How long one frame of the format lasts, in milliseconds; 0 when that is not known.
double AudioFrameMs(const MediaFormat& format);

// One AAC frame without sound for a stream whose sound has this rate; empty for a configuration
// that has none.
std::span<const uint8_t> SilentAac(std::span<const uint8_t> config, int sampleRate);

// One encoded frame without sound; empty for a format that has none. `bitrate` is the stream's,
// for MP3.
std::vector<uint8_t> SilentFrame(const MediaFormat& format, uint32_t bitrate);

}  // namespace AVE
