/*
 * Leads one room session through login, reconnection, logout and kick-out. A login has two steps:
 * an HTTP request, whose answer gives session data and push servers, and then the push login,
 * which ends in OnPushLogin(). Features such as streams, messages and heartbeat share m_room and
 * are told of each stage. Callbacks may log out or start another login, so code that goes on after
 * one compares a saved m_room.stay with the current value. Reset() raises that number and so cuts
 * off whatever still belongs to the former stay.
 */
#include "room/room_show.h"

#include <algorithm>
#include <utility>

#include "base/ids.h"
#include "base/log.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";

// For events without a duration: the task is started and finished at once under one number, with
// code 0, and uploaded right away.
void ReportTask(const char* type, const std::string& userID, std::vector<AV::TaskMsg> msgs) {
    auto& statistics = AV::GetDataCollector();
    const uint32_t seq = NextGlobalSeq();
    statistics.SetTaskStarted(seq, type, std::move(msgs));
    statistics.SetTaskFinished(seq, 0, "");
    statistics.Upload(userID, "");
}

}  // namespace

// m_room is built from what the callback centre and the request object point to, so those members
// must be initialised before it. It uses m_requests, since the parameter has been moved from by
// then.
VumoRoomShow::VumoRoomShow(Setting& setting, std::shared_ptr<IRoomRequests> requests,
                           std::function<uint32_t()> nextSendSeq)
    : m_callbackCenter(std::make_shared<CallbackCenter>()),
      m_requests(std::move(requests)),
      m_room{.setting = setting,
             .callbacks = *m_callbackCenter,
             .requests = *m_requests,
             .nextSendSeq = std::move(nextSendSeq),
             .onIllegalSession = [this] { OnIllegalSession(); }},
      m_setting(setting) {}

VumoRoomShow::~VumoRoomShow() {
    m_callbackCenter->Uninit();
    // The request object is shared and may live longer than this session, so it must not keep a
    // pointer to m_room.info.
    m_requests->SetRoomInfo(nullptr);
}

bool VumoRoomShow::Init() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::Init]");
    // Not the callback centre: the application may have registered before this runs.
    Reset();
    // Reset() leaves this flag alone, so it is cleared separately.
    m_room.isLeaving = false;
    m_requests->SetRoomInfo(&m_room.info);
    return true;
}

bool VumoRoomShow::Uninit() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::Uninit]");
    m_callbackCenter->Uninit();
    m_requests->SetRoomInfo(nullptr);
    Reset();
    return true;
}

void VumoRoomShow::SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) {
    m_room.info.roomCreateFlag = audienceCreateRoom;
    m_room.info.userStateFlag = userStateUpdate;
}

void VumoRoomShow::Reset() {
    KillTimer(kAllTimers);
    m_sessionRequests.GiveUpLogin();
    // Marks a new stay. A handler that saved 4 finds 5 here and knows that its session is over,
    // even if the same room has been entered again.
    ++m_room.stay;
    m_room.state = RoomState::LoggedOut;
    m_room.info.Reset();
    m_loginStep = LoginStep::None;
    m_isRelogin = false;
    m_loginAsked = false;
    m_loginTask = 0;
    for (RoomFeature* feature : m_room.features) feature->Reset();
}

void VumoRoomShow::EndSession() {
    // A copy, because the session's data is reset further down and the callback may already change
    // it.
    const std::string roomID = m_room.info.session.roomID;
    if (m_showCallback && !roomID.empty()) m_showCallback->OnLogoutRoom(roomID);
    // A logout is sent only when no login was given up, the session has a number and no logout is
    // under way already. It goes out ahead of Reset(), while the session it names is still there.
    if (!m_sessionRequests.GiveUpLogin() && m_room.info.session.sessionID && !m_room.isLeaving)
        m_sessionRequests.Logout();
    Reset();
}

void VumoRoomShow::OnTimer(unsigned id) {
    // A login that finished in time wins over a timer that fires late.
    if (id != kNetworkLostTimer || IsLoggedIn()) return;
    TV_LOG(ESYSLOG_NOTICE, "[OnTimer] network timeout, no logined, callback Disconnected");
    const std::string roomID = m_room.info.session.roomID;
    m_callbackCenter->OnConnectState(kConnectDisconnected, 0, roomID.c_str());
    EndSession();
}

// The numbers in the answer to a heartbeat show what is missing. Those of messages aren't in it.
void VumoRoomShow::OnPushMissed() {
    if (!IsLoggedIn()) return;
    messages.OnPushMissed();
    heartBeat.SendSoon();
}

void VumoRoomShow::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (!IsLoggedIn()) {
        TV_LOG(ESYSLOG_ERROR, "[CheckSafeCallback] current is not login");
        return;
    }
    // The first feature that accepts the push ends the search, so their order matters if two know
    // the same command.
    for (RoomFeature* feature : m_room.features)
        if (feature->OnPush(command, push)) return;
}

// --- Login ---

bool VumoRoomShow::LoginRoom(const std::string& userID, VumoRoomRole role,
                             const std::string& roomID, const std::string& roomName) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] roomId:%s, userId:%s, current state %d",
           roomID.c_str(), userID.c_str(), static_cast<int>(m_room.state));
    RoomSession& session = m_room.info.session;
    // The new login doesn't wait for the answer to the logout. Reset() raises the stay, so that
    // answer is ignored when it comes.
    if (m_room.isLeaving) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoRoomShow::LoginRoom] called logout room, but http haven't respond yet");
        Reset();
    }
    const bool sameRoom = !session.roomID.empty() && session.roomID == roomID;
    if (IsLoggedIn()) {
        if (sameRoom) {
            TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] current is login and roomId is same");
            // Nothing is sent for a room already entered; the application gets its success at
            // once, with the streams known now.
            const auto list = MakeStreamInfoArray(streams.GetList());
            m_callbackCenter->OnLoginRoom(0, roomID.c_str(), list.data(), unsigned(list.size()));
            return true;
        }
        // Sets isLeaving, so EndSession() below sends no second logout. The reset there also means
        // that the application isn't told of this logout's result.
        LogoutRoom();
    }
    if (!sameRoom) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] first Login");
        EndSession();
    } else if (m_room.state == RoomState::LoggingIn) {
        m_loginAsked = true;  // the login or reconnection under way reports for this one too
        return true;
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::LoginRoom] login the same room: %s", roomID.c_str());
    }
    // Otherwise the timer of an earlier network loss could fire during this login and end it.
    KillTimer(kNetworkLostTimer);
    // Makes this a first login for the reports: a failure goes to OnLoginRoom(), and success takes
    // the path of the login list.
    m_isRelogin = false;
    m_room.isLeaving = false;
    m_loginAsked = true;
    session.roomID = roomID;
    session.userID = userID;
    session.role = role;
    m_room.info.roomName = roomName;
    // This task spans both steps, HTTP and push; FinishLoginTask() ends it at the first failure or
    // when the push login is done.
    m_loginTask = NextGlobalSeq();
    AV::GetDataCollector().SetTaskStarted(m_loginTask, "LoginRoomTotal",
                                          {{"RoomName", roomName}, {"RoomId", roomID}});
    SendLogin();
    return true;
}

void VumoRoomShow::SendLogin() {
    // State and step are set before the request goes out, because OnLoginRoomResult() drops an
    // answer that doesn't find the step at Http. The network's return comes here directly, without
    // a new statistics task.
    m_room.state = RoomState::LoggingIn;
    m_loginStep = LoginStep::Http;
    for (RoomFeature* feature : m_room.features) feature->OnLoginSent();
    m_sessionRequests.Login([this](RoomAnswer& answer) { OnLoginRoomResult(answer); });
}

void VumoRoomShow::ReportLoginFailure(int reloginCode, int loginCode) {
    const std::string roomID = m_room.info.session.roomID;
    // A reconnection that the session began by itself is reported as a lost connection. Once the
    // application has asked for a login, it gets the answer to that call instead, even if a
    // reconnection was under way.
    if (m_isRelogin && !m_loginAsked) {
        m_callbackCenter->OnConnectState(kConnectDisconnected, reloginCode, roomID.c_str());
    } else {
        m_callbackCenter->OnLoginRoom(loginCode, roomID.c_str(), nullptr, 0u);
    }
}

void VumoRoomShow::SetLoginEvent(const char* name, std::vector<AV::TaskMsg> msgs) {
    // Zero means that no login is being measured. Events of the shared push connection also reach
    // sessions that aren't logging in, and end here.
    if (m_loginTask) AV::GetDataCollector().SetTaskEvent(m_loginTask, name, std::move(msgs));
}

void VumoRoomShow::FinishLoginTask(int code, const char* text) {
    if (!m_loginTask) return;
    AV::GetDataCollector().SetTaskFinished(m_loginTask, code, text);
    AV::GetDataCollector().Upload(m_setting.GetUserID(), "");
    m_loginTask = 0;
}

void VumoRoomShow::OnLoginRoomResult(RoomAnswer& answer) {
    const int code = answer.result;
    // The data is read only on success. After an error the response is a default one with an empty
    // room ID, so the check for a foreign room below passes it on to the error branch.
    const RoomLoginRsp rsp = code == 0 ? ReadLogin(answer.data, m_room.nowMs()) : RoomLoginRsp{};
    const std::string roomID = m_room.info.session.roomID;
    TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] errorCode %d interval %d, roomID %s userID %llu",
           code, rsp.heartBeatMs, rsp.roomID.c_str(), static_cast<unsigned long long>(rsp.uid));
    // The network went away, and its return logs in anew.
    if (m_loginStep != LoginStep::Http) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] Already logout");
        return;
    }
    if (!rsp.roomID.empty() && rsp.roomID != roomID) {
        TV_LOG(ESYSLOG_ERROR, "[OnLoginRoomResult] error, roomID: %s, current RoomID: %s",
               rsp.roomID.c_str(), roomID.c_str());
        // No other answer will come: the next login must ask again. Without one the application is
        // told in the end that the room is gone.
        m_room.state = RoomState::LoggedOut;
        m_loginStep = LoginStep::None;
        SetTimer(m_room.info.session.heartBeatTimeoutMs, kNetworkLostTimer, true);
        return;
    }
    // The order counts: the report needs the room ID and the relogin flags, which EndSession()
    // resets.
    const auto fail = [this](int reloginCode, int loginCode, int taskCode, const char* text) {
        ReportLoginFailure(reloginCode, loginCode);
        FinishLoginTask(taskCode, text);
        EndSession();
    };
    if (code != 0) {
        SetLoginEvent("HttpLoginRoom", {{"errcode", code}});
        // Reconnections get the code with bit 16 set. Error 5 is reported as 0x10005, that is
        // 65541, on a relogin and as plain 5 on a login.
        return fail(code | 0x10000, code, code, "error on HttpLoginRoom");
    }
    // An answer without servers or key counts as a failure despite its code 0, since the push
    // login can't be started without them.
    if (rsp.pushServers.empty() || rsp.tokenKey.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[OnLoginRoomResult] push servers: %zu, server key: %s",
               rsp.pushServers.size(), rsp.tokenKey.empty() ? "missing" : "given");
        SetLoginEvent("HttpLoginRoom", {{"errcode", 1}});
        return fail(0x10000 | kRoomNoPushServer, kRoomNoPushServer, 1,
                    "error on vecServers or serverKey");
    }
    SetLoginEvent("HttpLoginRoom", {{"errcode", 0}});
    StoreLogin(rsp);
    for (RoomFeature* feature : m_room.features) feature->OnLoginAnswer(answer.data);
    // Set before the call below, as OnPushLogin() ignores a result in any other step and the call
    // may deliver it at once.
    m_loginStep = LoginStep::Push;
    // May report the end of the push login before it returns.
    if (!m_showCallback ||
        !m_showCallback->OnLoginRoomShowResult(m_setting.GetUID(), rsp.pushServers, rsp.tokenKey,
                                               roomID, rsp.vpKey))
        fail(0x10000, kRoomPushRefused, 1, "error on calling OnLoginRoomShowResult");
}

void VumoRoomShow::StoreLogin(const RoomLoginRsp& rsp) {
    RoomSession& session = m_room.info.session;
    // Zero and empty fields mean that the answer brought nothing new, so a relogin keeps the
    // earlier values. A new user number goes to the session and to the shared settings together.
    if (rsp.uid) m_setting.SetUID(session.uid = rsp.uid);
    if (rsp.heartBeatMs > 0) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] server set heartbeat interval:%d",
               rsp.heartBeatMs);
        // Raised to the minimum if the service asks for less. The test for > 0 comes before the
        // cast, which would turn -1 into 4294967295.
        session.heartBeatMs = std::max(uint32_t(rsp.heartBeatMs), kMinHeartBeatMs);
    }
    if (rsp.heartBeatTimeoutMs > 0) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] server set heartbeat timeout:%d",
               rsp.heartBeatTimeoutMs);
        session.heartBeatTimeoutMs = uint32_t(rsp.heartBeatTimeoutMs);
    }
    // Name and number are replaced only along with the ID, so the three fields keep describing the
    // same user.
    if (!rsp.anchorUserID.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] anchor userID %s", rsp.anchorUserID.c_str());
        session.anchorUserID = rsp.anchorUserID;
        session.anchorUserName = rsp.anchorUserName;
        session.anchorNumber = rsp.anchorNumber;
    }
    if (rsp.sessionID) session.sessionID = rsp.sessionID;
    if (!rsp.tvKey.empty()) session.tvKey = rsp.tvKey;
    if (!rsp.vpKey.empty()) session.vpKey = rsp.vpKey;
    // Unlike the fields above, these two are overwritten by each login, also with 0.
    session.onlineCount = rsp.onlineCount;
    session.serverClockOffsetMs = rsp.serverClockOffsetMs;
}

void VumoRoomShow::OnPushLogin(bool ok) {
    if (m_room.state != RoomState::LoggingIn || m_loginStep != LoginStep::Push) {
        TV_LOG(ESYSLOG_NOTICE, "[OnPushLogin] Current State is not Logining");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnPushLogin] result %d", ok);
    // The push step is over from here on, so a repeated result is turned away by the check above.
    m_loginStep = LoginStep::None;
    SetLoginEvent("TCPConnect", {{"errcode", ok ? 0 : 1}});
    FinishLoginTask(ok ? 0 : 1, ok ? "ok" : "error on TCPConnect");
    if (!ok) {
        ReportLoginFailure(kRoomPushFailed, kRoomPushFailed);
        return EndSession();
    }
    m_room.state = RoomState::LoggedIn;
    heartBeat.Start();
    // Saved before the callbacks below, from which the application may leave this room or enter
    // another.
    const uint64_t stay = m_room.stay;
    StreamList own;
    if (m_isRelogin) {
        ProcessReloginSuccess();
    } else {
        own = streams.BeginWithLoginList();
        // The application logs in again to a room that the network took from it.
        if (ownStreams.IsPublishing()) ownStreams.Compare(std::exchange(own, {}));
    }
    // A callback has ended this stay; the features must not start on a session that is gone.
    if (stay != m_room.stay) return;
    for (RoomFeature* feature : m_room.features) feature->OnReady();
    if (m_loginAsked) ProcessLoginSuccess(own);
}

void VumoRoomShow::ProcessLoginSuccess(const StreamList& own) {
    m_loginAsked = false;
    // From now on a login that nobody asked for is a reconnection, until Reset() or LoginRoom()
    // clears the flag.
    m_isRelogin = true;
    const uint64_t stay = m_room.stay;
    // Room ID, count and streams are copied before the first callback, which may reset the session
    // they come from.
    const std::string roomID = m_room.info.session.roomID;
    const int onlineCount = m_room.info.session.onlineCount;
    const auto list = MakeStreamInfoArray(streams.GetList());
    if (!own.empty())
        TV_LOG(ESYSLOG_NOTICE, "[ProcessLoginSuccess] current stream have self stream");
    TV_LOG(ESYSLOG_NOTICE, "[ProcessLoginSuccess] roomId %s, streamList %d", roomID.c_str(),
           int(list.size()));
    m_callbackCenter->OnLoginRoom(0, roomID.c_str(), list.data(), unsigned(list.size()));
    if (stay == m_room.stay) m_callbackCenter->OnUpdateOnlineCount(onlineCount, roomID.c_str());
    // The stay is checked again after each callback, so a room left in the middle gets no further
    // news.
    if (stay != m_room.stay || own.empty()) return;
    // This local list hides the member ownStreams for the rest of the method.
    const auto ownStreams = MakeStreamInfoArray(own);
    m_callbackCenter->OnRecvSelfStreams(ownStreams.data(), unsigned(ownStreams.size()),
                                        roomID.c_str());
}

void VumoRoomShow::ProcessReloginSuccess() {
    const uint64_t stay = m_room.stay;
    const std::string roomID = m_room.info.session.roomID;
    // The application hears of the reconnection before it hears of changes in the streams.
    m_callbackCenter->OnConnectState(kConnectReconnected, 0, roomID.c_str());
    if (stay != m_room.stay) return;
    const StreamList own = streams.TakeOwnOfLoginList();
    if (!own.empty())
        TV_LOG(ESYSLOG_NOTICE, "[ProcessReloginSuccess] relogin current stream have self stream");
    // Called with an empty list too; just the log line above depends on there being own streams.
    ownStreams.Compare(own);
    streams.ReportLoginList();
    if (stay != m_room.stay) return;
    TV_LOG(ESYSLOG_NOTICE, "[ProcessReloginSuccess] relogin roomId %s, streamList %d",
           roomID.c_str(), int(streams.GetList().size()));
}

// --- Logout ---

bool VumoRoomShow::LogoutRoom(std::shared_ptr<void> token) {
    TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom] currentState: %d", static_cast<int>(m_room.state));
    // No request is sent here and OnLogoutRoom() isn't called; false tells the caller not to wait
    // for it.
    if (m_room.state == RoomState::LoggedOut) {
        TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom] already logout");
        Reset();  // a session that waits for the network must not come back
        return false;
    }
    // Until the answer comes this flag keeps EndSession() from sending a second logout, and lets
    // LoginRoom() drop this one.
    m_room.isLeaving = true;
    // The handler never uses the token. Capturing it keeps the object behind it alive for as long
    // as the handler exists.
    m_sessionRequests.Logout(
        [this, token = std::move(token), stay = m_room.stay](const RoomAnswer& answer) {
            if (stay != m_room.stay) {
                TV_LOG(ESYSLOG_NOTICE,
                       "[VumoRoomShow::OnLogoutRoom] m_logoutSeq is zero. called another login");
                return;
            }
            std::string roomID = answer.data["room_id"].GetStdString();
            // The answer may lack the room ID, for instance after an error; the session still has
            // it, as it is reset only afterwards.
            if (roomID.empty()) roomID = m_room.info.session.roomID;
            m_callbackCenter->OnLogoutRoom(answer.result, roomID.c_str());
            m_room.isLeaving = false;
            Reset();
        });
    return true;
}

// --- The network and the push connection ---

void VumoRoomShow::OnRoomLost(int error, int reported) {
    if (reported == kRoomPushRefused) m_sessionRequests.Logout();
    m_room.state = RoomState::LoggedOut;
    const std::string roomID = m_room.info.session.roomID;
    // Both listeners get the copied ID and are told before Reset(), which ends the stay.
    if (m_showCallback) m_showCallback->OnHeartBeatError(error, roomID);
    m_callbackCenter->OnConnectState(kConnectDisconnected, reported, roomID.c_str());
    Reset();
}

void VumoRoomShow::HandleNetTypeDidChange(int type) {
    TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] netwotk type: %d", type);
    if (type == kNetTypeUnknown) return;
    const std::string roomID = m_room.info.session.roomID;
    if (type == kNetTypeNone) {
        if (m_room.state == RoomState::LoggedOut) {
            TV_LOG(ESYSLOG_NOTICE,
                   "[HandleNetTypeDidChange] current room state is logouted, do nothing");
            return;
        }
        TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] start g_room_network_timmerid timer");
        // The session's data is kept, so the room can be entered again when the network returns.
        // If it isn't back within the heartbeat timeout, OnTimer() reports the room as lost.
        SetTimer(m_room.info.session.heartBeatTimeoutMs, kNetworkLostTimer, true);
        m_room.state = RoomState::LoggedOut;
        // Makes OnLoginRoomResult() ignore an answer to a login that was under way when the
        // network went.
        m_loginStep = LoginStep::None;
        heartBeat.Stop();
        m_callbackCenter->OnConnectState(kConnectNetworkLost, 0, roomID.c_str());
        return;
    }
    KillTimer(kNetworkLostTimer);
    heartBeat.Stop();
    // No room was entered, or its session has been reset, so there is nothing to return to.
    if (roomID.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] login room");
    // Also taken on a change between two networks, when the session was still logged in: it goes
    // through HTTP and push login again.
    SendLogin();
    m_callbackCenter->OnConnectState(kConnectReconnecting, 0, roomID.c_str());
}

void VumoRoomShow::OnPushReconnecting() {
    TV_LOG(ESYSLOG_NOTICE, "[OnPushDisconnect] TCP retry connecting");
    if (!IsLoggedIn()) return;
    // LoggingIn with the step None is how a push reconnection is told from a login of the
    // session's own, whose step is Http or Push.
    m_room.state = RoomState::LoggingIn;
    heartBeat.Stop();
    const std::string roomID = m_room.info.session.roomID;
    m_callbackCenter->OnConnectState(kConnectReconnecting, kRoomPushFailed, roomID.c_str());
}

void VumoRoomShow::OnPushReloginSuccess() {
    TV_LOG(ESYSLOG_NOTICE, "[OnPushReloginSuccess] TCP Relogin");
    // A login that joined the reconnection ends here; one whose answer is still to come asks for a
    // push login of its own.
    if (m_loginStep == LoginStep::Push) return OnPushLogin(true);
    // Leaves just the session that OnPushReconnecting() put into this state. With the step Http,
    // the answer still to come leads to a push login.
    if (m_room.state != RoomState::LoggingIn || m_loginStep == LoginStep::Http) return;
    m_room.state = RoomState::LoggedIn;
    heartBeat.BeginAnew();
    heartBeat.Send();
    for (RoomFeature* feature : m_room.features) feature->OnReady();
    const uint64_t stay = m_room.stay;
    const std::string roomID = m_room.info.session.roomID;
    m_callbackCenter->OnConnectState(kConnectReconnected, 0, roomID.c_str());
    // The application called LoginRoom() during the reconnection and now gets its answer. No new
    // login list has come, so there are no own streams to hand over.
    if (stay == m_room.stay && m_loginAsked) ProcessLoginSuccess({});
}

void VumoRoomShow::OnPushDisconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[OnPushDisconnect] TCP connect error");
    const std::string roomID = m_room.info.session.roomID;
    // The session was reset before its turn came, for example from another room's callback.
    if (roomID.empty()) return;
    // During a push login the loss is simply its failure, reported and cleaned up there.
    if (m_loginStep == LoginStep::Push) return OnPushLogin(false);
    ReportTask("PushDisconnect", m_setting.GetUserID(), {{"RoomId", roomID}});
    m_sessionRequests.Logout();
    // Set before the callback, so that a LogoutRoom() from inside it finds the room left already
    // and sends no second request.
    m_room.state = RoomState::LoggedOut;
    // Has to come before Reset(), which clears the flags that decide how the application is told.
    ReportLoginFailure(kRoomPushFailed, kRoomPushFailed);
    Reset();
}

void VumoRoomShow::OnDoPushInnerHandShake(bool ok) {
    SetLoginEvent("PushInnerHandShake", {{"result", ok ? "true" : "false"}});
}

void VumoRoomShow::OnDoPushInnerLogin(int error) {
    SetLoginEvent("PushInnerLogin", {{"login_error", error}});
}

void VumoRoomShow::OnDoPushInnerConnect(bool ok, const std::string& address) {
    SetLoginEvent("PushInnerConnect", {{"ip", address}, {"result", ok ? "true" : "false"}});
}

// --- Kick-out ---

void VumoRoomShow::OnIllegalSession() {
    if (m_room.isLeaving) return;  // ended by the logout, whose answer is still to come
    // Comes back as a kick-out, after which nothing of the session is left.
    const std::string roomID = m_room.info.session.roomID;
    if (m_showCallback && !roomID.empty())
        m_showCallback->OnSessionError(roomID, m_room.info.session.sessionID,
                                       m_setting.GetUserID());
}

bool VumoRoomShow::OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID, int reason) {
    const RoomSession& session = m_room.info.session;
    const auto shownID = static_cast<unsigned long long>(sessionID);
    if (!IsLoggedIn() || userID.empty()) return false;
    if (userID != m_setting.GetUserID()) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvKickoutMsg] userId %s", userID.c_str());
        return false;
    }
    // Number 0 means whatever session the user has. In session 7, a kick-out for 0 or 7 is obeyed,
    // while one for 5 belongs to another session and is ignored.
    if (sessionID != 0 && sessionID != session.sessionID) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvKickoutMsg] sessionId %llu, room Session %llu", shownID,
               static_cast<unsigned long long>(session.sessionID));
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvKickoutMsg] userId %s, sessionId %llu", userID.c_str(), shownID);
    // A copy, because session refers to data that a logout from inside the callback would reset.
    const std::string roomID = session.roomID;
    ReportTask("Kickout", userID,
               {{"RoomId", roomID}, {"id_name", userID}, {"kickout_reason", reason}});
    m_callbackCenter->OnKickOut(roomID.c_str(), static_cast<unsigned>(reason));
    Reset();
    // Tells RoomSessions to take the room out of its table. No logout is sent, as the service
    // ended the session itself.
    return true;
}

}  // namespace VUMO::ROOM
