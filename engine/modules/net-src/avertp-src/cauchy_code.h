#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace AVE {

// The erasure code under the transport's error correction: of k data blocks it makes m recovery
// blocks of the same length, and any k of all k + m give back the data. Recovery block 0 is the XOR
// of the data, whatever m is. Both ends of a connection use the same numbers, so what is written
// here can't change.
//
// Lengths are multiples of 8, but for m = 1 or k = 1, and k + m is at most 256.

// Writes the recovery blocks one after another to "recovery". False: a wrong size.
bool CauchyEncode(std::span<const uint8_t* const> data, int m, size_t length, uint8_t* recovery);

struct CauchyBlock {
    uint8_t* bytes = nullptr;
    int row = 0;  // 0 to k - 1: data; k + j: recovery block j
};

// "blocks" are k different ones. Afterwards each that held a recovery block holds a missing data
// block, with the row of that; the missing rows are given out in ascending order.
// False: wrong sizes or rows; nothing was changed.
bool CauchyDecode(int m, std::span<CauchyBlock> blocks, size_t length);

}  // namespace AVE
