// Builds the video packets of the own transport, byte by byte.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace test {

struct PacketFields {
    uint16_t number = 0;
    uint32_t timeMs = 0;
    bool first = true, last = true, key = false;
    int format = 0;  // 0 H.264, 1 the same in layers, 2 H.265, 3 VP8
    int type = 0;    // 3: a poster
    uint16_t frameNumber = 0;
};

inline std::vector<uint8_t> VideoPacketBytes(const PacketFields& f, const std::string& payload) {
    std::vector<uint8_t> bytes(22 + payload.size());
    bytes[0] = 3 << 4;
    bytes[12] = uint8_t(f.type << 6 | f.format << 2);
    bytes[13] = uint8_t((f.first | f.last << 1 | f.key << 2) << 4);
    bytes[14] = uint8_t(f.number >> 8);
    bytes[15] = uint8_t(f.number);
    for (int i = 0; i < 4; ++i) bytes[size_t(16 + i)] = uint8_t(f.timeMs >> (24 - 8 * i));
    bytes[20] = uint8_t(f.frameNumber >> 8);
    bytes[21] = uint8_t(f.frameNumber);
    std::copy(payload.begin(), payload.end(), bytes.begin() + 22);
    return bytes;
}

}  // namespace test
