#pragma once

#include <array>
#include <cstdint>

namespace AVE {

// The rate of what arrived in the last two seconds, and in shorter times. "now" is in ms and
// never goes back.
class CRateWindow {
public:
    static constexpr int kSlotMs = 8;
    static constexpr int kSlots = 250;

    void Add(int bits, int64_t now);
    // Over the last 2 s, or since the first packet. kbit/s.
    double Rate() const;
    // Over the last slots; -1 when the first packet is not that long ago.
    double Rate(int slots) const;
    int ElapsedMs() const { return m_elapsedMs; }  // since the first packet, at most 2000

private:
    std::array<int, kSlots> m_bits{};
    int64_t m_newest = -1;  // number of the newest slot
    int64_t m_begin = 0;
    int m_elapsedMs = 0;
    int64_t m_sum = 0;
};

}  // namespace AVE
