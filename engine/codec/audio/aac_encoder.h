#pragma once

#include <memory>
#include <vector>

#include "engine/codec/audio/audio_encoder.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace AVE {

// To what AAC of any kind takes.
int ClampAacBitrate(int bitrate);

// AAC-LC by libavcodec, raw access units. In a build without an encoder for HE-AAC it stands in for
// that: identifier 0 also gives AAC-LC, at a bitrate that suits it, and the configuration says so.
class CAACEncoder : public CAudioEncoder {
public:
    explicit CAACEncoder(int id);
    ~CAACEncoder() override;
    void SetBitrate(int bitrate) override;

protected:
    bool Open(int sampleRate, int channels, int bitrate) override;
    bool IsOpen() const override { return m_context != nullptr; }
    bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) override;
    std::span<const uint8_t> Config() const override;

private:
    struct Deleter {
        void operator()(AVCodecContext* context) const;
        void operator()(AVFrame* frame) const;
        void operator()(AVPacket* packet) const;
    };
    int ClampBitrate(int bitrate) const;

    std::unique_ptr<AVCodecContext, Deleter> m_context;
    std::unique_ptr<AVFrame, Deleter> m_frame;
    std::unique_ptr<AVPacket, Deleter> m_packet;
};

}  // namespace AVE
