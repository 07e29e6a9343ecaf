// Reports to the service what is played over the own transport: gathers samples into reports, keeps
// every report in the statistics database from its first sample until the service has accepted it,
// and sends again what failed, the newest first, one at a time.
//
// Samples come from any thread; the work is done on "dc", which belongs to the data collector like
// the database. Bounded: of more than 7200 waiting reports the oldest is deleted.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "base/queue_runner.h"
#include "base/ref_ptr.h"
#include "base/timer.h"
#include "kernel/module/datacollector/live_state.h"
#include "kernel/module/datacollector/speed_report.h"

class DataBaseOperation;

namespace VUMO::AV {

class CSpeedLogger : private CVUMOTimer {
public:
    static constexpr std::string_view kKeyPrefix = "1q_";
    static constexpr size_t kMaxWaiting = 7200;

    // The parameters belong to the owner, who changes them on "dc" and says so.
    CSpeedLogger(CVUMOTaskBase* task, const SpeedLogParams& params);

    void AddChargeInfo(CChargeInfo sample) { AddSample(std::move(sample)); }
    void AddPublishQualityInfo(CPublishQualityInfo sample) { AddSample(std::move(sample)); }
    void AddPlayQualityInfo(CPlayQualityInfo sample) { AddSample(std::move(sample)); }
    // Nothing is played: the next sample isn't the continuation of the last one.
    void ResetChargeInfoTime() { m_lastChargeTime = 0; }
    // Whether a reporter shall give this sample of a publish, its `count`th, or one of a play.
    bool NeedReportPublishQuality(uint32_t count) const;
    bool NeedReportPlayQuality() const;
    // Withdrawn with null; nobody asks it any more when that returns.
    void SetLiveState(const IVumoLiveState* state);
    // Sends what has been gathered, if it is due. Forced: in any case.
    void Upload(bool force);

    // On "dc".
    void SetDataBase(std::shared_ptr<DataBaseOperation> db) { m_db = std::move(db); }
    void AddToRetryList(const std::string& key);
    void StartRetryTimer();
    void OnDataCollectorParamChanged();
    void Close();  // stores what has been gathered

    uint32_t failedRetryMs = 300000;  // between retries after a failure

private:
    template <class Sample>
    void AddSample(Sample sample);
    void OnTimer(unsigned id) override;
    void StoreOpenReport();
    void UploadIfDue(bool force);
    // Key and packet of the gathered samples, which are kept in the database from here on.
    std::pair<std::string, std::string> CloseReport();
    void DoUpload(const std::string& key, const std::string& packet);
    void HandleResult(const std::string& key, uint32_t size, uint32_t error);
    void SetRetryTimer(uint32_t ms);
    void Forget(const std::string& key);

    CVUMOTaskBase* const m_task;
    const SpeedLogParams& m_params;
    mutable std::mutex m_liveStateMutex;  // held while it is asked, which takes no time
    const IVumoLiveState* m_liveState = nullptr;
    BASE::CVumoQueueRunner m_runner;
    std::atomic<uint32_t> m_lastChargeTime{0};

    // Only on "dc".
    std::shared_ptr<DataBaseOperation> m_db;
    SpeedReport m_report;
    std::string m_openKey;  // of m_report in the database; empty without samples
    std::set<std::string, std::greater<>> m_waiting;  // keys in the database, the newest first
    std::set<std::string> m_sending;
    std::string m_lastRetry;  // the next one is older, or the newest again
    uint32_t m_timerMs = 0;   // 0: no timer runs
};

}  // namespace VUMO::AV
