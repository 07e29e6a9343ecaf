#include "room/room_answers.h"

#include "av/net/http_center.h"
#include "tivora/room_types.h"

namespace VUMO::ROOM {
namespace {

using AV::CVumoJson;

constexpr size_t kMaxStreamText = 511;
constexpr size_t kMaxUserID = 512;

bool HasLength(const std::string& text, size_t max) {
    return !text.empty() && text.size() <= max;
}

// The login answer tells the streams' versions. In a list they stay 0, older than any push.
enum class Versions { Read, Skip };

std::vector<StreamInfo> ReadStreams(const CVumoJson& list, Versions versions) {
    std::vector<StreamInfo> streams;
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const CVumoJson item = list[i];
        StreamInfo stream{
            .userID = item["id_name"].GetStdString(),
            .userName = item["nick_name"].GetStdString(),
            .streamID = item["stream_id"].GetStdString(),
            .streamGID = item["stream_sid"].GetStdString(),
            .extraInfo = item["extra_info"].GetStdString(),
            .title = item["title"].GetStdString(),
            .createTime = item["create_time"].GetUInt64(),
        };
        if (versions == Versions::Read) stream.version = item["stream_ver"].GetInt();
        if (HasLength(stream.userID, kMaxStreamText) && HasLength(stream.streamID, kMaxStreamText))
            streams.push_back(std::move(stream));
    }
    return streams;
}

}  // namespace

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
        .streams = ReadStreams(data["stream_info"], Versions::Read),
        .streamSeq = data["stream_seq"].GetInt(),
        .anchorUserID = anchor["anchor_id_name"].GetStdString(),
        .anchorUserName = anchor["anchor_nick_name"].GetStdString(),
        .anchorNumber = anchor["anchor_id"].GetUInt64(),
        .sessionID = data["session_id"].GetUInt64(),
        .roomID = data["room_id"].GetStdString(),
        .tvKey = data["tv_key"].GetStdString(),
        .vpKey = data["vp_key"].GetStdString(),
        .onlineCount = data["online_count"].GetInt(),
        .bigimWindowMs = data["bigim_time_window"].GetUInt(),
        .relayWindowMs = data["dati_time_window"].GetUInt(),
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

RoomHeartBeatRsp ReadHeartBeat(const CVumoJson& data) {
    RoomHeartBeatRsp rsp{
        .streamSeq = data["stream_seq"].GetUInt(),
        .userSeq = data["user_seq"].GetUInt(),
        .onlineCount = data["online_count"].GetUInt(),
        .heartBeatMs = data["hb_interval"].GetInt(),
        .heartBeatTimeoutMs = data["hb_timeout"].GetInt(),
        .bigimWindowMs = data["bigim_time_window"].GetUInt(),
        .relayWindowMs = data["dati_time_window"].GetUInt(),
    };
    const CVumoJson seqs = data["trans_seqs"];
    for (unsigned i = 0, count = seqs.GetArraySize(); i < count; ++i)
        rsp.reliableSeqs.emplace_back(seqs[i]["trans_type"].GetStdString(),
                                      seqs[i]["trnas_seq"].GetUInt());  // the service's spelling
    return rsp;
}

bool ReadStreamList(const CVumoJson& data, StreamListRsp& out) {
    out.roomID = data["room_id"].GetStdString();
    // The list is a JSON text of its own.
    const std::string message = data["push_message"].GetStdString();
    CVumoJson list;
    if (message.empty() || !list.Parse(message.c_str()) || !list["stream_info"].IsArray())
        return false;
    out.streams = ReadStreams(list["stream_info"], Versions::Skip);
    out.streamSeq = list["stream_seq"].GetInt();
    return true;
}

bool ReadUserList(const CVumoJson& data, const std::string& anchorUserID, UserListRsp& out) {
    out.roomID = data["room_id"].GetStdString();
    if (!data["user_list"].IsArray()) return false;
    out.lastIndex = data["ret_user_index"].GetUInt();
    out.serverIndex = data["server_user_index"].GetUInt();
    out.userSeq = data["server_user_seq"].GetUInt();
    const CVumoJson list = data["user_list"];
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const CVumoJson item = list[i];
        RoomUser user{.userID = item["id_name"].GetStdString(),
                      .userName = item["nick_name"].GetStdString(),
                      .updateFlag = kUserAdded};
        if (!HasLength(user.userID, kMaxUserID)) continue;
        if (item.HasMember("role")) {
            user.role = item["role"].GetInt();
        } else {
            user.role = user.userID == anchorUserID ? kRoleAnchor : kRoleAudience;
        }
        out.users.push_back(std::move(user));
    }
    return true;
}

}  // namespace VUMO::ROOM
