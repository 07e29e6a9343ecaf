// One RTMP connection that plays, or publishes, one stream.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "engine/modules/net-src/rtmp-src/rtmp_channel.h"
#include "engine/modules/net-src/rtmp-src/rtmp_handshake.h"
#include "engine/net/stream_url.h"
#include "engine/net/tcp_client.h"

namespace AVE {

enum class RtmpState {
    None = 0,
    ServerConnected = 1,
    HandshakeDone = 2,
    AppConnected = 3,
    StreamCreated = 4,
    PlayStarted = 5,
    PublishStarted = 6,
    Unpublished = 7,
    StreamBegin = 8,
    StreamEnd = 9,  // of the stream; the connection stays
    Disconnected = 10,
};

// Why a connection ended. These are the reasons that a play end reports.
enum class RtmpError {
    None = 0,  // also an ordinary stop
    Connect = 1,
    Handshake = 2,
    App = 3,
    CreateStream = 4,
    PublishRefused = 5,
    ServerDisconnect = 6,
};

// What a published stream says of itself.
struct RtmpMetaData {
    int width = 0;
    int height = 0;
    int videoBitrate = 0;  // bits a second
    int frameRate = 0;
    int videoCodec = 7;  // as in FLV tags
};

// Play, Publish and Stop come from the owner's thread. Everything received is reported on the
// connection's thread, from where none of the three may be called. Every connection that was begun
// ends with exactly one event Disconnected, before Stop returns.
class CRtmpClient final : private IRtmpChannelEvents {
public:
    using EventHandler = std::function<void(RtmpState, RtmpError)>;
    // The payload of a message, an FLV tag's body. It may be changed during the call.
    using MediaHandler = std::function<void(uint8_t* data, int length, uint32_t timeMs)>;

    explicit CRtmpClient(const char* name);
    ~CRtmpClient();

    // Before Play.
    void SetEventDelegate(EventHandler d) { m_onEvent = std::move(d); }
    void SetAudioDelegate(MediaHandler d) { m_onAudio = std::move(d); }
    void SetVideoDelegate(MediaHandler d) { m_onVideo = std::move(d); }
    void SetChannelIndex(int index) { m_tcp.SetChannelIndex(index); }
    // As CTcpClient has them.
    void SetBatchDelegate(MemberDelegate<bool()> d) { m_tcp.SetBatchDelegate(std::move(d)); }
    void ReadNow() { m_tcp.ReadNow(); }
    void WakeUp() { m_tcp.WakeUp(); }

    // `address` is the server to connect to, or null for the URL's host. -1: not a stream's URL, or
    // out of descriptors or threads; nothing was begun.
    int Play(const char* url, const char* address) { return Begin(url, address, false); }
    int Publish(const char* url, const char* address) { return Begin(url, address, true); }
    void Stop();

    // For a stream being published; any thread. -1 while it isn't.
    int SendMetaData(const RtmpMetaData& info, uint32_t timeMs);
    int SendVideo(std::span<const uint8_t> tag, uint32_t timeMs);
    int SendAudio(std::span<const uint8_t> tag, uint32_t timeMs);
    void Unpublish();

private:
    int Begin(const char* url, const char* address, bool publish);
    void SetState(RtmpState state);
    RtmpError DisconnectReason() const;
    void Fail();

    // The connection's delegates.
    void OnConnected();
    void OnDisconnected();
    int OnData(std::span<uint8_t> bytes);
    int OnHandshakeData(std::span<const uint8_t> bytes);
    void OnIdle();

    bool WantsMessage() override { return m_tcp.WantsMore(); }
    void OnAudioMessage(uint8_t* data, int length, uint32_t timeMs) override;
    void OnVideoMessage(uint8_t* data, int length, uint32_t timeMs) override;
    void OnStreamBegin(uint32_t streamId) override;
    void OnStreamEnd(uint32_t streamId) override;
    void OnConnectResult(bool ok) override;
    void OnCreateStreamResult(bool ok, int streamId) override;
    void OnStatus(std::string_view level, std::string_view code) override;

    // Commands.
    void SendConnect();
    void SendCommand(std::string_view method, double transactionId, RtmpHeaderPolicy policy,
                     const std::string* streamName = nullptr);
    void SendPlay();
    void SendPublish();
    std::string StreamName() const;

    const std::string m_name;
    EventHandler m_onEvent;
    MediaHandler m_onAudio;
    MediaHandler m_onVideo;

    CStreamUrl m_url;
    bool m_publish = false;
    std::atomic<bool> m_stopping{false};   // wins over whatever the connection ends with
    std::atomic<bool> m_streaming{false};  // between the start status and the connection's end
    std::atomic<bool> m_firstAudio{true};
    std::atomic<int> m_streamId{-1};

    // Of the connection's thread.
    RtmpState m_state = RtmpState::None;
    RtmpError m_error = RtmpError::None;
    CRtmpHandshake m_handshake;
    CRtmpChannel m_channel;

    CTcpClient m_tcp;  // last: its thread uses the rest
};

}  // namespace AVE
