// For the sources of CVumoDNS only.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "base/log.h"

namespace VUMO::AV {

// The service gives intervals in seconds; 49 days are the longest that a timer can take.
inline uint32_t TimerMs(uint32_t seconds) {
    return std::min(seconds, UINT32_MAX / 1000) * 1000;
}

// PEM text of one or more certificates, all of them of authorities.
bool IsCABundle(const std::string& pem);

}  // namespace VUMO::AV
