#include "engine/codec/audio/silk_kit.h"

#include <opus/opus.h>

#include <algorithm>

#include "engine/codec/audio/opus_decoder.h"

namespace AVE {
namespace {
constexpr int kMaxSamples = 5760;
}

SilkKitDecoder::SilkKitDecoder(int sampleRate)
    : m_sampleRate(sampleRate), m_state(opus_decoder_create(sampleRate, 1, nullptr)) {}

SilkKitDecoder::~SilkKitDecoder() {
    opus_decoder_destroy(m_state);
}

int SilkKitDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int room) {
    if (!m_state || !packet || size <= 0 || room <= 0) return -1;
    return opus_decode(m_state, packet, size, pcm, std::min(room, kMaxSamples), 0);
}

int SilkKitDecoder::DecodeLost(int16_t* pcm, int room) {
    const int samples = m_sampleRate / 50;
    if (!m_state || room < samples) return -1;
    return opus_decode(m_state, nullptr, 0, pcm, samples, 0);
}

int SilkKitDecoder::DecodeRedundant(const uint8_t* next, int size, int lostOffset, int16_t* pcm,
                                    int room) {
    if (!m_state || lostOffset != 1 || !OpusPacketHasFec(next, size)) return -1;
    const int samples = opus_packet_get_samples_per_frame(next, m_sampleRate);
    return room < samples ? -1 : opus_decode(m_state, next, size, pcm, samples, 1);
}

SilkKitEncoder::SilkKitEncoder(int sampleRate)
    : m_state(opus_encoder_create(sampleRate, 1, OPUS_APPLICATION_VOIP, nullptr)) {
    if (m_state) opus_encoder_ctl(m_state, OPUS_SET_COMPLEXITY(2));
}

SilkKitEncoder::~SilkKitEncoder() {
    opus_encoder_destroy(m_state);
}

int SilkKitEncoder::Encode(const int16_t* pcm, int samples, int bitrate, uint8_t* out, int room) {
    opus_encoder_ctl(m_state, OPUS_SET_BITRATE(bitrate));
    return opus_encode(m_state, pcm, samples, out, room);
}

}  // namespace AVE
