/*
 * Connects the HTTP center and the network monitor to the settings, the DNS and the statistics by
 * filling in their hooks. Two hooks work against each other: a bad answer over HTTP turns HTTPS
 * on, and a failed HTTPS request may turn it off again. Changes of the network are taken to the
 * main task, stored, and then signalled to the rest of the AV layer. The hooks hold `this`, so
 * both Uninit methods belong before its end.
 */
#include "av/live/service_wiring.h"

#include "av/dispatch/vumo_dns.h"
#include "av/live/live_log.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_signals.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/names.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";

}  // namespace

ServiceWiring::ServiceWiring(const AVContext& context, BASE::CVumoHttpCenter& http,
                             BASE::NetMonitor& monitor, CVumoDNS& dns, DataCollector& collector)
    : m_context(context),
      m_setting(*context.setting),
      m_http(http),
      m_monitor(monitor),
      m_dns(dns),
      m_collector(collector) {}

void ServiceWiring::InitHttpCenter() {
    m_http.Init(m_context.scope, m_context.mainTask);
    m_http.ErrorActionHandler = [this](auto&&... args) { return OnHttpRequestError(args...); };
    m_http.SeqGenerator = [] { return int(NextGlobalSeq()); };
    m_http.FrequencyThresholdGetter = [this] {
        return int(m_setting.requestFrequencyThreshold.Get());
    };
    // This hook and the next belong to BASE, not to m_http, so a second wiring would replace them
    // for all.
    BASE::RootCertLoader = [this](std::string& pem) { return m_dns.GetCertData().Get(pem); };
    BASE::ServerTimeGetter = [this] { return m_setting.GetServerTime(); };
    m_http.StatisticsHandler = [this](int seq, const char* event, auto&& numbers, auto&& texts) {
        m_collector.SetTaskEvent(uint32_t(seq), event, numbers, texts);
    };
    m_http.ResponseCheckHandler = [this](uint32_t seq, const std::string& url,
                                         const std::shared_ptr<std::string>& body) {
        // 1 marks the answer as bad. A missing body passes, as there is nothing to judge.
        return body && IsBadContent(seq, url, *body) ? 1 : 0;
    };
}

void ServiceWiring::UninitHttpCenter() {
    // Hooks are emptied before m_http.Uninit(), so that nothing in it calls back into this object.
    m_http.StatisticsHandler = nullptr;
    BASE::RootCertLoader = nullptr;
    BASE::ServerTimeGetter = nullptr;
    m_http.ErrorActionHandler = nullptr;
    m_http.ResponseCheckHandler = nullptr;
    m_http.SeqGenerator = nullptr;
    m_http.FrequencyThresholdGetter = nullptr;
    m_http.Uninit();
}

BASE::HttpErrorAction ServiceWiring::OnHttpRequestError(const std::string& url,
                                                        const std::string& ip, uint16_t port,
                                                        uint32_t seq, uint32_t error,
                                                        int triedCount) {
    m_collector.SetTaskEvent(seq, "ReqError", {{"TryCount", triedCount}, {"error", error}});
    // IsBadContent was wrong: the service has no HTTPS. That isn't the address's fault.
    if (url.starts_with("https") && m_setting.IsServiceUrl(url) && m_setting.ReturnToHttp()) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::OnHttpRequestError] no https, back to http");
        AnnounceDomains(false);
        return BASE::HttpErrorAction::RetrySameLine;
    }
    return m_dns.HandleHttpRequestError(url, ip, port, seq, error, triedCount);
}

void ServiceWiring::AnnounceDomains(bool useHttps) {
    m_context.callbackCenter->OnDomainNameUpdated(m_setting.GetMainDomain(),
                                                  m_setting.GetBackupDomain(), useHttps);
}

// Every answer of the service is JSON. Something else over plain HTTP was put there on the way, so
// further requests go over HTTPS, as long as that works. Other hosts, as those of an HTTP-DNS,
// answer as they like.
bool ServiceWiring::IsBadContent(uint32_t seq, const std::string& url, const std::string& body) {
    const auto contains = [&](const std::string& part) { return url.find(part) != url.npos; };
    // The JSON is parsed last, when nothing cheaper has settled it. An HTML page in answer to a
    // plain HTTP request to the service is bad; an empty body isn't, nor is anything from
    // /report/stream.
    if (url.starts_with("https") || body.empty() || contains("/report/stream") ||
        contains(m_setting.GetFlexibleDomain()) || !m_setting.IsServiceUrl(url) ||
        CVumoJson(body.c_str()).IsValid())
        return false;
    m_collector.SetTaskEvent(seq, "HttpContentError");
    // Switched before the domains are announced, so that listeners who ask the settings find HTTPS
    // on.
    m_setting.EnableHttps(true);
    AnnounceDomains(true);
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::InitHttpCenter] http content error");
    return true;
}

void ServiceWiring::InitNetMonitor() {
    // Set before Start(), so that the first change already finds its receiver. The work moves to
    // the main task, whichever thread reports.
    m_monitor.SetNetChangedDelegate(
        [this](VUMONetType type) { RunOnMainTask([this, type] { NetStateChanged(type); }); });
    m_monitor.Init();
    m_monitor.Start();
}

void ServiceWiring::UninitNetMonitor() {
    m_monitor.Stop();
    m_monitor.Uninit();
}

void ServiceWiring::NetStateChanged(VUMONetType type) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::NetStateChanged] nettype: %s", NetTypeName(type));
    // Done even if the type is the same: going from one Wi-Fi to another also leaves cached
    // connections useless.
    m_http.SetNeedsCleanCacheConnections();
    // A repeated type isn't signalled, or each report would make a running publish resend. The
    // setting is stored first, so listeners read the new type.
    if (m_setting.netType.Get() != uint32_t(type)) {
        m_setting.netType.Set(uint32_t(type));
        m_context.signals->NetTypeDidChange.emit(type);
    }
    m_setting.SetNetworkConnected(type != kNetNone);
}

}  // namespace VUMO::AV
