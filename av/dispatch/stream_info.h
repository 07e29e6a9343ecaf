// Where the stream of one channel can be reached: its URLs in the order of trial, the address lines
// of each, and which of them is being tried. The channel owns one record and uses it on "mt" only.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "av/dispatch/live_stream.h"
#include "av/settings/media_server.h"

namespace VUMO::AV {

struct IPInfo {
    std::string type;  // where the address came from: "local_dns", "ultra_src", "http_dns"
    std::string ip;
    std::string port;  // may be empty

    bool operator==(const IPInfo&) const = default;
};

struct LineInfo : IPInfo {
    LineInfo() = default;
    explicit LineInfo(const IPInfo& address) : IPInfo(address) {}

    int64_t aliveTimeSec = 0;    // last known playing
    bool hasBeenViable = false;  // has played at least once
    int64_t pickTimeSec = 0;     // taken by the walk
    uint32_t failCount = 0;
};

struct UrlInfo {
    std::string url;
    std::string redirectUrl;  // where an HTTP redirect led to
    ResourceType resourceType = kResourceCdn;
    ProtocolType protocol = kProtocolUdp;
    ResolveType resolveType = kResolveDeprecated;
    std::vector<LineInfo> lines;
    uint32_t dwNextLineIndex = 0;  // lines taken; the last one taken is the current line
    bool isUltra = false;          // low-latency: its lines are used up before the next URL

    const std::string& GetCurrentUrl() const;
    LineInfo* GetCurrentLine();
    // The line after the current one, without taking it. Empty when there is none.
    IPInfo GetNextLine() const;

    // Replaces the lines; none is taken afterwards. Answers their number.
    uint32_t AddLines(const std::vector<IPInfo>& ipInfos);
    bool MoveToNextLine();
};

class StreamInfo {
public:
    using Resolver = std::function<std::vector<IPInfo>(const std::string& url)>;

    explicit StreamInfo(int channelIndex = 0) : channelIndex(channelIndex) {}
    virtual ~StreamInfo() = default;

    // Back to an empty record; channel index and resolver stay.
    virtual void Reset();

    // Appends the usable ones. HLS is none, nor is anything but UDP of the rtc servers.
    void AddUrls(const std::vector<ServerInfo>& serverInfos, ResourceType resourceType);

    std::string GetFirstUrl() const;  // the first that isn't ultra
    std::string GetFirstUltraUrl() const;
    uint32_t GetLineCountOfUrl(const std::string& url) const;
    // Every line has its port.
    uint32_t GetPortCountOfUrl(const std::string& url) const { return GetLineCountOfUrl(url); }

    // An answer with addresses is still awaited.
    bool IsLaunchDnsQuery() const;

    // The pointers hold until the record changes; null without a current URL or line.
    UrlInfo* GetCurrentUrlInfo();
    LineInfo* GetCurrentLine();
    std::string GetCurrentUrl();
    IPInfo GetCurrentIPInfo();

    // Replaces the lines of the URL that has this text. Answers their number, 0 for an unknown URL.
    uint32_t UpdateLine(const std::string& url, const std::string& type,
                        const std::vector<std::string>& ips, const std::vector<std::string>& ports);
    // The current URL was redirected: the first address of the new host becomes the current line.
    void UpdateHTTPRedirectUrl(const std::string& oldUrl, const std::string& newUrl);

    UrlInfo* MoveToNextUrl();
    // Takes the next line to try: the first of every URL in turn, then the second of each. When all
    // are used up it starts again, if that is allowed. False: there is no line left.
    bool MoveToNextLine();

    int channelIndex;
    std::string streamId;
    std::string params;  // appended to every URL added
    std::string engineUrl;
    std::vector<ResourceType> resourceTypes;
    std::vector<UrlInfo> lstUrlInfo;
    uint32_t dwNextUrlIndex = 0;    // position of the current URL, counted from 1; 0: none
    bool isRestartAllowed = false;  // the stream has played: the walk may start again once
    bool bHasNotifyStarted = false;
    bool bLaunchDispatchDnsQuery = false;  // under way
    bool bLaunchCdnHttpDnsQuery = false;
    uint32_t eventSeq = 0;
    uint32_t veSeq = 0;
    uint32_t engineFailCount = 0;
    uint32_t PlayDenyRetryCount = 0;
    uint32_t lastPlaySuccessTime = 0;  // seconds

    // CVumoDNS::GetLocalDnsIPInfoOfUrl; installed by the channel at construction, kept by Reset().
    Resolver resolver;

protected:
    void AddUrlsInOrder(const std::vector<ServerInfo>& ultra, const std::vector<ServerInfo>& cdn);
    static void LogResourceTypes(const std::vector<ResourceType>& types);

private:
    // False: no restart is permitted, or there is no URL.
    bool Restart();
};

class PlayStreamInfo : public StreamInfo {
public:
    using StreamInfo::StreamInfo;
    void Reset() override;
    void AddUrlsByResourceType(const VumoLiveStream& playInfo);

    int sourceKind = kStreamSingle;  // StreamKind; not touched by Reset()
};

class PublishStreamInfo : public StreamInfo {
public:
    using StreamInfo::StreamInfo;
    void Reset() override;
    void SetPublishUrls(const AnchorPublishInfo& publishInfo);

    AnchorPublishInfo publishInfo;
};

// The resource types that a strategy uses, in order. Empty for an unknown one.
const std::vector<ResourceType>& GetStrategyResourceTypes(int strategy);

}  // namespace VUMO::AV
