// The speed test of the service's servers: which ones are to be measured, and the report of what
// came out, which goes to the service whenever a test has ended. On "mt".
#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "av/settings/media_server.h"
#include "base/json.h"
#include "base/signal.h"

namespace VUMO::AV {

class SpeedTestServers : public has_slots {
public:
    using List = std::vector<std::pair<std::string, uint16_t>>;

    void Init();
    void Uninit();

    // The section of the initialisation data; what it doesn't name stays.
    void Update(const CVumoJson& init);
    void Forget();
    // These append; false: none are configured.
    bool GetIps(List& out) const;
    bool GetDomains(List& out) const;
    const std::vector<std::string>& Domains() const { return m_domains; }

private:
    void HandleSpeedTestDidComplete(bool success, const std::vector<PingServerResult>& results);

    std::vector<std::string> m_ips;
    std::vector<std::string> m_domains;
    uint16_t m_port = 0;
};

// Appends one object {"address": milliseconds} for each measured server, 18446744073709551615 for
// one without a connection. False, and nothing appended, for an empty list.
bool SpeedDetailToJson(rapidjson::Value& array, const std::vector<PingServerResult>& results,
                       rapidjson::Document::AllocatorType& allocator);

}  // namespace VUMO::AV
