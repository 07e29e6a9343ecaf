#pragma once

#include <cstdint>
#include <memory>

#include "engine/codec/audio/stand_in_mark.h"

struct OpusDecoder;
struct OpusEncoder;

namespace AVE {

// The SILK speech codec as the engine uses it: mono, one 20 ms frame a packet.
//
// The SILK kit can't be had as a package. Opus, which carries a later SILK inside, stands in for
// it: what this encodes it also decodes, but REAL SILK PACKETS ARE REFUSED. To put the kit in,
// replace silk_kit.cpp.
class SilkKitDecoder {
public:
    explicit SilkKitDecoder(int sampleRate);
    ~SilkKitDecoder();
    // All return the samples written, or a value below 1.
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int room);
    int DecodeLost(int16_t* pcm, int room);
    // What `next` repeats of the packet `lostOffset` places before it.
    int DecodeRedundant(const uint8_t* next, int size, int lostOffset, int16_t* pcm, int room);

private:
    int m_sampleRate;
    CStandInPackets m_packets{"SILK"};
    OpusDecoder* m_state;
};

class SilkKitEncoder {
public:
    explicit SilkKitEncoder(int sampleRate);
    ~SilkKitEncoder();
    bool IsOpen() const { return m_state != nullptr; }
    // `samples` is 20 ms. Bytes written, or an error below 0.
    int Encode(const int16_t* pcm, int samples, int bitrate, uint8_t* out, int room);

private:
    OpusEncoder* m_state;
};

}  // namespace AVE
