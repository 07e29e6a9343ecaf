/*
 * Carries samples from their callers to the service by way of the database. Each is posted to the
 * task, added to the open report and stored with it under one key; a report that is due is closed,
 * put on the retry list and sent. The answer either deletes it from list and database or leaves it
 * for the timer, which works through the list. Report, keys and timer state are touched only on
 * that task, while the last charge time is atomic because it can be reset from elsewhere.
 */
#include "kernel/module/datacollector/speed_logger.h"

#include "av/settings/av_context.h"
#include "av/settings/task_runner.h"
#include "base/log.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_base_operation.h"
#include "kernel/module/datacollector/report_request.h"
#include "kernel/module/datacollector/speed_packet.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "DC";
constexpr unsigned kRetryTimer = 0x100002;
// Far below kMaxWaiting, so that quality samples stop first and the remaining room is left to
// charge samples.
constexpr size_t kMaxWaitingForQuality = 480;

}  // namespace

// The parameters are held by reference: they must outlive the logger, and changed values count
// from their next use.
CSpeedLogger::CSpeedLogger(CVUMOTaskBase* task, const SpeedLogParams& params)
    : m_task(task), m_params(params) {
    SetTask(task);
}

// --- What is wanted ---

void CSpeedLogger::SetLiveState(const IVumoLiveState* state) {
    std::lock_guard lock(m_liveStateMutex);
    m_liveState = state;
}

// With a rate of 3, counts 0, 3 and 6 are reported. A rate of 0 turns it off and has to be tested
// first, as the remainder by 0 is undefined.
bool CSpeedLogger::NeedReportPublishQuality(uint32_t count) const {
    return m_params.publishRate != 0 && count % m_params.publishRate == 0;
}

// The rate only switches this on or off. One limit kept is enough: with limits of 20 users and 5
// streams, 50 users with 5 streams still report.
bool CSpeedLogger::NeedReportPlayQuality() const {
    std::lock_guard lock(m_liveStateMutex);
    return m_params.playRate != 0 && m_liveState &&
           (m_liveState->IsPublishing() || m_liveState->GetUserCount() <= m_params.maxUserCount ||
            m_liveState->GetStreamCount() <= m_params.maxStreamCount);
}

void CSpeedLogger::OnDataCollectorParamChanged() {
    TV_LOG(ESYSLOG_NOTICE,
           "[CSpeedLogger::OnDataCollectorParamChanged] report count: %u, timeout: %u, publish_rc: "
           "%u, play_rc: %u, hardware_rs: %u, max_user_cnt: %u, max_stream_cnt: %u",
           m_params.reportCount, m_params.timeoutMs, m_params.publishRate, m_params.playRate,
           m_params.hardwareSec, m_params.maxUserCount, m_params.maxStreamCount);
    // Also replaces the longer pause after a failure by the normal interval.
    StartRetryTimer();
}

// --- The report ---

template <class Sample>
void CSpeedLogger::AddSample(Sample sample) {
    BASE::CVumoQueueRunner::PostTask(
        &m_runner,
        // The settings may forget the sender before "dc" comes to this.
        [this, sample = std::move(sample), sender = SpeedReportSender::Current()] {
            const bool isCharge = std::is_same_v<Sample, CChargeInfo>;
            // Charge samples pass even then. With exactly 480 waiting, quality is still taken.
            if (!isCharge && m_waiting.size() > kMaxWaitingForQuality) return;
            if (!m_report.SetSender(sender)) {
                // Closing leaves a new, empty report behind, so the second SetSender finds nothing
                // to contradict and the sample goes to its own sender.
                UploadIfDue(true);
                m_report.SetSender(sender);
            }
            m_report.Add(sample);
            // Must come before the upload check: it gives the report the key under which
            // CloseReport files it.
            StoreOpenReport();
            UploadIfDue(false);
        },
        m_task);
}
// The header's inline Add functions call these from other translation units, which can't see the
// template's body.
template void CSpeedLogger::AddSample(CChargeInfo);
template void CSpeedLogger::AddSample(CPublishQualityInfo);
template void CSpeedLogger::AddSample(CPlayQualityInfo);

void CSpeedLogger::Upload(bool force) {
    BASE::CVumoQueueRunner::PostTask(
        &m_runner, [this, force] { UploadIfDue(force); }, m_task);
}

void CSpeedLogger::UploadIfDue(bool force) {
    if (m_report.IsEmpty()) return;
    if (!force && !m_report.IsDue(uint32_t(GetCurrentTimeSec()))) return;
    const auto [key, packet] = CloseReport();
    if (!packet.empty()) DoUpload(key, packet);
}

// Sends nothing: the closed report stays in the database and on the retry list.
void CSpeedLogger::Close() {
    if (!m_report.IsEmpty()) CloseReport();
    m_lastChargeTime = 0;
    SetRetryTimer(0);
}

std::pair<std::string, std::string> CSpeedLogger::CloseReport() {
    const SpeedReport report = std::exchange(m_report, {});
    // Cleared before AddToRetryList, which turns away the key of the open report.
    const std::string key = std::exchange(m_openKey, {});
    uint32_t before = m_lastChargeTime, lastChargeTime = before;
    report.Log(before);
    const std::string packet = report.ToPb(lastChargeTime);
    // If ResetChargeInfoTime puts 0 in place of, say, 1000 while the packet is built, the exchange
    // fails and the 0 stays.
    m_lastChargeTime.compare_exchange_strong(before, lastChargeTime);  // unless it was reset
    if (packet.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[CSpeedLogger::DoUpload] no report: nobody was logged in");
        return {};
    }
    // If storing fails, the packet is still sent once by the caller, but doesn't get on the retry
    // list.
    if (m_db && m_db->AddData(key, packet)) {
        AddToRetryList(key);
        TV_LOG(ESYSLOG_NOTICE,
               "[CSpeedLogger::CheckRetryList] add to db, key: %s, size: %u, retry list size: %u",
               key.c_str(), unsigned(packet.size()), unsigned(m_waiting.size()));
    }
    return {key, packet};
}

// With every sample: a process that is killed leaves what it had gathered to the next one.
void CSpeedLogger::StoreOpenReport() {
    if (m_openKey.empty()) {
        // Two reports may begin in one second.
        uint32_t number = m_report.BeginTime();
        do m_openKey = std::string(kKeyPrefix) + std::to_string(number++);
        while (m_waiting.count(m_openKey));
    }
    // ToPb advances this copy only. Were the member advanced, the next storing of the same report
    // would measure the gap from its own last sample instead of the previous report's.
    uint32_t lastChargeTime = m_lastChargeTime;  // moves on when the report is closed
    const std::string packet = m_report.ToPb(lastChargeTime);
    if (m_db && !packet.empty()) m_db->AddData(m_openKey, packet);
}

// --- The way to the service ---

void CSpeedLogger::DoUpload(const std::string& key, const std::string& packet) {
    TV_LOG(ESYSLOG_NOTICE, "[CSpeedLogger::DoUpload] key: %s, size: %u", key.c_str(),
           unsigned(packet.size()));
    // Before SendReport, because a refused request calls HandleResult from inside it, which erases
    // the key again.
    m_sending.insert(key);
    const auto stamp = [packet](int) {
        std::string stamped = packet;
        SetSendTime(stamped, uint32_t(GetCurrentTimeSec()));
        return stamped;
    };
    SendReport(m_runner, m_task,
               {.path = "/report/stream",
                .body = stamp,
                .contentType = "application/octet-stream",
                .errorOf = ParseRspFromPb,
                .done = [this, key, size = uint32_t(packet.size())](uint32_t error, int) {
                    HandleResult(key, size, error);
                }});
}

void CSpeedLogger::HandleResult(const std::string& key, uint32_t size, uint32_t error) {
    m_sending.erase(key);
    if (error == 0) {
        Forget(key);
        TV_LOG(ESYSLOG_NOTICE,
               "[CSpeedLogger::CheckRetryList] delete from db, key: %s, size: %u, retry list size: "
               "%u",
               key.c_str(), size, unsigned(m_waiting.size()));
    } else {
        TV_LOG(ESYSLOG_WARNING,
               "[CSpeedLogger::CheckRetryList] key: %s, error: %u, retry list size: %u",
               key.c_str(), error, unsigned(m_waiting.size()));
    }
    // A failure slows down the retries of all waiting reports, a success brings back the normal
    // pace. With an empty list the timer is left to OnTimer, which stops it.
    if (!m_waiting.empty()) SetRetryTimer(error == 0 ? m_params.timeoutMs : failedRetryMs);
}

// --- What waits ---

void CSpeedLogger::Forget(const std::string& key) {
    m_waiting.erase(key);
    if (m_db) m_db->DeleteData(key);
}

void CSpeedLogger::AddToRetryList(const std::string& key) {
    // The open report is still growing; on the list, the timer could send it half gathered.
    if (key == m_openKey) return;
    m_waiting.insert(key);
    // Keys sort in descending order, so the last is the oldest. It is copied because Forget erases
    // the element and then still uses the key.
    if (m_waiting.size() > kMaxWaiting) Forget(std::string(*m_waiting.rbegin()));
}

void CSpeedLogger::StartRetryTimer() {
    if (!m_waiting.empty()) SetRetryTimer(m_params.timeoutMs);
}

void CSpeedLogger::SetRetryTimer(uint32_t ms) {
    // An unchanged interval leaves the running timer alone, so frequent calls don't keep putting
    // off the next retry.
    if (ms == m_timerMs) return;
    TV_LOG(ESYSLOG_NOTICE, "[CSpeedLogger::StartRetryTimer] interval: %u", ms);
    m_timerMs = ms;
    KillTimer(kRetryTimer);
    if (ms != 0) SetTimer(ms, kRetryTimer, false);
}

// A report that the service refuses comes round again, but holds up none of the others.
void CSpeedLogger::OnTimer(unsigned id) {
    if (id != kRetryTimer) return;
    if (m_waiting.empty()) return SetRetryTimer(0);
    // Fresh reports count here too: while one is on its way, no retry starts.
    if (!m_sending.empty()) return;
    // In descending order upper_bound finds the next older key, even if the last one is gone by
    // now. With 300, 200 and 100 waiting, 200 is followed by 100, and that by 300 again.
    auto next = m_waiting.upper_bound(m_lastRetry);
    if (m_lastRetry.empty() || next == m_waiting.end()) next = m_waiting.begin();
    const std::string key = m_lastRetry = *next;
    std::string packet;
    // What can't be read, or is too short for its leading bytes, is dropped; otherwise it would
    // come round again and again.
    if (m_db && m_db->ReadData(key, packet) && packet.size() >= kSpeedPreheadSize)
        DoUpload(key, packet);
    else
        Forget(key);
}

}  // namespace VUMO::AV
