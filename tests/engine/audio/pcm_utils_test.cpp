/*
 * Checks the PCM helpers: the volume curve, conversion of rate and channels, and the change
 * between mono and stereo. Converters are given the room in bytes through a pointer and report the
 * bytes written through the same one, so each call needs it set anew. The resampling test feeds a
 * second of tone block by block through one state and then measures the joined output.
 */
#include "engine/audio/pcm_utils.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace AVE {
namespace {

TEST(PcmUtils, VolumeCurve) {
    // Pairs of percent and gain: 100 percent gives 8191, and 250 gives no more than 200 does.
    const int cases[][2] = {{-5, 0},      {0, 0},      {1, 88},      {10, 173},    {20, 365},
                            {30, 579},    {50, 1456},  {60, 2057},   {80, 4105},   {99, 7912},
                            {100, 8191},  {101, 8304}, {120, 10797}, {150, 16343}, {199, 32161},
                            {200, 32608}, {250, 32608}};
    for (const auto& [percent, gain] : cases) {
        int volume = percent;
        EXPECT_EQ(VolumeToGain(volume), gain) << percent;
        // The volume goes in by reference and comes back bounded: -5 becomes 0 and 250 becomes
        // 200.
        EXPECT_EQ(volume, std::clamp(percent, 0, 200));
    }
}

TEST(PcmUtils, ConvertsWholeBlocks) {
    struct {
        // An outBytes of 0 marks a case to be refused. Otherwise the output is cut to whole
        // frames: 4096 bytes are 1024 stereo frames, 1024 * 48000 / 44100 is 1114.56, and 1114
        // frames take 4456 bytes.
        int inBytes, inRate, inChannels, outRate, outChannels, outBytes;
    } cases[] = {{1920, 48000, 2, 16000, 1, 320},  {640, 16000, 1, 48000, 2, 3840},
                 {4096, 44100, 2, 48000, 2, 4456}, {30000, 48000, 2, 48000, 1, 15000},
                 {1920, 0, 2, 16000, 1, 0},        {1920, 48000, 2, -16000, 1, 0},
                 {1920, 48000, 0, 16000, 1, 0},    {1920, 48000, 2, 16000, 3, 0},
                 {0, 48000, 2, 16000, 1, 0},       {1920, 48000, 2, 192001, 1, 0}};
    for (const auto& c : cases) {
        // As much as the largest case reads: 15000 samples are 30000 bytes.
        const std::vector<int16_t> in(15000, 1000);
        std::vector<int16_t> out(c.outBytes / 2);
        ResamplerPair state;
        int bytes = c.outBytes;
        const int result = PcmConvert(state, in.data(), c.inBytes, c.inRate, c.inChannels,
                                      out.data(), &bytes, c.outRate, c.outChannels);
        EXPECT_EQ(result, c.outBytes ? 0 : -1) << c.inBytes;
        EXPECT_EQ(bytes, c.outBytes);
        if (!c.outBytes) continue;
        // One byte too little must refuse the whole block, not shorten it.
        bytes = c.outBytes - 1;
        EXPECT_EQ(PcmConvert(state, in.data(), c.inBytes, c.inRate, c.inChannels, out.data(),
                             &bytes, c.outRate, c.outChannels),
                  -1);
        EXPECT_EQ(bytes, 0);
    }
}

// A tone stays a clean tone across blocks whose sizes don't divide: what is left after taking the
// fitted tone out is noise, clicks and aliases.
TEST(PcmUtils, ResamplingIsClean) {
    struct {
        int inRate, outRate, block;
    } cases[] = {
        {44100, 48000, 1024}, {48000, 44100, 960}, {48000, 8000, 960}, {16000, 48000, 320}};
    for (const auto& c : cases) {
        ResamplerPair state;
        std::vector<int16_t> out;
        for (int at = 0; at < c.inRate; at += c.block) {
            std::vector<int16_t> in;
            for (int i = at; i < at + c.block; ++i) {
                const double t = 2 * std::numbers::pi * i / c.inRate;
                in.push_back(int16_t(10000 * std::sin(1000 * t)));
                // Right: above what 8000 Hz can carry.
                in.push_back(int16_t(c.outRate == 8000 ? 10000 * std::sin(6000 * t) : 0));
            }
            const size_t done = out.size();
            int bytes = PcmConvertedBytes(c.block * 4, c.inRate, 2, c.outRate, 2);
            out.resize(done + bytes / 2);
            ASSERT_EQ(PcmConvert(state, in.data(), c.block * 4, c.inRate, 2, &out[done], &bytes,
                                 c.outRate, 2),
                      0);
        }
        // The truncated sample of each block shifts the tone by as much.
        const double outBlock = double(int64_t{c.block} * c.outRate / c.inRate);
        // Phase per output frame. At 44100 to 48000, 1024 frames become 1114 rather than 1114.56,
        // so each one spans 1024 / 1114 of an input frame.
        const double step = 2 * std::numbers::pi * 1000 * (c.block / outBlock) / c.inRate;
        const size_t from = 1000;
        const size_t to = out.size() / 2;
        double s = 0, co = 0, right = 0;
        for (size_t i = from; i < to; ++i) {
            s += out[2 * i] * std::sin(step * double(i));
            co += out[2 * i] * std::cos(step * double(i));
            right = std::max(right, double(std::abs(out[2 * i + 1])));
        }
        // The sums project the left channel on a sine and a cosine, so the resampler's delay may
        // shift the phase freely; the hypotenuse of both is the amplitude.
        s *= 2.0 / double(to - from);
        co *= 2.0 / double(to - from);
        EXPECT_NEAR(std::hypot(s, co), 10000, 100) << c.inRate;
        EXPECT_LT(right, 20) << c.inRate;
        double worst = 0;
        for (size_t i = from; i < to; ++i)
            worst = std::max(worst, std::abs(out[2 * i] - s * std::sin(step * double(i)) -
                                             co * std::cos(step * double(i))));
        EXPECT_LT(worst, 60) << c.inRate << " to " << c.outRate;
    }
}

TEST(PcmUtils, ChannelsInPlace) {
    const int16_t stereo[] = {100, -101, 7, 9};
    int16_t mono[2];
    int bytes = 4;
    ASSERT_EQ(PcmStereoToMono(stereo, 8, mono, &bytes), 0);
    // The mean is rounded down, not towards zero: (100 - 101) / 2 gives -1.
    EXPECT_EQ(mono[0], -1);
    EXPECT_EQ(mono[1], 8);

    int16_t both[4] = {1, 2};
    bytes = 8;
    // Input and output are the same buffer. Written from the front, the first pair would overwrite
    // the 2 before it is read.
    ASSERT_EQ(PcmMonoToStereo(both, 4, both, &bytes), 0);
    EXPECT_EQ(std::vector<int16_t>(both, both + 4), (std::vector<int16_t>{1, 1, 2, 2}));
    // Two mono samples need 8 bytes as stereo.
    bytes = 7;
    EXPECT_EQ(PcmMonoToStereo(stereo, 4, both, &bytes), -1);
}

}  // namespace
}  // namespace AVE
