// The route data of the service's configuration: which domains serve requests, and the addresses of
// domains. Fetched once, but again and again every 10000 ms until they have come. On "mt".
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "av/dispatch/config_source.h"
#include "av/dispatch/local_dns_cache.h"
#include "base/json.h"
#include "base/timer.h"

namespace VUMO::AV {

class RouteData : private CVUMOTimer {
public:
    RouteData(ConfigSource& source, LocalDNSCache& cache) : m_source(source), m_cache(cache) {}

    void LoadStored();
    void Fetch(const std::weak_ptr<char>& owner);
    void Uninit();

    uint32_t retryMs = 10000;

private:
    void OnTimer(unsigned id) override;
    void Apply(const CVumoJson& route);

    ConfigSource& m_source;
    LocalDNSCache& m_cache;
    std::set<std::string> m_domains;  // whose addresses the cache has from here
    std::weak_ptr<char> m_owner;
};

}  // namespace VUMO::AV
