#include "av/dispatch/http_request.h"

#include <algorithm>

#include "av/dispatch/vumo_dns.h"
#include "av/net/service_request.h"
#include "base/log.h"
#include "base/url.h"

namespace {

constexpr char kTag[] = "VumoDNS";

HostAddresses AddressesOf(const std::string& url, bool* isFromCache) {
    return VUMO::AV::GetVumoDNS().GetIpOfDomain(GetBaseUrl(url).str(), isFromCache);
}

}  // namespace

int HttpGetSingleUrl(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                     bool* isFromCache) {
    return HttpClientGet(client, url, AddressesOf(url, isFromCache));
}

bool HttpGetMultiUrl(const VUMO::BASE::HttpClientPtr& client, const std::vector<std::string>& urls,
                     bool* isFromCache) {
    return VUMO::AV::PrepareFirst("HttpGetMultiUrl", client, urls, [&](const std::string& url) {
        return HttpGetSingleUrl(client, url, isFromCache);
    });
}

namespace VUMO::AV {

bool PrepareFirst(const char* name, const BASE::HttpClientPtr& client,
                  std::vector<std::string> urls,
                  const std::function<int(const std::string& url)>& prepare) {
    const auto failed = std::stable_partition(urls.begin(), urls.end(), [](const std::string& url) {
        return GetVumoDNS().GetCache().IsReachable(GetBaseUrl(url).str());
    });
    // One of them may be back: each try of the request asks another one.
    if (failed == urls.begin() && !urls.empty())
        std::ranges::rotate(urls, failed + client->retryCount % int(urls.size()));
    for (const std::string& url : urls) {
        const int result = prepare(url);
        // A client that refuses one would refuse the others as well.
        if (result != kHttpSetupNoAddress) return result == kHttpSetupOk;
    }
    TV_LOG(ESYSLOG_ERROR, "[%s] FAILED, url count: %u", name, unsigned(urls.size()));
    return false;
}

bool HttpUploadMultiUrl(const BASE::HttpClientPtr& client, const std::vector<std::string>& urls,
                        const std::string& body, bool* isFromCache) {
    return PrepareFirst("HttpUploadMultiUrl", client, urls, [&](const std::string& url) {
        return HttpClientUpload(client, url, body, false, AddressesOf(url, isFromCache),
                                BuildUserAgent());
    });
}

bool HttpUploadWithBackupUrl(const BASE::HttpClientPtr& client, const std::string& baseUrl,
                             const std::string& backupBaseUrl, const std::string& path,
                             const std::string& body, bool* isFromCache) {
    std::vector<std::string> urls;
    for (const std::string& base : {baseUrl, backupBaseUrl})
        if (!base.empty()) urls.push_back(base + path);
    return HttpUploadMultiUrl(client, urls, body, isFromCache);
}

}  // namespace VUMO::AV
