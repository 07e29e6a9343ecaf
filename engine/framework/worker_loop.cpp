/*
 * Lets one thread work off counted notifications: Notify raises a task's count and wakes Run,
 * which lowers it and calls the task. One mutex guards the counts and the running flag. Tasks are
 * added before Start; Stop drops what is outstanding and joins the thread.
 */
#include "engine/framework/worker_loop.h"

#include <algorithm>
#include <cassert>

#include "engine/framework/named_thread.h"

namespace AVE {

int CWorkerLoop::AddTask(const char* name, std::function<void()> task, int maxPending) {
    std::lock_guard lock(m_mutex);
    m_tasks.push_back({.name = name, .run = std::move(task), .maxPending = maxPending});
    return static_cast<int>(m_tasks.size()) - 1;
}

void CWorkerLoop::Start(const char* name) {
    Stop();
    std::lock_guard lock(m_mutex);
    m_name = name;
    m_running = true;
    m_thread = StartNamedThread(m_name, [this] { Run(); });
}

void CWorkerLoop::Stop() {
    {
        std::lock_guard lock(m_mutex);
        m_running = false;
        for (Entry& task : m_tasks) task.pending = 0;
    }
    if (!m_thread.joinable()) return;
    assert(m_thread.get_id() != std::this_thread::get_id());
    m_wake.notify_one();
    m_thread.join();
}

bool CWorkerLoop::Notify(int index) {
    std::lock_guard lock(m_mutex);
    if (!m_running || index < 0 || index >= static_cast<int>(m_tasks.size())) return false;
    // Not joinable here means that an earlier start failed. If this one fails too, the run stays
    // counted for a later thread.
    if (!m_thread.joinable()) m_thread = StartNamedThread(m_name, [this] { Run(); });
    Entry& task = m_tasks[index];
    if (task.pending >= task.maxPending) return false;
    ++task.pending;
    m_wake.notify_one();
    return true;
}

void CWorkerLoop::Run() {
    const auto isPending = [](const Entry& task) { return task.pending > 0; };
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_wake.wait(lock, [&] { return !m_running || std::ranges::any_of(m_tasks, isPending); });
        if (!m_running) return;
        // Each task in turn, so that a busy one doesn't starve the others.
        for (size_t i = 0; i < m_tasks.size() && m_running; ++i) {
            if (!isPending(m_tasks[i])) continue;
            // Lowered before the run, so with maxPending 2 a running task can have two more runs
            // waiting; a third notification is dropped.
            --m_tasks[i].pending;
            // This reference outlives the unlock only as long as m_tasks doesn't grow after Start.
            const auto& run = m_tasks[i].run;
            lock.unlock();
            run();
            lock.lock();
        }
    }
}

}  // namespace AVE
