#include "av/dispatch/init_data_sections.h"

#include <cstdlib>
#include <utility>

#include "av/dispatch/http_dns.h"
#include "av/dispatch/local_dns_cache.h"
#include "av/dispatch/speed_test_report.h"
#include "av/net/net_monitor.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/service_values.h"
#include "base/log.h"
#include "base/names.h"
#include "base/url.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "VumoDNS";

constexpr std::pair<const char*, ProtocolType> kProtocols[] = {
    {"udp", kProtocolUdp}, {"rtmp", kProtocolRtmp},     {"flv", kProtocolFlv},
    {"hls", kProtocolHls}, {"webrtc", kProtocolWebrtc},
};

// False: no protocol of that name.
bool ReadProtocol(const std::string& name, ProtocolType& protocol) {
    for (const auto& [known, value] : kProtocols) {
        if (name != known) continue;
        protocol = value;
        return true;
    }
    return false;
}

std::string HostOf(const std::string& url) {
    return GetBaseUrl(url).str();
}

std::vector<std::string> ReadTexts(const CVumoJson& array) {
    std::vector<std::string> texts;
    for (unsigned i = 0; i < array.GetArraySize(); ++i) texts.push_back(array[i].GetStdString());
    return texts;
}

// For members that are applied only when they are there.
template <class T>
void SetIfPresent(const CVumoJson& section, const char* name, Tunable<T>& value) {
    if (section.HasMember(name)) value.Set(T(section[name].GetUInt()));
}

std::vector<ServerInfo> ReadServers(const CVumoJson& array, LocalDNSCache& cache) {
    std::vector<ServerInfo> servers;
    for (unsigned i = 0; i < array.GetArraySize(); ++i) {
        const CVumoJson entry = array[i];
        ServerInfo server;
        if (!ReadProtocol(entry["protocol"].GetStdString(), server.protocol)) continue;
        server.configId = entry["config_id"].GetStdString();
        server.url = entry["url_tpl"].GetStdString();
        server.resolveType = entry["resolve_type"].GetStdString() == "local_dns" ? kResolveLocalDns
                                                                                 : kResolveDispatch;
        if (server.resolveType == kResolveLocalDns) cache.PreResolve(HostOf(server.url));
        servers.push_back(std::move(server));
    }
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateSvrMetaInfo] svrList:%d", int(servers.size()));
    return servers;
}

std::vector<ResourceType> ReadResourceOrder(const CVumoJson& array) {
    std::vector<ResourceType> order;
    for (const std::string& name : ReadTexts(array))
        order.push_back(name == "cdn" ? kResourceCdn : kResourceRtc);
    return order;
}

DispatchTable ReadDispatchTable(const CVumoJson& section, LocalDNSCache& cache) {
    DispatchTable table;
    for (const auto& [resourceName, resource] :
         {std::pair{"rtc", kResourceRtc}, std::pair{"cdn", kResourceCdn}}) {
        for (const char* protocolName : {"udp", "rtmp", "webrtc"}) {
            const CVumoJson entry = section[resourceName][protocolName];
            if (!entry.IsValid()) continue;
            ProtocolType protocol{};
            ReadProtocol(protocolName, protocol);
            DispatchInfo& info = table[resource][protocol];
            info.url = entry["url"].GetStdString();
            info.reusable = entry["reusable"].GetInt() == 1;
            cache.PreResolve(HostOf(info.url));
        }
    }
    return table;
}

bool DoUpdateMediaNetworkInfo(const CVumoJson& init, const InitDataTargets& to) {
    if (!init.HasMember("media_network")) return false;
    const CVumoJson section = init["media_network"];
    Setting& setting = GetSetting();

    const CVumoJson play = section["media_play_svr"];
    if (const auto order = ReadResourceOrder(play["resource_order"]); !order.empty())
        setting.SetAppPlayResourceType(order);
    if (play.HasMember("rtc")) setting.SetPlayUltraServerInfo(ReadServers(play["rtc"], to.cache));
    if (play.HasMember("cdn")) setting.SetPlayCdnServerInfo(ReadServers(play["cdn"], to.cache));

    const CVumoJson publish = section["media_publish_svr"];
    if (publish.HasMember("rtc"))
        setting.SetPublishUltraServerInfo(ReadServers(publish["rtc"], to.cache));
    if (publish.HasMember("cdn"))
        setting.SetPublishCdnServerInfo(ReadServers(publish["cdn"], to.cache));

    if (section.HasMember("dispatch"))
        setting.SetDispatchInfo(ReadDispatchTable(section["dispatch"], to.cache));
    return true;
}

bool DoUpdateDomainName(const CVumoJson& init) {
    Setting& setting = GetSetting();
    const std::string flexible = init["flexible_domain"].GetStdString();
    if (!flexible.empty() && flexible != setting.GetFlexibleDomain()) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoDNS::DoUpdateDomainName] flexible domain not match, server config: %s, "
               "setting: %s",
               flexible.c_str(), setting.GetFlexibleDomain().c_str());
        return false;
    }

    const std::vector<std::string> domains = ReadTexts(init["domain"]);
    if (domains.empty())
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateDomainName] no domain, use the default one");
    std::string main = domains.empty() ? GetServiceValues().mainDomain : domains[0];
    const std::string backup = domains.size() > 1 ? domains[1] : "";

    if (init.HasMember("test_id")) {
        const std::string region = init["test_id"].GetStdString();
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateDomainName] test_id: %s", region.c_str());
        if (!setting.GetTestDomainOfRegion(region, main)) {
            TV_LOG(ESYSLOG_NOTICE,
                   "[CVumoDNS::DoUpdateDomainName] not support test_id, sdk version too low");
            return false;
        }
    }
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateDomainName] domain count: %u, main: %s, backup: %s",
           unsigned(domains.size()), main.c_str(), backup.c_str());

    bool useHttps = true;
    if (init.HasMember("default_http")) {
        useHttps = init["default_http"].GetUInt() != 1;
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateDomainName] use https %d", useHttps);
    }
    setting.SetMainDomain(main, backup, useHttps);
    GetCallbackCenter().OnDomainNameUpdated(main, backup, useHttps);
    return true;
}

void DoUpadteCapabilities(const CVumoJson& init) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpadteCapabilities]");
    const CVumoJson section = init["capabilities"];
    if (!section.IsValid()) return;
    const int allow = section["allow_playing_specific_url"].GetInt();
    GetSetting().allowPlayingSpecificUrl.Set(allow != 0);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoDNS::DoUpadteCapabilities] allow playing specific url: %d (0 - not allow)",
           allow);
}

void DoUpdateTimeoutConfig(const CVumoJson& init) {
    SetIfPresent(init["timeout"], "publish_retry_timeout", GetSetting().publishRetryTimeout);
}

void DoUpdateStreamMetaInfo(const CVumoJson& init) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateStreamMetaInfo]");
    if (!init.HasMember("pull_type")) return;
    const auto strategy = [&](const char* name) {
        return init[name].GetUInt() == kStrategyTemplate ? kStrategyTemplate : kStrategyLogin;
    };
    GetSetting().SetTargetPlayInfoStrategy(strategy("pull_type"));
    GetSetting().SetTargetPublishInfoStrategy(strategy("push_type"));
}

void DoUpdateHttpDNSInfo(const CVumoJson& init, const InitDataTargets& to) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateHttpDNSInfo]");
    if (!init.HasMember("cdn_http_dns_info")) return;
    const CVumoJson array = init["cdn_http_dns_info"];
    std::vector<HttpDnsService> services;
    for (unsigned i = 0; i < array.GetArraySize(); ++i)
        services.push_back({array[i]["rsp_type"].GetStdString(), array[i]["domain"].GetStdString(),
                            array[i]["query_url_tpl"].GetStdString()});
    to.httpDns.SetupQueryInfo(services);
}

void DoUpdateSpeedTestInfo(const CVumoJson& init, const InitDataTargets& to) {
    to.speedTest.Update(init);
    if (!init.HasMember("speed_domains")) return;
    for (const std::string& domain : to.speedTest.Domains()) to.cache.PreResolve(domain);
}

void DoUpdateNetworkDetectConfig(const CVumoJson& init, const InitDataTargets& to) {
    std::vector<BASE::NetDetectServer> servers;
    if (init.HasMember("network_detect")) {
        const CVumoJson section = init["network_detect"];
        const CVumoJson array = section["tcp_detect_server"];
        for (unsigned i = 0; i < array.GetArraySize(); ++i) {
            const std::string host = array[i]["host"].GetStdString();
            if (host.empty()) continue;
            to.cache.PreResolve(host);
            servers.push_back({host, uint16_t(array[i]["port"].GetUInt())});
        }
        SetIfPresent(section, "network_broken_timeout", GetSetting().networkBrokenTimeout);
    } else {
        const std::string url = "http://" + GetSetting().GetFlexibleDomain() + "/";
        const std::string port = GetUrlPort(url);
        to.cache.PreResolve(HostOf(url));
        servers.push_back({HostOf(url), uint16_t(port.empty() ? 80 : atoi(port.c_str()))});
    }
    if (const auto monitor = BASE::GetNetMonitor()) monitor->SetNetDetectServer(servers);
}

void DoUpdateStreamQualityParams(const CVumoJson& init) {
    if (!init.HasMember("quality_params")) return;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateStreamQualityParams]");
    const auto number = [](const CVumoJson& section, const char* name) {
        return section[name].GetDouble();
    };
    if (const CVumoJson play = init["quality_params"]["play"]; play.IsValid())
        GetSetting().SetPlayCalcParams({
            .B1 = play["B1"].GetInt(),
            .B2 = play["B2"].GetInt(),
            .B3 = play["B3"].GetInt(),
            .W0 = number(play, "W0"),
            .W1 = number(play, "W1"),
            .W2 = number(play, "W2"),
            .W3 = number(play, "W3"),
            .G1 = number(play, "G1"),
            .G2 = number(play, "G2"),
            .G3 = number(play, "G3"),
        });
    if (const CVumoJson publish = init["quality_params"]["publish"]; publish.IsValid())
        GetSetting().SetPublishCalcParams({
            .a = number(publish, "a"),
            .c1 = number(publish, "c1"),
            .c2 = number(publish, "c2"),
            .Gfps = number(publish, "Gfps"),
            .G1 = number(publish, "G1"),
            .G2 = number(publish, "G2"),
            .G3 = number(publish, "G3"),
        });
}

void DoUpdateLianMaiConfig(const CVumoJson& init) {
    Setting& setting = GetSetting();
    if (const CVumoJson section = init["lm_tpl"]; section.IsValid()) {
        setting.ownTransport.Set(section["open_udp"].GetInt() == 1);
        SetIfPresent(section, "open_dispatch", setting.publishDispatchMode);
        SetIfPresent(section, "pull_dispatch", setting.playDispatchMode);
        setting.publishAuthentication.Set(section["open_auth"].GetInt() == 1);
    }
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateLianMaiConfig] use rtp: %s, use publish auth: %s",
           BoolToString(setting.ownTransport.Get()),
           BoolToString(setting.publishAuthentication.Get()));
}

void DoUpdateReqestControlConfig(const CVumoJson& init) {
    if (!init.HasMember("request_control")) return;
    // A nonsensical value must not stop all requests, nor overflow.
    const double threshold = init["request_control"].GetDouble();
    const bool isInRange = threshold >= 0 && threshold < 1e9;
    if (isInRange) GetSetting().requestFrequencyThreshold.Set(uint32_t(threshold));
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateReqestControlConfig] %f", threshold);
}

void DoUpdateReportConfig(const CVumoJson& init) {
    if (!init.HasMember("live_break_sampling_duration")) return;
    auto& duration = GetSetting().liveBreakSamplingDuration;
    SetIfPresent(init, "live_break_sampling_duration", duration);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateReportConfig], LiveBreakSamplingDuration: %d",
           int(duration.Get()));
}

void DoUpdateLiveDenyConfig(const CVumoJson& init) {
    Setting& setting = GetSetting();
    const CVumoJson section = init["live_deny"];
    SetIfPresent(section["publish"], "deny_max_retries", setting.publishDenyMaxRetries);
    SetIfPresent(section["publish"], "success_duration", setting.publishSuccessDuration);
    SetIfPresent(section["play"], "deny_max_retries", setting.playDenyMaxRetries);
    SetIfPresent(section["play"], "success_duration", setting.playSuccessDuration);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoDNS::DoUpdateLiveDenyConfig], publishDenyMaxRetries: %d, publishSuccessDuration: "
           "%d, playDenyMaxRetries: %d, playSuccessDuration: %d",
           int(setting.publishDenyMaxRetries.Get()), int(setting.publishSuccessDuration.Get()),
           int(setting.playDenyMaxRetries.Get()), int(setting.playSuccessDuration.Get()));
}

void DoUpdateSpeedLogParams(const CVumoJson& init) {
    constexpr uint32_t kCycleSec = 2;
    auto& cycle = GetSetting().chargeInfoReportCycle;
    if (!init.HasMember("speed_log_params") || cycle.Get() == kCycleSec) return;
    cycle.Set(kCycleSec);
    GetAVSignals().ChargeInfoReportCycleDidChange.emit(kCycleSec);
}

}  // namespace

// All but the first two sections are optional: an absent one leaves the current values as they are.
int ApplyInitData(const CVumoJson& init, const InitDataTargets& to) {
    if (!DoUpdateMediaNetworkInfo(init, to)) return kNoMediaNetwork;
    if (!DoUpdateDomainName(init)) return kBadDomain;
    DoUpadteCapabilities(init);
    DoUpdateTimeoutConfig(init);
    DoUpdateStreamMetaInfo(init);
    DoUpdateHttpDNSInfo(init, to);
    DoUpdateSpeedTestInfo(init, to);
    DoUpdateNetworkDetectConfig(init, to);
    DoUpdateStreamQualityParams(init);
    DoUpdateLianMaiConfig(init);
    DoUpdateReqestControlConfig(init);
    DoUpdateReportConfig(init);
    DoUpdateLiveDenyConfig(init);
    DoUpdateSpeedLogParams(init);
    return 0;
}

void ForgetInitData(const InitDataTargets& to) {
    GetSetting().ForgetInitData();
    GetAVSignals().ChargeInfoReportCycleDidChange.emit(0);
    to.httpDns.SetupQueryInfo({});
    to.speedTest.Forget();
    if (const auto monitor = BASE::GetNetMonitor()) monitor->SetNetDetectServer({});
}

}  // namespace VUMO::AV
