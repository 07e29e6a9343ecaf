#pragma once

#include <cstdint>

// The CRC-32 of zlib and IEEE 802.3, continued from crc (0 to begin).
// Null data or a length of 0 or less returns crc.
uint32_t vumocrc32_update(uint32_t crc, const void* data, int length);
