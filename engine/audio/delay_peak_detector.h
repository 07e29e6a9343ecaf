#pragma once

#include <cstdint>
#include <deque>

namespace AVE {

// Remembers packets that came far later than most. Peaks that repeat within seconds will come
// again, so the buffer has to cover them.
class CDelayPeakDetector {
public:
    void SetFrameMs(int frameMs);
    // `delay` of a packet and the delay that covers most of them, in steps of 20 ms.
    // True: peaks repeat, and Highest() tells how high they are.
    bool Update(int delay, int usual, int64_t clockMs);
    int Highest() const;

private:
    struct Peak {
        int64_t periodMs;  // since the peak before
        int height;
    };
    void Note(int delay, int64_t clockMs);

    std::deque<Peak> m_peaks;
    int m_threshold = 4;
    bool m_anyPeak = false;
    int64_t m_lastPeakMs = 0;
};

}  // namespace AVE
