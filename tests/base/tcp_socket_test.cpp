#include "base/tcp_socket.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>

#include "base/combine_tcp_socket.h"
#include "base/event.h"
#include "base/socket.h"
#include "base/socket_proxy.h"
#include "base/system.h"
#include "base/task_thread.h"
#include "base/tcp_cnn_socket.h"
#include "base/tcp_listen_socket.h"
#include "base/tcp_peer.h"

namespace {

// Connects, then carries the connection, as a user of both sockets does. Lives on the task thread.
struct Client : CVUMOITCPCnnSocketSink, CVUMOITCPSocketSink {
    bool Connect(uint16_t port, unsigned timeoutMs = 5000, const char* ip = "127.0.0.1") {
        connecting.reset(vumonet_create_tcp_cnn_socket());
        connecting->SetSink(this);
        return connecting->Connect(ip, port, timeoutMs);
    }
    void OnConnected(bool success, CVUMOITCPCnnSocket* from, bool closed) override {
        log += success ? "connected " : closed ? "refused " : "timeout ";
        if (success) {
            socket.reset(vumonet_create_tcp_socket());
            socket->SetSink(this);
            EXPECT_TRUE(socket->Attach(from->Detach()));
        }
        connecting.reset();
        step.Set();
    }
    void OnRecv(CVUMOITCPSocket* from) override {
        std::string data(std::min(from->GetRecvAvailable(), readSize), '\0');
        EXPECT_EQ(from->Recv(data.data(), data.size()), static_cast<int>(data.size()));
        log += data + " ";
        if (data == "die") socket.reset();
        step.Set();
    }
    void OnSend(CVUMOITCPSocket*) override { log += "writable "; }
    void OnClose(CVUMOITCPSocket* from) override {
        EXPECT_EQ(from->GetHandle(), -1);
        log += "closed ";
        step.Set();
    }

    std::unique_ptr<CVUMOITCPCnnSocket> connecting;
    std::unique_ptr<CVUMOITCPSocket> socket;
    int readSize = 1000;
    std::string log;
    CVUMOEvent step;
};

}  // namespace

class TcpSocket : public testing::Test {
protected:
    void SetUp() override {
        m_thread.Run([this] { m_client = std::make_unique<Client>(); });
    }
    void TearDown() override {
        m_thread.Run([this] { m_client.reset(); });
    }
    void NextStep() {
        ASSERT_EQ(m_client->step.Wait(10000), 0);
        vumoevent_reset(m_client->step.Handle());
    }
    std::string Log() {
        // Between two jobs the thread serves what is ready.
        for (int i = 0; i < 3; ++i) m_thread.Run([] {});
        std::string log;
        m_thread.Run([&] { log.swap(m_client->log); });
        return log;
    }

    CTaskThread m_thread;
    std::unique_ptr<Client> m_client;
    CTcpPeer m_peer;
};

TEST_F(TcpSocket, CarriesAConversation) {
    m_thread.Run([this] { ASSERT_TRUE(m_client->Connect(m_peer.Port())); });
    m_peer.Accept();
    NextStep();
    EXPECT_EQ(Log(), "connected writable ");

    m_thread.Run([this] { EXPECT_EQ(m_client->socket->Send("ping", 4), 4); });
    EXPECT_EQ(m_peer.Receive(4), "ping");
    EXPECT_EQ(Log(), "writable ");
    m_peer.Send("pong");
    NextStep();
    EXPECT_EQ(Log(), "pong ");

    m_thread.Run([this] { EXPECT_EQ(m_client->socket->Send("", 0), -1); });
    EXPECT_EQ(Log(), "writable ") << "once, also for nothing";

    m_peer.Close();
    NextStep();
    EXPECT_EQ(Log(), "closed ");
}

TEST_F(TcpSocket, DeliversWhatCameBeforeAReset) {
    m_thread.Run([this] { ASSERT_TRUE(m_client->Connect(m_peer.Port())); });
    m_peer.Accept();
    NextStep();
    Log();
    m_thread.Run([this] {
        m_client->readSize = 4;  // in two pieces, as a reader of heads and bodies does
        m_peer.Send("kickout!");
        const linger reset{.l_onoff = 1, .l_linger = 0};
        setsockopt(m_peer.Handle(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
        m_peer.Close();
        vumo_sleep_ms(5);  // both are there in the next pass
    });
    NextStep();
    EXPECT_EQ(Log(), "kick out! closed ");
}

TEST_F(TcpSocket, ServesReadableSocketWhileIdleForLong) {
    auto task = MakeRef<CVUMOTaskIO>("lazy", 3000, 1);
    Client client;
    task->PushTask({nullptr, [&] {
                        client.Connect(m_peer.Port());
                        return 0u;
                    }});
    const int64_t start = vumo_steady_ms();
    task->Start();
    m_peer.Accept();
    client.step.Wait();
    vumoevent_reset(client.step.Handle());
    m_peer.Send("now");
    client.step.Wait();
    EXPECT_LT(vumo_steady_ms() - start, 2000);
    task->PushTask({nullptr, [&] {
                        client.socket.reset();
                        return 0u;
                    }});
    task->Stop();
}

TEST_F(TcpSocket, ReportsRefusalAndTimeout) {
    uint16_t closedPort;
    {
        CTcpPeer gone;
        closedPort = gone.Port();
    }
    bool started = false;
    m_thread.Run([&] { started = m_client->Connect(closedPort); });
    if (started) {
        NextStep();
        EXPECT_EQ(Log(), "refused ");
    }

    // A listener whose queue is full drops what comes next.
    const int full = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_TRUE(vumosocket_bind(full, "127.0.0.1", 0));
    listen(full, 0);
    uint16_t port = 0;
    vumosocket_get_local_port(full, &port);
    int fillers[4];
    for (int& fd : fillers) {
        fd = vumosocket_create(true, false, AF_INET);
        vumosocket_connect(fd, "127.0.0.1", port);
    }
    m_thread.Run([&] { ASSERT_TRUE(m_client->Connect(port, 30)); });
    NextStep();
    EXPECT_EQ(Log(), "timeout ");
    for (const int fd : fillers) close(fd);
    close(full);
}

TEST_F(TcpSocket, MayBeDeletedInsideOnRecv) {
    m_thread.Run([this] { ASSERT_TRUE(m_client->Connect(m_peer.Port())); });
    m_peer.Accept();
    NextStep();
    Log();
    m_thread.Run([this] {
        m_peer.Send("die");
        vumo_sleep_ms(5);
        m_client->socket->SelectEvent(VUMOFE_WRITE, false);  // both are ready in the next pass
    });
    NextStep();
    EXPECT_EQ(Log(), "die ");
}

TEST(TcpSocketElsewhere, FailsOnAThreadThatWatchesNothing) {
    CTcpPeer peer;
    const std::unique_ptr<CVUMOITCPCnnSocket> socket(vumonet_create_tcp_cnn_socket());
    EXPECT_FALSE(socket->Connect("127.0.0.1", peer.Port(), 100));

    auto task = CRefPtr<CVUMOTaskBase>::Adopt(vumotask_new("log", 1));
    task->PushTask({nullptr, [&] {
                        const std::unique_ptr<CVUMOITCPCnnSocket> s(
                            vumonet_create_tcp_cnn_socket());
                        EXPECT_FALSE(s->Connect("127.0.0.1", peer.Port(), 100));
                        return 0u;
                    }});
    task->Start();
    task->Stop();
}

TEST(SocketProxy, NoSocketGoesRoundAProxy) {
    vumonet_set_proxy({.type = 1, .host = "proxy", .port = 1080});
    EXPECT_EQ(vumonet_create_tcp_cnn_socket_global_proxy(), nullptr);
    vumonet_set_proxy({});
    EXPECT_EQ(vumonet_get_proxy().host, "proxy");
    CTaskThread thread;
    thread.Run([] {
        const std::unique_ptr<CVUMOITCPCnnSocket> s(vumonet_create_tcp_cnn_socket_global_proxy());
        EXPECT_TRUE(s);
    });
}
