#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/audio/delay_peak_detector.h"
#include "engine/audio/network_change_detector.h"

namespace AVE {

// Learns from when packets come how much sound has to be held back so that 99.8 % of them come in
// time. Its clock is the play-out: milliseconds of sound played, which stand still while nothing
// plays.
class CDelayEstimator {
public:
    CDelayEstimator() { Reset(); }

    // Forgets what it learned.
    void Reset();
    // Keeps it; the next packet only marks a new beginning.
    void Restart() { m_restart = true; }
    void SetFrameMs(int frameMs);
    void SetBounds(int minMs, int maxMs);
    int MinMs() const { return m_minMs; }
    int MaxMs() const { return m_maxMs; }

    // A packet stamped `stampMs` came. Gives the new delay when the network became much better.
    std::optional<int> Update(int64_t stampMs, int64_t clockMs);

    int RawTargetMs() const { return m_frameMs + 20 * m_targetBins; }
    int TargetMs() const;

private:
    static constexpr int kBins = CNetworkChangeDetector::kBins;

    int Accumulate(int delay);
    void Blend(const CNetworkChangeDetector::Window& window);
    void Count(int bin);
    int QuantileBin() const;

    // Weights of delays in steps of 20 ms; the newest packets weigh most.
    std::array<uint32_t, kBins> m_bins;
    uint32_t m_mass;
    uint32_t m_growth;  // of the mass with each packet, 16384 is 1

    bool m_restart;
    int64_t m_lastStampMs = 0;
    int64_t m_lastClockMs = 0;
    int m_accumulated;  // delay, 1024 is one step

    CDelayPeakDetector m_peaks;
    CNetworkChangeDetector m_change;
    int m_frameMs = 20;
    int m_targetBins;
    int m_minMs = 0;
    int m_maxMs = 4000;
};

}  // namespace AVE
