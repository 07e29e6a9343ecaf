#include "kernel/module/push/push_connector.h"

#include <sys/socket.h>

#include <algorithm>

#include "av/settings/av_context.h"
#include "av/settings/dns_task_pool.h"
#include "base/log.h"
#include "base/names.h"
#include "base/net_address.h"
#include "base/task_io.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "VumoPush";
constexpr unsigned kConnectTimeoutMs = 5000;
constexpr unsigned kResolveTimeoutMs = 5000;
constexpr unsigned kResolveTimer = 1;

// The socket speaks IPv4 only. A name without such an address fails at the connect.
std::string LookUp(const std::string& host) {
    ResolvedAddressList list;
    bool isLookedUp = false;
    vumonet_getaddrinfo(host.c_str(), list, isLookedUp);
    for (int i = 0; i < list.count; ++i)
        TV_LOG(ESYSLOG_DEBUG, "[TryConnectServer] getaddrinfo %s", list.entries[i].text.c_str());
    const auto end = list.entries + list.count;
    const auto found =
        std::ranges::find(+list.entries, end, unsigned{AF_INET}, &ResolvedAddress::family);
    return found != end ? std::string(found->text) : host;
}

}  // namespace

bool PushConnector::Connect(const PushServer& server) {
    TV_LOG(ESYSLOG_DEBUG, "[TryConnectServer] connect ip %s, port %u", server.host.c_str(),
           server.port);
    Cancel();
    if (vumonet_inet_pton4(server.host.c_str()) || vumonet_inet_pton6(server.host.c_str()))
        return ConnectTo(server.host, server.port);
    Resolve(server);
    return true;
}

void PushConnector::Cancel() {
    ++m_attempt;
    KillTimer(kResolveTimer);
    m_socket.reset();
}

void PushConnector::Resolve(const PushServer& server) {
    m_lookupTask = AV::GetDnsTasks().GetDNSTask();
    SetTimer(kResolveTimeoutMs, kResolveTimer, true);
    const auto resolve = [this, server, attempt = m_attempt,
                          holder = CRefPtr<CRefCount>(m_runner.GetHolder()),
                          task = CRefPtr<CVUMOTaskBase>(vumotask_get_current())] {
        const auto connect = [this, attempt, address = LookUp(server.host), port = server.port] {
            if (attempt != m_attempt) return;
            KillTimer(kResolveTimer);
            AV::GetDnsTasks().ResetDNSTaskTimeoutCount(m_lookupTask);
            if (!ConnectTo(address, port)) m_done(kFailed, address);
        };
        BASE::CVumoQueueRunner::PostTask(holder.get(), connect, task.get());
    };
    // Without a holder: it uses nothing of this object, which may be gone before the name is known.
    BASE::CVumoQueueRunner::PostTask(static_cast<CRefCount*>(nullptr), resolve, m_lookupTask);
}

void PushConnector::OnTimer(unsigned /*id*/) {
    AV::GetDnsTasks().IncDNSTaskTimeoutCount(m_lookupTask);
    ++m_attempt;
    m_done(kFailed, m_address);
}

bool PushConnector::ConnectTo(const std::string& address, uint16_t port) {
    m_address = address;
    m_socket.reset(vumonet_create_tcp_cnn_socket());
    if (!m_socket) {
        TV_LOG(ESYSLOG_NOTICE, "[TryConnectServer] create TCP socket failed");
        return false;
    }
    m_socket->SetSink(this);
    const bool isStarted = m_socket->Connect(address.c_str(), port, kConnectTimeoutMs);
    // The name itself, where it has no address.
    const bool isAddress =
        vumonet_inet_pton4(address.c_str()) || vumonet_inet_pton6(address.c_str());
    TV_LOG(ESYSLOG_NOTICE,
           isAddress
               ? "[TryConnectServer] ipaddr %s, port %d ,tcp connect timeout %u, result %s"
               : "[TryConnectServer] connect ip %s, port %u, tcp connect timeout %u, result %s",
           address.c_str(), port, kConnectTimeoutMs, BoolToString(isStarted));
    return isStarted;
}

void PushConnector::OnConnected(bool success, CVUMOITCPCnnSocket* socket, bool /*closed*/) {
    const int fd = success && socket ? socket->Detach() : kFailed;
    const std::string address = m_address;
    m_socket.reset();
    m_done(fd, address);
}

}  // namespace VUMO::ROOM
