#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_set>

#include "base/call_task.h"
#include "base/wake_event.h"

// The jobs of one task thread. Times are milliseconds of the steady clock, passed in.
// Any thread adds and cancels; the task thread takes. No job is run or destroyed under the lock,
// because destroying one may post or cancel others.
//
// The task thread sleeps while there is nothing to do: SleepMs() says how long, WakeFd() becomes
// readable when that changes, and Awake() has to follow.
class CTaskQueue {
public:
    struct Job {
        unsigned id;
        tagCallTask task;
        int64_t intervalMs = 0;
        bool repeat = false;
    };

    // The new job's identifier, 0 once the queue is closed.
    unsigned Push(tagCallTask task);
    // Comes before everything that waits, but for earlier ones of this kind. Can't be cancelled.
    void PushNext(tagCallTask task);
    unsigned PushDelayed(tagCallTask task, int64_t nowMs, int64_t delayMs, bool repeat);
    void Cancel(unsigned id);

    // Removes what was cancelled since the last call.
    void ApplyCancels();
    std::optional<Job> TakeImmediate();
    // A repeating job keeps its identifier until Repeat() or Forget().
    std::optional<Job> TakeDue(int64_t nowMs);
    void Repeat(Job job, int64_t nowMs);
    void Forget(unsigned id);

    // 0: there is work. -1: none until somebody posts.
    int SleepMs(int64_t nowMs);
    int WakeFd() const { return m_wake.GetReadFd(); }
    void Awake();
    // Whether the thread sleeps or not, its next sleep ends at once.
    void Wake();

    // Closes the queue unless an immediate job waits, and drops the delayed ones.
    bool CloseIfDrained();
    // Closes the queue and drops every job.
    void Close();

private:
    unsigned NewId();
    void WakeSleeper();

    std::mutex m_mutex;
    bool m_closed = false;
    unsigned m_nextId = 1;
    std::list<Job> m_immediate;
    unsigned m_nextCount = 0;               // of PushNext(), at the front
    std::multimap<int64_t, Job> m_delayed;  // by due time; equal ones in order of insertion
    std::unordered_set<unsigned> m_ids{0};  // in use; 0 never is an identifier
    std::set<unsigned> m_cancelled;
    CWakeEvent m_wake;
    bool m_sleeps = false;
    bool m_woken = false;  // m_wake is signalled
};
