/*
 * Keeps a histogram of packet delays that slowly forgets, and takes the target from its 0.998
 * quantile. Update compares the steps of stamp and clock since the last packet, sums them into a
 * delay and counts its bin; a network change first blends in the detector's window, and delay
 * peaks can then raise the target. After each step the bins add up to m_mass, on which QuantileBin
 * relies.
 */
#include "engine/audio/delay_estimator.h"

#include <algorithm>
#include <numeric>

namespace AVE {
namespace {

constexpr int kStep = 1024;
constexpr int kStepMs = 20;
constexpr int64_t kMaxJumpMs = 4000;
constexpr uint32_t kOne = 16384;
constexpr uint32_t kFirstGrowth = 2 * kOne;
constexpr uint32_t kLastGrowth = 16466;  // half of the weight is forgotten in about 130 packets
constexpr uint32_t kQuantile = 16351;    // 0.998
constexpr uint32_t kMaxMass = 0x1FFFFFFF;

}  // namespace

void CDelayEstimator::Reset() {
    m_mass = 1u << 28;
    uint32_t others = 0;
    // Each bin starts with a quarter of the one before: 2^25 in bin 1, 2 in bin 13. Further on the
    // shift would yield 0 and then pass the width of the type.
    for (int i = 1; i < kBins; ++i) others += m_bins[i] = i < 14 ? (1u << 27) >> (2 * i) : 0;
    m_bins[0] = m_mass - others;
    m_growth = kFirstGrowth;
    m_restart = true;
    m_accumulated = 0;
    m_targetBins = 3;
    m_change.Restart();
}

void CDelayEstimator::SetFrameMs(int frameMs) {
    m_frameMs = std::max(frameMs, 1);
    m_peaks.SetFrameMs(m_frameMs);
}

void CDelayEstimator::SetBounds(int minMs, int maxMs) {
    m_minMs = minMs;
    m_maxMs = maxMs;
}

int CDelayEstimator::TargetMs() const {
    // When the bounds cross, the upper one wins.
    return std::min(std::max(m_minMs, RawTargetMs()), m_maxMs);
}

std::optional<int> CDelayEstimator::Update(int64_t stampMs, int64_t clockMs) {
    const int64_t stampStep = stampMs - m_lastStampMs;
    const int64_t clockStep = clockMs - m_lastClockMs;
    if (m_restart) {
        m_accumulated = 0;
        m_lastStampMs = stampMs;
        m_lastClockMs = clockMs;
        m_restart = false;
        return std::nullopt;
    }
    if (stampStep < -kMaxJumpMs || stampStep > kMaxJumpMs) {
        // The stray packet does not become the reference; the next one does.
        m_restart = true;
        return std::nullopt;
    }
    m_lastStampMs = stampMs;
    m_lastClockMs = clockMs;

    // Stamps 20 ms apart that come 60 ms apart give 2048, two bins.
    const int delay = int(std::clamp<int64_t>((clockStep - stampStep) * kStep / kStepMs,
                                              -kBins * kStep, (kBins - 1) * kStep));
    const int bin = Accumulate(delay);
    const bool changed = m_change.AddSample(bin, clockMs);
    if (changed) Blend(m_change.LastWindow());
    Count(bin);
    m_targetBins = QuantileBin();
    // A packet stamped before the last one tells nothing about peaks. The delay is rounded to the
    // nearest bin.
    if (stampStep >= 0 && m_peaks.Update((delay + kStep / 2) >> 10, m_targetBins, clockMs))
        m_targetBins = std::max(m_targetBins, m_peaks.Highest());
    return changed ? std::optional(RawTargetMs()) : std::nullopt;
}

// Adds a packet's delay against the one before to what is left of the earlier ones. Gives the bin.
int CDelayEstimator::Accumulate(int delay) {
    constexpr int kLeak = 1014;  // of 1024
    // About 1 % fades with each packet, and the floor of 0 keeps early packets from saving up
    // credit against later delays.
    m_accumulated = std::clamp(delay + ((m_accumulated * kLeak) >> 10), 0, (kBins - 1) * kStep);
    return (m_accumulated + kStep - 1) / kStep;
}

void CDelayEstimator::Blend(const CNetworkChangeDetector::Window& window) {
    // If the histogram adds up to `count`, the window gets twice the old mass while the old bins
    // keep half: four to one.
    const uint32_t weight = 2 * m_mass / window.count;
    if (weight == 0) return;
    for (int i = 0; i < kBins; ++i) m_bins[i] = weight * window.histogram[i] + m_bins[i] / 2;
    m_mass = std::accumulate(m_bins.begin(), m_bins.end(), 0u);
}

void CDelayEstimator::Count(int bin) {
    const uint32_t mass = uint32_t(uint64_t{m_mass} * m_growth >> 14);
    // The packet weighs what the mass grows by: at first as much as all before it, later about
    // half a percent.
    m_bins[bin] += mass - m_mass;
    m_mass = mass;
    m_growth -= (m_growth + 8 - kLastGrowth) >> 4;
    if (m_mass <= kMaxMass) return;
    m_mass /= 2;
    for (uint32_t& weight : m_bins) weight /= 2;
    // Halving rounds down, so bin 0 takes the remainder and the sum stays equal to m_mass.
    m_bins[0] += m_mass - std::accumulate(m_bins.begin(), m_bins.end(), 0u);
}

int CDelayEstimator::QuantileBin() const {
    const uint32_t wanted = uint32_t(uint64_t{m_mass} * kQuantile >> 14);
    uint32_t sum = 0;
    for (int i = 0; i < kBins; ++i)
        if ((sum += m_bins[i]) >= wanted) return i;
    return kBins - 1;
}

}  // namespace AVE
