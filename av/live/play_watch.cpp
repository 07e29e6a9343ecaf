#include "av/live/play_watch.h"

#include <utility>

#include "av/live/live_log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";

}  // namespace

void PlayWatch::Restart(int64_t nowSec) {
    m_meter.Restart();
    LineInfo* const line = m_stream.GetCurrentLine();
    if (!line) return;
    line->hasBeenViable = false;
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
    if (quality.quality == kQualityDead) {
        quality.quality = kQualityWorst;
        ++line->failCount;
        retry = GetLineRetryStrategy(*line, nowSec);
    } else {
        HandleData(*line, nowSec);
    }
    m_reports.NotifyQuality(quality);
    return retry;
}

void PlayWatch::HandleData(LineInfo& line, int64_t nowSec) {
    m_stream.isRestartAllowed = true;
    line.aliveTimeSec = nowSec;
    if (std::exchange(line.hasBeenViable, true)) return;
    if (m_stream.bHasNotifyStarted) return m_reports.NotifyLiveEvent(PlayReports::kRetrySuccess);
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::OnPlayQualityUpdate], %s first time play begin",
           m_stream.streamId.c_str());
    m_stream.bHasNotifyStarted = true;
    m_reports.NotifyPlayState(kStateBegin);
}

void PlayWatch::ReportTotals() {
    if (!m_stream.bHasNotifyStarted) return;
    if (auto totals = m_meter.Totals(); !totals.empty())
        m_reports.AddEvent("PlayStat", std::move(totals));
}

}  // namespace VUMO::AV
