#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>
#include <vector>

namespace test {

// Interleaved, the same on all channels, and continuous: sample "from" onwards.
inline std::vector<int16_t> Tone(double hertz, double amplitude, int sampleRate, int channels,
                                 int64_t from, int samples) {
    std::vector<int16_t> pcm;
    pcm.reserve(size_t(samples) * channels);
    for (int64_t i = from; i < from + samples; ++i) {
        const double cycles = std::fmod(hertz * double(i) / sampleRate, 1.0);
        pcm.insert(pcm.end(), channels,
                   int16_t(std::lrint(amplitude * std::sin(2 * std::numbers::pi * cycles))));
    }
    return pcm;
}

// Amplitude of a tone in one channel, windowed so that other tones don't leak in.
inline double ToneLevel(std::span<const int16_t> pcm, double hertz, int sampleRate, int channels,
                        int channel = 0) {
    const size_t count = pcm.size() / channels;
    double re = 0, im = 0, weight = 0;
    for (size_t i = 0; i < count; ++i) {
        const double window =
            0.5 - 0.5 * std::cos(2 * std::numbers::pi * (double(i) + 0.5) / double(count));
        const double angle = 2 * std::numbers::pi * std::fmod(hertz * double(i) / sampleRate, 1.0);
        re += window * pcm[i * channels + channel] * std::cos(angle);
        im += window * pcm[i * channels + channel] * std::sin(angle);
        weight += window;
    }
    return 2 * std::hypot(re, im) / weight;
}

}  // namespace test
