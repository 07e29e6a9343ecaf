#include "av/dispatch/speed_report.h"

#include "av/dispatch/http_request.h"
#include "av/dispatch/vumo_dns.h"
#include "av/dispatch/vumo_dns_util.h"
#include "av/net/service_request.h"
#include "av/settings/av_context.h"
#include "av/settings/setting.h"
#include "av/settings/version.h"
#include "base/names.h"

namespace VUMO::AV {

static constexpr char kTag[] = "VumoDNS";

bool SpeedDetailToJson(rapidjson::Value& array, const std::vector<PingServerResult>& results,
                       rapidjson::Document::AllocatorType& allocator) {
    if (!array.IsArray() || results.empty()) return false;
    for (const PingServerResult& result : results) {
        const bool isConnected = result.endMs != PingServerResult::kNotConnected;
        rapidjson::Value address(result.ip.c_str(), allocator);
        rapidjson::Value time(isConnected ? result.ConsumedMs() : PingServerResult::kNotConnected);
        rapidjson::Value entry(rapidjson::kObjectType);
        entry.AddMember(address, time, allocator);
        array.PushBack(entry, allocator);
    }
    return true;
}

bool CVumoDNS::GetSpeedTestIps(std::vector<std::pair<std::string, uint16_t>>& out) const {
    for (const std::string& ip : m_speedIps) out.emplace_back(ip, m_speedPort);
    return !m_speedIps.empty();
}

bool CVumoDNS::GetSpeedTestDomains(std::vector<std::pair<std::string, uint16_t>>& out) const {
    for (const std::string& domain : m_speedDomains) out.emplace_back(domain, m_speedPort);
    return !m_speedDomains.empty();
}

void CVumoDNS::HandleSpeedTestDidComplete(bool success,
                                          const std::vector<PingServerResult>& results) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::HandleSpeedTestDidComplete], success: %s, result count: %u",
           BoolToString(success), unsigned(results.size()));
    if (success && !results.empty()) ReportPingResultToServer(results);
}

bool CVumoDNS::ReportPingResultToServer(const std::vector<PingServerResult>& results) {
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return false;
    const auto build = [results](int seq, const BASE::HttpClientPtr& client) {
        const Setting& setting = GetSetting();
        rapidjson::Document document(rapidjson::kObjectType);
        auto& allocator = document.GetAllocator();
        const auto addText = [&](const char* name, const std::string& text) {
            if (text.empty()) return;
            document.AddMember(rapidjson::StringRef(name),
                               rapidjson::Value(text.c_str(), allocator), allocator);
        };
        AddReqCommonFields(document, nullptr, uint32_t(seq));
        addText("id_name", setting.GetUserID());
        addText("nick_name", setting.GetUserName());
        document.AddMember("net_type", int(setting.netType.Get()), allocator);
        addText("term_type", GetOSName());
        rapidjson::Value detail(rapidjson::kArrayType);
        if (SpeedDetailToJson(detail, results, allocator))
            document.AddMember("speed_detail", detail, allocator);
        constexpr char path[] = "/speed/report";
        return HttpUploadWithBackupUrl(client, setting.GetReportBaseUrl(),
                                       setting.GetBackupReportBaseUrl(), path,
                                       BuildReqFromJson(document, false, path));
    };
    return http->StartRequest(build, [](int, const std::shared_ptr<std::string>&, int error, int) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::ReportPingResultToServer] rsp, error: %u",
               unsigned(error));
    }) > 0;
}

}  // namespace VUMO::AV
