// The application's registration of one callback interface.
//
// Calls hold no lock: the application may register, wait for "mt" or be slow inside them. A
// registration that replaced another waits with WaitForFormer() until calls of the former one have
// returned.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

#include "base/log.h"

namespace VUMO::BASE {

// Whether the calling thread is inside one of the application's callbacks.
inline int& CallbackDepth() {
    static thread_local int depth = 0;
    return depth;
}

template <class Interface>
class CallbackSlot {
public:
    // `logTag`: the word that log lines of registrations begin with. Must stay valid.
    explicit CallbackSlot(const char* logTag = "unnamed") : kTag(logTag) {}

    // Null clears. Dropped when a registration with a higher number came first.
    void Set(Interface* callback, uint32_t seq) {
        std::lock_guard lock(m_mutex);
        TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::SetCallbackInner], %p, seq: %u, old seq: %u",
               static_cast<void*>(callback), seq, m_seq);
        if (seq < m_seq) {
            TV_LOG(ESYSLOG_WARNING, "[CallbackCenter::SetCallbackInner], old req, abandon!");
            return;
        }
        m_callback = callback;
        m_seq = seq;
    }

    // Clears, and takes every later registration whatever its number.
    void Reset() {
        std::lock_guard lock(m_mutex);
        m_callback = nullptr;
        m_seq = 0;
    }

    // Clears, and drops registrations that are on their way already.
    void Withdraw() {
        std::lock_guard lock(m_mutex);
        m_callback = nullptr;
        ++m_seq;
    }

    // Returns at once inside a callback, which might wait for itself.
    void WaitForFormer() {
        if (CallbackDepth() > 0) return;
        std::unique_lock lock(m_mutex);
        m_returned.wait(lock, [this] {
            return std::all_of(m_running.begin(), m_running.end(),
                               [this](Interface* callback) { return callback == m_callback; });
        });
    }

    template <typename Call>
    void Run(Call&& call) {
        const Running running(*this);
        if (running.callback) call(*running.callback);
    }

    // For log lines.
    void* Get() const {
        std::lock_guard lock(m_mutex);
        return m_callback;
    }

private:
    struct Running {
        explicit Running(CallbackSlot& slot) : slot(slot) {
            ++CallbackDepth();
            std::lock_guard lock(slot.m_mutex);
            callback = slot.m_callback;
            if (callback) slot.m_running.push_back(callback);
        }
        ~Running() {
            --CallbackDepth();
            if (!callback) return;
            std::lock_guard lock(slot.m_mutex);
            slot.m_running.erase(std::find(slot.m_running.begin(), slot.m_running.end(), callback));
            slot.m_returned.notify_all();
        }
        CallbackSlot& slot;
        Interface* callback = nullptr;
    };

    const char* const kTag;
    mutable std::mutex m_mutex;
    std::condition_variable m_returned;
    Interface* m_callback = nullptr;
    uint32_t m_seq = 0;
    std::vector<Interface*> m_running;  // once for each call under way
};

}  // namespace VUMO::BASE
