/*
 * Plays a clip to clients on loopback, over UDP or TCP, from a single thread. Run reads what has
 * come, sends what is due and repeats commands that nobody acknowledged. Take sorts incoming
 * packets: a client says hello, opens a session and asks to play, which gives it a Packetizer;
 * from then on SendDueFrames feeds it and TakeFeedback resends what it asks for. Media goes
 * through SendMedia, where a simulated network may lose or delay it, while commands go straight to
 * Send. The clients belong to the thread, and Stop touches them only after the join.
 */
#include "service/media/transport_server.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <xxhash.h>

#include <algorithm>
#include <optional>
#include <random>

#include "service/media/signature.h"
#include "service/media/wire.h"

namespace standin {
namespace {

using namespace std::chrono_literals;

// The common header of 12 bytes, then type 1, command 3, number 4 and two fields of 2.
constexpr size_t kBody = 24;  // of a command's packet
// Send writes this while a client's session is 0.
constexpr uint32_t kNoSession = 0xFFFFFF;
constexpr uint64_t kMagic = 0x0063707472657661;
constexpr uint64_t kServerA = 0x1122334455667788;
constexpr uint32_t kServerC = 0xCAFE0001, kServerD = 0xBEEF0002;

// Cut to 32 bits, so it wraps after some 49 days.
uint32_t NowMs() {
    return static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(
                                     std::chrono::steady_clock::now().time_since_epoch())
                                     .count());
}

// Over the body, with the sum's own place empty.
uint32_t BodySum(std::string packet, size_t sumAt) {
    // The packet is a copy, so the caller's still holds the sum to compare with.
    PutAt(packet, sumAt, 0, 4);
    return XXH32(packet.data() + kBody, packet.size() - kBody, 0);
}

}  // namespace

Network BadNetwork(double loss, double reordered, int jitterMs, unsigned seed,
                   std::chrono::milliseconds length) {
    using Clock = std::chrono::steady_clock;
    // The generator and the beginning live in the function object, and the time runs from the
    // first packet, not from its making. The result lists delays in ms: none means lost, {0} at
    // once.
    return [=, random = std::mt19937(seed), begin = std::optional<Clock::time_point>()](
               int, bool) mutable -> std::vector<int> {
        if (!begin) begin = Clock::now();
        if (Clock::now() - *begin > length) return {0};
        const auto chance = [&] { return std::uniform_real_distribution<>(0, 1)(random); };
        if (chance() < loss) return {};
        const int delay = static_cast<int>(chance() * jitterMs);
        // 60 ms more let later packets overtake. With a jitter of 20, a chance of 0.5 gives 10, or
        // 70 when reordered.
        return {chance() < reordered ? delay + 60 : delay};
    };
}

bool TransportServer::Start(Clip clip, Options options, int port) {
    // Must come before the options change, because Stop goes by the old isTcp when it closes the
    // clients.
    Stop();
    if (options.isTcp != m_options.isTcp) m_port = 0;  // others may have it
    m_clip = std::move(clip);
    m_options = std::move(options);
    const int type = m_options.isTcp ? SOCK_STREAM : SOCK_DGRAM;
    // Non-blocking, so that ReadUdp can read until nothing is left.
    m_socket = socket(AF_INET, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const int on = 1, room = 4 << 20;
    // Lets a restart take its port again while old TCP connections still linger.
    setsockopt(m_socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(m_socket, SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // A given port comes first, then that of the last run, so a restart stays at its address; 0
    // lets the system choose.
    address.sin_port = htons(static_cast<uint16_t>(port ? port : m_port.load()));
    socklen_t length = sizeof address;
    if (bind(m_socket, reinterpret_cast<sockaddr*>(&address), length) != 0 ||
        (m_options.isTcp && listen(m_socket, 16) != 0)) {
        close(m_socket);
        m_socket = -1;
        return false;
    }
    // Reads back which port the system chose.
    getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &length);
    m_port = ntohs(address.sin_port);
    m_finished = 0;
    m_counts = {};
    m_isStopping = false;
    // The thread starts last, as it uses all that is set above.
    m_thread = std::thread([this] { Run(); });
    return true;
}

void TransportServer::Stop() {
    // The socket is open only while there is a thread, so without one there is nothing to close.
    // This also makes a second call harmless.
    if (!m_thread.joinable()) return;
    m_isStopping = true;
    m_thread.join();
    // Over UDP the clients share m_socket, which must be closed just once, below.
    for (const auto& client : m_clients)
        if (m_options.isTcp) close(client->fd);
    m_clients.clear();
    m_delayed.clear();
    close(m_socket);
    m_socket = -1;
}

std::string TransportServer::Url(const std::string& stream) const {
    return "avertp://127.0.0.1:" + std::to_string(m_port) + "/live/" + stream;
}

TransportServer::Counts TransportServer::GetCounts() const {
    std::lock_guard lock(m_countsMutex);
    return m_counts;
}

// Takes a pointer to the counter's member, so one function and one lock serve them all.
void TransportServer::Count(int Counts::*what) {
    std::lock_guard lock(m_countsMutex);
    ++(m_counts.*what);
}

void TransportServer::Run() {
    while (!m_isStopping) {
        // The server's own socket is entry 0, and the clients follow from 1 in the order of
        // m_clients.
        std::vector<pollfd> sockets{{m_socket, POLLIN, 0}};
        if (m_options.isTcp)
            for (const auto& client : m_clients) sockets.push_back({client->fd, POLLIN, 0});
        // Waits 2 ms at most, so that frames, delays and a stop are seen to without any traffic.
        poll(sockets.data(), sockets.size(), 2);
        if (m_options.isTcp) {
            size_t i = 1;
            // i moves on even when a client is erased, since sockets still has the old positions.
            for (auto it = m_clients.begin(); it != m_clients.end(); ++i) {
                if ((sockets[i].revents && !ReadTcp(**it))) {
                    close((*it)->fd);
                    it = m_clients.erase(it);
                } else {
                    ++it;
                }
            }
            // Only after the loop, as a new client has no entry in sockets yet.
            if (sockets[0].revents) Accept();
        } else {
            ReadUdp();
        }

        const auto now = Clock::now();
        while (!m_delayed.empty() && m_delayed.begin()->first <= now) {
            // A delayed packet doesn't keep its client alive; when the client is gone, the packet
            // is dropped.
            if (const auto client = m_delayed.begin()->second.client.lock())
                Send(*client, std::move(m_delayed.begin()->second.packet));
            m_delayed.erase(m_delayed.begin());
        }
        // The exchange takes a wish just once; -1 means there is none. It is carried out here
        // because this thread uses the packetizers.
        if (const int number = m_renumber.exchange(-1); number >= 0)
            for (const auto& client : m_clients)
                if (client->packets) client->packets->Renumber(static_cast<uint16_t>(number));
        for (const auto& client : m_clients) SendDueFrames(client, now);
        if (now >= m_nextRepeat) {
            m_nextRepeat = now + 200ms;
            for (const auto& client : m_clients) RepeatCommands(*client);
        }
    }
}

void TransportServer::ReadUdp() {
    char packet[2048];
    sockaddr_in from{};
    socklen_t length = sizeof from;
    // Drains the socket until recvfrom fails for want of more. An empty datagram returns 0 and
    // doesn't end the loop.
    for (ssize_t size; (size = recvfrom(m_socket, packet, sizeof packet, 0,
                                        reinterpret_cast<sockaddr*>(&from), &length)) >= 0;)
        Take(*ClientAt(from), {packet, static_cast<size_t>(size)});
}

std::shared_ptr<TransportServer::Client> TransportServer::ClientAt(const sockaddr_in& address) {
    // The port alone tells clients apart. An unknown one becomes a new client, which over UDP
    // stays until Stop.
    for (const auto& client : m_clients)
        if (client->address.sin_port == address.sin_port) return client;
    auto client = std::make_shared<Client>();
    client->fd = m_socket;
    client->address = address;
    m_clients.push_back(client);
    return client;
}

void TransportServer::Accept() {
    sockaddr_in from{};
    socklen_t length = sizeof from;
    const int fd = accept4(m_socket, reinterpret_cast<sockaddr*>(&from), &length, SOCK_CLOEXEC);
    // ClientAt sets the listening socket at first; the connection's own takes its place.
    if (fd >= 0) ClientAt(from)->fd = fd;
}

// False: the connection is over.
bool TransportServer::ReadTcp(Client& client) {
    char bytes[8192];
    // The accepted socket itself may block, hence MSG_DONTWAIT. 0 is the other side's close.
    const ssize_t size = recv(client.fd, bytes, sizeof bytes, MSG_DONTWAIT);
    if (size <= 0) return false;
    client.received.append(bytes, size);
    // A read may bring part of a packet or several of them; an unfinished rest waits in received
    // for the next read.
    while (client.received.size() >= 4) {
        const size_t length = Get(client.received, 2, 2);
        // With a wrong mark or length the next packet's beginning can't be found any more, so the
        // connection ends.
        if (Get(client.received, 0, 2) != 0xA604 || length > 2044) return false;
        if (client.received.size() < 4 + length) break;
        // A copy, because Take only gets a view and the erase moves the bytes.
        const std::string packet = client.received.substr(4, length);
        client.received.erase(0, 4 + length);
        Take(client, packet);
    }
    return true;
}

void TransportServer::Take(Client& client, std::string_view packet) {
    // 13 bytes are the header and the byte behind it, which tells the type.
    if (m_isSilent || packet.size() < 13) return;
    const int packetClass = static_cast<int>(Get(packet, 0, 1)) >> 4;
    // Commands are read up to byte 24 below, so shorter ones must stop here.
    if (Get(packet, 1, 1) != 0x21 || (packetClass == kControl && packet.size() < kBody))
        return Count(&Counts::badCommands);
    if (packetClass != kControl) return TakeFeedback(client, packetClass, packet);

    const auto type = Get(packet, 12, 1);
    const auto command = static_cast<uint32_t>(Get(packet, 13, 3));
    // Type 0 acknowledges one of our commands, which then isn't repeated any more.
    if (type == 0)
        client.waiting.erase(static_cast<uint32_t>(Get(packet, 16, 4)));
    else if (type == 2)
        TakeSessionCommand(client, command, packet);
    else
        TakeStreamCommand(client, command, packet);
}

void TransportServer::TakeSessionCommand(Client& client, uint32_t command,
                                         std::string_view packet) {
    std::string body;
    switch (command) {
        case 11:
            if (Get(packet, 24, 8) != kMagic) return Count(&Counts::badCommands);
            // The same nonce is a repeated hello and keeps the session. Another one starts over.
            if (client.nonce != packet.substr(36, 8)) {
                // Perhaps another one, at the port of one that is gone.
                client.session = 0;
                client.packets.reset();
                client.waiting.clear();
                // The newcomer may use the same command numbers again, and they must count as new.
                client.answered.clear();
            }
            // Time and nonce are kept because OpenSession expects both back.
            client.helloTime = static_cast<uint32_t>(Get(packet, 32, 4));
            client.nonce = packet.substr(36, 8);
            if (m_options.answersHello) SendHelloAnswer(client);
            return;
        case 32:
            return OpenSession(client, packet);
        case 55:
            // Counted even when no answer is given. The answer returns the client's own time
            // before the server's.
            Count(&Counts::heartbeats);
            if (!m_answersHeartbeat) return;
            Put(body, Get(packet, 24, 4), 4);
            Put(body, NowMs(), 4);
            Put(body, 0, 1);
            return Command(client, 2, 66, body);
        case 77:
            return;
        case 88:
            // The length is given because the text has zeros in it. A wrong text is counted as
            // bad, but the client leaves all the same.
            if (packet.substr(32) != std::string_view("\0\4bye\0", 6)) Count(&Counts::badCommands);
            client.packets.reset();
            client.session = 0;
            return Count(&Counts::farewells);
        case 761:
            return CheckSignature(client, packet);
        default:
            Count(&Counts::badCommands);
    }
}

// Hands out the constants that the client must return in OpenSession, along with its own nonce and
// time.
void TransportServer::SendHelloAnswer(Client& client) {
    std::string body;
    Put(body, 0, 8);
    Put(body, kServerA, 8);
    Put(body, kServerC, 4);
    Put(body, kServerD, 4);
    body += client.nonce;
    Put(body, client.helloTime, 4);
    Put(body, 8, 2);
    // Eight bytes with the closing zero, as the length before it says.
    body.append("standin", 8);
    Command(client, 2, 21, body);
}

void TransportServer::OpenSession(Client& client, std::string_view packet) {
    // A field of variable length starts at 66, and the rest moves with it. If it has 10 bytes, the
    // sum is at 76 and the key at 84.
    const size_t sumAt = 66 + Get(packet, 64, 2);
    const size_t keyAt = sumAt + 8;
    const size_t keyLength = Get(packet, sumAt + 6, 1) | Get(packet, sumAt + 7, 1) << 8;
    // Values of the hello exchange, the exact size, the sum and the mark must all fit; otherwise
    // the request is counted as bad and gets no answer.
    const bool isGood = Get(packet, 24, 4) == client.helloTime && Get(packet, 32, 4) == kServerC &&
                        packet.substr(36, 8) == client.nonce && Get(packet, 44, 8) == kServerA &&
                        Get(packet, 52, 4) == kServerD && packet.size() == keyAt + keyLength &&
                        Get(packet, sumAt, 4) == BodySum(std::string(packet), sumAt) &&
                        Get(packet, sumAt + 4, 1) == 0x41;
    if (!isGood) return Count(&Counts::badCommands);
    // Kept for CheckSignature, which comes with a later packet.
    client.publicKey = packet.substr(keyAt);
    if (m_options.sessionError) {
        std::string body;
        Put(body, m_options.sessionError, 4);
        return Command(client, 2, 44, body);
    }
    if (!m_options.givesSession) return;
    // A repeated request gets the same session again and isn't counted twice.
    if (client.session == 0) {
        client.session = ++m_lastSession;
        Count(&Counts::sessions);
    }
    if (m_options.echoesWrongNonceFirst) SendSession(client, false);
    SendSession(client, true);
    if (m_options.token.empty()) return;
    std::string body;
    Put(body, ntohl(client.address.sin_addr.s_addr), 4);
    Put(body, ntohs(client.address.sin_port), 2);
    // The length has one byte, so a token can have 255 at most.
    Put(body, m_options.token.size(), 1);
    Put(body, 0, 1);
    Command(client, 2, 760, body + m_options.token);
}

void TransportServer::SendSession(Client& client, bool isNonceRight) {
    // The wrong nonce has eight bytes like a right one, so the layout stays the same.
    std::string body = isNonceRight ? client.nonce : "not this";
    Put(body, client.address.sin_addr.s_addr, 4);
    Put(body, ntohs(client.address.sin_port), 2);
    const uint32_t session = client.session;
    // Send takes the session for the header from the client, so the wrong answer borrows another
    // one, put back below.
    if (!isNonceRight) client.session = 99;
    if (!m_options.packets.isOldProtocol) {
        // The sum covers the body with its own place empty and the 0x41 after it. Nonce 8, address
        // 4 and port 2 put it at 14 in the body.
        std::string packet = std::string(kBody, '\0') + body;
        Put(packet, 0, 4);
        Put(packet, 0x41, 1);
        Put(body, BodySum(packet, kBody + 14), 4);
        Put(body, 0x41, 1);
    }
    Command(client, 2, 42, body);
    client.session = session;
}

void TransportServer::CheckSignature(const Client& client, std::string_view packet) {
    // What is signed: the token, then address and port with their low bytes first.
    const size_t length = m_options.token.size();
    std::string message(packet.substr(32, length));
    for (int i = 3; i >= 0; --i) message += packet[24 + i];
    message += {packet[29], packet[28]};
    // Address and port take 6 bytes, so a token of 10 fills the message exactly; zeros fill up a
    // shorter one, and a longer one is cut.
    message.resize(16, '\0');
    // The size is tested before the signature is cut out, since substr throws beyond the end. Its
    // 33 bytes are what VerifySignature demands.
    const bool isGood = packet.substr(32, length) == m_options.token &&
                        packet.size() == 34 + length + 33 &&
                        VerifySignature(client.publicKey, message, packet.substr(34 + length));
    Count(isGood ? &Counts::goodSignatures : &Counts::badSignatures);
}

void TransportServer::TakeStreamCommand(Client& client, uint32_t command, std::string_view packet) {
    if (Get(packet, 5, 3) != client.session) return;
    const auto number = static_cast<uint32_t>(Get(packet, 16, 4));
    // A client repeats a command when the acknowledgement got lost. It gets the same answer again,
    // but the play doesn't begin anew.
    const bool isNew = !client.answered.contains(number);
    if (isNew) {
        std::string& answer = client.answered[number];
        Put(answer, command == 111 ? m_options.playResult : 0, 4);
        Put(answer, 0, 8);
    }
    // Only the acknowledgement is held back here; the command itself still takes effect.
    if (m_options.lostAcknowledgements > 0) {
        --m_options.lostAcknowledgements;
    } else {
        // An acknowledgement carries the number of what it acknowledges.
        std::string answer(12, '\0');
        Put(answer, 200, 4);  // type 0
        Put(answer, number, 4);
        Put(answer, 10000, 2);
        Put(answer, 8, 2);
        answer[0] = kControl << 4;
        // Goes past Command, as it bears the client's number and must not wait for an
        // acknowledgement itself.
        Send(client, answer + client.answered[number]);
    }
    // After the acknowledgement, so that it leaves before the commands of the play.
    if (isNew && command == 111 && m_options.playResult == 0) BeginPlay(client);
}

void TransportServer::BeginPlay(Client& client) {
    Count(&Counts::plays);
    std::string body;
    // A denied client gets no Packetizer, and so no frames. The text's length goes low byte first.
    if (m_options.denial) {
        Put(body, m_options.denial, 4);
        Put(body, m_options.denialText.size() & 0xFF, 1);
        Put(body, m_options.denialText.size() >> 8, 1);
        return Command(client, 3, 113, body + m_options.denialText);
    }
    Command(client, 3, 112, std::string("\0\1\1\1", 4));
    Command(client, 3, 601, {});
    Put(body, m_clip.width, 4);
    Put(body, m_clip.height, 4);
    Command(client, 3, 704, body);
    // Refers to m_clip, which Start replaces only after Stop has dropped the clients. A new play
    // counts from firstNumber again.
    client.packets = std::make_unique<Packetizer>(m_clip, m_options.packets);
    client.begin = Clock::now();
    client.nextFrame = client.loopMs = 0;
    client.isFinished = false;
}

void TransportServer::TakeFeedback(Client& client, int packetClass, std::string_view packet) {
    if (!client.packets || Get(packet, 5, 3) != client.session || Get(packet, 12, 1) != 0x80)
        return;
    const uint64_t code = Get(packet, 13, 4);
    if (code != 200 && code != 201) return;
    const bool isOld = m_options.packets.isOldProtocol;
    // Entries have five bytes. The old protocol fills the packet with them from 17 on, so 32 bytes
    // hold 3; the new one has their count at 17 and a byte after them, so 3 take 34.
    const size_t count = isOld ? (packet.size() - 17) / 5 : Get(packet, 17, 1);
    if (count == 0 || (!isOld && packet.size() != 19 + count * 5))
        return Count(&Counts::badCommands);
    for (size_t i = 0; i < count; ++i) {
        const auto number = static_cast<uint16_t>(Get(packet, (isOld ? 17 : 18) + i * 5, 2));
        std::string again = client.packets->Find(packetClass, number);
        // Too old to be kept, so the client gets nothing for it.
        if (again.empty()) continue;
        // Marks a resend in the low half of the byte; the class in the high half stays.
        again[0] |= isOld ? 8 : 2;
        Count(&Counts::resent);
        // A delayed packet needs the shared pointer, and only m_clients has it. One entry at most
        // matches, so the move happens once.
        for (const auto& known : m_clients)
            if (known.get() == &client) SendMedia(known, std::move(again), true);
    }
}

void TransportServer::SendDueFrames(const std::shared_ptr<Client>& client, Clock::time_point now) {
    // In a pause a live stream runs on unseen, while a recorded one stands still.
    if (!client->packets || (m_isPaused && !m_options.isLive)) return;
    constexpr int kMostAtOnce = 4;  // of what a pause held back, or the socket overflows
    for (int sent = 0; sent < kMostAtOnce && !client->isFinished;) {
        if (client->nextFrame == m_clip.frames.size()) {
            if (!m_options.isEndless) {
                client->isFinished = true;
                ++m_finished;
                return;
            }
            // The clip's length is added on every round, so the times keep rising.
            client->nextFrame = 0;
            client->loopMs += m_clip.lengthMs;
        }
        const ClipFrame& frame = m_clip.frames[client->nextFrame];
        const uint32_t ms = client->loopMs + frame.ms;
        // Speed changes when a frame is due, not the time written in it: at speed 2 the frame of
        // 1000 ms goes out after 500.
        if (client->begin + std::chrono::milliseconds(int64_t(ms / m_options.speed)) > now) return;
        ++client->nextFrame;
        // Frames skipped in a live pause don't count as sent, so the limit doesn't slow the
        // catching up.
        if (m_isPaused) continue;
        ++sent;
        Count(&Counts::frames);
        for (auto& packet : client->packets->Pack(frame, m_options.firstMs + ms)) {
            // AddRepair writes 0x40 at this place, and media packets have other top bits.
            const bool isRepair = (packet[12] & 0xC0) == 0x40;
            Count(isRepair ? &Counts::repair : &Counts::packets);
            SendMedia(client, std::move(packet), false);
        }
    }
}

void TransportServer::SendMedia(const std::shared_ptr<Client>& client, std::string packet,
                                bool isResend) {
    if (!m_options.network) return Send(*client, std::move(packet));
    const auto delays = m_options.network(uint8_t(packet[0]) >> 4, isResend);
    if (delays.empty()) return Count(&Counts::lost);
    // Several delays would send as many copies. Session and clock are written when a packet
    // leaves, not now.
    for (const int delay : delays)
        m_delayed.insert(
            {Clock::now() + std::chrono::milliseconds(delay), Delayed{packet, client}});
}

// Type 2 is sent once, type 3 until it is acknowledged.
void TransportServer::Command(Client& client, int type, uint32_t command, std::string_view body) {
    const uint32_t number = type == 3 ? ++client.lastCommand : 0;
    std::string packet;
    Put(packet, kControl << 4, 1);
    packet.append(11, '\0');
    Put(packet, type, 1);
    Put(packet, command, 3);
    Put(packet, number, 4);
    Put(packet, 10000, 2);
    Put(packet, 8, 2);
    packet += body;
    // Stored without session and clock, which Send writes afresh each time it is repeated.
    if (type == 3) client.waiting[number] = packet;
    Send(client, std::move(packet));
}

void TransportServer::RepeatCommands(Client& client) {
    // TCP delivers by itself, so nothing needs repeating there.
    if (client.session == 0 || m_options.isTcp) return;
    for (const auto& [number, packet] : client.waiting) Send(client, packet);
}

void TransportServer::Send(const Client& client, std::string packet) {
    // A silent server drops the packet here, though frames still count as sent.
    if (m_isSilent) return;
    // The packet is a copy, so the stored ones stay as they were.
    PutAt(packet, 1, 0x21, 1);
    PutAt(packet, 5, client.session ? client.session : kNoSession, 3);
    PutAt(packet, 8, NowMs(), 4);
    if (!m_options.isTcp) {
        sendto(client.fd, packet.data(), packet.size(), 0,
               reinterpret_cast<const sockaddr*>(&client.address), sizeof client.address);
        return;
    }
    std::string frame;
    // The same mark and length that ReadTcp expects from the client.
    Put(frame, 0xA604, 2);
    Put(frame, packet.size(), 2);
    frame += packet;
    // Without MSG_NOSIGNAL a connection closed by the client could end the process with SIGPIPE.
    send(client.fd, frame.data(), frame.size(), MSG_NOSIGNAL);
}

}  // namespace standin
