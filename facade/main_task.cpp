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

void MainTask::Run(Job job) {
    if (IsCurrent() && m_aheadCount == 0) return job();
    Post(std::move(job));
}

bool MainTask::RunAndWait(Job job) {
    return AV::RunOnMainTaskAndWait(std::move(job));
}

void MainTask::Post(Job job) {
    AV::PostToMainTask(std::move(job));
}

void MainTask::PostReport(Job job) {
    Post([this, session = m_session.load(), job = std::move(job)] {
        if (session == m_session) job();
    });
}

void MainTask::PostAhead(Job job) {
    ++m_aheadCount;
    Post([this, job = std::move(job)] {
        job();
        --m_aheadCount;
    });
}

}  // namespace VUMO::TIVORA
