// Dispatch tells which media servers serve a stream. On "mt".
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "av/settings/media_server.h"

namespace VUMO::AV {

// Which stream needs media servers.
struct DispatchDnsQueryInfo {
    std::string streamName;
    std::string customPushUrl;  // an application's own publish target; empty for plays
    std::string sourceUrl;      // the URL that the answer's lines belong to
    ResourceType resourceType = kResourceRtc;
    ProtocolType protocol = kProtocolUdp;
    bool useCache = false;  // the last answer will do
    bool isPull = true;
};

// Code 0 with at least one address is a usable answer; other codes are those of the HTTP request or
// of the answer.
using DispatchCallback = std::function<void(int code, const std::vector<std::string>& ips,
                                            const std::vector<std::string>& ports)>;

// False when no query could be made, else the callback comes once, later, on "mt".
bool LaunchDispatchQuery(const DispatchDnsQueryInfo& info, DispatchCallback callback);

}  // namespace VUMO::AV
