#pragma once

#include <cstdint>
#include <mutex>

#include "engine/framework/member_delegate.h"
#include "engine/video/fragment_ring.h"
#include "engine/video/frame_queue.h"

namespace AVE {

// A stream's video between its arrival and its time to leave: packets are joined to frames, frames
// wait in order. One thread may fill it while another one empties it; the output is called without
// a lock. Times are in units of 100 ns.
class CEncodedFrameAssembler {
public:
    using Output = MemberDelegate<int(MediaFrame&)>;

    enum class Release {
        Done,
        NothingReady,
        Refused,  // the output answered other than 0; it gets the frame again
    };

    void SetChannelIndex(int index) { m_ring.SetChannelIndex(index); }
    // See CEncodedFragRing.
    void SetWindow(int64_t window);

    // A piece of a frame, with the frame's time.
    CEncodedFragRing::Insertion PushPacket(const VideoPacket& packet, int64_t time);
    // A whole frame.
    void PushFrame(MediaFrame& frame);
    void Clear();
    void Resume();

    // Hands the output at most one frame. `lateBy` tells how late the next one is, `limit` how late
    // it may be before it is given up when pieces are missing.
    Release Pump(const Output& output, int64_t lateBy, int64_t limit);
    // For an output that can't keep up.
    void SkipToNewestKeyFrame();
    // Hands over everything that is whole, whatever the output answers.
    void Flush(const Output& output);

    // What waits.
    struct Waiting {
        bool any = false;
        int64_t next = 0;  // time of the next frame
        bool nextIsSideInfo = false;
        int64_t queueSpan = 0;
        int64_t span = 0;  // with the pieces that aren't frames yet
    };
    Waiting GetWaiting() const;

private:
    Ref<CRefDataBuffer> Next(int64_t lateBy, int64_t limit);
    Ref<CRefDataBuffer> NextForced();
    void TakeFrame(CEncodedFragRing::Take how);
    void Remove(const Ref<CRefDataBuffer>& frame);

    mutable std::mutex m_mutex;
    CEncodedFragRing m_ring;
    CEncodedFrameQueue m_queue;
    CDataBufferPool m_keyFrames;
    CDataBufferPool m_frames;
};

}  // namespace AVE
