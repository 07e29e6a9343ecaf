#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// A piece of decoded sound on its way from the decoder to the play-out.
struct PcmBlock {
    std::span<const int16_t> samples;  // interleaved; valid during the call only
    int sampleRate = 0;
    int channels = 0;
    int64_t pts = 0;  // units of 100 ns
};

}  // namespace AVE
