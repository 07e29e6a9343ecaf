/*
 * Smooths round trips and estimates the delay of packets between them. CRoundTrip feeds each
 * sample to SmoothedMs and to two histograms. CArrivalDelayEstimator starts from its latest value
 * and then adds how much the gaps between arrivals differ from those between sendings.
 */
#include "engine/modules/net-src/avertp-src/round_trip.h"

#include <algorithm>
#include <cmath>

#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

// The index of the last bound that the value reaches.
template <size_t N>
size_t Bucket(const int (&bounds)[N], int value) {
    // 150 lies before the bound 200 at index 6, so it lands in bucket 5. Values below the first
    // bound go to bucket 0.
    const auto next = std::upper_bound(std::begin(bounds), std::end(bounds), value);
    return std::max<int>(static_cast<int>(next - std::begin(bounds)) - 1, 0);
}

// The number of bounds must match the sizes of the histograms in the class.
constexpr int kTimes[] = {0, 20, 40, 60, 80, 100, 200, 300, 400, 500, 800};
constexpr int kLosses[] = {0, 1, 3, 13, 26, 39, 77, 128};

}  // namespace

void SmoothedMs::Update(int sampleMs, float memory, float steadyMs, float leastGateMs) {
    constexpr float kMaxVariance = 5000;
    if (valueMs < 0) valueMs = static_cast<float>(sampleMs);
    const float off = static_cast<float>(sampleMs) - valueMs;
    variance = std::min(memory * variance + (1 - memory) * off * off, kMaxVariance);
    deviationMs = std::sqrt(variance);
    // The deviation already includes this sample. With memory 0.9 and no variance before, a step
    // of 50 gives a deviation of about 15.8 and a gate of about 47, so the value jumps the whole
    // way.
    const float gate = deviationMs > steadyMs ? 3 * deviationMs : leastGateMs;
    valueMs += std::abs(off) > gate ? off : (1 - memory) * off;
}

void CRoundTrip::Add(int rttMs, uint8_t loss, uint32_t now) {
    constexpr int kSettleMs = 10000;
    if (m_samples == 0) m_firstSample = now;
    if (ElapsedMs(m_firstSample, now) >= kSettleMs) m_settled = true;
    ++m_samples;
    m_lastMs = rttMs;
    // Less memory in the first ten seconds lets the value settle faster.
    m_smoothed.Update(rttMs, m_settled ? 0.9F : 0.6F, 10, 30);
    ++m_times[Bucket(kTimes, rttMs)];
    ++m_losses[Bucket(kLosses, loss)];
}

void CArrivalDelayEstimator::Update(uint32_t sentMs, uint32_t now, const CRoundTrip& roundTrip) {
    constexpr int kMaxBackwardsMs = 500;
    constexpr int kMaxBackwards = 10;
    // A changed sample count reveals a new round trip.
    const bool measured = roundTrip.Samples() != m_roundTrips;
    if (measured) {
        m_currentMs = roundTrip.LastMs();
        m_delay.valueMs = roundTrip.Smoothed().valueMs;
        m_roundTrips = roundTrip.Samples();
    }
    const int sentStep = m_started ? ElapsedMs(m_lastSent, sentMs) : 0;
    if (sentStep < -kMaxBackwardsMs) {
        if (++m_backwards > kMaxBackwards) m_started = false;  // another clock
        return;
    }
    m_backwards = 0;
    if (sentStep < 0) return;
    const int arrivalStep = m_started ? ElapsedMs(m_lastArrival, now) : 0;
    m_started = true;
    m_lastSent = sentMs;
    m_lastArrival = now;
    // The new round trip stands as it is; the times stored above serve the next packet.
    if (measured) return;
    constexpr int64_t kMaxDelayMs = 60000;
    // Sent 20 ms apart but arriving 35 ms apart, packets raise a delay of 100 to 115.
    m_currentMs = static_cast<int>(
        std::clamp<int64_t>(int64_t{arrivalStep} - sentStep + m_currentMs, 0, kMaxDelayMs));
    m_delay.Update(m_currentMs, 0.98F, 15, 45);
}

}  // namespace AVE
