#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace AVE {

// What a record is written as. Video that a container can't hold changes the choice: H.265 goes
// into MP4 (or stays in MPEG-TS), VP8 into Matroska.
enum class MuxType : uint8_t { Flv = 1, Mp4, Mp3, Aac, Matroska, MpegTs, Hls };

inline constexpr uint8_t kStreamAudio = 1;
inline constexpr uint8_t kStreamVideo = 2;
inline constexpr uint8_t kStreamBoth = kStreamAudio | kStreamVideo;

enum class SeparateAudio : uint8_t {
    No = 0,
    Aac = 1,  // audio and video go into a file each
    Mp3 = 2,
};

enum class RecordEvent : int {
    Accepted = 0,  // the record waits for its first frame
    PathTooLong = 1,
    ContainerFailed = 2,
    OpenFailed = 3,  // file, segment, playlist or folder
    HeaderFailed = 4,
    Begun = 5,  // once a record, with its first container
    Ended = 6,
    DiskFull = 7,
    BadDescriptor = 8,
    WriteFailed = 9,   // I/O error, a data sink that refuses, or a disk too slow for the stream
    NothingCame = 10,  // stopped before its first frame; it leaves no file
};

// Who learns of a record. Each may be empty. All are called on the muxer's thread (PathTooLong on
// the caller of Start); none may call back into the muxer's Start or Stop.
struct RecordSinks {
    // `recordPath` is the one the record was started with.
    std::function<void(int instance, RecordEvent event, const std::string& recordPath)> event;
    // The record's bytes when it is written to the application. Returns how many were taken.
    std::function<int(const uint8_t* data, int size)> data;
    // Moves the position of the next data. 0 on success.
    std::function<int(int64_t offset, int whence)> seek;
    // A file was created (both times 0) or closed (its first and last time stamp).
    // Kind: 1 audio, 2 video, 3 both.
    std::function<void(int instance, const std::string& path, int kind, uint32_t beginMs,
                       uint32_t endMs)>
        path;
};

struct RecordProgress {
    std::string path;  // empty when nothing is recorded
    uint32_t timeMs = 0;
    uint64_t bytes = 0;
};

}  // namespace AVE
