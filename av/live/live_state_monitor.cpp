/*
 * Answers what has arrived on a play channel, from a stored slot per channel or, when that slot
 * counts nothing, from the engine. Init() has to come first, since it sizes the slots and sets the
 * task for the timers; Uninit() kills the timers and drops the slots. Starting and stopping the
 * monitoring of a channel both clear its slot, so the next query goes to the engine.
 */
#include "av/live/live_state_monitor.h"

#include "av/live/live_log.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Moniter";
constexpr unsigned kPublishTimer = 1;
constexpr unsigned kPublishCycleMs = 3000;

// Timer 1 belongs to publishing, so the play channels begin at 2: channel 0 has timer 2, channel 3
// has timer 5.
unsigned PlayTimer(int channel) {
    return unsigned(channel) + 2;
}

}  // namespace

bool LiveStateMonitor::Init() {
    m_plays.resize(size_t(m_channelCount));
    SetTask(GetMainTask());
    return true;
}

void LiveStateMonitor::Uninit() {
    KillTimer(kAllTimers);
    m_plays.clear();
}

void LiveStateMonitor::StartMonitorPublish() {
    TV_LOG(ESYSLOG_NOTICE, "[LiveStateMonitor::StartMonitorPublish] enter.");
    SetTimer(kPublishCycleMs, kPublishTimer, false);
}

void LiveStateMonitor::StopMonitorPublish() {
    TV_LOG(ESYSLOG_NOTICE, "[LiveStateMonitor::StopMonitorPublish] enter.");
    KillTimer(kPublishTimer);
}

bool LiveStateMonitor::StartMonitorPlay(int channel) {
    if (!Has(channel)) return false;
    const uint32_t cycleMs = GetSetting().playQualityMonitorCycleMs.Get();
    TV_LOG(ESYSLOG_NOTICE, "[LiveStateMonitor::StartMonitorPlay], chn: %d, cycle: %u", channel,
           cycleMs);
    ResetPlayState(channel);
    SetTimer(cycleMs, PlayTimer(channel), false);
    return true;
}

bool LiveStateMonitor::StopMonitorPlay(int channel) {
    if (!Has(channel)) return false;
    TV_LOG(ESYSLOG_NOTICE, "[LiveStateMonitor::StopMonitorPlay], chn: %d", channel);
    KillTimer(PlayTimer(channel));
    ResetPlayState(channel);
    return true;
}

void LiveStateMonitor::ResetPlayState(int channel) {
    // Has() tests only the configured count. The slots are empty before Init() and after Uninit(),
    // so indexing them needs the second test.
    if (!Has(channel) || m_plays.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[LiveStateMonitor::ResetPlayState] %d", channel);
    m_plays[size_t(channel)] = {};
}

bool LiveStateMonitor::GetPlayoutStat(int channel, AVE::PlayOutStatus& out) {
    if (!Has(channel) || m_plays.empty()) return false;
    out = m_plays[size_t(channel)];
    if (out.totalCount == 0)
        m_engine.Use("LiveStateMonitor::GetPlayoutStat",
                     [&](auto& engine) { return engine.GetPlayOutStatus(channel, &out); });
    // Counts without bytes are no data: a totalCount of 5 with no audio and no video bytes gives
    // false, though `out` is already filled.
    if (out.totalCount > 0 && out.audioBytes + out.videoBytes > 0) return true;
    TV_LOG(ESYSLOG_WARNING, "[LiveStateMonitor::GetPlayoutStat] NO PLAYOUT DATA STAT.");
    return false;
}

}  // namespace VUMO::AV
