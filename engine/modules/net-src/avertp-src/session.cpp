/*
 * Runs one session as a state machine on the connection's thread. A connection leads to a hello, a
 * server hello that matches leads to a request for a session, and session info with the same nonce
 * establishes it; from then on heartbeats keep it alive. Packets pass from the connection to the
 * channel, which hands commands to OnCommand and acknowledgements to the sender. A failure marks
 * the connection as closing, and the cleanup follows in OnClosed and Reset.
 */
#include "engine/modules/net-src/avertp-src/session.h"

#include <algorithm>
#include <utility>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"
#include "engine/modules/net-src/avertp-src/random.h"

namespace AVE {
namespace {

constexpr uint32_t kRetryMs = 100;
constexpr int kMaxHellos = 20;   // repeated ones
constexpr int kMaxRetries = 50;  // hellos and requests for a session together
constexpr uint32_t kRefusalMs = 500;
constexpr uint32_t kHeartbeatMs = 1000;
constexpr int kMaxMissedReplies = 10;
constexpr int kFrozenMs = 9999;
constexpr int kMaxRoundTripMs = 60000;

constexpr char kName[] = "src-cs";  // in log lines

}  // namespace

CCSConn::CCSConn(std::unique_ptr<CClientConn> connection, Events events, Settings settings)
    : m_connection(std::move(connection)),
      m_events(std::move(events)),
      m_settings(std::move(settings)),
      m_timers([this] { m_connection->WakeUp(); }, m_settings.clock),
      m_channel({.send = [this](auto packet) { return m_connection->Send(packet); },
                 .command = [this](auto packet) { OnCommand(packet); },
                 .acknowledgement = [this](auto packet) { m_sender.OnAcknowledgement(packet); },
                 .media = m_events.media},
                m_settings.clock),
      m_sender([this](auto packet) { return m_channel.Send(packet); }, m_timers,
               m_settings.repeatCommands),
      m_dispatcher([this](auto packet) { return m_channel.Send(packet); }) {
    m_connection->SetDelegates({
        .received =
            [this](const CClientConn::Packet& packet) {
                // The time a packet has already waited is taken off, so that round trips don't
                // include it: handled at 5000 with an age of 30, it arrived at 4970.
                m_arrival = m_settings.clock() - packet.ageMs;
                m_channel.OnPacket(packet.bytes, packet.address, packet.port);
            },
        .connected = [this] { OnConnected(); },
        .closed = [this] { OnClosed(); },
        .pollTimeout = [this] { return m_timers.Run(); },
        .mayGather = m_settings.mayGather,
    });
    // With a long way to the server several hellos and requests are answered.
    for (const Command late : {kCommandServerHello, kCommandSessionInfo})
        Register(late, [](auto) {});
    // The dispatcher calls this one for an established session; a failure before that goes to
    // OnRefusal instead.
    Register(kCommandSessionFailed, [this](auto packet) { OnSessionFailed(packet); });
    Register(kCommandHeartbeatReply, [this](auto packet) { OnHeartbeatReply(packet); });
    Register(kCommandAuthRequest, [this](auto packet) { OnAuthRequest(packet); });
}

void CCSConn::SetChannelIndex(int index) {
    m_channelIndex = index;
    m_connection->SetChannelIndex(index);
}

int CCSConn::Start(const std::string& host, uint16_t port, const std::string& threadName) {
    Stop();
    m_connection->SetServer(host, port);
    return m_connection->Open(threadName);
}

// The order matters: Reset touches what the connection's thread uses until Close returns.
void CCSConn::Stop() {
    m_connection->Close();
    Reset();
}

// A timer without delay carries the task to the connection's thread. With a result other than kDue
// the task is dropped without being run.
void CCSConn::Post(MemberDelegate<void()> task) {
    m_timers.Schedule(0, [task = std::move(task)](int result) {
        if (result == CCSTimers::kDue) task();
    });
}

// Runs at the end of OnClosed and again in Stop, so each step must bear being repeated.
void CCSConn::Reset() {
    m_dispatcher.Reset();
    m_sender.Reset();
    m_timers.CancelAll();
    m_channel.Reset();
    m_roundTrip.Reset();
    m_state = State::kIdle;
}

// The event goes first so that the listener knows the reason before the closed event comes. Close
// only marks the connection, so callers go on running after this.
void CCSConn::Fail(Alarm alarm) {
    if (m_events.failed) m_events.failed(alarm);
    Close();
}

// The time and nonce are chosen once per connection and stay the same in repeated hellos, so an
// answer to any of them matches. The state is set first because SendRequest and WaitForAnswer go
// by it.
void CCSConn::OnConnected() {
    m_state = State::kHelloSent;
    m_helloTime = m_settings.clock();
    m_nonce = Random64();
    m_retries = 0;
    m_isRefused = false;
    SendRequest();
    WaitForAnswer();
}

// The close commands and the closed event come before Reset, while the channel still has its
// session and the listener can still read the round trip.
void CCSConn::OnClosed() {
    m_heartbeatTimer.Stop();
    m_retryTimer.Stop();
    m_refusalTimer.Stop();
    // None is acknowledged; one will arrive.
    for (int i = 0; i < 3; ++i) SendCommand(CloseSessionCommand(m_settings.clock()));
    if (m_events.closed) m_events.closed();
    Reset();
}

void CCSConn::SendRequest() {
    const std::string clientType =
        m_settings.clientType ? m_settings.clientType() : "record-client";
    if (m_state == State::kHelloSent) {
        SendCommand(HelloCommand(m_helloTime, m_nonce, clientType));
        return;
    }
    const int protocol = GetEngineConfig().Get(config::kClientProtocolVersion);
    SendCommand(CreateSessionCommand(m_server, clientType, static_cast<uint8_t>(protocol),
                                     CEasyECDSA::Shared().PublicKey()));
}

// Each timer fires once and is started anew from its own callback. The chain ends by itself when
// the state is neither kHelloSent nor kCreating.
void CCSConn::WaitForAnswer() {
    m_retryTimer.Start(kRetryMs, [this](int result) {
        const bool hello = m_state == State::kHelloSent;
        if (result != CCSTimers::kDue || (!hello && m_state != State::kCreating)) return;
        // The count runs on from hello to creation. Without a server hello the 21st firing fails,
        // about 2.1 s after connecting; without a session the 51st does, after about 5.1 s in all.
        if (++m_retries > (hello ? kMaxHellos : kMaxRetries))
            return Fail(hello ? Alarm::kNoHello : Alarm::kNoSession);
        // Where the connection loses nothing, the request is not sent again, but the waiting is
        // still counted.
        if (m_settings.repeatCommands) SendRequest();
        WaitForAnswer();
    });
}

// Until there is a session, anybody can send what it begins with. So that is compared with what was
// asked, costs next to nothing, and is not counted: the true answer must get through.
void CCSConn::OnCommand(std::span<const uint8_t> packet) {
    if (m_state == State::kEstablished) return m_dispatcher.OnCommand(packet);
    switch (ReadCommandHeader(packet).command) {
        case kCommandServerHello:
            return OnServerHello(packet);
        case kCommandSessionInfo:
            return OnSessionInfo(packet);
        case kCommandSessionFailed:
            return OnRefusal(packet);
        case kCommandAuthRequest:
            // The server has the key by now.
            if (m_state == State::kCreating) m_dispatcher.OnCommand(packet);
            return;
        default:
            return;
    }
}

void CCSConn::OnServerHello(std::span<const uint8_t> packet) {
    const auto hello = ReadServerHello(packet);
    // The server must echo both the time and the nonce of our hello; otherwise the answer belongs
    // to another attempt or wasn't asked for.
    if (m_state == State::kIdle || !hello || hello->helloTime != m_helloTime ||
        hello->nonce != m_nonce) {
        if (m_refusals.Allows())
            Log("[INFO] cs-conn: server hello not match, Channel_Index:%d [%s]\n", m_channelIndex,
                kName);
        return;
    }
    m_server = *hello;
    if (m_state == State::kCreating) return;  // the next request will say so
    Log("[INFO] cs-conn: receive server hello [%s], Channel_Index:%d [%s]\n", hello->text.c_str(),
        m_channelIndex, kName);
    m_state = State::kCreating;
    // Counted from the first hello, so repeats lengthen it. OnRefusal adds it to an unsigned
    // delay, hence never below zero.
    m_helloMs = std::max(0, ElapsedMs(m_helloTime, m_arrival));
    SendRequest();
}

// It doesn't say whom it answers and may be forged. So a session that is given all the same still
// counts, for as long as the answer may take when some packets are lost.
void CCSConn::OnRefusal(std::span<const uint8_t> packet) {
    // Only the first refusal starts the timer, so a stream of them can't keep putting off the end.
    if (m_state != State::kCreating || std::exchange(m_isRefused, true)) return;
    Log("[WARNING] cs-conn: session failed [%u]\n", CommandBody(packet).U32());
    // If the hello took 250 ms, the session may still come for 2 * 250 + 500 = 1000 ms.
    m_refusalTimer.Start(2 * m_helloMs + kRefusalMs, [this](int result) {
        if (result == CCSTimers::kDue && m_state == State::kCreating) Close();
    });
}

void CCSConn::OnSessionFailed(std::span<const uint8_t> packet) {
    Log("[WARNING] cs-conn: session failed [%u]\n", CommandBody(packet).U32());
    // From here on OnCommand acts on no further command while the connection is closing.
    m_state = State::kIdle;
    Close();
}

void CCSConn::OnSessionInfo(std::span<const uint8_t> packet) {
    if (m_state != State::kCreating) {
        if (m_refusals.Allows())
            Log("[WARNING] cs-conn: receive session info in wrong state [%d]\n",
                static_cast<int>(m_state));
        return;
    }
    const auto info = ReadSessionInfo(packet);
    if (!info) {
        if (m_refusals.Allows()) Log("[WARNING] cs-conn: session info cmd error.\n");
        return;
    }
    // The nonce ties the session to this connection's request; the state stays as it is, so the
    // right answer can still follow.
    if (info->nonce != m_nonce) {
        if (m_refusals.Allows())
            Log("[INFO] cs-conn: session info received, Channel_Index:%d [%s], BUT doen't seem to "
                "requested by us\n",
                m_channelIndex, kName);
        return;
    }
    Log("[INFO] cs-conn: session info received, Channel_Index:%d [%s], sid: %d, external ip:%s, "
        "port:%u\n",
        m_channelIndex, kName, static_cast<int>(info->session), AddressText(info->address).c_str(),
        info->port);
    m_state = State::kEstablished;
    // The dispatcher may have handled authentication requests during creation and starts afresh
    // for the session. The channel must have its protocol and session before the heartbeat and the
    // established event, as both send through it.
    m_dispatcher.Reset();
    m_auth.SetSession(ReadPacketHeader(packet), info->address, info->port);
    m_channel.SetProtocol(info->protocol);
    m_channel.SetSession(info->session);

    m_missedReplies = 0;
    m_lastHeartbeat = m_settings.clock();
    SendHeartbeat();
    WaitForHeartbeat();
    if (m_events.established) m_events.established(*info);
}

void CCSConn::SendHeartbeat() {
    if (SendCommand(HeartbeatCommand(m_settings.clock())) > 0 && m_events.heartbeatSent)
        m_events.heartbeatSent();
}

void CCSConn::WaitForHeartbeat() {
    m_heartbeatTimer.Start(kHeartbeatMs, [this](int result) {
        if (result != CCSTimers::kDue) return;
        const uint32_t now = m_settings.clock();
        // The exchange leaves in "last" the time of the previous firing, so the difference below
        // is the gap between two firings.
        const uint32_t last = std::exchange(m_lastHeartbeat, now);
        SendHeartbeat();
        WaitForHeartbeat();
        // A reply sets the count to zero. Without any, the 11th firing makes it 11 and ends the
        // session, about 11 s after it was established. The timer has been started again by then;
        // OnClosed stops it.
        if (++m_missedReplies > kMaxMissedReplies) {
            Log("[WARNING] cs_conn: timeout\n");
            Fail(Alarm::kNoHeartbeat);
        } else if (ElapsedMs(last, now) > kFrozenMs) {
            Log("[WARNING] cs_conn: hb is frozen, %u->%u\n", last, now);
            Fail(Alarm::kFrozen);
        }
    });
}

void CCSConn::OnHeartbeatReply(std::span<const uint8_t> packet) {
    const HeartbeatReply reply = ReadHeartbeatReply(packet);
    const uint32_t now = m_settings.clock();
    SendCommand(HeartbeatEndCommand(reply, now, Loss()));
    // Done before the time is checked, so a reply with a useless time still proves that the server
    // is there. Further replies to the same heartbeat find zero and are not logged.
    const bool first = std::exchange(m_missedReplies, 0) > 0;  // since the last heartbeat
    // A wrong time would make every resend request wait for ever.
    const int rttMs = reply.sentTime ? ElapsedMs(*reply.sentTime, m_arrival) : -1;
    if (rttMs < 0 || rttMs > kMaxRoundTripMs) return;
    m_roundTrip.Add(rttMs, Loss(), now);
    if (m_events.heartbeatReply) m_events.heartbeatReply(reply);
    if (!first) return;
    // Joins two losses, each in 256ths, as if they were independent: 64 and 64 give (65536 - 192 *
    // 192) >> 8 = 112, or 43.75%, rather than 50%.
    const int totalLoss = (65536 - (256 - Loss()) * (256 - reply.extraLoss)) >> 8;
    Log("[DEBUG] cs_conn[%s] channel_index:%d recv HB, hb-rtt = %dms, pkt lost: %f [%d|%.2f] "
        "ts:[%d-%d]\n",
        kName, m_channelIndex, rttMs, Loss() / 256.0, std::min(rttMs + reply.extraMs, 0xFFFF),
        totalLoss / 256.0, static_cast<int>(*reply.sentTime), static_cast<int>(reply.serverTime));
}

void CCSConn::OnAuthRequest(std::span<const uint8_t> packet) {
    const auto request = ReadAuthRequest(packet);
    if (!request) {
        if (m_refusals.Allows())
            LogError("[ERROR] cs_conn[%s] channel_index:%d decode auth request error\n", kName,
                     m_channelIndex);
        return;
    }
    // Goes straight to the channel and not through m_sender, so no completion or repetition is
    // tied to it.
    if (auto answer = m_auth.Answer(*request)) m_channel.Send(*answer);
}

}  // namespace AVE
