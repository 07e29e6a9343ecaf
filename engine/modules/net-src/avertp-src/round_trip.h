#pragma once

#include <array>
#include <cstdint>

namespace AVE {

// A smoothed time with its deviation. A value far outside is taken over at once.
struct SmoothedMs {
    float valueMs = -1;  // none yet
    float variance = 0;
    float deviationMs = 0;

    // "memory", below 1, is how much of the old value stays; "steadyMs" the deviation up to which
    // the gate keeps its least width.
    void Update(int sampleMs, float memory, float steadyMs, float leastGateMs);
};

// Round trips to the server and losses, as the heartbeat measures them.
class CRoundTrip {
public:
    void Reset() { *this = {}; }
    void Add(int rttMs, uint8_t loss, uint32_t now);

    int LastMs() const { return m_lastMs; }
    const SmoothedMs& Smoothed() const { return m_smoothed; }
    uint32_t Samples() const { return m_samples; }

    // Samples within 0-19, 20-39, 40-59, 60-79, 80-99, 100-199, 200-299, 300-399, 400-499, 500-799
    // and from 800 ms; and with a loss of 0, 1-2, 3-12, 13-25, 26-38, 39-76, 77-127 and from 128.
    using TimeHistogram = std::array<uint32_t, 11>;
    using LossHistogram = std::array<uint32_t, 8>;
    const TimeHistogram& Times() const { return m_times; }
    const LossHistogram& Losses() const { return m_losses; }

private:
    int m_lastMs = 0;
    SmoothedMs m_smoothed;
    uint32_t m_samples = 0;
    uint32_t m_firstSample = 0;
    bool m_settled = false;  // the first ten seconds are over
    TimeHistogram m_times{};
    LossHistogram m_losses{};
};

// How long packets take to come, from the heartbeat's round trips and from how much later or
// earlier than expected the packets between them arrive.
class CArrivalDelayEstimator {
public:
    void Clear() { *this = {}; }
    // "sentMs" is the sender's clock.
    void Update(uint32_t sentMs, uint32_t now, const CRoundTrip& roundTrip);
    const SmoothedMs& Delay() const { return m_delay; }

private:
    bool m_started = false;
    uint32_t m_lastSent = 0;
    uint32_t m_lastArrival = 0;
    int m_backwards = 0;
    int m_currentMs = 0;
    uint32_t m_roundTrips = 0;
    SmoothedMs m_delay;
};

}  // namespace AVE
