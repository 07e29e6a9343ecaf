#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

#include "engine/audio/audio_break_detector.h"
#include "engine/audio/audio_decode_stage.h"
#include "engine/audio/audio_packet_buffer.h"
#include "engine/audio/delay_estimator.h"
#include "engine/audio/playout_level_controller.h"
#include "engine/audio/playout_statistics.h"
#include "engine/audio/time_scale_buffer.h"
#include "engine/framework/event_tracer.h"
#include "engine/framework/module_base.h"

namespace AVE {

// Turns the received sound of one play channel into a steady stream of PCM, 20 ms with every tick
// of the clock. It learns how much has to be held back for late packets, plays a little faster or
// slower to get there, and fills in for lost frames.
//
// Frames are decoded as soon as they are in order, on the source's thread; the tick, on the clock
// centre's thread, only decodes to fill gaps. While the stream pauses the output receives frames
// without payload, after its end nothing.
class CJitter : public CModuleBase {
public:
    // `clock` gives monotonic milliseconds.
    explicit CJitter(MemberDelegate<int64_t()> clock = {});

    int SetContext(CEngineContext* context) override;
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start() override;

    // Before Start:
    void SetChannelIndex(int index) { m_channel = index; }
    // Told the new delay in ms when the network became much better. On the source's thread.
    void SetNetworkChangeDelegate(MemberDelegate<void(int)> delegate) {
        m_networkChanged = std::move(delegate);
    }

    // Mode 1 changes speed gently, 0 normally, others leave it. `level`: the least delay in ms.
    int Configure(int mode, int level);
    // What Configure() may choose from; 0 to 4000 at first. `clearLevel` forgets what it chose.
    void SetLevelBounds(int lower, int upper, bool clearLevel);
    // Bounds of the delay in ms, 0 to 4000; an upper one of 0 is the highest.
    void SetLevelLimit(int min, int max);

    // Once a tick, after all channels have played: see CEngineContext::RaiseSharedDelay.
    void CollectLevel();
    // What played last: its time in the stream, units of 100 ns, and how fast it plays, as
    // CTimeScaleBuffer::Mode has it. False: nothing plays.
    bool GetPlayPosition(int64_t* time, int* mode) const;
    // The loudest sample since the last call, 0 to 32767. On the clock's thread.
    float TakeSoundLevel();
    PlayoutStatistics GetPlayOutStat();

private:
    enum class State { Idle, EndPending, Running };

    int OnData(MediaFrame& frame);
    int OnFormat(const MediaFormat& format);
    int OnCommand(const ModuleCommand& command);
    int OnTick();

    // Under the lock:
    void Reset(bool purge);
    void ResetBuffers(bool purge);
    std::optional<int> Learn(const MediaFrame& frame, CAudioPacketBuffer::PushResult result);
    void DecodeReady();
    void DecodeFrame(MediaFrame& frame);
    void ConcealFrame();
    void Trace(TraceEvent::Type type);
    void OnBreakBegins();
    void OnBreakEnds();

    // Of the tick:
    void EndStream();
    void Wait();
    void Steer();
    bool FillGap();
    void Rebuffer();
    void Play(const PcmBlock& block);
    void SendNothing();

    const MemberDelegate<int64_t()> m_clock;
    CEngineContext* m_context = nullptr;
    ModulePin m_output;
    int m_channel = -1;
    MemberDelegate<void(int)> m_networkChanged;
    CPlayoutCounters m_counters;
    CTimeScaleBuffer m_timeScale;

    std::mutex m_mutex;  // guards these, and every change of the state but the tick's own
    CAudioPacketBuffer m_packets;
    CAudioDecodeStage m_decoder;
    CDelayEstimator m_estimator;
    CAudioBreakDetector m_breaks;
    const void* m_sourceTag = nullptr;
    int m_concealBudget = 0;  // frames that may still be made up while none are there
    uint32_t m_packetCount = 0;
    int m_configuredLevel = 0;
    int m_lowerBound = 0;
    int m_upperBound = 4000;

    std::atomic<State> m_state{State::Idle};
    std::atomic<bool> m_buffering{true};
    std::atomic<bool> m_restartLevel{true};
    std::atomic<bool> m_ultraLowLatency{false};
    std::atomic<int> m_rawTargetMs{80};
    std::atomic<int64_t> m_playedMs{0};  // the estimator's clock
    std::atomic<bool> m_hasOutput{false};
    std::atomic<int64_t> m_lastOutTime{0};

    // Of the clock's thread:
    CPlayoutLevelController m_level;
    int m_lastOutRate = -1;
    int m_lastOutChannels = -1;
    float m_decayedPeak = 0;
    float m_peakHold = 0;
};

}  // namespace AVE
