#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "engine/framework/log_limit.h"
#include "engine/framework/net_source_status.h"
#include "engine/modules/net-src/avertp-src/audio_payload.h"
#include "engine/modules/net-src/avertp-src/bitrate_counter.h"
#include "engine/modules/net-src/avertp-src/fec_decoder.h"
#include "engine/modules/net-src/avertp-src/media_time.h"
#include "engine/modules/net-src/avertp-src/retransmit_observer.h"
#include "engine/modules/net-src/avertp-src/round_trip.h"

namespace AVE {

// What happens to the media packets of a session: lost ones are asked for again or rebuilt, audio
// leaves in frames, video packet by packet, for the next module to join. Tells the server how it
// gets on. Used by the connection's thread; "now" is a reading of GetTickMs.
class CMediaReceiver {
public:
    // The session that the packets belong to.
    class ILink {
    public:
        virtual ~ILink() = default;
        virtual int Send(PacketBytes packet) = 0;
        virtual const CRoundTrip& RoundTrip() const = 0;
        virtual uint8_t Loss() const = 0;  // in 1/256
    };

    CMediaReceiver(ILink& link, NetSourceStatus& status) : m_link(link), m_status(status) {}

    void SetVideoPin(const ModulePin& pin) { m_videoPin = pin; }
    void SetAudioPin(const ModulePin& pin) { m_audio.payload.SetOutputPin(pin); }

    // For another session.
    void Reset(uint32_t now);
    // The stream of the same session begins anew.
    void Restart();
    // A session begins.
    void SetProtocol(uint8_t version);
    // How many packets one request may name.
    void SetRequestLimit(int limit);

    // Reception of a medium was switched on or off.
    void SetVideoActive(bool active);
    void SetAudioActive(bool active);

    // "arrival": when it came to this machine, which may be a while ago.
    void OnPacket(std::span<uint8_t> packet, uint32_t now, uint32_t arrival);
    bool LacksPackets() const {
        return m_audio.observer.LacksPackets() || m_video.observer.LacksPackets();
    }

    // The transport's number; -1 before any. Any thread.
    int VideoCodec() const { return m_videoCodec; }
    // A value of Codec; -1 for an unknown number.
    static int EngineCodec(int videoCodec);
    CBitrateCounter& BitrateCounter() { return m_bitrate; }

private:
    struct Medium {
        Medium(PacketClass cls, FECDecoder::Kind kind, int capacity)
            : cls(cls), fec(kind), observer(capacity) {}
        const PacketClass cls;
        FECDecoder fec;
        CRetransmitObserver observer;
        bool active = true;
    };
    struct Audio : Medium {
        Audio() : Medium(PacketClass::kAudio, FECDecoder::Kind::kAudio, 256) {}
        CAudioPayload payload;
    };
    struct Video : Medium {
        Video() : Medium(PacketClass::kVideo, FECDecoder::Kind::kVideo, 2048) {}
    };

    void OnAudio(std::span<uint8_t> packet, bool rebuilt);
    void OnVideo(std::span<uint8_t> packet, bool rebuilt);
    void OnFec(Medium& medium, std::span<uint8_t> packet);
    void TakeRebuilt(const Medium& medium, FECDecoder::Packets packets);
    bool SendVideoFormat(int codec);
    bool RefuseEnciphered(std::span<const uint8_t> packet);
    void MeasureArrival(std::span<const uint8_t> packet, size_t header);
    void MeasureRate(std::span<const uint8_t> packet, size_t header);
    void Follow(Medium& medium, CRetransmitObserver::Arrival arrival, bool rebuilt,
                uint16_t frameStart, bool mayStart);
    void RequestLost(Medium& medium);
    void ReportReceived();
    bool IsOld() const { return m_protocol == kProtocolOld; }
    bool HasFec() const { return m_protocol > 0x3F; }

    ILink& m_link;
    NetSourceStatus& m_status;
    ModulePin m_videoPin;

    Audio m_audio;
    Video m_video;
    CMediaTime m_mediaTime;
    CBitrateCounter m_bitrate;
    CArrivalDelayEstimator m_delay;

    uint32_t m_now = 0;      // of the packet that is being handled,
    uint32_t m_arrival = 0;  // as this
    uint8_t m_protocol = kProtocolCurrent;
    std::atomic<int> m_videoCodec{-1};
    size_t m_requestLimit = 1;
    CRateLimit m_videoFormats{20, 60000};  // codecs are opened for each
    // A sender that leaves out thousands of numbers must not be answered with as many packets.
    CRateLimit m_requests{1000, 500};
    uint32_t m_lastReport = 0;
    CLogLimit m_refusals;
};

}  // namespace AVE
