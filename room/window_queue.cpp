/*
 * Draws a uniformly random delay; limits of 0 and 1 both give 1.
 */
#include "room/window_queue.h"

#include <random>

namespace VUMO::ROOM {

uint32_t RandomDelay(uint32_t limit) {
    if (limit < 2) return 1;
    std::random_device random;
    return std::uniform_int_distribution<uint32_t>(1, limit)(random);
}

}  // namespace VUMO::ROOM
