#include "base/task_base.h"

#include <poll.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <utility>

#include "base/log.h"
#include "base/system.h"
#include "base/thread.h"
#include "base/thread_slots.h"

namespace {

constexpr char kTag[] = "task";

// The tasks between their Start() and Stop().
struct Started {
    std::mutex mutex;  // guards their m_thread too
    std::set<CVUMOTaskBase*> tasks;
    std::atomic<bool> isOneMissing{false};  // the system had no thread for it
};

// Never destroyed: tasks may end after the static objects.
Started& GetStarted() {
    static Started& started = *new Started;
    return started;
}

}  // namespace

CVUMOTaskBase::CVUMOTaskBase(const char* name, unsigned idleSleepMs, int priority)
    : m_name(name ? name : ""), m_idleSleepMs(idleSleepMs), m_priority(priority) {
    vumolog_print_inner(ESYSLOG_NOTICE, "task", __LINE__, "create a Task[%s]",
                        m_name.empty() ? "unname" : m_name.c_str());
}

CVUMOTaskBase::~CVUMOTaskBase() {
    vumolog_print_inner(ESYSLOG_NOTICE, "task", __LINE__, "delete a Task[%s][%d]",
                        m_name.empty() ? "unname" : m_name.c_str(), GetThreadId());
}

int CVUMOTaskBase::Release() {
    // The last reference is kept until the thread has ended: jobs that still run take and release
    // references too, and must not find themselves last.
    std::atomic_ref refs(m_refs);
    for (int count = refs; count > 1;) {
        if (refs.compare_exchange_weak(count, count - 1)) return 0;
    }
    if (IsCurrent()) {
        // The loop that called us needs the object until it ends; the thread deletes it then.
        m_abandoned = true;
        m_stop = true;
        return 1;
    }
    Stop();
    m_queue.Close();
    if (refs.fetch_sub(1) == 1) delete this;
    return 1;
}

bool CVUMOTaskBase::Start() {
    Started& started = GetStarted();
    std::unique_lock lock(started.mutex);
    if (m_isStarted || m_stop) {
        vumolog_print_inner(ESYSLOG_WARNING, "task", __LINE__,
                            m_stop ? "thread[%d] was stopped!" : "thread[%d] aready started!",
                            vumothread_gettid());
        return false;
    }
    m_isStarted = true;
    started.tasks.insert(this);
    if (CreateThread()) return true;
    started.isOneMissing = true;
    const bool isFirst =
        std::ranges::none_of(started.tasks, [](const auto* task) { return task->m_thread; });
    for (CVUMOTaskBase* task : started.tasks) task->m_queue.Wake();  // they may sleep for long
    lock.unlock();
    TV_LOG(ESYSLOG_ERROR, "no thread for Task[%s] yet, trying again", m_name.c_str());
    while (isFirst && !StartMissing()) vumo_sleep_ms(kMissingRetryMs);
    return true;
}

bool CVUMOTaskBase::StartMissing() {
    Started& started = GetStarted();
    if (!started.isOneMissing) return true;
    std::lock_guard lock(started.mutex);
    started.isOneMissing = !std::ranges::all_of(started.tasks, &CVUMOTaskBase::CreateThread);
    return !started.isOneMissing;
}

// With the lock on the started tasks. True when the task has its thread, or needs none any more.
bool CVUMOTaskBase::CreateThread() {
    if (!m_thread && !m_stop) m_thread = vumothread_create(ThreadBody, this, m_priority);
    return m_thread || m_stop;
}

bool CVUMOTaskBase::Stop() {
    vumothread* thread;
    bool neverRan;
    {
        Started& started = GetStarted();
        std::lock_guard lock(started.mutex);
        const bool wasStarted = started.tasks.erase(this) != 0;
        if (wasStarted) m_stop = true;
        neverRan = wasStarted && !m_thread;
        if (m_thread && IsCurrent()) return true;
        thread = std::exchange(m_thread, nullptr);
    }
    if (neverRan) m_queue.Close();  // nobody waits for what nobody will run
    if (!thread) {
        vumolog_print_inner(ESYSLOG_WARNING, "task", __LINE__, "thread[%d] has not started yet!",
                            vumothread_gettid());
        return false;
    }
    m_queue.Wake();
    vumothread_terminate(thread, -1);
    return true;
}

bool CVUMOTaskBase::IsCurrent() const {
    return vumotask_get_current() == this;
}

unsigned CVUMOTaskBase::PushTask(tagCallTask task) {
    const unsigned id = m_queue.Push(std::move(task));
    StartMissing();
    return id;
}

void CVUMOTaskBase::PushNextTask(tagCallTask task) {
    m_queue.PushNext(std::move(task));
    StartMissing();
}

unsigned CVUMOTaskBase::PushDelayTask(tagCallTask task, int64_t delayMs, bool repeat) {
    const unsigned id = m_queue.PushDelayed(std::move(task), vumo_steady_ms(), delayMs, repeat);
    StartMissing();
    return id;
}

bool CVUMOTaskBase::CancelTask(unsigned id) {
    if (id == 0) {
        vumolog_print_inner(ESYSLOG_ERROR, "task", __LINE__, "cancel task illegal argument!");
        return false;
    }
    m_queue.Cancel(id);
    return true;
}

int CVUMOTaskBase::ThreadBody(void* argument) {
    auto* self = static_cast<CVUMOTaskBase*>(argument);
    self->Runloop();
    if (!self->m_abandoned) return 0;

    // Nobody is left to give the thread back or to delete the task.
    vumothread* thread;
    {
        std::lock_guard lock(GetStarted().mutex);
        thread = std::exchange(self->m_thread, nullptr);
    }
    vumothread_terminate(thread, -1);
    self->Release();
    return 0;
}

void CVUMOTaskBase::Runloop() {
    vumolog_print_inner(ESYSLOG_NOTICE, "task", __LINE__, "enter Runloop");
    m_threadId = vumothread_gettid();
    vumotls_set(kCurrentTaskSlot, this);
    if (!m_name.empty()) vumothread_set_name(m_name.c_str());
    OnThreadStart();

    while (!m_stop || !m_queue.CloseIfDrained()) {
        const bool ran = RunOnce();
        int waitMs = ran ? 0 : m_queue.SleepMs(vumo_steady_ms());
        if (m_queue.WakeFd() < 0 && waitMs != 0) waitMs = static_cast<int>(m_idleSleepMs);
        if (waitMs != 0 && !StartMissing())
            waitMs = waitMs < 0 ? kMissingRetryMs : std::min(waitMs, kMissingRetryMs);
        Sleep(m_queue.WakeFd(), waitMs);
        m_queue.Awake();
    }

    vumolog_print_inner(ESYSLOG_NOTICE, "task", __LINE__, "thread %s will stop", m_name.c_str());
    OnThreadStop();
    vumothread_set_name(nullptr);
    vumotls_set(kCurrentTaskSlot, nullptr);
}

bool CVUMOTaskBase::RunOnce() {
    const int64_t now = vumo_steady_ms();
    m_queue.ApplyCancels();

    bool ran = false;
    if (const auto job = m_queue.TakeImmediate()) {
        job->task.Invoke();
        ran = true;
    }

    auto job = m_queue.TakeDue(now);
    if (!job) return ran;
    const unsigned result = job->task.Invoke();
    if (!job->repeat) return true;
    if (result == tagCallTask::kHolderGone) {
        vumolog_print_inner(ESYSLOG_ERROR, "task", __LINE__,
                            "object is not valid anymore for task[%u], just remove it! please call "
                            "CancelTask when object destroyed....",
                            job->id);
        m_queue.Forget(job->id);
    } else {
        m_queue.Repeat(std::move(*job), vumo_steady_ms());
    }
    return true;
}

void CVUMOTaskBase::Sleep(int wakeFd, int waitMs) {
    if (waitMs == 0) return;
    pollfd wake{.fd = wakeFd, .events = POLLIN};
    poll(&wake, 1, waitMs);
}

void CVUMOTaskBase::OnThreadStop() {
    vumolog_print_inner(ESYSLOG_NOTICE, "task", __LINE__, "thread %s stop", m_name.c_str());
}

CVUMOTaskBase* vumotask_new(const char* name, unsigned idleSleepMs) {
    return new CVUMOTaskBase(name, idleSleepMs, 1);
}

CVUMOTaskBase* vumotask_get_current() {
    return static_cast<CVUMOTaskBase*>(vumotls_get(kCurrentTaskSlot));
}

vumofe_table* vumotask_get_current_fevent() {
    if (CVUMOTaskBase* task = vumotask_get_current()) return task->GetFEvent();
    vumolog_print_inner(ESYSLOG_NOTICE, "task", __LINE__, "get task error");
    return nullptr;
}

unsigned vumotask_push_current(tagCallTask task) {
    if (CVUMOTaskBase* current = vumotask_get_current()) return current->PushTask(std::move(task));
    vumolog_print_inner(ESYSLOG_ERROR, "task", __LINE__, "push task illegal argument!");
    return 0;
}

unsigned vumotask_push_delay_current(tagCallTask task, int64_t delayMs, bool repeat) {
    if (CVUMOTaskBase* current = vumotask_get_current()) {
        return current->PushDelayTask(std::move(task), delayMs, repeat);
    }
    vumolog_print_inner(ESYSLOG_ERROR, "task", __LINE__, "push delay illegal argument!");
    return 0;
}

bool vumotask_cancel_current(unsigned id) {
    if (CVUMOTaskBase* current = vumotask_get_current()) return current->CancelTask(id);
    vumolog_print_inner(ESYSLOG_ERROR, "task", __LINE__, "cancel task illegal argument!");
    return false;
}
