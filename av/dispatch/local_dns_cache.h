// The name cache of every network client of the AV layer. It remembers which addresses have failed,
// puts them behind the working ones and probes them until they answer again.
//
// Any thread may ask. A known name is answered at once and refreshed behind the caller's back; an
// unknown one may block him for up to 2000 ms, so names that will be needed are resolved ahead.
// There is never more than one look-up of a name under way. Beside those whose addresses the
// configuration gives, 256 names are kept; the one that was asked for the longest ago goes first.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "av/dispatch/ip_lines.h"
#include "av/net/net_detector.h"
#include "base/timer.h"

class CVUMOTaskIO;

namespace VUMO::AV {

class LocalDNSCache : private CVUMOTimer {
public:
    // Replaces the system's resolver in tests.
    using Resolver = std::function<HostAddresses(const std::string& domain)>;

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
    void UpdateDnsLine(const std::string& domain, const HostAddresses& answer);

    // False: connections to every known address of the host have failed lately.
    bool IsReachable(const std::string& domain);
    // A connection to the address failed.
    void HandleHttpRequestError(const std::string& domain, const std::string& ip, uint16_t port);
    void OnNetDetectResult(const std::string& domain, const BASE::NetDetectResult& result);
    void DetectUnreachableIp();

    // Another network may know other addresses: keeps only the configured ones.
    void CleanCache();

    void SetResolver(Resolver resolver);

private:
    struct Lookup;

    void OnTimer(unsigned id) override;
    void RefreshAll();
    // The look-up of the name that is under way, or a new one on a "dns-" thread.
    std::shared_ptr<Lookup> StartLookup(const std::string& domain);
    void PostLookup(const std::string& domain, const std::shared_ptr<Lookup>& lookup,
                    CVUMOTaskIO* task);
    void RunLookup(const std::string& domain, Lookup& lookup);
    void SetLookupUseless(const std::string& domain, bool isUseless);
    HostAddresses DoLocalDNSResolve(const std::string& domain);
    void ForgetOldest();
    void UpdateLines(const std::string& domain, bool isBackup, const HostAddresses& answer);
    void UpdateIp(const std::string& domain, const std::string& ip,
                  const std::function<bool(IpLine&)>& change);

    std::mutex m_mutex;  // everything below; not held while resolving, probing or posting
    std::map<std::string, DnsCacheItem> m_items;
    std::map<std::string, std::shared_ptr<Lookup>> m_lookups;  // under way
    Resolver m_resolver;
    uint64_t m_lastDetectSeq = 0;
    uint64_t m_askCount = 0;
};

}  // namespace VUMO::AV
