/*
 * Checks that the time scaler changes how long sound lasts without changing its pitch or adding
 * clicks. Each test makes a signal, sends it through Scale in one piece and compares length, level
 * or samples of the result.
 */
#include "engine/audio/time_scaler.h"

#include <gtest/gtest.h>

#include "engine/audio/tone.h"

namespace AVE {
namespace {

std::vector<int16_t> Scale(const std::vector<int16_t>& in, int rate, int channels, int percent) {
    CTimeScaler scaler;
    scaler.SetFormat(rate, channels);
    scaler.SetScale(percent);
    // Blocks of 20 ms: 882 samples per channel at 44100 Hz. A rest shorter than a block would be
    // dropped, so the tests use lengths that divide evenly.
    const size_t block = size_t(rate / 50) * channels;
    std::vector<int16_t> out;
    for (size_t at = 0; at + block <= in.size(); at += block) scaler.Process({&in[at], block}, out);
    return out;
}

TEST(TimeScaler, ChangesTheLengthButNotThePitch) {
    for (const auto& [rate, channels] : {std::pair{16000, 1}, {22050, 1}, {44100, 2}, {48000, 2}}) {
        for (int percent : {80, 95, 99, 103, 120}) {
            for (double hertz : {110.0, 440.0, 3000.0}) {
                SCOPED_TRACE(testing::Message() << rate << " " << percent << " " << hertz);
                const auto in = test::Tone(hertz, 8000, rate, channels, 0, rate * 10);
                const auto out = Scale(in, rate, channels, percent);
                EXPECT_NEAR(double(out.size()) / double(in.size()), percent / 100.0, 0.004);
                // Over a short while: each joint may move the phase a little.
                const std::span some = std::span(out).subspan(out.size() / 2 / 2 * 2, rate / 5 * 2);
                // The stretch starts at an even index, so that a stereo one begins with the left
                // channel.
                EXPECT_NEAR(test::ToneLevel(some, hertz, rate, channels), 8000, 400);
                int step = 0;
                for (size_t i = channels; i < out.size(); ++i)
                    step = std::max(step, std::abs(out[i] - out[i - channels]));
                // The steepest step of a sine is amplitude * 2 * pi * hertz / rate: about 461 for
                // 440 Hz at 48000, which allows 527 here. A bad joint would jump further.
                EXPECT_LT(step, 8000 * 2 * std::numbers::pi * hertz / rate * 1.1 + 20);
            }
        }
    }
}

TEST(TimeScaler, NormalSpeedLeavesEverySample) {
    const auto in = test::Tone(440, 30000, 44100, 2, 0, 44100);
    EXPECT_EQ(Scale(in, 44100, 2, 100), in);
}

// Noise has no similar places: the length has to come out all the same.
TEST(TimeScaler, ScalesNoiseToo) {
    std::vector<int16_t> noise;
    for (uint32_t seed = 1; noise.size() < 480000;) {
        // The product wraps at 32 bits. The upper half is taken because the low bits of such a
        // generator repeat after a short while.
        seed = seed * 1664525 + 1013904223;
        noise.push_back(int16_t(seed >> 16));
    }
    for (int percent : {80, 120})
        EXPECT_NEAR(double(Scale(noise, 48000, 1, percent).size()) / 480000, percent / 100.0, 0.01);
}

}  // namespace
}  // namespace AVE
