// The one TCP connection over which the room service pushes what happens in the rooms.
//
// PushLogin() walks the server list, shakes hands and logs in; from then on the connection is kept
// alive, and made again for as long as the heartbeat time-out allows when it breaks. How a login
// ends and what is pushed reaches the callback. After OnPushLogin(false) and OnPushDisconnect() the
// client is idle and has forgotten servers, key and callback.
//
// Everything runs on the task thread that logs in, callbacks too. They may call back into the
// client, PushLogout() and PushLogin() included.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/queue_runner.h"
#include "base/tcp_cnn_socket.h"
#include "base/tcp_socket.h"
#include "base/timer.h"
#include "kernel/module/push/push_callback.h"
#include "kernel/module/push/setting.h"

class CVUMOTaskIO;

namespace google::protobuf {
class MessageLite;
}
namespace proto_vpush {
class Head;
}

namespace VUMO::ROOM {

struct PushServer {
    std::string host;  // an address, or a name
    uint16_t port = 0;

    friend bool operator==(const PushServer&, const PushServer&) = default;
};

class VumoPushClient final : public CVUMOITCPSocketSink,
                             public CVUMOTimer,
                             public CVUMOITCPCnnSocketSink {
public:
    // Timers; each does its work in OnTimer().
    static constexpr unsigned kKeepAliveTimer = 100001;
    static constexpr unsigned kLoginTimer = 100002;
    static constexpr unsigned kRetryConnectTimer = 100003;
    static constexpr unsigned kResolveTimer = 100004;

    // The setting must outlive the client.
    explicit VumoPushClient(const Setting& setting);
    ~VumoPushClient() override;

    void Init();
    // Ends the connection without a report, as Disconnect() does.
    void Uninit();

    // uid, key and token come from the room's HTTP login; the key has at least 16 bytes. False, and
    // no change: an argument is empty. True: OnPushLogin() reports, maybe before this returns.
    bool PushLogin(uint64_t uid, const std::vector<PushServer>& servers, const std::string& key,
                   const std::string& token, IVumoPushClientCallback* callback);
    // Logs in again over the open connection, with the key and token of a newer room login. Only
    // while IsLoggedIn(). False, and no change: the key is too short. True: OnPushLogin() reports.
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

    // Events of the sockets and timers.
    void OnConnected(bool success, CVUMOITCPCnnSocket* socket, bool closed) override;
    void OnRecv(CVUMOITCPSocket* socket) override;
    void OnSend(CVUMOITCPSocket* socket) override;
    void OnClose(CVUMOITCPSocket* socket) override;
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

    // push_client.cpp: connection and states.
    void SetPushConnectionState(State next);
    void LogState(State next) const;
    void LeaveForIdle();
    void EnterHandShaking();
    void EnterReconnecting();
    void EnterLoggedIn();
    void Reset();
    bool StartConnection();
    bool Reconnect();
    bool TryConnectServer(const PushServer& server);
    void ResolveServer(const PushServer& server);
    bool ConnectTo(const std::string& address, uint16_t port);
    void HandleConnectFailed();
    void DoConnected();
    void CloseSockets();
    void StartTimer(unsigned id, unsigned intervalMs, bool oneShot);
    void StopTimer(unsigned id);

    // push_reports.cpp: the guards around the callback.
    void SafeCallbackOnTcpLogin(bool ok);
    void SafeCallbackOnTcpLogout();
    void SafeCallbackOnTcpReconnecting();
    void SafeCallbackOnTcpRelogin();
    void SafeCallbackOnTcpDisconnect();

    // push_commands.cpp: what goes over the connection.
    void ProcessRecvPacket();
    void HandlePacket(const Head& head, std::string_view body);
    bool SendToServer(const Head& head, const MessageLite* body);
    void Flush();
    Head MakeHead(uint32_t command) const;
    bool DoHandShakeReq();
    bool DoHandShakeRes(const Head& head, std::string_view body);
    bool DoLoginReq();
    bool DoLoginRes(const Head& head, std::string_view body);
    bool DoLogoutReq();
    bool DoKeepAliveReq();
    bool DoKeepAliveRes(const Head& head, std::string_view body);
    bool DoPushReq(const Head& head, std::string_view body);
    bool DoMergePushReq(const Head& head, std::string_view body);
    std::string SessionDigest() const;

    // push_handlers.cpp: the payloads of pushes, JSON texts. One that can't be read is dropped.
    void HandlePush(uint32_t subCommand, const std::string& payload);
    void HandleMergedPush(uint32_t subCommand, const std::string& payload);
    void HandleRecvUserInfoMsg(const std::string& payload);
    void HandleRecvKickoutMsg(const std::string& payload);
    void HandleRecvStreamAdded(const std::string& payload);
    void HandleRecvStreamDeleted(const std::string& payload);
    void HandleRecvStreamUpdated(const std::string& payload);
    void HandleRecvRoomMsg(const std::string& payload);
    void HandleRecvConversationMsg(const std::string& payload);
    void HandleRecvBigRoomMessage(const std::string& payload);
    void HandleRecvReliableMessage(const std::string& payload);
    void HandleRecvPushLiveMsg(const std::string& payload, uint32_t subCommand);

    const Setting& m_setting;
    IVumoPushClientCallback* m_callback = nullptr;
    State m_state = State::kIdle;
    // Rises with every Reset(): whoever called out sees that the connection he worked for is gone.
    uint64_t m_generation = 0;

    std::unique_ptr<CVUMOITCPCnnSocket> m_connectingSocket;
    std::unique_ptr<CVUMOITCPSocket> m_socket;
    std::string m_received;  // not yet a whole packet
    std::string m_pending;   // packets that the socket has not taken yet

    std::vector<PushServer> m_servers;
    int m_serverIndex = -1;  // of the latest attempt
    std::string m_connectedAddress;
    uint32_t m_reconnectTries = 0;
    uint64_t m_lookup = 0;  // number of the latest name look-up; answers of others are late
    CVUMOTaskIO* m_lookupTask = nullptr;

    uint64_t m_uid = 0;
    std::string m_key;
    std::string m_token;
    bool m_wasLoggedIn = false;  // since PushLogin() or PushRelogin()
    uint32_t m_sessionID = 0;
    std::string m_clientRandom;
    std::string m_clientDigest;
    std::string m_serverRandom;

    uint32_t m_heartbeatIntervalMs;
    uint32_t m_heartbeatTimeoutMs;
    uint32_t m_unansweredHeartbeats = 0;

    BASE::CVumoQueueRunner m_runner;
};

}  // namespace VUMO::ROOM
