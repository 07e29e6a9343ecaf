/*
 * SILK decoding behind the CAudioDecoder interface, mono at one sample rate that is fixed when the
 * decoder is made.
 */
#pragma once

#include "engine/codec/audio/audio_decoder.h"
#include "engine/codec/audio/silk_kit.h"

namespace AVE {

class CSilkDecoder : public CAudioDecoder {
public:
    explicit CSilkDecoder(int sampleRate) : m_sampleRate(sampleRate), m_kit(sampleRate) {}
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
               AudioPcmInfo* info) override;
    int Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) override;
    int RecoverLostPacket(const uint8_t* next, int size, int lostOffset, int16_t* pcm, int* bytes,
                          AudioPcmInfo* info) override;

private:
    // Takes the kit's sample count, or its error, as it is.
    int Finish(int samples, int* bytes, AudioPcmInfo* info);

    // Reported with the PCM, so it has to be the rate m_kit was made with.
    int m_sampleRate;
    SilkKitDecoder m_kit;
};

}  // namespace AVE
