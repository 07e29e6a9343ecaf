#include "engine/control/record_container.h"

#include <algorithm>
#include <string>

namespace AVE {

std::optional<MuxType> ContainerOfPath(std::string_view path) {
    static constexpr struct {
        std::string_view extension;
        MuxType type;
    } kContainers[] = {
        {".flv", MuxType::Flv}, {".mp4", MuxType::Mp4},      {".mp3", MuxType::Mp3},
        {".aac", MuxType::Aac}, {".mkv", MuxType::Matroska}, {".ts", MuxType::MpegTs},
        {".m3u", MuxType::Hls},
    };
    // The extension may be followed by a few more characters, as in ".m3u8".
    constexpr size_t kSearched = 7;
    std::string end(path.substr(path.size() - std::min(path.size(), kSearched)));
    std::transform(end.begin(), end.end(), end.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; });
    for (const auto& container : kContainers)
        if (end.find(container.extension) != std::string::npos) return container.type;
    return std::nullopt;
}

}  // namespace AVE
