#include "base/event.h"

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "base/log.h"

struct vumoevent {
    const bool manualReset;
    bool set;
    std::mutex mutex;
    std::condition_variable changed;
};

namespace {

int IllegalArgument() {
    vumolog_print_inner(ESYSLOG_ERROR, "event", __LINE__, "illegal argument!");
    return errno = EINVAL;
}

}  // namespace

vumoevent* vumoevent_create(int manual_reset, int initially_set) {
    return new vumoevent{.manualReset = manual_reset != 0, .set = initially_set != 0};
}

int vumoevent_destroy(vumoevent* event) {
    if (!event) return IllegalArgument();
    delete event;
    return 0;
}

int vumoevent_set(vumoevent* event) {
    if (!event) return IllegalArgument();
    // Under the lock: the waiter may destroy the event as soon as it can take the lock.
    std::lock_guard lock(event->mutex);
    event->set = true;
    event->changed.notify_all();
    return 0;
}

int vumoevent_is_set(vumoevent* event) {
    if (!event) return IllegalArgument();
    std::lock_guard lock(event->mutex);
    return event->set;
}

int vumoevent_reset(vumoevent* event) {
    if (!event) return IllegalArgument();
    std::lock_guard lock(event->mutex);
    event->set = false;
    return 0;
}

int vumoevent_wait(vumoevent* event) {
    return vumoevent_timedwait(event, -1);
}

int vumoevent_timedwait(vumoevent* event, int ms) {
    if (!event) return IllegalArgument();
    std::unique_lock lock(event->mutex);
    const auto isSet = [event] { return event->set; };
    if (ms == -1) {
        event->changed.wait(lock, isSet);
    } else if (!event->changed.wait_for(lock, std::chrono::milliseconds(ms), isSet)) {
        return ETIMEDOUT;
    }
    if (!event->manualReset) event->set = false;
    return 0;
}

CVUMOEvent::CVUMOEvent() : m_event(vumoevent_create(1, 0)) {}

CVUMOEvent::~CVUMOEvent() {
    vumoevent_destroy(m_event);
}

void CVUMOEvent::Set() {
    vumoevent_set(m_event);
}

int CVUMOEvent::Wait(int timeoutMs) {
    return vumoevent_timedwait(m_event, timeoutMs);
}
