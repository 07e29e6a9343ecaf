// Reads the engine's counters of one play and judges, cycle by cycle, how the stream arrives.
// On "mt".
#pragma once

#include <cstdint>
#include <vector>

#include "av/live/engine_owner.h"
#include "av/live/play_quality.h"
#include "kernel/module/datacollector/task_info.h"

namespace VUMO::AV {

class PlayMeter {
public:
    PlayMeter(EngineOwner& engine, int channel) : m_engine(engine), m_channel(channel) {}

    // The engine counts from 0 again.
    void Restart();

    // The cycle since the last call.
    PlayQuality Measure(int64_t nowSec);
    // Everything since the engine's start, for the statistics: of a stream that is only recorded up
    // to now, of one that is mixed up to the last cycle. Empty: nothing has arrived.
    std::vector<TaskMsg> Totals();
    const AVE::PlayOutStatus& Last() const { return m_last; }

private:
    void Read();
    void LogCycle(const AVE::PlayOutStatus& before, const PlayQuality& quality,
                  uint32_t cycleMs) const;
    bool HasArrived() const { return m_last.audioBytes + m_last.videoBytes != 0; }

    EngineOwner& m_engine;
    const int m_channel;
    AVE::PlayOutStatus m_last;
    BreakRate m_breakRate;
};

}  // namespace VUMO::AV
