/*
 * Decodes MP3 packets through libavcodec and fills a gap by decoding the last good packet once
 * more. Decode and Conceal meet in DecodePacket, where *bytes comes in as the room in pcm and is
 * set to 0 on failure.
 */
#include "engine/codec/audio/mp3_decoder.h"

#include "engine/framework/log.h"

namespace AVE {

CMp3Decoder::CMp3Decoder() {
    // MP3 frames carry their own rate and channel count, so the configuration stays empty.
    m_decoder.Open(LibavAudioDecoder::Codec::Mp3, {});
}

int CMp3Decoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                        AudioPcmInfo* info) {
    if (!packet || size <= 0) {
        LogWithLevel(1, "[Warning] CMp3Decoder -- null packet: %p, %d\n",
                     static_cast<const void*>(packet), size);
        *bytes = 0;
        if (info) info->bytes = 0;
        return -1;
    }
    const int result = DecodePacket(packet, size, pcm, bytes, info);
    // A packet that failed is not kept, so Conceal never repeats a damaged one.
    if (result == 0) m_lastPacket.assign(packet, packet + size);
    return result;
}

int CMp3Decoder::Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) {
    // Until a packet has decoded the size is 0, which the decoder refuses with -1.
    return DecodePacket(m_lastPacket.data(), int(m_lastPacket.size()), pcm, bytes, info);
}

int CMp3Decoder::DecodePacket(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                              AudioPcmInfo* info) {
    AudioPcmInfo format;
    if (m_decoder.Decode(packet, size, pcm, *bytes, &format) == 0)
        return Produced(format, bytes, info);
    *bytes = 0;
    if (info) info->bytes = 0;
    return -1;
}

int CMp3Decoder::RecoverLostPacket(const uint8_t*, int, int, int16_t*, int* bytes,
                                   AudioPcmInfo* info) {
    *bytes = 0;
    if (info) info->bytes = 0;
    return -1;
}

}  // namespace AVE
