/*
 * Turns packet arrival times into a target delay. Each Update adds to a running lateness, counts
 * it in a fading histogram and takes the first step at which the share of packets reaches the
 * quantile, capped by a fading peak. Every call is measured against the one before, so order
 * matters.
 */
#include "engine/video/lateness_estimator.h"

#include <algorithm>
#include <numeric>

namespace AVE {
namespace {
constexpr int kBinMs = 20;
constexpr float kDecay = 0.998f;
constexpr float kForgettingAtStart = 0.02f;
constexpr float kForgettingFloor = 0.001f;
}  // namespace

void CLatenessEstimator::Update(int64_t timeMs, int64_t arrivalMs, bool peakFades) {
    if (m_restart) {
        m_restart = false;
        m_forgetting = kForgettingAtStart;
        m_lastTimeMs = timeMs;
        m_lastArrivalMs = arrivalMs;
        m_histogram.fill(0);
        m_histogram[0] = 1;
        m_lateness = m_peak = 0;
        m_targetMs = 0;
    }
    // Stamped 20 ms apart but arriving 50 ms apart: 30 ms later.
    const int64_t later = (arrivalMs - m_lastArrivalMs) - (timeMs - m_lastTimeMs);
    const float longest = float(kBinMs * (m_histogram.size() - 1));
    m_lateness = std::clamp(m_lateness * kDecay + float(later), 0.f, longest);
    m_lastArrivalMs = arrivalMs;
    m_lastTimeMs = timeMs;

    if (peakFades) m_peak *= kDecay;
    if (m_peak < m_lateness) m_peak = 0.95f * m_lateness;

    m_forgetting -= (m_forgetting - kForgettingFloor) / 16;
    for (float& bin : m_histogram) bin *= 1 - m_forgetting;
    // Puts back what fading took, so the bins keep adding up to 1.
    m_histogram[size_t(m_lateness) / kBinMs] +=
        1 - std::accumulate(m_histogram.begin(), m_histogram.end(), 0.f);

    float sum = 0;
    size_t bin = 0;
    for (; bin < m_histogram.size(); ++bin) {
        sum += m_histogram[bin];
        if (sum >= m_quantile) break;
    }
    m_targetMs = std::min(int(m_peak), int(bin) * kBinMs);
}

}  // namespace AVE
