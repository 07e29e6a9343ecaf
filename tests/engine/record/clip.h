#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/framework/media_frame.h"
#include "support/decode_errors.h"
#include "support/media_server.h"

namespace test {

// A stream as it reaches a recorder: NAL units behind their lengths, parameter sets in front of
// every key frame, audio and video in the order of their decode times (100 ns).
struct Clip {
    struct Frame {
        bool isVideo = false;
        int64_t dts = 0;
        int64_t pts = 0;
        bool isKey = false;
        std::vector<uint8_t> data;
    };
    AVE::MediaFormat video;
    AVE::MediaFormat audio;
    std::vector<Frame> frames;

    int Count(bool isVideo) const;
    Clip Only(bool isVideo) const;
    // From this time on, and with all times moved.
    Clip From(int64_t dts) const;
    Clip MovedBy(int64_t offset) const;
};

struct StreamOptions {
    std::string video = "libx264";  // empty: none
    std::string audio = "aac";
    int seconds = 4;
    int audioRate = 44100;
    int audioChannels = 2;
    int keyFrameEvery = 25;
};
// Encoded by ffmpeg: 320x180, 25 frames a second, B-frames where the codec has them. The same clip
// is made once a process.
const Clip& EncodeClip(const StreamOptions& options = {});

// Decoded frames of the first stream of a kind, "v" or "a".
int CountFrames(const std::string& path, const std::string& kind);
double DurationSeconds(const std::string& path);
std::string ReadFile(const std::string& path);
// Standard output and error of a shell command.
std::string RunCommand(const std::string& command);

}  // namespace test
