// Tells whether a server can be reached, by opening a TCP connection and closing it again.
// Everything happens on "mt", except name look-ups, which run on the pool of "dns-" threads.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "av/net/hook.h"
#include "base/net_address.h"
#include "base/tcp_cnn_socket.h"

namespace VUMO::BASE {

struct NetDetectServer {
    std::string host;
    uint16_t port = 0;
};

struct NetDetectRequest {
    std::string host;  // empty: the next configured server
    uint16_t port = 0;
    bool resolve = true;  // false: the host is an address
};

struct NetDetectResult {
    std::string host;
    uint16_t port = 0;
    std::string ip;
    uint64_t beginTime = 0;  // wall clock, ms
    uint64_t endTime = 0;
    uint64_t consumeTime = 0;
    uint64_t seq = 0;
    bool isConnected = false;  // the network as a whole
    bool isReachable = false;
    std::string netDetectType;
    std::string reason;  // "dns failed", "tcp connect failed", "tcp failed" or empty
};

using NetDetectHandler = std::function<void(NetDetectResult)>;

// Resolves the hosts of probes, on a "dns-" thread. The local DNS cache installs itself here; the
// system's resolver stands in for it.
extern Hook<std::vector<ResolvedAddress>(const std::string& host)>& DetectHostResolver;

class NetDetectorTcp : public std::enable_shared_from_this<NetDetectorTcp>,
                       private CVUMOITCPCnnSocketSink {
public:
    static constexpr unsigned kConnectTimeoutMs = 3000;

    NetDetectorTcp() = default;
    ~NetDetectorTcp();  // waiting requesters hear nothing

    void SetNetDetectServer(std::vector<NetDetectServer> servers);
    // A second request for a server that is being probed shares the result.
    void StartDetect(const NetDetectRequest& request, NetDetectHandler done);

private:
    void Resolve(NetDetectResult result);
    void Connect(NetDetectResult result);
    void OnConnected(bool ok, CVUMOITCPCnnSocket* socket, bool closed) override;
    void Notify(NetDetectResult result);
    NetDetectRequest ChooseServer(const NetDetectRequest& request);

    std::map<CVUMOITCPCnnSocket*, NetDetectResult> m_connecting;
    std::map<std::string, std::vector<NetDetectHandler>> m_pending;  // by "host:port"
    std::vector<NetDetectServer> m_servers;
    size_t m_nextServer = 0;
    uint64_t m_seq = 0;
};

}  // namespace VUMO::BASE
