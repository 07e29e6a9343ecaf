#include "kernel/module/push/push_socket.h"

#include <utility>

#include "base/fd_event.h"
#include "base/log.h"
#include "base/task_base.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "VumoPush";

// Heartbeats and acknowledgements of a server that takes nothing any more. Its silence ends the
// connection; until then further packets are refused.
constexpr size_t kMaxPending = kMaxPushBody;

}  // namespace

void PushSocket::Open(int fd) {
    Close();
    m_socket.reset(vumonet_create_tcp_socket());
    m_socket->SetSink(this);
    m_socket->Attach(fd);
}

void PushSocket::Close() {
    ++m_connection;
    m_socket.reset();
    m_received.clear();
    m_handedOut = 0;
    m_isBusy = m_isClosed = false;
    m_pending.clear();
}

void PushSocket::OnRecv(CVUMOITCPSocket* socket) {
    if (m_isBusy) {
        if (socket) socket->SelectEvent(VUMOFE_READ, true);
        return;
    }
    const int available = socket ? socket->GetRecvAvailable() : 0;
    std::string bytes(size_t(available > 0 ? available : 0), '\0');
    const int count = bytes.empty() ? 0 : socket->Recv(bytes.data(), available);
    if (count <= 0) {
        TV_LOG(ESYSLOG_ERROR, available == 0 ? "[OnRecv], datalen == 0" : "[OnRecv], lenRecv == 0");
        return m_events.unreadable();
    }
    m_received.append(bytes, 0, size_t(count));
    HandOut();
}

void PushSocket::OnClose(CVUMOITCPSocket* /*socket*/) {
    if (m_isBusy) {
        m_isClosed = true;  // what came before may tell why
    } else {
        m_events.closed();
    }
}

void PushSocket::HandOut() {
    std::string received = std::exchange(m_received, {});  // the receiver may close the socket
    const PushPacket packet = ReadPushPacket(std::string_view(received).substr(m_handedOut));
    if (packet.status == PushPacket::Status::kIncomplete) {
        m_received = std::move(received);
        return ReadOn();
    }
    if (packet.status == PushPacket::Status::kBad) {
        TV_LOG(ESYSLOG_ERROR, "%s, bad packet", "ProcessRecvPacket");
        return m_events.unreadable();
    }
    m_handedOut += packet.size;
    const uint64_t connection = m_connection;
    m_events.packet(packet.head, packet.body);
    if (connection != m_connection) return;
    m_received = std::move(received);
    if (m_handedOut == m_received.size()) return ReadOn();
    m_isBusy = true;
    BASE::CVumoQueueRunner::PostTask(
        &m_runner,
        [this, connection] {
            if (connection == m_connection) HandOut();
        },
        vumotask_get_current());
}

void PushSocket::ReadOn() {
    // A new string gives the memory of large packets back.
    if (m_handedOut > 0) m_received = m_received.substr(std::exchange(m_handedOut, 0));
    if (!std::exchange(m_isBusy, false)) return;
    if (m_isClosed) return m_events.closed();
    m_socket->SelectEvent(VUMOFE_READ, false);
}

bool PushSocket::Send(const proto_vpush::Head& head, const google::protobuf::MessageLite* body) {
    const auto packet = WritePushPacket(head, body);
    if (!packet || !m_socket || m_pending.size() + packet->size() > kMaxPending) return false;
    m_pending += *packet;
    Flush();
    return true;
}

// What the socket doesn't take now goes out when it is writable again.
void PushSocket::Flush() {
    if (!m_socket || m_pending.empty()) return;
    const int sent = m_socket->Send(m_pending.data(), unsigned(m_pending.size()));
    if (sent > 0) m_pending.erase(0, size_t(sent));
}

}  // namespace VUMO::ROOM
