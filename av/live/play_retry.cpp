// What a play does when the engine loses its stream, or when the media server turns it away.

#include <algorithm>

#include "av/live/live_log.h"
#include "av/live/play_channel.h"
#include "av/net/log_url.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";
constexpr int kPlayBeginRetry = 1;
constexpr int kPlayTempDisconnected = 5;
constexpr int kDeniedByServer = 105;
constexpr uint32_t kBrokenPlayDelayMs = 100;
constexpr uint32_t kMaxFailedStartDelayMs = 3000;
constexpr uint32_t kSecondRoundDelayMs = 500;  // every line has failed
constexpr uint32_t kStreamMissingDelayMs = 500;

enum DenyAction : int { kStopPlay = 1, kTryNextIP = 2, kRedirect = 3, kRedispatch = 4 };
constexpr int kDeniedStreamMissing = 1004;
constexpr int kDeniedForbidden = 1011;

const char* PlayDenyActionName(int action) {
    static constexpr const char* kNames[] = {"StopPlay", "TryNextIP", "Redirect", "Redispatch"};
    return action >= kStopPlay && action <= kRedispatch ? kNames[action - 1] : "Invalid Action";
}

}  // namespace

bool PlayChannel::RetryRecv(bool currentLine) {
    if (currentLine || m_info.MoveToNextLine()) {
        const IPInfo line = m_info.GetCurrentIPInfo();
        const std::string url = m_info.GetCurrentUrl();
        if (!url.empty() && !line.ip.empty()) {
            ++m_info.veSeq;
            if (StartLine(line, url) == 0) {
                NotifyLiveEvent(kPlayBeginRetry);
                AddEvent("RetryStartingEngine", {{"TryNewLine", BoolToString(!currentLine)},
                                                 {"type", line.type},
                                                 {"ip", line.ip},
                                                 {"url", m_info.engineUrl}});
                SetPlayState(PlayChannelState::StartingEngine);
                return true;
            }
        }
    } else {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::RetryRecv] NO OTHER OPTION %s, ABORT",
               m_info.streamId.c_str());
    }
    StopEnginePlay("PlayChannel::RetryRecv");
    TV_LOG(ESYSLOG_ERROR, "[PlayChannel::RetryRecv], failed.");
    return false;
}

void PlayChannel::RetryRecvWithDelay(bool currentLine, uint32_t delayMs) {
    const Moment moment{m_info.eventSeq, m_info.veSeq};
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::RetryRecvWithDelay] scheduled to retry recv in %u ms, chnIdx: %d, "
           "current line: %s, eventSeq: %u, veSeq: %u",
           delayMs, m_index, BoolToString(currentLine), moment.eventSeq, moment.veSeq);
    BASE::CVumoQueueRunner::PostDelayedTask(
        GetAVScope(),
        [weak = weak_from_this(), currentLine, moment] {
            if (const auto self = weak.lock()) self->RetryAfterDelay(currentLine, moment);
        },
        GetMainTask(), delayMs);
}

void PlayChannel::RetryAfterDelay(bool currentLine, Moment moment) {
    if (moment.eventSeq != m_info.eventSeq || moment.veSeq != m_info.veSeq) {
        TV_LOG(ESYSLOG_NOTICE,
               "[PlayChannel::RetryRecvWithDelay] veSeq not matched, old veSeq: %u, current veSeq: "
               "%u",
               moment.veSeq, m_info.veSeq);
        return;
    }
    if (!GetSetting().IsNetworkConnected()) {
        TV_LOG(ESYSLOG_ERROR,
               "[PlayChannel::RetryRecvWithDelay] network has been down, waiting network recover");
        return;
    }
    if (!RetryRecv(currentLine))
        EndWithError(kStateMediaServerNetworkError, "MEDIA_SERVER_NETWORK_ERROR");
}

void PlayChannel::HandlePlayError(const std::string& url, uint32_t veSeq, int disconnectDetail,
                                  const std::string& detail) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandlePlayError] chnIdx: %d, streamUrl: %s, veSeq: %u, disconnectDetail: "
           "%d",
           m_index, LogUrl(url).c_str(), veSeq, disconnectDetail);
    if (veSeq != m_info.veSeq) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::HandlePlayError], seq (%x, %x) not matched!",
               m_info.veSeq, veSeq);
        return;
    }
    const bool hasStarted = IsState(PlayChannelState::Started);
    if ((!hasStarted && !IsState(PlayChannelState::StartingEngine)) || url != m_info.engineUrl) {
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayError], url(%s) or state(%s) not match.",
               LogUrl(m_info.engineUrl).c_str(), PlayStateName(int(m_state)));
        return;
    }
    if (disconnectDetail == kDeniedByServer) {
        if (HandlePlayDenied(detail)) return;
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::HandlePlayError], Didn't Handle Play Deny, Continue The Origin "
               "Process");
    }

    bool currentLine = false;
    uint32_t delayMs = kBrokenPlayDelayMs;
    if (hasStarted) {
        CollectPlayState();
        StopMonitorPlay();
        const LineInfo* line = m_info.GetCurrentLine();
        currentLine = line && line->hasBeenViable;
    } else {
        if (m_info.bHasNotifyStarted) ++m_info.engineFailCount;
        const uint32_t least = ++m_failedStarts <= CountLines() ? 0 : kSecondRoundDelayMs;
        delayMs = std::clamp(m_info.engineFailCount * 1000, least, kMaxFailedStartDelayMs);
    }
    if (!GetSetting().IsNetworkConnected()) currentLine = true;
    NotifyLiveEvent(kPlayTempDisconnected);
    RetryRecvWithDelay(currentLine, delayMs);
}

// As far as they are known: a host that wasn't needed yet counts for one.
uint32_t PlayChannel::CountLines() const {
    size_t count = 0;
    for (const UrlInfo& url : m_info.lstUrlInfo) count += std::max<size_t>(url.lines.size(), 1);
    return uint32_t(count);
}

// --- Turned away ---

bool PlayChannel::HandlePlayDenied(const std::string& detail) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenied], chnIdx: %d, deniedInfo: %s", m_index,
           detail.c_str());
    AddEvent("PlayDenied", {{"denied_info", detail}});
    const int64_t now = m_clock();
    ++m_info.PlayDenyRetryCount;
    if (m_info.lastPlaySuccessTime != 0 &&
        now - m_info.lastPlaySuccessTime > GetSetting().playSuccessDuration.Get()) {
        m_info.lastPlaySuccessTime = 0;
        m_info.PlayDenyRetryCount = 1;
    }
    const CVumoJson json(detail.c_str());
    const int action = json["action"].GetInt();
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenied] action: %s, PlayDenyRetryCount: %u",
           PlayDenyActionName(action), m_info.PlayDenyRetryCount);
    switch (action) {
        case kStopPlay:
            HandleDeniedStop(json["err"].GetInt());
            return true;
        case kTryNextIP: {
            const UrlInfo* url = m_info.GetCurrentUrlInfo();
            const bool hasNext = url && url->GetNextLine().type == "ultra_src";
            return hasNext ? RetryRecv(false) : Redispatch();
        }
        case kRedirect:
            return HandlePlayDenyRedirect(json);
        case kRedispatch:
            return Redispatch();
        default:
            return false;
    }
}

void PlayChannel::HandleDeniedStop(int error) {
    if (error == kDeniedForbidden) return ForceToPlayStop(kStatePlayForbidError);
    if (error != kDeniedStreamMissing) return ForceToPlayStop(kStatePlayDeniedError);
    if (!GetSetting().playLoopRetry.Get()) return ForceToPlayStop(kStatePlayStreamNotExistError);
    NotifyLiveEvent(kPlayTempDisconnected);
    RetryRecvWithDelay(true, kStreamMissingDelayMs);
}

// Dispatch answers only a play that waits for it. False: nothing was asked, the play goes on as
// after any other error.
bool PlayChannel::Redispatch() {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandlePlayDenied], chnIdx: %d, launch play dispatch again", m_index);
    if (!LaunchDispatchDnsQuery(false)) return false;
    ++m_info.veSeq;
    StopEnginePlay("PlayChannel::Redispatch");
    StopMonitorPlay();
    SetPlayState(PlayChannelState::WaitingDnsQuery);
    return true;
}

bool PlayChannel::HandlePlayDenyRedirect(const CVumoJson& detail) {
    std::vector<std::string> ips, ports;
    const CVumoJson servers = detail["ins"];
    for (unsigned i = 0; i < servers.GetArraySize(); ++i) {
        const std::string ip = servers[i]["ip"].GetStdString();
        if (ip.empty() || !servers[i].HasMember("port")) continue;
        ips.push_back(ip);
        ports.push_back(std::to_string(servers[i]["port"].GetInt()));
    }
    if (ips.empty()) {
        TV_LOG(ESYSLOG_ERROR,
               "[PlayChannel::HandlePlayDenyRedirect], chnIdx: %d, No Available Redirect IPs or "
               "Ports",
               m_index);
        return false;
    }
    const UrlInfo* url = m_info.GetCurrentUrlInfo();
    if (!url || m_info.UpdateLine(url->url, "ultra_src", ips, ports) == 0) return false;
    StartRecv();
    return true;
}

}  // namespace VUMO::AV
