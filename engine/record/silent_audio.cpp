#include "engine/record/silent_audio.h"

#include <algorithm>
#include <iterator>

#include "engine/codec/audio/aac_config.h"

namespace AVE {
namespace {

// MPEG-1 has the rates in this order, MPEG-2 half of them, MPEG-2.5 a quarter.
constexpr int kRates[] = {44100, 48000, 32000};
constexpr int kMpeg1Kbps[] = {32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320};
constexpr int kMpeg2Kbps[] = {8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160};

struct Mp3Version {
    uint8_t header;  // second byte: version, layer 3, no checksum
    int samples;
    int rateIndex;
    const int (&kbps)[14];
};

// Null rate index -1: no MP3 rate.
Mp3Version VersionOf(int sampleRate) {
    for (int i = 0; i < 3; ++i) {
        if (sampleRate == kRates[i]) return {0xFB, 1152, i, kMpeg1Kbps};
        if (sampleRate == kRates[i] / 2) return {0xF3, 576, i, kMpeg2Kbps};
        if (sampleRate == kRates[i] / 4) return {0xE3, 576, i, kMpeg2Kbps};
    }
    return {0, 0, -1, kMpeg1Kbps};
}

std::vector<uint8_t> SilentMp3(int sampleRate, int channels, uint32_t bitrate) {
    const Mp3Version version = VersionOf(sampleRate);
    if (version.rateIndex < 0) return {};
    const auto above = std::ranges::upper_bound(version.kbps, int(bitrate / 1000));
    const int index = std::max<int>(int(above - std::begin(version.kbps)) - 1, 0);

    const int size = version.samples / 8 * 1000 * version.kbps[index] / sampleRate;
    std::vector<uint8_t> frame(size_t(size), 0);
    frame[0] = 0xFF;
    frame[1] = version.header;
    frame[2] = uint8_t((index + 1) << 4 | version.rateIndex << 2);
    frame[3] = channels == 2 ? 0x04 : 0xC4;
    return frame;
}

}  // namespace

bool IsLowComplexityAac(const MediaFormat& format) {
    return !(format.configLength >= 2 && format.config[0] == 0x13 &&
             (format.config[1] == 0x88 || format.config[1] == 0x90));
}

double AudioFrameMs(const MediaFormat& format) {
    if (format.codec == kCodecMp3) {
        const Mp3Version version = VersionOf(format.sampleRate);
        return version.samples * 1000.0 / std::max(format.sampleRate, 1);
    }
    Mpeg4AudioConfig config;
    const bool known =
        format.codec == kCodecAac && format.configLength >= 2 &&
        ParseAudioSpecificConfig(&config, format.config, format.configLength, true) == 0;
    return known && config.sampleRate > 0 ? 1024 * 1000.0 / config.sampleRate : 0;
}

// The frames for configurations of 24000 and 22050 Hz double the rate, as HE-AAC streams with such
// a configuration do. Sound that has the announced rate gets plain silence: that of 44100 Hz suits
// it.
std::span<const uint8_t> SilentAac(std::span<const uint8_t> config, int sampleRate) {
    const auto frame = GetAacSilentFrame(config.data(), int(config.size()));
    if (frame.empty() || sampleRate > 24000) return frame;
    const uint8_t plain[] = {0x12, uint8_t(config[1] & 0x7F)};
    return GetAacSilentFrame(plain, sizeof plain);
}

std::vector<uint8_t> SilentFrame(const MediaFormat& format, uint32_t bitrate) {
    if (format.codec == kCodecMp3) return SilentMp3(format.sampleRate, format.channels, bitrate);
    const auto frame = SilentAac(format.Config(), format.sampleRate);
    return {frame.begin(), frame.end()};
}

}  // namespace AVE
