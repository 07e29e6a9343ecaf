/*
 * Reads a media file with libavformat into one list of frames, sound and pictures mixed in order
 * of time. ReadClip first goes through the streams, where Describe notes the codecs and their
 * parameters and a filter is set up for H.264 or H.265. Then it reads packet by packet, brings the
 * pictures into start-code form and sorts the result.
 */
#include "service/media/clip.h"

#include <algorithm>
#include <string_view>

extern "C" {
#include <libavcodec/bsf.h>
#include <libavformat/avformat.h>
}

namespace standin {
namespace {

// The same units, each behind a 4-byte start code.
std::string WithLongStartCodes(std::string_view in) {
    using namespace std::literals;
    // The short code is also the end of the long one, so one search finds both. The sv suffix
    // keeps the zeros, at which a plain literal would end.
    constexpr std::string_view kCode = "\0\0\1"sv;
    std::string out;
    size_t at = in.find(kCode);
    while (at != in.npos) {
        const size_t begin = at + kCode.size();
        at = in.find(kCode, begin);
        size_t end = at == in.npos ? in.size() : at;
        // A zero right before the next code is the first byte of a long code, not of the unit. In
        // 00 00 00 01 65 00 00 00 01 41 the first unit is thus 65 alone.
        if (at != in.npos && end > begin && in[end - 1] == 0) --end;
        out += "\0\0\0\1"sv;
        out += in.substr(begin, end - begin);
    }
    return out;
}

void Describe(const AVCodecParameters& par, Clip& clip) {
    if (par.codec_type == AVMEDIA_TYPE_VIDEO) {
        // A codec that isn't named here counts as 0, for pictures as for sound.
        clip.videoCodec = par.codec_id == AV_CODEC_ID_VP8    ? 3
                          : par.codec_id == AV_CODEC_ID_HEVC ? 2
                                                             : 0;
        clip.width = par.width;
        clip.height = par.height;
    } else {
        clip.audioCodec = par.codec_id == AV_CODEC_ID_OPUS  ? 2
                          : par.codec_id == AV_CODEC_ID_MP3 ? 7
                                                            : 0;
        clip.sampleRate = par.sample_rate;
        clip.channels = par.ch_layout.nb_channels;
        // At most the first two bytes are kept. Without extradata the text stays empty, and
        // PackAudio then leaves the field out.
        if (clip.audioCodec == 0)
            clip.audioConfig.assign(reinterpret_cast<const char*>(par.extradata),
                                    std::min(par.extradata_size, 2));
    }
}

}  // namespace

int Clip::Count(bool isVideo) const {
    return static_cast<int>(std::ranges::count(frames, isVideo, &ClipFrame::isVideo));
}

Clip ReadClip(const std::string& path) {
    Clip clip;
    AVFormatContext* file = nullptr;
    // A failed open frees the context itself, so there is nothing to close.
    if (avformat_open_input(&file, path.c_str(), nullptr, nullptr) < 0) return clip;
    avformat_find_stream_info(file, nullptr);
    AVBSFContext* filter = nullptr;
    for (unsigned i = 0; i < file->nb_streams; ++i) {
        const AVCodecParameters& par = *file->streams[i]->codecpar;
        Describe(par, clip);
        // VP8 has no start codes. The filter stays null for it, which the loop below tests.
        if (par.codec_type != AVMEDIA_TYPE_VIDEO || par.codec_id == AV_CODEC_ID_VP8) continue;
        const char* name =
            par.codec_id == AV_CODEC_ID_HEVC ? "hevc_mp4toannexb" : "h264_mp4toannexb";
        av_bsf_alloc(av_bsf_get_by_name(name), &filter);
        // The parameters must be in place before the init, since the filter takes the parameter
        // sets from them.
        avcodec_parameters_copy(filter->par_in, &par);
        av_bsf_init(filter);
    }
    AVPacket* packet = av_packet_alloc();
    while (av_read_frame(file, packet) >= 0) {
        // Packets without a time are dropped here too, as AV_NOPTS_VALUE is negative. What remains
        // can't wrap in the unsigned milliseconds.
        if (packet->dts < 0) {  // what the encoder of the sound puts before its beginning
            av_packet_unref(packet);
            continue;
        }
        const AVStream& stream = *file->streams[packet->stream_index];
        const bool isVideo = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
        // The filter takes over the packet's data and gives one packet back for it, so the same
        // object serves for both.
        if (isVideo && filter &&
            (av_bsf_send_packet(filter, packet) < 0 || av_bsf_receive_packet(filter, packet) < 0))
            continue;
        const std::string_view data(reinterpret_cast<char*>(packet->data), packet->size);
        // The data is copied, so the packet can be released afterwards. A dts of 3000 in units of
        // 1/90000 s becomes 33 ms.
        clip.frames.push_back(
            {.isVideo = isVideo,
             .isKey = (packet->flags & AV_PKT_FLAG_KEY) != 0,
             .ms = static_cast<uint32_t>(
                 av_rescale_q(packet->dts, stream.time_base, AVRational{1, 1000})),
             .data = isVideo && filter ? WithLongStartCodes(data) : std::string(data)});
        av_packet_unref(packet);
    }
    av_packet_free(&packet);
    av_bsf_free(&filter);
    avformat_close_input(&file);
    // Stable, so frames of the same millisecond keep their order in the file.
    std::ranges::stable_sort(clip.frames, {}, &ClipFrame::ms);
    // The last frame lasts 40 ms, so that a repeated clip doesn't start on top of it: a last frame
    // at 960 gives 1000.
    if (!clip.frames.empty()) clip.lengthMs = clip.frames.back().ms + 40;
    return clip;
}

}  // namespace standin
