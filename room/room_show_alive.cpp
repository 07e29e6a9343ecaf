// What keeps a session: heartbeat, return of the network, reconnected pushes. And what ends it.
#include "base/ids.h"
#include "base/log.h"
#include "kernel/module/datacollector/data_collector.h"
#include "room/room_show.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";

// The service's codes.
constexpr int kLoginAgain = 0x1007D1;
// A heartbeat answered with this code ends the session at once, without the retries that other
// errors get.
constexpr int kNotInRoom = 0x100069;
// Recognised in CheckSafeCallback, so the answer is dropped there and is not counted as a failed
// heartbeat.
constexpr int kIllegalSession = 0x10008D;

// Records something that has already happened: the task is started and finished under one sequence
// number in the same call, always with code 0, so the details travel only in msgs.
void ReportTask(const char* type, const std::string& userID, std::vector<AV::TaskMsg> msgs) {
    auto& statistics = AV::GetDataCollector();
    const uint32_t seq = NextGlobalSeq();
    statistics.SetTaskStarted(seq, type, std::move(msgs));
    statistics.SetTaskFinished(seq, 0, "");
    statistics.Upload(userID, "");
}

}  // namespace

// The flag picks both the delay and the kind of timer: a single shot for the first heartbeat, a
// repeating one at the session's interval afterwards. Set or clear m_firstHeartBeat before
// calling.
void VumoRoomShow::StartRoomHeartBeat() {
    const uint32_t ms = m_firstHeartBeat ? kFirstHeartBeatMs : m_roomInfo.session.heartBeatMs;
    TV_LOG(ESYSLOG_NOTICE, "[StartRoomHeartBeat] time %u", ms);
    SetTimer(ms, kHeartBeatTimer, m_firstHeartBeat);
}

void VumoRoomShow::StopRoomHeartBeat() {
    TV_LOG(ESYSLOG_NOTICE, "[StopRoomHeartBeat]");
    KillTimer(kHeartBeatTimer);
}

// An answer counts only while fully logged in, so one that arrives during a reconnection is
// refused too. An empty roomID skips the comparison of rooms, which OnRecvKickoutMsg uses.
bool VumoRoomShow::CheckSafeCallback(const std::string& roomID) const {
    if (m_state != State::LoggedIn) {
        TV_LOG(ESYSLOG_ERROR, "[CheckSafeCallback] current is not login");
        return false;
    }
    if (!roomID.empty() && roomID != m_roomInfo.session.roomID) {
        TV_LOG(ESYSLOG_ERROR, "[CheckSafeCallback] roomId is not equal");
        return false;
    }
    return true;
}

// The room is compared before the code is looked at, so a late answer for another room cannot end
// the current session. False therefore covers both a stale answer and an illegal session; callers
// that must tell them apart look at the state afterwards.
bool VumoRoomShow::CheckSafeCallback(const std::string& roomID, int code) {
    if (!CheckSafeCallback(roomID)) return false;
    if (code != kIllegalSession) return true;
    TV_LOG(ESYSLOG_ERROR, "[CheckSafeCallback] illegal session");
    if (m_logoutPending) return false;  // ended by the logout, whose answer is still to come
    // Comes back as a kick-out, after which nothing of the session is left.
    const std::string room = m_roomInfo.session.roomID;
    if (m_showCallback && !room.empty())
        m_showCallback->OnSessionError(room, m_roomInfo.session.sessionID, m_setting.GetUserID());
    return false;
}

// Failures count only in a row, since a good answer sets the count back to 0.
void VumoRoomShow::OnHeartBeat(int code, const RoomHeartBeatRsp& rsp, const std::string& roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] %d", code);
    if (m_logoutPending) return;  // the service may have forgotten the session already
    if (!CheckSafeCallback(roomID, code)) {
        // Still logged in means the refused answer did not end the session. The single first
        // heartbeat has been used up by then, so without this no further one would be scheduled.
        if (IsLoggedIn()) RepeatHeartBeat();
        return;
    }
    if (code != 0) return HandleHeartBeatError(code);
    m_hbFailCount = 0;
    ApplyHeartBeat(rsp);
}

// The first one is sent alone. Once answered, however it went, the others follow at the session's
// interval: failures are counted, and some within seconds must not end the session.
void VumoRoomShow::RepeatHeartBeat() {
    if (!m_firstHeartBeat) return;
    m_firstHeartBeat = false;
    StopRoomHeartBeat();
    StartRoomHeartBeat();
}

// Three outcomes: log in again, end at once, or count. With a limit of 3, the first two failures
// would let the heartbeat go on and the third would log out and end the session.
void VumoRoomShow::HandleHeartBeatError(int code) {
    if (code == kLoginAgain) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] require to relogin, errorcode: %d", code);
        StopRoomHeartBeat();
        m_hbFailCount = 0;
        SendLogin();
        return;
    }
    if (code == kNotInRoom) return EndByHeartBeat(code, kRoomNotLoggedIn);
    if (++m_hbFailCount < kMaxHeartBeatFailures) return RepeatHeartBeat();
    TV_LOG(ESYSLOG_ERROR, "[OnHeartBeat] try %d times, still failed", m_hbFailCount);
    m_roomClient->Logout(m_roomInfo.session.roomID, m_roomInfo.session.role);
    EndByHeartBeat(code, kRoomPushRefused);
}

// error is the service's code, reported the one that goes out with the connection state. The state
// changes before the callbacks, so that they already see a logged-out room, and the room's name is
// copied because they may end the session.
void VumoRoomShow::EndByHeartBeat(int error, int reported) {
    StopRoomHeartBeat();
    m_state = State::LoggedOut;
    const std::string roomID = m_roomInfo.session.roomID;
    if (m_showCallback) m_showCallback->OnHeartBeatError(error, roomID);
    m_callbackCenter->OnConnectState(kConnectDisconnected, reported, roomID.c_str());
    Reset();
}

void VumoRoomShow::ApplyHeartBeat(const RoomHeartBeatRsp& rsp) {
    RoomSession& session = m_roomInfo.session;
    // Comes before the interval is compared: it clears m_firstHeartBeat, so a restart below uses
    // the session's interval and not the first delay.
    RepeatHeartBeat();
    TV_LOG(ESYSLOG_NOTICE,
           "[OnHeartBeat] streamSeq: %u, userSeq: %u, onlineCount: %u, hb interval: %d",
           rsp.streamSeq, rsp.userSeq, rsp.onlineCount, rsp.heartBeatMs);
    // Zero or less means nothing new was told. The sign is tested before the cast, as -1 would
    // otherwise become 4294967295 and pass for a new value.
    const auto differs = [](int32_t told, uint32_t current) {
        return told > 0 && static_cast<uint32_t>(told) != current;
    };
    if (differs(rsp.heartBeatMs, session.heartBeatMs)) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] Change HeartBeat Interval, old: %u, new: %d",
               session.heartBeatMs, rsp.heartBeatMs);
        session.heartBeatMs = rsp.heartBeatMs;
        // A running timer keeps its old period. Going from 10000 to 30000, it has to be stopped
        // and started again to fire every 30 seconds.
        StopRoomHeartBeat();
        StartRoomHeartBeat();
    }
    if (differs(rsp.heartBeatTimeoutMs, session.heartBeatTimeoutMs)) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] server update heartbeat timeout, old: %u, new: %d",
               session.heartBeatTimeoutMs, rsp.heartBeatTimeoutMs);
        session.heartBeatTimeoutMs = rsp.heartBeatTimeoutMs;
    }
    session.bigimWindowMs = rsp.bigimWindowMs;
    session.relayWindowMs = rsp.relayWindowMs;
    session.onlineCount = static_cast<int>(rsp.onlineCount);
    if (rsp.onlineCount != 0)
        m_callbackCenter->OnUpdateOnlineCount(session.onlineCount, session.roomID.c_str());

    // A push was missed: ask for the whole list.
    const int streamSeq = static_cast<int>(rsp.streamSeq);
    // Any difference counts, not just a higher number: with 7 here, both 9 and 5 from the service
    // fetch the list. While a query is under way no second one is sent.
    if (streamSeq != 0 && streamSeq != m_streamSeq && !m_isQueryingStreamList) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] request seq %d, current seq %d", m_streamSeq,
               streamSeq);
        GetServerStreamList();
    }
    const int userSeq = static_cast<int>(rsp.userSeq);
    // Unlike with the streams, the number held here must not be 0, so nothing is fetched before a
    // first one is known.
    if (m_userListWanted && m_roomInfo.userStateFlag && m_userSeq != 0 && m_userSeq != userSeq &&
        !m_isQueryingUserList) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] user seq %d, current seq %d", m_userSeq, userSeq);
        GetServerUserList();
    }
    // RaiseReliableSeq runs for every entry, even one with 0; only the fetch is skipped for that.
    for (const auto& [type, seq] : rsp.reliableSeqs)
        if (m_roomInfo.RaiseReliableSeq(type, seq) && seq != 0) GetReliableMessage(type, seq, 0);
}

// Losing the network logs the room out locally but keeps its name, and that name is what lets the
// session be resumed. Any other known type logs in again, even if no loss was reported before.
void VumoRoomShow::HandleNetTypeDidChange(int type) {
    TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] netwotk type: %d", type);
    if (type == kNetTypeUnknown) return;
    const std::string roomID = m_roomInfo.session.roomID;
    if (type == kNetTypeNone) {
        // A repeated report of the loss ends here, so it cannot restart the timer and put off the
        // disconnection.
        if (m_state == State::LoggedOut) {
            TV_LOG(ESYSLOG_NOTICE,
                   "[HandleNetTypeDidChange] current room state is logouted, do nothing");
            return;
        }
        TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] start g_room_network_timmerid timer");
        SetTimer(m_roomInfo.session.heartBeatTimeoutMs, kNetworkLostTimer, true);
        m_state = State::LoggedOut;
        m_loginStep = LoginStep::None;
        StopRoomHeartBeat();
        m_callbackCenter->OnConnectState(kConnectNetworkLost, 0, roomID.c_str());
        return;
    }
    KillTimer(kNetworkLostTimer);
    StopRoomHeartBeat();
    if (roomID.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] login room");
    SendLogin();
    m_callbackCenter->OnConnectState(kConnectReconnecting, 0, roomID.c_str());
}

// A login still under way does not count as a return: only LoggedIn keeps the session.
void VumoRoomShow::OnNetworkLostTimer() {
    if (m_state == State::LoggedIn) return;
    TV_LOG(ESYSLOG_NOTICE, "[OnTimer] network timeout, no logined, callback Disconnected");
    const std::string roomID = m_roomInfo.session.roomID;
    m_callbackCenter->OnConnectState(kConnectDisconnected, 0, roomID.c_str());
    EndSession();
}

void VumoRoomShow::OnPushReconnecting() {
    TV_LOG(ESYSLOG_NOTICE, "[OnPushDisconnect] TCP retry connecting");
    if (m_state != State::LoggedIn) return;
    // Leaving LoggedIn also makes CheckSafeCallback refuse heartbeat answers still on their way,
    // so these are not counted as failures.
    m_state = State::LoggingIn;
    StopRoomHeartBeat();
    const std::string roomID = m_roomInfo.session.roomID;
    m_callbackCenter->OnConnectState(kConnectReconnecting, kRoomPushFailed, roomID.c_str());
}

void VumoRoomShow::OnPushReloginSuccess() {
    TV_LOG(ESYSLOG_NOTICE, "[OnPushReloginSuccess] TCP Relogin");
    // A login that joined the reconnection ends here; one whose answer is still to come asks for a
    // push login of its own.
    if (m_loginStep == LoginStep::Push) return OnPushLogin(true);
    if (m_state != State::LoggingIn || m_loginStep == LoginStep::Http) return;
    m_state = State::LoggedIn;
    // Needed for the heartbeat to resume: OnPushReconnecting stopped the timer, and
    // RepeatHeartBeat starts it again on the answer only if this flag is set.
    m_firstHeartBeat = true;
    m_roomClient->HeartBeat();
    const std::string roomID = m_roomInfo.session.roomID;
    m_callbackCenter->OnConnectState(kConnectReconnected, 0, roomID.c_str());
    if (m_loginAsked) ProcessLoginSuccess();
}

void VumoRoomShow::OnPushDisconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[OnPushDisconnect] TCP connect error");
    if (m_roomInfo.session.roomID.empty()) return;
    // Here the login itself failed, so it is finished as such, without the report and the logout
    // below.
    if (m_loginStep == LoginStep::Push) return OnPushLogin(false);
    const std::string roomID = m_roomInfo.session.roomID;
    ReportTask("PushDisconnect", m_setting.GetUserID(), {{"RoomId", roomID}});
    m_roomClient->Logout(roomID, m_roomInfo.session.role);
    m_state = State::LoggedOut;
    StopRoomHeartBeat();
    ReportLoginFailure(kRoomPushFailed, kRoomPushFailed);
    Reset();
}

void VumoRoomShow::OnDoPushInnerHandShake(bool ok) {
    SetLoginEvent("PushInnerHandShake", {"result", ok ? "true" : "false"});
}

void VumoRoomShow::OnDoPushInnerLogin(int error) {
    SetLoginEvent("PushInnerLogin", {"login_error", error});
}

void VumoRoomShow::OnDoPushInnerConnect(bool ok, const std::string& address) {
    // Without an open statistics task there is nothing to attach the event to.
    if (!m_loginTask) return;
    AV::GetDataCollector().SetTaskEvent(m_loginTask, "PushInnerConnect",
                                        {{"ip", address}, {"result", ok ? "true" : "false"}});
}

bool VumoRoomShow::OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID, int reason) {
    if (!CheckSafeCallback("")) return false;
    const auto id = static_cast<unsigned long long>(sessionID);
    if (userID.empty() || userID != m_setting.GetUserID()) {
        if (!userID.empty()) TV_LOG(ESYSLOG_NOTICE, "[OnRecvKickoutMsg] userId %s", userID.c_str());
        return false;
    }
    // Session 0 stands for whichever is current. With 42 running, 0 and 42 end it, while 41 is
    // ignored as meant for another session.
    if (sessionID != 0 && sessionID != m_roomInfo.session.sessionID) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvKickoutMsg] sessionId %llu, room Session %llu", id,
               static_cast<unsigned long long>(m_roomInfo.session.sessionID));
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvKickoutMsg] userId %s, sessionId %llu", userID.c_str(), id);
    const std::string roomID = m_roomInfo.session.roomID;
    ReportTask("Kickout", userID,
               {{"RoomId", roomID}, {"id_name", userID}, {"kickout_reason", reason}});
    // The name was copied first, since the application may end the session from within this call.
    m_callbackCenter->OnKickOut(roomID.c_str(), static_cast<unsigned>(reason));
    Reset();
    return true;
}

}  // namespace VUMO::ROOM
