/*
 * Tells from the DNS cache which addresses of a host are known, and has the missing ones looked up
 * on the DNS task. ResolveHosts either returns true at once and never runs the callback, or
 * returns false and posts it to the main task after the last lookup.
 */
#include "av/live/host_lookup.h"

#include <algorithm>

#include "av/dispatch/vumo_dns.h"
#include "av/settings/av_context.h"
#include "av/settings/dns_task_pool.h"
#include "base/url.h"

namespace VUMO::AV {

std::vector<std::string> GetKnownIps(const std::string& host) {
    std::vector<std::string> ips;
    for (const ResolvedAddress& address : GetVumoDNS().GetCache().GetKnown(host))
        ips.push_back(address.text);
    return ips;
}

std::vector<IPInfo> GetKnownLines(const std::string& url) {
    std::vector<IPInfo> lines;
    for (const std::string& ip : GetKnownIps(GetBaseUrl(url).str()))
        lines.push_back({"local_dns", ip, ""});
    return lines;
}

bool ResolveHosts(const std::vector<std::string>& hosts, Job then) {
    std::vector<std::string> unknown;
    // Empty names are skipped, and one cached address is enough for a host to count as known.
    std::copy_if(hosts.begin(), hosts.end(), std::back_inserter(unknown),
                 [](auto& host) { return !host.empty() && GetKnownIps(host).empty(); });
    if (unknown.empty()) return true;
    PostToTask(
        [unknown, then = std::move(then)]() mutable {
            for (const std::string& host : unknown) GetVumoDNS().GetIpOfDomain(host);
            // Posted whatever the lookups gave, so the callback can't take it that every host now
            // has an address.
            PostToMainTask(std::move(then));
        },
        GetDnsTasks().GetDNSTask());
    return false;
}

void PreResolveStream(const VumoLiveStream& stream) {
    for (const auto* servers : {&stream.cdnServers, &stream.ultraServers})
        for (const ServerInfo& server : *servers)
            GetVumoDNS().PreResolve(GetBaseUrl(server.url).str());
}

}  // namespace VUMO::AV
