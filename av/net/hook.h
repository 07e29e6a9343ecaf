// A function that one thread installs while another calls it.
#pragma once

#include <functional>
#include <mutex>
#include <utility>

namespace VUMO::BASE {

// Assign a function to install it, null to withdraw it. A call that is already running ends
// undisturbed, so what the function uses must outlive the calling thread or be held by it.
template <typename Signature>
class Hook {
public:
    Hook& operator=(std::function<Signature> function) {
        {
            std::lock_guard lock(m_mutex);
            m_function.swap(function);
        }
        return *this;  // the former function dies outside the lock
    }

    // A copy to call without the lock; empty when none is installed.
    std::function<Signature> Get() const {
        std::lock_guard lock(m_mutex);
        return m_function;
    }

private:
    mutable std::mutex m_mutex;
    std::function<Signature> m_function;
};

}  // namespace VUMO::BASE
