// The one TCP connection over which the service pushes what happens.
//
// PushLogin() walks the server list until one takes the connection and keeps it, and logs in there.
// From then on the connection is kept alive, and made again for as long as the heartbeat time-out
// allows when it breaks. How a login ends and what is pushed reaches the callback. After
// OnPushLogin(false) and OnPushDisconnect() the client is idle and has forgotten servers, key and
// callback.
//
// Everything runs on the task thread that logs in, callbacks too. They may call back into the
// client, PushLogout() and PushLogin() included.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/timer.h"
#include "kernel/module/push/push_callback.h"
#include "kernel/module/push/push_connector.h"
#include "kernel/module/push/push_handshake.h"
#include "kernel/module/push/push_socket.h"
#include "kernel/module/push/push_user.h"

namespace VUMO::ROOM {

class VumoPushClient final : public CVUMOTimer {
public:
    // Timers; each does its work in OnTimer().
    static constexpr unsigned kKeepAliveTimer = 100001;
    static constexpr unsigned kLoginTimer = 100002;
    static constexpr unsigned kRetryConnectTimer = 100003;

    explicit VumoPushClient(PushUserGetter user);
    ~VumoPushClient() override;

    void Init();
    // Ends the connection without a report, as Disconnect() does.
    void Uninit();

    // uid, key and token come from a login over HTTP; the key has at least 16 bytes. False, and no
    // change: an argument is empty. True: OnPushLogin() reports, maybe before this returns.
    bool PushLogin(uint64_t uid, const std::vector<PushServer>& servers, const std::string& key,
                   const std::string& token, IVumoPushClientCallback* callback);
    // Logs in again over the open connection, with the key and token of a newer login. Only while
    // IsLoggedIn(). False, and no change: the key is too short. True: OnPushLogin() reports.
    bool PushRelogin(const std::string& key, const std::string& token,
                     const std::vector<PushServer>& servers);
    // With notify, OnPushLogout() is called before this returns.
    void PushLogout(bool notify);
    void Disconnect();

    bool IsLoggedIn() const { return m_state == State::kLoggedIn; }
    bool IsConnecting() const { return !IsLoggedIn() && !IsDisconnected(); }
    bool IsDisconnected() const { return m_state == State::kIdle; }
    // Nothing unless logged in.
    std::optional<PushServer> GetConnectedServer() const;

    void OnTimer(unsigned id) override;

private:
    enum class State {
        kIdle = 0,
        kConnecting = 1,   // walking the server list
        kHandShaking = 2,  // connected, waiting for the handshake's answer
        kReconnecting = 3,
        kWaitingToReconnect = 4,
        kLoggingIn = 5,
        kLoggedIn = 6,
    };
    using Head = proto_vpush::Head;
    using MessageLite = google::protobuf::MessageLite;

    void SetPushConnectionState(State next);
    void LogState(State next) const;
    void LeaveForIdle();
    void EnterHandShaking();
    void EnterReconnecting();
    void WaitToReconnect();
    void EnterLoggedIn();
    void Reset();

    bool StartConnection();
    bool Reconnect();
    void OnConnected(int fd, const std::string& address);
    void OnClosed();

    void HandlePacket(const Head& head, std::string_view body);
    Head MakeHead(uint32_t command) const;
    bool Send(const Head& head, const MessageLite* body);
    bool DoHandShakeReq();
    void DoHandShakeRes(const Head& head, std::string_view body);
    void DoLoginRes(const Head& head, std::string_view body);
    void DoKeepAliveReq();
    void DoKeepAliveRes(const Head& head, std::string_view body);
    // Takes over what the server says; 0 means no change.
    void SetHeartbeat(uint32_t intervalMs, uint32_t timeoutMs);
    void DoPushReq(const Head& head, std::string_view body);
    void DoMergePushReq(const Head& head, std::string_view body);

    void StartTimer(unsigned id, unsigned intervalMs, bool oneShot);
    void StopTimer(unsigned id);
    void StopTimers();
    // Calls the callback, if there is one. False: the connection that it was about is gone.
    template <typename... Params, typename... Args>
    bool Report(void (IVumoPushClientCallback::*notice)(Params...), const Args&... args);
    // The same for what ends or begins the connection, which the log tells too.
    template <typename... Params, typename... Args>
    bool SafeCallback(const char* event, void (IVumoPushClientCallback::*notice)(Params...),
                      const Args&... args);

    const PushUserGetter m_user;
    IVumoPushClientCallback* m_callback = nullptr;
    State m_state = State::kIdle;
    // Rises with every Reset(): whoever called out sees that the connection he worked for is gone.
    uint64_t m_generation = 0;

    PushConnector m_connector;
    PushSocket m_socket;
    PushHandshake m_handshake;

    std::vector<PushServer> m_servers;
    int m_serverIndex = -1;  // of the latest attempt
    uint32_t m_reconnectTries = 0;
    int64_t m_lastReconnectMs = 0;

    uint64_t m_uid = 0;
    bool m_wasLoggedIn = false;  // since PushLogin() or PushRelogin()
    uint32_t m_sessionID = 0;

    uint32_t m_heartbeatIntervalMs;
    uint32_t m_heartbeatTimeoutMs;
    uint32_t m_unansweredHeartbeats = 0;
};

}  // namespace VUMO::ROOM
