#pragma once

#include <chrono>
#include <string>

#include "engine/record/record_types.h"

namespace AVE {

// Without the dot. For HLS that of the playlist; its segments are MPEG-TS.
const char* FileExtension(MuxType type);

// Where the files stand that a record names itself.
struct RecordName {
    std::string directory;  // up to and with its last separator; empty when the path has none
    std::string stem;       // the file name up to its first "."
};
RecordName SplitRecordPath(const std::string& path);

// UTC, as "20240131235959123": date, time and milliseconds.
std::string FileTimeText(std::chrono::system_clock::time_point time);

// The metadata side file beside a record: what follows the last "." of the name becomes "ini".
std::string MetadataFileName(const std::string& path);

}  // namespace AVE
