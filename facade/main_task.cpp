/*
 * Runs jobs on the main task and keeps apart those asked for from other threads or inside a
 * notice. Post() puts these in m_asked and posts one runner for each; RunAsked(), called inside a
 * notice, runs the leading ones at once. m_isCalling is true while a notice runs, but false during
 * the jobs that RunAsked() runs.
 */
#include "facade/main_task.h"

#include <utility>
#include <vector>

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
    const bool isInside = IsCurrent();
    if (isInside && !m_isCalling) return AV::PostToMainTask(std::move(job));
    std::lock_guard lock(m_mutex);
    m_asked.push_back({std::move(job), isInside});
    AV::PostToMainTask([this] {
        std::unique_lock lock(m_mutex);
        const Job asked = std::move(m_asked.front().job);
        m_asked.pop_front();
        // Unlocked first, since the job may call Post(), which takes the same mutex.
        lock.unlock();
        if (asked) asked();
    });
}

bool MainTask::RunAndWait(Job job) {
    return AV::RunOnMainTaskAndWait(std::move(job));
}

void MainTask::RunAsked() {
    if (!IsCurrent() || !m_isCalling) return;
    m_isCalling = false;
    m_runsAhead = true;
    std::vector<Job> asked;
    {
        std::lock_guard lock(m_mutex);
        for (auto& [job, isInside] : m_asked) {
            // Stops at the first job of another thread, so that none is overtaken: of inside,
            // inside, outside, inside, two run now.
            if (!isInside) break;
            // The emptied entry stays, because its runner is still queued and will pop one from
            // the front.
            asked.push_back(std::exchange(job, nullptr));
        }
    }
    for (const Job& job : asked)
        if (job) job();
    m_runsAhead = false;
    m_isCalling = true;
}

void MainTask::PostNotice(Job notice) {
    Job tell = [this, notice = std::move(notice)] {
        m_isCalling = true;
        notice();
        m_isCalling = false;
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
