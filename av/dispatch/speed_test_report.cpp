#include "av/dispatch/speed_test_report.h"

#include "av/dispatch/http_request.h"
#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/version.h"
#include "base/log.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";

std::vector<std::string> ReadTexts(const CVumoJson& array) {
    std::vector<std::string> texts;
    for (unsigned i = 0; i < array.GetArraySize(); ++i) texts.push_back(array[i].GetStdString());
    return texts;
}

bool ReportPingResultToServer(const std::vector<PingServerResult>& results) {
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

}  // namespace

bool SpeedDetailToJson(rapidjson::Value& array, const std::vector<PingServerResult>& results,
                       rapidjson::Document::AllocatorType& allocator) {
    if (!array.IsArray() || results.empty()) return false;
    for (const PingServerResult& result : results) {
        rapidjson::Value address(result.ip.c_str(), allocator);
        rapidjson::Value time(result.IsConnected() ? result.ConsumedMs()
                                                   : PingServerResult::kNotConnected);
        rapidjson::Value entry(rapidjson::kObjectType);
        entry.AddMember(address, time, allocator);
        array.PushBack(entry, allocator);
    }
    return true;
}

void SpeedTestServers::Init() {
    GetAVSignals().SpeedTestDidComplete.connect(this,
                                                &SpeedTestServers::HandleSpeedTestDidComplete);
}

void SpeedTestServers::Uninit() {
    GetAVSignals().SpeedTestDidComplete.disconnect(this);
    Forget();
}

void SpeedTestServers::Forget() {
    m_ips.clear();
    m_domains.clear();
    m_port = 0;
}

void SpeedTestServers::Update(const CVumoJson& init) {
    if (init.HasMember("speed_ips")) {
        m_ips = ReadTexts(init["speed_ips"]);
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateSpeedTestInfo], ip count: %u",
               unsigned(m_ips.size()));
    }
    if (init.HasMember("speed_domains")) {
        m_domains = ReadTexts(init["speed_domains"]);
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateSpeedTestInfo], domain count: %u",
               unsigned(m_domains.size()));
    }
    if (init.HasMember("speed_port")) {
        m_port = uint16_t(init["speed_port"].GetUInt());
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::DoUpdateSpeedTestInfo], port: %u", m_port);
    }
}

bool SpeedTestServers::GetIps(List& out) const {
    for (const std::string& ip : m_ips) out.emplace_back(ip, m_port);
    return !m_ips.empty();
}

bool SpeedTestServers::GetDomains(List& out) const {
    for (const std::string& domain : m_domains) out.emplace_back(domain, m_port);
    return !m_domains.empty();
}

void SpeedTestServers::HandleSpeedTestDidComplete(bool success,
                                                  const std::vector<PingServerResult>& results) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::HandleSpeedTestDidComplete], success: %s, result count: %u",
           BoolToString(success), unsigned(results.size()));
    if (success && !results.empty()) ReportPingResultToServer(results);
}

}  // namespace VUMO::AV
