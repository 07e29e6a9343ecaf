#include "av/dispatch/pinger.h"

#include <algorithm>
#include <ctime>

#include "av/dispatch/vumo_dns.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/task_runner.h"
#include "av/settings/version.h"
#include "base/ids.h"
#include "base/log.h"
#include "base/names.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

static constexpr char kTag[] = "Pinger";

bool Pinger::Init() {
    Reset();
    return true;
}

bool Pinger::Uninit() {
    Reset();
    return true;
}

void Pinger::Reset() {
    m_addressPass.reset();
    m_hasReported = false;
    m_results.clear();
    if (!m_hostTask) m_hostTask = GetDnsTasks().GetDNSTask();
    PostToTask([slot = m_hostPass] { slot->reset(); }, m_hostTask);
}

bool Pinger::PingServers(const Servers& ips, const Servers& hosts) {
    Reset();
    if (ips.empty()) {
        m_hasReported = true;
        TV_LOG(ESYSLOG_NOTICE, "[Pinger::PingServers] no ips, do nothing");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[Pinger::PingServers] begin");
    std::vector<ConnectPass::Server> addresses;
    for (const auto& [ip, port] : ips) addresses.push_back({"", {.ip = ip, .port = port}});
    m_addressPass = std::make_shared<ConnectPass>();
    m_addressPass->Run(std::move(addresses), [this](const std::vector<ConnectPass::Server>& done) {
        for (const ConnectPass::Server& server : done) m_results.push_back(server.result);
        ReportAddresses();
    });
    PostToTask([slot = m_hostPass, hosts] { RunHostPass(*slot, hosts); }, m_hostTask);
    return true;
}

// Posted, so that listeners never hear of the end inside PingServers().
void Pinger::ReportAddresses() {
    TV_LOG(ESYSLOG_NOTICE, "Pinger::ReportToServer begin");
    PostToMainTask([this, pass = std::weak_ptr(m_addressPass), results = m_results]() mutable {
        if (pass.expired()) return;  // another test has begun
        m_hasReported = true;
        std::stable_sort(results.begin(), results.end(), [](const auto& a, const auto& b) {
            return a.ConsumedMs() > b.ConsumedMs();
        });
        GetAVSignals().SpeedTestDidComplete.emit(true, results);
    });
}

void Pinger::RunHostPass(HostSlot& slot, const Servers& hosts) {
    std::vector<ConnectPass::Server> servers;
    for (const auto& [host, port] : hosts) {
        const HostAddresses addresses = GetVumoDNS().GetIpOfDomain(host);
        if (!addresses.empty())
            servers.push_back({host, {.ip = addresses.front().text, .port = port}});
    }
    slot = std::make_shared<ConnectPass>();
    slot->Run(std::move(servers), [](const std::vector<ConnectPass::Server>& done) {
        TV_LOG(ESYSLOG_NOTICE, "Pinger::ReportToServer begin");
        PostToMainTask([done] { ReportHosts(done); });
    });
}

void Pinger::ReportHosts(const std::vector<ConnectPass::Server>& hosts) {
    for (const ConnectPass::Server& server : hosts) {
        TaskInfo task;
        task.seq = NextGlobalSeq();
        task.type = "DomainST";
        task.startMs = server.result.beginMs;
        task.endMs = server.result.endMs;
        if (!server.result.IsConnected()) {
            task.endMs = task.startMs;
            task.error = 1;
            task.result = "not connected";
        }
        task.startSec = time(nullptr);
        task.msgs = {{"domain", server.host},
                     {"ip", server.result.ip},
                     {"s_net_type", NetTypeName(int(GetSetting().netType.Get()))},
                     {"OSType", GetOSName()}};
        GetDataCollector().AddTaskInfo(std::move(task));
    }
}

void Pinger::GetPingedIps(std::vector<PingServerResult>& out) const {
    if (!m_results.empty()) out = m_results;
}

}  // namespace VUMO::AV
