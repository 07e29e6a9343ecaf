/*
 * Wraps a function and an optional event into a functor and pushes it to a task as a call tied to
 * a holder. All posting forms end in the PostDelayedTask() that takes a holder. The event is set
 * in one of two ways: by RunFunctorTask() after the job, or by the functor's destructor when the
 * job never ran. PostAndWait() relies on this to return in either case.
 */
#include "base/queue_runner.h"

#include <utility>

#include "base/log.h"

namespace VUMO::BASE {

struct CVumoQueueRunner::vumo_functor_task {
    vumo_functor_task(std::function<void()> job, std::shared_ptr<CVUMOEvent> event)
        : job(std::move(job)), event(std::move(event)) {}
    vumo_functor_task(const vumo_functor_task&) = delete;
    // Also when the job was dropped: its poster must not wait for ever.
    ~vumo_functor_task() {
        job = nullptr;
        if (event) event->Set();
    }

    std::function<void()> job;
    std::shared_ptr<CVUMOEvent> event;
};

CVumoQueueRunner::CVumoQueueRunner() : m_holder(new Holder(this)) {}

CVumoQueueRunner::~CVumoQueueRunner() {
    // Clear() has to come first, as the holder may be gone after Release().
    m_holder->Clear();
    m_holder->Release();
}

unsigned CVumoQueueRunner::RunFunctorTask(vumo_functor_task& task) {
    task.job();
    task.job = nullptr;  // what it captured is gone before the poster goes on
    // Takes the event out, so that the destructor doesn't set it a second time.
    if (const auto event = std::exchange(task.event, nullptr)) event->Set();
    return 0;
}

unsigned CVumoQueueRunner::PostTask(CVumoQueueRunner* runner, std::function<void()> job,
                                    CVUMOTaskBase* task) {
    return PostDelayedTask(runner->GetHolder(), std::move(job), task, 0);
}

unsigned CVumoQueueRunner::PostTask(CRefCount* holder, std::function<void()> job,
                                    CVUMOTaskBase* task) {
    return PostDelayedTask(holder, std::move(job), task, 0);
}

unsigned CVumoQueueRunner::PostDelayedTask(CVumoQueueRunner* runner, std::function<void()> job,
                                           CVUMOTaskBase* task, int64_t delayMs,
                                           std::shared_ptr<CVUMOEvent> event) {
    return PostDelayedTask(runner->GetHolder(), std::move(job), task, delayMs, std::move(event));
}

unsigned CVumoQueueRunner::PostDelayedTask(CRefCount* holder, std::function<void()> job,
                                           CVUMOTaskBase* task, int64_t delayMs,
                                           std::shared_ptr<CVUMOEvent> event) {
    // Made before the check of task: with a null task the functor dies on return and sets the
    // event, which releases a waiter.
    auto functor = std::make_shared<vumo_functor_task>(std::move(job), std::move(event));
    if (!task) {
        vumolog_print_inner(ESYSLOG_ERROR, "task", __LINE__, "push task illegal argument!");
        return 0;
    }
    // Copies of the lambda share one functor, so its destructor runs only when the last copy is
    // gone.
    tagCallTask call(holder, [functor = std::move(functor)] { return RunFunctorTask(*functor); });
    if (delayMs < 1) return task->PushTask(std::move(call));
    return task->PushDelayTask(std::move(call), delayMs, false);
}

void CVumoQueueRunner::PostAndWait(CRefCount* holder, std::function<void()> job,
                                   CVUMOTaskBase* task) {
    // Shared, because the task thread may still be inside Set() when this function returns and
    // drops its own reference.
    const auto done = std::make_shared<CVUMOEvent>();
    PostDelayedTask(holder, std::move(job), task, 0, done);
    while (done->Wait(CVUMOTaskBase::kMissingRetryMs) != 0) CVUMOTaskBase::StartMissing();
}

}  // namespace VUMO::BASE
