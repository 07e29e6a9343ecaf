/*
 * Plays the server end of a push connection on a loopback TCP port. One thread in Run accepts
 * clients and hands their bytes to Read, which cuts them into packets, and Take, which records
 * each body and picks the answer. A client's token must first be known through Allow; its
 * handshake stores the ticket and both randoms in the connection, and Login checks against them
 * before pushes reach it. Other threads push, change settings or wait for commands meanwhile, with
 * m_mutex guarding the state they share.
 */
#include "service/push_server.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "service/cipher.h"
#include "service/wire_message.h"

namespace standin {

namespace {

constexpr int kBadLogin = 1;

// Does no bounds check, so the caller makes sure that at + size bytes are there.
uint32_t ReadBig(const std::string& bytes, size_t at, size_t size = 4) {
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i) value = value << 8 | uint8_t(bytes[at + i]);
    return value;
}

std::string WriteBig(uint32_t value, size_t size = 4) {
    std::string bytes;
    while (size-- > 0) bytes += char(value >> (8 * size));
    return bytes;
}

// Walks from the last byte down, so that the first ends up lowest: 01 02 gives 0x0201 = 513.
uint64_t ReadLittle(const std::string& bytes, size_t at, size_t size) {
    uint64_t value = 0;
    for (size_t i = size; i-- > 0;) value = value << 8 | uint8_t(bytes[at + i]);
    return value;
}

// One block of 8 bytes, 16 rounds.
std::string TeaBlock(const std::string& block, const std::string& key) {
    uint32_t y = ReadBig(block, 0), z = ReadBig(block, 4);
    // This decrypts, so the sum starts where 16 additions of 0x9E3779B9 end, cut to 32 bits, and
    // steps back to 0. The key must have 16 bytes.
    for (uint32_t sum = 0xE3779B90; sum != 0; sum -= 0x9E3779B9) {
        z -= ((y << 4) + ReadBig(key, 8)) ^ (y + sum) ^ ((y >> 5) + ReadBig(key, 12));
        y -= ((z << 4) + ReadBig(key, 0)) ^ (z + sum) ^ ((z >> 5) + ReadBig(key, 4));
    }
    return WriteBig(y) + WriteBig(z);
}

std::string Xor(std::string a, const std::string& b) {
    for (size_t i = 0; i < a.size(); ++i) a[i] = char(a[i] ^ b[i]);
    return a;
}

// The text behind: a byte with the number of pad bytes, the pad, 2 random bytes; before 7 zeros.
std::optional<std::string> Decipher(const std::string& cipher, const std::string& key) {
    if (cipher.size() < 16 || cipher.size() % 8 != 0) return std::nullopt;
    std::string plain;
    std::string lastCipher(8, '\0'), lastMixed(8, '\0');
    for (size_t at = 0; at < cipher.size(); at += 8) {
        const std::string block = cipher.substr(at, 8);
        // Blocks are chained twice: with the previous TEA output before decryption, and with the
        // previous cipher block after it.
        lastMixed = TeaBlock(Xor(block, lastMixed), key);
        plain += Xor(lastMixed, lastCipher);
        lastCipher = block;
    }
    // For a text of 4 bytes the pad is 2, as 1 + 2 + 2 + 4 + 7 = 16. Then skip is 5, and 16 - 5 -
    // 7 = 4 bytes are returned.
    const size_t skip = 3 + (plain[0] & 7);
    // The size is tested first, as a pad of 7 makes skip 10, and 10 + 7 exceeds a cipher of 16
    // bytes; the length below would wrap round.
    if (plain.size() < skip + 7 || plain.substr(plain.size() - 7) != std::string(7, '\0'))
        return std::nullopt;
    return plain.substr(skip, plain.size() - skip - 7);
}

}  // namespace

PushServer::~PushServer() {
    Stop();
}

// Port 0 asks for the port in m_port, and if that is 0 too, the system picks one.
bool PushServer::Start(int port) {
    Stop();
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int yes = 1;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port != 0 ? port : int(m_port)));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(fd, 64) != 0) {
        close(fd);
        return false;
    }
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length);
    m_port = ntohs(address.sin_port);
    m_listener = fd;
    // Stop leaves this true, and Run would return at once if it were still set.
    m_isStopping = false;
    m_thread = std::thread([this] { Run(); });
    return true;
}

// The lock is released before join, because Run needs it to see the flag. The listener is closed
// after the thread has ended, so that Run does not poll or accept on a closed one.
void PushServer::Stop() {
    {
        std::lock_guard lock(m_mutex);
        m_isStopping = true;
    }
    if (m_thread.joinable()) m_thread.join();
    DropConnections();
    if (m_listener >= 0) close(m_listener);
    m_listener = -1;
}

void PushServer::Run() {
    for (;;) {
        std::vector<pollfd> waits;
        {
            std::lock_guard lock(m_mutex);
            if (m_isStopping) return;
            waits.push_back({m_listener, POLLIN, 0});
            for (const Connection& connection : m_connections)
                waits.push_back({connection.fd, POLLIN, 0});
        }
        // Waits without the lock, so that other threads can push or drop connections meanwhile.
        // The timeout bounds how long a stop goes unnoticed.
        poll(waits.data(), waits.size(), 10);

        std::lock_guard lock(m_mutex);
        if (waits[0].revents != 0) {
            const int fd = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
            if (fd >= 0) m_connections.push_back({.fd = fd});
        }
        // The list may have changed during poll, so waits need not match it by position. Read is
        // tried on each connection instead; its recv does not block.
        for (auto at = m_connections.begin(); at != m_connections.end();) {
            if (Read(*at)) {
                ++at;
            } else {
                close(at->fd);
                at = m_connections.erase(at);
            }
        }
    }
}

bool PushServer::Read(Connection& connection) {
    char buffer[4096];
    bool isOpen = true;  // a last packet may have come with the end
    for (;;) {
        const ssize_t count = recv(connection.fd, buffer, sizeof buffer, MSG_DONTWAIT);
        if (count == 0) isOpen = false;
        if (count <= 0) break;
        connection.received.append(buffer, size_t(count));
    }
    std::string& received = connection.received;
    while (received.size() >= 8) {
        // A packet is a 0 byte, 2 bytes of head size, 4 of body size, head, body and a 1 byte.
        // With a head of 10 and a body of 20 it takes 38 bytes: the body starts at 17, the last
        // byte is at 37.
        const size_t headSize = ReadBig(received, 1, 2), bodySize = ReadBig(received, 3);
        if (received.size() < headSize + bodySize + 8) break;
        const auto head = WireMessage::Read(received.substr(7, headSize));
        const std::string body = received.substr(7 + headSize, bodySize);
        const bool isFramed = received[0] == 0 && received[7 + headSize + bodySize] == 1;
        received.erase(0, headSize + bodySize + 8);
        // False makes Run close the connection, and packets still in the buffer go with it.
        if (!isFramed || !head || head->Number(4) != 10000 ||
            !Take(connection, uint32_t(head->Number(5)), body))
            return false;
    }
    return isOpen;
}

// Runs with m_mutex held by Run. The body is recorded before anything is decided, so WaitFor and
// Bodies also see commands that are refused, unknown or cut off by m_isClosing.
bool PushServer::Take(Connection& connection, uint32_t command, const std::string& body) {
    m_bodies[command].push_back(body);
    m_arrived.notify_all();
    if (m_isClosing) return false;
    switch (command) {
        case kHandShake:
            return HandShake(connection, body);
        case kLogin:
            return Login(connection, body);
        case kLogout:
            return false;
        case kHeartbeat:
            Reply(connection, kHeartbeatAnswer,
                  WireWriter().Number(1, m_intervalMs).Number(3, m_timeoutMs).Text());
            return true;
        default:
            return true;
    }
}

// A refusal is answered with kBadLogin but leaves the connection open.
bool PushServer::HandShake(Connection& connection, const std::string& body) {
    const auto message = WireMessage::Read(body);
    const auto ticket = message ? m_tickets.find(message->Text(2)) : m_tickets.end();
    if (ticket == m_tickets.end()) {
        Reply(connection, kHandShakeAnswer, "", kBadLogin);
        return true;
    }
    connection.ticket = ticket->second;
    const auto block = Decipher(message->Text(1), connection.ticket.key);
    // The 109 bytes hold the uid at 5 to 12, lowest byte first, and the client's random at 19 to
    // 34.
    if (!block || block->size() != 109 || ReadLittle(*block, 5, 8) != connection.ticket.uid) {
        Reply(connection, kHandShakeAnswer, "", kBadLogin);
        return true;
    }
    connection.clientRandom = block->substr(19, 16);
    // The counter makes this differ between handshakes even when a client repeats its random.
    // Login draws session numbers from the same counter, so they have gaps.
    connection.serverRandom = Md5(connection.clientRandom + std::to_string(++m_lastSession));
    Reply(connection, kHandShakeAnswer, WireWriter().Bytes(1, connection.serverRandom).Text());
    return true;
}

bool PushServer::Login(Connection& connection, const std::string& body) {
    const auto message = WireMessage::Read(body);
    const auto block = message ? Decipher(message->Text(8), connection.ticket.key) : std::nullopt;
    // The 40 bytes are two numbers of 4, a digest of 16 and the server's random of 16. The numbers
    // must equal fields 5 and 6, and both randoms those of this connection's handshake.
    if (!block || block->size() != 40 || block->substr(24) != connection.serverRandom ||
        ReadLittle(*block, 0, 4) != message->Number(5) ||
        ReadLittle(*block, 4, 4) != message->Number(6) ||
        message->Text(7) != connection.clientRandom) {
        Reply(connection, kLoginAnswer, "", kBadLogin);
        return true;
    }
    connection.clientDigest = block->substr(8, 16);
    // Set before the reply, so that its head already carries the new session.
    connection.session = ++m_lastSession;
    Reply(connection, kLoginAnswer,
          WireWriter()
              .Bytes(1, Md5(connection.clientDigest + connection.serverRandom))
              .Number(2, m_intervalMs)
              .Number(5, m_timeoutMs)
              .Text());
    connection.isLoggedIn = true;
    return true;
}

// What m_filter returns is sent in place of the packet. It runs on the server's thread under
// m_mutex; pushes and SendRaw bypass it.
void PushServer::Reply(Connection& connection, uint32_t command, const std::string& body,
                       uint32_t error) {
    const std::string packet = Packet(command, body, connection.session, error);
    Send(connection, m_filter ? m_filter(command, packet) : packet);
}

void PushServer::Send(const Connection& connection, const std::string& bytes) {
    for (size_t at = 0; at < bytes.size();) {
        // It may take just a part, hence the loop. MSG_NOSIGNAL turns a closed peer into an error
        // instead of a SIGPIPE.
        const ssize_t count = send(connection.fd, &bytes[at], bytes.size() - at, MSG_NOSIGNAL);
        if (count <= 0) return;
        at += size_t(count);
    }
}

void PushServer::Allow(const std::string& token, const std::string& key, uint64_t uid) {
    std::lock_guard lock(m_mutex);
    m_tickets[token] = {key, uid};
}

// Nothing is queued: a uid with no logged-in connection at this moment misses the push.
void PushServer::Push(uint64_t uid, uint32_t subCommand, const std::string& payload) {
    const std::string packet = Packet(kPush, PushBody(subCommand, payload, true));
    std::lock_guard lock(m_mutex);
    for (const Connection& connection : m_connections)
        if (connection.isLoggedIn && connection.ticket.uid == uid) Send(connection, packet);
}

// Items are numbered from 1 in their order. Their tag and payload are fields 4 and 5, where
// PushBody has 5 and 6.
void PushServer::PushMerged(uint64_t uid,
                            const std::vector<std::pair<uint32_t, std::string>>& items) {
    WireWriter body;
    body.Number(1, 1);
    uint32_t id = 0;
    for (const auto& [subCommand, payload] : items)
        body.Bytes(2, WireWriter()
                          .Number(1, subCommand)
                          .Number(2, ++id)
                          .Bytes(4, "tag")
                          .Bytes(5, payload)
                          .Text());
    const std::string packet = Packet(kMergedPush, body.Text());
    std::lock_guard lock(m_mutex);
    for (const Connection& connection : m_connections)
        if (connection.isLoggedIn && connection.ticket.uid == uid) Send(connection, packet);
}

void PushServer::SendRaw(const std::string& bytes) {
    std::lock_guard lock(m_mutex);
    for (const Connection& connection : m_connections) Send(connection, bytes);
}

// The listener stays open, so clients can connect again.
void PushServer::DropConnections() {
    std::lock_guard lock(m_mutex);
    for (const Connection& connection : m_connections) close(connection.fd);
    m_connections.clear();
}

void PushServer::SetHeartbeat(uint32_t intervalMs, uint32_t timeoutMs) {
    std::lock_guard lock(m_mutex);
    m_intervalMs = intervalMs;
    m_timeoutMs = timeoutMs;
}

void PushServer::SetFilter(Filter filter) {
    std::lock_guard lock(m_mutex);
    m_filter = std::move(filter);
}

// Counts across Start and Stop, so earlier arrivals satisfy it at once. To wait for one more, pass
// Count(command) + 1.
bool PushServer::WaitFor(Command command, size_t count, std::chrono::milliseconds timeout) const {
    std::unique_lock lock(m_mutex);
    return m_arrived.wait_for(lock, timeout, [&] {
        const auto found = m_bodies.find(command);
        return (found == m_bodies.end() ? 0 : found->second.size()) >= count;
    });
}

size_t PushServer::Count(Command command) const {
    return Bodies(command).size();
}

// Returns a copy, as the thread may append once the lock is released.
std::vector<std::string> PushServer::Bodies(Command command) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_bodies.find(command);
    return found == m_bodies.end() ? std::vector<std::string>{} : found->second;
}

size_t PushServer::LoggedIn() const {
    std::lock_guard lock(m_mutex);
    return size_t(std::count_if(m_connections.begin(), m_connections.end(),
                                [](const Connection& c) { return c.isLoggedIn; }));
}

// Builds the layout that Read takes apart, but without the field 4 that Read demands. A session or
// error of 0 is left out of the head.
std::string PushServer::Packet(uint32_t command, const std::string& body, uint32_t session,
                               uint32_t error) {
    WireWriter head;
    if (session != 0) head.Number(3, session);
    head.Number(5, command);
    if (error != 0) head.Number(7, error);
    return std::string(1, '\0') + WriteBig(uint32_t(head.Text().size()), 2) +
           WriteBig(uint32_t(body.size())) + head.Text() + body + '\1';
}

std::string PushServer::PushBody(uint32_t subCommand, const std::string& payload,
                                 bool wantsAnswer) {
    return WireWriter()
        .Number(1, subCommand)
        .Number(2, 7)
        .Number(4, wantsAnswer)
        .Bytes(5, "tag")
        .Bytes(6, payload)
        .Text();
}

}  // namespace standin
