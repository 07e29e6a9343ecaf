// The name cache of every network client of the AV layer. It remembers which addresses have failed,
// puts them behind the working ones and probes them until they answer again.
//
// Any thread may ask. A known name is answered at once and refreshed behind the caller's back; an
// unknown one may block him for up to 2000 ms, so names that will be needed are resolved ahead.
// There is never more than one look-up of a name under way. Beside those whose addresses the
// configuration gives, 256 names are kept; the one that was asked for the longest ago goes first.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "av/dispatch/host_lookups.h"
#include "av/dispatch/ip_lines.h"
#include "av/net/net_detector.h"
#include "base/timer.h"

namespace VUMO::AV {

class LocalDNSCache : private CVUMOTimer {
public:
    LocalDNSCache();
    ~LocalDNSCache() override;

    // On "mt".
    bool Init();
    bool Uninit();

    // Empty: nobody knows the name.
    HostAddresses DNSResolve(const std::string& domain, bool* isFromCache = nullptr);
    // What is known by now, without waiting. A look-up behind the caller's back brings the rest.
    HostAddresses GetKnown(const std::string& domain);
    // Looks the name up without waiting.
    void PreResolve(const std::string& domain);

    // Addresses from the service's configuration, used beside those of the resolver.
    void UpdateBackupLine(const std::string& domain, const std::vector<std::string>& ips);
    void ForgetBackupLine(const std::string& domain);
    void UpdateDnsLine(const std::string& domain, const HostAddresses& answer);

    // False: connections to every known address of the host have failed lately.
    bool IsReachable(const std::string& domain);
    // A connection to the address failed.
    void HandleHttpRequestError(const std::string& domain, const std::string& ip, uint16_t port);
    void OnNetDetectResult(const std::string& domain, const BASE::NetDetectResult& result);
    void DetectUnreachableIp();

    // Another network may know other addresses: keeps only the configured ones.
    void CleanCache();

    // Replaces the system's resolver in tests.
    void SetResolver(HostLookups::Resolver resolver) { m_lookups.SetResolver(std::move(resolver)); }

private:
    void OnTimer(unsigned id) override;
    void RefreshAll();
    void SetLookupUseless(const std::string& domain, bool isUseless);
    void ForgetOldest();
    void UpdateLines(const std::string& domain, bool isBackup, const HostAddresses& answer);
    void UpdateIp(const std::string& domain, const std::string& ip,
                  const std::function<bool(IpLine&)>& change);

    HostLookups m_lookups;
    std::mutex m_mutex;  // everything below; not held while resolving, probing or posting
    std::map<std::string, DnsCacheItem> m_items;
    uint64_t m_lastDetectSeq = 0;
    uint64_t m_askCount = 0;
};

}  // namespace VUMO::AV
