#include "facade/main_task.h"

#include "av/settings/task_runner.h"
#include "base/task_base.h"

namespace VUMO::TIVORA {

void MainTask::Start() {
    if (!m_task->IsRunning()) m_task->Start();
}

bool MainTask::IsCurrent() const {
    return AV::IsOnTask(m_task);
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
