// Connects the request centre and the network monitor with the rest of the AV layer.

#include "av/live/av_api_impl.h"
#include "av/live/live_log.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";

}  // namespace

void VumoAVApiImpl::InitHttpCenter() {
    m_http->Init(m_scope.get(), m_mt.get());
    m_http->ErrorActionHandler = [this](auto&&... args) { return OnHttpRequestError(args...); };
    m_http->SeqGenerator = [] { return int(NextGlobalSeq()); };
    m_http->FrequencyThresholdGetter = [this] {
        return int(m_setting.requestFrequencyThreshold.Get());
    };
    BASE::RootCertLoader = [this, key = m_setting.GetRootCertName()](std::string& pem) {
        return m_patterns.GetContentFromLocalPattern(key, pem, PatternKey::Store);
    };
    BASE::ServerTimeGetter = [this] { return m_setting.GetServerTime(); };
    m_http->StatisticsHandler = [this](int seq, const char* event, auto&& numbers, auto&& texts) {
        m_collector.SetTaskEvent(uint32_t(seq), event, numbers, texts);
    };
    m_http->ResponseCheckHandler = [this](uint32_t seq, const std::string& url,
                                          const std::shared_ptr<std::string>& body) {
        return body && IsBadContent(seq, url, *body) ? 1 : 0;
    };
}

void VumoAVApiImpl::UninitHttpCenter() {
    m_http->StatisticsHandler = nullptr;
    BASE::RootCertLoader = nullptr;
    BASE::ServerTimeGetter = nullptr;
    m_http->ErrorActionHandler = nullptr;
    m_http->ResponseCheckHandler = nullptr;
    m_http->SeqGenerator = nullptr;
    m_http->FrequencyThresholdGetter = nullptr;
    m_http->Uninit();
}

BASE::HttpErrorAction VumoAVApiImpl::OnHttpRequestError(const std::string& url,
                                                        const std::string& ip, uint16_t port,
                                                        uint32_t seq, uint32_t error,
                                                        int triedCount) {
    m_collector.SetTaskEvent(seq, "ReqError", {{"TryCount", triedCount}, {"error", error}});
    return m_dns.HandleHttpRequestError(url, ip, port, seq, error, triedCount);
}

// Every answer of the service is JSON. Something else over plain HTTP was put there on the way, so
// all further requests go over HTTPS.
bool VumoAVApiImpl::IsBadContent(uint32_t seq, const std::string& url, const std::string& body) {
    const auto contains = [&](const std::string& part) { return url.find(part) != url.npos; };
    if (url.starts_with("https") || body.empty() || contains("/report/stream") ||
        contains(m_setting.GetFlexibleDomain()) || CVumoJson(body.c_str()).IsValid())
        return false;
    m_collector.SetTaskEvent(seq, "HttpContentError");
    m_setting.EnableHttps(true);
    m_callbacks.OnDomainNameUpdated(m_setting.GetMainDomain(), m_setting.GetBackupDomain(), true);
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::InitHttpCenter] http content error");
    return true;
}

void VumoAVApiImpl::InitNetMonitor() {
    m_netMonitor->SetNetChangedDelegate(
        [this](VUMONetType type) { RunOnMainTask([this, type] { NetStateChanged(type); }); });
    m_netMonitor->Init();
    m_netMonitor->Start();
}

void VumoAVApiImpl::NetStateChanged(VUMONetType type) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::NetStateChanged] nettype: %s", NetTypeName(type));
    m_http->SetNeedsCleanCacheConnections();
    if (m_setting.netType.Get() != uint32_t(type)) {
        m_setting.netType.Set(uint32_t(type));
        m_signals.NetTypeDidChange.emit(type);
    }
    m_setting.SetNetworkConnected(type != kNetNone);
}

}  // namespace VUMO::AV
