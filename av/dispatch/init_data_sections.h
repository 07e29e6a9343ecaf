// Puts initialisation data into force, section by section. On "mt".
#pragma once

#include "base/json.h"

namespace VUMO::AV {

class HttpDns;
class LocalDNSCache;
class SpeedTestServers;

inline constexpr int kNoMediaNetwork = -1001;
inline constexpr int kBadDomain = -1002;

// Who learns of the data beside the settings.
struct InitDataTargets {
    LocalDNSCache& cache;
    HttpDns& httpDns;
    SpeedTestServers& speedTest;
};

// 0, or why they were refused: one of the errors above.
int ApplyInitData(const CVumoJson& init, const InitDataTargets& targets);
// Takes back what earlier ones have set, so that the next aren't mixed with them.
void ForgetInitData(const InitDataTargets& targets);

}  // namespace VUMO::AV
