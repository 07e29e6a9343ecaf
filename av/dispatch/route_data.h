// The route data of the service's configuration: which domains serve requests, and the addresses of
// domains. On "mt".
#pragma once

#include <memory>

#include "av/dispatch/local_dns_cache.h"
#include "base/json.h"

namespace VUMO::AV {

class RouteData {
public:
    explicit RouteData(LocalDNSCache& cache) : m_cache(cache) {}

    void LoadStored();
    void Fetch(const std::weak_ptr<char>& owner);

private:
    void Apply(const CVumoJson& route);

    LocalDNSCache& m_cache;
};

}  // namespace VUMO::AV
