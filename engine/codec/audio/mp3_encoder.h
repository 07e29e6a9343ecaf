#pragma once

#include <array>
#include <memory>

#include "engine/codec/audio/audio_encoder.h"

struct lame_global_struct;

namespace AVE {

// Constant bitrate. The setting "audio_profile" decides the sample rate: "high" (the default)
// 44100, "medium" 16000, "low" 8000; with another value it is the one asked for.
class CMp3Encoder : public CAudioEncoder {
public:
    CMp3Encoder();
    void SetBitrate(int bitrate) override;

protected:
    bool Open(int sampleRate, int channels, int bitrate) override;
    bool IsOpen() const override { return m_lame != nullptr; }
    bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) override;

private:
    struct Deleter {
        void operator()(lame_global_struct* lame) const;
    };
    bool OpenLame();

    std::unique_ptr<lame_global_struct, Deleter> m_lame;
    std::array<uint8_t, 9120> m_encoded;
};

}  // namespace AVE
