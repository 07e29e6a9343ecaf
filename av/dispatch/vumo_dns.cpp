/*
 * Runs the life of the configuration data and answers address questions from one cache. Init()
 * sets up the parts and posts Start(), which has stored data loaded, then fetches new data and
 * resolves the hosts needed soon. Work that finishes later holds m_session weakly, so it can tell
 * that Uninit() has come in between. Failed HTTP tries feed back into the same cache, which
 * changes the addresses that later lookups get.
 */
#include "av/dispatch/vumo_dns.h"

#include "av/dispatch/http_request.h"
#include "av/net/log_url.h"
#include "av/net/net_detector.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/log.h"
#include "base/names.h"
#include "base/task_io.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"
#include "kernel/module/datacollector/report_request.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "VumoDNS";

constexpr int kMaxTriedCount = 5;

}  // namespace

CVumoDNS& GetVumoDNS() {
    return OrStandIn(GetAVContext().dns);
}

CVumoDNS::CVumoDNS() = default;
CVumoDNS::~CVumoDNS() = default;

bool CVumoDNS::Init() {
    SetReportUploadFunction(&HttpUploadWithBackupUrl);
    // Asks for the component at each call instead of holding this object.
    BASE::DetectHostResolver = [](const std::string& host) {
        return GetVumoDNS().GetIpOfDomain(host);
    };
    // Only the lifetime of this object matters; its value isn't read. A new Init() makes another
    // one, so tasks of an earlier session stay expired.
    m_session = std::make_shared<char>();
    m_httpDns.Init();
    m_cache.Init();
    m_speedTest.Init();
    GetAVSignals().NetTypeDidChange.connect(this, &CVumoDNS::HandleNetTypeDidChange);
    // The session is checked before this object is used, as Uninit() may run before the task does.
    PostToMainTask([this, session = std::weak_ptr(m_session)] {
        if (!session.expired()) Start();
    });
    return true;
}

void CVumoDNS::Start() {
    // A weak copy, so that a reset of m_session by Uninit() shows here even while this function is
    // still running.
    const std::weak_ptr<char> session = m_session;
    m_config.Start([this, session] {
        m_initData.LoadStored();
        // The application may have ended the SDK in its callback.
        if (!session.expired()) m_routeData.LoadStored();
    });
    // If the session ended during the call above, no fetch may begin for it.
    if (session.expired()) return;
    m_routeData.Fetch(session);  // first: a login that waits for the other may need its names
    m_initData.Fetch(session);
    m_certData.Fetch(session);

    const Setting& setting = GetSetting();
    // Resolving ahead spares the first request to these hosts a wait for the name. The two below
    // are needed only when the login strategy is in effect.
    const auto resolveHost = [this](const std::string& url) { PreResolve(GetBaseUrl(url).str()); };
    resolveHost(setting.GetReportBaseUrl());
    if (setting.GetEffectivePublishInfoStrategy() == kStrategyLogin)
        resolveHost(setting.GetBaseUrl());
    if (setting.GetEffectivePlayInfoStrategy() == kStrategyLogin)
        resolveHost(setting.GetHbBaseUrl());
}

bool CVumoDNS::Uninit() {
    // Goes first, so that answers arriving from here on find the session expired before the parts
    // are taken down.
    m_session.reset();
    m_initData.Uninit();
    m_routeData.Uninit();
    m_certData.Forget();
    GetAVSignals().NetTypeDidChange.disconnect(this);
    // Removed before the cache is shut down, so that network detection no longer asks it for
    // hosts.
    BASE::DetectHostResolver = nullptr;
    m_speedTest.Uninit();
    m_cache.Uninit();
    m_httpDns.Uninit();
    return true;
}

void CVumoDNS::HandleNetTypeDidChange(int netType) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::HandleNetTypeDidChange] type: %s", NetTypeName(netType));
    // Addresses and dispatch results found on the old network may not suit the new one. Both are
    // dropped before the callback, so whoever reacts to it by connecting starts with fresh
    // lookups.
    m_cache.CleanCache();
    GetSetting().ClearCachedDispatchResults();
    GetCallbackCenter().OnNetTypeChanged(netType);
}

BASE::HttpErrorAction CVumoDNS::HandleHttpRequestError(const std::string& url,
                                                       const std::string& ip, uint16_t port,
                                                       uint32_t seq, uint32_t error,
                                                       int triedCount) {
    using Action = BASE::HttpErrorAction;
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoDNS::HandleHttpRequestError] enter, url: %s, ip: %s, port: %u, seq: %u, err: %u, "
           "retry count: %d",
           LogUrl(url).c_str(), ip.c_str(), port, seq, error, triedCount);
    if (!GetSetting().IsNetworkConnected()) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::HandleHttpRequestError], network is disconnected.");
        return Action::GiveUp;
    }
    if (GetSetting().GetAppID() == 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::HandleHttpRequestError], app id is 0.");
        return Action::GiveUp;
    }
    // Stays as it is for an expected failure of the configuration service over HTTPS, and for
    // errors that aren't of the network.
    Action action = Action::RetryNextLine;
    // A configuration service may have no HTTPS: that doesn't tell against its address.
    const bool isExpected = url.starts_with("https://" + GetSetting().GetFlexibleDomain() + "/");
    // The next tries may find the roots there already.
    if (!isExpected && error == CURLE_PEER_FAILED_VERIFICATION)
        PostToMainTask([this] {
            // m_session belongs to "mt", hence the posted task; it is empty if Uninit() has run by
            // then.
            if (m_session) m_certData.FetchMissing(m_session);
        });
    if (!isExpected && BASE::CVumoHttpCenter::IsNetworkError(int(error))) {
        // The failed address goes to the end of the list, so the same line is another address.
        m_cache.HandleHttpRequestError(GetBaseUrl(url).str(), ip, port);
        action = Action::RetrySameLine;
    }
    // Checked last, so the final failure still moves its address back and can still ask for
    // certificates. With a limit of 5, a count of 5 may go on and 6 gives up.
    if (triedCount > kMaxTriedCount) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::HandleHttpRequestError], retry count > max retry count.");
        return Action::GiveUp;
    }
    return action;
}

HostAddresses CVumoDNS::GetIpOfDomain(const std::string& domain, bool* isFromCache) {
    DataCollector& collector = GetDataCollector();
    const uint32_t seq = NextGlobalSeq();
    collector.SetTaskStarted(seq, "LocalDNS", {{"domain", domain}});
    HostAddresses answer = m_cache.DNSResolve(domain, isFromCache);
    if (answer.empty()) {
        // 404 goes into the report only; the caller sees an empty list.
        collector.SetTaskFinished(seq, 404, "NO_IP");
    } else {
        collector.SetTaskFinished(seq, 0, answer.front().text);
    }
    return answer;
}

std::vector<IPInfo> CVumoDNS::GetLocalDnsIPInfoOfUrl(const std::string& url) {
    const std::string host = GetBaseUrl(url).str();
    // A URL without a host gives no lines, and the cache isn't asked.
    return host.empty() ? std::vector<IPInfo>{} : GetLocalDnsIPInfo(host);
}

std::vector<IPInfo> CVumoDNS::GetLocalDnsIPInfo(const std::string& host) {
    std::vector<IPInfo> lines;
    // GetKnown() is used in place of DNSResolve(), so the caller on "mt" isn't held up by a
    // lookup. The order of the cache is kept and the port stays empty.
    for (const ResolvedAddress& address : m_cache.GetKnown(host))
        lines.push_back({"local_dns", address.text, ""});
    return lines;
}

bool CVumoDNS::LaunchDispatchQuery(const DispatchDnsQueryInfo& info, DispatchCallback callback) {
    // The qualifier picks the free function. Without it the name would find this member, which
    // would call itself without end.
    return AV::LaunchDispatchQuery(info, std::move(callback));
}

bool CVumoDNS::LaunchHttpDnsQuery(const HttpDnsQueryInfo& info, HttpDnsCallback callback) {
    return m_httpDns.LaunchHttpDnsQuery(info, std::move(callback));
}

}  // namespace VUMO::AV
