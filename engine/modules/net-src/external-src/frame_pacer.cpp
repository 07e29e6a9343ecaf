/*
 * Keeps a picture when roughly a thirtieth of a second has passed since the last kept one, and
 * carries the deviation over so that the average rate holds.
 */
#include "engine/modules/net-src/external-src/frame_pacer.h"

#include <cstdlib>

namespace AVE {

bool CFramePacer::Accept(int64_t time) {
    constexpr int64_t kInterval = 10000000 / 30;
    constexpr int64_t kTolerance = 100000;
    // After a jump back, the picture that jumped becomes the base for the next one.
    if (m_previous < m_lastKept) m_lastKept = m_previous;
    m_previous = time;
    // With no error carried over the limit is 233333: a picture 166667 behind the last kept one is
    // dropped, one 333333 behind is kept.
    if (time + m_error - m_lastKept < kInterval - kTolerance) return false;
    m_error += time - m_lastKept - kInterval;
    m_lastKept = time;
    if (std::abs(m_error) > 2 * kInterval) m_error = 0;
    return true;
}

}  // namespace AVE
