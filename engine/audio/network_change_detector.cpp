/*
 * Averages packet delays over windows of at least 3 s and 51 packets and compares each mean with
 * the two before it.
 */
#include "engine/audio/network_change_detector.h"

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kWindowMs = 3000;
constexpr uint32_t kMinSamples = 50;
constexpr int kMarkedly = 10 * 256;  // 200 ms

}  // namespace

bool CNetworkChangeDetector::AddSample(int bin, int64_t clockMs) {
    if (!m_started) m_windowStartMs = clockMs;
    m_started = true;
    ++m_current.count;
    m_current.sum += bin;
    // `bin` is used as the index as it is and has to lie in 0 to 199.
    ++m_current.histogram[bin];
    if (clockMs - m_windowStartMs < kWindowMs || m_current.count <= kMinSamples) return false;

    const int mean = int(uint64_t{m_current.sum} * 256 / m_current.count);
    // The second test finds a fall spread over two windows. With means of 25, 18 and now 12 bins
    // the last step is only 6, but 12 is more than 10 below 25.
    const bool changed =
        mean < m_last.mean - kMarkedly || (mean < m_last.mean && mean < m_olderMean - kMarkedly);
    if (changed) Log("[Info] jitter -- Network status change. \n");
    m_olderMean = m_last.mean;
    m_current.mean = mean;
    m_last = m_current;
    m_current = {};
    m_windowStartMs = clockMs;
    return changed;
}

}  // namespace AVE
