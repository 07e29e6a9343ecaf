#include "av/settings/task_runner.h"

#include "av/settings/av_context.h"
#include "base/queue_runner.h"
#include "base/task_io.h"

namespace VUMO::AV {

using BASE::CVumoQueueRunner;

bool IsOnTask(CVUMOTaskBase* task) {
    return task && task->IsCurrent();
}

void RunOnMainTask(Job job) {
    RunOnTask(std::move(job), GetMainTask());
}

void RunOnMainTaskAndWait(Job job) {
    RunOnTaskAndWait(std::move(job), GetMainTask());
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
    if (!task) return;
    if (IsOnTask(task)) return job();
    // The runner sets the event for a dropped job too. A thread that never ran would keep it.
    task->Start();
    auto done = std::make_shared<CVUMOEvent>();
    if (CVumoQueueRunner::PostDelayedTask(GetAVScope(), std::move(job), task, 0, done))
        done->Wait();
}

}  // namespace VUMO::AV
