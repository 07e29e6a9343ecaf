/*
 * Probes a server with a TCP connect and tells the waiting requesters how it went. StartDetect
 * picks the server, files the handler under its "host:port" and starts a probe unless one is
 * running for that key. A NetDetectResult then travels by value through Resolve and Connect to
 * OnConnected, and whichever step ends the probe hands it to Notify, which empties the key's list.
 * The maps have no lock: they belong to the main task, and the look-up, done elsewhere, posts its
 * answer back there.
 */
#include "av/net/net_detector.h"

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/task_runner.h"
#include "base/log.h"
#include "base/names.h"
#include "base/task_io.h"
#include "base/time_util.h"

namespace VUMO::BASE {
namespace {

constexpr char kTag[] = "NetDetector";

// Uses the host as requested, not the address found. StartDetect files handlers under this key and
// Notify finds them by it, so host and port must stay unchanged while a result is under way.
std::string ServerKey(const NetDetectResult& result) {
    return result.host + ":" + std::to_string(result.port);
}

// An installed hook has the last word: if it finds nothing, the system's resolver isn't asked.
// Empty text tells Resolve that the look-up failed.
std::string FirstAddress(const std::string& host) {
    if (const auto resolve = DetectHostResolver.Get()) {
        const std::vector<ResolvedAddress> addresses = resolve(host);
        return addresses.empty() ? "" : addresses.front().text;
    }
    ResolvedAddressList addresses;
    bool lookedUp = false;
    if (!vumonet_getaddrinfo(host.c_str(), addresses, lookedUp) || addresses.count == 0) return {};
    return addresses.entries[0].text;
}

}  // namespace

// Leaked on purpose: "dns-" threads may still call it while the process exits.
Hook<std::vector<ResolvedAddress>(const std::string&)>& DetectHostResolver =
    *new Hook<std::vector<ResolvedAddress>(const std::string&)>;

NetDetectorTcp::~NetDetectorTcp() {
    // The map's keys own their sockets. Each loses its sink first, so that it can't call into a
    // detector that is being destroyed.
    for (const auto& [socket, result] : m_connecting) {
        socket->SetSink(nullptr);
        delete socket;
    }
}

void NetDetectorTcp::SetNetDetectServer(std::vector<NetDetectServer> servers) {
    m_servers = std::move(servers);
    m_nextServer = 0;
}

NetDetectRequest NetDetectorTcp::ChooseServer(const NetDetectRequest& request) {
    NetDetectRequest chosen = request;
    if (request.host.empty()) {
        // A port given without a host is dropped. With no configured servers the host stays empty,
        // which StartDetect checks for.
        chosen.port = 0;
        if (!m_servers.empty()) {
            // The counter only grows and the modulo wraps it: with three servers, successive
            // requests take entries 0, 1, 2, 0. Requests that name a host don't advance it.
            const NetDetectServer& server = m_servers[m_nextServer++ % m_servers.size()];
            chosen.host = server.host;
            chosen.port = server.port;
        }
    }
    TV_LOG(ESYSLOG_NOTICE, "[NetDetector::StartDetect] %s server host:%s, port:%u",
           request.host.empty() ? "inline" : "custom", chosen.host.c_str(), chosen.port);
    return chosen;
}

void NetDetectorTcp::StartDetect(const NetDetectRequest& request, NetDetectHandler done) {
    const NetDetectRequest server = ChooseServer(request);
    NetDetectResult result;
    result.host = server.host;
    result.port = server.port;
    result.beginTime = GetCurrentTimeMs();
    result.netDetectType = "tcp";
    result.isConnected = VUMO::AV::GetSetting().IsNetworkConnected();

    const std::string key = ServerKey(result);
    // Filed before the early exits below, because Notify reaches only handlers in the map. Notify
    // removes this entry, so the reference is dead after it.
    std::vector<NetDetectHandler>& waiting = m_pending[key];
    waiting.push_back(std::move(done));
    if (!result.isConnected) return Notify(std::move(result));
    if (server.host.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[NetDetector::StartDetect] not available detect server");
        // With nothing to probe, a connected network counts as reachable.
        result.isReachable = true;
        return Notify(std::move(result));
    }
    // Notify removes the whole entry, so a second handler here means that a probe is still
    // running; its Notify will serve this one too.
    if (waiting.size() > 1) {
        TV_LOG(ESYSLOG_NOTICE, "[NetDetector::StartDetect] is detecting %s now, pending count:%u",
               key.c_str(), static_cast<unsigned>(waiting.size()));
        return;
    }
    if (server.resolve) return Resolve(std::move(result));
    result.ip = server.host;
    Connect(std::move(result));
}

void NetDetectorTcp::Resolve(NetDetectResult result) {
    VUMO::AV::PostToTask(
        [weak = weak_from_this(), result = std::move(result)]() mutable {
            // The weak pointer is locked only back on the main task. Locked here, it could become
            // the last reference, and the detector would be destroyed on a look-up thread.
            result.ip = FirstAddress(result.host);
            VUMO::AV::PostToMainTask([weak, result] {
                const auto self = weak.lock();
                if (!self) return;
                if (!result.ip.empty()) return self->Connect(result);
                // The captured result is const in this lambda, so the reason goes into a copy.
                NetDetectResult failed = result;
                failed.reason = "dns failed";
                self->Notify(std::move(failed));
            });
        },
        VUMO::AV::GetDnsTasks().GetDNSTask());
}

void NetDetectorTcp::Connect(NetDetectResult result) {
    CVUMOITCPCnnSocket* socket = vumonet_create_tcp_cnn_socket();
    socket->SetSink(this);
    // The result moves into the map before the connect starts, so that OnConnected can find it by
    // socket. From here on it is read through the entry.
    const auto entry = m_connecting.emplace(socket, std::move(result)).first;
    if (socket->Connect(entry->second.ip.c_str(), entry->second.port, kConnectTimeoutMs)) return;
    // Moved back out before the erase, which destroys the stored one.
    result = std::move(entry->second);
    m_connecting.erase(entry);
    delete socket;
    result.reason = "tcp connect failed";
    Notify(std::move(result));
}

// Ends the probe whether it succeeded or not: the socket is deleted at once, as only reachability
// was asked for. It must not be touched afterwards.
void NetDetectorTcp::OnConnected(bool ok, CVUMOITCPCnnSocket* socket, bool) {
    auto entry = m_connecting.extract(socket);
    delete socket;
    if (!entry) return;
    NetDetectResult result = std::move(entry.mapped());
    result.isReachable = ok;
    if (!ok) result.reason = "tcp failed";
    Notify(std::move(result));
}

void NetDetectorTcp::Notify(NetDetectResult result) {
    // Read again, since the network may have changed since StartDetect. The time below includes
    // the name look-up: begun at 1000 and ended at 1250 gives 250 ms.
    result.isConnected = VUMO::AV::GetSetting().IsNetworkConnected();
    result.endTime = GetCurrentTimeMs();
    result.consumeTime = result.endTime - result.beginTime;
    result.seq = ++m_seq;
    // Taken out first: a requester may ask for the same server again, and then wants a new probe.
    std::vector<NetDetectHandler> waiting;
    if (auto entry = m_pending.extract(ServerKey(result))) waiting = std::move(entry.mapped());
    vumolog_print(
        1, ESYSLOG_NOTICE, kTag, __LINE__,
        "[NetDetector::NotifyNetDetectResult] isReachable=%s, isConnected=%s, "
        "server=%s:%u(%s), consumeTime=%llums, netDetectType=%s, reason=%s, seq=%llu, lst "
        "size:%u, map size:%u",
        BoolToString(result.isReachable), BoolToString(result.isConnected), result.ip.c_str(),
        result.port, result.host.c_str(), static_cast<unsigned long long>(result.consumeTime),
        result.netDetectType.c_str(), result.reason.c_str(),
        static_cast<unsigned long long>(result.seq), static_cast<unsigned>(waiting.size()),
        static_cast<unsigned>(m_pending.size()));
    // Works on locals alone, so handlers may change the pending map. Each gets its own copy of the
    // result.
    for (const NetDetectHandler& done : waiting) done(result);
}

}  // namespace VUMO::BASE
