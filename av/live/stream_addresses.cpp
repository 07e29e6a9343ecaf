#include "av/live/stream_addresses.h"

#include <algorithm>
#include <utility>

#include "av/dispatch/known_hosts.h"
#include "av/dispatch/vumo_dns.h"
#include "av/net/log_url.h"
#include "av/settings/av_context.h"
#include "base/log.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/task_io.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kUltraLine[] = "ultra_src";
constexpr uint32_t kMaxWaitMs = 3000;

}  // namespace

void StreamAddresses::Find(Search search, Found found) {
    Stop();
    m_search = std::move(search);
    const QueryPtr query = m_query = std::make_shared<Query>(Query{std::move(found)});
    LimitWait(query);
    if (!TakeKnownServers()) {
        const char* const kTag = Owner();
        TV_LOG(ESYSLOG_WARNING, "[%s::LaunchDeprecatedDnsQuery], No Deprecated Query!", kTag);
    }
    AskDispatch(query);
    if (m_search.isPull) AskHttpDns(query);
    LookUpHosts(query);
    CountAnswer(query);
}

bool StreamAddresses::AskDispatchAgain(Found found) {
    m_search.mayUseCache = false;
    const QueryPtr query = std::make_shared<Query>(Query{std::move(found)});
    if (!AskDispatch(query)) return false;
    m_query = query;
    LimitWait(query);
    CountAnswer(query);
    return true;
}

void StreamAddresses::Stop() {
    m_query.reset();
    m_stream.bLaunchDispatchDnsQuery = m_stream.bLaunchCdnHttpDnsQuery = false;
}

void StreamAddresses::CountAnswer(const QueryPtr& query) {
    if (--query->awaited == 0 && m_query == query) Finish(query);
}

void StreamAddresses::Finish(const QueryPtr& query) {
    Stop();
    AddLocalAddresses();
    query->found();  // may search again
}

// Behind those of an HTTP-DNS, which may name servers that can't be reached from here. Where it
// named none, the walk over the URLs finds them by itself.
void StreamAddresses::AddLocalAddresses() {
    for (UrlInfo& url : m_stream.lstUrlInfo) {
        if (url.resolveType != kResolveLocalDns || url.lines.empty()) continue;
        for (const IPInfo& local : m_stream.resolver(url.url))
            if (std::ranges::count(url.lines, local.ip, &LineInfo::ip) == 0)
                url.lines.emplace_back(local);
    }
}

// A service that is cut off takes up to a minute to fail, and media are lost meanwhile.
void StreamAddresses::LimitWait(const QueryPtr& query) {
    BASE::CVumoQueueRunner::PostDelayedTask(
        GetAVScope(),
        [this, weak = std::weak_ptr(query)] {
            const QueryPtr query = weak.lock();
            if (!query || m_query != query) return;
            HasAddress() ? Finish(query) : LimitWait(query);
        },
        GetMainTask(), kMaxWaitMs);
}

bool StreamAddresses::HasAddress() const {
    return std::ranges::any_of(m_stream.lstUrlInfo, [this](const UrlInfo& url) {
        return !url.lines.empty() ||
               (url.resolveType == kResolveLocalDns && !m_stream.resolver(url.url).empty());
    });
}

bool StreamAddresses::TakeKnownServers() {
    const char* const kTag = Owner();
    TV_LOG(ESYSLOG_NOTICE, "[%s::LaunchDeprecatedDnsQuery], chnIdx: %d", kTag,
           m_stream.channelIndex);
    if (m_search.prefersDispatch || m_search.known.ips.empty()) return false;
    bool isTaken = false;
    for (const UrlInfo& url : m_stream.lstUrlInfo) {
        if (url.url.empty() || url.resolveType != kResolveDeprecated) continue;
        m_stream.UpdateLine(url.url, kUltraLine, m_search.known.ips, m_search.known.ports);
        isTaken = true;
    }
    return isTaken;
}

StreamAddresses::QueryPtr StreamAddresses::FindAsker(const Ticket& ticket) const {
    const QueryPtr query = ticket.query.lock();
    if (query) return query;
    const char* const kTag = Owner();
    TV_LOG(ESYSLOG_WARNING,
           "[%s::HandleDispatchDnsRsp] EventSeq or State Mismatch, eventSeq: %u, currentEventSeq: "
           "%u, state: %s",
           kTag, ticket.eventSeq, m_stream.eventSeq, m_search.stateName());
    return nullptr;
}

// For one URL: its servers serve the others as well.
bool StreamAddresses::AskDispatch(const QueryPtr& query) {
    const char* const kTag = Owner();
    TV_LOG(ESYSLOG_NOTICE, "[%s::LaunchDispatchDnsQuery], chnIdx: %d", kTag, m_stream.channelIndex);
    for (const UrlInfo& url : m_stream.lstUrlInfo) {
        const bool wants = url.resolveType == kResolveDispatch ||
                           (url.resolveType == kResolveDeprecated && m_search.prefersDispatch);
        if (url.url.empty() || url.protocol != kProtocolUdp || !wants) continue;
        const DispatchDnsQueryInfo question{.streamName = m_stream.streamId,
                                            .customPushUrl = m_search.customPushUrl,
                                            .sourceUrl = url.url,
                                            .resourceType = url.resourceType,
                                            .protocol = url.protocol,
                                            .useCache = m_search.mayUseCache,
                                            .isPull = m_search.isPull};
        const auto answer = [this, ticket = MakeTicket(query), sourceUrl = url.url](
                                int code, const auto& ips, const auto& ports) {
            const char* const kTag = OwnerName(ticket.isPull);
            if (ticket.owner.expired()) {
                TV_LOG(ESYSLOG_WARNING,
                       "[%s::HandleDispatchDnsRsp], %s channel destoryed, ignore dispatch rsp",
                       kTag, ticket.isPull ? "play" : "publish");
                return;
            }
            TV_LOG(ESYSLOG_NOTICE,
                   "[%s::HandleDispatchDnsRsp], chnIdx: %d, errCode: %d, sizeOfIP: %u, "
                   "sizeOfPort: %u, state: %s",
                   kTag, m_stream.channelIndex, code, unsigned(ips.size()), unsigned(ports.size()),
                   m_search.stateName());
            const QueryPtr query = FindAsker(ticket);
            if (!query) return;
            m_stream.bLaunchDispatchDnsQuery = false;
            GetDataCollector().SetTaskEvent(m_search.eventSeq, "LMDispatchEnd",
                                            {{"result", BoolToString(code == 0)},
                                             {"PortCount", int(ports.size())},
                                             {"ResultCount", int(ips.size())}});
            if (code == 0 && !ips.empty()) m_stream.UpdateLine(sourceUrl, kUltraLine, ips, ports);
            CountAnswer(query);
        };
        if (!GetVumoDNS().LaunchDispatchQuery(question, answer)) continue;
        GetDataCollector().SetTaskEvent(m_search.eventSeq, "LMDispatchBegin");
        m_stream.bLaunchDispatchDnsQuery = true;
        ++query->awaited;
        return true;
    }
    TV_LOG(ESYSLOG_WARNING, "[%s::LaunchDispatchDnsQuery], No Dispatch Query!", kTag);
    return false;
}

void StreamAddresses::AskHttpDns(const QueryPtr& query) {
    static constexpr char kTag[] = "PlayChannel";  // publishes don't ask
    for (const UrlInfo& url : m_stream.lstUrlInfo) {
        if (url.resolveType != kResolveLocalDns || url.url.empty()) continue;
        const HttpDnsQueryInfo question{GetBaseUrl(url.url).str(), url.url};
        const auto answer = [this, ticket = MakeTicket(query), question](bool ok, const auto& ips) {
            if (ticket.owner.expired()) {
                TV_LOG(ESYSLOG_WARNING,
                       "[PlayChannel::HandleHttpDnsRsp], play channel destoryed, ignore http dns "
                       "rsp");
                return;
            }
            TV_LOG(ESYSLOG_NOTICE,
                   "[PlayChannel::HandleHttpDnsRsp] success: %s, ip count: %u, domain: %s",
                   BoolToString(ok), unsigned(ips.size()), question.domain.c_str());
            const QueryPtr query = ticket.query.lock();
            if (!query) return;
            m_stream.UpdateLine(question.streamUrl, "http_dns", ips, {});
            if (--query->httpDnsAwaited == 0) {
                m_stream.bLaunchCdnHttpDnsQuery = false;
                TV_LOG(ESYSLOG_NOTICE,
                       "[PlayChannel::HandleHttpDnsRsp] going to start recv stream: %s, chnIdx: %d",
                       m_stream.streamId.c_str(), m_stream.channelIndex);
                GetDataCollector().SetTaskEvent(m_search.eventSeq, "HttpDnsEnd",
                                                {{"ResultCount", int(ips.size())},
                                                 {"PlayUrl", question.streamUrl},
                                                 {"result", BoolToString(ok)}});
            }
            CountAnswer(query);
        };
        if (!GetVumoDNS().LaunchHttpDnsQuery(question, answer)) continue;
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::LaunchCdnHttpDnsQuery] launch http dns query for: %s",
               LogUrl(url.url).c_str());
        ++query->awaited;
        ++query->httpDnsAwaited;
    }
    if (query->httpDnsAwaited == 0) return;
    m_stream.bLaunchCdnHttpDnsQuery = true;
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::LaunchCdnHttpDnsQuery] waiting http dns rsp: %u",
           unsigned(query->httpDnsAwaited));
    GetDataCollector().SetTaskEvent(m_search.eventSeq, "HttpDnsBegin");
}

// So that the walk over the URLs finds every host's addresses and never waits for them.
void StreamAddresses::LookUpHosts(const QueryPtr& query) {
    std::vector<std::string> hosts;
    for (const UrlInfo& url : m_stream.lstUrlInfo)
        if (url.resolveType == kResolveLocalDns) hosts.push_back(GetBaseUrl(url.url).str());
    const bool areKnown = ResolveHosts(hosts, [this, weak = std::weak_ptr(query)] {
        if (const QueryPtr query = weak.lock()) CountAnswer(query);
    });
    if (!areKnown) ++query->awaited;
}

}  // namespace VUMO::AV
