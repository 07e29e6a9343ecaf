/*
 * Puts a resource into a numbered place, at once when it is null and by a queued job otherwise.
 * Each request first takes a sequence number; the shared state keeps the last one handled for a
 * place, and a queued job with a lower number gives up. The state's mutex is held over both the
 * check and the assignment, so a removal can't slip in between them.
 */
#include "av/live/fragile_resource_setter.h"

#include <utility>

#include "av/settings/task_runner.h"
#include "base/log.h"

namespace VUMO::PRIVATE {

static constexpr char kTag[] = "PRIVATE";

FragileResourceSetter::FragileResourceSetter(CVUMOTaskBase* task, std::function<unsigned()> nextSeq)
    : m_task(task), m_nextSeq(std::move(nextSeq)) {}

void FragileResourceSetter::State::SetNewSeq(int key, unsigned seq) {
    TV_LOG(ESYSLOG_NOTICE, "[FragileResourceSetter::SetNewSeq] key: %d, seq: %u", key, seq);
    lastSeq[key] = seq;
}

bool FragileResourceSetter::SetResource(void* resource, int key, const Assign& assign) {
    const unsigned seq = m_nextSeq();
    TV_LOG(ESYSLOG_NOTICE, "[FragileResourceSetter::SetResource] key: %d, resource: %p, seq: %d",
           key, resource, int(seq));
    // Example: a window takes seq 5 and is queued, then null takes seq 6 and is assigned here.
    // When the job runs, it finds 6 > 5 and leaves the window alone.
    if (!resource) {
        std::lock_guard lock(m_state->mutex);
        m_state->SetNewSeq(key, seq);
        assign(nullptr);
        return true;
    }
    AV::PostToTask(
        [weak = std::weak_ptr(m_state), resource, key, seq, assign] {
            const auto state = weak.lock();
            if (!state) return;
            std::lock_guard lock(state->mutex);
            const auto last = state->lastSeq.find(key);
            if (last != state->lastSeq.end() && last->second > seq) {
                TV_LOG(ESYSLOG_WARNING,
                       "[FragileResourceSetter::SetResource] key: %d, resource: %p, current "
                       "seq: %u, req seq: %u, ABANDON",
                       key, resource, last->second, seq);
                return;
            }
            state->SetNewSeq(key, seq);
            TV_LOG(ESYSLOG_NOTICE,
                   "[FragileResourceSetter::SetResource] key: %d, resource: %p, seq: %u, exec", key,
                   resource, seq);
            assign(resource);
        },
        m_task);
    TV_LOG(ESYSLOG_NOTICE, "[FragileResourceSetter::SetResource] %p, seq: %u, add to thread: %p",
           resource, seq, static_cast<void*>(m_task));
    return true;
}

}  // namespace VUMO::PRIVATE
