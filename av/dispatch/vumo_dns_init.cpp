// The initialisation data: fetched, deciphered, stored and applied.

#include "av/dispatch/http_request.h"
#include "av/dispatch/vumo_dns.h"
#include "av/dispatch/vumo_dns_util.h"
#include "av/net/log_writer.h"
#include "av/settings/av_context.h"
#include "av/settings/callback_center.h"
#include "av/settings/local_pattern.h"
#include "av/settings/setting.h"
#include "base/encoding.h"
#include "base/names.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "VumoDNS";

const char* InitDataErrorName(int error) {
    switch (error) {
        case CVumoDNS::kBadDomain:
            return "flexible domain error";
        case CVumoDNS::kNoMediaNetwork:
            return "media network error";
        default:
            return "unknown";
    }
}

std::string InitUrl(bool useHttps) {
    const Setting& setting = GetSetting();
    // Without the query, so that the same text can serve ReadServerTime as the prefix to compare
    // with.
    return (useHttps ? setting.GetFlexibleHttpsUrl() : setting.GetFlexibleHttpUrl()) +
           (setting.GetAppSign().empty() ? "/init_2.html" : "/init.html");
}

// The service's clock, from the answers to the initialisation query.
void ReadServerTime(const std::string& initUrl, const std::string& url, const std::string& header) {
    // The handler is set on the HTTP center, not on one request, so headers of other URLs can
    // arrive here. The query behind the prefix doesn't matter: ".../init.html?vumotoken=5" still
    // matches.
    if (!url.starts_with(initUrl)) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchInitData] not init.html");
        return;
    }
    const uint64_t serverTime = GetTimeFromHttpHeader(header);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchInitData] serverTime %llu",
           static_cast<unsigned long long>(serverTime));
    // A try that failed has no header. Forgetting the time for it would let expired certificates
    // in.
    if (serverTime != 0) GetSetting().SetServerSystemTime(serverTime);
}

}  // namespace

std::string CVumoDNS::CacheKey(const char* suffix) {
    const Setting& setting = GetSetting();
    // Application 7 with business type 2 in the test environment gives "7_2_1" and the suffix.
    // Loading and saving must build the same key, and a copy stored for another application or
    // environment isn't found.
    return std::to_string(setting.GetAppID()) + "_" + std::to_string(int(Setting::GetBizType())) +
           "_" + (setting.GetUseTestEnv() ? "1" : "0") + suffix;
}

// Applies what an earlier run stored, so that servers can be known before the network answers. The
// two parts are independent: route data are applied even if the initialisation data are absent or
// refused.
void CVumoDNS::LoadLocalInitData() {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData] enter.");
    std::string text;
    if (GetLocalPattern().GetContentFromLocalPattern(CacheKey(kInitSuffix), text,
                                                     PatternKey::Application) &&
        !text.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData], init content size: %u, %s",
               unsigned(text.size()), text.c_str());
        const CVumoJson init(text.c_str());
        if (init["online"].GetUInt() != 1) {
            TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::LoadLocalInitData], APP OFFLINE!");
            // ApplyInitText stores the answer of an offline application too, so a later start gets
            // here without the network. OnInitDone isn't called for it.
            ClearServerInfo();
        } else if (const int error = DoUpdateInitData(init); error != 0) {
            // Unlike in ApplyInitText, a refusal is only logged and the servers aren't cleared.
            TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::LoadLocalInitData], %s!", InitDataErrorName(error));
        } else {
            GetCallbackCenter().OnInitDone(0);
        }
    }
    if (GetLocalPattern().GetContentFromLocalPattern(CacheKey(kRouteSuffix), text,
                                                     PatternKey::Application)) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData], route content size: %u, %s",
               unsigned(text.size()), text.c_str());
        DoUpdateRouteData(CVumoJson(text.c_str()));
    }
}

// Asks over HTTP or HTTPS as told and hands the answer to ApplyInitText, then to
// HandleInitQueryRsp, which sets the next timer. An HTTP answer that can't be deciphered is asked
// for once more over HTTPS.
void CVumoDNS::FetchInitData(bool useHttps, int retried) {
    TV_LOG(ESYSLOG_NOTICE, "[FetchInitData] enter");
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return;

    const auto build = [useHttps](int seq, const BASE::HttpClientPtr& client) {
        bool isFromCache = false;
        const std::string url =
            InitUrl(useHttps) + "?vumotoken=" + std::to_string(GetCurrentTimeMs());
        const int result = HttpGetSingleUrl(client, url, &isFromCache);
        // Notes in the report whether the host's address came from the cache, which helps to
        // explain a slow or failed query.
        GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache", BoolToString(isFromCache));
        return result == kHttpSetupOk;
    };
    const auto answer = [this, useHttps, retried, session = m_session](
                            int seq, const std::shared_ptr<std::string>& body, int error,
                            int retryCount) {
        TV_LOG(ESYSLOG_NOTICE, "FetchInitData RSP, seq: %u, error: %u", unsigned(seq),
               unsigned(error));
        GetDataCollector().AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
        GetDataCollector().SetTaskFinished(uint32_t(seq), error, "");
        // Comes after the reporting, so the task is closed in the report even when its session has
        // ended.
        if (session != m_session) return;
        InitResult result;
        if (error != 0) {
            if (GetSetting().verbose.Get())
                PrintConsoleLog("Get Init Data Error. Error[%d]: You Should Contact Vumo Support",
                                error);
            result = {error, 0};
        } else if (body && !body->empty()) {
            std::string text;
            if (CVumoLocalPattern::DecryptContent(*body, text, PatternKey::Application)) {
                TV_LOG(ESYSLOG_NOTICE, "[FetchInitData RSP], length: %u, buffer size: %u",
                       unsigned(text.size()), unsigned(body->size()));
                TV_LOG(ESYSLOG_DEBUG, "[FetchInitData RSP]: %s", text.c_str());
                result = ApplyInitText(text);
            } else {
                // Written as hex, since content that can't be deciphered may hold bytes that a
                // text log can't show.
                TV_LOG(ESYSLOG_ERROR, "[FetchInitData RSP]: buffer size: %u, hex content: %s",
                       unsigned(body->size()),
                       HexEncodeToString(body->data(), uint32_t(body->size())).c_str());
                // Only the first HTTP request can start another: the second one passes true and 1.
                if (retried == 0 && !useHttps) {
                    FetchInitData(true, 1);
                    TV_LOG(ESYSLOG_NOTICE,
                           "[CVumoDNS::FetchInitData] going to launch https request");
                    // Leaves without telling the application or setting a timer, as the answer to
                    // the second request does both. It also keeps the header handler that the call
                    // above has just installed.
                    return;
                }
                result = {kNotReadable, 0};
            }
        }
        HandleInitQueryRsp(result);
        // The center is asked for again and checked, because the application's callback in
        // HandleInitQueryRsp may have ended the SDK.
        if (BASE::CVumoHttpCenter* center = BASE::GetHttpCenter())
            center->ResponseHeaderHandler = nullptr;
    };

    // Installed before the request starts, so that the header of a quick answer isn't missed. The
    // URL is kept by value, since the handler outlives this call.
    http->ResponseHeaderHandler = [initUrl = InitUrl(useHttps)](const std::string& url,
                                                                const std::string& header) {
        ReadServerTime(initUrl, url, header);
    };
    const int seq = http->StartRequest(build, answer);
    // 0 means that no request was started, so no task is opened that nothing would finish.
    if (seq != 0)
        GetDataCollector().SetTaskStarted(uint32_t(seq), "_init_html",
                                          {{"client", 2}, {"UseHttpsFlexible", useHttps}});
}

// Validates, stores, then applies. The result pairs the error with the interval in seconds, on
// which HandleInitQueryRsp bases its timer.
CVumoDNS::InitResult CVumoDNS::ApplyInitText(const std::string& text) {
    const CVumoJson init(text.c_str());
    if (!init.IsValid()) {
        // Damaged on the way, though it could be deciphered: what is stored is better.
        TV_LOG(ESYSLOG_ERROR, "[FetchInitData RSP], the content is no JSON");
        return {kNotReadable, 0};
    }
    // Stored before "online" is looked at, so that the next start knows of an offline application
    // as well.
    GetLocalPattern().SaveLocalPattern(text, CacheKey(kInitSuffix), PatternKey::Application);
    if (init["online"].GetUInt() != 1) {
        TV_LOG(ESYSLOG_ERROR, "[FetchInitData RSP], APP OFFLINE!");
        ClearServerInfo();
        return {};
    }
    const int error = DoUpdateInitData(init);
    if (error != 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchInitData], %s!", InitDataErrorName(error));
        // Refused data leave no servers behind, not even those of an earlier answer.
        ClearServerInfo();
    }
    // The interval is passed on even with an error, because HandleInitQueryRsp then treats the
    // timer differently.
    return {error, init["init_timeout"].GetUInt()};
}

void CVumoDNS::HandleInitQueryRsp(InitResult result) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::HandleInitQueryRsp] err: %u, init time: %u",
           unsigned(result.error), result.initTimeSec);
    // Taken before the callback, as the comparison below needs the value from before it.
    const uint32_t session = m_session;
    GetCallbackCenter().OnInitDone(result.error);
    if (session != m_session) return;  // the application has ended the SDK in its callback
    if (result.error != 0) {
        // Refused data with an interval leave a running timer as it is, but there must be one.
        if (result.initTimeSec == 0 || m_initQueryMs == 0) SetInitQueryTimer(retryMs);
        return;
    }
    SetInitQueryTimer(TimerMs(result.initTimeSec));
    // Reached only by a result without an error in a session that goes on.
    VerifyCoreFunctionAnchorLogin();
    VerifyCoreFunctionAudiencePlay();
    VerifyCoreFunctionDispatch();
}

// Empties the four server lists and the main domain together, so that none of them outlasts the
// data it came from. Used for an offline application and for refused data.
void CVumoDNS::ClearServerInfo() {
    Setting& setting = GetSetting();
    setting.SetPlayUltraServerInfo({});
    setting.SetPlayCdnServerInfo({});
    setting.SetPublishUltraServerInfo({});
    setting.SetPublishCdnServerInfo({});
    setting.SetMainDomain("", "", true);
}

}  // namespace VUMO::AV
