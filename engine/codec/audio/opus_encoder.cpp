/*
 * Encodes PCM to Opus in frames of 20 ms with libopus. Open fixes rate, channels and frame size
 * and creates the encoder; bitrate and expected loss can change later without a new one.
 * EncodeFrame hands out a view of m_encoded, which the next frame overwrites.
 */
#include "engine/codec/audio/opus_encoder.h"

#include <opus/opus.h>

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

int ClampBitrate(int bitrate) {
    const int clamped = std::clamp(bitrate, 6000, 192000);
    if (clamped != bitrate)
        LogWithLevel(1, "[Warning] enc -- COpusEncoder support bitrate[6k---192k]\n");
    return clamped;
}

}  // namespace

void COpusEncoder::Deleter::operator()(OpusEncoder* encoder) const {
    opus_encoder_destroy(encoder);
}

void COpusEncoder::SetBitrate(int bitrate) {
    m_bitrate = ClampBitrate(bitrate);
    // Without an encoder the value is only stored.
    if (m_encoder) opus_encoder_ctl(m_encoder.get(), OPUS_SET_BITRATE(m_bitrate));
}

void COpusEncoder::SetPacketLossPercent(int percent) {
    if (m_encoder) opus_encoder_ctl(m_encoder.get(), OPUS_SET_PACKET_LOSS_PERC(percent));
}

bool COpusEncoder::Open(int sampleRate, int channels, int bitrate) {
    m_bitrate = ClampBitrate(bitrate);
    // A rate other than 8000 or 16000 becomes 48000, also 44100, which Opus does not take. The
    // caller must therefore feed PCM at m_sampleRate, not at the rate it asked for.
    m_sampleRate = sampleRate == 16000 || sampleRate == 8000 ? sampleRate : 48000;
    m_channels = channels;
    // 20 ms for each channel: 960 samples at 48000, 320 at 16000, 160 at 8000.
    m_frameSamples = m_sampleRate / 50;
    int code = OPUS_OK;
    m_encoder.reset(opus_encoder_create(m_sampleRate, m_channels, OPUS_APPLICATION_AUDIO, &code));
    if (!m_encoder) {
        LogError("[Error] COpusEncoder -- create encoder error: 0x%x, fs: %d, ch: %d.\n",
                 unsigned(code), m_sampleRate, m_channels);
        return false;
    }
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_BITRATE(m_bitrate));
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_BANDWIDTH(OPUS_AUTO));
    // Packets carry no copy of the one before.
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_INBAND_FEC(0));
    // Phase inversion in stereo could make the channels cancel each other out when a player mixes
    // them down to mono.
    opus_encoder_ctl(m_encoder.get(), OPUS_SET_PHASE_INVERSION_DISABLED(1));
    Log("[Info] COpusEncoder -- create encoder, fs: %d, chs: %d, bps:%d\n", m_sampleRate,
        m_channels, m_bitrate);
    return true;
}

bool COpusEncoder::EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) {
    const int bytes = opus_encode(m_encoder.get(), pcm, m_frameSamples, m_encoded.data(),
                                  opus_int32(m_encoded.size()));
    // libopus gives a negative code on failure. m_isPause changes only the wording of the log
    // line.
    if (bytes <= 0) {
        LogError(m_isPause ? "[Error] COpusEncoder -- vad error: 0x%x.\n"
                           : "[Error] COpusEncoder -- encode error: 0x%x.\n",
                 unsigned(bytes));
        return false;
    }
    *encoded = {m_encoded.data(), size_t(bytes)};
    return true;
}

}  // namespace AVE
