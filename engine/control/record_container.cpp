/*
 * Finds the container for a record from the last few characters of its path. Both public lookups
 * share one search and differ only in their tables: the one for mixed records has no Matroska and
 * tries the extensions in another order.
 */
#include "engine/control/record_container.h"

#include <algorithm>
#include <span>
#include <string>

namespace AVE {

namespace {

struct Container {
    std::string_view extension;
    MuxType type;
};

std::optional<MuxType> Find(std::string_view path, std::span<const Container> containers) {
    // The extension may be followed by a few more characters, as in ".m3u8".
    constexpr size_t kSearched = 7;
    // A path shorter than 7 characters is searched whole, and an empty one finds nothing.
    // "a/LIVE.M3U8" is cut to "VE.M3U8", and in small letters it contains ".m3u".
    std::string end(path.substr(path.size() - std::min(path.size(), kSearched)));
    std::transform(end.begin(), end.end(), end.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; });
    // The first match in the table wins, so its order matters: "x.ts.mp3" is Mp3 for a single
    // stream but MpegTs for a mix.
    for (const auto& container : containers)
        if (end.find(container.extension) != std::string::npos) return container.type;
    return std::nullopt;
}

}  // namespace

std::optional<MuxType> ContainerOfPath(std::string_view path) {
    static constexpr Container kContainers[] = {
        {".flv", MuxType::Flv}, {".mp4", MuxType::Mp4},      {".mp3", MuxType::Mp3},
        {".aac", MuxType::Aac}, {".mkv", MuxType::Matroska}, {".ts", MuxType::MpegTs},
        {".m3u", MuxType::Hls},
    };
    return Find(path, kContainers);
}

std::optional<MuxType> ContainerOfMixedPath(std::string_view path) {
    static constexpr Container kContainers[] = {
        {".flv", MuxType::Flv},   {".mp4", MuxType::Mp4}, {".m3u", MuxType::Hls},
        {".ts", MuxType::MpegTs}, {".mp3", MuxType::Mp3}, {".aac", MuxType::Aac},
    };
    return Find(path, kContainers);
}

}  // namespace AVE
