#include "av/dispatch/init_data.h"

#include <algorithm>

#include "av/dispatch/service_probes.h"
#include "av/net/http_center.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/log.h"
#include "base/task_io.h"
#include "base/time_util.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";
constexpr char kSuffix[] = "_init.db";
constexpr unsigned kQueryTimer = 1;

std::string InitUrl(bool useHttps) {
    const Setting& setting = GetSetting();
    return (useHttps ? setting.GetFlexibleHttpsUrl() : setting.GetFlexibleHttpUrl()) +
           (setting.GetAppSign().empty() ? "/init_2.html" : "/init.html");
}

// The service's clock, from the answers to the initialisation query.
void ReadServerTime(const std::string& url, const std::string& header) {
    if (!url.starts_with(InitUrl(false)) && !url.starts_with(InitUrl(true))) return;
    const uint64_t serverTime = GetTimeFromHttpHeader(header);
    // A try that failed has no header. Forgetting the time for it would let expired certificates
    // in.
    if (serverTime != 0) GetSetting().SetServerSystemTime(serverTime);
}

void ClearServerInfo() {
    Setting& setting = GetSetting();
    setting.SetPlayUltraServerInfo({});
    setting.SetPlayCdnServerInfo({});
    setting.SetPublishUltraServerInfo({});
    setting.SetPublishCdnServerInfo({});
    setting.SetMainDomain("", "", true);
}

}  // namespace

std::string ConfigCacheKey(const char* suffix) {
    const Setting& setting = GetSetting();
    return std::to_string(setting.GetAppID()) + "_" + std::to_string(int(Setting::GetBizType())) +
           "_" + (setting.GetUseTestEnv() ? "1" : "0") + suffix;
}

void InitData::LoadStored() {
    std::string text;
    if (!GetLocalPattern().GetContentFromLocalPattern(ConfigCacheKey(kSuffix), text,
                                                      PatternKey::Application) ||
        text.empty())
        return;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData], init content size: %u, %s",
           unsigned(text.size()), text.c_str());
    const CVumoJson init(text.c_str());
    if (init["online"].GetUInt() != 1) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::LoadLocalInitData], APP OFFLINE!");
        ClearServerInfo();
    } else if (Apply(init) == 0) {
        GetCallbackCenter().OnInitDone(0);
    }
}

int InitData::Apply(const CVumoJson& init) {
    const int error = ApplyInitData(init, m_targets);
    if (error != 0) TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::DoUpdateInitData] refused: %d", error);
    return error;
}

void InitData::Fetch(const std::weak_ptr<char>& owner) {
    m_owner = owner;
    SetTask(GetMainTask());
    if (BASE::CVumoHttpCenter* http = BASE::GetHttpCenter())
        http->ResponseHeaderHandler = ReadServerTime;
    Ask({.url = InitUrl,
         .done = [this](int error, const std::string& text) { Report(TakeAnswer(error, text)); },
         .owner = owner,
         .task = "_init_html"});
}

InitData::Result InitData::TakeAnswer(int error, const std::string& text) {
    if (error != 0 || text.empty()) return {error, 0};
    TV_LOG(ESYSLOG_DEBUG, "[FetchInitData RSP]: %s", text.c_str());
    const CVumoJson init(text.c_str());
    // Damaged on the way, though it could be deciphered: what is stored is better.
    if (!init.IsValid()) return {kConfigNotReadable, 0};
    GetLocalPattern().SaveLocalPattern(text, ConfigCacheKey(kSuffix), PatternKey::Application);
    if (init["online"].GetUInt() != 1) {
        TV_LOG(ESYSLOG_ERROR, "[FetchInitData RSP], APP OFFLINE!");
        ClearServerInfo();
        return {};
    }
    error = Apply(init);
    if (error != 0) ClearServerInfo();
    return {error, init["init_timeout"].GetUInt()};
}

void InitData::Report(const Result& result) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::HandleInitQueryRsp] err: %u, init time: %u",
           unsigned(result.error), result.nextSec);
    if (BASE::CVumoHttpCenter* http = BASE::GetHttpCenter()) http->ResponseHeaderHandler = nullptr;
    const std::weak_ptr<char> owner = m_owner;
    GetCallbackCenter().OnInitDone(result.error);
    if (owner.expired()) return;  // the application has ended the SDK in its callback
    if (result.error != 0) {
        // Refused data with an interval leave a running timer as it is, but there must be one.
        if (result.nextSec == 0 || m_timerMs == 0) SetQueryTimer(retryMs);
        return;
    }
    SetQueryTimer(std::min(result.nextSec, UINT32_MAX / 1000) * 1000);
    VerifyCoreFunctions();
}

void InitData::SetQueryTimer(uint32_t ms) {
    if (ms == m_timerMs) return;
    if (m_timerMs != 0) KillTimer(kQueryTimer);
    m_timerMs = ms;
    if (ms != 0) SetTimer(ms, kQueryTimer, false);
}

void InitData::Uninit() {
    KillTimer(kQueryTimer);
    m_timerMs = 0;
}

void InitData::OnTimer(unsigned id) {
    if (id != kQueryTimer) return;
    if (GetSetting().GetAppID() == 0) return Uninit();
    GetSetting().ClearCachedDispatchResults();
    Fetch(m_owner);
}

}  // namespace VUMO::AV
