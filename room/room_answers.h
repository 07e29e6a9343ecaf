// Reads the answers of the room service. Plain functions from text to values: damaged, missing and
// wrongly typed members are left at their defaults, unusable list elements are skipped.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "kernel/module/push/push_client.h"
#include "kernel/module/push/room_records.h"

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

struct RoomLoginRsp {
    uint64_t uid = 0;
    std::vector<PushServer> pushServers;
    std::string tokenKey;
    int32_t heartBeatMs = 0;
    int32_t heartBeatTimeoutMs = 0;
    std::vector<StreamInfo> streams;
    int32_t streamSeq = 0;
    std::string anchorUserID;
    std::string anchorUserName;
    uint64_t anchorNumber = 0;
    uint64_t sessionID = 0;
    std::string roomID;
    std::string tvKey;
    std::string vpKey;
    int32_t onlineCount = 0;
    int64_t serverClockOffsetMs = 0;
    uint32_t bigimWindowMs = 0;
    uint32_t relayWindowMs = 0;
};
RoomLoginRsp ReadLogin(const AV::CVumoJson& data, uint64_t nowMs);

struct RoomHeartBeatRsp {
    uint32_t streamSeq = 0;
    uint32_t userSeq = 0;
    uint32_t onlineCount = 0;
    int32_t heartBeatMs = 0;
    int32_t heartBeatTimeoutMs = 0;
    uint32_t bigimWindowMs = 0;
    uint32_t relayWindowMs = 0;
    std::vector<std::pair<std::string, uint32_t>> reliableSeqs;  // by message type
};
RoomHeartBeatRsp ReadHeartBeat(const AV::CVumoJson& data);

struct StreamListRsp {
    std::string roomID;
    std::vector<StreamInfo> streams;
    int32_t streamSeq = 0;
};
// False: there is no list in it, which is not the same as an empty one.
bool ReadStreamList(const AV::CVumoJson& data, StreamListRsp& out);

struct UserListRsp {
    std::string roomID;
    std::vector<RoomUser> users;
    uint32_t lastIndex = 0;    // of the last user in this page
    uint32_t serverIndex = 0;  // of the last user that the service holds
    uint32_t userSeq = 0;
};
bool ReadUserList(const AV::CVumoJson& data, const std::string& anchorUserID, UserListRsp& out);

}  // namespace VUMO::ROOM
