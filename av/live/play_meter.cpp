/*
 * Keeps the last snapshot of the engine's running counters and judges a cycle by the difference
 * between two of them. Measure() replaces the snapshot on each call, and Totals() reports from the
 * same one. Restart() has to empty it whenever the engine begins to count anew, or new small
 * counts would be compared with old large ones.
 */
#include "av/live/play_meter.h"

#include "av/live/live_log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";

}  // namespace

void PlayMeter::Restart() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::ResetPlayState] chnIdx: %d", m_channel);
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
    // Copied first, because Read() overwrites m_last and the cycle is the difference between the
    // two.
    const AVE::PlayOutStatus before = m_last;
    Read();
    PlayQuality quality = MeasurePlayQuality(before, m_last, cycleMs, setting.GetPlayCalcParams());
    quality.audioBreakRate = m_breakRate.Add(nowSec, m_last.breakCount, cycleMs,
                                             setting.liveBreakSamplingDuration.Get());
    LogCycle(before, quality, cycleMs);
    return quality;
}

void PlayMeter::LogCycle(const AVE::PlayOutStatus& before, const PlayQuality& quality,
                         uint32_t cycleMs) const {
    const AVE::PlayOutStatus& now = m_last;
    // Scales a count of one cycle to a second: 30 frames in a cycle of 2000 ms give 30 * 1000 /
    // 2000 = 15 f/s.
    const auto perSec = [cycleMs](double count) { return count * 1000 / cycleMs; };
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::CheckPlayState], chnIdx: %d, bc: %d, tc: %d, af: %.2f f/s, vf: %.2f f/s, "
           "ab: %.2f bytes %.2f kb/s, vb: %.2f bytes %.2f kb/s, shbc: %u, rhbc: %u, vjf: %.2f f/s, "
           "ajf: %.2f f/s, vdf: %.2f f/s, adf: %.2f f/s",
           m_channel, now.breakCount - before.breakCount, now.totalCount - before.totalCount,
           perSec(now.audioFrames - before.audioFrames), quality.fps,
           now.audioBytes - before.audioBytes, quality.audioKbps,
           now.videoBytes - before.videoBytes, quality.videoKbps,
           unsigned(now.heartbeatsSent - before.heartbeatsSent),
           unsigned(now.heartbeatsReceived - before.heartbeatsReceived),
           perSec(now.videoJitterFrames - before.videoJitterFrames),
           perSec(now.audioJitterFrames - before.audioJitterFrames),
           perSec(now.videoDecodedFrames - before.videoDecodedFrames),
           perSec(now.audioDecodedFrames - before.audioDecodedFrames));
    if (quality.quality == kQualityDead)
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::CheckPlayState], chnIdx: %d, total bytes below 100 and heart beat "
               "count is 0, take it a Die",
               m_channel);
}

std::vector<TaskMsg> PlayMeter::Totals() {
    // A totalCount of 0 means the snapshot may lag behind, so the engine is asked once more. If
    // that read brings no bytes, the former snapshot is put back: with 5000 audio bytes from the
    // last cycle and 0 from the new read, 5000 is still reported.
    if (m_last.totalCount == 0) {
        const AVE::PlayOutStatus before = m_last;
        Read();
        if (!HasArrived()) m_last = before;  // the source is closed already
    }
    if (!HasArrived()) {
        TV_LOG(ESYSLOG_WARNING, "[PlayChannel::GetPlayoutState] NO PLAYOUT DATA STAT.");
        return {};
    }
    // These are sums since the start, not differences of a cycle. The jitter array is copied into
    // a vector, so the message doesn't depend on m_last.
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
