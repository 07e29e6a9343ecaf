#include "base/real_timer.h"

#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "base/timer.h"

// Timers leave the map as nodes that die after the lock is released: releasing a task may wait for
// its thread, which may wait for the lock.

void CVUMORealTimer::SetTimer(CVUMOTaskBase* task, unsigned intervalMs, unsigned id,
                              bool one_shot) {
    if (!task) return;
    if (!m_multithread && vumothread_gettid() != task->GetThreadId()) {
        vumolog_print_inner(ESYSLOG_ERROR, "Timer", __LINE__,
                            "SetTimer fail, in other thread curthread[%u] != [%u]",
                            vumothread_gettid(), task->GetThreadId());
        return;
    }
    Timers::node_type old;
    std::lock_guard lock(m_mutex);
    old = m_timers.extract(id);
    if (old) old.mapped().task->CancelTask(old.mapped().taskId);

    const uint64_t generation = ++m_generation;
    CRefPtr self(this);
    const unsigned taskId = task->PushDelayTask(
        {nullptr, [self, id, generation] { return self->OnTimerTask(id, generation); }}, intervalMs,
        !one_shot);
    if (taskId) m_timers.insert({id, {CRefPtr(task), taskId, one_shot, generation}});
}

void CVUMORealTimer::KillTimer(unsigned id) {
    Timers killed;
    std::lock_guard lock(m_mutex);
    if (id == CVUMOTimer::kAllTimers) {
        killed.swap(m_timers);
    } else {
        killed.insert(m_timers.extract(id));
    }
    for (const auto& [_, timer] : killed) timer.task->CancelTask(timer.taskId);
}

void CVUMORealTimer::Abandon() {
    KillTimer(CVUMOTimer::kAllTimers);
    std::lock_guard lock(m_mutex);
    m_owner = nullptr;
}

unsigned CVUMORealTimer::OnTimerTask(unsigned id, uint64_t generation) {
    Timers::node_type fired;
    CVUMOTimerBase* owner;
    {
        std::lock_guard lock(m_mutex);
        const auto timer = m_timers.find(id);
        if (timer == m_timers.end() || timer->second.generation != generation) {
            vumolog_print_inner(ESYSLOG_NOTICE, "Timer", __LINE__, "Timer not Exist [%u]", id);
            return 1;
        }
        if (timer->second.oneShot) fired = m_timers.extract(timer);
        owner = m_owner;
    }
    if (owner) owner->OnTimer(id);
    return 0;
}
