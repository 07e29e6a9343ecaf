#pragma once

#include <cstdint>
#include <optional>

#include "engine/framework/member_delegate.h"
#include "engine/record/audio_packet_ring.h"
#include "engine/video/lateness_estimator.h"

namespace AVE {

// Holds a stream's audio just long enough to put it in order, and releases it at an even pace.
// Time passes only with calls: whoever feeds another medium of the stream calls OnTick, or the last
// packets before a pause stay inside. Packets carry their format. `nowMs` is monotonic.
class CRecordAudioJitter {
public:
    // Receives every frame in order; lost ones have kFrameLost and the format of those before.
    MemberDelegate<int(MediaFrame&)> output;
    // After each packet.
    MemberDelegate<void(int64_t nowMs)> packetHook;

    void Push(const MediaFrame& packet, int64_t nowMs);
    void OnTick(int64_t nowMs);
    // Releases everything at once.
    void Flush();
    void Reset(bool freeBuffers);

private:
    void AdoptFormat(const MediaFormat& format);
    void Playout(int64_t nowMs);
    // One step of the play-out. False: nothing was due.
    bool PlayNext(int64_t nowMs);
    void Steer();
    void Release(MediaFrame& frame);

    CLatenessEstimator m_lateness{0.98f};
    CAudioPacketRing m_ring;
    std::optional<MediaFormat> m_format;      // of the packets in the ring
    std::optional<MediaFormat> m_lastFormat;  // of the last frame released

    // A frame stamped m_baseTimeMs is due at m_baseArrivalMs, the others accordingly.
    int64_t m_baseTimeMs = 0;
    int64_t m_baseArrivalMs = 0;
    bool m_resync = true;
    int64_t m_lastPlayoutMs = 0;  // 0: never
    int64_t m_lastReleaseMs = 0;
    int64_t m_lastReleasedTimeMs = 0;
};

}  // namespace AVE
