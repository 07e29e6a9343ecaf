// The statistics of the AV layer and the room. Reporters describe what they do as tasks: an
// operation with a start and an end, messages, and timed events with messages of their own. Each
// finished task becomes a record in the local database and is uploaded in batches; what the service
// did not accept is sent again, also after a restart.
//
// The task operations may be called from any thread and never wait for disk or network. Storing and
// uploading run on "dc". Bounded: 100 open tasks, 100 events a task, 2048 records waiting; beyond
// that the oldest open task or event, or the newest record, is dropped.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/queue_runner.h"
#include "base/ref_ptr.h"
#include "base/timer.h"
#include "kernel/module/datacollector/data_base_operation.h"
#include "kernel/module/datacollector/open_tasks.h"
#include "kernel/module/datacollector/speed_logger.h"
#include "kernel/module/datacollector/task_info.h"

namespace VUMO::AV {

class DataCollector : private CVUMOTimer {
public:
    static constexpr size_t kMaxPending = 2048;
    static constexpr size_t kBatchSize = 10;

    DataCollector();
    ~DataCollector() override;

    // Ends "dc" and waits for it. To be called before the HTTP centre is destroyed, which "dc"
    // uses; the requests that the centre ends then may still report to their tasks.
    void Stop() { m_task->Stop(); }

    // Opens the database beside the log files. Tasks that finish outside Init() and UnInit() are
    // lost.
    bool Init();
    bool UnInit();

    // Tasks are numbered by the reporter: NextGlobalSeq(), or the number of the HTTP request that
    // the task is about. An open task of the same number is replaced.
    //     SetTaskStarted(seq, "PlayStream", {{"hwa", false}, {"net_type", 1}});
    void SetTaskStarted(uint32_t seq, std::string_view type, std::vector<TaskMsg> msgs = {}) {
        m_openTasks.Start(seq, type, std::move(msgs));
    }
    // These do nothing when no task of that number is open.
    void AddTaskMsg(uint32_t seq, TaskMsg msg) { AddTaskMsgs(seq, {std::move(msg)}); }
    void AddTaskMsg(uint32_t seq, std::string_view key, const auto& value) {
        AddTaskMsg(seq, TaskMsg(key, value));
    }
    void AddTaskMsgs(uint32_t seq, std::vector<TaskMsg> msgs) {
        m_openTasks.AddMsgs(seq, std::move(msgs));
    }
    void SetTaskEvent(uint32_t seq, std::string_view name, std::vector<TaskMsg> msgs = {}) {
        m_openTasks.AddEvent(seq, name, std::move(msgs));
    }
    // One message for each pair.
    void SetTaskEvent(uint32_t seq, std::string_view name,
                      const std::vector<std::pair<std::string, int>>& numbers,
                      const std::vector<std::pair<std::string, std::string>>& texts);
    void SetTaskFinished(uint32_t seq, int32_t error, std::string_view result);
    // Takes a task that the reporter built whole.
    void AddTaskInfo(TaskInfo task) { AddFinishedTask(std::move(task)); }

    // Uploads everything that waits, 2000 ms from now; calls until then are part of the same
    // upload.
    void Upload(const std::string& userId, const std::string& channel);

    // Reports of what is played; it shares the thread "dc" and the database.
    CSpeedLogger& GetSpeedLogger() { return m_speedLogger; }
    CVUMOTaskBase* GetTask() const { return m_task.get(); }

    // Of the speed logger.
    SpeedLogParams speedLogParams;
    // Between batches while records wait. Takes effect when the timer starts.
    unsigned uploadIntervalMs = 15000;

    // Path of the database: beside the log file, or in the home directory. Empty without either.
    static std::string GetDataBaseFile();

private:
    using Keys = std::vector<std::string>;
    struct PendingUpload {
        uint32_t appId = 0;
        Keys keys;
    };

    void OnTimer(unsigned id) override;
    void PostToDc(std::function<void()> job);
    void AddFinishedTask(TaskInfo task);

    // On "dc".
    void OpenDataBase(uint32_t appId);
    void TakeUpRecords();
    void RestoreRecords();
    void CloseDataBase();
    void SaveTaskInfo(const TaskInfo& task);
    void SaveNoUserIdList();
    bool StoreRecord(const TaskInfo& task, const std::string& userId);
    std::string NextDataKey();
    void StartTimer();
    void RestartTimerIfStopped();
    void UploadAll(const std::string& channel);
    void UploadCollectData(Keys keys, const std::string& channel);
    void HandleUploadRsp(int uploadId, uint32_t error, int retryCount);
    void UpdatePendingCounts();
    size_t PendingCount() const { return m_noUserCount + m_waitingCount + m_retryCount; }

    OpenTasks m_openTasks;

    std::atomic<bool> m_inited{false};
    std::atomic<bool> m_uploadScheduled{false};

    // Only on "dc".
    std::shared_ptr<DataBaseOperation> m_db;
    std::vector<TaskInfo> m_noUserIdList;  // finished while no user was known
    std::list<std::string> m_waitingList;  // stored, not sent yet
    std::list<std::string> m_retryList;    // to be sent again
    std::map<int, PendingUpload> m_pendingUploads;
    uint32_t m_appId = 0;  // of Init(): the settings forget theirs before the last task is stored
    uint32_t m_dcSeq = 0;
    bool m_timerStopped = true;

    // Lengths of the three lists, for the reporters' threads.
    std::atomic<uint32_t> m_noUserCount{0}, m_waitingCount{0}, m_retryCount{0};

    const CRefPtr<CVUMOTaskBase> m_task;  // "dc"
    BASE::CVumoQueueRunner m_runner;
    CSpeedLogger m_speedLogger;
};

// The collector of the AV implementation object. Without one an idle stand-in answers, so that late
// reporters need no check. Any thread.
DataCollector& GetDataCollector();

}  // namespace VUMO::AV
