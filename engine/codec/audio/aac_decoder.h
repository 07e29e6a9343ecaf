#pragma once

#include <vector>

#include "engine/codec/audio/libav_audio_decoder.h"

namespace AVE {

// Raw AAC access units. Needs the stream's AudioSpecificConfig first.
class CAacDecoder : public CAudioDecoder {
public:
    int Reset() override;
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
               AudioPcmInfo* info) override;
    // The last frame again, faded out; silence from then on.
    int Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) override;
    int SetConfig(const uint8_t* config, int size) override;

private:
    LibavAudioDecoder m_decoder;
    std::vector<uint8_t> m_config;
    int m_channelConfig = 1;
    bool m_discontinuity = false;
    std::vector<int16_t> m_lastFrame;
    bool m_faded = false;
};

}  // namespace AVE
