// The route data: which domains serve requests, and the addresses of domains.

#include "av/dispatch/http_request.h"
#include "av/dispatch/vumo_dns.h"
#include "av/dispatch/vumo_dns_util.h"
#include "av/net/log_writer.h"
#include "av/settings/av_context.h"
#include "av/settings/local_pattern.h"
#include "av/settings/setting.h"
#include "base/encoding.h"
#include "base/md5.h"
#include "base/time_util.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "VumoDNS";

std::string Trimmed(std::string text) {
    static const char blanks[] = " \t\r\n";
    text.erase(text.find_last_not_of(blanks) + 1);
    text.erase(0, text.find_first_not_of(blanks));
    return text;
}

std::string Md5Text(const std::string& body) {
    uint8_t digest[16];
    vumomd5_digest(digest, body.data(), body.size());
    return HexEncodeToString(digest, sizeof digest).str();
}

}  // namespace

int CVumoDNS::FetchRouteData(std::function<void(bool)> done, bool useHttps, int retried) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchRouteData] enter");
    if (GetSetting().GetAppID() == 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchRouteData] APPID IS 0");
        return 0;
    }
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return 0;

    const auto build = [useHttps](int, const BASE::HttpClientPtr& client) {
        const Setting& setting = GetSetting();
        const std::string url =
            (useHttps ? setting.GetFlexibleHttpsUrl() : setting.GetFlexibleHttpUrl()) +
            (setting.GetAppSign().empty() ? "/route_2.html" : "/route.html") +
            "?vumotoken=" + std::to_string(GetCurrentTimeMs());
        return HttpGetSingleUrl(client, url) == kHttpSetupOk;
    };
    const auto answer = [this, done, useHttps, retried, session = m_session](
                            int, const std::shared_ptr<std::string>& body, int error, int) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchRouteData] err: %u", unsigned(error));
        if (session != m_session) return;
        std::string text;
        const bool hasBody = body && !body->empty();
        if (error != 0) {
            if (GetSetting().verbose.Get())
                PrintConsoleLog("Get Route Data Error. Error[%d]: %s", error,
                                "You Should Contact Vumo Support");
        } else if (hasBody &&
                   CVumoLocalPattern::DecryptContent(*body, text, PatternKey::Application)) {
            TV_LOG(ESYSLOG_DEBUG, "[CVumoDNS::FetchRouteData] RSP: %s", text.c_str());
            // A text that isn't JSON would empty what the stored copy has set.
            if (const CVumoJson route(text.c_str()); route.IsValid()) {
                GetLocalPattern().SaveLocalPattern(text, CacheKey(kRouteSuffix),
                                                   PatternKey::Application);
                DoUpdateRouteData(route);
            }
        } else {
            TV_LOG(ESYSLOG_ERROR,
                   "[CVumoDNS::FetchRouteData], RSP WITH NO USEFULL CONTENT, ERROR: %u", 0);
            if (hasBody) {
                TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchRouteData] MD5: %s", Md5Text(*body).c_str());
                if (retried == 0 && !useHttps && FetchRouteData(done, true, 1) != 0) {
                    TV_LOG(ESYSLOG_NOTICE,
                           "[CVumoDNS::FetchRouteData] going to launch https request");
                    return;
                }
            }
        }
        if (done) done(false);
    };
    return http->StartRequest(build, answer);
}

void CVumoDNS::DoUpdateRouteData(const CVumoJson& route) {
    std::map<std::string, std::vector<std::string>> domains;
    const CVumoJson maps = route["domain_maps"];
    for (unsigned i = 0; i < maps.GetArraySize(); ++i) {
        const std::string domain = maps[i]["domain"].GetStdString();
        const CVumoJson array = maps[i]["ips"];
        std::vector<std::string> ips;
        for (unsigned j = 0; j < array.GetArraySize(); ++j) ips.push_back(array[j].GetStdString());
        if (domain.empty() || ips.empty()) continue;
        m_cache.UpdateBackupLine(domain, ips);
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
