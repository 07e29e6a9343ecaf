// How well a stream arrives, judged from the engine's counters once per monitor cycle. No thread.
#pragma once

#include <cstdint>
#include <deque>

#include "av/settings/setting_tunables.h"
#include "engine/control/engine.h"
#include "tivora/av_types.h"

namespace VUMO::AV {

inline constexpr int kQualityWorst = 3;
inline constexpr int kQualityDead = 4;  // no data; reported as the worst

// The cycle between two readings. The break rate is left 0.
PlayQuality MeasurePlayQuality(const AVE::PlayOutStatus& before, const AVE::PlayOutStatus& after,
                               uint32_t cycleMs, const PlayCalcParams& params);

// Audio breaks a minute, over a sliding window that begins with each engine start.
class BreakRate {
public:
    // breakCount: all breaks since the engine start.
    double Add(int64_t nowSec, int breakCount, uint32_t cycleMs, uint32_t windowSec);
    void Clear() { m_samples.clear(); }

private:
    struct Sample {
        int64_t timeSec;
        int breakCount;
        double rate;
    };
    std::deque<Sample> m_samples;  // as many as cycles fit into the window
};

}  // namespace VUMO::AV
