#include "engine/video/frame_queue.h"

#include <algorithm>
#include <utility>

#include "engine/framework/log.h"

namespace AVE {
namespace {

// A server may send all since the last key frame at once.
constexpr size_t kMaxFrames = 1500;
constexpr int64_t kMaxSpan = 120000000;
constexpr int64_t kMaxBytes = 40 << 20;
constexpr int64_t kJump = 5000000;

// Parameter sets may carry the key flag, but show no picture.
bool IsConfig(const MediaFrame& frame) {
    return frame.flags & kFrameConfig;
}
bool IsKey(const MediaFrame& frame) {
    return frame.flags & kFrameKey && !IsConfig(frame);
}

}  // namespace

void CEncodedFrameQueue::Push(Ref<CRefDataBuffer> frame) {
    const int64_t time = frame->dts;
    if (!IsEmpty() && time < m_lastTime)
        Log("[WARNING] vdj-encoded-frame: ts goes backward\n");
    else if (!IsEmpty() && time - m_lastTime > kJump)
        Log("[WARNING] vdj-encoded-frame: ts jump\n");

    m_bytes += frame->planes[0].length;
    if (m_frames.size() >= kMaxFrames || Span() > kMaxSpan || m_bytes > kMaxBytes) {
        Log("[WARNING] vdj-encoded-frame: buffer full\n");
        DropToKeyFrame();
    }
    if (m_needsKeyFrame && !IsKey(*frame) && !IsConfig(*frame)) {
        m_bytes -= frame->planes[0].length;
        return;
    }
    // While a key frame is awaited, only the newest parameter sets are of use.
    if (m_needsKeyFrame && IsConfig(*frame))
        while (!IsEmpty()) PopFront();
    if (IsKey(*frame)) m_needsKeyFrame = false;
    m_lastTime = time;
    m_frames.push_back(std::move(frame));
}

void CEncodedFrameQueue::PopFront() {
    m_bytes -= m_frames.front()->planes[0].length;
    m_frames.pop_front();
}

void CEncodedFrameQueue::Clear() {
    *this = {};
}

void CEncodedFrameQueue::SkipToNewestKeyFrame() {
    const auto newest = std::find_if(m_frames.rbegin(), m_frames.rend(),
                                     [](const auto& frame) { return IsKey(*frame); });
    if (newest != m_frames.rend()) Drop(size_t(m_frames.rend() - newest) - 1);
}

void CEncodedFrameQueue::DropToKeyFrame() {
    // At least one picture, or nothing would be gained.
    bool dropped = false;
    size_t count = 0;
    while (count < m_frames.size() && !(dropped && IsKey(*m_frames[count])))
        dropped |= !IsConfig(*m_frames[count++]);
    m_needsKeyFrame = count == m_frames.size();
    Drop(count);
}

// The oldest frames, but for the newest parameter sets among them.
void CEncodedFrameQueue::Drop(size_t count) {
    Ref<CRefDataBuffer> config;
    for (; count > 0; --count) {
        if (IsConfig(*m_frames.front())) config = m_frames.front();
        PopFront();
    }
    if (!config) return;
    if (!IsEmpty()) config->dts = std::min(config->dts, m_frames.front()->dts);
    m_bytes += config->planes[0].length;
    m_frames.push_front(std::move(config));
}

}  // namespace AVE
