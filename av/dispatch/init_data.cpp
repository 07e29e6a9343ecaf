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
constexpr unsigned kQueryTimer = 1;
constexpr uint32_t kDaySec = 86400;

std::string InitUrl(bool useHttps) {
    const Setting& setting = GetSetting();
    return (useHttps ? setting.GetFlexibleHttpsUrl() : setting.GetFlexibleHttpUrl()) +
           (setting.GetAppSign().empty() ? "/init_2.html" : "/init.html");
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

void InitData::LoadStored() {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::LoadLocalInitData] enter.");
    const std::string text = m_source.GetStored(kStoredInit);
    if (text.empty()) return;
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
        http->ResponseHeaderHandler = [this](auto& url, auto& header) {
            ReadServerTime(url, header);
        };
    m_source.Ask(
        {.name = "Init",
         .url = InitUrl,
         .storedAs = kStoredInit,
         .done = [this](int error, const std::string& text) { Report(TakeAnswer(error, text)); },
         .forget = [this] { ForgetInitData(m_targets); },
         .logUnreadable = LogUnreadable,
         .owner = owner,
         .task = "_init_html"});
}

// The service's clock, from the answers to the initialisation query. On "hc".
void InitData::ReadServerTime(const std::string& url, const std::string& header) {
    const bool isSecure = url.starts_with(InitUrl(true));
    if (!isSecure && !url.starts_with(InitUrl(false))) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchInitData] not init.html");
        return;
    }
    const uint64_t serverTime = GetTimeFromHttpHeader(header);
    // A try that failed has no header. Forgetting the time for it would let expired certificates
    // in.
    if (serverTime == 0) return;
    if (isSecure) m_isTimeSecure = true;
    if (!isSecure && m_isTimeSecure) return;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchInitData] serverTime %llu",
           static_cast<unsigned long long>(serverTime));
    GetSetting().SetServerSystemTime(serverTime);
}

InitData::Result InitData::TakeAnswer(int error, const std::string& text) {
    if (error != 0 || text.empty()) return {error, 0};
    TV_LOG(ESYSLOG_DEBUG, "[FetchInitData RSP]: %s", text.c_str());
    const CVumoJson init(text.c_str());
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
    const std::weak_ptr<char> owner = m_owner;
    GetCallbackCenter().OnInitDone(result.error);
    if (owner.expired()) return;  // the application has ended the SDK in its callback
    if (result.error != 0) {
        // Refused data with an interval leave a running timer as it is, but there must be one.
        if (result.nextSec == 0 || m_timerMs == 0) SetQueryTimer(retryMs);
        return;
    }
    const bool isInRange = result.nextSec > 0 && result.nextSec < kDaySec;
    SetQueryTimer((isInRange ? result.nextSec : kDaySec) * 1000);
    VerifyCoreFunctions();
}

void InitData::SetQueryTimer(uint32_t ms) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::SetInitQueryTimer] timeout: %u. current timeout: %u", ms,
           m_timerMs);
    if (ms == m_timerMs) return;
    if (m_timerMs != 0) KillTimer(kQueryTimer);
    m_timerMs = ms;
    SetTimer(ms, kQueryTimer, false);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::SetInitQueryTimer] Start Init Query Timer: %u", ms);
}

void InitData::Uninit() {
    KillTimer(kQueryTimer);
    m_timerMs = 0;
    if (BASE::CVumoHttpCenter* http = BASE::GetHttpCenter()) http->ResponseHeaderHandler = nullptr;
    m_isTimeSecure = false;
}

void InitData::OnTimer(unsigned id) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::OnTimer], id: %u", id);
    if (GetSetting().GetAppID() == 0) return Uninit();
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::OnTimer] clean cached dispatch ip list");
    GetSetting().ClearCachedDispatchResults();
    Fetch(m_owner);
}

}  // namespace VUMO::AV
