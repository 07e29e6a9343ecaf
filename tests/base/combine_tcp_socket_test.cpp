#include "base/combine_tcp_socket.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/event.h"
#include "base/system.h"
#include "base/task_thread.h"
#include "base/tcp_listen_socket.h"
#include "base/tcp_peer.h"

namespace {

// The head is the total length, four bytes.
std::string Packet(unsigned length, char fill = 'x') {
    std::string packet(length, fill);
    memcpy(packet.data(), &length, 4);
    return packet;
}

bool LengthOf(const void* data, unsigned length, unsigned* total) {
    if (length < 4) return false;
    memcpy(total, data, 4);
    return true;
}

struct Sink : CVUMOICombineTCPSocketSink, CVUMOITCPListenSocketSink {
    void OnRecv(const void* data, unsigned length, CVUMOICombineTCPSocket*) override {
        packets.emplace_back(static_cast<const char*>(data), length);
        event.Set();
    }
    void OnSend(CVUMOICombineTCPSocket*) override { ++writable; }
    void OnClose(CVUMOICombineTCPSocket*) override {
        ++closed;
        event.Set();
    }
    void OnListen(unsigned short localPort, CVUMOITCPListenSocket*) override { port = localPort; }
    void OnAccept(CVUMOITCPListenSocket* from) override {
        socket->Attach(from->Accept());
        event.Set();
    }
    void OnClose(CVUMOITCPListenSocket*) override {}

    std::unique_ptr<CVUMOICombineTCPSocket> socket;
    std::unique_ptr<CVUMOITCPListenSocket> listener;
    std::vector<std::string> packets;
    int writable = 0;
    int closed = 0;
    unsigned short port = 0;
    CVUMOEvent event;
};

}  // namespace

class CombineSocket : public testing::Test {
protected:
    void SetUp() override {
        m_thread.Run([this] {
            m_sink = std::make_unique<Sink>();
            m_sink->socket.reset(vumonet_create_combine_tcp_socket_mt());
            m_sink->socket->SetSink(m_sink.get());
            EXPECT_FALSE(m_sink->socket->Init(4, LengthOf, 3));
            EXPECT_TRUE(m_sink->socket->Init(4, LengthOf, 1000));
            m_sink->listener.reset(vumonet_create_tcp_listen_socket());
            m_sink->listener->SetSink(m_sink.get());
            ASSERT_TRUE(m_sink->listener->Listen("127.0.0.1", 0, 5000, 1));
        });
        m_peer = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in to{.sin_family = AF_INET, .sin_port = htons(m_sink->port)};
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        ASSERT_EQ(connect(m_peer, reinterpret_cast<sockaddr*>(&to), sizeof to), 0);
        Next();
    }
    void TearDown() override {
        m_thread.Run([this] { m_sink.reset(); });
        close(m_peer);
    }
    void Next() {
        ASSERT_EQ(m_sink->event.Wait(10000), 0);
        vumoevent_reset(m_sink->event.Handle());
    }
    void PeerSends(const std::string& data) {
        ASSERT_EQ(send(m_peer, data.data(), data.size(), 0), static_cast<ssize_t>(data.size()));
    }

    CTaskThread m_thread;
    std::unique_ptr<Sink> m_sink;
    int m_peer = -1;
};

TEST_F(CombineSocket, DeliversWholePacketsWhateverTheirPieces) {
    const std::vector expected{Packet(4), Packet(10), Packet(0xFFFFF, 'L')};
    PeerSends(expected[0]);
    Next();
    PeerSends(expected[1].substr(0, 3));
    vumo_sleep_ms(5);
    PeerSends(expected[1].substr(3) + expected[2].substr(0, 5));
    Next();
    PeerSends(expected[2].substr(5));
    Next();
    EXPECT_TRUE(m_sink->packets == expected);
}

TEST_F(CombineSocket, BadHeadClosesOnce) {
    PeerSends(Packet(5).replace(0, 4, std::string("\0\0\x10\0", 4)));  // 0x100000
    Next();
    vumo_sleep_ms(5);
    m_thread.Run([this] {
        EXPECT_EQ(m_sink->closed, 1);
        EXPECT_TRUE(m_sink->packets.empty());
    });
}

TEST_F(CombineSocket, KeepsTheRestOfOnePacket) {
    const std::string big = Packet(0xFFFFF, 'b');
    std::string expected;
    m_thread.Run([&] {
        auto& socket = *m_sink->socket;
        EXPECT_EQ(socket.Send("\x05\0\0\0", 4), 0u) << "wrong length";
        EXPECT_EQ(socket.Send(Packet(0x100000).data(), 0x100000), 0u) << "too long";
        // The peer does not read: packets are accepted until one stays behind.
        while (socket.Send(big.data(), big.size()) == big.size()) expected += big;
        m_sink->writable = 0;
    });
    std::string got(expected.size(), '\0');
    ASSERT_EQ(recv(m_peer, got.data(), got.size(), MSG_WAITALL),
              static_cast<ssize_t>(expected.size()));
    EXPECT_TRUE(got == expected);
    vumo_sleep_ms(5);
    m_thread.Run([&] {
        EXPECT_EQ(m_sink->writable, 1);
        EXPECT_EQ(m_sink->socket->Send(Packet(4).data(), 4), 4u);
    });
}
