#include "room/room_answers.h"

#include <utility>

#include "av/net/http_center.h"

namespace VUMO::ROOM {

using AV::CVumoJson;

RoomAnswer ReadAnswer(int error, const std::string* body) {
    if (BASE::IsHttpClientError(error)) return {.result = error | kTransportError};
    if (error != 0) return {.result = error};
    if (!body || body->empty()) return {};
    // A proxy's page, or anything else that is no object, must not pass for a success.
    CVumoJson root;
    const size_t first = body->find_first_not_of(" \t\r\n");
    if (first == std::string::npos || (*body)[first] != '{' || !root.Parse(body->c_str()))
        return {.result = kUnreadableAnswer};
    uint32_t code = root["code"].GetUInt();
    if (code == 0) code = static_cast<uint32_t>(root["code"].GetInt());  // below 0: refused too
    return {.result = code ? static_cast<int>(code | kServiceError) : 0, .data = root["data"]};
}

RoomLoginRsp ReadLogin(const CVumoJson& data, uint64_t nowMs) {
    const CVumoJson anchor = data["anchor_info"];
    RoomLoginRsp rsp{
        .uid = data["id"].GetUInt64(),
        .tokenKey = data["token_key"].GetStdString(),
        .heartBeatMs = data["hb_interval"].GetInt(),
        .heartBeatTimeoutMs = data["hb_timeout"].GetInt(),
        .anchorUserID = anchor["anchor_id_name"].GetStdString(),
        .anchorUserName = anchor["anchor_nick_name"].GetStdString(),
        .anchorNumber = anchor["anchor_id"].GetUInt64(),
        .sessionID = data["session_id"].GetUInt64(),
        .roomID = data["room_id"].GetStdString(),
        .tvKey = data["tv_key"].GetStdString(),
        .vpKey = data["vp_key"].GetStdString(),
        .onlineCount = data["online_count"].GetInt(),
    };
    if (data.HasMember("ret_timestamp"))
        rsp.serverClockOffsetMs = static_cast<int64_t>(data["ret_timestamp"].GetUInt64() - nowMs);
    const CVumoJson servers = data["push_servers"];
    for (unsigned i = 0, count = servers.GetArraySize(); i < count; ++i) {
        std::string ip = servers[i]["push_ip"].GetStdString();
        const unsigned port = servers[i]["push_port"].GetUInt();
        if (!ip.empty() && port > 0 && port <= 0xFFFF)
            rsp.pushServers.push_back({std::move(ip), static_cast<uint16_t>(port)});
    }
    return rsp;
}

bool ReadList(const CVumoJson& json, const char* key, const char* seqKey, CVumoJson& list) {
    list = json[key];
    if (list.IsArray()) return true;
    return json.HasMember(seqKey) && (!list.IsValid() || list.IsNull());
}

}  // namespace VUMO::ROOM
