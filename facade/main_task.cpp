#include "facade/main_task.h"

#include "av/settings/task_runner.h"
#include "base/task_base.h"
#include "facade/log.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

void MainTask::Start() {
    if (!m_task->IsRunning()) m_task->Start();
}

bool MainTask::IsCurrent() const {
    return AV::IsOnTask(m_task);
}

bool MainTask::IsTooLate(const char* function) const {
    if (m_isBegun || !IsCurrent()) return false;
    TV_LOG(ESYSLOG_ERROR, "[%s] refused in a callback: UnInitSDK was called", function);
    return true;
}

void MainTask::Post(Job job) {
    AV::PostToMainTask(std::move(job));
}

bool MainTask::RunAndWait(Job job) {
    return AV::RunOnMainTaskAndWait(std::move(job));
}

void MainTask::PostNotice(Job notice) {
    m_task->PushNextTask({nullptr, [notice = std::move(notice)] {
                              notice();
                              return 0u;
                          }});
}

}  // namespace VUMO::TIVORA
