// Measures how fast the service's media servers can be reached, by opening a TCP connection to each
// address and to the first address of each host. The addresses' results go out through the AV
// signal SpeedTestDidComplete, slowest first; the hosts' become statistics tasks "DomainST".
// Used on "mt"; the hosts are resolved and connected to on a "dns-" thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "av/dispatch/connect_pass.h"
#include "av/settings/media_server.h"

class CVUMOTaskIO;

namespace VUMO::AV {

class Pinger {
public:
    using Servers = std::vector<std::pair<std::string, uint16_t>>;  // address or host, port

    bool Init();
    bool Uninit();  // before the "dns-" threads end

    // Ends a test that is still running without a report. False without addresses.
    bool PingServers(const Servers& ips, const Servers& hosts);
    bool HasReported() const { return m_hasReported; }
    // In the order in which they finished; unchanged while there is none.
    void GetPingedIps(std::vector<PingServerResult>& out) const;

private:
    // The host pass belongs to the "dns-" thread; jobs there hold the slot, not this object.
    using HostSlot = std::shared_ptr<ConnectPass>;

    void Reset();
    void ReportAddresses();
    static void RunHostPass(HostSlot& slot, const Servers& hosts);
    static void ReportHosts(const std::vector<ConnectPass::Server>& hosts);

    CVUMOTaskIO* m_hostTask = nullptr;
    const std::shared_ptr<HostSlot> m_hostPass = std::make_shared<HostSlot>();
    std::shared_ptr<ConnectPass> m_addressPass;
    std::vector<PingServerResult> m_results;
    std::atomic<bool> m_hasReported{false};
};

}  // namespace VUMO::AV
