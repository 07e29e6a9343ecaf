// Measures how fast the service's media servers can be reached, by opening a TCP connection to each
// address and to the first address of each host. The addresses' results go out through the AV
// signal SpeedTestDidComplete, slowest first; the hosts' become statistics tasks "DomainST".
// Used on "mt"; the hosts are resolved and connected to on a "dns-" thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "av/settings/media_server.h"
#include "base/tcp_cnn_socket.h"

class CVUMOTaskIO;

namespace VUMO::AV {

class Pinger {
public:
    using Servers = std::vector<std::pair<std::string, uint16_t>>;  // address or host, port

    Pinger();
    ~Pinger();

    bool Init();
    bool Uninit();

    // Ends a test that is still running without a report. False without addresses.
    bool PingServers(const Servers& ips, const Servers& hosts);
    bool HasReported() const { return m_hasReported; }
    // In the order in which they finished; unchanged while there is none.
    void GetPingedIps(std::vector<PingServerResult>& out) const;

private:
    class Pass;

    void Reset();
    void ReportAddresses(std::vector<PingServerResult> results);
    static void ReportHosts(const std::map<std::string, PingServerResult>& results);

    CVUMOTaskIO* m_hostTask = nullptr;  // of the pool of "dns-" threads
    std::shared_ptr<Pass> m_addressPass;
    std::shared_ptr<Pass> m_hostPass;
    std::vector<PingServerResult> m_results;
    std::atomic<bool> m_hasReported{false};
};

}  // namespace VUMO::AV
