/*
 * Runs a UDP session on one thread: Open posts Run, which connects, loops over poll and batched
 * receives, and reports the end. Other threads reach the loop through m_closing and the wake
 * descriptor. When the socket's buffer is large enough and mayGather agrees, the loop sleeps
 * without watching the socket and then takes what has gathered. Packets are handed on as views of
 * buffers that the next batch overwrites.
 */
#include "engine/modules/net-src/avertp-src/connection_udp.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "engine/framework/log.h"
#include "engine/net/ipv4_resolver.h"

namespace AVE {
namespace {

constexpr size_t kMaxPacket = 6144;
constexpr size_t kBatch = 32;
constexpr int kMaxBatches = 8;  // before timers get their turn
constexpr int kGatherMs = 100;
constexpr int kMaxAgeMs = 1000;
constexpr int kSendBuffer = 128 << 10;
// The usual size holds less than a key frame.
constexpr int kReceiveBuffer = 2 << 20;

// Returns its size.
int GrowBuffer(int fd, int option, const char* name, int wanted) {
    int size = 0;
    socklen_t length = sizeof size;
    getsockopt(fd, SOL_SOCKET, option, &size, &length);
    Log("[Info] udp conn -- socket %s buffer size: %d\n", name, size);
    if (size >= wanted) return size;
    // Linux doubles a requested size and reports the doubled one. Where the system's limit is
    // 212992 bytes, a request for 2097152 ends at 425984.
    setsockopt(fd, SOL_SOCKET, option, &wanted, sizeof wanted);
    getsockopt(fd, SOL_SOCKET, option, &size, &length);
    Log("[Info] udp conn -- socket %s buffer resize: %d\n", name, size);
    return size;
}

int64_t Milliseconds(const timespec& time) {
    return int64_t{time.tv_sec} * 1000 + time.tv_nsec / 1000000;
}

// How long the datagram waited in the socket, by the system's clock. It may have been set since.
int AgeMs(msghdr& message, int64_t now) {
    const cmsghdr* header = CMSG_FIRSTHDR(&message);
    if (!header || header->cmsg_type != SCM_TIMESTAMPNS) return 0;
    timespec arrival{};
    std::memcpy(&arrival, CMSG_DATA(header), sizeof arrival);
    const int64_t age = now - Milliseconds(arrival);
    // A clock set back can give a negative age and one set forward a large one. Both count as 0,
    // as does a true wait of more than 1000 ms; an age of 40 is returned as it is.
    return age < 0 || age > kMaxAgeMs ? 0 : static_cast<int>(age);
}

// What the network tells of one datagram says little of the next.
bool IsPassing(int error) {
    switch (error) {
        case EAGAIN:
        case EINTR:
        // A connected UDP socket reports an ICMP port unreachable this way, on a later call than
        // the one that caused it.
        case ECONNREFUSED:
        case EHOSTUNREACH:
        case ENETUNREACH:
        case ENETDOWN:
        case EHOSTDOWN:
        case EPROTO:
        case ENOPROTOOPT:
        case ENOBUFS:
        case ENOMEM:
            return true;
        default:
            return false;
    }
}

}  // namespace

int CUDPClientConn::Open(const std::string& threadName) {
    Close();
    if (m_wake.GetReadFd() < 0) {
        LogError("[ERROR] udp-client-conn: no descriptor left\n");
        return -1;
    }
    // After Close, which set it to true, and before the thread starts, whose loop would otherwise
    // end at once.
    m_closing = false;
    m_thread.Start((threadName + "-udp").c_str());
    return m_thread.Post([this] {
        Run();
        return 0;
    })
               ? 0
               : -1;
}

void CUDPClientConn::Close() {
    MarkClosing();
    // A thread can't wait for its own end. The connection is already marked by now and ends after
    // the delegate returns.
    if (m_thread.IsCurrentThread()) {
        LogError("[ERROR] udp-client-conn: closed from a delegate\n");
        return;
    }
    m_thread.Stop();
    // A signal left over would cut short the first wait of the next Open.
    m_wake.Drain();
}

void CUDPClientConn::MarkClosing() {
    // The flag goes first. The other way round, the thread could drain the signal, find the flag
    // still unset and sleep for a full time-out.
    m_closing = true;
    m_wake.Signal();
}

void CUDPClientConn::Run() {
    if (Connect()) {
        if (m_delegates.connected) m_delegates.connected();
        ReceiveLoop();
    }
    // Before CloseSocket, so the socket of a connection that worked is still open while the
    // delegate runs.
    if (m_delegates.closed) m_delegates.closed();
    CloseSocket();
}

void CUDPClientConn::CloseSocket() {
    if (m_socket >= 0) close(m_socket);
    m_socket = -1;
    m_unsent.Clear();
}

bool CUDPClientConn::Connect() {
    // Connecting a UDP socket sends nothing, so the first address that the system accepts is
    // taken, whether or not a server answers there.
    for (const std::string& address : ResolveIpv4(m_host, m_wake, m_closing)) {
        LogConnecting(address);
        if (!ConnectTo(address)) {
            LogFailed(address, errno);
            continue;
        }
        if (m_channel == -1)
            Log("[INFO] udp-client-conn: connected to server, publisher...\n");
        else
            Log("[INFO] udp-client-conn: connected to server, Channel_Index:%d \n", m_channel);
        return true;
    }
    return false;
}

void CUDPClientConn::LogConnecting(const std::string& address) const {
    if (m_channel == -1)
        Log("[INFO] udp-client-conn: connecting to server [%d, %s] publisher...\n", 4,
            address.c_str());
    else
        Log("[INFO] udp-client-conn: connecting to server [%d, %s] Channel_Index:%d...\n", 4,
            address.c_str(), m_channel);
}

void CUDPClientConn::LogFailed(const std::string& address, int error) const {
    if (m_channel == -1)
        LogError("[ERROR] udp-client-conn: failed connect to server[%s] err=[%d]  Publisher\n",
                 address.c_str(), error);
    else
        LogError(
            "[ERROR] udp-client-conn: failed connect to server[%s] err=[%d]  "
            "Channel_Index:%d\n",
            address.c_str(), error, m_channel);
}

bool CUDPClientConn::BindLocalPort() const {
    if (m_localPort == 0) return true;
    const sockaddr_in local{.sin_family = AF_INET, .sin_port = htons(m_localPort)};
    if (bind(m_socket, reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0) {
        // Kept because logging may change errno, which Connect reports.
        const int error = errno;
        LogError("[ERROR] udp-client-conn: error bind to local port [%d] err=[%d]\n", m_localPort,
                 error);
        errno = error;
        return false;
    }
    Log("[Info] udp-client-conn: bind to local port [%d]\n", m_localPort);
    return true;
}

bool CUDPClientConn::ConnectTo(const std::string& address) {
    // A failed attempt can leave its socket open; the next one closes it here, and Run closes the
    // last.
    CloseSocket();
    sockaddr_in server{.sin_family = AF_INET, .sin_port = htons(m_port)};
    if (inet_pton(AF_INET, address.c_str(), &server.sin_addr) != 1) return false;
    m_socket = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_UDP);
    if (m_socket < 0) return false;
    GrowBuffer(m_socket, SO_SNDBUF, "send", kSendBuffer);
    // A process with the right to do so is not bound by the system's limit.
    setsockopt(m_socket, SOL_SOCKET, SO_RCVBUFFORCE, &kReceiveBuffer, sizeof kReceiveBuffer);
    // False when the system's limit keeps the buffer small. The loop then doesn't gather, since
    // packets could overflow the buffer while nobody reads.
    m_hasRoom = GrowBuffer(m_socket, SO_RCVBUF, "rcv", kReceiveBuffer) >= kReceiveBuffer;
    const int on = 1;
    // Makes the kernel attach the arrival time that AgeMs reads.
    setsockopt(m_socket, SOL_SOCKET, SO_TIMESTAMPNS, &on, sizeof on);
    m_address = server.sin_addr.s_addr;
    if (!BindLocalPort()) return false;
    // Fixes the peer: the kernel then accepts datagrams from this address and port, which HandOn
    // gives as the sender's.
    if (connect(m_socket, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0) {
        const int error = errno;
        LogError("[ERROR] udp-client-conn: error connect to ip [%s] port[%d]\n", address.c_str(),
                 m_port);
        errno = error;
        return false;
    }
    sockaddr_in local{};
    socklen_t length = sizeof local;
    if (getsockname(m_socket, reinterpret_cast<sockaddr*>(&local), &length) == 0)
        Log("[Info] udp-client-conn: local port: %d\n", ntohs(local.sin_port));
    Log("[Info] udp-client-conn: connect to ip [%s] port[%d]\n", address.c_str(), m_port);
    return true;
}

void CUDPClientConn::PrepareBuffers() {
    m_memory.resize(kBatch * kMaxPacket);
    m_buffers.resize(kBatch);
    m_messages.assign(kBatch, {});
    m_times.resize(kBatch);
    for (size_t i = 0; i < kBatch; ++i) {
        // These point into the vectors, which must not grow while they are in use. Buffer 3 begins
        // at byte 18432 of m_memory.
        m_buffers[i] = {&m_memory[i * kMaxPacket], kMaxPacket};
        m_messages[i].msg_hdr.msg_iov = &m_buffers[i];
        m_messages[i].msg_hdr.msg_iovlen = 1;
        m_messages[i].msg_hdr.msg_control = &m_times[i];
    }
}

void CUDPClientConn::ReceiveLoop() {
    PrepareBuffers();
    pollfd fds[] = {{.fd = m_wake.GetReadFd(), .events = POLLIN},
                    {.fd = m_socket, .events = POLLIN}};
    while (!m_closing) {
        int timeoutMs = m_delegates.pollTimeout ? m_delegates.pollTimeout() : 100;
        const bool gathers =
            m_hasRoom && !m_hasMore && m_delegates.mayGather && m_delegates.mayGather();
        if (gathers) timeoutMs = std::min(timeoutMs, kGatherMs);
        // Gathering leaves the socket out of the poll, so an arriving packet doesn't end the
        // sleep; the wake descriptor still does. A pollTimeout of 20 ms is kept, one of 500
        // becomes 100.
        const int ready = poll(fds, gathers ? 1 : 2, timeoutMs);
        if (ready < 0 && errno != EINTR && errno != EAGAIN) {
            LogError("[ERROR] udp-client-conn: poll error [%d]\n", errno);
            return;
        }
        if (ready > 0 && fds[0].revents) m_wake.Drain();
        // Also for an error, which receiving clears.
        const bool readable = gathers || (ready > 0 && fds[1].revents);
        if (readable && !m_closing && !Receive()) return;
    }
    Log("[INFO] udp-conn: abort\n");
}

// False: the socket is of no use any more.
bool CUDPClientConn::Receive() {
    m_hasMore = false;
    for (int i = 0; i < kMaxBatches && !m_closing; ++i) {
        // The kernel overwrites this length with what it filled in, so it has to be set again
        // before each call.
        for (mmsghdr& message : m_messages) message.msg_hdr.msg_controllen = sizeof(ArrivalTime);
        const int count = recvmmsg(m_socket, m_messages.data(), kBatch, MSG_DONTWAIT, nullptr);
        if (count < 0) {
            if (IsPassing(errno)) return true;
            LogError("[ERROR] udp-client-conn: recv error [%d]\n", errno);
            return false;
        }
        HandOn(count);
        if (count < int{kBatch}) return true;  // that was all
    }
    // Reached after eight full batches, which are 256 datagrams, or when closing. The loop then
    // asks for the time-out again and polls the socket without gathering.
    m_hasMore = true;
    return true;
}

void CUDPClientConn::HandOn(int count) {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    // A delegate may mark the connection as closing, and then the rest of the batch is dropped.
    for (int i = 0; i < count && !m_closing; ++i) {
        // A datagram of more than 6144 bytes arrives cut off and is dropped whole.
        const bool whole = !(m_messages[i].msg_hdr.msg_flags & MSG_TRUNC);
        if (!whole || m_messages[i].msg_len == 0 || !m_delegates.received) continue;
        auto* data = static_cast<uint8_t*>(m_buffers[i].iov_base);
        m_delegates.received({.bytes = {data, m_messages[i].msg_len},
                              .address = m_address,
                              .port = m_port,
                              .ageMs = AgeMs(m_messages[i].msg_hdr, Milliseconds(now))});
    }
}

int CUDPClientConn::Send(std::span<const uint8_t> packet) {
    const auto sendNow = [this](std::span<const uint8_t> datagram) {
        return static_cast<int>(send(m_socket, datagram.data(), datagram.size(), MSG_NOSIGNAL));
    };
    const int sent = m_peer == Peer::kSink ? m_unsent.Send(packet, sendNow) : sendNow(packet);
    // A refused datagram of before is reported here too; heartbeats tell when the server is gone.
    if (sent < 0 && !IsPassing(errno))
        LogError("[ERROR] udp-client-conn: send error [%d]\n", errno);
    // A full send buffer gives EAGAIN, so -1 goes back without a line of log.
    return sent;
}

}  // namespace AVE
