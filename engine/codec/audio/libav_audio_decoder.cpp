#include "engine/codec/audio/libav_audio_decoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <cstring>

namespace AVE {
namespace {

// More than the room for a packet's PCM holds of the shortest frames, which is 30.
constexpr int kMaxFramesInPacket = 40;

}  // namespace

void LibavAudioDecoder::FreeContext(AVCodecContext** context) {
    avcodec_free_context(context);
}
void LibavAudioDecoder::FreeFrame(AVFrame** frame) {
    av_frame_free(frame);
}
void LibavAudioDecoder::FreeConverter(SwrContext** converter) {
    swr_free(converter);
}

LibavAudioDecoder::LibavAudioDecoder() : m_frame(av_frame_alloc()) {}
LibavAudioDecoder::~LibavAudioDecoder() = default;

bool LibavAudioDecoder::Open(Codec codec, std::span<const uint8_t> config) {
    m_context.reset();
    const AVCodec* decoder =
        avcodec_find_decoder(codec == Codec::Aac ? AV_CODEC_ID_AAC : AV_CODEC_ID_MP3);
    if (!decoder || !m_frame) return false;
    decltype(m_context) context(avcodec_alloc_context3(decoder));
    if (!context) return false;

    context->thread_count = 1;
    context->opaque = this;
    context->get_buffer2 = &LibavAudioDecoder::AllocFrame;
    // Errors are returned to the caller, who logs them; libavcodec would write to stderr as well.
    context->log_level_offset = AV_LOG_TRACE;
    if (!config.empty()) {
        context->extradata =
            static_cast<uint8_t*>(av_mallocz(config.size() + AV_INPUT_BUFFER_PADDING_SIZE));
        if (!context->extradata) return false;
        memcpy(context->extradata, config.data(), config.size());
        context->extradata_size = int(config.size());
    }
    if (avcodec_open2(context.get(), decoder, nullptr) < 0) return false;
    m_context = std::move(context);
    return true;
}

// A packet may hold an empty frame in each of its bytes, and libavcodec goes through all of them in
// one call. Without memory for the next it gives the packet up.
int LibavAudioDecoder::AllocFrame(AVCodecContext* context, AVFrame* frame, int flags) {
    if (static_cast<LibavAudioDecoder*>(context->opaque)->m_framesLeft-- <= 0)
        return AVERROR_INVALIDDATA;
    return avcodec_default_get_buffer2(context, frame, flags);
}

void LibavAudioDecoder::Flush() {
    if (m_context) avcodec_flush_buffers(m_context.get());
}

int LibavAudioDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int capacity,
                              AudioPcmInfo* out) {
    *out = {};
    // An empty packet would end the stream for libavcodec.
    if (!m_context || !packet || size <= 0) return -1;
    m_framesLeft = kMaxFramesInPacket;
    AVPacket* input = av_packet_alloc();
    int result = input ? av_new_packet(input, size) : AVERROR(ENOMEM);
    if (result == 0) {
        memcpy(input->data, packet, size);
        result = avcodec_send_packet(m_context.get(), input);
    }
    av_packet_free(&input);

    // Take out every frame, also after a failure: one left inside would block the next packet.
    while (avcodec_receive_frame(m_context.get(), m_frame.get()) == 0) {
        if (result == 0) result = Append(pcm, capacity, out);
        if (result != 0) m_framesLeft = 0;
        av_frame_unref(m_frame.get());
    }
    return result == 0 && out->bytes == 0 ? -1 : result;
}

int LibavAudioDecoder::Append(int16_t* pcm, int capacity, AudioPcmInfo* out) {
    const int channels = std::min(m_frame->ch_layout.nb_channels, 2);
    const int bytes = m_frame->nb_samples * channels * int(sizeof(int16_t));
    if (bytes > capacity - out->bytes || !PrepareConverter(channels)) return -1;

    uint8_t* target = reinterpret_cast<uint8_t*>(pcm) + out->bytes;
    const int samples =
        swr_convert(m_converter.get(), &target, m_frame->nb_samples,
                    const_cast<const uint8_t**>(m_frame->extended_data), m_frame->nb_samples);
    if (samples != m_frame->nb_samples) return -1;
    out->bytes += bytes;
    out->sampleRate = m_frame->sample_rate;
    out->channels = channels;
    return 0;
}

bool LibavAudioDecoder::PrepareConverter(int channels) {
    if (m_converter && m_inChannels == m_frame->ch_layout.nb_channels &&
        m_inFormat == m_frame->format && m_rate == m_frame->sample_rate)
        return true;

    AVChannelLayout layout;
    av_channel_layout_default(&layout, channels);
    SwrContext* converter = nullptr;
    swr_alloc_set_opts2(&converter, &layout, AV_SAMPLE_FMT_S16, m_frame->sample_rate,
                        &m_frame->ch_layout, AVSampleFormat(m_frame->format), m_frame->sample_rate,
                        AV_LOG_TRACE, nullptr);  // silent, as above
    m_converter.reset(converter);
    if (!m_converter || swr_init(converter) < 0) {
        m_converter.reset();
        return false;
    }
    m_inChannels = m_frame->ch_layout.nb_channels;
    m_inFormat = m_frame->format;
    m_rate = m_frame->sample_rate;
    return true;
}

}  // namespace AVE
