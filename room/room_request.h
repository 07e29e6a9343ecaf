// The parts that every request to the room service has in common.
#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <string>
#include <vector>

#include "av/net/http_client.h"
#include "kernel/module/push/setting.h"
#include "room/room_info.h"

namespace VUMO::ROOM {

// Who asks, with the proof that he holds the application's signature.
void AddRoomCommonHeader(rapidjson::Document& document, const Setting& setting,
                         const std::string& sessionSecret, const std::string& customToken,
                         uint32_t seq);
// In which room and session he asks.
void AddSessionHeader(rapidjson::Document& document, const Setting& setting, const RoomInfo& room);

// Each one carries a new number.
std::string BuildRoomUserAgent(const Setting& setting);

// Prepares a POST to the path at the first base URL that has an address. Resolves names: on "hc".
bool HttpUploadMultiUrl(const BASE::HttpClientPtr& client, const std::vector<std::string>& baseUrls,
                        const std::string& path, const std::string& body, bool isJson,
                        const std::string& userAgent);

}  // namespace VUMO::ROOM
