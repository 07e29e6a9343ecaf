// The open connection to a push server, as whole packets.
//
// Only on the task thread that opens it. A receiver may close the socket, or open it anew: packets
// that came before are then nobody's.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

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
    void OnClose(CVUMOITCPSocket* /*socket*/) override { m_events.closed(); }
    void HandOut();
    void Flush();

    const Events m_events;
    std::unique_ptr<CVUMOITCPSocket> m_socket;
    uint64_t m_connection = 0;  // rises with every end
    std::string m_received;     // not yet a whole packet
    std::string m_pending;      // packets that the socket has not taken yet
};

}  // namespace VUMO::ROOM
