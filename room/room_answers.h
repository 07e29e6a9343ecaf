// Reads the answers of the room service. Plain functions from text to values: damaged, missing and
// wrongly typed members are left at their defaults, unusable list elements are skipped. The answers
// that only one feature gets are read there.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "kernel/module/push/push_connector.h"

namespace VUMO::ROOM {

// The service refused the request with this code, or its answer is no answer of the room service.
constexpr int kServiceError = 0x100000;
constexpr int kUnreadableAnswer = kServiceError | 1;
constexpr int kTransportError = 0x1000;

struct RoomAnswer {
    int result = 0;      // as the room's callbacks carry it
    AV::CVumoJson data;  // not valid without a body
};

// error as the HTTP centre gives it. An empty body with HTTP 200 is a success without data.
RoomAnswer ReadAnswer(int error, const std::string* body);

// What a login tells about the session.
struct RoomLoginRsp {
    uint64_t uid = 0;
    std::vector<PushServer> pushServers;
    std::string tokenKey;
    int32_t heartBeatMs = 0;
    int32_t heartBeatTimeoutMs = 0;
    std::string anchorUserID;
    std::string anchorUserName;
    uint64_t anchorNumber = 0;
    uint64_t sessionID = 0;
    std::string roomID;
    std::string tvKey;
    std::string vpKey;
    int32_t onlineCount = 0;
    int64_t serverClockOffsetMs = 0;
};
RoomLoginRsp ReadLogin(const AV::CVumoJson& data, uint64_t nowMs);

// The list under the key. One that is null or left out, while the service gives the number of its
// changes, is empty. False: there is no list, which says nothing about what was known.
bool ReadList(const AV::CVumoJson& json, const char* key, const char* seqKey, AV::CVumoJson& list);

}  // namespace VUMO::ROOM
