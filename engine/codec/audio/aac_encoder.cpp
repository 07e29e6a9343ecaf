/*
 * Encodes interleaved 16-bit sound to raw AAC-LC with libavcodec. Open sets up context, frame and
 * packet and has to succeed before EncodeFrame, which reuses the same frame and packet for each
 * call. The bitrate goes through ClampBitrate both when opening and when it is changed later.
 */
#include "engine/codec/audio/aac_encoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {

int ClampAacBitrate(int bitrate) {
    const int clamped = std::clamp(bitrate, 10000, 192000);
    if (clamped != bitrate)
        LogWithLevel(1, "[Warning] enc -- CAACEncoder support bitrate[10k---192k]\n");
    return clamped;
}

// The libavcodec function wants the pointer's address in order to clear it; here that clears just
// the parameter.
void CAACEncoder::Deleter::operator()(AVCodecContext* context) const {
    avcodec_free_context(&context);
}
void CAACEncoder::Deleter::operator()(AVFrame* frame) const {
    av_frame_free(&frame);
}
void CAACEncoder::Deleter::operator()(AVPacket* packet) const {
    av_packet_free(&packet);
}

CAACEncoder::CAACEncoder(int id) : CAudioEncoder(id, kCodecAac, 44100, 1, 48000) {
    m_hangover = 2;
}
CAACEncoder::~CAACEncoder() = default;

// Uses m_channels and m_sampleRate, so Open sets both first. For kHeAac the bitrate has a lower
// bound that grows with the rate: stereo at 48000 Hz needs 96000 * 48000 / 44100 = 104489, so a
// request for 64000 is raised to that. The bound itself stops at 192000.
int CAACEncoder::ClampBitrate(int bitrate) const {
    const int clamped = ClampAacBitrate(bitrate);
    if (m_id != kHeAac) return clamped;
    // What is enough for HE-AAC would sound dull here: 80000 for one channel of 44100 Hz, 96000 for
    // two.
    const int64_t needed = m_channels == 1 ? 80000 : 48000 * m_channels;
    return std::max(clamped, int(std::min<int64_t>(needed * m_sampleRate / 44100, 192000)));
}

void CAACEncoder::SetBitrate(int bitrate) {
    bitrate = ClampBitrate(bitrate);
    Log("[Info] enc -- CAACEncoder set bitrate:%d---%d\n", m_bitrate, bitrate);
    m_bitrate = bitrate;
    if (m_context) m_context->bit_rate = bitrate;
}

bool CAACEncoder::Open(int sampleRate, int channels, int bitrate) {
    // The old encoder goes first and m_context is set last, so after any failure there is none and
    // Config is empty.
    m_context.reset();
    if (channels < 1 || channels > 6) {
        LogError("Unsupported WAV channels %d\n", channels);
        return false;
    }
    m_channels = channels;
    // A request for 8000 Hz opens the encoder at 44100, so the sound passed to EncodeFrame must
    // have the rate in m_sampleRate, not the one asked for.
    m_sampleRate = sampleRate == 8000 ? 44100 : sampleRate;
    m_bitrate = ClampBitrate(bitrate);

    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
    decltype(m_context) context(codec ? avcodec_alloc_context3(codec) : nullptr);
    m_packet.reset(av_packet_alloc());
    m_frame.reset(av_frame_alloc());
    if (!context || !m_packet || !m_frame) return false;
    context->profile = FF_PROFILE_AAC_LOW;
    // Floats with one plane per channel, which is why EncodeFrame has to take the interleaved
    // samples apart.
    context->sample_fmt = AV_SAMPLE_FMT_FLTP;
    context->sample_rate = m_sampleRate;
    context->bit_rate = m_bitrate;
    context->thread_count = 1;
    context->log_level_offset = AV_LOG_TRACE;  // failures are logged here
    av_channel_layout_default(&context->ch_layout, m_channels);
    if (avcodec_open2(context.get(), codec, nullptr) < 0) {
        LogError("Unable to initialize the encoder\n");
        return false;
    }
    // Known only once the codec is open. Each call of EncodeFrame reads this many samples for each
    // channel.
    m_frameSamples = context->frame_size;
    m_leadSamples = context->initial_padding;

    // Format, sample count and layout must be set before av_frame_get_buffer, which sizes the
    // planes by them.
    m_frame->format = context->sample_fmt;
    m_frame->nb_samples = m_frameSamples;
    av_channel_layout_copy(&m_frame->ch_layout, &context->ch_layout);
    if (av_frame_get_buffer(m_frame.get(), 0) < 0) return false;
    m_context = std::move(context);
    return true;
}

// libavcodec appends a note that no SBR follows. Receivers, and the record's check of a stream's
// configuration, know the plain two bytes.
std::span<const uint8_t> CAACEncoder::Config() const {
    if (!m_context) return {};
    // Points into the context, so it is valid only until the next Open.
    return {m_context->extradata, size_t(std::min(m_context->extradata_size, 2))};
}

// True does not mean that there is a packet: at first the encoder may just take the sound in, and
// then `encoded` is left as it was. The caller should pass it in empty to tell the two apart.
bool CAACEncoder::EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) {
    // The encoder may still hold the last frame's memory.
    int result = av_frame_make_writable(m_frame.get());
    if (result == 0) {
        // Scales to the range from -1 to just below 1: -32768 becomes -1.0 and 16384 becomes 0.5.
        for (int channel = 0; channel < m_channels; ++channel) {
            auto* plane = reinterpret_cast<float*>(m_frame->extended_data[channel]);
            for (int i = 0; i < m_frameSamples; ++i)
                plane[i] = float(pcm[i * m_channels + channel]) / 32768;
        }
        result = avcodec_send_frame(m_context.get(), m_frame.get());
    }
    if (result == 0) {
        // The packet is reused, so the bytes handed out are valid until the next call.
        result = avcodec_receive_packet(m_context.get(), m_packet.get());
        if (result == AVERROR(EAGAIN)) return true;
    }
    if (result < 0) {
        LogError("[Error] enc -- encorder error: 0x%x.\n", unsigned(result));
        return false;
    }
    *encoded = {m_packet->data, size_t(m_packet->size)};
    return true;
}

}  // namespace AVE
