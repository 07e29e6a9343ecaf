// Numbers in the byte order of the transport.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace standin {

inline void Put(std::string& out, uint64_t value, int bytes) {
    while (bytes-- > 0) out += static_cast<char>(value >> bytes * 8);
}

inline void PutAt(std::string& out, size_t at, uint64_t value, int bytes) {
    while (bytes-- > 0) out[at++] = static_cast<char>(value >> bytes * 8);
}

// Bytes beyond the end read as 0.
inline uint64_t Get(std::string_view in, size_t at, int bytes) {
    uint64_t value = 0;
    for (; bytes-- > 0; ++at) value = value << 8 | (at < in.size() ? uint8_t(in[at]) : 0);
    return value;
}

}  // namespace standin
