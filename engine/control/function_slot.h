#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <utility>

namespace AVE {

// A C function that the application registered, with its user pointer. It is called without a lock
// and only with its own pointer.
template <typename Function>
class CFunctionSlot {
public:
    // Any thread. Returns when the former function runs no more, unless it is called from inside.
    void Set(Function function, void* user) {
        std::unique_lock lock(m_mutex);
        const auto former = std::exchange(m_target, std::make_shared<Target>(function, user));
        if (s_depth > 0) return;
        m_returned.wait(lock, [&] { return former.use_count() == 1; });
    }
    bool IsSet() const {
        std::lock_guard lock(m_mutex);
        return m_target->first != nullptr;
    }
    template <typename... Args>
    void Call(Args&&... args) {
        std::unique_lock lock(m_mutex);
        if (!m_target->first) return;
        auto target = m_target;
        lock.unlock();
        ++s_depth;
        target->first(target->second, std::forward<Args>(args)...);
        --s_depth;
        lock.lock();
        target.reset();
        m_returned.notify_all();
    }

private:
    using Target = std::pair<Function, void*>;

    static inline thread_local int s_depth = 0;

    mutable std::mutex m_mutex;
    std::condition_variable m_returned;
    std::shared_ptr<Target> m_target = std::make_shared<Target>(nullptr, nullptr);
};

}  // namespace AVE
