/*
 * Drives one RTMP connection through handshake, connect and createStream to play or publish.
 * Received bytes go to the handshake until it is done and then to the channel, whose callbacks
 * arrive here and send the next commands. The state reached on the way decides which error the end
 * of the connection reports. A failure just closes the connection; OnDisconnected then reports it
 * and resets the fields for the next one.
 */
#include "engine/modules/net-src/rtmp-src/rtmp_client.h"

#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

constexpr int kDefaultPort = 1935;
// A silent connection is answered with an acknowledgement after this time.
constexpr int kIdleMs = 100;

}  // namespace

CRtmpClient::CRtmpClient(const char* name)
    : m_name(name ? name : "---"), m_channel(m_name, *this, [this](const uint8_t* data, int size) {
          return m_tcp.Send({data, static_cast<size_t>(size)});
      }) {
    m_tcp.SetConnectDelegate([this] { OnConnected(); });
    m_tcp.SetDisconnectDelegate([this] { OnDisconnected(); });
    m_tcp.SetDataDelegate([this](std::span<uint8_t> bytes) { return OnData(bytes); });
    m_tcp.SetPollTimeoutDelegate([] { return kIdleMs; });
    m_tcp.SetIdleDelegate([this] { OnIdle(); });
}

CRtmpClient::~CRtmpClient() {
    Stop();
}

int CRtmpClient::Begin(const char* url, const char* address, bool publish) {
    // The old connection must be over before the fields that its thread uses are set anew.
    Stop();
    m_stopping = false;
    m_publish = publish;
    m_state = RtmpState::None;
    m_error = RtmpError::None;
    if (m_url.Parse(url ? url : "") != 0) return -1;

    m_tcp.StartThread(publish ? "rtmp-pubish" : "rtmp-play");
    // `address` replaces the URL's host but not its port: that still comes from the URL, or is
    // 1935 where the URL gives none.
    const int port = m_url.GetPort() ? m_url.GetPort() : kDefaultPort;
    return m_tcp.Connect(address ? address : m_url.GetHost().c_str(), static_cast<uint16_t>(port));
}

void CRtmpClient::Stop() {
    // Set before the disconnect, so that DisconnectReason finds it and reports an ordinary stop.
    m_stopping = true;
    m_streaming = false;
    m_tcp.Disconnect();
}

// Clears the error as well, so an error meant for the disconnect event must be set after the last
// change of state.
void CRtmpClient::SetState(RtmpState state) {
    m_state = state;
    m_error = RtmpError::None;
    if (m_onEvent) m_onEvent(state, RtmpError::None);
}

// Ends the connection; its end reports the error of the state reached.
void CRtmpClient::Fail() {
    m_streaming = false;
    m_tcp.Close();
}

void CRtmpClient::OnConnected() {
    SetState(RtmpState::ServerConnected);
    m_tcp.Send(m_handshake.Start(GetTickMs()));
}

// One read may hold the end of the handshake and the first chunks. If the handshake uses 1536 of
// 1600 bytes and is done, the channel gets the other 64 at once, and the result counts both parts.
int CRtmpClient::OnData(std::span<uint8_t> bytes) {
    size_t used = 0;
    if (m_handshake.GetState() != CRtmpHandshake::State::Done) {
        used = OnHandshakeData(bytes);
        if (m_handshake.GetState() != CRtmpHandshake::State::Done || used == bytes.size())
            return static_cast<int>(used);
    }
    const int more = m_channel.OnData(bytes.data() + used, static_cast<int>(bytes.size() - used));
    return more < 0 ? -1 : static_cast<int>(used) + more;
}

int CRtmpClient::OnHandshakeData(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> reply;
    const int used = m_handshake.Read(bytes, GetTickMs(), reply);
    // The reply goes first: if the server's last block came in the same read, SendConnect follows
    // below, and the server expects the handshake's answer before any chunk.
    if (!reply.empty()) m_tcp.Send(reply);
    if (m_handshake.GetState() == CRtmpHandshake::State::Failed) Fail();
    if (m_handshake.GetState() == CRtmpHandshake::State::Done) {
        SetState(RtmpState::HandshakeDone);
        SendConnect();
    }
    return used;
}

void CRtmpClient::OnIdle() {
    if (m_streaming && !m_publish) m_channel.SendAcknowledgement();
}

// The last state reached names the step that did not succeed: a connection that ends in
// HandshakeDone got no good answer to its connect command, hence App. In StreamCreated an error
// noted by OnStatus goes before the general one.
RtmpError CRtmpClient::DisconnectReason() const {
    if (m_stopping) return RtmpError::None;
    switch (m_state) {
        case RtmpState::None:
            return RtmpError::Connect;
        case RtmpState::ServerConnected:
            return RtmpError::Handshake;
        case RtmpState::HandshakeDone:
            return RtmpError::App;
        case RtmpState::AppConnected:
            return RtmpError::CreateStream;
        case RtmpState::StreamCreated:
            return m_error != RtmpError::None ? m_error : RtmpError::ServerDisconnect;
        case RtmpState::Unpublished:
        case RtmpState::Disconnected:
            return RtmpError::None;
        default:
            return RtmpError::ServerDisconnect;
    }
}

void CRtmpClient::OnDisconnected() {
    m_tcp.Close();  // nobody's late message is queued for the next connection
    m_streaming = false;
    Log("[INFO] rtmp[%s]: Disconnected from server\n", m_name.c_str());
    // Worked out before the resets below, which clear the state and error that it is read from.
    const RtmpError reason = DisconnectReason();
    if (m_onEvent) m_onEvent(RtmpState::Disconnected, reason);
    m_channel.Reset();
    // The next connection's first audio message needs a full header again.
    m_firstAudio = true;
    m_streamId = -1;
    m_state = RtmpState::None;
    m_error = RtmpError::None;
}

void CRtmpClient::OnAudioMessage(uint8_t* data, int length, uint32_t timeMs) {
    if (m_onAudio) m_onAudio(data, length, timeMs);
}

void CRtmpClient::OnVideoMessage(uint8_t* data, int length, uint32_t timeMs) {
    if (m_onVideo) m_onVideo(data, length, timeMs);
}

void CRtmpClient::OnStreamBegin(uint32_t streamId) {
    // m_streamId is -1 until createStream is answered, so events of other streams, or of none yet
    // created, change nothing.
    if (static_cast<int>(streamId) == m_streamId) SetState(RtmpState::StreamBegin);
}

void CRtmpClient::OnStreamEnd(uint32_t streamId) {
    if (static_cast<int>(streamId) == m_streamId) SetState(RtmpState::StreamEnd);
}

void CRtmpClient::OnConnectResult(bool ok) {
    Log(ok ? "[INFO] rtmp[%s]: Connect Okay\n" : "[INFO] rtmp[%s]: Connect Error\n",
        m_name.c_str());
    if (!ok) return Fail();
    SetState(RtmpState::AppConnected);

    const std::string stream = StreamName();
    if (m_publish) {
        SendCommand("releaseStream", 0, RtmpHeaderPolicy::SameStream, &stream);
        SendCommand("FCPublish", 0, RtmpHeaderPolicy::SameStream, &stream);
    } else {
        m_channel.SendWindowAckSize();
        m_channel.SendSetBufferLength(0, 300);
    }
    // Takes a new transaction id, unlike the commands around it, which send 0. Its answer brings
    // the stream id without which neither play nor publish can be sent.
    SendCommand("createStream", m_channel.NextTransactionId(), RtmpHeaderPolicy::SameStream);
    if (!m_publish) SendCommand("FCSubscribe", 0, RtmpHeaderPolicy::SameStream, &stream);
    SendCommand("_checkbw", 0, RtmpHeaderPolicy::Full);
}

void CRtmpClient::OnCreateStreamResult(bool ok, int streamId) {
    if (!ok) {
        Log("[INFO] rtmp[%s]: createStream Error\n", m_name.c_str());
        return Fail();
    }
    Log("[INFO] rtmp[%s]: createStream Okay [%d]\n", m_name.c_str(), streamId);
    SetState(RtmpState::StreamCreated);
    // Must be set before the command below, which reads it as its message stream id. From here on
    // OnStreamBegin and OnStreamEnd can match it too.
    m_streamId = streamId;
    if (m_publish)
        SendPublish();
    else
        SendPlay();
}

void CRtmpClient::OnStatus(std::string_view level, std::string_view code) {
    const char* name = m_name.c_str();
    Log("[INFO] rtmp[%s]: onStatus [%.*s] [%.*s]\n", name, static_cast<int>(level.size()),
        level.data(), static_cast<int>(code.size()), code.data());

    if (code == "NetStream.Play.Start" || code == "NetStream.Publish.Start") {
        // A start status that comes in after Stop has begun must not open the media calls again.
        m_streaming = !m_stopping;
        SetState(code == "NetStream.Play.Start" ? RtmpState::PlayStarted
                                                : RtmpState::PublishStarted);
    } else if (code == "NetStream.Publish.BadName" || code == "NetStream.Publish.Already") {
        Log("[WARNING] rtmp[%s]: onStatus with error [NetStream.Publish.BadName], disconnect from "
            "server\n",
            name);
        // Stays until OnDisconnected reads it, as Fail changes no state.
        m_error = RtmpError::PublishRefused;
        Fail();
    } else if (code == "NetStream.Unpublish.Success") {
        SetState(RtmpState::Unpublished);
    } else if (level == "error") {
        // Tested last, so that the codes above are handled in their own way whatever their level.
        Log("[WARNING] rtmp[%s]: onStatus with error, disconnect from server\n", name);
        Fail();
    }
}

}  // namespace AVE
