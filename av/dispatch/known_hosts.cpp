/*
 * Lets callers on the main task get host addresses without blocking. Asking for known addresses
 * goes to the cache; only hosts without any are sent to the DNS task, and a job is posted back
 * when they are done. A delayed post of the same job bounds the wait.
 */
#include "av/dispatch/known_hosts.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "av/dispatch/vumo_dns.h"
#include "av/settings/av_context.h"
#include "av/settings/dns_task_pool.h"
#include "base/queue_runner.h"
#include "base/task_io.h"
#include "base/url.h"

namespace VUMO::AV {
namespace {

constexpr int64_t kMaxWaitMs = 2000;

}  // namespace

std::vector<std::string> GetKnownIps(const std::string& host) {
    std::vector<std::string> ips;
    for (const ResolvedAddress& address : GetVumoDNS().GetCache().GetKnown(host))
        ips.push_back(address.text);
    return ips;
}

bool ResolveHosts(const std::vector<std::string>& hosts, Job then) {
    std::vector<std::string> unknown;
    std::copy_if(hosts.begin(), hosts.end(), std::back_inserter(unknown),
                 [](auto& host) { return !host.empty() && GetKnownIps(host).empty(); });
    // Here the job is dropped without being run, so the caller has to go on by itself.
    if (unknown.empty()) return true;
    // Whichever comes first. The system's resolver may take much longer than anybody wants to wait.
    const Job once = [then = std::make_shared<Job>(std::move(then))] {
        if (const Job job = std::exchange(*then, nullptr)) job();
    };
    PostToTask(
        [unknown, once] {
            // One after another, so the times of slow hosts add up.
            for (const std::string& host : unknown) GetVumoDNS().GetIpOfDomain(host);
            PostToMainTask(once);
        },
        GetDnsTasks().GetDNSTask());
    BASE::CVumoQueueRunner::PostDelayedTask(GetAVScope(), once, GetMainTask(), kMaxWaitMs);
    return false;
}

void PreResolveStream(const VumoLiveStream& stream) {
    for (const auto* servers : {&stream.cdnServers, &stream.ultraServers})
        for (const ServerInfo& server : *servers)
            GetVumoDNS().PreResolve(GetBaseUrl(server.url).str());
}

}  // namespace VUMO::AV
