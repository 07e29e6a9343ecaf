#pragma once

#include <sys/random.h>

#include <cstdint>

namespace AVE {

// From the system, so that sessions made in the same moment differ.
inline uint64_t Random64() {
    uint64_t value = 0;
    while (getrandom(&value, sizeof value, 0) != sizeof value) {
    }
    return value;
}

}  // namespace AVE
