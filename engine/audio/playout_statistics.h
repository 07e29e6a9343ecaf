#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "engine/audio/playout_quality.h"

namespace AVE {

// How the play-out of one channel's sound goes. Counters run from the begin of the stream.
struct PlayoutStatistics {
    int32_t outputBlocks = 0;                   // of 20 ms
    double outputRate = 0;                      // a second
    std::array<int32_t, 20> targetHistogram{};  // delays wanted: 10 x 100 ms, then 10 x 500 ms
    int32_t breakCount = 0;
    int32_t playingTicks = 0;
    int32_t jitterScore = 0;  // 10, all delays below 500 ms, to -10
    int32_t targetLevelMs = 0;
    int32_t qualityScore = -1;  // see CPlayoutQuality; -1 while nothing plays
    int32_t decodedFrames = 0;
    double decodedRate = 0;
};

// Counts what PlayoutStatistics tells. Any thread.
class CPlayoutCounters {
public:
    // The stream begins or ends.
    void Restart(int64_t nowMs);
    void ClearQuality();

    void CountTargetLevel(int ms);
    void CountTick(int bufferedMs, PlayoutDecision decision);
    void CountBlock(int64_t nowMs);
    // True for the first frame of the stream.
    bool CountDecodedFrame();
    void RecordLoss(int64_t nowMs);
    void BeginBreak(int64_t startMs, int64_t nowMs);
    void EndBreak(int64_t startMs, int64_t nowMs);

    // Rates and the jitter score are renewed once a second at most.
    PlayoutStatistics Get(int64_t nowMs, bool running);

private:
    int JitterScore() const;

    std::mutex m_mutex;
    PlayoutStatistics m_now;
    PlayoutStatistics m_snapshot;
    int64_t m_snapshotMs = 0;
    CPlayoutQuality m_quality;
};

}  // namespace AVE
