#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace AVE {

// Learns how late packets come that were overtaken on their way, from a histogram that forgets
// the old ones.
class CReorderEstimator {
public:
    void Reset();
    // Give it first transmissions only. "timeMs" is the sender's clock, "now" ours.
    void Update(uint32_t timeMs, uint32_t now);
    // Nine of ten packets that are late at all come within this time.
    int WaitMs() const { return m_waitMs; }

private:
    static constexpr int kBucketMs = 20;
    void Halve();

    std::array<uint32_t, 100> m_buckets{};
    uint32_t m_total = 0;
    std::optional<uint32_t> m_newestMs;  // none before the first packet
    uint32_t m_lastUpdate = 0;
    uint32_t m_growth = 0;  // of the total with each packet; 16384 is 1
    int m_waitMs = 0;
};

}  // namespace AVE
