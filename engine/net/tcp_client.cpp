/*
 * Runs one TCP connection at a time on a thread of its own. After StartThread, Connect posts
 * RunConnection, which resolves the host, tries its addresses in turn and stays in ReceiveLoop
 * until the connection ends. Send writes directly while nothing is queued and leaves the rest in
 * m_pending for the loop. m_wake gets the thread out of poll, m_sendMutex guards the queue and the
 * handover of the socket, and m_readMutex guards the exchange between ReadNow and the loop.
 */
#include "engine/net/tcp_client.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <utility>

#include "base/system.h"
#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"
#include "engine/net/ipv4_resolver.h"
#include "engine/net/net_quality.h"
#include "engine/net/recv_buffer.h"

namespace AVE {
namespace {

constexpr int kConnectTimeoutMs = 3000;
constexpr int kSendQueueReference = 262144;
// Reads in a row before sending gets its turn.
constexpr int kMaxReads = 16;
constexpr int64_t kMaxBacklogUs = CTcpClient::kMaxBacklogMs * 1000;
// Arrivals that may wait don't when there are as many bytes.
constexpr int kBatchBytes = 256 << 10;

// On a busy machine an honest peer's data take long as well, but no more of the thread's own time.
int64_t ThreadCpuUs() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return int64_t{time.tv_sec} * 1000000 + time.tv_nsec / 1000;
}

void LogUnread(int channel, const char* why) {
    Log("[WARNING] tcp-conn: too %s, what has arrived is not waited for. Channel_Index:%d\n", why,
        channel);
}

bool WouldBlock(int error) {
    return error == EAGAIN || error == EWOULDBLOCK;
}

}  // namespace

int CTcpClient::StartThread(const char* name) {
    if (m_started) return 0;
    if (m_wake.GetReadFd() < 0) {  // Disconnect could wait for a silent peer for ever
        Log("[ERROR] tcp-client: no descriptor left\n");
        return -1;
    }
    m_bandwidth.Reset();
    m_started = m_thread.Start(name ? (std::string(name) + "-tcp").c_str() : "tcp");
    return m_started ? 0 : -1;
}

int CTcpClient::Connect(const char* host, uint16_t port) {
    if (!m_started || !AssertOffThread()) return -1;
    Close();
    m_thread.PostAndWait([] { return 0; });  // runs when the old connection has ended
    // Set only after the wait, because the old connection still reads these. Clearing m_closed any
    // earlier could let its loop carry on.
    m_host = host ? host : "";
    m_port = port;
    m_closed = false;
    // 0 means that the attempt is queued. Its outcome arrives through m_onConnect and
    // m_onDisconnect.
    return m_thread.Post([this] { return RunConnection(); }) ? 0 : -1;
}

int CTcpClient::Disconnect() {
    if (!m_started || !AssertOffThread()) return -1;
    // Comes before Stop, because a poll without a time limit returns on a silent connection only
    // when woken.
    Close();
    m_thread.Stop();
    m_started = false;
    return 0;
}

// A delegate that waited for its own thread would wait for ever.
bool CTcpClient::AssertOffThread() const {
    if (!m_thread.IsCurrentThread()) return true;
    LogError("[ERROR] tcp-client: connect or disconnect from a delegate\n");
    assert(false);
    return false;
}

void CTcpClient::Close() {
    // Set before the signal: a thread woken first could drain the event, still find m_closed false
    // and go back to waiting. The socket is left to RunConnection, whose thread may be using it.
    m_closed = true;
    m_wake.Signal();
    // Send checks m_closed under the same lock, so nothing is queued again after this.
    std::lock_guard lock(m_sendMutex);
    m_pending.clear();
    m_pendingStart = 0;
}

int CTcpClient::RunConnection() {
    if (ConnectServer()) {
        if (m_onConnect) m_onConnect();
        ReceiveLoop();
    }
    {
        // Under the lock, so that Send can't write to a descriptor that is closed and perhaps
        // already reused for something else.
        std::lock_guard lock(m_sendMutex);
        if (m_socket >= 0) close(m_socket);
        m_socket = -1;
        m_pending.clear();
        m_pendingStart = 0;
    }
    // Also called when no address could be reached. The lock is released by now, so the delegate
    // may use functions that take it.
    if (m_onDisconnect) m_onDisconnect();
    return 0;
}

bool CTcpClient::ConnectServer() {
    char who[32] = "publisher";
    if (m_channel != -1) snprintf(who, sizeof who, "Channel_Index:%d", m_channel.load());
    // The first address that connects wins. Each has its own 3000 ms, so nine silent ones take 27
    // seconds unless m_closed ends the wait.
    for (const std::string& address : ResolveIpv4(m_host, m_wake, m_closed)) {
        if (m_closed) return false;
        Log("[INFO] tcp-client: connecting to server [%d, %s] %s...\n", 4, address.c_str(), who);
        if (ConnectOne(address)) return true;
        Log("[INFO] tcp-client: failed connecting to server [%d, %s] %s...\n", 4, address.c_str(),
            who);
    }
    return false;
}

bool CTcpClient::ConnectOne(const std::string& address) {
    sockaddr_in server{.sin_family = AF_INET, .sin_port = htons(m_port)};
    if (inet_pton(AF_INET, address.c_str(), &server.sin_addr) != 1) return false;
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP);
    if (fd < 0) {
        Log("[ERROR] tcp-client: socket error:%d\n", errno);
        return false;
    }
    const int on = 1;
    // Small packets go out at once instead of waiting for earlier ones to be acknowledged.
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (connect(fd, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0 &&
        errno != EINPROGRESS) {
        Log("[ERROR] tcp-client: connect error:%d\n", errno);
        close(fd);
        return false;
    }
    if (!WaitConnected(fd)) {
        close(fd);
        return false;
    }
    // Only a connected socket is handed over; until then Send finds -1 and fails.
    std::lock_guard lock(m_sendMutex);
    m_socket = fd;
    return true;
}

bool CTcpClient::WaitConnected(int fd) {
    pollfd fds[] = {{.fd = m_wake.GetReadFd(), .events = POLLIN}, {.fd = fd, .events = POLLOUT}};
    const uint32_t begin = GetTickMs();
    while (!m_closed) {
        // Taken from the beginning each time, so that wake-ups and signals don't extend the limit.
        // A negative value would make poll wait without end, hence the 0 below.
        const int left = kConnectTimeoutMs - ElapsedMs(begin, GetTickMs());
        const int ready = poll(fds, 2, std::max(left, 0));
        if (ready < 0 && errno != EINTR) {
            Log("[ERROR] tcp-client: poll error:%d\n", errno);
            return false;
        }
        if (ready == 0) {
            Log("[ERROR] tcp-client: poll timeout\n");
            return false;
        }
        if (ready > 0 && fds[1].revents) {
            // Readiness alone doesn't tell success from refusal, as both end the wait; SO_ERROR
            // does.
            int error = 0;
            socklen_t size = sizeof error;
            if (getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) != 0) error = errno;
            if (error == 0) return true;
            Log("[ERROR] tcp-client: poll revent error\n");
            Log("[ERROR] tcp-client: getsockopt error:%d\n", error);
            return false;
        }
        // Drained before m_closed is read again, so a Close that signals in between is noticed
        // either way.
        m_wake.Drain();
    }
    Log("[ERROR] tcp-client: poll abort\n");
    return false;
}

// Each pass waits in poll, reads, answers ReadNow, and then sends what is queued. It ends on
// Close, on a failure, when the peer closes or when m_onData refuses the data.
void CTcpClient::ReceiveLoop() {
    CRecvBuffer buffer;
    pollfd fds[] = {{.fd = m_wake.GetReadFd(), .events = POLLIN}, {.fd = m_socket}};
    SetReceiving(true);
    while (!m_closed) {
        LetGather(m_mayBatch && m_mayBatch());
        // Asked before every wait, so that a wake-up that comes early is never lost.
        int waitMs = m_pollTimeout ? m_pollTimeout() : -1;
        // While gathering, poll keeps silent about a smaller amount, so the time limit is what
        // fetches it.
        if (m_gathers) waitMs = kBatchTimeMs;
        if (IsAskedToRead()) waitMs = 0;
        // Asked for only while bytes wait: an idle socket nearly always has room, and poll would
        // return at once again and again.
        fds[1].events = POLLIN | (GetPendingSendBytes() > 0 ? POLLOUT : 0);
        const auto idleSince = std::chrono::steady_clock::now();
        const int ready = poll(fds, 2, waitMs);
        CountBacklog(std::chrono::steady_clock::now() - idleSince);
        if (ready < 0) continue;
        if (fds[0].revents) m_wake.Drain();

        // Noted before reading, so that a request made during the read isn't answered by bytes
        // taken earlier.
        const uint64_t request = m_readRequests;
        // When gathering or asked, bytes may be there although poll doesn't say so. The socket
        // doesn't block, so trying costs one call.
        const bool mayRead = m_gathers || IsAskedToRead() || (fds[1].revents & POLLIN);
        const Received received = mayRead ? ReceiveAll(buffer) : Received::Nothing;
        if (received == Received::End) break;
        // After Part more may be waiting, so the request stays open for the next pass.
        if (received != Received::Part) FinishReading(request);
        if (ready == 0 && received == Received::Nothing && m_onIdle) m_onIdle();
        // With POLLIN set as well, the loop goes on reading, so the peer's last bytes still reach
        // m_onData.
        if ((fds[1].revents & (POLLERR | POLLHUP)) && !(fds[1].revents & POLLIN)) {
            Log("[INFO] tcp-conn: poll err or hup\n");
            break;
        }
        if ((fds[1].revents & POLLOUT) && !SendPending()) break;
    }
    if (m_closed) Log("[INFO] tcp-conn: abort\n");
    LetGather(false);
    // Releases callers of ReadNow, who would otherwise sit out their whole wait.
    SetReceiving(false);
}

void CTcpClient::SetReceiving(bool on) {
    std::lock_guard lock(m_readMutex);
    m_isReceiving = on;
    m_readDone.notify_all();
}

// The kernel then reports the socket readable, and wakes the thread, only for a whole batch.
void CTcpClient::LetGather(bool on) {
    if (on == m_gathers) return;
    m_gathers = on;
    const int bytes = on ? kBatchBytes : 1;
    setsockopt(m_socket, SOL_SOCKET, SO_RCVLOWAT, &bytes, sizeof bytes);
}

// Works like a leaking bucket: the thread's CPU time since the last count fills it up to the cap,
// and a quarter of the idle time drains it. From 0, 20 ms of work after 40 ms of idling leave
// 20000 - 10000 = 10000 us, if the cap allows. Has to run on the connection's thread, whose CPU
// clock it reads.
void CTcpClient::CountBacklog(std::chrono::nanoseconds idle) {
    const int64_t countedUs = std::exchange(m_countedUs, ThreadCpuUs());
    m_backlogUs = std::min(m_backlogUs + m_countedUs - countedUs, kMaxBacklogUs);
    m_backlogUs = std::max<int64_t>(m_backlogUs - idle / std::chrono::microseconds(4), 0);
}

void CTcpClient::FinishReading(uint64_t request) {
    // Spares the lock when there is no new request. Numbers only grow, so finishing request 5 also
    // releases those waiting for 3 and 4.
    if (request <= m_readsFinished) return;
    m_readsFinished = request;
    std::lock_guard lock(m_readMutex);
    m_readsDone = request;
    m_readDone.notify_all();
}

// Has the loop read what has arrived and waits for it, within a limit. Returns at once when no
// loop is running.
void CTcpClient::ReadNow() {
    std::unique_lock lock(m_readMutex);
    if (!m_isReceiving) return;
    const uint64_t request = ++m_readRequests;
    m_wake.Signal();
    const auto isDone = [&] { return !m_isReceiving || m_readsDone >= request; };
    // The budget belongs to the calling thread and is shared by all clients it asks. Waiting uses
    // it up and other time restores a quarter: 40 ms of waiting are regained after 160 ms. The
    // first call starts with the full kMaxWaitMs.
    thread_local int64_t leftMs = kMaxWaitMs, countedMs = 0;
    const int64_t beginMs = vumo_steady_ms();
    leftMs = std::clamp<int64_t>(leftMs + (beginMs - countedMs) / 4, kMinWaitMs, kMaxWaitMs);
    if (!m_readDone.wait_for(lock, std::chrono::milliseconds(leftMs), isDone))
        LogUnread(m_channel, "slow");
    countedMs = vumo_steady_ms();
    // An overrun may take this below zero; the clamp lifts it to kMinWaitMs at the next call.
    leftMs -= countedMs - beginMs;
}

bool CTcpClient::WantsMore() {
    if (IsAskedToRead()) {
        CountBacklog();
        // Equality is enough, because CountBacklog cuts off at exactly this value. Reading goes
        // on; only those who wait for it are let go.
        if (m_backlogUs == kMaxBacklogUs) {
            LogUnread(m_channel, "busy");
            FinishReading(m_readRequests);
        }
    }
    return !m_closed;
}

// Nothing means that the first read found no bytes, All that the socket was emptied, Part that the
// turn ended early, and End that the connection is over.
CTcpClient::Received CTcpClient::ReceiveAll(CRecvBuffer& buffer) {
    for (int reads = 0; reads < kMaxReads && WantsMore(); ++reads) {
        const std::span<uint8_t> room = buffer.Room();
        // The buffer is full of bytes that m_onData won't use yet, so no progress is possible. A
        // recv into no room would also return 0 and look like the peer closing.
        if (room.empty()) {
            Log("[ERROR] tcp-conn: ****************  BUFFER OVERFLOW ********************\n");
            return Received::End;
        }
        const ssize_t got = recv(m_socket, room.data(), room.size(), 0);
        if (got == 0) {
            Log("[INFO] tcp-conn: receive zero\n");
            return Received::End;
        }
        if (got < 0) {
            if (WouldBlock(errno) || errno == EINTR)
                return reads == 0 ? Received::Nothing : Received::All;
            Log("[INFO] tcp-conn: recv error: %d, %d.\n", static_cast<int>(got), errno);
            return Received::End;
        }
        buffer.Commit(got);
        const auto data = buffer.Data();
        // The handler sees unused bytes again together with the next ones. A negative answer ends
        // the connection, and without a handler everything is dropped.
        const int used = m_onData ? m_onData(data) : static_cast<int>(data.size());
        if (used < 0) return Received::End;
        buffer.Consume(std::min<size_t>(used, data.size()));
        // A short read has emptied the socket, which saves a further call just to learn that. A
        // read that fills the room proves nothing, so the loop tries again.
        if (static_cast<size_t>(got) < room.size()) return Received::All;
    }
    return Received::Part;
}

// 0 means sent, queued, or dropped because the connection is closing; -1 means not connected,
// failed or queue full.
int CTcpClient::Send(std::span<const uint8_t> bytes) {
    std::lock_guard lock(m_sendMutex);
    if (m_closed) return 0;
    if (m_socket < 0) return -1;
    // Writes directly only while the queue is empty, or new bytes would overtake those waiting.
    while (m_pending.empty() && !bytes.empty()) {
        // With MSG_NOSIGNAL a connection the peer has closed gives an error here instead of a
        // SIGPIPE, which would by default end the process.
        const ssize_t sent = send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent >= 0) {
            bytes = bytes.subspan(sent);
        } else if (WouldBlock(errno)) {
            break;
        } else if (errno != EINTR) {
            Log("[ERROR] tcp-client: send error [%d]\n", errno);
            return -1;
        }
    }
    if (!bytes.empty() && !Append(bytes)) return -1;
    UpdateSendGrade();
    return 0;
}

// With the lock held.
bool CTcpClient::Append(std::span<const uint8_t> bytes) {
    const size_t waiting = m_pending.size() - m_pendingStart;
    if (waiting + bytes.size() > kMaxPending) {
        Log("[ERROR] circular-buffer: cannot expand buffer [%zu + %zu]\n", waiting, bytes.size());
        // A stream with a gap is worth nothing to the peer.
        m_closed = true;
        m_wake.Signal();
        return false;
    }
    if (m_pending.empty()) m_wake.Signal();  // the loop shall wait for room in the socket
    // The sent part is removed only once it exceeds half, so fewer bytes are moved than are freed:
    // with 600 of 1000 sent, 400 move.
    if (m_pendingStart > m_pending.size() / 2) {
        m_pending.erase(m_pending.begin(), m_pending.begin() + m_pendingStart);
        m_pendingStart = 0;
    }
    m_pending.insert(m_pending.end(), bytes.begin(), bytes.end());
    return true;
}

bool CTcpClient::SendPending() {
    std::lock_guard lock(m_sendMutex);
    if (m_pending.empty()) return true;
    // One attempt for each time poll reports room. What is left keeps POLLOUT requested, so the
    // next pass goes on from m_pendingStart.
    const ssize_t sent = send(m_socket, m_pending.data() + m_pendingStart,
                              m_pending.size() - m_pendingStart, MSG_NOSIGNAL);
    if (sent < 0) {
        if (WouldBlock(errno) || errno == EINTR) return true;
        Log("[ERROR] tcp-client: send error [%d]\n", errno);
        return false;
    }
    m_pendingStart += sent;
    // Emptying the queue lets Send write directly again.
    if (m_pendingStart == m_pending.size()) {
        m_pending.clear();
        m_pendingStart = 0;
    }
    UpdateSendGrade();
    return true;
}

size_t CTcpClient::GetPendingSendBytes() const {
    std::lock_guard lock(m_sendMutex);
    return m_pending.size() - m_pendingStart;
}

// With the lock held.
void CTcpClient::UpdateSendGrade() {
    const auto waiting = static_cast<int>(m_pending.size() - m_pendingStart);
    const NetQuality quality = NetGradeFromSendQueue(waiting, kSendQueueReference);
    m_sendScore = quality.score;
    m_sendGrade = quality.grade;
}

}  // namespace AVE
