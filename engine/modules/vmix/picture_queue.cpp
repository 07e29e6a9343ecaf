#include "engine/modules/vmix/picture_queue.h"

#include <utility>

namespace AVE {
namespace {

// Nobody may ask, or a decoder deliver many at once: the oldest go.
constexpr size_t kMaxWaiting = 4;

}  // namespace

int CPictureQueue::Push(MediaFrame& picture, int64_t now) {
    if (!m_pool) m_pool = CDataBlockPool::Create();
    MediaFrame copy(m_pool);
    if (copy.CopyFrom(&picture) != 0) return -1;
    if (m_waiting.size() == kMaxWaiting) m_waiting.pop_front();
    m_waiting.push_back({std::move(copy), now});
    return 0;
}

MediaFrame* CPictureQueue::Choose(int64_t time) {
    while (m_waiting.size() > 1 && time - m_waiting[1].since >= kScatter) m_waiting.pop_front();
    // The mix may be drawn late. What came meanwhile is for its next picture.
    if (!m_waiting.empty() && m_waiting.front().since <= time) {
        m_shown = std::move(m_waiting.front().picture);
        m_waiting.pop_front();
    }
    return m_shown.planes[0].data ? &m_shown : nullptr;
}

void CPictureQueue::Clear() {
    m_waiting.clear();
    m_shown.Reset();
}

}  // namespace AVE
