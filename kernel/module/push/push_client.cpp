#include "kernel/module/push/push_client.h"

#include <sys/socket.h>

#include <algorithm>

#include "av/settings/av_context.h"
#include "av/settings/dns_task_pool.h"
#include "base/log.h"
#include "base/names.h"
#include "base/net_address.h"
#include "base/task_io.h"
#include "kernel/module/push/push_cipher.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "VumoPush";

constexpr uint32_t kHeartbeatIntervalMs = 15000;
constexpr uint32_t kHeartbeatTimeoutMs = 100000;
constexpr unsigned kConnectTimeoutMs = 5000;
constexpr unsigned kResolveTimeoutMs = 5000;
constexpr unsigned kLoginTimeoutMs = 30000;
constexpr unsigned kRetryConnectMs = 6000;

const char* TimerName(unsigned id) {
    switch (id) {
        case VumoPushClient::kKeepAliveTimer:
            return "KeepAliveTimer";
        case VumoPushClient::kLoginTimer:
            return "LoginTimer";
        case VumoPushClient::kRetryConnectTimer:
            return "RetryConnectTimer";
        default:
            return "ResolveTimer";
    }
}

}  // namespace

VumoPushClient::VumoPushClient(const Setting& setting)
    : m_setting(setting),
      m_heartbeatIntervalMs(kHeartbeatIntervalMs),
      m_heartbeatTimeoutMs(kHeartbeatTimeoutMs) {}

VumoPushClient::~VumoPushClient() = default;

void VumoPushClient::Init() {
    Reset();
    m_sessionID = 0;
    m_unansweredHeartbeats = 0;
}

void VumoPushClient::Uninit() {
    Reset();
    KillTimer(kAllTimers);
}

bool VumoPushClient::PushLogin(uint64_t uid, const std::vector<PushServer>& servers,
                               const std::string& key, const std::string& token,
                               IVumoPushClientCallback* callback) {
    TV_LOG(ESYSLOG_DEBUG, "[PushLogin]");
    if (key.size() < sizeof(TeaKey) || !callback || servers.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[PushLogin] key.empty() || !pCallback || vecServers.empty()");
        return false;
    }
    Reset();
    m_uid = uid;
    m_servers = servers;
    m_key = key;
    m_token = token;
    m_callback = callback;
    m_sessionID = 0;
    SetPushConnectionState(State::kConnecting);
    return true;
}

bool VumoPushClient::PushRelogin(const std::string& key, const std::string& token,
                                 const std::vector<PushServer>& servers) {
    if (key.size() < sizeof(TeaKey)) {
        TV_LOG(ESYSLOG_ERROR, "[PushRelogin] no usable key");
        return false;
    }
    m_key = key;
    m_token = token;
    if (const auto current = GetConnectedServer()) {
        const auto found = std::ranges::find(servers, *current);
        if (found != servers.end()) {
            m_serverIndex = int(found - servers.begin());
            m_servers = servers;
        }
    }
    m_wasLoggedIn = false;
    SetPushConnectionState(State::kHandShaking);
    return true;
}

void VumoPushClient::PushLogout(bool notify) {
    TV_LOG(ESYSLOG_DEBUG, "[PushLogout] current state %d", int(m_state));
    if (IsLoggedIn()) DoLogoutReq();
    const uint64_t generation = m_generation;
    if (notify) SafeCallbackOnTcpLogout();
    if (generation == m_generation) Reset();
}

void VumoPushClient::Disconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[Disconnect]");
    Reset();
}

std::optional<PushServer> VumoPushClient::GetConnectedServer() const {
    if (!IsLoggedIn() || m_serverIndex < 0 || size_t(m_serverIndex) >= m_servers.size())
        return std::nullopt;
    return m_servers[m_serverIndex];
}

void VumoPushClient::LogState(State next) const {
    TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] current state: %d, next state: %d",
           int(m_state), int(next));
}

void VumoPushClient::SetPushConnectionState(State next) {
    LogState(next);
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
            LogState(State::kIdle);
            LeaveForIdle();
            break;
        case State::kHandShaking:
            EnterHandShaking();
            break;
        case State::kReconnecting:
            EnterReconnecting();
            break;
        case State::kWaitingToReconnect:
            if (m_state == State::kReconnecting) m_state = next;
            break;
        case State::kLoggingIn:
            m_state = next;
            if (DoLoginReq()) break;
            TV_LOG(ESYSLOG_ERROR, "[SetPushConnectionState], DoLoginReq failed");
            LogState(State::kIdle);
            LeaveForIdle();
            break;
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
    const uint64_t generation = m_generation;
    if (m_wasLoggedIn) {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] callback OnTcpDisconnect");
        SafeCallbackOnTcpDisconnect();
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] callback OnTcpLoginFailed");
        SafeCallbackOnTcpLogin(false);
    }
    // The callback may have ended this connection itself, and begun another.
    if (generation == m_generation) Reset();
}

void VumoPushClient::EnterHandShaking() {
    if (m_state == State::kReconnecting) StopTimer(kRetryConnectTimer);
    // It still runs when an open connection logs in again, and would find no login.
    StopTimer(kKeepAliveTimer);
    m_state = State::kHandShaking;
    if (DoHandShakeReq()) {
        StartTimer(kLoginTimer, kLoginTimeoutMs, true);
        return;
    }
    LeaveForIdle();
    TV_LOG(ESYSLOG_ERROR, "[SetPushConnectionState], DoHandShakeReq failed");
}

void VumoPushClient::EnterReconnecting() {
    if (m_state == State::kHandShaking || m_state == State::kLoggingIn || IsLoggedIn()) {
        StopTimer(kKeepAliveTimer);
        StopTimer(kLoginTimer);
    }
    m_state = State::kReconnecting;
    if (Reconnect()) {
        StartTimer(kRetryConnectTimer, kRetryConnectMs, false);
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] reconnect failed");
    LogState(State::kIdle);
    LeaveForIdle();
}

void VumoPushClient::EnterLoggedIn() {
    m_state = State::kLoggedIn;
    StopTimer(kLoginTimer);
    StartTimer(kKeepAliveTimer, m_heartbeatIntervalMs, false);
    if (m_wasLoggedIn) {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] Relogin Success");
        SafeCallbackOnTcpRelogin();
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[SetPushConnectionState] login Success");
        m_wasLoggedIn = true;
        SafeCallbackOnTcpLogin(true);
    }
}

void VumoPushClient::Reset() {
    ++m_generation;
    m_reconnectTries = 0;
    m_serverIndex = -1;
    m_state = State::kIdle;
    m_clientRandom.clear();
    m_clientDigest.clear();
    m_serverRandom.clear();
    CloseSockets();
    StopTimer(kKeepAliveTimer);
    StopTimer(kLoginTimer);
    StopTimer(kRetryConnectTimer);
    m_wasLoggedIn = false;
    m_uid = 0;
    m_key.clear();
    m_callback = nullptr;
    m_servers.clear();
    m_heartbeatIntervalMs = kHeartbeatIntervalMs;
    m_heartbeatTimeoutMs = kHeartbeatTimeoutMs;
}

void VumoPushClient::CloseSockets() {
    ++m_lookup;
    KillTimer(kResolveTimer);
    m_connectingSocket.reset();
    m_socket.reset();
    m_received.clear();
    m_pending.clear();
}

bool VumoPushClient::StartConnection() {
    TV_LOG(ESYSLOG_DEBUG, "[StartConnection]");
    while (m_serverIndex + 1 < int(m_servers.size())) {
        ++m_serverIndex;
        if (TryConnectServer(m_servers[m_serverIndex])) return true;
    }
    return false;
}

bool VumoPushClient::Reconnect() {
    const bool hasServer = m_serverIndex >= 0 && size_t(m_serverIndex) < m_servers.size();
    if (!hasServer || uint64_t{m_reconnectTries} * kRetryConnectMs >= m_heartbeatTimeoutMs) {
        TV_LOG(ESYSLOG_NOTICE, "[Reconnect] timeout.");
        return false;
    }
    TV_LOG(ESYSLOG_DEBUG, "[Reconnect] try reconnet count:%d", int(m_reconnectTries));
    ++m_reconnectTries;
    if (!TryConnectServer(m_servers[m_serverIndex])) {
        TV_LOG(ESYSLOG_WARNING,
               "[Reconnect] try reconnet failed immediately, wait for timer to retry.");
        m_state = State::kWaitingToReconnect;
    }
    return true;
}

bool VumoPushClient::TryConnectServer(const PushServer& server) {
    TV_LOG(ESYSLOG_DEBUG, "[TryConnectServer] connect ip %s, port %u", server.host.c_str(),
           server.port);
    CloseSockets();
    if (vumonet_inet_pton4(server.host.c_str()) || vumonet_inet_pton6(server.host.c_str()))
        return ConnectTo(server.host, server.port);
    ResolveServer(server);
    return true;
}

// On a thread for look-ups: this one also serves every recording.
void VumoPushClient::ResolveServer(const PushServer& server) {
    m_lookupTask = AV::GetDnsTasks().GetDNSTask();
    StartTimer(kResolveTimer, kResolveTimeoutMs, true);
    const auto resolve = [this, server, lookup = m_lookup,
                          holder = CRefPtr<CRefCount>(m_runner.GetHolder()),
                          task = CRefPtr<CVUMOTaskBase>(vumotask_get_current())] {
        ResolvedAddressList list;
        bool isLookedUp = false;
        vumonet_getaddrinfo(server.host.c_str(), list, isLookedUp);
        for (int i = 0; i < list.count; ++i)
            TV_LOG(ESYSLOG_DEBUG, "[TryConnectServer] getaddrinfo %s",
                   list.entries[i].text.c_str());
        // The socket speaks IPv4 only. A name without an address fails at the connect.
        const auto end = list.entries + list.count;
        const auto found =
            std::ranges::find(+list.entries, end, unsigned{AF_INET}, &ResolvedAddress::family);
        const std::string address = found != end ? found->text : server.host;
        const auto connect = [this, lookup, address, port = server.port] {
            if (lookup != m_lookup) return;
            StopTimer(kResolveTimer);
            AV::GetDnsTasks().ResetDNSTaskTimeoutCount(m_lookupTask);
            if (!ConnectTo(address, port)) HandleConnectFailed();
        };
        BASE::CVumoQueueRunner::PostTask(holder.get(), connect, task.get());
    };
    // Without a holder: it uses nothing of this object, which may be gone before the name is known.
    BASE::CVumoQueueRunner::PostTask(static_cast<CRefCount*>(nullptr), resolve, m_lookupTask);
}

bool VumoPushClient::ConnectTo(const std::string& address, uint16_t port) {
    m_connectedAddress = address;
    m_connectingSocket.reset(vumonet_create_tcp_cnn_socket());
    if (!m_connectingSocket) {
        TV_LOG(ESYSLOG_NOTICE, "[TryConnectServer] create TCP socket failed");
        return false;
    }
    m_connectingSocket->SetSink(this);
    const bool isStarted = m_connectingSocket->Connect(address.c_str(), port, kConnectTimeoutMs);
    TV_LOG(ESYSLOG_NOTICE,
           "[TryConnectServer] ipaddr %s, port %d ,tcp connect timeout %u, result %s",
           address.c_str(), port, kConnectTimeoutMs, BoolToString(isStarted));
    return isStarted;
}

void VumoPushClient::OnConnected(bool success, CVUMOITCPCnnSocket* socket, bool /*closed*/) {
    TV_LOG(ESYSLOG_DEBUG, "[OnConnected] bsuccess:%d, current state:%d", success, int(m_state));
    if (m_state != State::kConnecting && m_state != State::kReconnecting) {
        TV_LOG(ESYSLOG_NOTICE, "[OnConnected] state err state %d", int(m_state));
        return;
    }
    if (!success || !socket) {
        HandleConnectFailed();
        return;
    }
    const uint64_t generation = m_generation;
    if (m_callback) m_callback->OnDoPushInnerConnect(true, m_connectedAddress);
    if (generation == m_generation) DoConnected();
}

void VumoPushClient::HandleConnectFailed() {
    TV_LOG(ESYSLOG_ERROR, "[OnConnected] socket connect failed");
    const uint64_t generation = m_generation;
    if (m_callback) m_callback->OnDoPushInnerConnect(false, m_connectedAddress);
    if (generation != m_generation) return;
    SetPushConnectionState(m_state == State::kConnecting ? State::kConnecting
                                                         : State::kWaitingToReconnect);
}

void VumoPushClient::DoConnected() {
    TV_LOG(ESYSLOG_DEBUG, "[DoConnected] current state %d", int(m_state));
    m_unansweredHeartbeats = 0;
    const int fd = m_connectingSocket->Detach();
    CloseSockets();
    m_socket.reset(vumonet_create_tcp_socket());
    m_socket->SetSink(this);
    m_socket->Attach(fd);
    SetPushConnectionState(State::kHandShaking);
}

void VumoPushClient::OnClose(CVUMOITCPSocket* /*socket*/) {
    TV_LOG(ESYSLOG_DEBUG, "[OnClose], current state %d", int(m_state));
    if (m_state <= State::kConnecting) {
        SetPushConnectionState(State::kIdle);
        return;
    }
    const uint64_t generation = m_generation;
    SetPushConnectionState(State::kReconnecting);
    if (generation == m_generation) SafeCallbackOnTcpReconnecting();
}

void VumoPushClient::StartTimer(unsigned id, unsigned intervalMs, bool oneShot) {
    StopTimer(id);
    TV_LOG(ESYSLOG_DEBUG, "[Start%s]", TimerName(id));
    SetTimer(intervalMs, id, oneShot);
}

void VumoPushClient::StopTimer(unsigned id) {
    TV_LOG(ESYSLOG_DEBUG, "[Stop%s]", TimerName(id));
    KillTimer(id);
}

void VumoPushClient::OnTimer(unsigned id) {
    switch (id) {
        case kKeepAliveTimer:
            if (IsLoggedIn()) {
                DoKeepAliveReq();
                break;
            }
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoPushClient::OnTimer] fire keep alive timer, but current is not login");
            SetPushConnectionState(State::kIdle);
            break;
        case kLoginTimer:
            if (IsLoggedIn()) {
                StopTimer(kLoginTimer);
                break;
            }
            TV_LOG(ESYSLOG_NOTICE, "[VumoPushClient::OnTimer] fire login timer, current state %d",
                   int(m_state));
            SetPushConnectionState(State::kIdle);
            break;
        case kRetryConnectTimer:
            TV_LOG(ESYSLOG_NOTICE, "[VumoPushClient::OnTimer] retry connect, current state %d",
                   int(m_state));
            if (m_state == State::kWaitingToReconnect) SetPushConnectionState(State::kReconnecting);
            break;
        case kResolveTimer:
            AV::GetDnsTasks().IncDNSTaskTimeoutCount(m_lookupTask);
            ++m_lookup;
            HandleConnectFailed();
            break;
        default:
            break;
    }
}

}  // namespace VUMO::ROOM
