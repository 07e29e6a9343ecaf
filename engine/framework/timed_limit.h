#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace AVE {

// How often something may happen that whoever publishes a stream can bring about: some times at
// once, and one more with each interval of real time, so that a record may still run for months.
class CTimedLimit {
public:
    constexpr CTimedLimit(int64_t atOnce, std::chrono::microseconds oneMore)
        : m_atOnceUs(atOnce * oneMore.count()), m_oneMoreUs(oneMore.count()) {}

    // False: too often. `nowMs` is monotonic.
    bool Take(int64_t nowMs) {
        const int64_t nowUs = nowMs * 1000;
        const int64_t spentUntilUs = std::max(m_spentUntilUs, nowUs) + m_oneMoreUs;
        if (spentUntilUs > nowUs + m_atOnceUs) return false;
        m_spentUntilUs = spentUntilUs;
        return true;
    }

private:
    const int64_t m_atOnceUs;
    const int64_t m_oneMoreUs;
    int64_t m_spentUntilUs = 0;  // when all will be free again
};

}  // namespace AVE
