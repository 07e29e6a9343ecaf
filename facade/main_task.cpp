#include "facade/main_task.h"

#include <memory>
#include <utility>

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
    if (IsCurrent() && m_asked) {
        job = [shared = std::make_shared<Job>(std::move(job))] {
            if (const Job once = std::exchange(*shared, nullptr)) once();
        };
        m_asked->push_back(job);
    }
    AV::PostToMainTask(std::move(job));
}

bool MainTask::RunAndWait(Job job) {
    return AV::RunOnMainTaskAndWait(std::move(job));
}

void MainTask::RunAsked() {
    if (!IsCurrent() || !m_asked) return;
    const std::vector<Job> asked = *std::exchange(m_asked, std::nullopt);
    m_runsAhead = true;
    for (const Job& job : asked) job();
    m_runsAhead = false;
    m_asked.emplace();
}

void MainTask::PostNotice(Job notice) {
    Job tell = [this, notice = std::move(notice)] {
        m_asked.emplace();
        notice();
        m_asked.reset();
    };
    // Those of jobs that ran ahead wait in their place: a callback that tries again each time would
    // keep all others waiting.
    if (IsCurrent() && m_runsAhead) return AV::PostToMainTask(std::move(tell));
    m_task->PushNextTask({nullptr, [tell = std::move(tell)] {
                              tell();
                              return 0u;
                          }});
}

}  // namespace VUMO::TIVORA
