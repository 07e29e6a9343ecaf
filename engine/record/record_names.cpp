/*
 * Turns container types, paths and times into the pieces of which record file names are built. It
 * works on text alone, touches no disk and keeps no state.
 */
#include "engine/record/record_names.h"

#include <ctime>

namespace AVE {

const char* FileExtension(MuxType type) {
    switch (type) {
        case MuxType::Flv:
            return "flv";
        case MuxType::Mp4:
            return "mp4";
        case MuxType::Mp3:
            return "mp3";
        case MuxType::Aac:
            return "aac";
        case MuxType::Matroska:
            return "mkv";
        case MuxType::MpegTs:
            return "ts";
        case MuxType::Hls:
            // Leaves the switch for the playlist's extension, which an unlisted value gets too, so
            // the result is never null.
            break;
    }
    return "m3u8";
}

RecordName SplitRecordPath(const std::string& path) {
    const size_t separator = path.find_last_of("/\\");
    const size_t nameBegin = separator == std::string::npos ? 0 : separator + 1;
    const std::string name = path.substr(nameBegin);
    // "/rec/live.part.mp4" gives "/rec/" and "live". Without a dot, find() returns npos and the
    // whole name is the stem.
    return {path.substr(0, nameBegin), name.substr(0, name.find('.'))};
}

std::string FileTimeText(std::chrono::system_clock::time_point time) {
    const auto sinceEpoch =
        std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count();
    const time_t seconds = sinceEpoch / 1000;
    tm utc{};
    gmtime_r(&seconds, &utc);
    char text[64];
    const size_t length = strftime(text, sizeof(text), "%Y%m%d%H%M%S", &utc);
    // Padded to three digits, so that names of equal length sort by time.
    snprintf(text + length, sizeof(text) - length, "%03d", int(sinceEpoch % 1000));
    return text;
}

std::string MetadataFileName(const std::string& path) {
    const size_t separator = path.find_last_of("/\\");
    const size_t dot = path.rfind('.');
    // A dot in a directory doesn't count: "/rec.d/live" becomes "/rec.d/live.ini".
    const bool hasDot =
        dot != std::string::npos && (separator == std::string::npos || dot > separator);
    return hasDot ? path.substr(0, dot + 1) + "ini" : path + ".ini";
}

}  // namespace AVE
