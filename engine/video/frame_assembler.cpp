/*
 * Joins packets to frames in the ring and moves these to the queue, which also takes frames that
 * arrive whole. Pump and Flush hand out the queue's front. One mutex guards both stores but is
 * free while an output runs, so a frame stays queued until the output has had it and Remove takes
 * it out.
 */
#include "engine/video/frame_assembler.h"

#include "engine/framework/log.h"

namespace AVE {

using Take = CEncodedFragRing::Take;

void CEncodedFrameAssembler::SetWindow(int64_t window) {
    std::lock_guard lock(m_mutex);
    m_ring.SetWindow(window);
}

CEncodedFragRing::Insertion CEncodedFrameAssembler::PushPacket(const VideoPacket& packet,
                                                               int64_t time) {
    std::lock_guard lock(m_mutex);
    const auto result = m_ring.Insert(packet, time);
    TakeFrame(Take::InOrder);
    return result;
}

void CEncodedFrameAssembler::PushFrame(MediaFrame& frame) {
    // The copy is made before the lock is taken, so the emptying thread needn't wait for it.
    auto copy = (frame.flags & kFrameKey ? m_keyFrames : m_frames).Alloc();
    if (!copy || copy->CopyFrom(&frame) != 0) {
        LogError("[ERROR] vdj-encoded-frame: allocate buffer from pool failed\n");
        return;
    }
    std::lock_guard lock(m_mutex);
    m_queue.Push(std::move(copy));
}

void CEncodedFrameAssembler::Clear() {
    std::lock_guard lock(m_mutex);
    m_ring.Clear();
    m_queue.Clear();
}

void CEncodedFrameAssembler::Resume() {
    std::lock_guard lock(m_mutex);
    m_ring.Resume();
}

void CEncodedFrameAssembler::TakeFrame(Take how) {
    if (auto frame = m_ring.TakeFrame(how)) m_queue.Push(std::move(frame));
}

Ref<CRefDataBuffer> CEncodedFrameAssembler::Next(int64_t lateBy, int64_t limit) {
    constexpr int64_t kSearchAfter = 5000000;
    std::lock_guard lock(m_mutex);
    if (m_queue.IsEmpty()) {
        // With a limit of 20000000, a frame late by 6000000 is past kSearchAfter (500 ms): if the
        // head doesn't go on from the last frame, a key frame is looked for. With a limit of
        // 5000000 or less that search never happens.
        if (lateBy >= limit)
            TakeFrame(Take::Forced);
        else if (m_ring.IsHeadNext() || lateBy < kSearchAfter)
            TakeFrame(Take::InOrder);
        else
            TakeFrame(Take::KeyFrame);
    }
    return m_queue.IsEmpty() ? nullptr : m_queue.Front();
}

// Unless an overflow was faster.
void CEncodedFrameAssembler::Remove(const Ref<CRefDataBuffer>& frame) {
    std::lock_guard lock(m_mutex);
    // The front may have changed while the output ran; popping it unseen could lose a frame that
    // was never handed out.
    if (!m_queue.IsEmpty() && m_queue.Front().get() == frame.get()) m_queue.PopFront();
}

CEncodedFrameAssembler::Release CEncodedFrameAssembler::Pump(const Output& output, int64_t lateBy,
                                                             int64_t limit) {
    const auto frame = Next(lateBy, limit);
    if (!frame) return Release::NothingReady;
    if (output && output(*frame) != 0) return Release::Refused;
    Remove(frame);
    return Release::Done;
}

Ref<CRefDataBuffer> CEncodedFrameAssembler::NextForced() {
    std::lock_guard lock(m_mutex);
    // A forced take may give up pieces without yielding a frame, so it is repeated while the
    // ring's size changes, say from 12 to 8. An empty ring ends the loop at once, as `size` starts
    // at 0.
    for (int size = 0; m_queue.IsEmpty() && size != m_ring.Size();) {
        size = m_ring.Size();
        TakeFrame(Take::Forced);
    }
    return m_queue.IsEmpty() ? nullptr : m_queue.Front();
}

void CEncodedFrameAssembler::SkipToNewestKeyFrame() {
    std::lock_guard lock(m_mutex);
    m_queue.SkipToNewestKeyFrame();
}

void CEncodedFrameAssembler::Flush(const Output& output) {
    while (const auto frame = NextForced()) {
        output(*frame);
        Remove(frame);
    }
}

CEncodedFrameAssembler::Waiting CEncodedFrameAssembler::GetWaiting() const {
    std::lock_guard lock(m_mutex);
    Waiting waiting{.any = !m_queue.IsEmpty() || !m_ring.IsEmpty()};
    if (!waiting.any) return waiting;
    // The step from the queue's last frame to the ring's first isn't counted: a queue over 0 to
    // 400000 and a ring over 800000 to 1200000 give a span of 800000.
    const int64_t ringSpan = m_ring.IsEmpty() ? 0 : m_ring.LastTime() - m_ring.FirstTime();
    waiting.queueSpan = m_queue.Span();
    waiting.span = waiting.queueSpan + ringSpan;
    if (m_queue.IsEmpty()) {
        waiting.next = m_ring.FirstTime();
        waiting.nextIsSideInfo = m_ring.IsFirstSideInfo();
    } else {
        waiting.next = m_queue.Front()->dts;
        waiting.nextIsSideInfo = m_queue.Front()->flags & kFrameSideInfo;
    }
    return waiting;
}

}  // namespace AVE
