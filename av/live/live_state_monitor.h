// Keeps a copy of the engine's counters for each play channel, and the timers to look at them. On
// "mt". The plays themselves are watched by their channels (play_watch.h).
#pragma once

#include <vector>

#include "av/live/engine_owner.h"
#include "base/timer.h"

namespace VUMO::AV {

// Nothing is told yet.
class ILiveStateMonitorCallback {
protected:
    ~ILiveStateMonitorCallback() = default;
};

class LiveStateMonitor : private CVUMOTimer {
public:
    LiveStateMonitor(EngineOwner& engine, int playChannelCount)
        : m_engine(engine), m_channelCount(playChannelCount) {}

    bool Init();
    void Uninit();
    void SetCallback(ILiveStateMonitorCallback* callback) { m_callback = callback; }

    void StartMonitorPublish();
    void StopMonitorPublish();
    // These answer whether there is such a channel.
    bool StartMonitorPlay(int channel);
    bool StopMonitorPlay(int channel);
    void ResetPlayState(int channel);

    // What has arrived on the channel since the engine's start. False: nothing, or no such channel.
    bool GetPlayoutStat(int channel, AVE::PlayOutStatus& out);

private:
    void OnTimer(unsigned) override {}
    bool Has(int channel) const { return channel >= 0 && channel < m_channelCount; }

    EngineOwner& m_engine;
    const int m_channelCount;
    ILiveStateMonitorCallback* m_callback = nullptr;
    std::vector<AVE::PlayOutStatus> m_plays;  // empty before Init()
};

}  // namespace VUMO::AV
