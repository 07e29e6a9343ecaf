#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "engine/codec/audio/audio_decoder.h"

struct AVCodecContext;
struct AVFrame;
struct SwrContext;

namespace AVE {

// libavcodec's audio decoders, one packet in, its PCM out: 16-bit, interleaved, more than two
// channels mixed down to two.
class LibavAudioDecoder {
public:
    enum class Codec { Aac, Mp3 };

    LibavAudioDecoder();
    ~LibavAudioDecoder();

    // Starts anew; `config` is the stream's codec configuration.
    bool Open(Codec codec, std::span<const uint8_t> config);
    bool IsOpen() const { return m_context != nullptr; }
    // Forgets what earlier packets left behind.
    void Flush();
    // 0, -1 when the PCM needs more than `capacity` bytes or there is none, else libavcodec's
    // error.
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int capacity, AudioPcmInfo* out);

private:
    template <auto Free>
    struct Deleter {
        template <typename T>
        void operator()(T* p) const {
            Free(&p);
        }
    };
    static void FreeContext(AVCodecContext** context);
    static void FreeFrame(AVFrame** frame);
    static void FreeConverter(SwrContext** converter);

    static int AllocFrame(AVCodecContext* context, AVFrame* frame, int flags);
    // Adds the decoded frame's PCM behind what `out` already counts.
    int Append(int16_t* pcm, int capacity, AudioPcmInfo* out);
    bool PrepareConverter(int channels);

    std::unique_ptr<AVCodecContext, Deleter<FreeContext>> m_context;
    std::unique_ptr<AVFrame, Deleter<FreeFrame>> m_frame;
    std::unique_ptr<SwrContext, Deleter<FreeConverter>> m_converter;
    int m_framesLeft = 0;  // of the packet at hand
    int m_inChannels = 0;
    int m_inFormat = -1;
    int m_rate = 0;
};

}  // namespace AVE
