/*
 * Declares the EVS decoder, which owns one adapter state from construction to destruction and
 * outputs mono at the rate it was built with.
 */
#pragma once

#include <memory>

#include "engine/codec/audio/audio_decoder.h"
#include "engine/codec/audio/evs_adapter.h"

namespace AVE {

class CEvsDecoder : public CAudioDecoder {
public:
    CEvsDecoder(int sampleRate, int bitrate)
        : m_sampleRate(sampleRate),
          m_decoder(evs_adapter_decoder_create(sampleRate, bitrate), evs_adapter_decoder_free) {}
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
               AudioPcmInfo* info) override;
    int Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) override;
    int RecoverLostPacket(const uint8_t* next, int size, int lostOffset, int16_t* pcm, int* bytes,
                          AudioPcmInfo* info) override;

private:
    int m_sampleRate;
    // Null when the adapter refuses the sample rate. The constructor doesn't report that; Decode
    // and Conceal then return -1.
    std::unique_ptr<evs_decoder, decltype(&evs_adapter_decoder_free)> m_decoder;
};

}  // namespace AVE
