#include "engine/record/container.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"
#include "engine/record/silent_audio.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
#include <libavutil/mathematics.h>
}

namespace AVE {
namespace {

constexpr AVRational kRecordTimeBase{1, 10000000};
constexpr int kFileBuffer = 32704;
constexpr int kSinkBuffer = 524288;
constexpr int kFlushMs = 1000;
constexpr int kClockReferenceMs = 90;  // in MPEG-TS; 100 at most
constexpr uint32_t kLogEvery = 200;

// A fragment waits in memory. Larger ones end early: times that stand still would never end it.
constexpr int64_t kMaxFragment = 16 << 20;

// Packets in a cluster of Matroska are at most 32 s apart, and pictures may show 10 s later.
constexpr int64_t kMaxClusterStep = 20 * int64_t{kRecordTimeBase.den};

// A guessed video configuration is filled up with zeros, so that the right one fits in its place.
constexpr size_t kRoomForConfig = 1024;

// What MP4 needs at its end for each packet, at most.
constexpr int64_t kIndexBytes = 40;
constexpr int64_t kEndBytes = CRecordFile::kMaxCache + (256 << 10);

// The guess for AAC that has to be announced before it arrives: LC, 44100 Hz, stereo.
constexpr uint8_t kUsualAacConfig[] = {0x12, 0x10};

const char* FormatName(MuxType type) {
    switch (type) {
        case MuxType::Flv:
            return "flv";
        case MuxType::Mp3:
            return "mp3";
        case MuxType::Aac:
            return "adts";
        case MuxType::Matroska:
            return "matroska";
        case MuxType::MpegTs:
        case MuxType::Hls:
            return "mpegts";
        case MuxType::Mp4:
            break;
    }
    return "mp4";
}

bool IsMpegTs(MuxType type) {
    return type == MuxType::MpegTs || type == MuxType::Hls;
}

void SetExtradata(AVCodecParameters* par, std::span<const uint8_t> config) {
    av_freep(&par->extradata);
    par->extradata_size = 0;
    if (config.empty()) return;
    par->extradata =
        static_cast<uint8_t*>(av_mallocz(config.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!par->extradata) return;
    std::ranges::copy(config, par->extradata);
    par->extradata_size = int(config.size());
}

AVCodecID AudioCodecId(const MediaFormat& format) {
    return format.codec == kCodecMp3 ? AV_CODEC_ID_MP3 : AV_CODEC_ID_AAC;
}

void FillAudio(AVCodecParameters* par, const AudioTrack& audio) {
    const MediaFormat& format = audio.format;
    par->codec_type = AVMEDIA_TYPE_AUDIO;
    par->codec_id = AudioCodecId(format);
    if (par->codec_id == AV_CODEC_ID_AAC)
        par->profile = audio.lowComplexity ? FF_PROFILE_AAC_LOW : FF_PROFILE_AAC_HE;
    par->bit_rate = audio.bitrate;
    par->format = AV_SAMPLE_FMT_S16;
    av_channel_layout_uninit(&par->ch_layout);
    av_channel_layout_default(&par->ch_layout, format.channels);
    par->sample_rate = format.sampleRate;
    par->frame_size = format.samplesPerFrame;
    par->bits_per_coded_sample = 16;
}

}  // namespace

CContainer::CContainer(int instance, MuxType type, int64_t origin, CRecordFile& file)
    : m_instance(instance), m_type(type), m_origin(origin), m_file(file) {}

CContainer::~CContainer() {
    Close();
    av_packet_free(&m_packet);
    if (!m_context) return;
    AVIOContext* io = m_context->pb;
    avformat_free_context(m_context);
    if (!io) return;
    av_freep(&io->buffer);  // libavformat may have replaced the one it was given
    avio_context_free(&io);
}

CContainer::OpenResult CContainer::Open(const VideoTrack* video, const AudioTrack* audio,
                                        int fragmentSeconds) {
    m_fragmentSeconds = m_type == MuxType::Mp4 ? fragmentSeconds : 0;
    m_packet = av_packet_alloc();
    const int result =
        avformat_alloc_output_context2(&m_context, nullptr, FormatName(m_type), nullptr);
    if (result < 0 || !m_packet) {
        LogError("[ERROR] Muxer -- %d alloc format context failed:%d.\n", m_instance, result);
        return OpenResult::ContainerFailed;
    }
    const int bufferSize = m_file.Path().empty() ? kSinkBuffer : kFileBuffer;
    auto* buffer = static_cast<uint8_t*>(av_malloc(size_t(bufferSize)));
    if (!buffer) {
        LogError("[ERROR] Muxer -- %d avio_open1 failed.\n", m_instance);
        return OpenResult::ContainerFailed;
    }
    m_context->pb = avio_alloc_context(buffer, bufferSize, 1, this, nullptr, WriteBytes, SeekBytes);
    if (!m_context->pb) {
        av_free(buffer);
        LogError("[ERROR] Muxer -- %d avio_open2 failed2.\n", m_instance);
        return OpenResult::ContainerFailed;
    }
    m_context->flags |= AVFMT_FLAG_CUSTOM_IO;
    if (audio && !AddAudio(*audio)) {
        LogError("[ERROR] Muxer -- %d construct audio stream failed.\n", m_instance);
        return OpenResult::ContainerFailed;
    }
    if (video && !AddVideo(*video)) {
        LogError("[ERROR] Muxer -- %d construct video stream failed.\n", m_instance);
        return OpenResult::ContainerFailed;
    }

    if (m_type == MuxType::Matroska || m_fragmentSeconds > 0)
        m_head.emplace(m_type, [this](const auto& patches) { return Overwrite(patches); });

    AVDictionary* options = nullptr;
    av_dict_set(&options, "use_editlist", "0", 0);
    if (m_fragmentSeconds > 0) {
        av_dict_set_int(&options, "frag_duration", int64_t{m_fragmentSeconds} * 1000000, 0);
        av_dict_set_int(&options, "frag_size", kMaxFragment, 0);
        // Every fragment tells its own time, also that of a track which comes late or pauses.
        av_dict_set(&options, "movflags", "delay_moov+default_base_moof+frag_discont", 0);
        m_context->avoid_negative_ts = AVFMT_AVOID_NEG_TS_MAKE_NON_NEGATIVE;
    }
    // A cluster reaches the disk when it ends.
    if (m_type == MuxType::Matroska) av_dict_set_int(&options, "cluster_time_limit", kFlushMs, 0);
    // What libavformat derives from the frames' length, where it complains on stderr that AAC of
    // any length has none.
    if (IsMpegTs(m_type) && !video) av_dict_set_int(&options, "pcr_period", kClockReferenceMs, 0);
    av_dict_set(&m_context->metadata, "creation_time", "now", 0);
    m_file.Reserve(kEndBytes);
    const int written = avformat_write_header(m_context, &options);
    av_dict_free(&options);
    if (written < 0) {
        LogError("[ERROR] Muxer -- %d write header failed:%d.\n", m_instance, written);
        return OpenResult::HeaderFailed;
    }
    m_flushedAt = GetTickMs();
    m_open = true;
    return OpenResult::Ok;
}

bool CContainer::AddVideo(const VideoTrack& video) {
    AVStream* stream = m_video.stream = avformat_new_stream(m_context, nullptr);
    if (!stream) return false;
    m_videoCodec = video.codec;
    AVCodecParameters* par = stream->codecpar;
    par->codec_type = AVMEDIA_TYPE_VIDEO;
    par->codec_id = video.codec == kCodecVp8          ? AV_CODEC_ID_VP8
                    : video.codec == kCodecH265Length ? AV_CODEC_ID_HEVC
                                                      : AV_CODEC_ID_H264;
    par->format = AV_PIX_FMT_YUV420P;
    par->width = video.width;
    par->height = video.height;
    stream->time_base = {1, 90000};

    // MPEG-TS carries parameter sets only in the stream. MP4 takes what is announced here once
    // and for all, so without fragments, which need it early, it waits for the real ones.
    const bool announce = video.arrived || m_type != MuxType::Mp4 || m_fragmentSeconds > 0;
    if (!announce || IsMpegTs(m_type)) return true;
    m_video.config = video.config;
    std::vector<uint8_t> config = video.config;
    m_guessedVideo = !video.arrived && m_type != MuxType::Flv;
    if (m_guessedVideo && !config.empty()) config.resize(std::max(config.size(), kRoomForConfig));
    SetExtradata(par, config);
    return true;
}

bool CContainer::AddAudio(const AudioTrack& audio) {
    AVStream* stream = m_audio.stream = avformat_new_stream(m_context, nullptr);
    if (!stream) return false;
    FillAudio(stream->codecpar, audio);
    stream->time_base = {1, audio.format.sampleRate};
    m_audio.config.assign(audio.format.Config().begin(), audio.format.Config().end());
    m_audio.announced = audio.arrived;
    m_guessedAudio = m_fragmentSeconds > 0 && !audio.arrived && audio.format.codec == kCodecAac;
    if (m_guessedAudio && m_audio.config.empty())
        m_audio.config.assign(std::begin(kUsualAacConfig), std::end(kUsualAacConfig));
    if ((audio.arrived || m_guessedAudio) && !IsMpegTs(m_type)) {
        SetExtradata(stream->codecpar, m_audio.config);
    } else if (!audio.arrived && m_type == MuxType::Flv) {
        // FLV would write an empty AAC header. MP3 has none, and the codec stands in every tag.
        stream->codecpar->codec_id = AV_CODEC_ID_MP3;
        stream->codecpar->sample_rate = 44100;
    }
    return true;
}

void CContainer::UpdateVideo(const VideoTrack& video) {
    if (!m_video.stream) return;
    AVCodecParameters* par = m_video.stream->codecpar;
    par->width = video.width;
    par->height = video.height;
    if (std::exchange(m_guessedVideo, false) && m_head)
        m_head->SetVideo(video.config, video.width, video.height);
    if (m_video.config == video.config) return;
    Log("[Info] Muxer -- %d video config update, W:%d  H:%d.\n", m_instance, video.width,
        video.height);
    if (m_type == MuxType::Flv) m_video.newConfig = video.config;
    if (m_type == MuxType::Mp4 && m_video.config.empty()) SetExtradata(par, video.config);
    m_video.config = video.config;
}

bool CContainer::UpdateAudio(const AudioTrack& audio) {
    if (!m_audio.stream) return true;
    const std::span<const uint8_t> config = audio.format.Config();
    AVCodecParameters* par = m_audio.stream->codecpar;
    const bool sameCodec = par->codec_id == AudioCodecId(audio.format);
    const bool sameConfig = std::ranges::equal(config, m_audio.config);
    const bool begun = m_audio.packets > 0 || m_audio.announced;
    if (begun && sameCodec && sameConfig) return true;
    if (begun && !m_guessedAudio) {
        // These tell the configuration again in the stream.
        const bool canChange = m_type != MuxType::Mp4 && m_type != MuxType::Matroska;
        if (!sameCodec || !canChange) return false;
    } else if (!sameCodec && m_type != MuxType::Flv && !IsMpegTs(m_type)) {
        return false;
    }
    Log("[Info] Muxer -- %d audio config update.\n", m_instance);
    FillAudio(par, audio);
    if (m_guessedAudio && !sameConfig)
        m_head->SetAacConfig(m_audio.config, config, par->ch_layout.nb_channels, par->sample_rate);
    m_guessedAudio = false;
    m_audio.config.assign(config.begin(), config.end());
    if (!IsMpegTs(m_type)) m_audio.newConfig = m_audio.config;
    return true;
}

int64_t CContainer::ToTicks(const Track& track, int64_t time) const {
    return av_rescale_q_rnd(std::max<int64_t>(time - m_origin, 0), kRecordTimeBase,
                            track.stream->time_base, AV_ROUND_NEAR_INF);
}

// MP4 has 31 bits for the time from one frame to the next: 6.6 hours of pictures. Behind a longer
// pause libavformat would put all frames where the pause began.
bool CContainer::CanResume(bool isVideo, int64_t time) const {
    const Track& track = isVideo ? m_video : m_audio;
    if (m_type != MuxType::Mp4 || !track.stream) return true;
    return ToTicks(track, time) - std::max<int64_t>(track.lastDts, 0) < INT32_MAX;
}

int64_t CContainer::NextDts(Track& track, int64_t time) {
    if (m_firstTime == kNoTime) m_firstTime = time;
    // FLV and MP4 refuse what is older than the first packet.
    int64_t dts = ToTicks(track, IsMpegTs(m_type) ? time : std::max(time, m_firstTime));
    if (track.lastDts != kNoTime) {
        // Of pictures with the same time, players show only one.
        const bool mayRepeat = &track == &m_audio && m_context->oformat->flags & AVFMT_TS_NONSTRICT;
        dts = std::max(dts, track.lastDts + (mayRepeat ? 0 : 1));
    }
    return track.lastDts = dts;
}

bool CContainer::WriteVideo(Ref<CRefDataBuffer> frame, int64_t time, int64_t presentation) {
    const bool first = m_video.packets == 0 && !m_pending.frame;
    const int64_t last = m_video.lastDts;
    const int64_t dts = NextDts(m_video, time);
    const int64_t pts = std::max(dts, ToTicks(m_video, presentation));
    const bool key = frame->flags & kFrameKey;
    if (first) {
        // MP4 without fragments can't tell that a track begins late, and of a file with pictures
        // alone programs that join it with its sound don't ask: the first one shows from the begin
        // on.
        const bool tellsBegin = m_type == MuxType::Mp4 ? m_fragmentSeconds > 0
                                                       : m_audio.stream || m_type == MuxType::Hls;
        // That is where the sound in front of it began. A lone picture of before that would make
        // libavformat abort the process.
        const int64_t begin =
            m_audio.packets == 0
                ? 0
                : av_rescale_q_rnd(ToTicks(m_audio, m_firstTime), m_audio.stream->time_base,
                                   m_video.stream->time_base, AV_ROUND_DOWN);
        const int64_t early = tellsBegin ? 0 : dts - begin;
        return WritePacket(m_video, frame->Payload(), dts - early, pts - early, 0, key);
    }
    std::vector<uint8_t> newConfig = std::exchange(m_video.newConfig, {});
    if (ToTicks(m_video, time) == last && m_sameTimes++ % kLogEvery == 0)
        Log("[WARNING] Muxer -- %d duration zero\n", m_instance);
    const bool written = !m_pending.frame || WritePending(std::max<int64_t>(dts - last, 1));
    m_pending = {std::move(frame), dts, pts, std::move(newConfig)};
    return written;
}

bool CContainer::WritePending(int64_t duration) {
    PendingVideo pending = std::exchange(m_pending, {});
    if (!pending.newConfig.empty()) m_video.newConfig = std::move(pending.newConfig);
    m_lastDuration = duration;
    return WritePacket(m_video, pending.frame->Payload(), pending.dts, pending.pts, duration,
                       pending.frame->flags & kFrameKey);
}

bool CContainer::WriteAudio(std::span<const uint8_t> payload, int64_t time) {
    const int64_t dts = NextDts(m_audio, time);
    const AVCodecParameters* par = m_audio.stream->codecpar;
    const int64_t duration =
        av_rescale_q(par->frame_size, {1, par->sample_rate}, m_audio.stream->time_base);
    if (m_fragmentSeconds == 0) return WritePacket(m_audio, payload, dts, dts, duration, true);

    // A fragment tells when its last frame ends, and the next one must not begin before that.
    const bool written = WritePendingAudio(dts - m_pendingAudio.dts);
    m_pendingAudio.payload.assign(payload.begin(), payload.end());
    m_pendingAudio.dts = dts;
    return written;
}

bool CContainer::WritePendingAudio(int64_t duration) {
    const std::vector<uint8_t> payload = std::exchange(m_pendingAudio.payload, {});
    const int64_t dts = m_pendingAudio.dts;
    return payload.empty() || WritePacket(m_audio, payload, dts, dts, duration, true);
}

bool CContainer::WritePacket(Track& track, std::span<const uint8_t> data, int64_t dts, int64_t pts,
                             int64_t duration, bool key) {
    const int64_t time = av_rescale_q(dts, track.stream->time_base, kRecordTimeBase) + m_origin;
    if (m_fragmentSeconds > 0 && !m_fragmentsBegun) BeginFragments(time);
    if (m_type == MuxType::Matroska) EndClusterBefore(time);

    m_packet->stream_index = track.stream->index;
    m_packet->data = const_cast<uint8_t*>(data.data());
    m_packet->size = int(data.size());
    m_packet->dts = dts;
    m_packet->pts = pts;
    m_packet->duration = duration;
    m_packet->flags = key ? AV_PKT_FLAG_KEY : 0;
    if (!track.newConfig.empty()) {
        uint8_t* side =
            av_packet_new_side_data(m_packet, AV_PKT_DATA_NEW_EXTRADATA, track.newConfig.size());
        if (side) std::ranges::copy(track.newConfig, side);
    }
    const bool written = av_write_frame(m_context, m_packet) >= 0;
    av_packet_free_side_data(m_packet);
    if (written) {
        track.newConfig.clear();
        ++track.packets;
        m_waitingBytes += int64_t(data.size());
    }
    FlushSometimes();
    return written;
}

// Fragments are only written once every track has begun, and until then everything would wait in
// memory. After the time of one fragment a track that is still missing has to do without.
void CContainer::BeginFragments(int64_t time) {
    if (time - m_firstTime < int64_t{m_fragmentSeconds} * kRecordTimeBase.den &&
        m_waitingBytes < kMaxFragment)
        return;
    m_fragmentsBegun = true;
    if (m_audio.stream && m_audio.packets == 0 && m_pendingAudio.payload.empty()) {
        // Players take a track that begins late for longer than it is; silence begins it in time.
        const auto silence = SilentAac(m_audio.config, m_audio.stream->codecpar->sample_rate);
        const int64_t dts = NextDts(m_audio, m_firstTime);
        if (!silence.empty())
            WritePacket(m_audio, silence, dts, dts, m_audio.stream->codecpar->frame_size, true);
    }
    const auto isMissing = [](const Track& track) { return track.stream && track.packets == 0; };
    if (!isMissing(m_audio) && !isMissing(m_video)) return;
    av_write_frame(m_context, nullptr);  // writes the file's head,
    av_write_frame(m_context, nullptr);  // and this the first fragment
}

// Libavformat ends one late where times are far apart, and tells so on the application's stderr.
void CContainer::EndClusterBefore(int64_t time) {
    if (std::abs(time - std::exchange(m_lastTime, time)) < kMaxClusterStep) return;
    if (m_audio.packets > 0) {
        // The newest sound still waits inside, and an empty packet pushes it out.
        m_packet->stream_index = m_audio.stream->index;
        m_packet->data = nullptr;
        m_packet->size = 0;
        m_packet->dts = m_packet->pts = m_audio.lastDts;
        av_write_frame(m_context, m_packet);
    }
    av_write_frame(m_context, nullptr);
}

void CContainer::FlushSometimes() {
    const uint32_t now = GetTickMs();
    if (ElapsedMs(m_flushedAt, now) < kFlushMs) return;
    m_flushedAt = now;
    if (m_type == MuxType::Mp4 && m_fragmentSeconds == 0)
        m_file.Reserve(kEndBytes + kIndexBytes * int64_t(m_video.packets + m_audio.packets));
    if (m_file.Path().empty()) return;  // the application's sink takes large blocks
    avio_flush(m_context->pb);
    if (m_head) m_head->Correct();
    m_file.Flush();
}

void CContainer::Close() {
    if (!m_open) return;
    m_open = false;
    if (m_pending.frame) WritePending(m_lastDuration);
    WritePendingAudio(m_audio.stream ? m_audio.stream->codecpar->frame_size : 0);
    av_write_trailer(m_context);
    if (m_head) m_head->Finish(m_video.stream && m_video.packets == 0);
}

bool CContainer::Overwrite(const std::vector<HeadPatch>& patches) {
    if (patches.empty()) return false;
    AVIOContext* io = m_context->pb;
    avio_flush(io);
    const int64_t end = avio_tell(io);
    for (const HeadPatch& patch : patches) {
        if (avio_seek(io, patch.offset, SEEK_SET) < 0) return false;
        avio_write(io, patch.bytes.data(), int(patch.bytes.size()));
    }
    return avio_seek(io, end, SEEK_SET) >= 0;
}

int CContainer::WriteBytes(void* container, uint8_t* data, int size) {
    auto& self = *static_cast<CContainer*>(container);
    if (self.m_packetCounter) self.m_packetCounter->Renumber({data, size_t(size)});
    if (self.m_head) self.m_head->OnWritten(size_t(self.m_file.Position()), {data, size_t(size)});
    return self.m_file.Write(data, size_t(size)) ? size : AVERROR(EIO);
}

int64_t CContainer::SeekBytes(void* container, int64_t offset, int whence) {
    auto& self = *static_cast<CContainer*>(container);
    if (whence & AVSEEK_SIZE) return self.m_file.Size();
    return self.m_file.Seek(offset, whence & ~AVSEEK_FORCE);
}

}  // namespace AVE
