#include "av/dispatch/http_dns.h"

#include "av/dispatch/http_request.h"
#include "av/net/http_center.h"
#include "av/net/log_url.h"
#include "base/json.h"
#include "base/log.h"

namespace VUMO::AV {

static constexpr char kTag[] = "DNSCache";

std::string UrlEncode(std::string_view text) {
    static const char digits[] = "0123456789ABCDEF";
    std::string out;
    for (const unsigned char c : text) {
        const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                             (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_';
        if (isPlain) {
            out += char(c);
        } else if (c == ' ') {
            out += '+';
        } else {
            out += {'%', digits[c >> 4], digits[c & 15]};
        }
    }
    return out;
}

bool HttpDns::Init() {
    m_services.clear();
    return true;
}

bool HttpDns::Uninit() {
    return Init();
}

void HttpDns::SetupQueryInfo(const std::vector<HttpDnsService>& services) {
    m_services.clear();
    for (const HttpDnsService& service : services) {
        if (service.domain.empty() || service.queryUrlTemplate.empty()) continue;
        TV_LOG(ESYSLOG_NOTICE,
               "[HttpDns::SetupQueryInfo] added http dns info, rsp type: %s, domain: %s, query url "
               "tpl: %s",
               service.rspType.c_str(), service.domain.c_str(), service.queryUrlTemplate.c_str());
        m_services[service.domain] = service;
    }
}

std::string HttpDns::MakeQueryUrl(const std::string& urlTemplate, const std::string& streamUrl) {
    static const std::string placeholder = "{STREAM_URL}";
    const size_t position = urlTemplate.find(placeholder);
    if (position == std::string::npos || position == 0) return urlTemplate;
    if (streamUrl.empty()) return "";
    std::string url = urlTemplate;
    return url.replace(position, placeholder.size(), UrlEncode(streamUrl));
}

bool HttpDns::ParseAnswer(const std::string& rspType, const std::string& body,
                          std::vector<std::string>& ips) {
    if (rspType != "qiniu") return true;
    const CVumoJson answer(body.c_str());
    if (!answer.HasMember("items")) return false;
    const CVumoJson items = answer["items"];
    for (unsigned i = 0; i < items.GetArraySize(); ++i)
        if (std::string ip = items[i]["ip"].GetStdString(); !ip.empty()) ips.push_back(ip);
    return true;
}

bool HttpDns::LaunchHttpDnsQuery(const HttpDnsQueryInfo& info, HttpDnsCallback callback) {
    TV_LOG(ESYSLOG_NOTICE, "[HttpDns::LaunchHttpDnsQuery] domain: %s, url: %s", info.domain.c_str(),
           LogUrl(info.streamUrl).c_str());
    const auto service = m_services.find(info.domain);
    if (service == m_services.end()) return false;
    const std::string url = MakeQueryUrl(service->second.queryUrlTemplate, info.streamUrl);
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (url.empty() || !http) return false;
    TV_LOG(ESYSLOG_NOTICE, "[HttpDns::LaunchHttpDnsQuery] query url: %s", LogUrl(url).c_str());

    const auto build = [url](int, const BASE::HttpClientPtr& client) {
        return HttpGetSingleUrl(client, url) == kHttpSetupOk;
    };
    const auto answer = [rspType = service->second.rspType, callback = std::move(callback)](
                            int, const std::shared_ptr<std::string>& body, int error, int) {
        std::vector<std::string> ips;
        bool ok = false;
        if (error == 0) {
            if (body && !body->empty()) {
                ok = ParseAnswer(rspType, *body, ips);
            } else {
                TV_LOG(ESYSLOG_ERROR, "[HttpDns::LaunchHttpDnsQuery] NO RSP CONTENT");
            }
        }
        if (callback) callback(ok, ips);
    };
    return http->StartRequest(build, answer) > 0;
}

}  // namespace VUMO::AV
