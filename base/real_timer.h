#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include "base/ref_count.h"
#include "base/task_base.h"

class CVUMOTimerBase;

// What a timer set shares with its queued jobs. It outlives the owner as long as one is queued.
class CVUMORealTimer : public CRefCountSafe {
public:
    // A set for one thread refuses SetTimer() on every other thread than the task's.
    CVUMORealTimer(CVUMOTimerBase* owner, bool multithread)
        : m_multithread(multithread), m_owner(owner) {}

    void SetTimer(CVUMOTaskBase* task, unsigned intervalMs, unsigned id, bool one_shot);
    void KillTimer(unsigned id);
    // The owner dies: all timers end, and a job that is on its way finds nobody to call.
    void Abandon();

private:
    struct Timer {
        CRefPtr<CVUMOTaskBase> task;
        unsigned taskId;
        bool oneShot;
        // Tells this timer from an earlier one of the same identifier, whose last job may already
        // have been taken from the queue.
        uint64_t generation;
    };
    using Timers = std::map<unsigned, Timer>;

    unsigned OnTimerTask(unsigned id, uint64_t generation);

    const bool m_multithread;
    std::mutex m_mutex;
    CVUMOTimerBase* m_owner;
    Timers m_timers;
    uint64_t m_generation = 0;
};
