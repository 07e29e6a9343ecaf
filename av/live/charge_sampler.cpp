/*
 * Samples what is being played and hands it to the speed logger. Init() ties the timer to "mt" and
 * listens for the cycle; from then on the timer asks m_look for the present state.
 */
#include "av/live/charge_sampler.h"

#include <algorithm>

#include "av/live/live_log.h"
#include "av/settings/av_signals.h"
#include "base/task_io.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"
#include "tivora/av_types.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LiveShow";
constexpr unsigned kTimer = 1;

}  // namespace

void ChargeSampler::Init() {
    SetTask(GetMainTask());
    GetAVSignals().ChargeInfoReportCycleDidChange.connect(this,
                                                          &ChargeSampler::HandleCycleDidChange);
}

void ChargeSampler::Uninit() {
    GetAVSignals().ChargeInfoReportCycleDidChange.disconnect(this);
    KillTimer(kTimer);
}

void ChargeSampler::HandleCycleDidChange(unsigned seconds) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::HandleChargeInfoReportCycleDidChange] cycle: %us",
           seconds);
    KillTimer(kTimer);
    // A cycle of 5 seconds sets 5000 ms; 0 leaves the timer stopped. The old one is killed first,
    // so that two paces don't mix.
    if (seconds != 0) SetTimer(seconds * 1000, kTimer, false);
}

void ChargeSampler::OnTimer(unsigned id) {
    if (id != kTimer || GetSetting().netType.Get() == kNetNone) return;
    const Moment moment = m_look();
    CSpeedLogger& logger = GetDataCollector().GetSpeedLogger();
    if (moment.plays.empty()) return logger.ResetChargeInfoTime();

    CChargeInfo sample{.time = uint32_t(GetCurrentTimeSec()),
                       .channelCount = uint32_t(moment.plays.size()),
                       .roomID = moment.roomID};
    for (const AVE::PlayOutStatus& play : moment.plays) {
        // Sorted by length, so that 720x1280 and 1280x720 count as one resolution, {1280, 720}.
        const auto [shorter, longer] = std::minmax(play.width, play.height);
        ++sample.resolutions[{uint32_t(longer), uint32_t(shorter)}];
        // A play of 0x0 has no picture; the highest audio bitrate among these is kept.
        if (longer == 0 && shorter == 0)
            sample.audioOnlyKbps = std::max(sample.audioOnlyKbps, uint32_t(play.audioKbps));
    }
    logger.AddChargeInfo(std::move(sample));
}

}  // namespace VUMO::AV
