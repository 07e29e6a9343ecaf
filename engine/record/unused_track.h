#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Matroska and fragmented MP4 list their tracks at their beginning, and programs that meet a video
// track without a picture give up on the whole file. These find the bytes that turn such a track
// into filling. `head` is the beginning of the file, up to behind the list of tracks.
struct HeadPatch {
    int64_t offset;
    std::vector<uint8_t> bytes;
};
std::vector<HeadPatch> HideMatroskaVideo(std::span<const uint8_t> head);
std::vector<HeadPatch> HideMp4Video(std::span<const uint8_t> head);

}  // namespace AVE
