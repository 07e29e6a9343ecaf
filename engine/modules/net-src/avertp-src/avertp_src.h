#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/framework/break_trace_processor.h"
#include "engine/framework/net_source.h"
#include "engine/modules/net-src/avertp-src/media_receiver.h"
#include "engine/modules/net-src/avertp-src/stream_control.h"

namespace AVE {

class CEngineContext;

// The source for avertp:// addresses, the service's own transport over UDP. Its video pin gets
// packets, which the next module joins to frames; its audio pin gets frames.
// Plays one stream at a time and never retries: a play ends with a PlayEnd as its reason.
class CAveRtpSrc final : public CNetSource, private CAveRtpCtrl::IEvents, CMediaReceiver::ILink {
public:
    // The context may be null; with one, stream events are traced.
    CAveRtpSrc(NetSourceStatus& status, const CEngineContext* context);
    // Over a connection of the caller's choice. "repeatCommands": it may lose packets.
    CAveRtpSrc(NetSourceStatus& status, const CEngineContext* context,
               std::unique_ptr<CClientConn> connection, bool repeatCommands);
    ~CAveRtpSrc() override { Stop(); }

    void SetChannelIndex(int32_t index) override;
    // Whether a play asks for a key frame first; at first it does. Before Start.
    void SetKeyFrameRequest(bool on) { m_control.SetKeyFrameRequest(on); }
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start(const char* url, const char* address, uint64_t userValue) override;
    int Stop() override;
    // Video layer 0 or 1; -1 or 255 for any. Another value keeps the layer.
    int ActivateStream(Medium medium, bool active, int layer) override;
    void DeliverNow() override;
    int GetPlayStatus(NetSourceReport& report, const DecodedVideoInfo& decoded) override;
    // For the source's own thread.
    CBitrateCounter* GetBitrateCounter() override { return &m_receiver.BitrateCounter(); }
    int GetVideoCodec() override;

private:
    static constexpr uint8_t kAnyLayer = 255;
    // What the application wants to receive.
    struct Reception {
        bool audio = true;
        bool video = true;
        uint8_t layer = kAnyLayer;
    };

    void OnSession(const SessionInfo& info) override;
    void OnPlayBegin() override;
    void OnStreamBegin() override;
    void OnStreamEnd() override;
    void OnStreamStatus(const StreamStatus& status, bool first) override;
    void OnPictureSize(int width, int height) override;
    void OnRequestLimit(int limit) override { m_receiver.SetRequestLimit(limit); }
    void OnMedia(std::span<uint8_t> packet) override;
    void OnHeartbeatSent() override;
    void OnHeartbeatReply(const HeartbeatReply& reply) override;
    void OnPlayEnd(PlayEnd reason, std::span<const uint8_t> text) override;

    int Send(PacketBytes packet) override { return m_control.Session().Send(std::move(packet)); }
    const CRoundTrip& RoundTrip() const override { return m_control.Session().RoundTrip(); }
    uint8_t Loss() const override { return m_control.Session().Loss(); }

    void OnNetworkQuality(std::span<const uint8_t> packet);
    void Reset();
    void ApplyReception();
    void SendToBoth(ModuleCommand::Code code) const;
    void Trace(TraceEvent::Type type) const;

    const CEngineContext* m_context;
    std::string m_url;
    uint64_t m_userValue = 0;
    ModulePin m_video;
    ModulePin m_audio;

    std::mutex m_mutex;  // guards the next three
    Reception m_reception;
    bool m_sessionReady = false;
    TransportVideoInfo m_videoInfo;

    // The connection's thread.
    Reception m_applied;
    StreamStatus m_streamStatus;
    bool m_interrupted = false;  // the stream has ended and not begun again
    int m_emptyReplies = 0;      // heartbeat replies since the last media
    std::string m_externalAddress;
    std::optional<uint16_t> m_lastQuality;  // number of the packet
    CMediaReceiver m_receiver;

    CAveRtpCtrl m_control;  // last: its thread uses the rest
};

}  // namespace AVE
