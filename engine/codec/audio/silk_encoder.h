/*
 * SILK encoding behind the CAudioEncoder interface: always mono, with a kit that Open creates.
 */
#pragma once

#include <array>
#include <optional>

#include "engine/codec/audio/audio_encoder.h"
#include "engine/codec/audio/silk_kit.h"

namespace AVE {

class CSilkEncoder : public CAudioEncoder {
public:
    CSilkEncoder() : CAudioEncoder(kSilk, kCodecSilk, 16000, 1, 16000) {}
    void SetBitrate(int bitrate) override;

protected:
    bool Open(int sampleRate, int channels, int bitrate) override;
    // A kit can exist without a working encoder inside, so both are asked.
    bool IsOpen() const override { return m_kit && m_kit->IsOpen(); }
    bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) override;

private:
    std::optional<SilkKitEncoder> m_kit;
    // EncodeFrame's result points in here and is overwritten by the next frame.
    std::array<uint8_t, 3840> m_encoded;
};

}  // namespace AVE
