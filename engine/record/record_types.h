#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "tivora/record_end.h"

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

using RecordEnd = VUMO::TIVORA::VumoRecordEndReason;
using enum VUMO::TIVORA::VumoRecordEndReason;

struct RecordSettings;

// Who learns of a record. Each may be empty, and is told which record it is about: the settings
// that it was started with. All are called on the muxer's thread (a path that is too long on the
// caller of Start); none may call back into the muxer's Start or Stop.
struct RecordSinks {
    // The record waits for its first frame.
    std::function<void(const RecordSettings& record)> accepted;
    // Once a record, with its first container.
    std::function<void(const RecordSettings& record)> begun;
    // Once a record, after its files are closed.
    std::function<void(const RecordSettings& record, RecordEnd reason)> ended;
    // The record's bytes when it is written to the application. Returns how many were taken.
    std::function<int(const RecordSettings& record, const uint8_t* data, int size)> data;
    // Moves the position of the next data. 0 on success.
    std::function<int(const RecordSettings& record, int64_t offset, int whence)> seek;
    // A file was created (both times 0) or closed (its first and last time stamp).
    // Kind: 1 audio, 2 video, 3 both.
    std::function<void(const RecordSettings& record, const std::string& path, int kind,
                       uint32_t beginMs, uint32_t endMs)>
        path;
};

struct RecordProgress {
    std::string path;  // empty when nothing is recorded
    uint32_t timeMs = 0;
    uint64_t bytes = 0;
};

}  // namespace AVE
