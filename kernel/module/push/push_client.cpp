/*
 * Keeps one login at a push server alive and hands what the server pushes to a callback. A state
 * machine leads from connecting through handshake and login to heartbeats, and after a lost
 * connection through reconnecting back to the handshake. The connector, the socket and three
 * timers drive it, mostly through SetPushConnectionState(). A callback may end the connection or
 * begin another from inside the call, so code that goes on after one first compares m_generation,
 * which Reset() raises.
 */
#include "kernel/module/push/push_client.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "base/log.h"
#include "base/system.h"

namespace VUMO::ROOM {
namespace {

using namespace proto_vpush;

constexpr char kTag[] = "VumoPush";
constexpr uint32_t kHeartbeatIntervalMs = 15000;
constexpr uint32_t kMinHeartbeatIntervalMs = 1000;  // whatever the server asks for
constexpr uint32_t kHeartbeatTimeoutMs = 100000;
constexpr unsigned kLoginTimeoutMs = 30000;
constexpr unsigned kRetryConnectMs = 6000;
// A push is handled in one go, and its records take up to 30 times its size. Larger ones are left
// out unread, and not acknowledged. The streams, users and messages that they told of are fetched
// as after a lost connection; signals between users are lost.
constexpr size_t kMaxPushed = 512 * 1024;

struct TimerTexts {
    unsigned id;
    const char* start;
    const char* stop;
};
// Each timer needs a row here: TextsOf() doesn't check for a missing one, and StopTimers() walks
// these rows, so a timer without one would outlive Reset().
constexpr TimerTexts kTimerTexts[] = {
    {VumoPushClient::kKeepAliveTimer, "[StartKeepAliveTimer]", "[StopKeepAliveTimer]"},
    {VumoPushClient::kLoginTimer, "[StartLoginTimer]", "[StopLoginTimer]"},
    {VumoPushClient::kRetryConnectTimer, "[StartRetryConnectTimer]", "[StopRetryConnectTimer]"},
};
const TimerTexts& TextsOf(unsigned timer) {
    return *std::ranges::find(kTimerTexts, timer, &TimerTexts::id);
}

// What the log says of the events that the room hears.
constexpr char kOnLogin[] = "[SafeCallbackOnTcpLogin] login ok";
constexpr char kOnLoginFailed[] = "[SafeCallbackOnTcpLogin] login failed";
constexpr char kOnLogout[] = "[SafeCallbackOnTcpLogout]";
constexpr char kOnReconnecting[] = "[SafeCallbackOnTcpReconnecting]";
constexpr char kOnRelogin[] = "[SafeCallbackOnTcpRelogin]";
constexpr char kOnDisconnect[] = "[SafeCallbackOnTcpDisconnect]";

// An error code in the head counts as a failure even if the body could be parsed, so callers need
// no check of their own.
template <typename Message>
bool Parse(Message& message, const Head& head, std::string_view body, const char* name) {
    if (head.error_code() == 0 && message.ParseFromArray(body.data(), int(body.size())))
        return true;
    TV_LOG(ESYSLOG_ERROR, "%s, parse packet failed, errcode=%d", name, int(head.error_code()));
    return false;
}

}  // namespace

// The handlers hold `this`, so the object must stay at its address. An unreadable stream ends the
// connection for good, while a closed one may be opened again by OnClosed().
VumoPushClient::VumoPushClient(PushUserGetter user)
    : m_user(std::move(user)),
      m_connector([this](int fd, const std::string& address) { OnConnected(fd, address); }),
      m_socket(
          {.packet = [this](const Head& head, std::string_view body) { HandlePacket(head, body); },
           .unreadable = [this] { SetPushConnectionState(State::kIdle); },
           .closed = [this] { OnClosed(); }}),
      m_heartbeatIntervalMs(kHeartbeatIntervalMs),
      m_heartbeatTimeoutMs(kHeartbeatTimeoutMs) {}

VumoPushClient::~VumoPushClient() = default;

void VumoPushClient::Init() {
    Reset();
    // Reset() leaves this and the count below as they are. Later PushLogin() clears the first
    // again, and OnConnected() the second.
    m_sessionID = 0;
    m_unansweredHeartbeats = 0;
}

void VumoPushClient::Uninit() {
    Reset();
}

// Tells whether the connection is still the same after the callback. On false the caller must
// return without touching any state, as it may belong to a new login. Without a callback the
// result is true. The callback must not destroy this client, because m_generation is read after
// the call.
template <typename... Params, typename... Args>
bool VumoPushClient::Report(void (IVumoPushClientCallback::*notice)(Params...),
                            const Args&... args) {
    const uint64_t generation = m_generation;
    if (m_callback) (m_callback->*notice)(args...);
    return generation == m_generation;
}

template <typename... Params, typename... Args>
bool VumoPushClient::SafeCallback(const char* event,
                                  void (IVumoPushClientCallback::*notice)(Params...),
                                  const Args&... args) {
    TV_LOG(ESYSLOG_NOTICE, "%s", event);
    if (!m_callback) TV_LOG(ESYSLOG_ERROR, "%s no callback", event);
    return Report(notice, args...);
}

// --- Begin and end ---

bool VumoPushClient::PushLogin(uint64_t uid, const std::vector<PushServer>& servers,
                               const std::string& key, const std::string& token,
                               IVumoPushClientCallback* callback) {
    TV_LOG(ESYSLOG_DEBUG, "[PushLogin]");
    // Checked before Reset(), so a refused call leaves a running connection untouched.
    if (key.size() < PushHandshake::kMinKeySize || !callback || servers.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[PushLogin] key.empty() || !pCallback || vecServers.empty()");
        return false;
    }
    // Must come before the assignments, as it clears the user, the servers and the callback.
    Reset();
    m_uid = uid;
    m_servers = servers;
    m_handshake.SetKey(key, token);
    m_callback = callback;
    m_sessionID = 0;
    SetPushConnectionState(State::kConnecting);
    // True means only that the attempt has begun. If no connection can even be started,
    // OnPushLogin(false) comes before this returns.
    return true;
}

bool VumoPushClient::PushRelogin(const std::string& key, const std::string& token,
                                 const std::vector<PushServer>& servers) {
    if (key.size() < PushHandshake::kMinKeySize) {
        TV_LOG(ESYSLOG_ERROR, "[PushRelogin] no usable key");
        return false;
    }
    m_handshake.SetKey(key, token);
    // The new list is taken over only if it holds the connected server, and the index moves along:
    // connected to the first of {A, B}, a new list {C, A} gives index 1. Otherwise the old list
    // stays, so that the index keeps pointing to the right server. This has to happen before the
    // state changes, since GetConnectedServer() gives nothing outside of a login.
    if (const auto current = GetConnectedServer()) {
        const auto found = std::ranges::find(servers, *current);
        if (found != servers.end()) {
            m_serverIndex = int(found - servers.begin());
            m_servers = servers;
        }
    }
    // The outcome is thus reported by OnPushLogin(), like that of a first login, and not as a
    // reconnection or a disconnect.
    m_wasLoggedIn = false;
    SetPushConnectionState(State::kHandShaking);
    return true;
}

void VumoPushClient::PushLogout(bool notify) {
    TV_LOG(ESYSLOG_DEBUG, "[PushLogout] current state %d", int(m_state));
    // Sent while the session still exists. The answer isn't awaited, as Reset() closes the socket
    // right after.
    if (IsLoggedIn())
        if (const auto request = m_handshake.MakeLogout()) {
            TV_LOG(ESYSLOG_DEBUG, "[DoLogoutReq]");
            Send(MakeHead(CMD_LOGOUT_REQ), &*request);
        }
    // Comes before Reset(), which forgets the callback. If the callback has already ended this
    // connection or begun another, a Reset() here would destroy the new one.
    if (notify && !SafeCallback(kOnLogout, &IVumoPushClientCallback::OnPushLogout, true)) return;
    Reset();
}

// Unlike PushLogout(), this tells neither the server nor the callback.
void VumoPushClient::Disconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[Disconnect]");
    Reset();
}

void VumoPushClient::Reset() {
    // Marks everything begun before as outdated, which is how Report() and OnClosed() notice that
    // a callback came through here.
    ++m_generation;
    m_state = State::kIdle;
    m_callback = nullptr;
    m_connector.Cancel();
    m_socket.Close();
    m_handshake.Forget();
    StopTimers();
    m_servers.clear();
    m_serverIndex = -1;
    m_reconnectTries = 0;
    // Adding the interval to it gives 0, so the first loss after a reset doesn't count as too soon
    // in OnClosed().
    m_lastReconnectMs = -int64_t{kRetryConnectMs};
    m_uid = 0;
    m_wasLoggedIn = false;
    m_heartbeatIntervalMs = kHeartbeatIntervalMs;
    m_heartbeatTimeoutMs = kHeartbeatTimeoutMs;
}

std::optional<PushServer> VumoPushClient::GetConnectedServer() const {
    if (!IsLoggedIn() || m_serverIndex < 0 || size_t(m_serverIndex) >= m_servers.size())
        return std::nullopt;
    return m_servers[m_serverIndex];
}

// --- States ---

void VumoPushClient::LogState(State next) const {
    TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] current state: %d, next state: %d",
           int(m_state), int(next));
}

void VumoPushClient::SetPushConnectionState(State next) {
    LogState(next);
    // Connecting is allowed from itself too, which lets OnConnected() go on to the next server;
    // the comparison relies on the order of the enumeration. Each step of the login needs the one
    // before it, so a second login answer, for instance, is logged and dropped. Idle, handshake
    // and the two states of reconnecting pass this test from anywhere.
    const bool isAllowed = next == State::kConnecting  ? m_state <= State::kConnecting
                           : next == State::kLoggingIn ? m_state == State::kHandShaking
                           : next == State::kLoggedIn  ? m_state == State::kLoggingIn
                                                       : true;
    if (!isAllowed) {
        TV_LOG(ESYSLOG_ERROR, "[SetPushConnectionState] not allow to this state");
        return;
    }
    switch (next) {
        case State::kIdle:
            LeaveForIdle();
            break;
        case State::kConnecting:
            m_state = next;
            if (StartConnection()) break;
            TV_LOG(ESYSLOG_ERROR, "[SetPushConnectionState] StartConnection failed");
            LeaveForIdle();
            break;
        case State::kHandShaking:
            EnterHandShaking();
            break;
        case State::kReconnecting:
            EnterReconnecting();
            break;
        case State::kWaitingToReconnect:
            // Reached when a reconnection attempt fails later on. The retry timer already runs
            // since EnterReconnecting(), so changing the state is enough.
            if (m_state == State::kReconnecting) m_state = next;
            break;
        case State::kLoggingIn: {
            m_state = next;
            TV_LOG(ESYSLOG_DEBUG, "[DoLoginReq] %p", static_cast<void*>(this));
            const CmdLoginReq request = m_handshake.MakeLogin(m_user());
            if (Send(MakeHead(CMD_LOGIN_REQ), &request)) break;
            TV_LOG(ESYSLOG_ERROR, "[SetPushConnectionState], DoLoginReq failed");
            LeaveForIdle();
            break;
        }
        case State::kLoggedIn:
            EnterLoggedIn();
            break;
    }
}

void VumoPushClient::LeaveForIdle() {
    if (IsDisconnected()) {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] nothing to do");
        return;
    }
    bool isOurs = false;
    // Decides what the callback hears: a connection that was logged in is lost for good, otherwise
    // the login has failed. The notice comes before Reset() because that forgets the callback.
    if (m_wasLoggedIn) {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] callback OnTcpDisconnect");
        isOurs = SafeCallback(kOnDisconnect, &IVumoPushClientCallback::OnPushDisconnect);
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] callback OnTcpLoginFailed");
        isOurs = SafeCallback(kOnLoginFailed, &IVumoPushClientCallback::OnPushLogin, false);
    }
    // The callback may have ended this connection itself, and begun another.
    if (isOurs) Reset();
}

void VumoPushClient::EnterHandShaking() {
    StopTimer(kRetryConnectTimer);
    // It still runs when an open connection logs in again, and would find no login.
    StopTimer(kKeepAliveTimer);
    m_state = State::kHandShaking;
    // One limit of 30 seconds covers the handshake and the login together. EnterLoggedIn() stops
    // the timer; if it fires before, the attempt ends.
    if (DoHandShakeReq()) return StartTimer(kLoginTimer, kLoginTimeoutMs, true);
    TV_LOG(ESYSLOG_ERROR, "[SetPushConnectionState], DoHandShakeReq failed");
    LeaveForIdle();
}

void VumoPushClient::EnterReconnecting() {
    StopTimer(kKeepAliveTimer);
    StopTimer(kLoginTimer);
    m_state = State::kReconnecting;
    // The timer repeats, but OnTimer() acts on a tick only while waiting to reconnect, so an
    // attempt still under way isn't disturbed.
    if (Reconnect()) return StartTimer(kRetryConnectTimer, kRetryConnectMs, false);
    TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] reconnect failed");
    LeaveForIdle();
}

void VumoPushClient::WaitToReconnect() {
    StopTimer(kKeepAliveTimer);
    StopTimer(kLoginTimer);
    m_socket.Close();
    // Set directly, because SetPushConnectionState() accepts this state only from kReconnecting,
    // and this is called from others too. No attempt is counted yet; Reconnect() does that when
    // the timer fires.
    m_state = State::kWaitingToReconnect;
    StartTimer(kRetryConnectTimer, kRetryConnectMs, false);
}

void VumoPushClient::EnterLoggedIn() {
    m_state = State::kLoggedIn;
    // The next loss gets the full number of attempts again. The time of the last attempt stays, so
    // that a server which drops each login at once still meets the pause in OnClosed().
    m_reconnectTries = 0;
    StopTimer(kLoginTimer);
    StartTimer(kKeepAliveTimer, m_heartbeatIntervalMs, false);
    if (m_wasLoggedIn) {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] Relogin Success");
        SafeCallback(kOnRelogin, &IVumoPushClientCallback::OnPushReloginSuccess);
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] login Success");
        // Set before the callback, which may end this connection and begin another; set
        // afterwards, it could mark the new one as logged in.
        m_wasLoggedIn = true;
        SafeCallback(kOnLogin, &IVumoPushClientCallback::OnPushLogin, true);
    }
}

void VumoPushClient::StartTimer(unsigned id, unsigned intervalMs, bool oneShot) {
    // Starting a timer that already runs begins its interval anew, with the new length.
    StopTimer(id);
    TV_LOG(ESYSLOG_DEBUG, "%s", TextsOf(id).start);
    SetTimer(intervalMs, id, oneShot);
}

void VumoPushClient::StopTimer(unsigned id) {
    TV_LOG(ESYSLOG_DEBUG, "%s", TextsOf(id).stop);
    KillTimer(id);
}

void VumoPushClient::StopTimers() {
    for (const TimerTexts& timer : kTimerTexts) StopTimer(timer.id);
}

void VumoPushClient::OnTimer(unsigned id) {
    switch (id) {
        case kKeepAliveTimer:
            // A tick without a login ends the connection, so whatever leaves the logged-in state
            // has to stop this timer.
            if (IsLoggedIn()) return DoKeepAliveReq();
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoPushClient::OnTimer] fire keep alive timer, but current is not login");
            return SetPushConnectionState(State::kIdle);
        case kLoginTimer:
            if (IsLoggedIn()) return StopTimer(kLoginTimer);
            TV_LOG(ESYSLOG_NOTICE, "[VumoPushClient::OnTimer] fire login timer, current state %d",
                   int(m_state));
            return SetPushConnectionState(State::kIdle);
        case kRetryConnectTimer:
            TV_LOG(ESYSLOG_NOTICE, "[VumoPushClient::OnTimer] retry connect, current state %d",
                   int(m_state));
            if (m_state == State::kWaitingToReconnect) SetPushConnectionState(State::kReconnecting);
            return;
        default:
            return;
    }
}

// --- The connection ---

bool VumoPushClient::StartConnection() {
    TV_LOG(ESYSLOG_DEBUG, "[StartConnection]");
    // Goes through the list once, starting from index -1 after a reset, and passes over servers
    // where Connect() fails at once. An attempt that fails later comes back here through
    // OnConnected() and takes the next server.
    while (m_serverIndex + 1 < int(m_servers.size())) {
        ++m_serverIndex;
        if (m_connector.Connect(m_servers[m_serverIndex])) return true;
    }
    return false;
}

bool VumoPushClient::Reconnect() {
    const bool hasServer = m_serverIndex >= 0 && size_t(m_serverIndex) < m_servers.size();
    // Tries the same server until the attempts would fill the heartbeat timeout. With 6000 and
    // 100000 ms, 16 earlier attempts make 96000 and allow one more, while 17 make 102000 and end
    // it. The product is taken in 64 bits, so it can't overflow.
    if (!hasServer || uint64_t{m_reconnectTries} * kRetryConnectMs >= m_heartbeatTimeoutMs) {
        TV_LOG(ESYSLOG_NOTICE, "[Reconnect] timeout.");
        return false;
    }
    TV_LOG(ESYSLOG_DEBUG, "[Reconnect] try reconnet count:%d", int(m_reconnectTries));
    ++m_reconnectTries;
    m_lastReconnectMs = vumo_steady_ms();
    m_socket.Close();
    if (!m_connector.Connect(m_servers[m_serverIndex])) {
        TV_LOG(ESYSLOG_WARNING,
               "[Reconnect] try reconnet failed immediately, wait for timer to retry.");
        // Still a success for the caller: EnterReconnecting() then starts the timer that tries
        // again.
        m_state = State::kWaitingToReconnect;
    }
    return true;
}

void VumoPushClient::OnConnected(int fd, const std::string& address) {
    const bool isGood = fd != PushConnector::kFailed;
    TV_LOG(ESYSLOG_DEBUG, "[OnConnected] bsuccess:%d, current state:%d", isGood, int(m_state));
    if (!Report(&IVumoPushClientCallback::OnDoPushInnerConnect, isGood, address)) {
        // The descriptor belongs to this method until m_socket takes it over, so it has to be
        // closed here when the callback has replaced the connection.
        if (isGood) close(fd);
        return;
    }
    if (!isGood) {
        TV_LOG(ESYSLOG_ERROR, "[OnConnected] socket connect failed");
        // A first login moves on to the next server; a reconnection stays with its server and
        // waits for the timer.
        return SetPushConnectionState(m_state == State::kConnecting ? State::kConnecting
                                                                    : State::kWaitingToReconnect);
    }
    TV_LOG(ESYSLOG_DEBUG, "[DoConnected] current state %d", int(m_state));
    // Heartbeats left unanswered on the old connection must not count against the new one.
    m_unansweredHeartbeats = 0;
    m_socket.Open(fd);
    SetPushConnectionState(State::kHandShaking);
}

void VumoPushClient::OnClosed() {
    TV_LOG(ESYSLOG_DEBUG, "[OnClose], current state %d", int(m_state));
    const uint64_t generation = m_generation;
    const bool isRefused = m_state == State::kHandShaking || m_state == State::kLoggingIn;
    // Without a session no login has been answered yet, so another server may be tried. The state
    // is set by hand below, since kConnecting isn't allowed from the later states.
    if (isRefused && m_sessionID == 0 && m_serverIndex + 1 < int(m_servers.size())) {
        StopTimer(kLoginTimer);
        m_state = State::kConnecting;
        return SetPushConnectionState(State::kConnecting);  // the next server may do better
    }
    // A server may take connections, or even logins, and drop them at once, as while it restarts.
    // Without a pause, all attempts would be used up within milliseconds, or never end.
    const bool isTooSoon = vumo_steady_ms() < m_lastReconnectMs + kRetryConnectMs;
    // After an attempt at 10000 ms, a close at 12000 is too soon, while one at 17000 reconnects at
    // once. If it is too soon, a client with a session waits for the timer and one without gives
    // up.
    if (!isTooSoon) {
        SetPushConnectionState(State::kReconnecting);
    } else if (m_sessionID != 0) {
        WaitToReconnect();
    } else {
        SetPushConnectionState(State::kIdle);
    }
    // If the change of state ended everything, the callback has already heard so, and a notice of
    // reconnecting would be wrong.
    if (generation == m_generation)
        SafeCallback(kOnReconnecting, &IVumoPushClientCallback::OnPushReconnecting);
}

// --- What the client and the server say to each other ---

void VumoPushClient::HandlePacket(const Head& head, std::string_view body) {
    TV_LOG(ESYSLOG_DEBUG, "%s, cmd=%d, seq=%d", "[ProcessRecvPacket]", int(head.cmd()),
           int(head.seq()));
    m_unansweredHeartbeats = 0;  // an answer may wait behind many pushes
    switch (head.cmd()) {
        case CMD_HANDSHAKE_RSP:
            return DoHandShakeRes(head, body);
        case CMD_LOGIN_RSP:
            return DoLoginRes(head, body);
        case CMD_HEARTBEAT_RSP:
            return DoKeepAliveRes(head, body);
        case CMD_PUSH_REQ:
        case CMD_MERGE_PUSH_REQ:
            if (body.size() > kMaxPushed) {
                TV_LOG(ESYSLOG_ERROR, "[ProcessRecvPacket] a push of %zu bytes is left out",
                       body.size());
                Report(&IVumoPushClientCallback::OnPushMissed);
                return;
            }
            return head.cmd() == CMD_PUSH_REQ ? DoPushReq(head, body) : DoMergePushReq(head, body);
        case CMD_LOGOUT_RSP:
            TV_LOG(ESYSLOG_DEBUG, "[DoLogoutRes] errorCode:%d", int(head.error_code()));
            return;
        default:
            return;  // of a newer server
    }
}

Head VumoPushClient::MakeHead(uint32_t command) const {
    // Shared by all clients of the process and atomic, so that two of them don't send the same
    // number even from different threads.
    static std::atomic<uint32_t> lastSeq{0};
    Head head;
    head.set_appid(m_user().appID);
    head.set_uid(m_uid);
    head.set_session_id(m_sessionID);
    head.set_kind(HEAD_KIND_PUSH);
    head.set_cmd(command);
    head.set_seq(++lastSeq);
    return head;
}

bool VumoPushClient::Send(const Head& head, const MessageLite* body) {
    TV_LOG(ESYSLOG_DEBUG, "%s cmd:%d, seq: %u session id is %d", "[SendToServer]", int(head.cmd()),
           head.seq(), int(head.session_id()));
    return m_socket.Send(head, body);
}

bool VumoPushClient::DoHandShakeReq() {
    TV_LOG(ESYSLOG_DEBUG, "[DoHandShakeReq]");
    // Made first, because the request takes up the sequence number of its own head; a second call
    // would give another number.
    const Head head = MakeHead(CMD_HANDSHAKE_REQ);
    const CmdHandShakeReq request = m_handshake.MakeHandShake(m_user(), head.seq());
    return Send(head, &request);
}

void VumoPushClient::DoHandShakeRes(const Head& head, std::string_view body) {
    const bool isGood = head.error_code() == 0 && m_handshake.TakeHandShake(body);
    if (!isGood)
        TV_LOG(ESYSLOG_ERROR, "%s, parse packet failed, errcode=%d", "[DoHandShakeRes]",
               int(head.error_code()));
    // It is part of the login's proof.
    if (isGood) TV_LOG(ESYSLOG_NOTICE, "[DoHandeShakeRes] server_random %s", "***");
    // The step is reported before the state changes, so the statistics hear of it ahead of the
    // login's outcome.
    if (Report(&IVumoPushClientCallback::OnDoPushInnerHandShake, isGood))
        SetPushConnectionState(isGood ? State::kLoggingIn : State::kIdle);
}

void VumoPushClient::DoLoginRes(const Head& head, std::string_view body) {
    TV_LOG(ESYSLOG_DEBUG, "[DoLoginRes] errorCode %d, %p", int(head.error_code()),
           static_cast<void*>(this));
    CmdLoginRsp answer;
    bool isGood = Parse(answer, head, body, "DoLoginRes");
    if (isGood) {
        // From here on, a close during the login leads to reconnecting and no longer to the next
        // server, see OnClosed().
        m_sessionID = head.session_id();
        TV_LOG(ESYSLOG_DEBUG, "[DoLoingRes] session id %d", int(m_sessionID));
        isGood = m_handshake.Check(answer);
        if (!isGood) TV_LOG(ESYSLOG_ERROR, "%s, check md5 failed", "DoLoginRes");
    }
    if (isGood) {
        if (answer.hb_interval())
            TV_LOG(ESYSLOG_NOTICE, "[DoLoginRes] heartbeat interval:%d", int(answer.hb_interval()));
        if (answer.hb_timeout())
            TV_LOG(ESYSLOG_NOTICE, "[DoLoginRes] heartbeat timeout:%d", int(answer.hb_timeout()));
        // Has to come before the change to kLoggedIn, where the keep-alive timer starts with this
        // interval.
        SetHeartbeat(answer.hb_interval(), answer.hb_timeout());
    }
    // The notice carries the server's own code, which may be 0 although the check failed. The
    // outcome of the login follows from the change of state.
    if (Report(&IVumoPushClientCallback::OnDoPushInnerLogin, int(head.error_code())))
        SetPushConnectionState(isGood ? State::kLoggedIn : State::kIdle);
}

void VumoPushClient::SetHeartbeat(uint32_t intervalMs, uint32_t timeoutMs) {
    // 0 keeps the current value, and 200 becomes 1000, so a server can't cause a flood of
    // heartbeats. The timeout also limits how long Reconnect() goes on.
    if (intervalMs != 0) m_heartbeatIntervalMs = std::max(intervalMs, kMinHeartbeatIntervalMs);
    if (timeoutMs != 0) m_heartbeatTimeoutMs = timeoutMs;
}

void VumoPushClient::DoKeepAliveReq() {
    // With the default values, six unanswered heartbeats make 90000 ms and another is sent; seven
    // make 105000 and the connection ends for good, without reconnecting.
    if (uint64_t{m_unansweredHeartbeats} * m_heartbeatIntervalMs >= m_heartbeatTimeoutMs) {
        TV_LOG(ESYSLOG_ERROR, "[DoKeepAliveReq] is timeout: %d", int(m_heartbeatTimeoutMs));
        return SetPushConnectionState(State::kIdle);
    }
    ++m_unansweredHeartbeats;
    const CmdHeartBeatReq request;
    Send(MakeHead(CMD_HEARTBEAT_REQ), &request);
}

void VumoPushClient::DoKeepAliveRes(const Head& head, std::string_view body) {
    CmdHeartBeatRsp answer;
    // A failed answer changes no settings, but HandlePacket() has already taken it as a sign of
    // life.
    if (head.error_code() != 0 || !answer.ParseFromArray(body.data(), int(body.size()))) {
        TV_LOG(ESYSLOG_ERROR, "[DoKeepAliveRes] errorCode: %d", int(head.error_code()));
        return;
    }
    m_unansweredHeartbeats = 0;
    if (answer.hb_interval() && answer.hb_interval() != m_heartbeatIntervalMs)
        TV_LOG(ESYSLOG_NOTICE, "[DoKeepAliveRes] heartbeat interval:%d", int(answer.hb_interval()));
    if (answer.hb_timeout() && answer.hb_timeout() != m_heartbeatTimeoutMs)
        TV_LOG(ESYSLOG_NOTICE, "[DoKeepAliveRes] heartbeat timeout:%d", int(answer.hb_timeout()));
    SetHeartbeat(answer.hb_interval(), answer.hb_timeout());
    // Not before the login: the timer's tick would find none.
    if (IsLoggedIn()) StartTimer(kKeepAliveTimer, m_heartbeatIntervalMs, false);
}

void VumoPushClient::DoPushReq(const Head& head, std::string_view body) {
    CmdPushReq push;
    if (!Parse(push, head, body, "[DoPushReq]")) return;
    // The callback comes before the acknowledgement. If it ends the connection, nothing is
    // acknowledged, as the answer would go out under another login.
    if (!Report(&IVumoPushClientCallback::OnPushed, push.subcmd(), push.payload(), false)) return;
    if (!IsLoggedIn() || push.need_ack() == 0) return;

    CmdPushRsp answer;
    answer.set_subcmd(push.subcmd());
    answer.set_push_id(push.push_id());
    answer.set_push_id64(push.push_id64());
    answer.set_need_ack(push.need_ack());
    answer.set_push_tag(push.push_tag());
    // The stamp is optional, so it is sent back only if the push had one.
    if (push.has_push_stamp()) answer.set_push_stamp(push.push_stamp());
    Send(MakeHead(CMD_PUSH_RSP), &answer);
}

void VumoPushClient::DoMergePushReq(const Head& head, std::string_view body) {
    CmdMergePushReq push;
    if (!Parse(push, head, body, "[DoMergePushReq]")) return;
    CmdMergePushRsp answer;
    // The items are handed over in their order, and one answer collects them all. If a callback
    // ends the connection halfway, none of them is acknowledged, not even those already handled.
    for (const CmdMergePushInfo& item : push.items()) {
        if (!Report(&IVumoPushClientCallback::OnPushed, item.subcmd(), item.payload(), true))
            return;
        CmdMergePushRspInfo& answered = *answer.add_items();
        answered.set_subcmd(item.subcmd());
        answered.set_push_id(item.push_id());
        answered.set_push_tag(item.push_tag());
    }
    if (IsLoggedIn() && push.need_ack() != 0) Send(MakeHead(CMD_MERGE_PUSH_RSP), &answer);
}

}  // namespace VUMO::ROOM
