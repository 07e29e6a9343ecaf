// Puts resources that may vanish, such as a window, into their places on a task thread, in the
// order of the requests. Taking one away works at once and outdates what is still queued for its
// place.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>

class CVUMOTaskBase;

namespace VUMO::PRIVATE {

class FragileResourceSetter {
public:
    using Assign = std::function<void(void* resource)>;

    // `nextSeq` hands out growing numbers. The task must outlive the setter.
    FragileResourceSetter(CVUMOTaskBase* task, std::function<unsigned()> nextSeq);

    // `key` names the place. Null: `assign` runs inside the call, else on the task.
    // `assign` must not come back into this setter. Always true.
    bool SetResource(void* resource, int key, const Assign& assign);

private:
    struct State {
        std::mutex mutex;  // held while assigning
        std::map<int, unsigned> lastSeq;

        void SetNewSeq(int key, unsigned seq);
    };

    CVUMOTaskBase* const m_task;
    const std::function<unsigned()> m_nextSeq;
    // Queued assignments hold it weakly: they end with the setter.
    const std::shared_ptr<State> m_state = std::make_shared<State>();
};

}  // namespace VUMO::PRIVATE
