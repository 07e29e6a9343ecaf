// The AV layer's way to the service's configuration: owns its data, which are fetched at start and
// applied, from the copy of an earlier run first, and answers every question for the addresses of a
// host and for media servers.
//
// Everything runs on "mt", except GetIpOfDomain and PreResolve (any thread) and
// HandleHttpRequestError ("hc").
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "av/dispatch/cert_data.h"
#include "av/dispatch/config_source.h"
#include "av/dispatch/dispatch_query.h"
#include "av/dispatch/http_dns.h"
#include "av/dispatch/init_data.h"
#include "av/dispatch/local_dns_cache.h"
#include "av/dispatch/route_data.h"
#include "av/dispatch/speed_test_report.h"
#include "av/dispatch/stream_info.h"
#include "av/net/http_center.h"
#include "base/signal.h"

namespace VUMO::AV {

class CVumoDNS : public has_slots {
public:
    CVumoDNS();
    ~CVumoDNS();

    bool Init();
    bool Uninit();

    // Addresses, best first. An unknown name may block for 2000 ms.
    HostAddresses GetIpOfDomain(const std::string& domain, bool* isFromCache = nullptr);
    void PreResolve(const std::string& domain) { m_cache.PreResolve(domain); }
    // Address lines of a URL's host, of the type "local_dns", as far as they are known: no waiting.
    std::vector<IPInfo> GetLocalDnsIPInfoOfUrl(const std::string& url);
    std::vector<IPInfo> GetLocalDnsIPInfo(const std::string& host);

    // Both: false when no query could be made, else the callback comes once, later, on "mt".
    bool LaunchDispatchQuery(const DispatchDnsQueryInfo& info, DispatchCallback callback);
    bool LaunchHttpDnsQuery(const HttpDnsQueryInfo& info, HttpDnsCallback callback);

    // What to do about a failed try of any request.
    BASE::HttpErrorAction HandleHttpRequestError(const std::string& url, const std::string& ip,
                                                 uint16_t port, uint32_t seq, uint32_t error,
                                                 int triedCount);

    // Servers of the speed test. False: none are configured.
    bool GetSpeedTestIps(SpeedTestServers::List& out) const { return m_speedTest.GetIps(out); }
    bool GetSpeedTestDomains(SpeedTestServers::List& out) const {
        return m_speedTest.GetDomains(out);
    }

    LocalDNSCache& GetCache() { return m_cache; }
    InitData& GetInitData() { return m_initData; }
    RouteData& GetRouteData() { return m_routeData; }
    CertData& GetCertData() { return m_certData; }

private:
    void Start();
    void HandleNetTypeDidChange(int netType);

    std::shared_ptr<char> m_session;  // from Init() to Uninit(); answers hold it weakly
    HttpDns m_httpDns;
    LocalDNSCache m_cache;
    SpeedTestServers m_speedTest;
    ConfigSource m_config;
    InitData m_initData{m_config, {m_cache, m_httpDns, m_speedTest}};
    RouteData m_routeData{m_config, m_cache};
    CertData m_certData{m_config};
};

// The component of the AV implementation object. Without one an idle stand-in answers. Any thread.
CVumoDNS& GetVumoDNS();

}  // namespace VUMO::AV
