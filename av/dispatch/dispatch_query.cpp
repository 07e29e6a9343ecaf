/*
 * Asks dispatch for the media servers of a stream and gives the callback addresses and ports.
 * LaunchDispatchQuery builds the URLs from the settings, then either posts the cached result or
 * sends an HTTP request. The answer is parsed, its host names are resolved, and the deliver step
 * replaces names by addresses, stores the result for later queries and calls back. Where it
 * returns false, the callback isn't called.
 */
#include "av/dispatch/dispatch_query.h"

#include "av/dispatch/http_request.h"
#include "av/dispatch/known_hosts.h"
#include "av/dispatch/url_template.h"
#include "av/net/http_center.h"
#include "av/net/log_url.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/task_runner.h"
#include "av/settings/version.h"
#include "base/json.h"
#include "base/log.h"
#include "base/names.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "VumoDNS";

struct DispatchAnswer {
    int code = 0;
    std::vector<std::string> ips;  // or host names
    std::vector<std::string> ports;
};

// With a code other than 0 the lists stay empty, so the caller sees the code and no servers.
DispatchAnswer ReadDispatchAnswer(const std::string& body) {
    const CVumoJson json(body.c_str());
    DispatchAnswer answer{.code = int(json["code"].GetUInt())};
    if (answer.code != 0) return answer;
    const CVumoJson ips = json["ips"], ports = json["ports"];
    for (unsigned i = 0; i < ips.GetArraySize(); ++i) answer.ips.push_back(ips[i].GetStdString());
    for (unsigned i = 0; i < ports.GetArraySize(); ++i)
        answer.ports.push_back(std::to_string(ports[i].GetInt()));
    return answer;
}

// A name may have several addresses. With several elements each address gets the port of its
// element; the ports of a single element stay as they came.
void PutAddressesForNames(DispatchAnswer& answer) {
    // Names "a" with two addresses and "b" with one, and ports 80 and 443, give three addresses
    // with ports 80, 80 and 443. A name without a known address drops out together with its port.
    // An element that came without a port gets an empty one, so that the lists stay in step.
    std::vector<std::string> ips, ports;
    for (size_t i = 0; i < answer.ips.size(); ++i) {
        for (const std::string& ip : GetKnownIps(answer.ips[i])) {
            ips.push_back(ip);
            ports.push_back(i < answer.ports.size() ? answer.ports[i] : "");
        }
    }
    // This must stand before the next line: the count is that of the elements as they came, not of
    // the addresses found. A single name with three addresses and ports 80 and 443 keeps just
    // these two.
    if (answer.ips.size() > 1) answer.ports = std::move(ports);
    answer.ips = std::move(ips);
}

// For the log. Pairs go by position, and an address beyond the last port stands alone: "a" and "b"
// with the port 80 give "a:80, b".
std::string JoinServers(const std::vector<std::string>& ips,
                        const std::vector<std::string>& ports) {
    std::string text;
    for (size_t i = 0; i < ips.size(); ++i) {
        if (i > 0) text += ", ";
        text += ips[i];
        if (i < ports.size()) text += ":" + ports[i];
    }
    return text;
}

}  // namespace

// Everything that can be refused is refused before a request starts. The callback is moved to one
// place only, the cached branch or the deliver step, and the cached branch returns.
bool LaunchDispatchQuery(const DispatchDnsQueryInfo& info, DispatchCallback callback) {
    Setting& setting = GetSetting();
    const ResourceType resource = info.resourceType;
    const ProtocolType protocol = info.protocol;
    const std::string urlTemplate = setting.GetDispatchUrl(resource, protocol);
    if (urlTemplate.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::LaunchDispatchQuery] query url is empty!");
        return false;
    }
    const std::string host = GetBaseUrl(urlTemplate).str();
    if (host.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::LaunchDispatchQuery] query base url is empty!");
        return false;
    }
    const std::vector<std::string> urls = MakeDispatchUrlList(
        urlTemplate, setting.GetDomainIps(host), setting.GetUserID(),
        GetAppNameFromUrl(info.sourceUrl),
        ServiceStreamName(info.streamName, setting.GetAppID(), setting.GetUseTestEnv()),
        info.isPull ? "pull" : "push");
    // Of the custom target only the host: the path may be the key to it.
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LaunchDispatchQuery] query count: %u, custom push url: %s",
           unsigned(urls.size()),
           info.customPushUrl.empty() ? "" : GetBaseUrl(info.customPushUrl).c_str());
    if (urls.empty()) return false;

    // A query with a custom target skips the cache, since the target has to reach the service in a
    // header.
    if (info.useCache && info.customPushUrl.empty() &&
        setting.IsDispatchResultReusable(resource, protocol) &&
        !setting.GetCachedDispatchIps(resource, protocol).empty()) {
        // Posted instead of called, so that the callback comes after this function has returned.
        // The lists are read again inside the task and may be newer than those checked above.
        PostToMainTask([resource, protocol, callback = std::move(callback)] {
            const auto ips = GetSetting().GetCachedDispatchIps(resource, protocol);
            const auto ports = GetSetting().GetCachedDispatchPorts(resource, protocol);
            TV_LOG(ESYSLOG_NOTICE,
                   "[CVumoDNS::LaunchDispatchQuery] Notice, Use Cache Dispatch Result: %s",
                   JoinServers(ips, ports).c_str());
            callback(0, ips, ports);
        });
        return true;
    }

    // The target and the URLs are copied, since info belongs to the caller and may be gone when
    // the request is built.
    const auto build = [customPushUrl = info.customPushUrl, urls](
                           int seq, const BASE::HttpClientPtr& client) {
        if (!customPushUrl.empty()) client->AddHeader("grpc-metadata-push:" + customPushUrl);
        // The prefix has 16 characters and a 32-bit number at most 8 hex digits; with the final
        // zero that is 25 of the 32 bytes.
        char build[32];
        snprintf(build, sizeof build, "grpc-metadata-c:%x", GetSDKBuildTime());
        client->AddHeader(build);
        bool isFromCache = false;
        const bool ok = HttpGetMultiUrl(client, urls, &isFromCache);
        GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache", BoolToString(isFromCache));
        return ok;
    };
    // The result is taken by value because the names in it are replaced here. Their addresses have
    // to be known by then, so this runs after ResolveHosts.
    const auto deliver = [url = urls.front(), resource, protocol, callback = std::move(callback)](
                             int seq, int error, DispatchAnswer result) {
        PutAddressesForNames(result);
        const auto first = [](const std::vector<std::string>& list) {
            return list.empty() ? std::string() : list.front();
        };
        const std::string text = "[" + url + "] ip size: " + std::to_string(result.ips.size()) +
                                 ", port size: " + std::to_string(result.ports.size()) +
                                 ", first ip: " + first(result.ips) +
                                 ", first port: " + first(result.ports);
        GetDataCollector().SetTaskFinished(uint32_t(seq), error, text);
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LaunchDispatchQuery] %s", text.c_str());
        // Stored after the names were replaced, so a cached result needs no look-up.
        GetSetting().SetCachedDispatchIps(resource, protocol, result.ips);
        GetSetting().SetCachedDispatchPorts(resource, protocol, result.ports);
        callback(result.code, result.ips, result.ports);
    };
    const auto answer = [deliver](int seq, const std::shared_ptr<std::string>& body, int error,
                                  int) {
        // Starts with the error of the request; a body that came without one replaces it by the
        // answer's own code. A request that succeeds with an empty body leaves code 0 and no
        // addresses, so code 0 alone doesn't mean there are servers.
        DispatchAnswer result{.code = error};
        if (error == 0 && body && !body->empty()) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LaunchDispatchQuery] rsp: %s", body->c_str());
            result = ReadDispatchAnswer(*body);
        }
        // On true the result is delivered right here, otherwise by the callback once the names are
        // looked up. The callback copies all it needs, because this answer's locals are gone by
        // then.
        if (ResolveHosts(result.ips, [=] { deliver(seq, error, result); }))
            deliver(seq, error, result);
    };
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return false;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LaunchDispatchQuery] begin dispatch query: %s",
           LogUrl(urls.front()).c_str());
    http->StartRequest(build, answer, [](uint32_t seq) {
        GetDataCollector().SetTaskStarted(seq, "_lm_dispatch");
    });
    return true;
}

}  // namespace VUMO::AV
