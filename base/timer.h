#pragma once

#include "base/ref_ptr.h"
#include "base/task_base.h"

class CVUMORealTimer;

class CVUMOTimerBase {
public:
    // Called on the task thread.
    virtual void OnTimer(unsigned id) = 0;

protected:
    ~CVUMOTimerBase() = default;
};

// Timers of one owner, who derives from this and implements OnTimer(). Identifiers are the owner's
// own choice. All calls belong on the thread of the bound task; without one, the first SetTimer()
// binds the thread that it is called on.
class CVUMOTimer : public CVUMOTimerBase {
public:
    static constexpr unsigned kAllTimers = 0xFFFFFFFF;

    explicit CVUMOTimer(bool multithread = false, CVUMOTaskBase* task = nullptr);
    CVUMOTimer(const CVUMOTimer&) = delete;
    CVUMOTimer& operator=(const CVUMOTimer&) = delete;
    virtual ~CVUMOTimer();

    // Starts a timer, in place of one that runs under the same identifier. Repeats, each time the
    // interval after its last call has ended, unless one_shot.
    void SetTimer(unsigned intervalMs, unsigned id, bool one_shot);
    void KillTimer(unsigned id);
    // Kills all timers and binds the set to another task.
    void SetTask(CVUMOTaskBase* task);

private:
    CRefPtr<CVUMORealTimer> m_timers;
    CRefPtr<CVUMOTaskBase> m_task;
};

// The same for an owner whose timers are set from any thread, each on a task of its own. OnTimer()
// must not be running when the owner is destroyed: kill the timers first and let their tasks
// finish.
class CVUMOTimer_MultiThread : public CVUMOTimerBase {
public:
    CVUMOTimer_MultiThread();
    CVUMOTimer_MultiThread(const CVUMOTimer_MultiThread&) = delete;
    CVUMOTimer_MultiThread& operator=(const CVUMOTimer_MultiThread&) = delete;
    virtual ~CVUMOTimer_MultiThread();

    void SetTimer(CVUMOTaskBase* task, unsigned intervalMs, unsigned id, bool one_shot);
    void KillTimer(unsigned id);

private:
    CRefPtr<CVUMORealTimer> m_timers;
};
