#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/modules/net-src/avertp-src/session.h"
#include "engine/net/stream_url.h"

namespace AVE {

// Why a play ended.
enum class PlayEnd : int {
    kStopped = 0,
    kSessionRefused = 100,  // or no connection
    kNoHello = 101,
    kNoSession = 102,
    kPlayFailed = 104,  // refused or not acknowledged
    kPlayDenied = 105,  // the server tells why
    kNoHeartbeat = 106,
    kClosedByServer = 109,
    kFrozen = 110,  // this process stood still
};

// The publisher's devices. The details say why one is off.
struct StreamStatus {
    bool cameraOn = true;
    bool microphoneOn = true;
    uint8_t cameraDetail = 0;
    uint8_t microphoneDetail = 0;
};

// Plays one stream: opens a session, asks for the stream and tells what the server says of it.
// Start, Stop and Post belong to any thread but the connection's, on which all events come and
// which alone may use Session.
class CAveRtpCtrl {
public:
    class IEvents {
    public:
        virtual ~IEvents() = default;
        // The stream is asked for after this.
        virtual void OnSession(const SessionInfo& info) = 0;
        virtual void OnPlayBegin() = 0;
        virtual void OnStreamBegin() = 0;
        virtual void OnStreamEnd() = 0;
        // "first": of this play.
        virtual void OnStreamStatus(const StreamStatus& status, bool first) = 0;
        virtual void OnPictureSize(int width, int height) = 0;
        virtual void OnRequestLimit(int limit) = 0;
        virtual void OnMedia(std::span<uint8_t> packet) = 0;
        virtual void OnHeartbeatSent() = 0;
        virtual void OnHeartbeatReply(const HeartbeatReply& reply) = 0;
        // The end of every Start. "text" is the server's, and mostly empty.
        virtual void OnPlayEnd(PlayEnd reason, std::span<const uint8_t> text) = 0;
    };

    // "events" outlives this.
    CAveRtpCtrl(IEvents& events, std::unique_ptr<CClientConn> connection,
                CCSConn::Settings settings);

    void SetChannelIndex(int index);
    // Whether a play asks for a key frame first; at first it does. Before Start.
    void SetKeyFrameRequest(bool on) { m_requestsKeyFrame = on; }
    // "address" is the server to connect to; without it, the URL's. Negative: nothing was started.
    int Start(const std::string& url, const char* address);
    void Stop();

    CCSConn& Session() { return m_session; }
    const CCSConn& Session() const { return m_session; }

private:
    void OnEstablished(const SessionInfo& info);
    void OnPlayResult(int result);
    void OnPublishBegin();
    void OnPlayDenied(std::span<const uint8_t> packet);
    void OnPlayBegin(std::span<const uint8_t> packet);
    void OnStatus(std::span<const uint8_t> packet);
    void OnMetadata(std::span<const uint8_t> packet);
    void OnSinkAbility(std::span<const uint8_t> packet);
    void OnFailed(CCSConn::Alarm alarm);
    void OnClosed();
    void ReadStatus(std::span<const uint8_t> packet, bool first);

    IEvents& m_events;
    CStreamUrl m_url;
    int m_channelIndex = -1;
    bool m_requestsKeyFrame = true;
    std::atomic<bool> m_stopping{false};

    // The connection's thread.
    std::optional<PlayEnd> m_end;  // none while the play is in order
    std::vector<uint8_t> m_endText;
    StreamStatus m_status;
    std::optional<uint32_t> m_statusNumber;
    std::optional<uint32_t> m_metadataNumber;

    CCSConn m_session;  // last: its thread uses the rest
};

}  // namespace AVE
