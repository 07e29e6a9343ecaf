/*
 * Produces and reads the SILK packets of the codec classes with libopus, mono only. The encoder
 * puts a mark of kStandInMarkSize bytes ahead of the Opus data; the decoder passes each packet
 * through m_packets.Open and decodes the span that this returns.
 */
#include "engine/codec/audio/silk_kit.h"

#include <opus/opus.h>

#include <algorithm>

#include "engine/codec/audio/opus_decoder.h"

namespace AVE {
namespace {
constexpr int kMaxSamples = 5760;
}

// A rate libopus refuses leaves m_state null, and the decoding methods then return -1.
SilkKitDecoder::SilkKitDecoder(int sampleRate)
    : m_sampleRate(sampleRate), m_state(opus_decoder_create(sampleRate, 1, nullptr)) {}

SilkKitDecoder::~SilkKitDecoder() {
    opus_decoder_destroy(m_state);
}

int SilkKitDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int room) {
    const auto own = m_packets.Open(packet, size);
    // An empty span must stop here: libopus would take it for a lost packet and invent sound.
    if (!m_state || own.empty() || room <= 0) return -1;
    return opus_decode(m_state, own.data(), int(own.size()), pcm, std::min(room, kMaxSamples), 0);
}

int SilkKitDecoder::DecodeLost(int16_t* pcm, int room) {
    const int samples = m_sampleRate / 50;
    // Nothing is concealed until AnyOpened is true. The length is 20 ms, 320 samples at 16000.
    if (!m_state || !m_packets.AnyOpened() || room < samples) return -1;
    return opus_decode(m_state, nullptr, 0, pcm, samples, 0);
}

int SilkKitDecoder::DecodeRedundant(const uint8_t* next, int size, int lostOffset, int16_t* pcm,
                                    int room) {
    const auto own = m_packets.Open(next, size);
    const int ownSize = int(own.size());
    // Opus FEC reaches back one packet only, so other offsets are refused. An empty span fails the
    // FEC test too.
    if (!m_state || lostOffset != 1 || !OpusPacketHasFec(own.data(), ownSize)) return -1;
    const int samples = opus_packet_get_samples_per_frame(own.data(), m_sampleRate);
    return room < samples ? -1 : opus_decode(m_state, own.data(), ownSize, pcm, samples, 1);
}

SilkKitEncoder::SilkKitEncoder(int sampleRate)
    : m_state(opus_encoder_create(sampleRate, 1, OPUS_APPLICATION_VOIP, nullptr)) {
    // Complexity runs from 0 to 10; 2 saves processor time at some cost in quality.
    if (m_state) opus_encoder_ctl(m_state, OPUS_SET_COMPLEXITY(2));
}

SilkKitEncoder::~SilkKitEncoder() {
    opus_encoder_destroy(m_state);
}

int SilkKitEncoder::Encode(const int16_t* pcm, int samples, int bitrate, uint8_t* out, int room) {
    // At least one byte must be left for Opus behind the mark.
    if (room <= kStandInMarkSize) return -1;
    WriteStandInMark(out);
    // Set before each frame, so a change of bitrate takes effect at once.
    opus_encoder_ctl(m_state, OPUS_SET_BITRATE(bitrate));
    const int written =
        opus_encode(m_state, pcm, samples, out + kStandInMarkSize, room - kStandInMarkSize);
    // An error goes back unchanged; with the mark's size added, a small negative code could pass
    // for a length.
    return written > 0 ? written + kStandInMarkSize : written;
}

}  // namespace AVE
