#pragma once

#include <functional>
#include <memory>

#include "base/ref_count.h"
#include "base/task_base.h"
#include "tivora/event.h"

namespace VUMO::BASE {

// Posts functions to task threads for an owner that may die before they run. The usual way is a
// member: CVumoQueueRunner m_runner; once it is destroyed, what it posted is dropped. The function
// runs on the task thread, also when the poster is on it already.
//
// Instead of a runner the first argument may be the owner's CScopeHolder, or a null holder for a
// function that has to run whoever died meanwhile.
class CVumoQueueRunner {
public:
    using Holder = CScopeHolder<CVumoQueueRunner>;

    CVumoQueueRunner();
    CVumoQueueRunner(const CVumoQueueRunner&) = delete;
    CVumoQueueRunner& operator=(const CVumoQueueRunner&) = delete;
    ~CVumoQueueRunner();

    // The job's identifier for CVUMOTaskBase::CancelTask(), 0 when the task takes no more.
    static unsigned PostTask(CVumoQueueRunner* runner, std::function<void()> job,
                             CVUMOTaskBase* task);
    static unsigned PostTask(CRefCount* holder, std::function<void()> job, CVUMOTaskBase* task);

    // Runs once, delayMs from now; below 1 at the next turn. The event, when given, is set after
    // the function ran, and also when it is dropped, so that a waiter never hangs on a dead owner.
    // Don't wait on the task's own thread.
    static unsigned PostDelayedTask(CVumoQueueRunner* runner, std::function<void()> job,
                                    CVUMOTaskBase* task, int64_t delayMs,
                                    std::shared_ptr<CVUMOEvent> event = nullptr);
    static unsigned PostDelayedTask(CRefCount* holder, std::function<void()> job,
                                    CVUMOTaskBase* task, int64_t delayMs,
                                    std::shared_ptr<CVUMOEvent> event = nullptr);

    // Returns when the function ran or was dropped. Not on the task's own thread.
    static void PostAndWait(CRefCount* holder, std::function<void()> job, CVUMOTaskBase* task);

    CRefCount* GetHolder() const { return m_holder; }

private:
    struct vumo_functor_task;
    static unsigned RunFunctorTask(vumo_functor_task& task);

    Holder* m_holder;
};

}  // namespace VUMO::BASE
