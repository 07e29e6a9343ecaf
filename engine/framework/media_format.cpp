/*
 * Fills and compares media formats. The setters for sound and pictures build a fresh format and
 * then assign it whole. Whatever belongs to the other kind thereby falls back to its default.
 */
#include "engine/framework/media_format.h"

#include <algorithm>

namespace AVE {

int MediaFormat::SetAudio(int32_t newCodec, int32_t newRate, int32_t newChannels,
                          int32_t newSamples, std::span<const uint8_t> newConfig) {
    // Checked before anything changes, as the array has room for 64 bytes.
    if (newConfig.size() > kMaxConfig) return -1;
    MediaFormat format;  // apart: the configuration may be this format's own
    format.kind = kAudio;
    format.codec = newCodec;
    format.sampleRate = newRate;
    format.channels = newChannels;
    format.samplesPerFrame = newSamples;
    std::copy(newConfig.begin(), newConfig.end(), format.config);
    format.configLength = static_cast<int32_t>(newConfig.size());
    *this = format;
    return 0;
}

void MediaFormat::SetVideo(int32_t newCodec, int32_t newWidth, int32_t newHeight,
                           const int32_t* newStrides, int32_t newPlanes) {
    // The colour matrix returns to kBt601 too, so a caller with another one sets it afterwards.
    MediaFormat format;  // apart: the strides may be this format's own
    format.kind = kVideo;
    format.codec = newCodec;
    format.planes = newPlanes;
    format.width = newWidth;
    format.height = newHeight;
    // Reads four values whatever "newPlanes" says. Without strides they stay 0.
    if (newStrides) std::copy_n(newStrides, 4, format.strides);
    *this = format;
}

void MediaFormat::SetSignal(int32_t code) {
    *this = {};
    // "code" came by value, so the reset above can't change it.
    kind = kSignal;
    codec = code;
}

bool MediaFormat::IsSameAudio(const MediaFormat& other) const {
    // Configurations of different length are unequal, and "kind" isn't compared.
    return codec == other.codec && sampleRate == other.sampleRate && channels == other.channels &&
           samplesPerFrame == other.samplesPerFrame && std::ranges::equal(Config(), other.Config());
}

}  // namespace AVE
