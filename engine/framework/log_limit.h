#pragma once

#include <cstdint>

#include "engine/framework/tick_ms.h"

namespace AVE {

// For lines that a peer can cause with every packet: ten a minute tell what is wrong, more would
// only push others out of the log. One thread.
class CLogLimit {
public:
    bool Allows() {
        const uint32_t now = GetTickMs();
        if (m_lines == 0 || now - m_begin >= kPeriodMs) {
            m_begin = now;
            m_lines = 0;
        }
        if (m_lines == kMaxLines) return false;
        ++m_lines;
        return true;
    }

private:
    static constexpr uint32_t kPeriodMs = 60000;
    static constexpr int kMaxLines = 10;
    uint32_t m_begin = 0;
    int m_lines = 0;
};

}  // namespace AVE
