/*
 * Keeps a smoothed delay and loss, which UpdateAndGrade turns into a grade. The first Update
 * starts both values from its sample; each one then passes through Smoothed::Add with a weight
 * that depends on the connection's age.
 */
#include "engine/net/net_quality_filter.h"

#include <cmath>

namespace AVE {

void CNetQualityFilter::Smoothed::Start(float sample) {
    value = average = sample;
    variance = 0;
}

void CNetQualityFilter::Smoothed::Add(float sample, float oldWeight) {
    constexpr float kMaxVariance = 5000;
    average = (average + sample) / 2;
    const float distance = average - value;
    variance = oldWeight * variance + (1 - oldWeight) * distance * distance;
    // With this cap the band is at most 3 * sqrt(5000), about 212, so a greater distance is
    // followed at once however restless the values were.
    if (variance > kMaxVariance) variance = kMaxVariance;
    const float spread = std::sqrt(variance);
    const float band = spread <= 10 ? 30 : 3 * spread;
    value = std::abs(distance) > band ? average : oldWeight * value + (1 - oldWeight) * average;
}

void CNetQualityFilter::Update(uint32_t now, int delayMs, uint8_t loss) {
    if (!m_started) {
        m_started = true;
        m_reference = now;
        m_delay.Start(delayMs);
        m_loss.Start(loss);
    }
    // Quick at first, then steady. The reference follows, so that the clock's wrap never makes an
    // old connection look new.
    const uint32_t elapsedMs = now - m_reference;
    const float oldWeight = elapsedMs < 10000 ? 0.6f : 0.9f;
    // Half an hour is left on the clock, well above the 10 seconds, so the steady weight stays in
    // force.
    if (elapsedMs >= 3600000) m_reference = now - 1800000;
    m_delay.Add(delayMs, oldWeight);
    m_loss.Add(loss, oldWeight);
}

NetQuality CNetQualityFilter::UpdateAndGrade(uint32_t now, int delayMs, uint8_t loss) {
    Update(now, delayMs, loss);
    return NetGradeFromDelayAndLoss(static_cast<int>(m_delay.value),
                                    static_cast<int>(m_loss.value));
}

}  // namespace AVE
