/*
 * Counts bits in a ring of time slots and keeps their running sum, so that the rate over the whole
 * window needs no loop.
 */
#include "engine/modules/net-src/avertp-src/rate_window.h"

#include <algorithm>

namespace AVE {

void CRateWindow::Add(int bits, int64_t now) {
    const int64_t slot = now / kSlotMs;
    if (m_newest < 0) {
        m_newest = slot;
        m_begin = now;
    }
    // Empties the slots skipped since the last packet, at most one lap of the ring however long
    // the pause was.
    for (int64_t i = std::max(m_newest + 1, slot - kSlots + 1); i <= slot; ++i) {
        int& old = m_bits[i % kSlots];
        m_sum -= old;
        old = 0;
    }
    m_newest = slot;
    m_elapsedMs = static_cast<int>(std::min<int64_t>(now - m_begin, kSlots * kSlotMs));
    m_bits[slot % kSlots] += bits;
    m_sum += bits;
}

double CRateWindow::Rate() const {
    return m_elapsedMs > 0 ? static_cast<double>(m_sum) / m_elapsedMs : 0;
}

double CRateWindow::Rate(int slots) const {
    if (m_elapsedMs < slots * kSlotMs) return -1;
    int64_t sum = 0;
    // Adding kSlots keeps the index from going negative.
    for (int i = 0; i < slots; ++i) sum += m_bits[(m_newest - i + kSlots) % kSlots];
    return static_cast<double>(sum) / (slots * kSlotMs);
}

}  // namespace AVE
