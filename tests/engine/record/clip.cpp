/*
 * Makes test streams with the ffmpeg program and reads them back through libavformat as frames in
 * memory. EncodeClip builds a shell command, lets RunCommand write a file into a temporary
 * directory, has ReadClip turn it into a Clip and keeps that in a static map. The methods of Clip
 * return changed copies, so the kept one stays as it is. The remaining functions measure files
 * that a test has recorded, with ffprobe where frames or lengths are asked for.
 */
#include "engine/record/clip.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>
#include <tuple>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace test {
namespace {

using Bytes = std::vector<uint8_t>;

// The length is four bytes, big end first, with the upper two fixed at zero, so a unit must be
// shorter than 65536 bytes. 300 becomes 0, 0, 1, 44.
void AppendUnit(Bytes& out, const uint8_t* data, size_t size) {
    out.insert(out.end(), {0, 0, uint8_t(size >> 8), uint8_t(size)});
    out.insert(out.end(), data, data + size);
}

// The parameter sets of an avcC or hvcC, as length-prefixed units.
Bytes ParamSets(const AVCodecParameters& par) {
    Bytes out;
    const uint8_t* p = par.extradata;
    // Copies units that have two-byte lengths and leaves p behind the last one, where the caller
    // reads on.
    const auto units = [&](int count) {
        for (; count > 0; --count) {
            const size_t size = size_t(p[0]) << 8 | p[1];
            AppendUnit(out, p + 2, size);
            p += 2 + size;
        }
    };
    if (par.codec_id == AV_CODEC_ID_H264) {
        // Skips five header bytes and the SPS count. One SPS and one PPS are taken for granted,
        // with the PPS count between them.
        p += 6;
        units(1);
        ++p;
        units(1);
    } else if (par.codec_id == AV_CODEC_ID_HEVC) {
        int arrays = p[22];
        for (p += 23; arrays > 0; --arrays) {
            // The low six bits are the unit type: VPS, SPS and PPS are 32 to 34, an SEI message is
            // 39. Its units are read all the same, since p has to get past them, and then dropped
            // from the result.
            const bool isParamSet = (p[0] & 0x3F) <= 34;
            const Bytes before = out;
            p += 3;
            units(p[-2] << 8 | p[-1]);
            if (!isParamSet) out = before;
        }
    }
    return out;
}

int VideoCodec(AVCodecID id) {
    return id == AV_CODEC_ID_HEVC  ? AVE::kCodecH265Length
           : id == AV_CODEC_ID_VP8 ? AVE::kCodecVp8
                                   : AVE::kCodecH264Length;
}

// A file that cannot be opened gives a clip without frames, not an error.
Clip ReadClip(const std::string& path) {
    Clip clip;
    AVFormatContext* in = nullptr;
    if (avformat_open_input(&in, path.c_str(), nullptr, nullptr) < 0) return clip;
    avformat_find_stream_info(in, nullptr);
    for (unsigned i = 0; i < in->nb_streams; ++i) {
        const AVCodecParameters& par = *in->streams[i]->codecpar;
        if (par.codec_type == AVMEDIA_TYPE_VIDEO) {
            clip.video.SetVideo(VideoCodec(par.codec_id), par.width, par.height);
        } else {
            // An AAC frame has 1024 samples and its configuration is the first two bytes of the
            // extradata. MP3 has 1152 and needs none.
            const bool aac = par.codec_id == AV_CODEC_ID_AAC;
            clip.audio.SetAudio(aac ? AVE::kCodecAac : AVE::kCodecMp3, par.sample_rate,
                                par.ch_layout.nb_channels, aac ? 1024 : 1152,
                                {par.extradata, size_t(aac ? 2 : 0)});
        }
    }
    AVPacket* packet = av_packet_alloc();
    for (; av_read_frame(in, packet) >= 0; av_packet_unref(packet)) {
        const AVStream& stream = *in->streams[packet->stream_index];
        const auto time = [&](int64_t ticks) {  // as live streams have it: whole milliseconds
            // Milliseconds become units of 100 ns, and a second is added: 40 ms gives 10400000.
            // That keeps decode times positive that begin a little below zero because of B-frames.
            return av_rescale_q(ticks, stream.time_base, {1, 1000}) * 10000 + 10000000;
        };
        Clip::Frame frame{.isVideo = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO,
                          .dts = time(packet->dts),
                          .pts = time(packet->pts),
                          .isKey = bool(packet->flags & AV_PKT_FLAG_KEY)};
        if (frame.isVideo && frame.isKey) frame.data = ParamSets(*stream.codecpar);
        frame.data.insert(frame.data.end(), packet->data, packet->data + packet->size);
        clip.frames.push_back(std::move(frame));
    }
    av_packet_free(&packet);
    avformat_close_input(&in);
    // Frames of equal time stay in the order of the file.
    std::ranges::stable_sort(clip.frames, {}, &Clip::Frame::dts);
    return clip;
}

}  // namespace

int Clip::Count(bool isVideo) const {
    return int(std::ranges::count(frames, isVideo, &Frame::isVideo));
}

// Both formats stay in the copy, even that of the kind whose frames are gone.
Clip Clip::Only(bool isVideo) const {
    Clip out = *this;
    std::erase_if(out.frames, [&](const Frame& f) { return f.isVideo != isVideo; });
    return out;
}

Clip Clip::From(int64_t dts) const {
    Clip out = *this;
    std::erase_if(out.frames, [&](const Frame& f) { return f.dts < dts; });
    return out;
}

Clip Clip::MovedBy(int64_t offset) const {
    Clip out = *this;
    for (Frame& f : out.frames) {
        f.dts += offset;
        f.pts += offset;
    }
    return out;
}

const Clip& EncodeClip(const StreamOptions& o) {
    // References into a std::map stay valid while it grows, so callers may keep what they get.
    // Nothing locks it: calls must come from one thread at a time.
    static std::map<std::tuple<std::string, std::string, int, int, int, int>, Clip> clips;
    const auto key =
        std::tuple(o.video, o.audio, o.seconds, o.audioRate, o.audioChannels, o.keyFrameEvery);
    if (const auto found = clips.find(key); found != clips.end()) return found->second;

    const TempDir dir;
    // ffmpeg does not write VP8 into MP4.
    const std::string path = dir.File(o.video == "libvpx" ? "clip.mkv" : "clip.mp4");
    const std::string seconds = std::to_string(o.seconds);
    std::string command = "ffmpeg -v error -y";
    if (!o.video.empty())
        command += " -f lavfi -i testsrc2=size=320x180:rate=25:duration=" + seconds;
    if (!o.audio.empty())
        command += " -f lavfi -i sine=frequency=440:duration=" + seconds +
                   ":sample_rate=" + std::to_string(o.audioRate);
    if (!o.video.empty())
        command += " -pix_fmt yuv420p -g " + std::to_string(o.keyFrameEvery) + " -c:v " + o.video;
    // Without scene cuts, key frames stand just where -g puts them, so tests can count on one a
    // second by default.
    if (o.video == "libx264") command += " -preset veryfast -bf 2 -sc_threshold 0";
    if (o.video == "libx265")
        command += " -preset ultrafast -x265-params log-level=error:bframes=2:scenecut=0";
    if (o.video == "libvpx") command += " -deadline realtime -cpu-used 8";
    if (!o.audio.empty()) command += " -ac " + std::to_string(o.audioChannels) + " -c:a " + o.audio;
    const std::string errors = RunCommand(command + " " + path);
    if (!errors.empty()) fprintf(stderr, "%s\n", errors.c_str());
    // ReadClip has copied everything into memory before the directory goes at the end of the
    // function.
    return clips.emplace(key, ReadClip(path)).first->second;
}

// Decodes the whole stream to count. No such file or stream leaves the output empty, which atoi
// turns into 0.
int CountFrames(const std::string& path, const std::string& kind) {
    const std::string text = RunCommand("ffprobe -v error -count_frames -select_streams " + kind +
                                        ":0 -show_entries stream=nb_read_frames -of csv=p=0 '" +
                                        path + "' 2>/dev/null | head -n 1");
    return atoi(text.c_str());
}

double DurationSeconds(const std::string& path) {
    return atof(RunCommand("ffprobe -v error -show_entries format=duration -of csv=p=0 '" + path +
                           "' 2>/dev/null")
                    .c_str());
}

std::string ReadFile(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    std::stringstream text;
    text << in.rdbuf();
    return text.str();
}

std::string RunCommand(const std::string& command) {
    std::string output;
    // The parentheses make the redirections hold for a whole pipeline, not just its last command.
    // With no input to read, ffmpeg cannot wait for the terminal.
    FILE* pipe = popen(("(" + command + ") 2>&1 </dev/null").c_str(), "r");
    char buffer[4096];
    while (pipe) {
        const size_t size = fread(buffer, 1, sizeof(buffer), pipe);
        if (size == 0) break;
        output.append(buffer, size);
    }
    if (pipe) pclose(pipe);
    return output;
}

}  // namespace test
