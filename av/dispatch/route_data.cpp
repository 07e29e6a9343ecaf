#include "av/dispatch/route_data.h"

#include <map>
#include <utility>

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/md5.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";
constexpr unsigned kRetryTimer = 1;

std::string Trimmed(std::string text) {
    static const char blanks[] = " \t\r\n";
    text.erase(text.find_last_not_of(blanks) + 1);
    text.erase(0, text.find_first_not_of(blanks));
    return text;
}

}  // namespace

void RouteData::LoadStored() {
    const std::string text = m_source.GetStored(kStoredRoute);
    if (text.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData], route content size: %u, %s",
           unsigned(text.size()), text.c_str());
    Apply(CVumoJson(text.c_str()));
}

void RouteData::Fetch(const std::weak_ptr<char>& owner) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchRouteData] enter");
    if (GetSetting().GetAppID() == 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchRouteData] APPID IS 0");
        return;
    }
    m_owner = owner;
    SetTask(GetMainTask());
    const auto url = [](bool useHttps) {
        const Setting& setting = GetSetting();
        return (useHttps ? setting.GetFlexibleHttpsUrl() : setting.GetFlexibleHttpUrl()) +
               (setting.GetAppSign().empty() ? "/route_2.html" : "/route.html");
    };
    const auto done = [this](int error, const std::string& text) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchRouteData] err: %u", unsigned(error));
        if (error != 0) return SetTimer(retryMs, kRetryTimer, true);
        if (text.empty()) return;
        TV_LOG(ESYSLOG_DEBUG, "[CVumoDNS::FetchRouteData] RSP: %s", text.c_str());
        Apply(CVumoJson(text.c_str()));
    };
    const auto logUnreadable = [](const std::string& body) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchRouteData], RSP WITH NO USEFULL CONTENT, ERROR: %u",
               0u);
        uint8_t digest[16];
        vumomd5_digest(digest, body.data(), body.size());
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchRouteData] MD5: %s",
               HexEncodeToString(digest, sizeof digest).c_str());
    };
    m_source.Ask({.name = "Route",
                  .url = url,
                  .storedAs = kStoredRoute,
                  .done = done,
                  .forget =
                      [this] {
                          for (const std::string& domain : std::exchange(m_domains, {}))
                              m_cache.ForgetBackupLine(domain);
                      },
                  .logUnreadable = logUnreadable,
                  .owner = owner});
}

void RouteData::OnTimer(unsigned) {
    Fetch(m_owner);
}

void RouteData::Uninit() {
    KillTimer(kRetryTimer);
}

void RouteData::Apply(const CVumoJson& route) {
    std::map<std::string, std::vector<std::string>> domains;
    const CVumoJson maps = route["domain_maps"];
    for (unsigned i = 0; i < maps.GetArraySize(); ++i) {
        const std::string domain = maps[i]["domain"].GetStdString();
        const CVumoJson array = maps[i]["ips"];
        std::vector<std::string> ips;
        for (unsigned j = 0; j < array.GetArraySize(); ++j) ips.push_back(array[j].GetStdString());
        if (domain.empty() || ips.empty()) continue;
        m_cache.UpdateBackupLine(domain, ips);
        m_domains.insert(domain);
        domains[domain] = std::move(ips);
    }
    const std::string write = Trimmed(route["w"].GetStdString());
    const std::string read = Trimmed(route["hb"].GetStdString());
    const std::string report = Trimmed(route["report"].GetStdString());
    TV_LOG(ESYSLOG_NOTICE, "[FetchRouteData] w: %s, hb: %s, report: %s, domain_maps count: %d",
           write.c_str(), read.c_str(), report.c_str(), int(domains.size()));
    GetSetting().SetSpecificDomain(read, write, report);
    GetSetting().SetDomainIps(std::move(domains));
}

}  // namespace VUMO::AV
