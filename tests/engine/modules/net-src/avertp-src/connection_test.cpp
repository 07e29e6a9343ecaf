/*
 * Drives the UDP and TCP client connections over loopback against a peer that the test controls: a
 * bare UDP socket or a scripted TCP server. The delegates set in Open run while the test's thread
 * goes on. So they change the fixture's fields through Note, under one mutex, and the test waits
 * for a state with Wait. Each connection greets its peer with "hi" as soon as it is connected,
 * which also tells the UDP socket where to send its answers. The last test needs no connection and
 * feeds bytes straight to the TCP frame reader.
 */
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "engine/modules/net-src/avertp-src/connection_tcp.h"
#include "engine/modules/net-src/avertp-src/connection_udp.h"
#include "support/scripted_server.h"

namespace AVE {
namespace {

using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// A UDP socket of the test, which answers by hand.
class Datagrams {
public:
    Datagrams() {
        // Port 0 lets the system choose a free port, so tests can't collide; getsockname then
        // reads back which one it was.
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(m_fd, reinterpret_cast<sockaddr*>(&address), size), 0);
        getsockname(m_fd, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
    }
    ~Datagrams() { Close(); }
    void Close() {
        // The descriptor becomes -1, so a test may close the socket early and the destructor then
        // does nothing.
        if (m_fd >= 0) close(m_fd);
        m_fd = -1;
    }
    // Waits up to ten seconds and returns no bytes if nothing came. It also keeps the sender's
    // address, which Send and PeerPort use, so it has to be called before them.
    Bytes Receive() {
        Bytes bytes(2000);
        socklen_t size = sizeof m_peer;
        pollfd fd{.fd = m_fd, .events = POLLIN};
        if (poll(&fd, 1, 10000) != 1) return {};
        bytes.resize(
            recvfrom(m_fd, bytes.data(), 2000, 0, reinterpret_cast<sockaddr*>(&m_peer), &size));
        return bytes;
    }
    void Send(const Bytes& bytes) {
        sendto(m_fd, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&m_peer),
               sizeof m_peer);
    }
    uint16_t PeerPort() const { return ntohs(m_peer.sin_port); }
    uint16_t port = 0;

private:
    int m_fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in m_peer{};
};

// Sends a greeting when it is connected and keeps what comes.
class TransportConnection : public testing::Test {
protected:
    void Open(CClientConn& connection, uint16_t port) {
        // Ends the previous session first, so that its closed callback is counted before the
        // delegates are replaced.
        connection.Close();
        connection.SetDelegates({
            .received =
                [this](const CClientConn::Packet& packet) {
                    const auto bytes = packet.bytes;
                    Note([&] {
                        m_received.emplace_back(bytes.begin(), bytes.end());
                        m_longestWait = std::max(m_longestWait, packet.ageMs);
                    });
                },
            .connected =
                [&connection] {
                    connection.Send(Bytes{'h', 'i'});
                },
            .closed = [this] { Note([&] { ++m_closed; }); },
            .pollTimeout =
                [this, &connection] {
                    Note([&] { ++m_polls; });
                    // The exchange sends one byte for each time the flag is set, however often
                    // this callback runs.
                    if (m_sendMore.exchange(false)) connection.Send(Bytes{'x'});
                    return 1000;
                },
        });
        connection.SetServer("127.0.0.1", port);
        ASSERT_EQ(connection.Open("test"), 0);
    }
    template <class Change>
    void Note(Change change) {
        // Must not be called with m_mutex held. The callbacks block here while a test holds it,
        // which the test of waiting times makes use of.
        std::lock_guard lock(m_mutex);
        change();
        m_changed.notify_all();
    }
    template <class Condition>
    bool Wait(Condition condition, std::chrono::milliseconds time = std::chrono::seconds(10)) {
        std::unique_lock lock(m_mutex);
        // The condition is checked with the mutex held, so it may read the fields directly. An
        // expected false costs the whole time given.
        return m_changed.wait_for(lock, time, condition);
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<Bytes> m_received;
    int m_longestWait = 0;
    int m_closed = 0;
    int m_polls = 0;
    std::atomic<bool> m_sendMore{false};
};

TEST_F(TransportConnection, UdpSurvivesWhatTheNetworkDoesToDatagrams) {
    CUDPClientConn connection;
    Datagrams server;
    Open(connection, server.port);
    EXPECT_THAT(server.Receive(), ElementsAre('h', 'i'));
    // A read of zero bytes ends a TCP stream but is an ordinary datagram in UDP, so the connection
    // has to live on and receive the next one.
    server.Send({});
    server.Send({1, 2});
    EXPECT_TRUE(Wait([&] { return m_received.size() == 1; }));

    // The server is gone: the refusal is heard, and the thread sleeps on.
    server.Close();
    // Set before WakeUp, so that the callback it causes finds the flag and sends to the closed
    // port.
    m_sendMore = true;
    connection.WakeUp();
    EXPECT_FALSE(
        Wait([&] { return m_closed > 0 || m_polls > 50; }, std::chrono::milliseconds(300)));
    connection.Close();
    EXPECT_EQ(m_closed, 1);
}

TEST_F(TransportConnection, UdpTellsHowLongADatagramWaited) {
    CUDPClientConn connection;
    Datagrams server;
    Open(connection, server.port);
    server.Receive();
    {
        // Whichever of them the thread reads first, it is held up there.
        std::lock_guard lock(m_mutex);
        for (const uint8_t number : {1, 2}) {
            server.Send({number});
            std::this_thread::sleep_for(std::chrono::milliseconds(40));
        }
    }
    EXPECT_TRUE(Wait([&] { return m_received.size() == 2; }));
    // The second datagram is sent about 40 ms after the first, and the lock is held 40 ms more. If
    // the thread is stuck with the first, the second waits some 40 ms; if it is stuck before both,
    // the first waits about 80. The limit of 30 leaves room for timing.
    EXPECT_GE(m_longestWait, 30);
    connection.Close();
}

TEST_F(TransportConnection, UdpOpensAgainAndClosesFromAnywhere) {
    CUDPClientConn connection;
    connection.Close();
    EXPECT_EQ(m_closed, 0);
    for (int i = 1; i <= 3; ++i) {
        Datagrams server;
        Open(connection, server.port);
        EXPECT_THAT(server.Receive(), ElementsAre('h', 'i'));
        if (i == 2) {
            connection.MarkClosing();
            // One close came from Open at the start of this round, the second from MarkClosing.
            // Round 3 opens a connection that is already closed, which must not count again, so
            // the last Close makes three.
            EXPECT_TRUE(Wait([&] { return m_closed == 2; }));
        }
    }
    connection.Close();
    EXPECT_EQ(m_closed, 3);
}

TEST_F(TransportConnection, UdpSendsFromThePortThatWasAskedFor) {
    CUDPClientConn connection;
    Datagrams server;
    Datagrams free;
    connection.SetLocalPort(free.port);
    // Open still returns 0 here; that the port can't be bound is only told through the closed
    // callback.
    Open(connection, server.port);  // the port is taken
    EXPECT_TRUE(Wait([&] { return m_closed == 1; }));
    free.Close();
    Open(connection, server.port);
    EXPECT_THAT(server.Receive(), ElementsAre('h', 'i'));
    EXPECT_EQ(server.PeerPort(), free.port);
}

TEST_F(TransportConnection, TcpFramesItsPackets) {
    Bytes greeting;
    test::ScriptedServer server([&](test::Peer& peer) {
        // Six bytes are the 4-byte header and "hi".
        greeting = peer.Receive(6);
        // The second frame has a header of 5 bytes, so the 0 after its length belongs to the
        // header and only the 8 is payload.
        peer.Send(Bytes{0xA6, 4, 0, 1, 7, 0xA6, 5, 0, 1, 0, 8});
    });
    CTCPClientConn connection;
    Open(connection, server.Port());
    EXPECT_TRUE(Wait([&] { return m_closed == 1; }));  // by the server
    EXPECT_THAT(greeting, ElementsAre(0xA6, 4, 0, 2, 'h', 'i'));
    EXPECT_THAT(m_received, ElementsAre(Bytes{7}, Bytes{8}));
    EXPECT_EQ(connection.Send(Bytes(2045)), -1);
}

TEST(TransportFrames, AreReadAsFarAsTheyAreWhole) {
    // A frame is the mark 0xA6, the header's length, the payload's length in two bytes, high byte
    // first, and the payload. The result is the number of bytes used up by whole frames, or -1 if
    // the stream can't be valid. In the first case two frames of 5 bytes give 10, and the third
    // waits for its second payload byte. A length of 8, 0 is 2048 and may still be completed; 8, 1
    // is 2049 and is refused at once.
    const struct {
        const char* what;
        Bytes bytes;
        int used;
        int packets;
    } cases[] = {
        {"two and a half", {0xA6, 4, 0, 1, 7, 0xA6, 4, 0, 1, 8, 0xA6, 4, 0, 2, 9}, 10, 2},
        {"a part of the header", {0xA6, 4, 0}, 0, 0},
        {"nothing at all in it", {0xA6, 0, 0, 0, 0}, -1, 0},
        {"another mark", {0xA7, 4, 0, 1, 7}, -1, 0},
        {"a header too long", {0xA6, 65, 0, 1, 7}, -1, 0},
        {"a packet too long", {0xA6, 4, 8, 1, 7}, -1, 0},
        {"the longest packet", {0xA6, 4, 8, 0, 7}, 0, 0},
    };
    for (const auto& c : cases) {
        int packets = 0;
        Bytes bytes = c.bytes;
        EXPECT_EQ(CTCPClientConn::ReadFrames(bytes, [&](auto) { ++packets; }), c.used) << c.what;
        EXPECT_EQ(packets, c.packets) << c.what;
    }
}

}  // namespace
}  // namespace AVE
