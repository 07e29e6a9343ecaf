/*
 * Reads an HTTP answer's status line and header lines from the bytes gathered so far, and tells
 * whether the header is complete, broken or still short. Parse limits the input and ParseHeader
 * walks it line by line, each time from the first byte, as nothing is kept between calls. The
 * results are views into the caller's buffer.
 */
#include "engine/modules/net-src/rtmp-src/http_response.h"

#include <strings.h>

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

bool StartsWith(std::string_view text, std::string_view word) {
    return text.size() >= word.size() && strncasecmp(text.data(), word.data(), word.size()) == 0;
}

// What stands behind "Name:". Names and codings are written in any letter case.
bool ReadHeader(std::string_view line, std::string_view name, std::string_view& value) {
    // `name` brings its own colon. A line with nothing behind it does not match, so `value` keeps
    // what an earlier line gave.
    if (line.size() <= name.size() || !StartsWith(line, name)) return false;
    value = line.substr(name.size());
    const size_t begin = value.find_first_not_of(" \t:");
    value = begin == value.npos ? std::string_view() : value.substr(begin);
    return true;
}

std::string_view TrimEnd(std::string_view text) {
    // For a text of blanks only, npos + 1 wraps to 0 and the result is empty.
    return text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
}

// Cuts one line off. A line ends with CR LF, LF CR or one of them alone. False while its end, or
// the byte that decides where it ends, is missing.
bool NextLine(std::string_view& in, std::string_view& line) {
    const size_t end = in.find_first_of("\r\n");
    if (end == in.npos || end + 1 >= in.size()) return false;
    const char other = in[end] == '\r' ? '\n' : '\r';
    line = in.substr(0, end);
    // "a\r\nb" loses three bytes, "a\n\nb" two: its second LF ends an empty line of its own.
    in.remove_prefix(end + (in[end + 1] == other ? 2 : 1));
    return true;
}

HttpResponse ParseHeader(std::string_view in) {
    constexpr size_t kVersion = 9;
    HttpResponse r;
    if (in.size() < kVersion) return r;
    const bool http11 = in.starts_with("HTTP/1.1 ");
    if (!http11 && !in.starts_with("HTTP/1.0 ")) {
        r.state = HttpResponse::State::ProtocolError;
        return r;
    }

    std::string_view rest = in.substr(kVersion);
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    if (rest.size() < 3) return r;
    for (int i = 0; i < 3 && rest[i] >= '0' && rest[i] <= '9'; ++i)
        r.status = r.status * 10 + (rest[i] - '0');

    // Unlike the lines below it, the status line must end with CR LF.
    const size_t statusEnd = rest.find('\r');
    if (statusEnd == rest.npos || statusEnd + 1 == rest.size()) return r;
    if (rest[statusEnd + 1] != '\n') {
        r.state = HttpResponse::State::HeaderError;
        return r;
    }
    rest.remove_prefix(statusEnd + 2);

    std::string_view line, coding;
    while (!rest.starts_with("\r\n")) {
        if (!NextLine(rest, line)) return r;
        line = TrimEnd(line);
        ReadHeader(line, "Location:", r.location);
        if (http11 && ReadHeader(line, "Transfer-Encoding:", coding))
            r.chunked = StartsWith(coding, "chunked");
    }
    // `rest` still begins with the empty line, hence the 2: of 100 bytes with 12 left, the header
    // takes 90.
    r.headerSize = in.size() - rest.size() + 2;
    r.state = HttpResponse::State::Complete;
    return r;
}

}  // namespace

HttpResponse HttpResponse::Parse(std::string_view in) {
    HttpResponse r = ParseHeader(in.substr(0, kMaxHeaderSize));
    // Without this, a header that never ends would ask for more bytes forever.
    if (r.state == State::Incomplete && in.size() >= kMaxHeaderSize) r.state = State::HeaderError;
    return r;
}

}  // namespace AVE
