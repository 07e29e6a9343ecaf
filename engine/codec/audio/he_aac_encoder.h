#pragma once

#include <memory>
#include <vector>

#include "engine/codec/audio/audio_encoder.h"

struct AACENCODER;

namespace AVE {

// HE-AAC by fdk-aac, raw access units. The configuration is that of the AAC-LC core, with half the
// rate: so do the streams that records are made of, and what knows no HE-AAC still plays it.
class CHeAacEncoder : public CAudioEncoder {
public:
    CHeAacEncoder();
    ~CHeAacEncoder() override;
    void SetBitrate(int bitrate) override;

protected:
    bool Open(int sampleRate, int channels, int bitrate) override;
    bool IsOpen() const override { return m_encoder != nullptr; }
    bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) override;
    std::span<const uint8_t> Config() const override { return m_config; }

private:
    struct Closer {
        void operator()(AACENCODER* encoder) const;
    };
    std::unique_ptr<AACENCODER, Closer> m_encoder;
    std::vector<uint8_t> m_config;
    std::vector<uint8_t> m_encoded;
};

}  // namespace AVE
