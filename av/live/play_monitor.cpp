// Watches a running play: once a cycle it judges what has arrived, reports it, and gives up lines
// that bring nothing.

#include "av/live/live_log.h"
#include "av/live/play_channel.h"
#include "av/settings/callback_center.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

// Tag of the log lines written here.
constexpr char kTag[] = "PlayChannel";
constexpr int kPlayRetrySuccess = 2;
constexpr int kPlayTempDisconnected = 5;

}  // namespace

void PlayChannel::StartMonitorPlay() {
    const uint32_t cycleMs = GetSetting().playQualityMonitorCycleMs.Get();
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::StartMonitorPlay] chnIdx: %d, cycle: %u", m_index,
           cycleMs);
    // The first cycle is measured against zero, so nothing of an earlier play enters its
    // difference.
    m_playOut = {};
    // The channel index serves as the timer's id, which OnTimer() compares and StopMonitorPlay()
    // needs to end it.
    SetTimer(cycleMs, unsigned(m_index), false);
}

void PlayChannel::StopMonitorPlay() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel:StopMonitorPlay] chnIdx: %d", m_index);
    KillTimer(unsigned(m_index));
    m_playOut = {};
}

void PlayChannel::OnTimer(unsigned id) {
    if (id == unsigned(m_index)) CheckPlayState();
}

void PlayChannel::CheckPlayState() {
    // Dead until measured. A cycle that passes before Started is therefore passed on as one
    // without data, which lets a start that hangs be counted against its line.
    PlayQuality quality{.quality = kQualityDead};
    if (IsState(PlayChannelState::Started)) {
        const Setting& setting = GetSetting();
        const uint32_t cycleMs = setting.playQualityMonitorCycleMs.Get();
        // The old counters are kept before the engine fills m_playOut again, since the quality
        // comes from the difference.
        const AVE::PlayOutStatus before = m_playOut;
        m_engine.Use("PlayChannel::CheckPlayState",
                     [&](auto& engine) { return engine.GetPlayOutStatus(m_index, &m_playOut); });
        quality = MeasurePlayQuality(before, m_playOut, cycleMs, setting.GetPlayCalcParams());
        quality.audioBreakRate = m_breakRate.Add(m_clock(), m_playOut.breakCount, cycleMs,
                                                 setting.liveBreakSamplingDuration.Get());
        TV_LOG(ESYSLOG_NOTICE,
               "[PlayChannel::CheckPlayState], chnIdx: %d, vf: %.2f f/s, ab: %.2f kb/s, vb: %.2f "
               "kb/s, quality: %d",
               m_index, quality.fps, quality.audioKbps, quality.videoKbps, quality.quality);
    }
    OnPlayQualityUpdate(quality);
}

void PlayChannel::OnPlayQualityUpdate(PlayQuality quality) {
    // A cycle can still arrive when the play has ended or waits for the stream list. The timer is
    // then stopped here and nothing is reported.
    if (!IsPlaying()) {
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::OnPlayQualityUpdate], but current state is %s, STOP MONITER",
               PlayStateName(int(m_state)));
        return StopMonitorPlay();
    }
    LineInfo* line = m_info.GetCurrentLine();
    if (!line) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::OnPlayQualityUpdate] NO PLAY LINE");
        return;
    }
    LineRetry retry = LineRetry::None;
    if (quality.quality == kQualityDead) {
        // Dead is used inside only; the application hears the worst quality instead.
        quality.quality = kQualityWorst;
        // While the channel waits for the network or for DNS, silence is not the line's fault and
        // doesn't raise its failCount.
        if (IsState(PlayChannelState::StartingEngine) || IsState(PlayChannelState::Started)) {
            // Counted before the strategy is asked, so its answer includes this cycle.
            ++line->failCount;
            retry = GetLineRetryStrategy(*line, m_clock());
            TV_LOG(ESYSLOG_NOTICE,
                   "[PlayChannel::OnPlayQualityUpdate], die count: %u, should retry: %s, ip: %s, "
                   "type: %s",
                   line->failCount, BoolToString(retry != LineRetry::None), line->ip.c_str(),
                   line->type.c_str());
        }
    } else {
        m_info.isRestartAllowed = true;
        line->aliveTimeSec = m_clock();
        // Read before the flag is set, so just the line's first cycle with data is announced. On
        // the first line of a play that gives BEGIN; on a second line after a retry,
        // bHasNotifyStarted is already true and kPlayRetrySuccess goes out instead.
        const bool isRecovered = !line->hasBeenViable;
        line->hasBeenViable = true;
        if (isRecovered && m_info.bHasNotifyStarted) {
            NotifyLiveEvent(kPlayRetrySuccess);
        } else if (isRecovered) {
            TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::OnPlayQualityUpdate], %s first time play begin",
                   m_info.streamId.c_str());
            m_info.bHasNotifyStarted = true;
            NotifyPlayState(kStateBegin);
        }
    }
    // The quality is captured by value because the report runs after this method has returned.
    PostReport([quality](const std::string& streamID) {
        GetCallbackCenter().OnPlayQulityUpdate(streamID.c_str(), quality);
    });
    // Comes last, since a retry may change the line or end the play, and the pointer held above
    // may then no longer fit.
    if (retry != LineRetry::None) RetryBadLine(retry);
}

// Needs a current line, which OnPlayQualityUpdate() has checked. Statistics and the disconnect
// report go out before RetryRecv(), while the state still describes the failed attempt.
void PlayChannel::RetryBadLine(LineRetry retry) {
    const Setting& setting = GetSetting();
    const LineInfo line = *m_info.GetCurrentLine();
    if (line.hasBeenViable) CollectPlayState();
    const bool hasNetwork = setting.IsNetworkConnected();
    // Without a network another line would fare no better, so the current one is kept even if the
    // strategy asks for a change; TryNewLine is then reported as false.
    const bool currentLine = retry == LineRetry::SameLine || !hasNetwork;
    AddEvent("BadPlayStat", {{"MoniterCycle", setting.playQualityMonitorCycleMs.Get()},
                             {"HasBeenViable", BoolToString(line.hasBeenViable)},
                             {"NoDataCount", line.failCount},
                             {"HasNetwork", BoolToString(hasNetwork)},
                             {"TryNewLine", BoolToString(!currentLine)}});
    NotifyLiveEvent(kPlayTempDisconnected);
    // When RetryRecv() returns false there is nothing left to wait for, and the play ends with an
    // error.
    if (!RetryRecv(currentLine)) EndWithError(kStateMediaServerNetworkError, "PlayQualityError");
}

void PlayChannel::CollectPlayState() {
    // A play whose BEGIN was never reported leaves no statistics.
    if (!m_info.bHasNotifyStarted) return;
    // The last cycle's counters are used if they hold any bytes: 4000 audio and 0 video need no
    // read, 0 and 0 ask the engine once more. If it has none either, no event is added.
    if (m_playOut.audioBytes + m_playOut.videoBytes == 0)
        m_engine.Use("PlayChannel::GetPlayoutState",
                     [&](auto& engine) { return engine.GetPlayOutStatus(m_index, &m_playOut); });
    if (m_playOut.audioBytes + m_playOut.videoBytes == 0) {
        TV_LOG(ESYSLOG_WARNING, "[PlayChannel::GetPlayoutState] NO PLAYOUT DATA STAT.");
        return;
    }
    AddEvent("PlayStat",
             {{"jitter_histogram", std::vector<uint32_t>(std::begin(m_playOut.audioJitter),
                                                         std::end(m_playOut.audioJitter))},
              {"breakCnt", m_playOut.breakCount},
              {"totalCnt", m_playOut.totalCount},
              {"afc", m_playOut.audioFrames},
              {"vfc", m_playOut.videoFrames},
              {"ab", m_playOut.audioBytes},
              {"vb", m_playOut.videoBytes}});
}

}  // namespace VUMO::AV
