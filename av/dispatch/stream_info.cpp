#include "av/dispatch/stream_info.h"

#include <algorithm>
#include <ctime>
#include <map>

#include "av/dispatch/url_template.h"
#include "av/net/log_url.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/log.h"
#include "base/names.h"

namespace VUMO::AV {

static constexpr char kTag[] = "StreamInfo";

// --- One URL ---

const std::string& UrlInfo::GetCurrentUrl() const {
    return protocol == kProtocolFlv && !redirectUrl.empty() ? redirectUrl : url;
}

LineInfo* UrlInfo::GetCurrentLine() {
    const bool hasLine = dwNextLineIndex > 0 && dwNextLineIndex <= lines.size();
    return hasLine ? &lines[dwNextLineIndex - 1] : nullptr;
}

IPInfo UrlInfo::GetNextLine() const {
    if (dwNextLineIndex == 0 || dwNextLineIndex >= lines.size()) return {};
    return lines[dwNextLineIndex];
}

uint32_t UrlInfo::AddLines(const std::vector<IPInfo>& ipInfos) {
    lines.clear();
    dwNextLineIndex = 0;
    for (const IPInfo& address : ipInfos) {
        TV_LOG(ESYSLOG_NOTICE, "\tadd line type: %s, ip: %s, port: %s", address.type.c_str(),
               address.ip.c_str(), address.port.c_str());
        lines.emplace_back(address);
    }
    TV_LOG(ESYSLOG_NOTICE, "\turl: %s, total line size: %d", LogUrl(url).c_str(),
           int(lines.size()));
    return uint32_t(lines.size());
}

bool UrlInfo::MoveToNextLine() {
    TV_LOG(ESYSLOG_NOTICE, "[UrlInfo::MoveToNextLine], dwNextLineIndex:%d, size:%d",
           int(dwNextLineIndex), int(lines.size()));
    if (dwNextLineIndex >= lines.size()) return false;
    LineInfo& line = lines[dwNextLineIndex++];
    line.pickTimeSec = time(nullptr);
    TV_LOG(ESYSLOG_NOTICE, "[UrlInfo::MoveToNextLine], get ip: %s", line.ip.c_str());
    return true;
}

// --- The record ---

void StreamInfo::Reset() {
    StreamInfo empty(channelIndex);
    empty.resolver = std::move(resolver);
    *this = std::move(empty);
}

void StreamInfo::AddUrls(const std::vector<ServerInfo>& serverInfos, ResourceType resourceType) {
    for (const ServerInfo& server : serverInfos) {
        if (server.protocol == kProtocolHls) {
            TV_LOG(ESYSLOG_NOTICE, "\tignore url: %s, not support hls", LogUrl(server.url).c_str());
            continue;
        }
        if (resourceType == kResourceRtc && server.protocol != kProtocolUdp) {
            TV_LOG(ESYSLOG_NOTICE, "\tignore url: %s, not support rtc %s",
                   LogUrl(server.url).c_str(), ProtocolTypeName(server.protocol));
            continue;
        }
        UrlInfo url;
        url.url = AppendUrlParams(server.url, params);
        url.resourceType = resourceType;
        url.protocol = server.protocol;
        url.resolveType = server.resolveType;
        url.isUltra = resourceType == kResourceRtc;
        TV_LOG(ESYSLOG_NOTICE, "\tadd url: %s, resourceType: %s, protocol: %s, resolveType: %s",
               LogUrl(url.url).c_str(), ResourceTypeName(resourceType),
               ProtocolTypeName(url.protocol), ResolveTypeName(url.resolveType));
        lstUrlInfo.push_back(std::move(url));
    }
}

void StreamInfo::LogResourceTypes(const std::vector<ResourceType>& types) {
    for (const ResourceType type : types)
        TV_LOG(ESYSLOG_NOTICE, "\tresource type:%s", ResourceTypeName(type));
}

void StreamInfo::AddUrlsInOrder(const std::vector<ServerInfo>& ultra,
                                const std::vector<ServerInfo>& cdn) {
    LogResourceTypes(resourceTypes);
    for (const ResourceType type : resourceTypes) AddUrls(type == kResourceRtc ? ultra : cdn, type);
}

std::string StreamInfo::GetFirstUrl() const {
    const auto found = std::find_if(lstUrlInfo.begin(), lstUrlInfo.end(),
                                    [](const UrlInfo& url) { return !url.isUltra; });
    return found == lstUrlInfo.end() ? "" : found->url;
}

std::string StreamInfo::GetFirstUltraUrl() const {
    const auto found = std::find_if(lstUrlInfo.begin(), lstUrlInfo.end(),
                                    [](const UrlInfo& url) { return url.isUltra; });
    return found == lstUrlInfo.end() ? "" : found->url;
}

uint32_t StreamInfo::GetLineCountOfUrl(const std::string& url) const {
    const auto found = std::find_if(lstUrlInfo.begin(), lstUrlInfo.end(),
                                    [&](const UrlInfo& info) { return info.url == url; });
    return found == lstUrlInfo.end() ? 0 : uint32_t(found->lines.size());
}

bool StreamInfo::IsLaunchDnsQuery() const {
    TV_LOG(ESYSLOG_NOTICE,
           "[StreamInfo::IsLaunchDnsQuery] chn: %d, bLaunchDispatchDnsQuery: %s, "
           "bLaunchCdnHttpDnsQuery: %s",
           channelIndex, BoolToString(bLaunchDispatchDnsQuery),
           BoolToString(bLaunchCdnHttpDnsQuery));
    return bLaunchDispatchDnsQuery || bLaunchCdnHttpDnsQuery;
}

UrlInfo* StreamInfo::GetCurrentUrlInfo() {
    const bool hasUrl = dwNextUrlIndex > 0 && dwNextUrlIndex <= lstUrlInfo.size();
    return hasUrl ? &lstUrlInfo[dwNextUrlIndex - 1] : nullptr;
}

LineInfo* StreamInfo::GetCurrentLine() {
    UrlInfo* url = GetCurrentUrlInfo();
    return url ? url->GetCurrentLine() : nullptr;
}

std::string StreamInfo::GetCurrentUrl() {
    const UrlInfo* url = GetCurrentUrlInfo();
    return url ? url->GetCurrentUrl() : "";
}

IPInfo StreamInfo::GetCurrentIPInfo() {
    const LineInfo* line = GetCurrentLine();
    if (!line) return {};
    return *line;
}

uint32_t StreamInfo::UpdateLine(const std::string& url, const std::string& type,
                                const std::vector<std::string>& ips,
                                const std::vector<std::string>& ports) {
    const auto found = std::find_if(lstUrlInfo.begin(), lstUrlInfo.end(), [&](const UrlInfo& info) {
        return info.url == url || (!url.empty() && info.redirectUrl == url);
    });
    if (found == lstUrlInfo.end()) {
        TV_LOG(ESYSLOG_ERROR, "[StreamInfo::UpdateLine], not find url: %s, lstUrlInfo size: %d",
               LogUrl(url).c_str(), int(lstUrlInfo.size()));
        return 0;
    }
    std::vector<IPInfo> lines;
    for (size_t i = 0; i < ips.size(); ++i)
        lines.push_back({type, ips[i], i < ports.size() ? ports[i] : ""});
    return found->AddLines(lines);
}

void StreamInfo::UpdateHTTPRedirectUrl(const std::string& oldUrl, const std::string& newUrl) {
    TV_LOG(ESYSLOG_NOTICE,
           "[StreamInfo::UpdateHTTPRedirectUrl], current index: %u, old: %s, new: %s",
           dwNextUrlIndex - 1, LogUrl(oldUrl).c_str(), LogUrl(newUrl).c_str());
    UrlInfo* url = GetCurrentUrlInfo();
    if (!url || url->url != oldUrl) return;
    url->redirectUrl = newUrl;
    TV_LOG(ESYSLOG_NOTICE, "[StreamInfo::UpdateHTTPRedirectUrl], old: %s, new: %s",
           LogUrl(oldUrl).c_str(), LogUrl(newUrl).c_str());
    // The redirect host may have no address; then no line is current.
    url->dwNextLineIndex = std::min(url->AddLines(resolver(newUrl)), 1u);
}

// --- The walk ---

UrlInfo* StreamInfo::MoveToNextUrl() {
    for (;;) {
        TV_LOG(ESYSLOG_NOTICE, "[StreamInfo::MoveToNextUrl], dwNextUrlIndex:%d, size:%d",
               int(dwNextUrlIndex), int(lstUrlInfo.size()));
        if (dwNextUrlIndex >= lstUrlInfo.size()) return nullptr;
        UrlInfo& url = lstUrlInfo[dwNextUrlIndex++];
        if (url.resolveType == kResolveLocalDns && url.lines.empty()) {
            TV_LOG(ESYSLOG_NOTICE, "[StreamInfo::MoveToNextUrl], resolve url: %s",
                   LogUrl(url.url).c_str());
            const std::vector<IPInfo> addresses = resolver(url.url);
            if (addresses.empty()) {
                TV_LOG(ESYSLOG_ERROR, "[StreamInfo::MoveToNextUrl], DNS error, try next");
                continue;
            }
            url.AddLines(addresses);
        }
        TV_LOG(ESYSLOG_NOTICE, "[StreamInfo::MoveToNextUrl], get url: %s", LogUrl(url.url).c_str());
        return &url;
    }
}

bool StreamInfo::MoveToNextLine() {
    const bool isFirstWalk = dwNextUrlIndex == 0;
    if (UrlInfo* url = GetCurrentUrlInfo(); url && url->isUltra && url->MoveToNextLine())
        return true;

    // Every URL remembers its own position, so going round takes one line of each in turn. From the
    // middle of the list a second round covers the URLs before the current one.
    const auto walk = [this](int rounds) {
        while (rounds > 0) {
            UrlInfo* url = MoveToNextUrl();
            if (!url) {
                dwNextUrlIndex = 0;
                --rounds;
            } else if (url->MoveToNextLine()) {
                return true;
            }
        }
        return false;
    };
    if (walk(isFirstWalk ? 1 : 2)) return true;
    // One restart a call: with "play_loop_retry" and no address anywhere it would never end.
    if (Restart() && walk(1)) return true;
    TV_LOG(ESYSLOG_NOTICE, "[StreamInfo::MoveToNextLine] NO LINE.");
    return false;
}

bool StreamInfo::Restart() {
    if (!isRestartAllowed && !GetSetting().playLoopRetry.Get()) return false;
    TV_LOG(ESYSLOG_NOTICE, "[StreamInfo::MoveToNextLine], no other line, try from the first one.");
    isRestartAllowed = false;
    dwNextUrlIndex = 0;
    for (UrlInfo& url : lstUrlInfo) {
        url.redirectUrl.clear();
        url.dwNextLineIndex = 0;
        if (!url.isUltra) url.lines.clear();  // resolved afresh when the walk reaches them
    }
    return !lstUrlInfo.empty();
}

// --- Play and publish ---

void PlayStreamInfo::Reset() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayStreamInfo::Reset] chn: %d", channelIndex);
    StreamInfo::Reset();
}

void PlayStreamInfo::AddUrlsByResourceType(const VumoLiveStream& playInfo) {
    AddUrlsInOrder(playInfo.ultraServers, playInfo.cdnServers);
}

void PublishStreamInfo::Reset() {
    TV_LOG(ESYSLOG_NOTICE, "[PublishStreamInfo::Reset] chn: %d", channelIndex);
    StreamInfo::Reset();
    publishInfo = {};
}

void PublishStreamInfo::SetPublishUrls(const AnchorPublishInfo& info) {
    publishInfo = info;
    AddUrlsInOrder(info.ultraServers, info.cdnServers);
}

const std::vector<ResourceType>& GetStrategyResourceTypes(int strategy) {
    // Never destroyed: plays may still try again while the process exits.
    static const auto& table = *new std::map<int, std::vector<ResourceType>>{
        {kCdnPrefer, {kResourceCdn, kResourceRtc}},
        {kRtcPrefer, {kResourceRtc, kResourceCdn}},
        {kCdnOnly, {kResourceCdn}},
        {kRtcOnly, {kResourceRtc}},
    };
    static const std::vector<ResourceType> none;
    const auto found = table.find(strategy);
    return found == table.end() ? none : found->second;
}

}  // namespace VUMO::AV
