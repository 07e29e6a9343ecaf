// The frames of a media file, as a publisher hands them to the media server.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace standin {

struct ClipFrame {
    bool isVideo = false;
    bool isKey = false;
    uint32_t ms = 0;
    // H.264 and H.265 with 4-byte start codes, and parameter sets before key frames.
    std::string data;
};

struct Clip {
    int videoCodec = 0;  // as on the wire: 0 H.264, 2 H.265, 3 VP8
    int audioCodec = 0;  // 0 AAC, 2 Opus, 7 MP3
    int width = 0;
    int height = 0;
    int sampleRate = 0;
    int channels = 0;
    std::string audioConfig;
    std::vector<ClipFrame> frames;  // by time
    uint32_t lengthMs = 0;

    int Count(bool isVideo) const;
};

// No frames when the file can't be read. Its pictures must not be reordered, and packets of Opus
// hold 20 ms.
Clip ReadClip(const std::string& path);

}  // namespace standin
