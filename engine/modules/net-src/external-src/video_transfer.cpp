/*
 * Gives each pushed picture to the encoder feed and, if there is a mixer, queues a copy that a
 * later tick of the engine's video clock sends on. The queue has a lock of its own, released
 * before the mixer is called, so a push never waits for the mixer's work.
 */
#include "engine/modules/net-src/external-src/video_transfer.h"

#include "engine/framework/engine_context.h"

namespace AVE {
namespace {

constexpr size_t kMaxQueued = 15;  // half a second of pictures

}  // namespace

int CVideoTransfer::SetContext(CEngineContext* context) {
    context->AddVideoTickSink([this](double) { return OnTick(); });
    return 0;
}

int CVideoTransfer::OnData(MediaFrame& frame) {
    m_encoder.Push(frame);
    if (!HasMixer()) return 0;
    Ref<CRefDataBuffer> copy = m_pool.Alloc();
    if (!copy || copy->CopyFrom(&frame) != 0) return -1;
    std::lock_guard lock(m_mutex);
    if (m_queue.size() >= kMaxQueued) m_queue.pop_front();
    m_queue.push_back(std::move(copy));
    return 0;
}

void CVideoTransfer::Clear() {
    std::lock_guard lock(m_mutex);
    m_queue.clear();
}

int CVideoTransfer::OnTick() {
    // Taken before m_mutex, as in OnCommand, which holds it while Clear takes the other; the
    // reverse order could deadlock.
    std::lock_guard mixerLock(m_mixerMutex);
    Ref<CRefDataBuffer> frame;
    {
        std::lock_guard lock(m_mutex);
        if (m_queue.empty() || !HasMixer()) return 0;
        frame = std::move(m_queue.front());
        m_queue.pop_front();
    }
    m_mixer.Send(*frame);
    return 0;
}

}  // namespace AVE
