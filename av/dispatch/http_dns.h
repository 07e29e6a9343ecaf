// Asks an outside HTTP-DNS service for the addresses of a CDN's pull domain. Which domains have one
// comes with the initialisation data. On "mt".
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace VUMO::AV {

struct HttpDnsQueryInfo {
    std::string domain;     // whose addresses are wanted
    std::string streamUrl;  // the pull URL
};

// How to ask about one domain.
struct HttpDnsService {
    std::string rspType;  // "qiniu" is the only format understood
    std::string domain;
    std::string queryUrlTemplate;  // may contain {STREAM_URL}
};

using HttpDnsCallback = std::function<void(bool ok, const std::vector<std::string>& ips)>;

class HttpDns {
public:
    bool Init();
    bool Uninit();

    // Replaces the former services. Of two for one domain the later one counts.
    void SetupQueryInfo(const std::vector<HttpDnsService>& services);
    // False: the domain has no service, or its URL can't be built; the callback is never called.
    // Otherwise it is called once, later, on "mt".
    bool LaunchHttpDnsQuery(const HttpDnsQueryInfo& info, HttpDnsCallback callback);

    // "" when the URL can't be built.
    static std::string MakeQueryUrl(const std::string& urlTemplate, const std::string& streamUrl);
    // False: not an answer of that type.
    static bool ParseAnswer(const std::string& rspType, const std::string& body,
                            std::vector<std::string>& ips);

private:
    std::map<std::string, HttpDnsService> m_services;
};

// As in form fields: a blank becomes "+", everything but letters, digits and "-._" is encoded.
std::string UrlEncode(std::string_view text);

}  // namespace VUMO::AV
