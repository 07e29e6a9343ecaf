#include "av/settings/task_runner.h"

#include "av/settings/av_context.h"
#include "base/log.h"
#include "base/queue_runner.h"
#include "base/task_io.h"

namespace VUMO::AV {

static constexpr char kTag[] = "TaskRunner";

using BASE::CVumoQueueRunner;

bool IsOnTask(CVUMOTaskBase* task) {
    return task && task->IsCurrent();
}

int& MediaThreadScope::Depth() {
    static thread_local int depth = 0;
    return depth;
}

void RunOnMainTask(Job job) {
    RunOnTask(std::move(job), GetMainTask());
}

bool RunOnMainTaskAndWait(Job job) {
    if (MediaThreadScope::IsActive() && !IsOnTask(GetMainTask())) {
        TV_LOG(ESYSLOG_ERROR,
               "[RunOnMainTaskAndWait] refused: a callback that comes on a media thread "
               "called a function that waits");
        return false;
    }
    RunOnTaskAndWait(std::move(job), GetMainTask());
    return true;
}

void PostToMainTask(Job job) {
    PostToTask(std::move(job), GetMainTask());
}

void RunOnTask(Job job, CVUMOTaskBase* task) {
    if (!task || IsOnTask(task)) return job();
    PostToTask(std::move(job), task);
}

void PostToTask(Job job, CVUMOTaskBase* task) {
    if (task) CVumoQueueRunner::PostTask(GetAVScope(), std::move(job), task);
}

void RunOnTaskAndWait(Job job, CVUMOTaskBase* task) {
    if (!task || IsOnTask(task)) return job();
    if (!task->IsRunning()) task->Start();  // else nobody might, while we wait
    CVumoQueueRunner::PostAndWait(GetAVScope(), std::move(job), task);
}

}  // namespace VUMO::AV
