#pragma once

#include <array>
#include <cstdint>

namespace AVE {

// The field GF(2^8) with the polynomial x^8 + x^7 + x^2 + x + 1 and the generator 2.
// Addition is XOR.
namespace gf256 {

constexpr uint8_t Double(uint8_t x) {
    return static_cast<uint8_t>(x << 1 ^ (x & 0x80 ? 0x87 : 0));
}

struct Tables {
    std::array<uint8_t, 510> exp{};  // two periods, so that sums of logarithms need no reduction
    std::array<uint8_t, 256> log{};
};

constexpr Tables MakeTables() {
    Tables tables;
    uint8_t x = 1;
    for (int i = 0; i < 255; ++i) {
        tables.exp[i] = tables.exp[i + 255] = x;
        tables.log[x] = static_cast<uint8_t>(i);
        x = Double(x);
    }
    return tables;
}

inline constexpr Tables kTables = MakeTables();

constexpr uint8_t Multiply(uint8_t a, uint8_t b) {
    return a && b ? kTables.exp[kTables.log[a] + kTables.log[b]] : 0;
}
// "b" is not 0.
constexpr uint8_t Divide(uint8_t a, uint8_t b) {
    return a ? kTables.exp[kTables.log[a] + 255 - kTables.log[b]] : 0;
}

static_assert(kTables.exp[8] == 0x87);
static_assert(Multiply(2, 195) == 1);
static_assert(Divide(1, 2) == 195);

}  // namespace gf256
}  // namespace AVE
