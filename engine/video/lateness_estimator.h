#pragma once

#include <array>
#include <cstdint>

namespace AVE {

// Learns how late packets come at worst, and so how long a jitter buffer should hold them. Counts
// lateness in steps of 20 ms up to 4 s, old packets less and less.
class CLatenessEstimator {
public:
    // `quantile`: the share of packets that should come within the target delay.
    explicit CLatenessEstimator(float quantile) : m_quantile(quantile) {}

    // The next packet begins anew.
    void Restart() { m_restart = true; }
    // A packet stamped `timeMs` came at `arrivalMs`. `peakFades` is set once a frame.
    void Update(int64_t timeMs, int64_t arrivalMs, bool peakFades = true);
    int TargetMs() const { return m_targetMs; }

private:
    const float m_quantile;
    bool m_restart = true;
    std::array<float, 200> m_histogram{};
    float m_forgetting = 0;
    float m_lateness = 0;
    float m_peak = 0;
    int64_t m_lastTimeMs = 0;
    int64_t m_lastArrivalMs = 0;
    int m_targetMs = 0;
};

}  // namespace AVE
