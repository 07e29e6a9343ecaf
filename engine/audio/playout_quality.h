#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

#include "engine/audio/playout_level_controller.h"

namespace AVE {

// Rates what a listener heard in the last three seconds, from 100 to 500, by the losses and breaks
// in them. Times are monotonic milliseconds.
class CPlayoutQuality {
public:
    void Clear();
    void SetLevel(int bufferedMs, PlayoutDecision decision);
    void RecordLoss(int64_t nowMs);
    // `startMs`: the first loss of the break, which identifies it.
    void BeginBreak(int64_t startMs, int64_t nowMs);
    void EndBreak(int64_t startMs, int64_t nowMs);
    int ComputeScore(int64_t nowMs);

private:
    struct Break {
        int64_t startMs;
        int64_t durationMs;
        bool open;
        int64_t EndMs() const { return startMs + durationMs; }
    };
    void Forget(int64_t beforeMs);
    int ScoreWithoutLoss() const;

    std::deque<int64_t> m_losses;
    std::deque<Break> m_breaks;
    int m_bufferedMs = 0;
    PlayoutDecision m_decision = PlayoutDecision::InRange;
};

}  // namespace AVE
