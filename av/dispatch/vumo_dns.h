// The AV layer's client of the service's configuration: fetches, stores and applies the
// initialisation, route and certificate data, asks dispatch for media servers, and answers every
// question for the addresses of a host.
//
// At start the stored copy of an earlier run is applied, then fresh data are asked for: every
// 10000 ms until they come, and after that as often as they say. Everything runs on "mt", except
// GetIpOfDomain and PreResolve (any thread) and HandleHttpRequestError ("hc").
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "av/dispatch/http_dns.h"
#include "av/dispatch/local_dns_cache.h"
#include "av/dispatch/stream_info.h"
#include "av/net/http_center.h"
#include "av/settings/media_server.h"
#include "base/json.h"
#include "base/signal.h"
#include "base/timer.h"

namespace VUMO::AV {

// Which stream needs media servers.
struct DispatchDnsQueryInfo {
    std::string streamName;
    std::string customPushUrl;  // an application's own publish target; empty for plays
    std::string sourceUrl;      // the URL that the answer's lines belong to
    ResourceType resourceType = kResourceRtc;
    ProtocolType protocol = kProtocolUdp;
    bool useCache = false;  // the last answer will do
    bool isPull = true;
};

// Code 0 with at least one address is a usable answer; other codes are those of the HTTP request or
// of the answer.
using DispatchCallback = std::function<void(int code, const std::vector<std::string>& ips,
                                            const std::vector<std::string>& ports)>;

class CVumoDNS : private CVUMOTimer, public has_slots {
public:
    CVumoDNS();
    ~CVumoDNS() override;

    bool Init();
    bool Uninit();

    // Addresses, best first. An unknown name may block for 2000 ms.
    HostAddresses GetIpOfDomain(const std::string& domain, bool* isFromCache = nullptr);
    void PreResolve(const std::string& domain) { m_cache.PreResolve(domain); }
    // Address lines of a URL's host, of the type "local_dns".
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
    bool GetSpeedTestIps(std::vector<std::pair<std::string, uint16_t>>& out) const;
    bool GetSpeedTestDomains(std::vector<std::pair<std::string, uint16_t>>& out) const;

    LocalDNSCache& GetCache() { return m_cache; }

    // Between queries for initialisation data while they fail.
    uint32_t retryMs = 10000;

    // Applies initialisation data. 0, or why they were refused.
    static constexpr int kNoMediaNetwork = -1001;
    static constexpr int kBadDomain = -1002;
    static constexpr int kNotReadable = -1003;
    int DoUpdateInitData(const CVumoJson& init);
    void DoUpdateRouteData(const CVumoJson& route);

private:
    struct InitResult {
        int error = 0;
        uint32_t initTimeSec = 0;
    };

    static constexpr char kInitSuffix[] = "_init.db";
    static constexpr char kRouteSuffix[] = "_route.db";

    void OnTimer(unsigned id) override;
    void Start();
    // Name of a stored answer: one for each application, business type and environment.
    static std::string CacheKey(const char* suffix);

    // Initialisation data (vumo_dns_init.cpp).
    void LoadLocalInitData();
    void FetchInitData(bool useHttps, int retried);
    InitResult ApplyInitText(const std::string& text);
    void HandleInitQueryRsp(InitResult result);
    void SetInitQueryTimer(uint32_t ms);
    void ClearServerInfo();

    // Their sections (init_data_sections.cpp).
    bool DoUpdateMediaNetworkInfo(const CVumoJson& init);
    bool DoUpdateDomainName(const CVumoJson& init);
    void DoUpadteCapabilities(const CVumoJson& init);
    void DoUpdateTimeoutConfig(const CVumoJson& init);
    void DoUpdateStreamMetaInfo(const CVumoJson& init);
    void DoUpdateHttpDNSInfo(const CVumoJson& init);
    void DoUpdateSpeedTestInfo(const CVumoJson& init);
    void DoUpdateNetworkDetectConfig(const CVumoJson& init);
    void DoUpdateStreamQualityParams(const CVumoJson& init);
    void DoUpdateLianMaiConfig(const CVumoJson& init);
    void DoUpdateReqestControlConfig(const CVumoJson& init);
    void DoUpdateReportConfig(const CVumoJson& init);
    void DoUpdateLiveDenyConfig(const CVumoJson& init);
    void DoUpdateSpeedLogParams(const CVumoJson& init);
    void SetStreamMetaInfoUpdateInterval(uint32_t seconds);

    // Route and certificate data (vumo_dns_route.cpp, vumo_dns_cert.cpp).
    int FetchRouteData(std::function<void(bool)> done, bool useHttps, int retried);
    void FetchCertData(bool useHttps, int retried);

    // Probes after good initialisation data: do the endpoints work again (vumo_dns_dispatch.cpp)?
    void VerifyCoreFunctionAnchorLogin();
    void VerifyCoreFunctionAudiencePlay();
    void VerifyCoreFunctionDispatch();

    void HandleNetTypeDidChange(int netType);
    void HandleSpeedTestDidComplete(bool success, const std::vector<PingServerResult>& results);
    bool ReportPingResultToServer(const std::vector<PingServerResult>& results);

    uint32_t m_session = 0;      // raised by Uninit(): answers to older queries are dropped
    uint32_t m_initQueryMs = 0;  // 0: no timer runs
    std::vector<std::string> m_speedIps;
    std::vector<std::string> m_speedDomains;
    uint16_t m_speedPort = 0;
    HttpDns m_httpDns;
    LocalDNSCache m_cache;
};

// The component of the AV implementation object, which installs it and withdraws it with null.
// Without one an idle stand-in answers. Any thread.
CVumoDNS& GetVumoDNS();
void InstallVumoDNS(CVumoDNS* dns);

}  // namespace VUMO::AV
