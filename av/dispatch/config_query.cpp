#include "av/dispatch/config_query.h"

#include "av/dispatch/http_request.h"
#include "av/net/http_center.h"
#include "av/net/log_url.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/log_writer.h"
#include "base/log.h"
#include "base/names.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";

void TakeAnswer(const ConfigQuery& query, bool useHttps, const std::string& body, int error) {
    if (error != 0) {
        if (GetSetting().verbose.Get())
            PrintConsoleLog("Get Init Data Error. Error[%d]: You Should Contact Vumo Support",
                            error);
        return query.done(error, "");
    }
    std::string text;
    if (body.empty() || CVumoLocalPattern::DecryptContent(body, text, query.key))
        return query.done(0, text);
    TV_LOG(ESYSLOG_ERROR, "[ConfigQuery] %s: %u bytes that can't be deciphered",
           LogUrl(query.url(useHttps)).c_str(), unsigned(body.size()));
    if (useHttps) return query.done(kConfigNotReadable, "");
    Ask(query, true);
}

}  // namespace

void Ask(const ConfigQuery& query, bool useHttps) {
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return;
    const auto build = [url = query.url, useHttps](int seq, const BASE::HttpClientPtr& client) {
        bool isFromCache = false;
        const int result = HttpGetSingleUrl(
            client, url(useHttps) + "?vumotoken=" + std::to_string(GetCurrentTimeMs()),
            &isFromCache);
        // The answer must not come in the clear after all.
        if (useHttps) curl_easy_setopt(client->Handle(), CURLOPT_REDIR_PROTOCOLS_STR, "https");
        GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache", BoolToString(isFromCache));
        return result == kHttpSetupOk;
    };
    const auto answer = [query, useHttps](int seq, const std::shared_ptr<std::string>& body,
                                          int error, int retryCount) {
        TV_LOG(ESYSLOG_NOTICE, "[ConfigQuery] RSP, seq: %u, error: %u", unsigned(seq),
               unsigned(error));
        GetDataCollector().AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
        GetDataCollector().SetTaskFinished(uint32_t(seq), error, "");
        if (!query.owner.expired()) TakeAnswer(query, useHttps, body ? *body : "", error);
    };
    http->StartRequest(build, answer, [&](uint32_t seq) {
        if (query.task)
            GetDataCollector().SetTaskStarted(seq, query.task,
                                              {{"client", 2}, {"UseHttpsFlexible", useHttps}});
    });
}

}  // namespace VUMO::AV
