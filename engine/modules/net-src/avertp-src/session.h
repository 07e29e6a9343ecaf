#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "engine/framework/cs_timers.h"
#include "engine/framework/log_limit.h"
#include "engine/modules/net-src/avertp-src/channel.h"
#include "engine/modules/net-src/avertp-src/client_auth.h"
#include "engine/modules/net-src/avertp-src/command_dispatcher.h"
#include "engine/modules/net-src/avertp-src/command_sender.h"
#include "engine/modules/net-src/avertp-src/commands.h"
#include "engine/modules/net-src/avertp-src/connection.h"
#include "engine/modules/net-src/avertp-src/round_trip.h"

namespace AVE {

// A session with a media server: says hello, creates the session, keeps it alive with heartbeats
// and answers the server's authentication requests.
// Start, Stop and Post belong to any thread but the connection's, on which all events come and
// which alone may use the rest.
class CCSConn {
public:
    enum class Alarm { kNoHello, kNoSession, kNoHeartbeat, kFrozen };
    struct Events {
        MemberDelegate<void(const SessionInfo& info)> established;
        // The session is of no use any more and ends after this.
        MemberDelegate<void(Alarm alarm)> failed;
        // The end of every Start.
        MemberDelegate<void()> closed;
        CCSChannel::Receiver media;
        MemberDelegate<void()> heartbeatSent;
        MemberDelegate<void(const HeartbeatReply& reply)> heartbeatReply;
    };
    struct Settings {
        bool repeatCommands = true;  // the connection may lose packets
        MemberDelegate<std::string()> clientType;
        MemberDelegate<bool()> mayGather;  // see CClientConn
        MemberDelegate<uint32_t()> clock = GetTickMs;
    };

    CCSConn(std::unique_ptr<CClientConn> connection, Events events, Settings settings);
    ~CCSConn() { Stop(); }
    CCSConn(const CCSConn&) = delete;
    CCSConn& operator=(const CCSConn&) = delete;

    void SetChannelIndex(int index);
    // Negative: nothing was started.
    int Start(const std::string& host, uint16_t port, const std::string& threadName);
    // Returns when no event comes any more.
    void Stop();
    // Runs the task on the connection's thread, unless the session ends before.
    void Post(MemberDelegate<void()> task);

    // For commands of the server. Before Start.
    void Register(uint32_t command, CCSCmdDispatcher::Handler handler) {
        m_dispatcher.Register(command, std::move(handler));
    }
    int SendCommand(PacketBytes command, CCSCmdSender::Completion completion = {}) {
        return m_sender.Send(std::move(command), std::move(completion));
    }
    // For all other packets.
    int Send(PacketBytes packet) { return m_channel.Send(packet); }
    // Ends the session soon.
    void Close() { m_connection->MarkClosing(); }

    const CRoundTrip& RoundTrip() const { return m_roundTrip; }
    uint8_t Loss() const { return m_channel.Loss(); }
    // When the packet that is being handled came to this machine.
    uint32_t Arrival() const { return m_arrival; }

private:
    enum class State { kIdle, kHelloSent, kCreating, kEstablished };

    void OnConnected();
    void OnClosed();
    void OnCommand(std::span<const uint8_t> packet);
    void OnServerHello(std::span<const uint8_t> packet);
    void OnSessionInfo(std::span<const uint8_t> packet);
    void OnSessionFailed(std::span<const uint8_t> packet);
    void OnRefusal(std::span<const uint8_t> packet);
    void OnHeartbeatReply(std::span<const uint8_t> packet);
    void OnAuthRequest(std::span<const uint8_t> packet);

    void SendRequest();  // what the state asks for
    void WaitForAnswer();
    void SendHeartbeat();
    void WaitForHeartbeat();
    void Fail(Alarm alarm);
    void Reset();

    const std::unique_ptr<CClientConn> m_connection;
    const Events m_events;
    const Settings m_settings;
    int m_channelIndex = -1;

    CCSTimers m_timers;
    CCSChannel m_channel;
    CCSCmdSender m_sender;
    CCSCmdDispatcher m_dispatcher;
    CCSAuthClient m_auth;

    uint32_t m_arrival = 0;
    State m_state = State::kIdle;
    int m_retries = 0;
    CLogLimit m_refusals;  // of what comes before the session
    uint32_t m_helloTime = 0;
    int m_helloMs = 0;  // until the server answered it
    bool m_isRefused = false;
    uint64_t m_nonce = 0;
    ServerHello m_server;
    CCSTimers::CTimer m_retryTimer{m_timers};
    CCSTimers::CTimer m_refusalTimer{m_timers};

    int m_missedReplies = 0;
    uint32_t m_lastHeartbeat = 0;
    CCSTimers::CTimer m_heartbeatTimer{m_timers};
    CRoundTrip m_roundTrip;
};

}  // namespace AVE
