#include "room/room.h"

#include "base/log.h"
#include "room/room_impl.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomImpl";

static std::string OrEmpty(const char* text) {
    return text ? text : "";
}

CVumoRoom::CVumoRoom(VumoRoomImpl& module)
    : m_module(module), m_show(module.GetSetting(), module.GetTask()) {
    m_show.SetCallback(this);
    Post([this] { m_show.Init(); });
}

CVumoRoom::~CVumoRoom() {
    m_show.Uninit();
    m_show.SetCallback(nullptr);
    m_module.RemoveSession(&m_show);
}

bool CVumoRoom::Post(std::function<void()> job) {
    return BASE::CVumoQueueRunner::PostTask(&m_runner, std::move(job), m_module.GetTask()) != 0;
}

bool CVumoRoom::SetCallback(IVumoRoomCallback* callback) {
    const uint32_t seq = NextRequestSeq();
    void* const shown = callback;
    const auto log = [=](const char* format, auto... more) {
        vumolog_print(1, ESYSLOG_NOTICE, "QueueRunner", __LINE__, format, shown, more...);
    };
    log("[SetCallbackInner] %p, task seq: %u", seq);
    // Clearing must not wait: the application is about to destroy its callback. The numbers keep
    // what is still queued from undoing it.
    if (!callback || !m_module.GetTask()->IsRunning()) {
        m_show.GetCallbackCenter().SetCallbackInner(callback, seq);
        return true;
    }
    Post([=, this] {
        log("[SetCallbackInner] %p");
        m_show.GetCallbackCenter().SetCallbackInner(callback, seq);
    });
    log("[SetCallbackInner] %p, add task to mt");
    return true;
}

void CVumoRoom::SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) {
    Post([=, this] {
        TV_LOG(ESYSLOG_NOTICE, "[SetRoomConfig] audienceCreateRoom %d, userStateUpdate %d",
               audienceCreateRoom, userStateUpdate);
        m_show.SetRoomConfig(audienceCreateRoom, userStateUpdate);
    });
}

void CVumoRoom::SetCustomToken(const char* token) {
    Post([this, token = OrEmpty(token)] {
        TV_LOG(ESYSLOG_NOTICE, "[SetCustomToken] %zu", token.size());
        m_show.SetCustomToken(token);
    });
}

bool CVumoRoom::LoginRoom(const char* userID, const char* userName, VumoRoomRole role,
                          const char* roomID, const char* roomName) {
    TV_LOG(ESYSLOG_NOTICE, "[API::LoginRoom] userID:%s userName:%s, roomID:%s",
           OrEmpty(userID).c_str(), OrEmpty(userName).c_str(), OrEmpty(roomID).c_str());
    if (!userID || !userName || !roomID || !*userID || !*roomID) return false;
    return Post([this, userID = std::string(userID), userName = std::string(userName), role,
                 roomID = std::string(roomID), roomName = OrEmpty(roomName)] {
        TV_LOG(ESYSLOG_NOTICE, "[LoginRoom] userId %s, userName %s, role %d, roomId %s",
               userID.c_str(), userName.c_str(), role, roomID.c_str());
        m_module.GetSetting().SetUserID(userID);
        m_module.GetSetting().SetUserName(userName);
        m_show.LoginRoom(userID, role, roomID, roomName);
    });
}

bool CVumoRoom::LogoutRoom() {
    TV_LOG(ESYSLOG_NOTICE, "[API::LogoutRoom]");
    return Post([this] {
        TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom]");
        m_show.LogoutRoom();
        m_module.RemoveRoom(m_roomID, &m_show, true);
        m_roomID.clear();
    });
}

bool CVumoRoom::GetCurrentStreamList() {
    return Post([this] {
        TV_LOG(ESYSLOG_NOTICE, "[GetCurrentStreamList]");
        m_show.GetCurrentStreamList();
    });
}

bool CVumoRoom::GetUserList() {
    TV_LOG(ESYSLOG_NOTICE, "[API::GetUserList]");
    return Post([this] {
        TV_LOG(ESYSLOG_NOTICE, "[GetUserList]");
        m_show.GetServerUserList();
    });
}

bool CVumoRoom::GetLatestUserList() {
    TV_LOG(ESYSLOG_NOTICE, "[API::GetLatestUserList]");
    return Post([this] {
        TV_LOG(ESYSLOG_NOTICE, "[GetLatestUserList");
        m_show.GetServerLatestUserList();
    });
}

bool CVumoRoom::OnLoginRoomShowResult(uint64_t uid, const std::vector<PushServer>& servers,
                                      const std::string& key, const std::string& roomID,
                                      const std::string& token) {
    m_roomID = roomID;
    m_module.UpdateRoomInfo(roomID, &m_show);
    return m_module.PushClientLogin(uid, servers, key, roomID, token);
}

bool CVumoRoom::OnHeartBeatError(int error, const std::string& roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoRoom::OnHeartBeatError] errorCode %d, roomID %s", error,
           roomID.c_str());
    if (!roomID.empty()) m_module.RemoveRoom(roomID, &m_show, true);
    return true;
}

bool CVumoRoom::OnSessionError(const std::string& roomID, uint64_t sessionID,
                               const std::string& userID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoRoom::OnSessionError] roomID %s", roomID.c_str());
    if (!roomID.empty())
        m_module.KickOut(m_show, userID, sessionID, roomID, kKickoutSessionRejected);
    return true;
}

bool CVumoRoom::OnLogoutRoom(const std::string& roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoRoom::OnLogoutRoom] roomID %s", roomID.c_str());
    if (!roomID.empty()) m_module.RemoveRoom(roomID, &m_show, true);
    return true;
}

}  // namespace VUMO::ROOM
