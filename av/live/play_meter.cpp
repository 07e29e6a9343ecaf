#include "av/live/play_meter.h"

#include "av/live/live_log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";

}  // namespace

void PlayMeter::Restart() {
    m_last = {};
    m_breakRate.Clear();
}

void PlayMeter::Read() {
    m_engine.Use("PlayChannel::GetPlayoutState",
                 [&](auto& engine) { return engine.GetPlayOutStatus(m_channel, &m_last); });
}

PlayQuality PlayMeter::Measure(int64_t nowSec) {
    const Setting& setting = GetSetting();
    const uint32_t cycleMs = setting.playQualityMonitorCycleMs.Get();
    const AVE::PlayOutStatus before = m_last;
    Read();
    PlayQuality quality = MeasurePlayQuality(before, m_last, cycleMs, setting.GetPlayCalcParams());
    quality.audioBreakRate = m_breakRate.Add(nowSec, m_last.breakCount, cycleMs,
                                             setting.liveBreakSamplingDuration.Get());
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::CheckPlayState], chnIdx: %d, vf: %.2f f/s, ab: %.2f kb/s, vb: %.2f kb/s, "
           "quality: %d",
           m_channel, quality.fps, quality.audioKbps, quality.videoKbps, quality.quality);
    return quality;
}

std::vector<TaskMsg> PlayMeter::Totals() {
    if (!HasArrived()) Read();
    if (!HasArrived()) {
        TV_LOG(ESYSLOG_WARNING, "[PlayChannel::GetPlayoutState] NO PLAYOUT DATA STAT.");
        return {};
    }
    return {{"jitter_histogram",
             std::vector<uint32_t>(std::begin(m_last.audioJitter), std::end(m_last.audioJitter))},
            {"breakCnt", m_last.breakCount},
            {"totalCnt", m_last.totalCount},
            {"afc", m_last.audioFrames},
            {"vfc", m_last.videoFrames},
            {"ab", m_last.audioBytes},
            {"vb", m_last.videoBytes}};
}

}  // namespace VUMO::AV
