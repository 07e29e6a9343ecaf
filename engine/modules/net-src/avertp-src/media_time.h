#pragma once

#include <cstdint>

namespace AVE {

// The stream's time in 64 bits: packets carry 32 bits of milliseconds, which wrap after 49.7 days.
// Audio and video share one, so that they wrap together.
class CMediaTime {
public:
    int64_t Extend(uint32_t timeMs) {
        int64_t extended = m_last + static_cast<int32_t>(timeMs - static_cast<uint32_t>(m_last));
        if (extended < 0) extended = timeMs;
        return m_last = extended;
    }

private:
    int64_t m_last = 0;
};

}  // namespace AVE
