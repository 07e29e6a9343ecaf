/*
 * Sends one query to the configuration service and hands the deciphered text or an error to
 * query.done. Ask starts the request, and its answer goes to TakeAnswer while the owner lives. An
 * unreadable answer in the clear leads back to Ask with HTTPS, so a query takes two rounds at
 * most.
 */
#include "av/dispatch/config_query.h"

#include "av/dispatch/http_request.h"
#include "av/net/http_center.h"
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
            PrintConsoleLog("Get %s Data Error. Error[%d]: %s", query.name, error,
                            "You Should Contact Vumo Support");
        return query.done(error, "");
    }
    std::string text;
    // An empty body skips the deciphering and ends as error 0 with an empty text. That is how the
    // caller tells "nothing to say" from a failure.
    if (body.empty() || CVumoLocalPattern::DecryptContent(body, text, query.key)) {
        TV_LOG(ESYSLOG_NOTICE, "[Fetch%sData RSP], length: %u, buffer size: %u", query.name,
               unsigned(text.size()), unsigned(body.size()));
        return query.done(0, text);
    }
    query.logUnreadable(body);
    // This ends the recursion: the second round has useHttps set, so an unreadable body becomes an
    // error here instead of another request.
    if (useHttps) return query.done(kConfigNotReadable, "");
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::Fetch%sData] going to launch https request", query.name);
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
    // The query is copied, for the answer may come when the caller's object is gone.
    const auto answer = [query, useHttps](int seq, const std::shared_ptr<std::string>& body,
                                          int error, int retryCount) {
        TV_LOG(ESYSLOG_NOTICE, "Fetch%sData RSP, seq: %u, error: %u", query.name, unsigned(seq),
               unsigned(error));
        GetDataCollector().AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
        GetDataCollector().SetTaskFinished(uint32_t(seq), error, "");
        if (!query.owner.expired()) TakeAnswer(query, useHttps, body ? *body : "", error);
    };
    // This callback refers to the parameters of Ask, so it may run only before StartRequest
    // returns. The two above hold copies and may run later.
    http->StartRequest(build, answer, [&](uint32_t seq) {
        if (query.task)
            GetDataCollector().SetTaskStarted(seq, query.task,
                                              {{"client", 2}, {"UseHttpsFlexible", useHttps}});
    });
}

}  // namespace VUMO::AV
