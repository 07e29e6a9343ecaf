#include "base/timer.h"

#include "base/log.h"
#include "base/real_timer.h"

CVUMOTimer::CVUMOTimer(bool multithread, CVUMOTaskBase* task)
    : m_timers(MakeRef<CVUMORealTimer>(this, multithread)), m_task(task) {}

CVUMOTimer::~CVUMOTimer() {
    m_timers->Abandon();
}

void CVUMOTimer::SetTimer(unsigned intervalMs, unsigned id, bool one_shot) {
    if (!m_task) m_task = CRefPtr(vumotask_get_current());
    if (!m_task) {
        vumolog_print_inner(ESYSLOG_ERROR, "Timer", __LINE__, "SetTimer Fail, Task = NULL");
        return;
    }
    m_timers->SetTimer(m_task.get(), intervalMs, id, one_shot);
}

void CVUMOTimer::KillTimer(unsigned id) {
    m_timers->KillTimer(id);
}

void CVUMOTimer::SetTask(CVUMOTaskBase* task) {
    if (task == m_task.get()) return;
    m_timers->KillTimer(kAllTimers);
    m_task = CRefPtr(task);
}

CVUMOTimer_MultiThread::CVUMOTimer_MultiThread() : m_timers(MakeRef<CVUMORealTimer>(this, true)) {}

CVUMOTimer_MultiThread::~CVUMOTimer_MultiThread() {
    m_timers->Abandon();
}

void CVUMOTimer_MultiThread::SetTimer(CVUMOTaskBase* task, unsigned intervalMs, unsigned id,
                                      bool one_shot) {
    m_timers->SetTimer(task, intervalMs, id, one_shot);
}

void CVUMOTimer_MultiThread::KillTimer(unsigned id) {
    m_timers->KillTimer(id);
}
