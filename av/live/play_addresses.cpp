// How a play finds its addresses, and its first start in the engine. Queries may be answered in any
// order; the last answer starts the engine.

#include "av/dispatch/host_lookup.h"
#include "av/dispatch/url_template.h"
#include "av/live/live_log.h"
#include "av/live/play_channel.h"
#include "av/net/log_url.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";
// The type of lines filled from dispatch or from the speed-up addresses. StartLine looks at it to
// decide whether the port goes into the URL.
constexpr char kUltraLine[] = "ultra_src";

}  // namespace

// Called after each kind of query or lookup has been answered. It does nothing while another one
// is still open, so the handlers must clear their own flag before they call it.
void PlayChannel::StartRecv() {
    if (m_hostLookupRuns || m_info.IsLaunchDnsQuery()) return;
    // The walk over the lines begins at the first URL again.
    m_info.dwNextUrlIndex = 0;
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::StartRecv], chnIdx:%d, url count: %u", m_index,
           unsigned(m_info.lstUrlInfo.size()));
    for (const UrlInfo& url : m_info.lstUrlInfo)
        TV_LOG(ESYSLOG_NOTICE, "\tultra src: %s, %s", BoolToString(url.isUltra),
               LogUrl(url.url).c_str());
    if (m_info.lstUrlInfo.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::StartRecv], url count < 1.");
        VerboseLog("Start Receive Stream Error. Contact Vumo Support");
        return FailStart(kStateNoStreamError, "no stream url");
    }

    IPInfo line;
    std::string url;
    // If there is no line, address and URL stay empty; the event below is still recorded, and the
    // play fails as a stream that doesn't exist.
    if (m_info.MoveToNextLine()) {
        line = m_info.GetCurrentIPInfo();
        url = m_info.GetCurrentUrl();
    }
    AddEvent("StartingEngine", {{"type", line.type}, {"ip", line.ip}, {"url", url}});
    // Asked before the URL is moved into StartLine, since it is needed once more to choose the
    // error.
    const bool hasUrl = !url.empty();
    if (hasUrl && StartLine(line, std::move(url)) == 0) {
        SetPlayState(PlayChannelState::StartingEngine);
        return;
    }
    VerboseLog("Internal Error! Please contact VUMO for help.");
    TV_LOG(ESYSLOG_ERROR, "[PlayChannel::StartRecv], VE StartRecv failed, stream: %s, ip: %s.",
           m_info.streamId.c_str(), line.ip.c_str());
    // With a URL it was the engine that refused; without one there was nothing to play.
    if (hasUrl) return FailStart(kStateFatalError, "engine failed");
    FailStart(kStateNoStreamError, "stream not exist");
}

// The state stays until the play is stopped or replaced.
void PlayChannel::FailStart(VumoAVAPIState state, const char* message) {
    NotifyPlayState(state);
    GetDataCollector().SetTaskFinished(m_info.eventSeq, state, message);
    // After a takeover the engine may still be playing the channel's former stream, which must not
    // go on behind a failed play.
    if (m_enginePlays) StopEnginePlay("PlayChannel::StartRecv");  // what the channel played before
}

int PlayChannel::StartLine(const IPInfo& line, std::string url) {
    // Only lines of this type carry a port of their own into the URL; for the others the URL's
    // port stands.
    if (line.type == kUltraLine && !line.port.empty()) url = SetUrlPort(url, line.port);
    // StartEnginePlay isn't handed the URL, so it is stored before the call.
    m_info.engineUrl = url;
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel] start recv chn: %d, type: %s, ip: %s, port: %s, url: %s",
           m_index, line.type.c_str(), line.ip.c_str(), line.port.c_str(), LogUrl(url).c_str());
    return StartEnginePlay("PlayChannel::StartRecv", line.ip.empty() ? nullptr : line.ip.c_str());
}

// Asks nobody and waits for nothing: the addresses are taken from m_speedUp at once. False means
// that no URL got a line from them.
bool PlayChannel::LaunchDeprecatedDnsQuery() {
    SpeedUpAddresses found = m_speedUp ? m_speedUp() : SpeedUpAddresses{};
    // The ultra address is tried first. Its port goes to the front as well, so that both lists
    // keep the same order: addresses {a, b} become {ultra, a, b}.
    if (!found.ultraIp.empty()) {
        found.ips.insert(found.ips.begin(), found.ultraIp);
        found.ports.insert(found.ports.begin(), found.ultraPort);
    }
    bool updated = false;
    // Applies in mode 0 only. In mode 1 the URLs of this kind are left to LaunchDispatchDnsQuery.
    if (!found.ips.empty() && GetSetting().playDispatchMode.Get() == 0) {
        for (const UrlInfo& url : m_info.lstUrlInfo) {
            if (url.url.empty() || url.resolveType != kResolveDeprecated) continue;
            m_info.UpdateLine(url.url, kUltraLine, found.ips, found.ports);
            updated = true;
        }
    }
    if (!updated)
        TV_LOG(ESYSLOG_WARNING, "[PlayChannel::LaunchDeprecatedDnsQuery], No Deprecated Query!");
    return updated;
}

// Launches at most one query, for the first UDP URL that wants dispatch and whose query can be
// launched. False means that no answer will come.
bool PlayChannel::LaunchDispatchDnsQuery(bool mayUseCache) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::LaunchDispatchDnsQuery], chnIdx: %d", m_index);
    const bool deprecatedToo = GetSetting().playDispatchMode.Get() == 1;
    for (const UrlInfo& url : m_info.lstUrlInfo) {
        const bool wants = url.resolveType == kResolveDispatch ||
                           (url.resolveType == kResolveDeprecated && deprecatedToo);
        if (url.url.empty() || url.protocol != kProtocolUdp || !wants) continue;
        const DispatchDnsQueryInfo query{.streamName = m_info.streamId,
                                         .sourceUrl = url.url,
                                         .resourceType = url.resourceType,
                                         .protocol = url.protocol,
                                         .useCache = mayUseCache};
        // The answer may come when the channel is gone or plays something else. The weak pointer
        // covers the first case, the event number the second.
        const bool launched = GetVumoDNS().LaunchDispatchQuery(
            query, [weak = weak_from_this(), eventSeq = m_info.eventSeq, sourceUrl = url.url](
                       int code, auto& ips, auto& ports) {
                if (const auto self = weak.lock())
                    self->HandleDispatchDnsRsp(code, ips, ports, eventSeq, sourceUrl);
            });
        // A refused launch isn't the end: the next URL gets its chance.
        if (!launched) continue;
        AddEvent("LMDispatchBegin");
        m_info.bLaunchDispatchDnsQuery = true;
        return true;
    }
    TV_LOG(ESYSLOG_WARNING, "[PlayChannel::LaunchDispatchDnsQuery], No Dispatch Query!");
    return false;
}

void PlayChannel::HandleDispatchDnsRsp(int code, const std::vector<std::string>& ips,
                                       const std::vector<std::string>& ports, uint32_t eventSeq,
                                       const std::string& sourceUrl) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandleDispatchDnsRsp], chnIdx: %d, errCode: %d, sizeOfIP: %u, "
           "sizeOfPort: %u, state: %s",
           m_index, code, unsigned(ips.size()), unsigned(ports.size()),
           PlayStateName(int(m_state)));
    // Must come before the flag is cleared: an answer for a former play would otherwise end the
    // wait of the present one.
    if (eventSeq != m_info.eventSeq) return;
    m_info.bLaunchDispatchDnsQuery = false;
    // The query is over, but a play that no longer waits for it must not be started by it.
    if (!IsState(PlayChannelState::WaitingDnsQuery)) {
        TV_LOG(ESYSLOG_WARNING, "[PlayChannel::HandleDispatchDnsRsp] State Mismatch");
        return;
    }
    AddEvent("LMDispatchEnd", {{"result", BoolToString(code == 0)},
                               {"PortCount", int(ports.size())},
                               {"ResultCount", int(ips.size())}});
    // A failed or empty answer leaves the lines as they were. The start is tried all the same,
    // with whatever lines there are.
    if (code == 0 && !ips.empty()) m_info.UpdateLine(sourceUrl, kUltraLine, ips, ports);
    StartRecv();
}

bool PlayChannel::LaunchCdnHttpDnsQuery() {
    m_info.httpDnsAwaitedCount = 0;
    for (const UrlInfo& url : m_info.lstUrlInfo) {
        if (url.resolveType != kResolveLocalDns || url.url.empty()) continue;
        // The query travels with its callback, so that the answer finds the URL whose line it
        // fills.
        const HttpDnsQueryInfo query{GetBaseUrl(url.url).str(), url.url};
        const bool launched = GetVumoDNS().LaunchHttpDnsQuery(
            query,
            [weak = weak_from_this(), eventSeq = m_info.eventSeq, query](bool success, auto& ips) {
                if (const auto self = weak.lock())
                    self->HandleHttpDnsRsp(success, ips, eventSeq, query);
            });
        // Only launched queries are counted: of three URLs with one refused, two answers are
        // awaited and the second starts the engine.
        if (launched) ++m_info.httpDnsAwaitedCount;
    }
    if (m_info.httpDnsAwaitedCount == 0) return false;
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::LaunchCdnHttpDnsQuery] waiting http dns rsp: %u",
           m_info.httpDnsAwaitedCount);
    AddEvent("HttpDnsBegin");
    m_info.bLaunchCdnHttpDnsQuery = true;
    return true;
}

void PlayChannel::HandleHttpDnsRsp(bool success, const std::vector<std::string>& ips,
                                   uint32_t eventSeq, const HttpDnsQueryInfo& query) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandleHttpDnsRsp] success: %s, ip count: %u, domain: %s",
           BoolToString(success), unsigned(ips.size()), query.domain.c_str());
    // The test for zero also keeps the unsigned count from wrapping round when it is lowered
    // below.
    if (eventSeq != m_info.eventSeq || !IsState(PlayChannelState::WaitingDnsQuery) ||
        m_info.httpDnsAwaitedCount == 0)
        return;
    // Each answer fills its own URL's line at once, without ports, even while others are awaited.
    m_info.UpdateLine(query.streamUrl, "http_dns", ips, {});
    if (--m_info.httpDnsAwaitedCount != 0) return;
    // Tells of the last answer only, not of all of them together.
    AddEvent("HttpDnsEnd", {{"ResultCount", int(ips.size())},
                            {"PlayUrl", query.streamUrl},
                            {"result", BoolToString(success)}});
    // Cleared before StartRecv, which would otherwise still see a query under way.
    m_info.bLaunchCdnHttpDnsQuery = false;
    StartRecv();
}

// So that the walk over the URLs finds every host's addresses and never waits for them here.
void PlayChannel::LaunchHostLookups() {
    std::vector<std::string> hosts;
    for (const UrlInfo& url : m_info.lstUrlInfo)
        if (url.resolveType == kResolveLocalDns) hosts.push_back(GetBaseUrl(url.url).str());
    // The flag becomes the opposite of what ResolveHosts returns: on true StartRecv needn't wait
    // for the lookup, on false the callback clears the flag.
    m_hostLookupRuns = !ResolveHosts(hosts, [weak = weak_from_this(), eventSeq = m_info.eventSeq] {
        const auto self = weak.lock();
        // The end of a former play's lookup must not clear the flag of the present one.
        if (!self || self->m_info.eventSeq != eventSeq) return;
        self->m_hostLookupRuns = false;
        // If the play is no longer waiting, the addresses are there but nothing is started.
        if (self->IsState(PlayChannelState::WaitingDnsQuery)) self->StartRecv();
    });
}

}  // namespace VUMO::AV
