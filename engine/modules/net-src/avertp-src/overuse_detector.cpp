/*
 * Judges whether a link is over-used from how much further apart data arrives than it was sent.
 * Update clips a lone outlier, then a Kalman filter splits the delay step into a part that grows
 * with the length and an offset, which is compared with a moving threshold. The order matters:
 * Judge needs the offset just filtered, AdaptThreshold needs the new verdict, and Filter works
 * with the verdict of the previous call.
 */
#include "engine/modules/net-src/avertp-src/overuse_detector.h"

#include <algorithm>
#include <cmath>

namespace AVE {
namespace {

constexpr int kMaxSteps = 1000;
constexpr int64_t kHalfHourMs = 1800000;
constexpr double kOffsetNoise = 0.001;

// What stays of an average after this time when "perFrame" stays after a frame of 30 a second.
double Memory(double perFrame, int elapsedMs) {
    // 100 ms make the exponent 3, so 0.9 leaves 0.729. A negative time counts as 0 and leaves an
    // average unchanged.
    return std::pow(perFrame, std::max(elapsedMs, 0) * 0.03);
}

}  // namespace

void COveruseDetector::Update(int sentStepMs, int arrivalStepMs, int lengthStep, int64_t now,
                              uint8_t loss) {
    // Dated back so that even the first outlier can be clipped.
    if (m_steps == 0) m_outlierTime = now - kHalfHourMs;
    m_steps = std::min(m_steps + 1, kMaxSteps);
    Filter(sentStepMs, ClampOutlier(double{1} * arrivalStepMs - sentStepMs, now), lengthStep);
    Judge(sentStepMs);
    AdaptThreshold(now, loss);
}

// A single late packet on a calm link says little.
double COveruseDetector::ClampOutlier(double delayStep, int64_t now) {
    constexpr int kPauseMs = 2000;
    const double deviation = std::sqrt(m_stepVariance);
    // With a deviation of 5, a step of 150 exceeds the floor of 100 and shrinks to 30. Another one
    // within 2 s passes whole, so a lasting delay still gets through.
    if (std::abs(delayStep) > std::max(6 * deviation, 100.0) && deviation < 30 &&
        now - m_outlierTime > kPauseMs) {
        delayStep = std::copysign(6 * deviation, delayStep);
        m_outlierTime = now;
    }
    m_stepMean = 0.99 * m_stepMean + 0.01 * delayStep;
    m_stepVariance = 0.99 * m_stepVariance + 0.01 * std::pow(delayStep - m_stepMean, 2);
    return delayStep;
}

void COveruseDetector::Filter(int sentStepMs, double delayStep, int lengthStep) {
    auto& e = m_covariance;
    e[0][0] += 1e-13;
    e[1][1] += kOffsetNoise;
    const double residual = delayStep - lengthStep * m_slope - m_offset;
    // Once the offset is on its way back to normal, the added uncertainty lets the filter follow
    // it faster.
    if ((m_usage == kOver && m_offset < m_lastOffset) ||
        (m_usage == kUnder && m_offset > m_lastOffset))
        e[1][1] += 10 * kOffsetNoise;
    // Learned in the normal state only, so that delay from a filling queue isn't taken for noise.
    if (m_usage == kNormal) UpdateNoise(residual, sentStepMs);

    const double h[2] = {static_cast<double>(lengthStep), 1};
    const double eh[2] = {e[0][0] * h[0] + e[0][1] * h[1], e[1][0] * h[0] + e[1][1] * h[1]};
    const double scale = m_noiseVariance + h[0] * eh[0] + h[1] * eh[1];
    const double gain[2] = {eh[0] / scale, eh[1] / scale};
    const double left[2][2] = {{1 - gain[0] * h[0], -gain[0] * h[1]},
                               {-gain[1] * h[0], 1 - gain[1] * h[1]}};
    // A copy is needed because the loop overwrites the matrix while still reading the former
    // values.
    const double old[2][2] = {{e[0][0], e[0][1]}, {e[1][0], e[1][1]}};
    for (int r = 0; r < 2; ++r)
        for (int c = 0; c < 2; ++c) e[r][c] = left[r][0] * old[0][c] + left[r][1] * old[1][c];
    m_lastOffset = m_offset;
    m_slope += gain[0] * residual;
    m_offset += gain[1] * residual;
}

void COveruseDetector::UpdateNoise(double residual, int sentStepMs) {
    const double limit = 3 * std::sqrt(m_noiseVariance);
    residual = std::clamp(residual, -limit, limit);
    const double beta = Memory(m_steps > 300 ? 0.998 : 0.99, sentStepMs);
    m_noiseMean = beta * m_noiseMean + (1 - beta) * residual;
    m_noiseVariance =
        std::max(500.0, beta * m_noiseVariance + (1 - beta) * std::pow(residual - m_noiseMean, 2));
}

void COveruseDetector::Judge(int sentStepMs) {
    const double c = Memory(0.9, sentStepMs);
    m_offsetMean = c * m_offsetMean + (1 - c) * m_offset;
    m_offsetVariance = c * m_offsetVariance + (1 - c) * std::pow(m_offset - m_offsetMean, 2);
    const double deviation = std::sqrt(m_offsetVariance);
    m_smoothedOffset =
        c * m_smoothedOffset +
        (1 - c) * std::clamp(m_offset, m_offsetMean - deviation, m_offsetMean + deviation);

    if (m_smoothedOffset > m_threshold && m_offset > m_threshold) {
        ++m_overCount;
        // One crossing is not enough: it takes a second in a row with the offset still rising.
        // Until then the verdict stays as it was.
        if (m_overCount > 1 && m_offset > m_lastOffset) m_usage = kOver;
    } else {
        m_overCount = 0;
        m_usage = m_smoothedOffset < -m_threshold ? kUnder : kNormal;
    }
}

void COveruseDetector::AdaptThreshold(int64_t now, uint8_t loss) {
    constexpr int kHeavyLoss = 77;
    if (m_thresholdTime < 0) m_thresholdTime = now;
    // A pause counts as at most 100 ms, which keeps it from swinging the threshold.
    const auto elapsedMs = static_cast<double>(std::min<int64_t>(now - m_thresholdTime, 100));
    m_thresholdTime = now;
    if (m_usage == kOver && loss > kHeavyLoss) {
        m_threshold = 0.1;
        return;
    }
    // Far outside, it is no matter of the threshold.
    if (std::abs(m_offset) > m_threshold + 0.1 || m_offset < -m_threshold) return;
    // The threshold climbs fast during over-use and drifts slowly otherwise. Over-used at 0.2 with
    // an offset of 0.25, it gains 0.01 in 50 ms.
    const double speed = m_offset > m_threshold && m_usage == kOver ? 0.004 : 6e-5;
    m_threshold += speed * (std::abs(m_offset) - m_threshold) * elapsedMs;
    m_threshold = std::clamp(m_threshold, 0.1, 0.5);
}

}  // namespace AVE
