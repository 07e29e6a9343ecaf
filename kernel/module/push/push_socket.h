// The open connection to a push server, as whole packets.
//
// Each packet has a turn of its own on the task, behind what the one before has posted there. While
// some wait, nothing more is read: a server that pushes faster than the application listens has to
// wait, and other work on the task gets its turns.
//
// Only on the task thread that opens it. A receiver may close the socket, or open it anew: packets
// that came before are then nobody's.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/queue_runner.h"
#include "base/tcp_socket.h"
#include "kernel/module/push/push_packet.h"

namespace VUMO::ROOM {

class PushSocket final : private CVUMOITCPSocketSink {
public:
    struct Events {
        std::function<void(const proto_vpush::Head&, std::string_view body)> packet;
        std::function<void()> unreadable;  // no packets come any more
        std::function<void()> closed;      // by the server or the network
    };
    explicit PushSocket(Events events) : m_events(std::move(events)) {}

    // Takes over a connected descriptor.
    void Open(int fd);
    void Close();
    // False: there is no connection, or the server has taken nothing for long.
    bool Send(const proto_vpush::Head& head, const google::protobuf::MessageLite* body);

private:
    void OnRecv(CVUMOITCPSocket* socket) override;
    void OnSend(CVUMOITCPSocket* /*socket*/) override { Flush(); }
    void OnClose(CVUMOITCPSocket* socket) override;
    // The next packet; then the others follow.
    void HandOut();
    void ReadOn();
    void Flush();

    const Events m_events;
    std::unique_ptr<CVUMOITCPSocket> m_socket;
    uint64_t m_connection = 0;  // rises with every end
    std::string m_received;
    size_t m_handedOut = 0;   // of these bytes
    bool m_isBusy = false;    // a turn for the next packet is to come
    bool m_isClosed = false;  // meanwhile
    std::string m_pending;    // packets that the socket has not taken yet
    BASE::CVumoQueueRunner m_runner;
};

}  // namespace VUMO::ROOM
