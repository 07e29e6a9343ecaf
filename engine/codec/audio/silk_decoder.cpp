/*
 * Adapts SilkKitDecoder, which counts in samples, to the byte counts of CAudioDecoder. The three
 * ways to get PCM differ only in the kit call, and Finish turns each result into the return value.
 */
#include "engine/codec/audio/silk_decoder.h"

namespace AVE {

int CSilkDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                         AudioPcmInfo* info) {
    // The output is mono and 16-bit, so half the bytes are the room in samples.
    return Finish(m_kit.Decode(packet, size, pcm, *bytes / 2), bytes, info);
}

int CSilkDecoder::Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) {
    return Finish(m_kit.DecodeLost(pcm, *bytes / 2), bytes, info);
}

int CSilkDecoder::RecoverLostPacket(const uint8_t* next, int size, int lostOffset, int16_t* pcm,
                                    int* bytes, AudioPcmInfo* info) {
    return Finish(m_kit.DecodeRedundant(next, size, lostOffset, pcm, *bytes / 2), bytes, info);
}

// Both 0 and negative counts are failures here; `info` is then left as it was.
int CSilkDecoder::Finish(int samples, int* bytes, AudioPcmInfo* info) {
    if (samples > 0)
        return Produced({.bytes = samples * 2, .sampleRate = m_sampleRate, .channels = 1}, bytes,
                        info);
    *bytes = 0;
    return -1;
}

}  // namespace AVE
