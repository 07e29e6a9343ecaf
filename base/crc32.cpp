#include "base/crc32.h"

#include <array>

namespace {

constexpr std::array<uint32_t, 256> kTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xedb88320 : 0);
        table[i] = value;
    }
    return table;
}();

}  // namespace

uint32_t vumocrc32_update(uint32_t crc, const void* data, int length) {
    if (!data || length <= 0) return crc;
    auto* bytes = static_cast<const uint8_t*>(data);
    crc = ~crc;
    for (int i = 0; i < length; ++i) crc = kTable[(crc ^ bytes[i]) & 0xff] ^ crc >> 8;
    return ~crc;
}
