/*
 * Passes room events to the application's callback on the main task. A mutex guards the pointer
 * and a sequence number, by which SetCallbackInner drops requests older than the last one taken.
 */
#include "room/callback_center.h"

#include "av/settings/task_runner.h"
#include "base/log.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "CallbackCenter";

bool CallbackCenter::Uninit() {
    std::lock_guard lock(m_mutex);
    // One above the stored number passes the check for old requests.
    SetCallbackInner(nullptr, m_seq + 1);
    m_seq = 0;
    return true;
}

void CallbackCenter::SetCallbackInner(IVumoRoomCallback* callback, uint32_t seq) {
    std::lock_guard lock(m_mutex);
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::SetCallbackInner], %p, seq: %u, old seq: %u",
           static_cast<void*>(callback), seq, m_seq);
    if (seq < m_seq) {
        TV_LOG(ESYSLOG_WARNING, "[CallbackCenter::SetCallbackInner], old req, abandon!");
        return;
    }
    m_seq = seq;
    m_callback = callback;
}

void CallbackCenter::OnLogoutRoom(int error, const char* roomID) {
    // The ID is copied because the caller's text may be gone when the task runs.
    AV::PostToMainTask([weak = weak_from_this(), error, room = std::string(roomID)] {
        const auto self = weak.lock();
        if (!self) return;
        std::lock_guard lock(self->m_mutex);
        if (self->m_callback) self->m_callback->OnLogoutRoom(error, room.c_str());
    });
}

}  // namespace VUMO::ROOM
