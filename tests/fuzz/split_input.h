#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// Takes fuzzer input apart into packets: two bytes of length each, then the packet. Each is a copy
// of its own size, so that a read behind its end is found.
template <class Receiver>
void ForEachPacket(const uint8_t* data, size_t size, Receiver&& receiver) {
    std::span<const uint8_t> rest(data, size);
    while (rest.size() > 2) {
        const size_t length = std::min<size_t>(rest[0] << 8 | rest[1], rest.size() - 2);
        const auto packet = rest.subspan(2, length);
        rest = rest.subspan(2 + length);
        receiver(std::vector<uint8_t>(packet.begin(), packet.end()));
    }
}
