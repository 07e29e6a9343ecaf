#include "room/room_show.h"

#include <algorithm>
#include <iterator>

#include "base/ids.h"
#include "base/log.h"
#include "kernel/module/datacollector/data_collector.h"
#include "room/public_records.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomShow";

VumoRoomShow::VumoRoomShow(Setting& setting, CVUMOTaskBase* roomTask)
    : m_setting(setting),
      m_callbackCenter(std::make_shared<CallbackCenter>()),
      m_roomClient(std::make_shared<VumoRoomClient>(setting, roomTask)) {}

VumoRoomShow::~VumoRoomShow() {
    m_callbackCenter->Uninit();
    m_roomClient->SetCallback(nullptr);
    m_roomClient->SetRoomInfo(nullptr);
}

bool VumoRoomShow::Init() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::Init]");
    m_roomInfo.Reset();
    m_state = State::LoggedOut;
    m_roomClient->Init();
    m_roomClient->SetCallback(this);
    m_roomClient->SetRoomInfo(&m_roomInfo);
    // Not the callback centre: the application may have registered before this runs.
    m_loginTask = 0;
    m_logoutPending = false;
    return true;
}

bool VumoRoomShow::Uninit() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::Uninit]");
    m_callbackCenter->Uninit();
    m_roomClient->SetCallback(nullptr);
    m_roomClient->Uninit();
    Reset();
    return true;
}

void VumoRoomShow::SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) {
    m_roomInfo.roomCreateFlag = audienceCreateRoom;
    m_roomInfo.userStateFlag = userStateUpdate;
}

void VumoRoomShow::Reset() {
    StopRoomHeartBeat();
    KillTimer(kNetworkLostTimer);
    m_state = State::LoggedOut;
    m_loginStep = LoginStep::None;
    m_roomInfo.Reset();
    m_isRelogin = false;
    m_loginAsked = false;
    m_hbFailCount = 0;
    m_loginTask = 0;

    m_streamList.clear();
    m_isQueryingStreamList = false;

    m_userSeq = 0;
    m_userSeqBeforeQuery = 0;
    m_fetchedUsers.clear();
    m_pendingUserUpdates.clear();
    m_isQueryingUserList = false;
    m_userListWanted = false;
}

void VumoRoomShow::OnTimer(unsigned id) {
    if (id == kHeartBeatTimer && m_state == State::LoggedIn) m_roomClient->HeartBeat();
    if (id == kNetworkLostTimer) OnNetworkLostTimer();
}

bool VumoRoomShow::LoginRoom(const std::string& userID, VumoRoomRole role,
                             const std::string& roomID, const std::string& roomName) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] roomId:%s, userId:%s, current state %d",
           roomID.c_str(), userID.c_str(), static_cast<int>(m_state));
    if (m_logoutPending) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoRoomShow::LoginRoom] called logout room, but http haven't respond yet");
        Reset();
    }
    const bool sameRoom = !m_roomInfo.session.roomID.empty() && m_roomInfo.session.roomID == roomID;
    if (m_state == State::LoggedIn) {
        if (sameRoom) {
            TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] current is login and roomId is same");
            const auto streams = MakeStreamInfoArray(m_streamList);
            m_callbackCenter->OnLoginRoom(0, roomID.c_str(), streams.data(), streams.size());
            return true;
        }
        LogoutRoom();
    }
    m_firstHeartBeat = true;
    if (!sameRoom) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] first Login");
        EndSession();
    } else if (m_state == State::LoggingIn) {
        m_loginAsked = true;  // the login or reconnection under way reports for this one too
        return true;
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] login the same room: %s", roomID.c_str());
    }
    KillTimer(kNetworkLostTimer);
    m_isRelogin = false;
    m_logoutPending = false;
    m_loginAsked = true;
    m_roomInfo.session.roomID = roomID;
    m_roomInfo.session.role = role;
    m_roomInfo.roomName = roomName;
    m_loginTask = NextGlobalSeq();
    AV::GetDataCollector().SetTaskStarted(m_loginTask, "LoginRoomTotal",
                                          {{"RoomName", roomName}, {"RoomId", roomID}});
    return SendLogin();
}

void VumoRoomShow::EndSession() {
    const std::string roomID = m_roomInfo.session.roomID;
    if (m_showCallback && !roomID.empty()) m_showCallback->OnLogoutRoom(roomID);
    Reset();
}

bool VumoRoomShow::SendLogin() {
    // Answers to the session before are dropped: nothing that waits for one may go on.
    m_isQueryingStreamList = false;
    if (m_isQueryingUserList) AbandonUserList();
    m_state = State::LoggingIn;
    m_loginStep = LoginStep::Http;
    return m_roomClient->LoginRoom(m_roomInfo.session.roomID, m_roomInfo.roomName);
}

void VumoRoomShow::ReportLoginFailure(int reloginCode, int loginCode) {
    const std::string roomID = m_roomInfo.session.roomID;
    if (m_isRelogin && !m_loginAsked) {
        m_callbackCenter->OnConnectState(kConnectDisconnected, reloginCode, roomID.c_str());
    } else {
        m_callbackCenter->OnLoginRoom(loginCode, roomID.c_str(), nullptr, 0u);
    }
}

void VumoRoomShow::SetLoginEvent(const char* name, AV::TaskMsg msg) {
    if (m_loginTask) AV::GetDataCollector().SetTaskEvent(m_loginTask, name, {std::move(msg)});
}

void VumoRoomShow::FinishLoginTask(int code, const char* text) {
    if (!m_loginTask) return;
    AV::GetDataCollector().SetTaskFinished(m_loginTask, code, text);
    AV::GetDataCollector().Upload(m_setting.GetUserID(), "");
    m_loginTask = 0;
}

void VumoRoomShow::OnLoginRoomResult(int code, RoomLoginRsp& rsp) {
    TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] errorCode %d interval %d, roomID %s userID %llu",
           code, rsp.heartBeatMs, rsp.roomID.c_str(), static_cast<unsigned long long>(rsp.uid));
    // Logged out meanwhile, or the network went away and its return logs in anew.
    if (m_roomInfo.session.roomID.empty() || m_logoutPending || m_loginStep != LoginStep::Http) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] Already logout");
        return;
    }
    if (!rsp.roomID.empty() && rsp.roomID != m_roomInfo.session.roomID) {
        TV_LOG(ESYSLOG_ERROR, "[OnLoginRoomResult] error, roomID: %s, current RoomID: %s",
               rsp.roomID.c_str(), m_roomInfo.session.roomID.c_str());
        // No other answer will come: the next login must ask again. Without one the application is
        // told in the end that the room is gone.
        m_state = State::LoggedOut;
        m_loginStep = LoginStep::None;
        SetTimer(m_roomInfo.session.heartBeatTimeoutMs, kNetworkLostTimer, true);
        return;
    }
    const auto fail = [this](int reloginCode, int loginCode, int taskCode, const char* text) {
        ReportLoginFailure(reloginCode, loginCode);
        FinishLoginTask(taskCode, text);
        EndSession();
    };
    if (code != 0) {
        SetLoginEvent("HttpLoginRoom", {"errcode", code});
        return fail(code | 0x10000, code, code, "error on HttpLoginRoom");
    }
    if (rsp.pushServers.empty() || rsp.tokenKey.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[OnLoginRoomResult] push servers: %zu, server key: %s",
               rsp.pushServers.size(), rsp.tokenKey.empty() ? "missing" : "given");
        SetLoginEvent("HttpLoginRoom", {"errcode", 1});
        return fail(0x10000 | kRoomNoPushServer, kRoomNoPushServer, 1,
                    "error on vecServers or serverKey");
    }
    SetLoginEvent("HttpLoginRoom", {"errcode", 0});
    StoreLogin(rsp);
    m_loginStep = LoginStep::Push;
    // May report the end of the push login before it returns.
    if (!m_showCallback ||
        !m_showCallback->OnLoginRoomShowResult(m_setting.GetUID(), rsp.pushServers, rsp.tokenKey,
                                               m_roomInfo.session.roomID, rsp.vpKey))
        fail(0x10000, kRoomPushRefused, 1, "error on calling OnLoginRoomShowResult");
}

void VumoRoomShow::StoreLogin(RoomLoginRsp& rsp) {
    RoomSession& session = m_roomInfo.session;
    if (rsp.uid) m_setting.SetUID(rsp.uid);
    if (rsp.heartBeatMs > 0) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] server set heartbeat interval:%d",
               rsp.heartBeatMs);
        session.heartBeatMs = rsp.heartBeatMs;
    }
    (m_isRelogin ? m_reloginStreamList : m_streamList) = std::move(rsp.streams);
    m_streamSeq = rsp.streamSeq;
    if (!rsp.anchorUserID.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] anchor userID %s", rsp.anchorUserID.c_str());
        session.anchorUserID = rsp.anchorUserID;
        session.anchorUserName = rsp.anchorUserName;
        session.anchorNumber = rsp.anchorNumber;
    }
    if (rsp.sessionID) session.sessionID = rsp.sessionID;
    if (!rsp.tvKey.empty()) session.tvKey = rsp.tvKey;
    if (!rsp.vpKey.empty()) session.vpKey = rsp.vpKey;
    session.onlineCount = rsp.onlineCount;
    session.serverClockOffsetMs = rsp.serverClockOffsetMs;
    session.bigimWindowMs = rsp.bigimWindowMs;
    session.relayWindowMs = rsp.relayWindowMs;
    if (rsp.heartBeatTimeoutMs > 0) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] server set heartbeat timeout:%d",
               rsp.heartBeatTimeoutMs);
        session.heartBeatTimeoutMs = rsp.heartBeatTimeoutMs;
    }
}

void VumoRoomShow::OnPushLogin(bool ok) {
    if (m_state != State::LoggingIn || m_loginStep != LoginStep::Push) {
        TV_LOG(ESYSLOG_NOTICE, "[OnPushLogin] Current State is not Logining");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnPushLogin] result %d", ok);
    m_loginStep = LoginStep::None;
    SetLoginEvent("TCPConnect", {"errcode", ok ? 0 : 1});
    FinishLoginTask(ok ? 0 : 1, ok ? "ok" : "error on TCPConnect");
    if (!ok) {
        ReportLoginFailure(kRoomPushFailed, kRoomPushFailed);
        return EndSession();
    }
    m_state = State::LoggedIn;
    StartRoomHeartBeat();
    if (m_isRelogin) ProcessReloginSuccess();
    if (m_loginAsked) ProcessLoginSuccess();
}

void VumoRoomShow::ProcessLoginSuccess() {
    m_loginAsked = false;
    m_isRelogin = true;
    const auto firstOwn = std::stable_partition(
        m_streamList.begin(), m_streamList.end(),
        [self = m_setting.GetUserID()](const StreamInfo& s) { return s.userID != self; });
    const std::vector<StreamInfo> own(std::make_move_iterator(firstOwn),
                                      std::make_move_iterator(m_streamList.end()));
    m_streamList.erase(firstOwn, m_streamList.end());
    for (size_t i = 0; i < own.size(); ++i)
        TV_LOG(ESYSLOG_NOTICE, "[ProcessLoginSuccess] current stream have self stream");

    const std::string roomID = m_roomInfo.session.roomID;
    const int onlineCount = m_roomInfo.session.onlineCount;
    TV_LOG(ESYSLOG_NOTICE, "[ProcessLoginSuccess] roomId %s, streamList %zu", roomID.c_str(),
           m_streamList.size());
    const auto streams = MakeStreamInfoArray(m_streamList);
    m_callbackCenter->OnLoginRoom(0, roomID.c_str(), streams.data(), streams.size());
    m_callbackCenter->OnUpdateOnlineCount(onlineCount, roomID.c_str());
    if (own.empty()) return;
    const auto ownStreams = MakeStreamInfoArray(own);
    m_callbackCenter->OnRecvSelfStreams(ownStreams.data(), ownStreams.size(), roomID.c_str());
}

void VumoRoomShow::ProcessReloginSuccess() {
    const std::string roomID = m_roomInfo.session.roomID;
    m_callbackCenter->OnConnectState(kConnectReconnected, 0, roomID.c_str());
    std::vector<StreamInfo> streams = std::exchange(m_reloginStreamList, {});
    StreamUpdateCallback(streams);
    TV_LOG(ESYSLOG_NOTICE, "[ProcessReloginSuccess] relogin roomId %s, streamList %zu",
           roomID.c_str(), m_streamList.size());
}

bool VumoRoomShow::LogoutRoom() {
    TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom] currentState: %d", static_cast<int>(m_state));
    if (m_state == State::LoggedOut) {
        TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom] already logout");
        Reset();  // a session that waits for the network must not come back
        return false;
    }
    m_roomClient->Logout(m_roomInfo.session.roomID, m_roomInfo.session.role);
    m_logoutPending = true;
    return true;
}

void VumoRoomShow::OnLogoutRoom(int code, const std::string& roomID) {
    if (!m_logoutPending) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoRoomShow::OnLogoutRoom] m_logoutSeq is zero. called another login");
        return;
    }
    m_callbackCenter->OnLogoutRoom(code, roomID.c_str());
    m_logoutPending = false;
    Reset();
}

}  // namespace VUMO::ROOM
