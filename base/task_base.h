#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/call_task.h"
#include "base/ref_count.h"
#include "base/task_queue.h"

struct vumofe_table;
struct vumothread;

// A named thread that runs posted jobs, one at a time and never on the poster's thread: immediate
// ones in posting order, delayed ones when they are due. In between the thread sleeps. Every public
// operation may be called from any thread.
//
// From Start() to Stop() the thread runs. When the system has none to give, the task gets it as
// soon as there is one again: each post tries, and so does every other task thread, ten times a
// second. The first thread of all has no other: its Start() returns when it is there.
//
// Created on the heap, with one reference: MakeRef<CVUMOTaskBase>("log", 10, 1). Whoever releases
// the last reference ends the thread, and waits for it unless he is on it.
class CVUMOTaskBase : public CRefCountSafe {
public:
    // priority: 0 lowest, 1 middle, 2 highest. Without a descriptor to wake it, the thread looks
    // for jobs each idleSleepMs.
    CVUMOTaskBase(const char* name, unsigned idleSleepMs, int priority);

    int Release() override;

    // False when the task was started before, or stopped: a stopped one does not start again.
    bool Start();
    // Started, and nobody asked it to stop. Its thread may still be missing.
    bool IsRunning() const { return m_isStarted && !m_stop; }
    // Lets the queued immediate jobs run, drops the delayed ones and ends the thread. Waits for
    // that, except on the task's own thread. Without a thread every job is dropped.
    // False when there is no thread.
    bool Stop();
    // Tries to start every thread that is missing; false while one is. Who waits for a job calls it
    // each kMissingRetryMs: he may be the only one who can.
    static bool StartMissing();
    static constexpr int kMissingRetryMs = 100;

    // Returns the job's identifier, 0 when the task takes no more (its thread has ended). Jobs
    // posted before Start() wait for it.
    unsigned PushTask(tagCallTask task);
    // Runs once the current job is done, before all that wait but earlier ones of this kind.
    void PushNextTask(tagCallTask task);
    // A repeating job is due again the same delay after its run has ended.
    unsigned PushDelayTask(tagCallTask task, int64_t delayMs, bool repeat);
    // Takes effect at the start of the thread's next pass; a job taken up before that still runs.
    bool CancelTask(unsigned id);

    const std::string& GetName() const { return m_name; }
    // The thread's kernel identifier, 0 before it runs.
    int GetThreadId() const { return m_threadId; }
    // The caller is on this task's thread.
    bool IsCurrent() const;

    // The descriptors that the thread watches; null when it watches none.
    virtual vumofe_table* GetFEvent() { return nullptr; }

protected:
    ~CVUMOTaskBase() override;

    // One pass: at most one immediate and one delayed job. False when there was nothing to do.
    bool RunOnce();
    // Waits until there is something to do, with waitMs of 0 only has a look; negative: no limit.
    // Must come back when wakeFd gets readable.
    virtual void Sleep(int wakeFd, int waitMs);
    virtual void OnThreadStart() {}
    virtual void OnThreadStop();

private:
    bool CreateThread();
    static int ThreadBody(void* self);
    void Runloop();

    const std::string m_name;
    const unsigned m_idleSleepMs;
    const int m_priority;
    CTaskQueue m_queue;
    std::atomic<int> m_threadId{0};
    std::atomic<bool> m_isStarted{false};
    std::atomic<bool> m_stop{false};
    std::atomic<bool> m_abandoned{false};  // the last owner let go on this thread
    vumothread* m_thread = nullptr;        // guarded by the lock on all started tasks
};

// A plain task thread of middle priority, not started; the caller owns the reference.
CVUMOTaskBase* vumotask_new(const char* name, unsigned idleSleepMs);

// The task whose thread this is; null on other threads.
CVUMOTaskBase* vumotask_get_current();
// The current task's descriptor table; null without a task, or when the task watches none.
vumofe_table* vumotask_get_current_fevent();

// PushTask(), PushDelayTask() and CancelTask() of the current task; 0 and false without one.
unsigned vumotask_push_current(tagCallTask task);
unsigned vumotask_push_delay_current(tagCallTask task, int64_t delayMs, bool repeat);
bool vumotask_cancel_current(unsigned id);
