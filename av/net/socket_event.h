// Watches one descriptor that somebody else opens and closes, on the current task's event table.
// Created, used and destroyed on that task's thread, also from inside its own callback.
#pragma once

#include <functional>

struct vumofe_table;

namespace VUMO::BASE {

class CVumoSocketEvent {
public:
    // events: VUMOFE_READ, VUMOFE_WRITE and VUMOFE_ERROR as they were reported together.
    using Callback = std::function<void(int fd, int events)>;

    CVumoSocketEvent(int fd, Callback callback);
    ~CVumoSocketEvent();  // no report follows, and the table forgets the descriptor
    CVumoSocketEvent(const CVumoSocketEvent&) = delete;
    CVumoSocketEvent& operator=(const CVumoSocketEvent&) = delete;

    // Replaces the wanted readiness: VUMOFE_READ, VUMOFE_WRITE or both. It stays wanted until
    // changed, also after an error. False: the table is full.
    bool SelectEvent(int events);

private:
    static void OnFEEvent(vumofe_table* table, int fd, int events, void* self);
    static void OnUnregistered(vumofe_table* table, int fd, void* self);

    const int m_fd;
    const Callback m_callback;
    vumofe_table* const m_table;
    int m_wanted = 0;
    bool m_registered = false;  // the table's entry for the descriptor is this object's
};

}  // namespace VUMO::BASE
