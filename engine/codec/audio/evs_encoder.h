/*
 * Declares the EVS encoder, which owns the adapter state and the buffer that its packets are
 * handed out from.
 */
#pragma once

#include <array>
#include <memory>

#include "engine/codec/audio/audio_encoder.h"
#include "engine/codec/audio/evs_adapter.h"

namespace AVE {

// Always 32000 Hz mono; the format code tells the bitrate.
class CEvsEncoder : public CAudioEncoder {
public:
    CEvsEncoder();
    void SetBitrate(int bitrate) override;

protected:
    bool Open(int sampleRate, int channels, int bitrate) override;
    bool IsOpen() const override { return m_encoder != nullptr; }
    bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) override;

private:
    std::unique_ptr<evs_encoder, decltype(&evs_adapter_encoder_free)> m_encoder;
    // EncodeFrame returns a view of this, overwritten by the next frame. The largest packet is
    // 64000 / 8 / 50 = 160 bytes.
    std::array<uint8_t, 3840> m_encoded;
};

}  // namespace AVE
