#pragma once

#include <cstdint>
#include <vector>

#include "engine/codec/audio/resampler.h"

namespace AVE {

// PCM here is signed 16-bit, interleaved for stereo. Lengths are in bytes.

// What a conversion remembers from one block to the next. One for each stream that is converted;
// a change of the rates starts it anew.
struct ResamplerPair {
    // -1 when the resampler refuses the rates.
    int SetRates(int inRate, int outRate);

    CResampler channel[2];
    std::vector<int16_t> plane;  // one channel before resampling
    std::vector<int16_t> converted[2];
};

// Changes sample rate and channel count. `outBytes` gives the room in `out` and receives the bytes
// written. -1, with 0 bytes, when the room is too small or a format is not 1 or 2 channels at up to
// 192000 Hz.
int PcmConvert(ResamplerPair& state, const int16_t* in, int inBytes, int inRate, int inChannels,
               int16_t* out, int* outBytes, int outRate, int outChannels);
// Bytes that PcmConvert writes for the input; 0 for formats that it refuses.
int PcmConvertedBytes(int inBytes, int inRate, int inChannels, int outRate, int outChannels);

// The mean of both channels. -1 when the room in `outBytes` is too small.
int PcmStereoToMono(const int16_t* in, int inBytes, int16_t* out, int* outBytes);
// `out` may be `in`. -1 when the room in `outBytes` is too small.
int PcmMonoToStereo(const int16_t* in, int inBytes, int16_t* out, int* outBytes);

// Fixed-point gain for a volume in percent, 8191 for 100. Clamps the volume to 0..200 in place.
int VolumeToGain(int& volume);

}  // namespace AVE
