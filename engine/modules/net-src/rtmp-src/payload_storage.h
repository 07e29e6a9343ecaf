// The memory in which a message or a tag is gathered.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace AVE {

// Storage beyond this is not kept for the next payload. The key frames of 4K fit: fresh memory for
// each of them makes a record a third dearer.
inline constexpr size_t kKeptStorage = 4 << 20;

// Neither clear() nor "= {}" gives a vector's storage back.
inline void FreePayload(std::vector<uint8_t>& payload) {
    payload = std::vector<uint8_t>();
}

inline void ClearForNextPayload(std::vector<uint8_t>& payload) {
    payload.clear();
    if (payload.capacity() > kKeptStorage) FreePayload(payload);
}

}  // namespace AVE
