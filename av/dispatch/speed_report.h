#pragma once

#include <rapidjson/document.h>

#include <vector>

#include "av/settings/media_server.h"

namespace VUMO::AV {

// Appends one object {"address": milliseconds} for each measured server, 18446744073709551615 for
// one without a connection. False, and nothing appended, for an empty list.
bool SpeedDetailToJson(rapidjson::Value& array, const std::vector<PingServerResult>& results,
                       rapidjson::Document::AllocatorType& allocator);

}  // namespace VUMO::AV
