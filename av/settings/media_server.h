// Where media can be fetched from: the words in which the service's configuration, the settings,
// dispatch and the play and publish channels speak about it. Plain values, no thread.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace VUMO::AV {

// Unscoped, since their numbers travel in logs, statistics and the engine's calls.
enum ResourceType : int {
    kResourceCdn = 0,  // content delivery network
    kResourceRtc = 1,  // low-latency ("ultra") servers
};

enum ProtocolType : int {
    kProtocolUdp = 0,
    kProtocolRtmp = 1,
    kProtocolFlv = 2,
    kProtocolHls = 3,
    kProtocolWebrtc = 4,
};

// How the addresses of a URL are found.
enum ResolveType : int {
    kResolveDeprecated = 0,
    kResolveDispatch = 1,
    kResolveLocalDns = 2,
};

enum ResourceStrategy : int {
    kCdnPrefer = 0,
    kRtcPrefer = 1,
    kCdnOnly = 2,
    kRtcOnly = 3,
};

// One media server: a URL, or a template of one with placeholders in braces.
struct ServerInfo {
    std::string configId;
    std::string url;
    ResolveType resolveType = kResolveDeprecated;
    ProtocolType protocol = kProtocolUdp;

    bool operator==(const ServerInfo&) const = default;
};

// Where to ask for the media servers of one resource type and protocol, and the last answer.
struct DispatchInfo {
    std::string url;  // template
    bool reusable = false;
    std::vector<std::string> ips;
    std::vector<std::string> ports;
};

using DispatchTable = std::map<ResourceType, std::map<ProtocolType, DispatchInfo>>;

// One measured connection to a server of the speed test.
struct PingServerResult {
    static constexpr uint64_t kNotConnected = ~uint64_t{0};

    std::string ip;
    uint16_t port = 0;
    uint64_t beginMs = 0;  // wall clock; 0: the connect never started
    uint64_t endMs = kNotConnected;

    bool IsConnected() const { return endMs != kNotConnected; }
    // Enormous without a connection, so that such a server counts as the slowest.
    uint64_t ConsumedMs() const { return endMs - beginMs; }
};

}  // namespace VUMO::AV
