/*
 * Turns an eventfd counter into a wake-up: Signal adds one, which makes the descriptor readable,
 * and the single read in Drain sets it back to zero.
 */
#include "base/wake_event.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <cstdint>

CWakeEvent::CWakeEvent() : m_fd(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {}

CWakeEvent::~CWakeEvent() {
    if (m_fd >= 0) close(m_fd);
}

void CWakeEvent::Signal() {
    const uint64_t one = 1;
    [[maybe_unused]] const auto written = write(m_fd, &one, sizeof one);  // full: signalled already
}

void CWakeEvent::Drain() {
    uint64_t count;
    [[maybe_unused]] const auto got = read(m_fd, &count, sizeof count);  // nothing: not signalled
}
