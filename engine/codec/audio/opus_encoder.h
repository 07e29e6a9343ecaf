/*
 * Opus encoding behind the CAudioEncoder interface, on top of a libopus encoder that Open creates
 * and the class owns.
 */
#pragma once

#include <array>
#include <memory>

#include "engine/codec/audio/audio_encoder.h"

struct OpusEncoder;

namespace AVE {

class COpusEncoder : public CAudioEncoder {
public:
    COpusEncoder() : CAudioEncoder(kOpus, kCodecOpus, 48000, 2, 48000) {}
    void SetBitrate(int bitrate) override;
    void SetPacketLossPercent(int percent) override;

protected:
    bool Open(int sampleRate, int channels, int bitrate) override;
    bool IsOpen() const override { return m_encoder != nullptr; }
    // `*encoded` points into m_encoded, so it holds until the next frame is encoded or the object
    // goes.
    bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) override;

private:
    struct Deleter {
        void operator()(OpusEncoder* encoder) const;
    };
    // Null until Open succeeds, and again after an Open that failed.
    std::unique_ptr<OpusEncoder, Deleter> m_encoder;
    std::array<uint8_t, 3840> m_encoded;
};

}  // namespace AVE
