#include "kernel/module/datacollector/data_collector.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/version.h"
#include "base/ids.h"
#include "base/log.h"
#include "kernel/module/datacollector/record_batch.h"
#include "kernel/module/datacollector/report_request.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "DC";

constexpr unsigned kUploadTimer = 0x100000;
constexpr char kBatchPath[] = "/speed/logs";
constexpr int64_t kUploadDelayMs = 2000;
constexpr uint64_t kQuickLookupMs = 20;

std::vector<std::string> TakeFront(std::list<std::string>& list, size_t count) {
    std::vector<std::string> taken;
    for (; !list.empty() && taken.size() < count; list.pop_front())
        taken.push_back(std::move(list.front()));
    return taken;
}

}  // namespace

DataCollector& GetDataCollector() {
    return OrStandIn(GetAVContext().collector);
}

DataCollector::DataCollector()
    : m_task(MakeRef<CVUMOTaskBase>("dc", 10, 1)), m_speedLogger(m_task.get(), speedLogParams) {
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::DataCollector] enter");
}

DataCollector::~DataCollector() {
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::~DataCollector] enter");
    Stop();
}

void DataCollector::PostToDc(std::function<void()> job) {
    BASE::CVumoQueueRunner::PostTask(&m_runner, std::move(job), m_task.get());
}

bool DataCollector::Init() {
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::InitDataBase] enter");
    GetSetting().SetDeviceReporter([](const Setting::DeviceReport& device) {
        DataCollector& collector = GetDataCollector();
        const uint32_t seq = NextGlobalSeq();
        collector.SetTaskStarted(seq, "DeviceInfo",
                                 {{"DeviceInfo", device.deviceInfo},
                                  {"SDKVer", device.sdkVersion},
                                  {"VEVer", device.engineVersion},
                                  {"net_type", int32_t(device.netType)},
                                  {"biz_type", int32_t(device.bizType)}});
        collector.SetTaskFinished(seq, 0, "");
        collector.Upload(device.userID, "");
    });
    if (!m_task->IsRunning()) m_task->Start();
    PostToDc([this, appId = GetSetting().GetAppID()] { OpenDataBase(appId); });
    m_inited = true;  // from here on finished tasks find the database open
    return true;
}

bool DataCollector::UnInit() {
    m_inited = false;
    PostToDc([this] { CloseDataBase(); });
    m_openTasks.Clear();
    return true;
}

// --- Tasks, on the reporters' threads ---

void DataCollector::SetTaskEvent(uint32_t seq, std::string_view name,
                                 const std::vector<std::pair<std::string, int>>& numbers,
                                 const std::vector<std::pair<std::string, std::string>>& texts) {
    for (const size_t count : {numbers.size(), texts.size()})
        if (count != 0)
            TV_LOG(ESYSLOG_NOTICE, "[DataCollector::_AddEventMsg] %s, event.ext size: %d",
                   std::string(name).c_str(), int(count));
    std::vector<TaskMsg> msgs(numbers.begin(), numbers.end());
    msgs.insert(msgs.end(), texts.begin(), texts.end());
    SetTaskEvent(seq, name, std::move(msgs));
}

void DataCollector::SetTaskFinished(uint32_t seq, int32_t error, std::string_view result) {
    std::optional<TaskInfo> task = m_openTasks.Finish(seq, error, result);
    if (!task) return;
    if (PendingCount() >= kMaxPending) {
        TV_LOG(ESYSLOG_WARNING,
               "[DataCollector::SetTaskFinished] drop task: %s, pending event list size: "
               "%u(%u, %u, %u)",
               task->type.c_str(), unsigned(PendingCount()), m_noUserCount.load(),
               m_waitingCount.load(), m_retryCount.load());
        return;
    }
    AddFinishedTask(std::move(*task));
}

void DataCollector::AddFinishedTask(TaskInfo task) {
    if (task.type == "LocalDNS" && task.endMs - task.startMs <= kQuickLookupMs) {
        TV_LOG(ESYSLOG_NOTICE,
               "[DataCollector::AddFinishedTask] ignore dns time cousumed less then 20 ms");
        return;
    }
    if (!m_inited) return;
    PostToDc([this, task = std::move(task)] { SaveTaskInfo(task); });
}

void DataCollector::Upload(const std::string& userId, const std::string& channel) {
    if (m_uploadScheduled.exchange(true)) {
        TV_LOG(ESYSLOG_NOTICE, "[DataCollector::Upload], already scheduled. user: %s, channel: %s",
               userId.c_str(), channel.c_str());
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::Upload], user: %s, channel: %s.", userId.c_str(),
           channel.c_str());
    BASE::CVumoQueueRunner::PostDelayedTask(
        &m_runner,
        [this, channel] {
            m_uploadScheduled = false;
            UploadAll(channel);
        },
        m_task.get(), kUploadDelayMs);
}

// --- Records, on "dc" ---

std::string DataCollector::GetDataBaseFile() {
    std::string path = Setting::GetLogFilePath();
    if (path.empty()) {
        const passwd* user = getpwuid(getuid());
        if (!user || !user->pw_dir || !*user->pw_dir) return "";
        path = std::string(user->pw_dir) + "/vumolog";
    }
    size_t separator = path.rfind('\\');
    if (separator == std::string::npos) separator = path.rfind('/');
    if (separator == std::string::npos)
        TV_LOG(ESYSLOG_WARNING, "[DataCollector::GetDataBaseFile] cannot find file path");
    path.resize(separator + 1);  // the whole text when there is no separator: npos + 1 is 0
    path += "vumodc";
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::GetDataBaseFile] db full path: %s", path.c_str());
    return path;
}

void DataCollector::OpenDataBase(uint32_t appId) {
    m_appId = appId;
    if (!m_db) {
        m_db = std::make_shared<DataBaseOperation>();
        m_db->OpenDB(GetDataBaseFile());
        m_speedLogger.SetDataBase(m_db);
    }
    TakeUpRecords();
}

// Of the database that was just opened, or is used again.
void DataCollector::TakeUpRecords() {
    m_waitingList.clear();
    m_retryList.clear();
    StartTimer();
    RestoreRecords();
    UpdatePendingCounts();
}

// Queues what an earlier run left behind. One database serves one application: records of others
// are deleted.
void DataCollector::RestoreRecords() {
    m_dcSeq = 0;
    const std::string ownPrefix = std::to_string(m_appId) + "_";
    std::vector<std::string> obsolete;
    std::vector<std::string> speedReports;
    m_db->IteratorDB([&](std::string_view key, std::string_view) {
        if (key.starts_with(CSpeedLogger::kKeyPrefix)) {
            speedReports.emplace_back(key);
            return;
        }
        uint32_t number = 0;
        if (key.starts_with(ownPrefix)) {
            const char* end = key.data() + key.size();
            const auto [stop, error] = std::from_chars(key.data() + ownPrefix.size(), end, number);
            if (error == std::errc() && stop == end) {
                m_dcSeq = std::max(m_dcSeq, number);
                m_retryList.emplace_back(key);
                return;
            }
        }
        obsolete.emplace_back(key);
    });
    TV_LOG(ESYSLOG_NOTICE,
           "[DataCollector::InitDataBase] m_dcSeq %d, current retryList count %u, obsoleteList "
           "count %u",
           int(m_dcSeq), unsigned(m_retryList.size()), unsigned(obsolete.size()));
    if (!m_retryList.empty())
        TV_LOG(ESYSLOG_NOTICE, "[DataCollector::InitDataBase] retryList key from %s to %s",
               m_retryList.front().c_str(), m_retryList.back().c_str());
    for (const std::string& key : obsolete) m_db->DeleteData(key);

    for (const std::string& key : speedReports) m_speedLogger.AddToRetryList(key);
    m_speedLogger.StartRetryTimer();
}

void DataCollector::CloseDataBase() {
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::UnInitDataBase] enter");
    m_retryList.clear();
    m_noUserIdList.clear();
    m_waitingList.clear();
    UpdatePendingCounts();
    m_dcSeq = 0;
    m_speedLogger.Close();
    KillTimer(kUploadTimer);
    m_timerStopped = true;
}

std::string DataCollector::NextDataKey() {
    return std::to_string(m_appId) + "_" + std::to_string(++m_dcSeq);
}

void DataCollector::SaveTaskInfo(const TaskInfo& task) {
    const std::string userId = GetSetting().GetUserID();
    if (userId.empty()) {
        m_noUserIdList.push_back(task);
        UpdatePendingCounts();
        return;
    }
    SaveNoUserIdList();
    RestartTimerIfStopped();
    if (!StoreRecord(task, userId))
        TV_LOG(ESYSLOG_ERROR, "[DataCollector::SaveTaskInfo] add data failed");
    if (m_waitingList.size() >= kBatchSize) {
        Keys batch = TakeFront(m_waitingList, kBatchSize);
        TV_LOG(ESYSLOG_NOTICE, "[DataCollector::SaveTaskInfo] report data %d", int(batch.size()));
        UploadCollectData(std::move(batch), "");
    }
    UpdatePendingCounts();
}

void DataCollector::SaveNoUserIdList() {
    const std::string userId = GetSetting().GetUserID();
    if (m_noUserIdList.empty() || userId.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::SaveNoUsrIdList] enter");
    for (const TaskInfo& task : m_noUserIdList)
        if (!StoreRecord(task, userId))
            TV_LOG(ESYSLOG_ERROR, "[DataCollector::SaveNoUserIdList] add data failed");
    m_noUserIdList.clear();
    UpdatePendingCounts();
}

bool DataCollector::StoreRecord(const TaskInfo& task, const std::string& userId) {
    if (m_db->OpenLate()) {
        m_pendingUploads.clear();  // nothing was stored for them, and the keys are those of others
        TakeUpRecords();
    }
    std::string key = NextDataKey();
    const std::string json =
        TaskInfoToJson(task, {userId, GetSDKBuildTime(), GetSDKBuildTag(), GetEngineVersion()});
    const bool isStored = m_db->AddData(key, json);
    m_waitingList.push_back(std::move(key));
    return isStored;
}

void DataCollector::UpdatePendingCounts() {
    m_noUserCount = uint32_t(m_noUserIdList.size());
    m_waitingCount = uint32_t(m_waitingList.size());
    m_retryCount = uint32_t(m_retryList.size());
}

void DataCollector::StartTimer() {
    SetTimer(uploadIntervalMs, kUploadTimer, false);
    m_timerStopped = false;
}

void DataCollector::RestartTimerIfStopped() {
    if (!m_timerStopped) return;
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::RestartTimer]");
    StartTimer();
}

void DataCollector::OnTimer(unsigned id) {
    if (id != kUploadTimer) return;
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::OnTimer] enter");
    const bool isRetry = !m_retryList.empty();
    Keys batch = TakeFront(isRetry ? m_retryList : m_waitingList, kBatchSize);
    if (batch.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[DataCollector::OnTimer] there is nothing to report");
        KillTimer(kUploadTimer);
        m_timerStopped = true;
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::OnTimer] send %s list data %d",
           isRetry ? "retry" : "waiting", int(batch.size()));
    UploadCollectData(std::move(batch), "");
    UpdatePendingCounts();
}

// --- Upload ---

void DataCollector::UploadAll(const std::string& channel) {
    SaveNoUserIdList();
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::Upload] upload data collect");
    if (!m_waitingList.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[DataCollector::Upload] reprot count %d",
               int(m_waitingList.size()));
        UploadCollectData(Keys(m_waitingList.begin(), m_waitingList.end()), channel);
        m_waitingList.clear();
    }
    UpdatePendingCounts();
}

void DataCollector::UploadCollectData(Keys keys, const std::string& channel) {
    if (keys.empty()) return;
    const int uploadId = int(NextGlobalSeq());
    m_pendingUploads[uploadId] = {m_appId, keys};
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::UploadCollectData] http reprot %d from %s to %s",
           uploadId, keys.front().c_str(), keys.back().c_str());

    SendReport(m_runner, m_task.get(),
               {.path = kBatchPath,
                .body = [db = m_db, keys,
                         channel](int seq) { return BuildRecordBatch(*db, keys, channel, seq); },
                .errorOf = ReadRecordBatchAnswer,
                .done = [this, uploadId](
                            uint32_t error,
                            int retryCount) { HandleUploadRsp(uploadId, error, retryCount); }});
}

void DataCollector::HandleUploadRsp(int uploadId, uint32_t error, int retryCount) {
    const auto found = m_pendingUploads.find(uploadId);
    if (found == m_pendingUploads.end()) {
        TV_LOG(ESYSLOG_NOTICE, "[DC RSP] cannot find upload seq %d", uploadId);
        return;
    }
    const PendingUpload upload = std::move(found->second);
    m_pendingUploads.erase(found);
    TV_LOG(ESYSLOG_NOTICE, "[DC RSP] http requet finied %d", uploadId);

    if (error == 0) {
        for (const std::string& key : upload.keys) m_db->DeleteData(key);
        TV_LOG(ESYSLOG_NOTICE, "[DC RSP] delete data from db success");
        return;
    }
    TV_LOG(ESYSLOG_ERROR, "[DC RSP] error: %u, try count: %d", error, retryCount);
    // Records of another application stay where they are; the next start deletes them.
    if (upload.appId == m_appId) {
        for (const std::string& key : upload.keys) {
            UpdatePendingCounts();
            // After UnInit() and Init() the key was already found in the database.
            if (std::find(m_retryList.begin(), m_retryList.end(), key) != m_retryList.end())
                continue;
            if (PendingCount() < kMaxPending) {
                m_retryList.push_back(key);
                continue;
            }
            m_db->DeleteData(key);
            TV_LOG(ESYSLOG_WARNING,
                   "[DC RSP] error, delete data from db, pending event list size: %u(%u, %u, %u)",
                   unsigned(PendingCount()), m_noUserCount.load(), m_waitingCount.load(),
                   m_retryCount.load());
        }
        UpdatePendingCounts();
    }
    RestartTimerIfStopped();
}

}  // namespace VUMO::AV
