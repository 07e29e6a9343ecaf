/*
 * Starts a connection to each server at once, keeps those under way in m_pending and moves each to
 * m_finished as it ends. When m_pending is empty, the callback gets the whole list; with no
 * servers that is at once, inside Run. The pass must be held by a shared_ptr, as OnConnected calls
 * shared_from_this.
 */
#include "av/dispatch/connect_pass.h"

#include "base/log.h"
#include "base/time_util.h"

namespace VUMO::AV {

static constexpr char kTag[] = "Pinger";

ConnectPass::~ConnectPass() {
    for (const auto& [socket, pending] : m_pending)
        if (!pending.server.host.empty())
            TV_LOG(ESYSLOG_NOTICE, "[Pinger::CleanUp] dns taks is not finished: %s",
                   pending.server.host.c_str());
}

void ConnectPass::Run(std::vector<Server> servers, Done done) {
    m_done = std::move(done);
    for (Server& server : servers) {
        const uint64_t now = GetCurrentTimeMs();
        std::unique_ptr<CVUMOITCPCnnSocket> socket(vumonet_create_tcp_cnn_socket());
        socket->SetSink(this);
        TV_LOG(ESYSLOG_NOTICE, "Pinger::PingServers, begin time = %llu",
               static_cast<unsigned long long>(now));
        if (!socket->Connect(server.result.ip.c_str(), server.result.port, kTimeoutMs)) {
            TV_LOG(ESYSLOG_ERROR, "Pinger::PingServers connet failed, host = %s, ip = %s",
                   server.host.c_str(), server.result.ip.c_str());
            m_finished.push_back(std::move(server));
            continue;
        }
        // Set only for a connection that was started; a server that failed at once keeps the times
        // it came with.
        server.result.beginMs = now;
        // Taken before the move, which leaves the local pointer null.
        CVUMOITCPCnnSocket* key = socket.get();
        m_pending[key] = {std::move(socket), std::move(server)};
    }
    ReportWhenComplete();
}

void ConnectPass::OnConnected(bool ok, CVUMOITCPCnnSocket* socket, bool) {
    const auto self = shared_from_this();  // the report may end this pass
    const auto found = m_pending.find(socket);
    if (found == m_pending.end()) {
        TV_LOG(ESYSLOG_ERROR, "Pinger::OnConnected, socket removed");
        return;
    }
    Server server = std::move(found->second.server);
    // This destroys the socket too, so the parameter must not be used below.
    m_pending.erase(found);
    if (ok) {
        server.result.endMs = GetCurrentTimeMs();
        TV_LOG(ESYSLOG_NOTICE, "Pinger::OnConnected %s %s, time = %llu", server.host.c_str(),
               server.result.ip.c_str(),
               static_cast<unsigned long long>(server.result.ConsumedMs()));
    }
    m_finished.push_back(std::move(server));
    ReportWhenComplete();
}

void ConnectPass::ReportWhenComplete() {
    if (m_pending.empty()) m_done(m_finished);
}

}  // namespace VUMO::AV
