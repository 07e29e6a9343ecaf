#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Matroska and fragmented MP4 describe their tracks at their beginning, which for a track that
// comes late is too early. These correct the description afterwards, byte for byte. `head` is the
// beginning of the file, up to behind the list of tracks.
struct HeadPatch {
    int64_t offset;
    std::vector<uint8_t> bytes;
};

// Turns a video track into filling: programs that meet one without a picture give up on the whole
// file.
std::vector<HeadPatch> HideMatroskaVideo(std::span<const uint8_t> head);
std::vector<HeadPatch> HideMp4Video(std::span<const uint8_t> head);

// Describes the first video track as it turned out to be. `config`, an avcC or hvcC, takes the
// place of a longer one. Empty when there is no such track, or no room.
std::vector<HeadPatch> DescribeMatroskaVideo(std::span<const uint8_t> head,
                                             std::span<const uint8_t> config, int width,
                                             int height);
std::vector<HeadPatch> DescribeMp4Video(std::span<const uint8_t> head,
                                        std::span<const uint8_t> config, int width, int height);

// Replaces an AudioSpecificConfig by one of the same length. Empty when it isn't there.
std::vector<HeadPatch> ReplaceMp4AacConfig(std::span<const uint8_t> head,
                                           std::span<const uint8_t> from,
                                           std::span<const uint8_t> to, int channels,
                                           int sampleRate);

}  // namespace AVE
