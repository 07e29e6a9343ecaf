/*
 * Interpolates the engine's clock between ticks: each tick stores its value with the steady time
 * of its arrival, and a reading adds the time since then, up to one tick.
 */
#include "engine/modules/vmix/mix_clock.h"

#include <algorithm>
#include <chrono>

namespace AVE {
namespace {

constexpr int64_t kTick = 200000;

int64_t SteadyNow() {
    using Unit = std::chrono::duration<int64_t, std::ratio<1, 10000000>>;
    return std::chrono::duration_cast<Unit>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

}  // namespace

void CMixClock::Tick(int64_t clock) {
    std::lock_guard lock(m_mutex);
    m_clock = clock;
    m_tickedAt = SteadyNow();
}

int64_t CMixClock::Now() const {
    std::lock_guard lock(m_mutex);
    // After a tick of 1000000, a reading 50000 units later gives 1050000, and one 900000 later
    // gives 1200000.
    return m_clock + std::min(SteadyNow() - m_tickedAt, kTick);
}

}  // namespace AVE
