#pragma once

#include <cstdint>

#include "engine/framework/tick_ms.h"

namespace AVE {

// For what a peer can cause as often as it likes: allows it some times in each period. One thread.
class CRateLimit {
public:
    CRateLimit(int most, uint32_t periodMs) : m_most(most), m_periodMs(periodMs) {}

    bool Allows() {
        const uint32_t now = GetTickMs();
        if (m_count == 0 || now - m_begin >= m_periodMs) {
            m_begin = now;
            m_count = 0;
        }
        if (m_count == m_most) return false;
        ++m_count;
        return true;
    }
    void Reset() { m_count = 0; }

private:
    int m_most;
    uint32_t m_periodMs;
    uint32_t m_begin = 0;
    int m_count = 0;
};

}  // namespace AVE
