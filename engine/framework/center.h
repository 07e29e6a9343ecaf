#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "engine/framework/module_base.h"
#include "engine/framework/queue_thread.h"

namespace AVE {

// The clock centre: paces the mixed recording. Every 20 ms its thread "audio_timer" calls the
// engine context's sinks and mixers. What they mix comes back to input 0 (audio) and input 1
// (video), is stamped with the record clock and goes on to output 0 and output 1. Pictures may
// carry the time of the tick that they were made for.
// Audio comes back on "audio_timer", video on the video mixer's thread.
class CCenter : public CModuleBase {
public:
    CCenter() : CModuleBase("Center") {}
    ~CCenter() override { Uninit(); }

    int SetContext(CEngineContext* context) override;
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Init() override;
    int Start() override;
    // Returns when the last tick has ended.
    int Stop() override;
    int Uninit() override;

    // Pausing drops the mixed record's frames and stops its clock; going on advances it by one
    // tick. It runs from construction.
    void SetRecordRunning(bool running);
    // Units of 100 ns: 10000000 / frames a second.
    void SetVideoFramePeriod(int32_t period) { m_videoPeriod = period; }

    // Called first and last on every tick. Set them while the clock stands.
    int SetTickDelegate(MemberDelegate<int()> delegate);
    int SetAudioOutput(MemberDelegate<int()> delegate);

    // One tick, as the timer does it.
    void Tick();

private:
    int TimerLoop(int timer);
    int OnAudio(MediaFrame& frame);
    int OnVideo(MediaFrame& frame);

    CEngineContext* m_context = nullptr;
    ModulePin m_audioOutput;
    ModulePin m_videoOutput;
    MemberDelegate<int()> m_firstStep;
    MemberDelegate<int()> m_lastStep;
    std::atomic<bool> m_stop{false};
    std::atomic<int32_t> m_videoPeriod{10000000 / 15};

    std::mutex m_recordMutex;  // guards what follows
    int64_t m_clock = 0;       // units of 100 ns, as all times here; since Start
    int64_t m_recordClock = 0;
    bool m_recordRunning = true;
    int64_t m_lastVideoTime = 0;

    CWorkerThread m_thread;
};

}  // namespace AVE
