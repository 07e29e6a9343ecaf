/*
 * Decodes Opus packets with libopus, conceals lost ones and recovers them from the FEC data of the
 * packet that follows. All three paths share one decoder state, so calls must come in stream
 * order, with RecoverLostPacket before Decode of the same `next`. *bytes comes in as the room in
 * pcm; Finish reports the result and Fail sets it to 0.
 */
#include "engine/codec/audio/opus_decoder.h"

#include <opus/opus.h>

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {

// Each SILK frame header begins with one voice flag a SILK frame and then the redundancy flag, for
// the first channel and then for the second.
bool OpusPacketHasFec(const uint8_t* packet, int size) {
    // The top bit of the first byte marks a CELT-only packet, and only SILK frames can carry FEC.
    if (!packet || size <= 0 || packet[0] & 0x80) return false;
    // At 48000 there are 48 samples in a millisecond: 960 samples make 20 ms.
    const int ms = std::max(opus_packet_get_samples_per_frame(packet, 48000) / 48, 10);
    int silkFrames;
    switch (ms) {
        case 10:
        case 20:
            silkFrames = 1;
            break;
        case 40:
            silkFrames = 2;
            break;
        case 60:
            silkFrames = 3;
            break;
        default:
            return false;
    }
    const unsigned char* frames[48];
    opus_int16 sizes[48];
    // FEC sits in the first frame of the packet, so only that one is looked at. One of 0 or 1 byte
    // holds no speech data.
    if (opus_packet_parse(packet, size, nullptr, frames, sizes, nullptr) <= 0 || sizes[0] <= 1)
        return false;
    const int channels = opus_packet_get_nb_channels(packet);
    // The shift binds tighter than the &. For 20 ms, silkFrames is 1: the first channel tests 0x80
    // >> 1 = 0x40, the second 0x80 >> 3 = 0x10. For 60 ms stereo the second one tests 0x80 >> 7,
    // the last bit of the byte.
    for (int n = 0; n < channels; ++n)
        if (frames[0][0] & 0x80 >> ((n + 1) * (silkFrames + 1) - 1)) return true;
    return false;
}

void COpusDecoder::Deleter::operator()(OpusDecoder* decoder) const {
    opus_decoder_destroy(decoder);
}

COpusDecoder::COpusDecoder(int sampleRate, int channels)
    : m_sampleRate(sampleRate), m_channels(channels) {
    int code = OPUS_OK;
    m_decoder.reset(opus_decoder_create(sampleRate, channels, &code));
    if (!m_decoder)
        LogError("[Error] OpusDecoder -- create opus decoder failed, sr: %d, chs: %d, code: %d\n",
                 sampleRate, channels, code);
}

int COpusDecoder::Fail(int* bytes) const {
    *bytes = 0;
    return -1;
}

// `samples` counts per channel, so 960 of them in stereo are 960 * 2 * 2 = 3840 bytes.
int COpusDecoder::Finish(int samples, int* bytes, AudioPcmInfo* info) {
    return Produced(
        {.bytes = samples * 2 * m_channels, .sampleRate = m_sampleRate, .channels = m_channels},
        bytes, info);
}

int COpusDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                         AudioPcmInfo* info) {
    // For the library an empty packet is a lost one.
    if (!m_decoder || !packet || size <= 0 || RoomInSamples(*bytes) <= 0) return Fail(bytes);
    // 5760 is 120 ms at 48000, the longest an Opus packet can last, so more room is never needed.
    const int samples =
        opus_decode(m_decoder.get(), packet, size, pcm, std::min(RoomInSamples(*bytes), 5760), 0);
    // Must be worked out before m_failed takes the new result, or a row of failures would log no
    // line at all.
    const bool isFirstFailure = samples <= 0 && !m_failed;
    m_failed = samples <= 0;
    if (!m_failed) return Finish(samples, bytes, info);
    if (isFirstFailure) LogError("[Error] OpusDecoder --  decode failed: %d\n", samples);
    return Fail(bytes);
}

int COpusDecoder::Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) {
    // Concealment makes 20 ms, 960 samples at 48000, whatever the lost packet's length was.
    const int wanted = m_sampleRate / 50;
    if (!m_decoder || RoomInSamples(*bytes) < wanted) return Fail(bytes);
    const int samples = opus_decode(m_decoder.get(), nullptr, 0, pcm, wanted, 0);
    return samples > 0 ? Finish(samples, bytes, info) : Fail(bytes);
}

int COpusDecoder::RecoverLostPacket(const uint8_t* next, int size, int, int16_t* pcm, int* bytes,
                                    AudioPcmInfo* info) {
    if (!m_decoder) return Fail(bytes);
    if (!OpusPacketHasFec(next, size)) {
        *bytes = 0;
        // 1 tells the caller that `next` holds nothing to recover from, as distinct from -1 for a
        // failure.
        return 1;
    }
    // libopus wants the exact length of the missing audio here, not the room. It is taken to be
    // one frame of `next`.
    const int wanted = opus_packet_get_samples_per_frame(next, m_sampleRate);
    if (RoomInSamples(*bytes) < wanted) return Fail(bytes);
    // The last argument asks for the FEC data, that is the packet before `next`; `next` itself
    // must still be decoded.
    const int samples = opus_decode(m_decoder.get(), next, size, pcm, wanted, 1);
    if (samples > 0) return Finish(samples, bytes, info);
    if (!m_failed) LogError("[Error] OpusDecoder --  RecoverLostPacket failed: %d\n", samples);
    m_failed = true;
    return Fail(bytes);
}

}  // namespace AVE
