/*
 * Writes an HLS playlist that players can follow while it grows. Open writes the header,
 * AddSegment appends an entry, and Close adds the end mark. The target duration stands near the
 * top, so RewriteTarget changes it through a second handle on the same file; this relies on Write
 * flushing whatever it appends.
 */
#include "engine/record/hls_playlist.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <fstream>
#include <iterator>

namespace AVE {
namespace {

constexpr char kTarget[] = "#EXT-X-TARGETDURATION:";

// "%f" would write a comma under some of the application's locales.
std::string SixDecimals(double value) {
    char text[64];
    const auto end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6).ptr;
    return {text, end};
}

}  // namespace

bool CHlsPlaylist::Open(const std::string& path, int targetSeconds) {
    // Has to come first: finishing an earlier list still needs its path and longest duration.
    Close();
    m_file.reset(fopen(path.c_str(), "we"));
    if (!m_file) return false;
    m_path = path;
    m_targetSeconds = targetSeconds;
    m_longest = 0;
    return Write("#EXTM3U\r\n#EXT-X-VERSION:3\r\n" + (kTarget + std::to_string(targetSeconds)) +
                 "\r\n#EXT-X-MEDIA-SEQUENCE:0\r\n");
}

bool CHlsPlaylist::AddSegment(const std::string& segmentPath, double seconds) {
    if (!m_file) return true;
    m_longest = std::max(m_longest, seconds);
    // Players may read the list while it grows.
    const int rounded = int(m_longest + 0.5);
    // With a target of 10, a segment of 10.4 seconds changes nothing, while 10.5 rounds to 11 and
    // rewrites it. The text may then be longer, so this handle must move to the new end before it
    // appends.
    if (rounded > m_targetSeconds &&
        (!RewriteTarget(rounded) || fseek(m_file.get(), 0, SEEK_END) != 0))
        return false;
    const std::string name = segmentPath.substr(segmentPath.find_last_of("/\\") + 1);
    return Write("#EXTINF:" + SixDecimals(seconds) + ",\r\n" + name + "\r\n");
}

bool CHlsPlaylist::Close() {
    if (!m_file) return true;
    const bool written = Write("#EXT-X-ENDLIST");
    m_file.reset();
    // Goes to the next whole second and may also lower the target: 6.2 gives 7, and 10.0 gives 11.
    const int longest = int(m_longest + 1.0);
    return written && (longest == m_targetSeconds || RewriteTarget(longest));
}

bool CHlsPlaylist::Write(const std::string& text) {
    return fwrite(text.data(), 1, text.size(), m_file.get()) == text.size() &&
           fflush(m_file.get()) == 0;
}

bool CHlsPlaylist::RewriteTarget(int seconds) {
    std::ifstream in(m_path, std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(in), {}};
    const size_t begin = text.find(kTarget);
    const size_t end = text.find("\r\n", begin);
    if (begin == std::string::npos || end == std::string::npos) return false;
    text.replace(begin, end - begin, kTarget + std::to_string(seconds));

    // In place: an emptied file might not get its space back on a full disk.
    std::unique_ptr<FILE, Closer> out(fopen(m_path.c_str(), "r+e"));
    m_targetSeconds = seconds;
    // The cut comes after the flush and removes the old tail when the text got shorter, as from 10
    // to 9.
    return out && fwrite(text.data(), 1, text.size(), out.get()) == text.size() &&
           fflush(out.get()) == 0 && ftruncate(fileno(out.get()), off_t(text.size())) == 0;
}

}  // namespace AVE
