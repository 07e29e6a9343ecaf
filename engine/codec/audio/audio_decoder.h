#pragma once

#include <cstdint>
#include <memory>

namespace AVE {

// What a decoder last produced.
struct AudioPcmInfo {
    int bytes = 0;
    int sampleRate = 0;
    int channels = 0;
    int delayMs = 0;  // AAC only
};

// One packet in, one frame of PCM out: signed 16-bit, interleaved, at most two channels.
// A decoder belongs to one thread at a time.
//
// Output operations take the room in `bytes` and give back the bytes written. They never write
// beyond that room: too little gives -1. After any result but 0 `bytes` is 0. `info` may be null.
class CAudioDecoder {
public:
    enum Id {
        kAac = 1,  // raw access units; takes rate and channels from SetConfig
        kSilk = 3,
        kEvs32000 = 4,
        kEvs64000 = 5,
        kEvs24400 = 6,
        kEvs16400 = 7,
        kOpus = 8,
        kMp3 = 9,
    };

    // The decoder for a format code of MediaFormat; -1 when there is none.
    static int IdFor(int codec);

    // Room that holds any decoded packet: 120 ms of 48000 Hz stereo.
    static constexpr int kMaxFrameBytes = 5760 * 2 * 2;

    // Null for an identifier without a decoder. Codecs that tell rate and channels in their
    // stream accept 0 for both.
    static std::unique_ptr<CAudioDecoder> Create(int id, int sampleRate, int channels);

    virtual ~CAudioDecoder() = default;

    // The next packet does not follow the last one.
    virtual int Reset() { return 0; }
    virtual int Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                       AudioPcmInfo* info) = 0;
    // One frame in place of a lost packet.
    virtual int Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) = 0;
    // AAC: the stream's AudioSpecificConfig, before the first packet. -1 for the other codecs.
    virtual int SetConfig(const uint8_t* config, int size);
    // Rebuilds a lost packet from what the next one repeats of it. 1 when it repeats nothing or the
    // codec can't. `lostOffset` tells how many packets before `next` the lost one stood (SILK).
    virtual int RecoverLostPacket(const uint8_t* next, int size, int lostOffset, int16_t* pcm,
                                  int* bytes, AudioPcmInfo* info);
    int GetOutputFormat(AudioPcmInfo* info) const;

protected:
    // Keeps the format of a successful output and hands it to the caller. Returns 0.
    int Produced(const AudioPcmInfo& format, int* bytes, AudioPcmInfo* info);

    AudioPcmInfo m_format;
};

}  // namespace AVE
