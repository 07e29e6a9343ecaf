/*
 * MP3 decoding behind the CAudioDecoder interface, with a copy of the last good packet held ready
 * for concealment.
 */
#pragma once

#include <vector>

#include "engine/codec/audio/libav_audio_decoder.h"

namespace AVE {

class CMp3Decoder : public CAudioDecoder {
public:
    CMp3Decoder();
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
               AudioPcmInfo* info) override;
    // The last good packet again.
    int Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) override;
    // MP3 packets hold no copy of their predecessor, so this gives -1 and no PCM whatever `next`
    // is.
    int RecoverLostPacket(const uint8_t* next, int size, int lostOffset, int16_t* pcm, int* bytes,
                          AudioPcmInfo* info) override;

private:
    int DecodePacket(const uint8_t* packet, int size, int16_t* pcm, int* bytes, AudioPcmInfo* info);

    LibavAudioDecoder m_decoder;
    std::vector<uint8_t> m_lastPacket;
};

}  // namespace AVE
