#pragma once

#include <cstdint>
#include <deque>

#include "engine/framework/data_buffer_pool.h"

namespace AVE {

// Whole encoded frames that wait for their time, oldest first. What leaves it can be decoded: it
// begins with a key frame, and when it overflows, by 12 s, 1500 frames or 40 MB, it drops up to
// the next one. The last parameter sets are kept throughout.
// Times are in units of 100 ns. One thread at a time.
class CEncodedFrameQueue {
public:
    // A frame that needs one that was dropped is dropped itself.
    void Push(Ref<CRefDataBuffer> frame);
    // Drops what comes before the newest key frame.
    void SkipToNewestKeyFrame();
    void Clear();

    bool IsEmpty() const { return m_frames.empty(); }
    const Ref<CRefDataBuffer>& Front() const { return m_frames.front(); }
    void PopFront();
    // 0 while empty.
    int64_t Span() const { return IsEmpty() ? 0 : m_frames.back()->dts - m_frames.front()->dts; }

private:
    void DropToKeyFrame();
    void Drop(size_t count);

    std::deque<Ref<CRefDataBuffer>> m_frames;
    int64_t m_bytes = 0;
    int64_t m_lastTime = 0;
    bool m_needsKeyFrame = true;
};

}  // namespace AVE
