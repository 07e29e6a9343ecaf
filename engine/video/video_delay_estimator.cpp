/*
 * Compares the gap between arrivals with the gap between time stamps and sums the difference in
 * m_lateness, which leaks 0.5 % an update and never falls below zero. The peak follows it up at
 * once and sinks slowly. After Restart, the first Update only sets the reference for the next.
 */
#include "engine/video/video_delay_estimator.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr double kFirstLateness = 50 * kMs;
constexpr int64_t kLongestStep = 10000 * kMs;
constexpr int64_t kPeakHolds = 5000 * kMs;
constexpr uint32_t kLogEvery = 100;

}  // namespace

void CVideoDelayEstimator::Update(int64_t time, int64_t now, bool peakFades) {
    if (m_restart) {
        m_restart = false;
        m_lateness = kFirstLateness;
        m_peak = m_reorderDepth = 0;
        m_highestTime = m_lastTime = time;
        m_lastArrival = m_raisedAt = now;
        return;
    }
    const auto stepBack = double(std::max<int64_t>(m_highestTime - time, 0));
    m_highestTime = std::max(m_highestTime, time);
    m_reorderDepth = std::max(stepBack, 0.995 * m_reorderDepth);

    // Stamps 40 ms apart that arrive 100 ms apart add 60 ms; one step counts for 10 s at most.
    const int64_t later =
        std::clamp((now - m_lastArrival) - (time - m_lastTime), -kLongestStep, kLongestStep);
    m_lateness = std::max(0.0, 0.995 * m_lateness + double(later));
    m_lastTime = time;
    m_lastArrival = now;

    if (peakFades) m_peak *= m_fading;
    if (m_lateness > m_peak) {
        m_peak = 0.95 * m_lateness;
        m_fading = kSlow;
        m_raisedAt = now;
    } else if (now - m_raisedAt > kPeakHolds) {
        // Not raised for 5 s, the peak loses 0.5 % a frame instead of 0.2 %.
        m_fading = kFast;
    }
    if (++m_updates % kLogEvery == 0)
        Log("[DEBUG] vdj-delay: [%.2f],[%.2f]\n", m_peak / kMs, m_reorderDepth / kMs);
}

void CVideoDelayEstimator::Preset(int64_t delay) {
    m_fading = kFast;
    m_lateness = m_peak = double(delay);
    Log("jitter -- [DEBUG] vdj-delay: %.0f\n", double(delay) / kMs);
}

}  // namespace AVE
