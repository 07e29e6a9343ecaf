#pragma once

#include <cstdint>

namespace AVE {

// Tells when a channel's sound breaks: several frames in a row are lost, for longer than a set
// time. It ends after several good ones. Times are monotonic milliseconds.
class CAudioBreakDetector {
public:
    void SetThreshold(int ms) { m_thresholdMs = ms; }
    void SetFrameMs(int frameMs);
    // Lost frames so far don't count any more; an open break stays.
    void ForgetRun();

    // True: a break begins, with the first frame lost at BeginMs().
    bool OnLoss(int64_t nowMs);
    // The same, for the time in which nothing is expected to come.
    bool OnWaiting(int64_t nowMs);
    // True: the break ends.
    bool OnFrame();
    // Ends it in any case. False: there was none.
    bool End();

    int64_t BeginMs() const { return m_beginMs; }

private:
    bool CheckBegin(int64_t nowMs);

    int m_thresholdMs = -1;
    int m_lossesToBegin = 2;
    int m_framesToEnd = 1;
    int m_lost = 0;  // in a row
    int m_good = 0;
    bool m_inBreak = false;
    int64_t m_beginMs = 0;
};

}  // namespace AVE
