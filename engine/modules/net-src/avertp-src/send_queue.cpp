/*
 * Sends datagrams in order: those waiting go first, and the new one joins them when the one at the
 * front fails or its own error may pass.
 */
#include "engine/modules/net-src/avertp-src/send_queue.h"

#include <cerrno>

#include "engine/framework/log.h"

namespace AVE {
namespace {

bool MayGoLater(int error) {
    return error == EAGAIN || error == EINTR || error == EPERM || error == ENOBUFS;
}

}  // namespace

int CSendQueue::Send(std::span<const uint8_t> datagram, const Sender& send) {
    while (!m_waiting.empty()) {
        const int sent = send(m_waiting.front());
        // Saved at once, since Keep and Log may change errno before the caller reads it.
        const int error = errno;
        // A datagram that fails for good leaves the queue, or it would block all behind it.
        if (sent >= 0 || !MayGoLater(error)) m_waiting.pop_front();
        if (sent >= 0) continue;
        Keep(datagram);
        Log("[Info] udp-client-conn: send queue remain size: %d\n",
            static_cast<int>(m_waiting.size()));
        errno = error;
        return sent;
    }
    const int sent = send(datagram);
    const int error = errno;
    if (sent < 0 && MayGoLater(error)) Keep(datagram);
    errno = error;
    return sent;
}

void CSendQueue::Keep(std::span<const uint8_t> datagram) {
    if (m_waiting.size() < kMaxWaiting) m_waiting.emplace_back(datagram.begin(), datagram.end());
}

}  // namespace AVE
