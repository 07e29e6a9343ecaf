#pragma once

#include <cstdint>

namespace AVE {

// Learns how late a stream's video comes at worst. All times are in units of 100 ns.
class CVideoDelayEstimator {
public:
    // The next frame begins anew.
    void Restart() { m_restart = true; }
    // A frame stamped `time`, or a piece of one, came at `now`. `peakFades` is set once a frame.
    void Update(int64_t time, int64_t now, bool peakFades);
    // Somebody else measured the delay of the same network.
    void Preset(int64_t delay);

    int64_t Peak() const { return int64_t(m_peak); }
    // How far times stepped back lately.
    int64_t ReorderDepth() const { return int64_t(m_reorderDepth); }

private:
    bool m_restart = true;
    double m_fading = kSlow;
    double m_lateness = 0;
    double m_peak = 0;
    double m_reorderDepth = 0;
    int64_t m_highestTime = 0;
    int64_t m_lastTime = 0;
    int64_t m_lastArrival = 0;
    int64_t m_raisedAt = 0;
    uint32_t m_updates = 0;

    static constexpr double kSlow = 0.998;
    static constexpr double kFast = 0.995;
};

}  // namespace AVE
