#include "av/dispatch/service_probes.h"

#include "av/dispatch/http_request.h"
#include "av/dispatch/url_template.h"
#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/json.h"
#include "base/log.h"
#include "base/names.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";

// A request that carries nothing but the common fields.
BASE::HttpRequestBuilder BuildProbe(const char* label, const char* path,
                                    std::string (Setting::*baseUrl)() const,
                                    std::string (Setting::*backupUrl)() const) {
    return [=](int seq, const BASE::HttpClientPtr& client) {
        rapidjson::Document document(rapidjson::kObjectType);
        AddReqCommonFields(document, "", uint32_t(seq));
        const Setting& setting = GetSetting();
        return HttpUploadWithBackupUrl(client, (setting.*baseUrl)(), (setting.*backupUrl)(), path,
                                       BuildReqFromJson(document, false, label));
    };
}

// True when the service refused the request with a code of its own.
bool IsRefused(const std::shared_ptr<std::string>& body, int error) {
    if (error != 0 || !body || body->empty()) return false;
    const CVumoJson answer(body->c_str());
    const unsigned code = answer["code"].GetUInt();
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::VerifyCoreFunctionality] rsp error: %u, msg size: %u", code,
           unsigned(answer["message"].GetStdString().size()));
    return code != 0;
}

void VerifyCoreFunctionAnchorLogin() {
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http || GetSetting().GetEffectivePublishInfoStrategy() != kStrategyTemplate ||
        GetSetting().GetTargetPublishInfoStrategy() != kStrategyLogin)
        return;
    http->StartRequest(BuildProbe("VerifyCoreFunctionality-/anchor/login", "/anchor/login",
                                  &Setting::GetBaseUrl, &Setting::GetBackupBaseUrl),
                       [](int, const std::shared_ptr<std::string>& body, int error, int) {
                           TV_LOG(ESYSLOG_NOTICE,
                                  "[CVumoDNS::VerifyCoreFunctionality] anchor login, error: %u.",
                                  unsigned(error));
                           if (IsRefused(body, error))
                               GetSetting().SetEffectivePublishInfoStrategy(kStrategyLogin);
                       });
}

void VerifyCoreFunctionAudiencePlay() {
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http || GetSetting().GetEffectivePlayInfoStrategy() != kStrategyTemplate ||
        GetSetting().GetTargetPlayInfoStrategy() != kStrategyLogin)
        return;
    http->StartRequest(BuildProbe("VerifyCoreFunctionality-/hb/get", "/hb/get",
                                  &Setting::GetHbBaseUrl, &Setting::GetBackupHbBaseUrl),
                       [](int, const std::shared_ptr<std::string>& body, int error, int) {
                           TV_LOG(ESYSLOG_NOTICE,
                                  "[CVumoDNS::VerifyCoreFunctionality] get stream info, error: %u.",
                                  unsigned(error));
                           if (IsRefused(body, error))
                               GetSetting().SetEffectivePlayInfoStrategy(kStrategyLogin);
                       });
}

void VerifyCoreFunctionDispatch() {
    Setting& setting = GetSetting();
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http || (setting.publishDispatchMode.Get() != 1 && setting.playDispatchMode.Get() != 1))
        return;
    const std::string urlTemplate = setting.GetDispatchUrl(kResourceRtc, kProtocolUdp);
    const std::string host = urlTemplate.empty() ? "" : GetBaseUrl(urlTemplate).str();
    if (host.empty()) return;
    const std::vector<std::string> urls = MakeDispatchUrlList(
        urlTemplate, setting.GetDomainIps(host), setting.GetUserID(), "", "", "push");
    if (urls.empty()) return;
    http->StartRequest(
        [urls](int seq, const BASE::HttpClientPtr& client) {
            bool isFromCache = false;
            const bool ok = HttpGetMultiUrl(client, urls, &isFromCache);
            GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache",
                                          BoolToString(isFromCache));
            return ok;
        },
        [](int, const std::shared_ptr<std::string>&, int error, int) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::VerifyCoreFunctionDispatch] server rsp %d", error);
        });
}

}  // namespace

void VerifyCoreFunctions() {
    VerifyCoreFunctionAnchorLogin();
    VerifyCoreFunctionAudiencePlay();
    VerifyCoreFunctionDispatch();
}

}  // namespace VUMO::AV
