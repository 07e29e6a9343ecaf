/*
 * Translates between the decoder interface, which counts bytes, and the EVS adapter, which counts
 * samples, and reports each success through Produced.
 */
#include "engine/codec/audio/evs_decoder.h"

namespace AVE {

int CEvsDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                        AudioPcmInfo* info) {
    // Room for whole samples: an odd last byte is not used.
    int samples = *bytes / 2;
    if (evs_adapter_decode_frame(m_decoder.get(), packet, size, pcm, &samples) == 0)
        return Produced({.bytes = samples * 2, .sampleRate = m_sampleRate, .channels = 1}, bytes,
                        info);
    *bytes = 0;
    return -1;
}

int CEvsDecoder::Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) {
    // The adapter takes a null packet as a request for concealment.
    return Decode(nullptr, 0, pcm, bytes, info);
}

// The streams carry no copies of earlier frames.
int CEvsDecoder::RecoverLostPacket(const uint8_t*, int, int, int16_t*, int* bytes, AudioPcmInfo*) {
    *bytes = 0;
    return -1;
}

}  // namespace AVE
