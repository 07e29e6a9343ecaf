// Media that an application pushes into the engine, and the sound that the engine hands out.
#pragma once

#include <cstdint>

namespace AVE {

struct ExternalVideoPlanes {
    const uint8_t* data[3];
};

struct ExternalVideoStrides {
    int32_t bytes[3];
};

// 16-bit PCM, interleaved.
struct ExternalAudioFrame {
    int32_t samplesPerChannel;
    int32_t channels;  // 1 or 2
    int32_t sampleRate;
    int32_t length;  // bytes
    const void* data;
};

// Takes the pictures and the sound of one external channel. The engine owns it; it is valid from
// the callback that hands it over until the one that reports null. Any thread.
class CExternalDataSource {
public:
    // format: 1 I420; packed, in memory order: 4 ARGB, 5 ABGR, 6 RGBA, 7 BGRA (first plane only).
    // The frame's time is referenceTime / referenceTimeScale seconds.
    // 0, or -1: the source is closed or the frame came too early for the wanted frame rate.
    virtual int PushVideoFrame(const ExternalVideoPlanes& planes, int reserved, int width,
                               int height, const ExternalVideoStrides& strides, int format,
                               int64_t referenceTime, int32_t referenceTimeScale) = 0;
    virtual int PushAudioFrame(const ExternalAudioFrame& frame) = 0;

protected:
    ~CExternalDataSource() = default;
};

// The sound of one played channel, before mixing.
struct ChannelAudioFrame {
    int32_t format = 4097;  // 16-bit PCM
    int32_t reserved0 = 0;
    int32_t bytesPerSampleFrame = 0;  // channels x 2
    int32_t channels = 0;
    int32_t sampleRate = 0;
    int32_t reserved1 = 0;
    int64_t reserved2 = 0;
    int32_t reserved3 = 0;
    int32_t length = 0;  // bytes
    const void* data = nullptr;
};

}  // namespace AVE
