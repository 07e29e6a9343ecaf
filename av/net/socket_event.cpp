#include "av/net/socket_event.h"

#include <utility>

#include "base/fd_event.h"
#include "base/log.h"
#include "base/task_base.h"

namespace VUMO::BASE {

static constexpr char kTag[] = "SocketEvent";

CVumoSocketEvent::CVumoSocketEvent(int fd, Callback callback)
    : m_fd(fd), m_callback(std::move(callback)), m_table(vumotask_get_current_fevent()) {}

CVumoSocketEvent::~CVumoSocketEvent() {
    // Descriptor numbers are reused: an entry that is no longer ours belongs to somebody else.
    if (m_registered) vumofe_unset(m_table, m_fd, VUMOFE_ALL);
}

bool CVumoSocketEvent::SelectEvent(int events) {
    m_wanted = events;
    const bool add = !m_registered;
    int result;
    if (add) {
        result = vumofe_add(m_table, m_fd, events, VUMOFE_READ | VUMOFE_WRITE, OnFEEvent, this,
                            OnUnregistered);
        m_registered = result == 0;
    } else {
        result = vumofe_set(m_table, m_fd, events);
        if (const int unwanted = (VUMOFE_READ | VUMOFE_WRITE) & ~events)
            vumofe_unset(m_table, m_fd, unwanted);
    }
    TV_LOG(ESYSLOG_DEBUG, "[CVumoSocketEvent::SelectEvent] vumofe_%s socket:%d event:%d result:%d",
           add ? "add" : "set", m_fd, events, result);
    return result == 0;
}

void CVumoSocketEvent::OnFEEvent(vumofe_table* table, int fd, int events, void* user) {
    auto* self = static_cast<CVumoSocketEvent*>(user);
    // An error took the descriptor's interests away; its owner still waits for what comes of it.
    if (events & VUMOFE_ERROR) vumofe_set(table, fd, self->m_wanted);
    const Callback callback = self->m_callback;  // may destroy self
    callback(fd, events);
}

void CVumoSocketEvent::OnUnregistered(vumofe_table*, int, void* user) {
    static_cast<CVumoSocketEvent*>(user)->m_registered = false;
}

}  // namespace VUMO::BASE
