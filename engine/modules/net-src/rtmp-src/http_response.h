// The header of an HTTP answer.
#pragma once

#include <cstddef>
#include <string_view>

namespace AVE {

struct HttpResponse {
    enum class State {
        Incomplete,  // more bytes must come
        Complete,
        ProtocolError,  // not HTTP/1.0 or HTTP/1.1
        HeaderError,    // the status line is broken, or the header too long
    };
    static constexpr size_t kMaxHeaderSize = 64 << 10;

    State state = State::Incomplete;
    int status = 0;
    bool chunked = false;       // HTTP/1.1 only
    std::string_view location;  // into the bytes that were parsed
    size_t headerSize = 0;      // of a complete header, with its empty line

    // Begins at the first byte of the answer on every call.
    static HttpResponse Parse(std::string_view in);
};

}  // namespace AVE
