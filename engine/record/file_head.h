#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "engine/record/head_patch.h"
#include "engine/record/record_types.h"

namespace AVE {

// The beginning of a Matroska or fragmented MP4 file, which describes tracks that may come later.
// Corrects in the file what they turned out to be.
class CFileHead {
public:
    // Puts the bytes into the file. False: nothing to put, or no way back there.
    using Overwrite = std::function<bool(const std::vector<HeadPatch>& patches)>;

    CFileHead(MuxType type, Overwrite overwrite)
        : m_isMatroska(type == MuxType::Matroska), m_overwrite(std::move(overwrite)) {}

    // Every byte that goes into the file passes here.
    void OnWritten(size_t position, std::span<const uint8_t> bytes);

    // What should have been described. `config` is an avcC or hvcC.
    void SetVideo(std::span<const uint8_t> config, int width, int height);
    void SetAacConfig(std::span<const uint8_t> described, std::span<const uint8_t> config,
                      int channels, int sampleRate);

    // As soon as the description has been written.
    void Correct();
    // Behind the file's last byte. `isVideoEmpty`: its video track never got a picture.
    void Finish(bool isVideoEmpty);

private:
    struct Video {
        std::vector<uint8_t> config;
        int width = 0;
        int height = 0;
    };
    struct Audio {
        std::vector<uint8_t> described;
        std::vector<uint8_t> config;
        int channels = 0;
        int sampleRate = 0;
    };

    void CorrectAudio();
    void CorrectVideo();

    const bool m_isMatroska;
    const Overwrite m_overwrite;
    std::vector<uint8_t> m_bytes;
    std::optional<Video> m_video;  // nothing: described well, or not seen yet
    std::optional<Audio> m_audio;
    bool m_isVideoCorrected = false;
};

}  // namespace AVE
