#pragma once

#include <memory>

#include "engine/codec/audio/audio_decoder.h"

struct OpusDecoder;

namespace AVE {

// True when the packet also carries, at a low bitrate, the speech of the packet before it.
bool OpusPacketHasFec(const uint8_t* packet, int size);

class COpusDecoder : public CAudioDecoder {
public:
    COpusDecoder(int sampleRate, int channels);
    int Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
               AudioPcmInfo* info) override;
    int Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) override;
    int RecoverLostPacket(const uint8_t* next, int size, int lostOffset, int16_t* pcm, int* bytes,
                          AudioPcmInfo* info) override;

private:
    struct Deleter {
        void operator()(OpusDecoder* decoder) const;
    };
    int Fail(int* bytes) const;
    int Finish(int samples, int* bytes, AudioPcmInfo* info);
    int RoomInSamples(int bytes) const { return bytes / 2 / m_channels; }

    int m_sampleRate;
    int m_channels;
    bool m_failed = false;  // the last packet; one line is logged for a row of failures
    std::unique_ptr<OpusDecoder, Deleter> m_decoder;
};

}  // namespace AVE
