#include "av/dispatch/init_data.h"

#include <algorithm>

#include "av/dispatch/service_probes.h"
#include "av/net/http_center.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/encoding.h"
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
    if (!url.starts_with(InitUrl(false)) && !url.starts_with(InitUrl(true))) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchInitData] not init.html");
        return;
    }
    const uint64_t serverTime = GetTimeFromHttpHeader(header);
    // A try that failed has no header. Forgetting the time for it would let expired certificates
    // in.
    if (serverTime == 0) return;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchInitData] serverTime %llu",
           static_cast<unsigned long long>(serverTime));
    GetSetting().SetServerSystemTime(serverTime);
}

const char* InitDataErrorName(int error) {
    if (error == kBadDomain) return "flexible domain error";
    return error == kNoMediaNetwork ? "media network error" : "unknown";
}

// It came from somebody on the way, so it may be of any length.
void LogUnreadable(const std::string& body) {
    const auto shown = uint32_t(std::min<size_t>(body.size(), 1000));
    TV_LOG(ESYSLOG_ERROR, "[FetchInitData RSP]: buffer size: %u, hex content: %s",
           unsigned(body.size()), HexEncodeToString(body.data(), shown).c_str());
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
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData] enter.");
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
    } else if (const int error = ApplyInitData(init, m_targets)) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::LoadLocalInitData], %s!", InitDataErrorName(error));
    } else {
        GetCallbackCenter().OnInitDone(0);
    }
}

void InitData::Fetch(const std::weak_ptr<char>& owner) {
    TV_LOG(ESYSLOG_NOTICE, "[FetchInitData] enter");
    m_owner = owner;
    SetTask(GetMainTask());
    if (BASE::CVumoHttpCenter* http = BASE::GetHttpCenter())
        http->ResponseHeaderHandler = ReadServerTime;
    Ask({.name = "Init",
         .url = InitUrl,
         .done = [this](int error, const std::string& text) { Report(TakeAnswer(error, text)); },
         .logUnreadable = LogUnreadable,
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
    error = ApplyInitData(init, m_targets);
    if (error != 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchInitData], %s!", InitDataErrorName(error));
        ClearServerInfo();
    }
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
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::SetInitQueryTimer] timeout: %u. current timeout: %u", ms,
           m_timerMs);
    if (ms == m_timerMs) return;
    if (m_timerMs != 0) KillTimer(kQueryTimer);
    m_timerMs = ms;
    if (ms == 0) return;
    SetTimer(ms, kQueryTimer, false);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::SetInitQueryTimer] Start Init Query Timer: %u", ms);
}

void InitData::Uninit() {
    KillTimer(kQueryTimer);
    m_timerMs = 0;
}

void InitData::OnTimer(unsigned id) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::OnTimer], id: %u", id);
    if (GetSetting().GetAppID() == 0) return Uninit();
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::OnTimer] clean cached dispatch ip list");
    GetSetting().ClearCachedDispatchResults();
    Fetch(m_owner);
}

}  // namespace VUMO::AV
