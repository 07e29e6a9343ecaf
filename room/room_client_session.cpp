// Login, logout, heartbeat and the two lists.
#include "base/log.h"
#include "base/time_util.h"
#include "room/room_client.h"
#include "room/room_json.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomClient";

void VumoRoomClient::AddConfigList(rapidjson::Document& document) const {
    auto& memory = document.GetAllocator();
    rapidjson::Value config(rapidjson::kObjectType);
    config.AddMember("room_create_flag", m_roomInfo && m_roomInfo->roomCreateFlag ? 1 : 0, memory);
    config.AddMember("user_state_flag", m_roomInfo && m_roomInfo->userStateFlag ? 1 : 0, memory);
    document.AddMember("config_list", config, memory);
}

bool VumoRoomClient::LoginRoom(const std::string& roomID, const std::string& roomName) {
    auto document = NewDocument();
    JsonAddTextIfAny(document, "room_name", roomName);
    AddConfigList(document);
    // The service expects it in every login, an empty one in the first.
    JsonAddStringMember(document, "tv_key", m_roomInfo ? m_roomInfo->session.tvKey : "");
    return Send({.path = "/tivora/login",
                 .name = "LoginRoom",
                 .statistics = "LoginRoomHttp",
                 .msgs = {{"RoomId", roomID}},
                 .latest = &m_loginNumber,
                 .staleText = "Error on Login seq",
                 .uploadStatistics = true},
                document, [this](uint32_t, const RoomAnswer& answer) {
                    TV_LOG(ESYSLOG_NOTICE, "[loginRoom] error: %u", answer.result);
                    RoomLoginRsp rsp;
                    if (answer.result == 0) rsp = ReadLogin(answer.data, GetCurrentTimeMs());
                    if (m_callback) m_callback->OnLoginRoomResult(answer.result, rsp);
                    return answer.result;
                });
}

bool VumoRoomClient::Logout(const std::string& roomID, int role) {
    auto document = NewDocument();
    AddConfigList(document);
    return Send({.path = "/tivora/logout",
                 .name = "Logout",
                 .statistics = "RoomLogout",
                 .msgs = {{"RoomId", roomID}, {"RoomRole", static_cast<uint32_t>(role)}},
                 .latest = &m_logoutNumber,
                 .staleText = "Error on logout seq",
                 .uploadStatistics = true},
                document, [this](uint32_t, const RoomAnswer& answer) {
                    const std::string room = answer.data["room_id"].GetStdString();
                    if (m_callback) m_callback->OnLogoutRoom(answer.result, room);
                    return answer.result;
                });
}

bool VumoRoomClient::HeartBeat() {
    auto document = NewDocument();
    if (m_roomInfo) JsonAddTextIfAny(document, "tv_key", m_roomInfo->session.tvKey);
    return Send({.path = "/tivora/hb",
                 .name = "HeartBeat",
                 .statistics = "HeartBeat",
                 .checkSession = true},
                document, [this](uint32_t, const RoomAnswer& answer) {
                    const std::string room = answer.data["room_id"].GetStdString();
                    if (m_callback)
                        m_callback->OnHeartBeat(answer.result, ReadHeartBeat(answer.data), room);
                    return answer.result;
                });
}

bool VumoRoomClient::GetCurrentStreamList() {
    auto document = NewDocument();
    JsonAddIntMember(document, "push_subcmd", 2004);
    return Send({.path = "/tivora/stream",
                 .name = "GetCurrentStreamList",
                 .statistics = "GetCurrentStreamList",
                 .latest = &m_streamListNumber,
                 .staleText = "Error on Stream seq",
                 .checkSession = true,
                 .uploadStatistics = true},
                document, [this](uint32_t, const RoomAnswer& answer) {
                    int result = answer.result;
                    StreamListRsp rsp;
                    if (result == 0 && !ReadStreamList(answer.data, rsp))
                        result = kUnreadableAnswer;
                    if (m_callback) m_callback->OnGetCurrentStreamList(result, rsp);
                    return result;
                });
}

bool VumoRoomClient::GetCurrentUserList(uint32_t index, bool timeAscending) {
    auto document = NewDocument();
    JsonAddIntMember(document, "user_index", index);
    JsonAddIntMember(document, "sort_type", timeAscending ? 1 : 0);
    return Send({.path = "/tivora/userlist",
                 .name = "GetCurrentUserList",
                 .statistics = "GetCurrentUserList",
                 .msgs = {{"CurrentIndex", index}, {"TimeAscend", timeAscending}},
                 .latest = &m_userListNumber,
                 .staleText = "Error on User seq",
                 .checkSession = true},
                document, [this, index](uint32_t, const RoomAnswer& answer) {
                    int result = answer.result;
                    UserListRsp rsp;
                    const std::string anchor = m_roomInfo ? m_roomInfo->session.anchorUserID : "";
                    if (result == 0 && !ReadUserList(answer.data, anchor, rsp))
                        result = kUnreadableAnswer;
                    if (m_callback) m_callback->OnGetCurrentUserList(result, index, rsp);
                    return result;
                });
}

}  // namespace VUMO::ROOM
