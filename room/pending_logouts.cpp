#include "room/pending_logouts.h"

namespace VUMO::ROOM {

std::shared_ptr<void> PendingLogouts::Begin() {
    std::lock_guard lock(m_mutex);
    ++m_count;
    return {nullptr, [this](void*) {
                std::lock_guard lock(m_mutex);
                --m_count;
                m_ended.notify_all();
            }};
}

bool PendingLogouts::Wait(std::chrono::milliseconds timeout) {
    std::unique_lock lock(m_mutex);
    return m_ended.wait_for(lock, timeout, [this] { return m_count == 0; });
}

PendingLogouts& GetPendingLogouts() {
    // Leaked on purpose: requests may still end while the process exits.
    static PendingLogouts& pending = *new PendingLogouts;
    return pending;
}

}  // namespace VUMO::ROOM
