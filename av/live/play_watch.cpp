/*
 * Turns each cycle's measurement into a verdict on the current line and into news for the
 * application. Restart gives a line a fresh start when the engine gets it; Check then runs once
 * per cycle, and its answer tells the owner whether to retry. The record is shared with the owner:
 * the line's times and flags in it carry the state from one cycle to the next.
 */
#include "av/live/play_watch.h"

#include <utility>

#include "av/live/live_log.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";

}  // namespace

void PlayWatch::Restart(int64_t nowSec) {
    m_meter.Restart();
    LineInfo* const line = m_stream.GetCurrentLine();
    if (!line) return;
    line->hasBeenViable = false;
    // Gives the new line its time of grace: restarted at second 100 and without data, it gets None
    // up to 105 and NextLine from 106, since hasBeenViable is false.
    line->aliveTimeSec = nowSec;
    line->pickTimeSec = 0;
    line->failCount = 0;
}

LineRetry PlayWatch::Check(bool hasBegun, int64_t nowSec) {
    LineInfo* const line = m_stream.GetCurrentLine();
    if (!line) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::OnPlayQualityUpdate] NO PLAY LINE");
        return LineRetry::None;
    }
    PlayQuality quality = hasBegun ? m_meter.Measure(nowSec) : PlayQuality{.quality = kQualityDead};
    LineRetry retry = LineRetry::None;
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::OnPlayQualityUpdate], chnIdx: %d, quality: %d, state: %s, "
           "hasBeenViable:%s, bHasNotifyStarted:%s",
           m_stream.channelIndex, quality.quality, m_stateName(), BoolToString(line->hasBeenViable),
           BoolToString(m_stream.bHasNotifyStarted));
    if (quality.quality == kQualityDead) {
        // Dead is an inner level; the application hears of the worst instead. The retry below
        // depends on the line's times, not on this value or failCount.
        quality.quality = kQualityWorst;
        ++line->failCount;
        retry = GetLineRetryStrategy(*line, nowSec);
        TV_LOG(ESYSLOG_NOTICE,
               "[PlayChannel::OnPlayQualityUpdate], die count: %u, should retry: %s, retry current "
               "line: %s, ip: %s, type: %s",
               line->failCount, BoolToString(retry != LineRetry::None),
               BoolToString(retry == LineRetry::SameLine), line->ip.c_str(), line->type.c_str());
    } else {
        HandleData(*line, nowSec);
    }
    m_reports.NotifyQuality(quality);
    return retry;
}

void PlayWatch::HandleData(LineInfo& line, int64_t nowSec) {
    m_stream.isRestartAllowed = true;
    line.aliveTimeSec = nowSec;
    // Only the first data since Restart goes on from here; later cycles just renew aliveTimeSec.
    if (std::exchange(line.hasBeenViable, true)) return;
    if (m_stream.bHasNotifyStarted) return m_reports.NotifyLiveEvent(kPlayCameBack);
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::OnPlayQualityUpdate], %s first time play begin",
           m_stream.streamId.c_str());
    // Set before the callback, which runs at once and may end the play: set afterwards, it could
    // mark a record that no longer belongs to this play.
    m_stream.bHasNotifyStarted = true;
    m_reports.NotifyPlayState(kStateBegin);
}

void PlayWatch::ReportTotals() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::CollectPlayState], chnIdx: %d, play state: %s",
           m_stream.channelIndex, m_stateName());
    if (!m_stream.bHasNotifyStarted) return;
    // Filed under the record's eventSeq, so this has to run before the play's task is closed and
    // the record reset.
    if (auto totals = m_meter.Totals(); !totals.empty())
        m_reports.AddEvent("PlayStat", std::move(totals));
}

}  // namespace VUMO::AV
