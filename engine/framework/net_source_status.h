#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <utility>

namespace AVE {

// The picture that the engine decoded last, for sources that report a picture size.
struct DecodedVideoInfo {
    int32_t width = 0;
    int32_t height = 0;
};

// What the own transport knows of its video.
struct TransportVideoInfo {
    bool active = false;    // received at present
    bool cameraOn = false;  // at the sender
    int32_t codec = 0;      // the transport's number; 1 is layered H.264
    int32_t layer = 0;
    int32_t width = 0;  // from the stream's metadata
    int32_t height = 0;
};

// What a play channel's source has received, as it is reported to the engine.
struct NetSourceReport {
    struct Count {
        uint32_t count = 0;
        double perSecond = 0;
    };
    struct Bytes {
        uint64_t bytes = 0;
        double kbps = 0;
    };

    enum CountKind { kCountA, kAudioFrames, kVideoFrames, kCountD, kCountKinds };
    std::array<Count, kCountKinds> counts;

    enum ByteKind {
        kMediaBytes,  // everything below together
        kAudioBytes,
        kVideoBytes,
        kFlaggedVideoBytes,  // video of packets or frames marked as side information
        kAudioRepairBytes,   // the last two: own transport only
        kVideoRepairBytes,
        kByteKinds
    };
    std::array<Bytes, kByteKinds> bytes;

    // Filled by the own transport only.
    int32_t marker1 = -1;
    int32_t marker2 = -1;
    int32_t rttMs = 0;
    uint8_t loss = 0;  // in 1/256
    uint32_t heartbeatsSent = 0;
    uint32_t heartbeatResults = 0;
    int32_t marker3 = -1;
    std::array<uint32_t, 11> rttHistogram{};
    std::array<uint32_t, 8> lossHistogram{};
    int32_t videoWidth = 0;
    int32_t videoHeight = 0;
    int32_t totalRttMs = 0;
    uint8_t totalLoss = 0;  // in 1/256

    // The last heartbeat's round trip and loss to the server, and what the server adds for the
    // way behind it. Fills the totals too.
    void SetNetwork(int32_t ownRttMs, uint8_t ownLoss, int32_t extraRttMs, uint8_t extraLoss);
    // The size of the picture that is shown; 0 when there is none.
    void SetPictureSize(const TransportVideoInfo& video, const DecodedVideoInfo& decoded);
};

// The receive statistics of one play channel. Owned by the channel's source proxy and lent to
// each source it creates. Any thread. "now" is a reading of GetTickMs.
class NetSourceStatus {
public:
    // All zero, the markers -1, the rate window starting now.
    void Reset(uint32_t now);

    void CountFrame(NetSourceReport::CountKind kind);
    // Media that begins after a pause starts a new rate window, so that the first rate doesn't
    // average over the pause: count kMediaBytes for every packet, before its finer kinds.
    void CountBytes(NetSourceReport::ByteKind kind, uint64_t bytes, uint32_t now);

    // For the fields that are not counters: Update([&](NetSourceReport& r) { r.rttMs = rtt; });
    template <class Change>
    void Update(Change&& change) {
        std::lock_guard lock(m_mutex);
        std::forward<Change>(change)(m_report);
    }

    // The report as it stands, with rates computed anew once a second has passed since the last.
    NetSourceReport Report(uint32_t now);

private:
    std::mutex m_mutex;
    NetSourceReport m_report;
    std::array<uint32_t, NetSourceReport::kCountKinds> m_lastCounts{};
    std::array<uint64_t, NetSourceReport::kByteKinds> m_lastBytes{};
    uint32_t m_windowStart = 0;
};

using NetRecvStats = NetSourceStatus;

}  // namespace AVE
