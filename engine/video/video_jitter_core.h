#pragma once

#include <cstdint>

#include "engine/framework/member_delegate.h"
#include "engine/video/frame_assembler.h"
#include "engine/video/lateness_estimator.h"

namespace AVE {

// Makes whole frames of the own transport's video packets for a record, and holds them just long
// enough for lost pieces to come after all.
//
// Time passes only with calls: whoever feeds the stream's other medium calls OnTick, or the last
// frames before a pause stay inside. `nowMs` is monotonic. One thread at a time.
class CVideoJitterCore {
public:
    // Receives every frame in order, with start codes and its format.
    CEncodedFrameAssembler::Output output;

    // One packet, whole; its time stamp is that of its frame. -1: it is damaged.
    int OnPacket(const MediaFrame& packet, int64_t nowMs);
    void OnTick(int64_t nowMs);
    // Releases everything at once.
    void Flush();
    void Reset();
    // After a pause and a flush. Pictures that go on where the stream stopped need no key frame.
    void Resume();

private:
    void Playout(int64_t nowMs);
    bool PlayNext(int64_t now);
    void Steer(int64_t lateBy);

    CEncodedFrameAssembler m_frames;
    CLatenessEstimator m_lateness{0.995f};
    int m_posters = 0;
    int64_t m_lastPacketMs = 0;
    int64_t m_lastPacketTime = 0;  // its frame's time stamp
    int64_t m_period = 0;          // from one frame to the next

    // Of the play-out, in units of 100 ns. A frame stamped m_baseTime is due at m_baseArrival, the
    // others accordingly.
    bool m_resync = true;
    int64_t m_baseTime = 0;
    int64_t m_baseArrival = 0;
    int64_t m_lastReleasedTime = 0;
    int64_t m_lastRelease = 0;
    double m_level = 0;        // how much is held back, smoothed
    int64_t m_lastStepMs = 0;  // 0: never
};

}  // namespace AVE
