#pragma once

#include <cstdint>
#include <mutex>

namespace AVE {

// The engine's clock between its ticks, in units of 100 ns. Any thread.
class CMixClock {
public:
    void Tick(int64_t clock);
    // Stands still when the next tick is late.
    int64_t Now() const;

private:
    mutable std::mutex m_mutex;
    int64_t m_clock = 0;
    int64_t m_tickedAt = 0;  // on the steady clock
};

}  // namespace AVE
