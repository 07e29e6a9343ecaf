/*
 * Tells from the gaps between delay peaks whether more are to be expected: Update() hands a peak
 * to Note(), which stores its height with the time since the one before.
 */
#include "engine/audio/delay_peak_detector.h"

#include <algorithm>

namespace AVE {
namespace {

constexpr size_t kMaxPeaks = 8;
constexpr int64_t kMaxPeriodMs = 10000;

}  // namespace

void CDelayPeakDetector::SetFrameMs(int frameMs) {
    m_threshold = (frameMs / 2 + 80) / frameMs;
}

bool CDelayPeakDetector::Update(int delay, int usual, int64_t clockMs) {
    if (delay > m_threshold + usual && delay > (3 * usual) >> 1) Note(delay, clockMs);
    // A first peak has no period, so two entries take at least three peaks. With periods of 3 and
    // 5 s the answer stays true until 10 s after the last peak.
    if (m_peaks.size() < 2) return false;
    const auto longest = std::ranges::max_element(m_peaks, {}, &Peak::periodMs);
    return clockMs - m_lastPeakMs <= 2 * longest->periodMs;
}

void CDelayPeakDetector::Note(int delay, int64_t clockMs) {
    const int64_t periodMs = clockMs - m_lastPeakMs;
    // After more than 20 s without a peak the list is dropped, and this peak does not count as a
    // new first one. A gap between 10 and 20 s only moves m_lastPeakMs.
    if (m_anyPeak && periodMs > 2 * kMaxPeriodMs) {
        m_peaks.clear();
        m_anyPeak = false;
        return;
    }
    if (m_anyPeak && periodMs <= kMaxPeriodMs) {
        if (m_peaks.size() == kMaxPeaks) m_peaks.pop_front();
        m_peaks.push_back({periodMs, delay});
    }
    m_anyPeak = true;
    m_lastPeakMs = clockMs;
}

int CDelayPeakDetector::Highest() const {
    return m_peaks.empty() ? 0 : std::ranges::max_element(m_peaks, {}, &Peak::height)->height;
}

}  // namespace AVE
