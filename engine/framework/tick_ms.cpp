/*
 * Reads CLOCK_MONOTONIC and rounds it to the nearest millisecond, kept modulo 2^32.
 */
#include "engine/framework/tick_ms.h"

#include <time.h>

namespace AVE {

uint32_t GetTickMs() {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint32_t>(now.tv_sec * 1000 + (now.tv_nsec + 500000) / 1000000);
}

}  // namespace AVE
