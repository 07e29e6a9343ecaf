#include "av/live/notice_queue.h"

#include <ranges>
#include <utility>

namespace VUMO::AV {

NoticeQueue::Notice* NoticeQueue::FindWaiting(const Kind& kind) {
    if (!kind.name) return nullptr;
    for (Notice& notice : m_notices | std::views::reverse) {
        if (notice.kind == kind) return &notice;
        if (!notice.kind.name && notice.kind.channel == kind.channel) return nullptr;
    }
    return nullptr;
}

void NoticeQueue::Add(Kind kind, Job job) {
    {
        std::lock_guard lock(m_mutex);
        if (Notice* waiting = FindWaiting(kind)) {
            waiting->job.swap(job);  // the old one goes outside the lock
            return;
        }
        m_notices.push_back({std::move(kind), std::move(job)});
    }
    PostToMainTask([this] { DeliverNext(); });
}

// One for each job of "mt", so that streams that never stop leave room for others' jobs.
void NoticeQueue::DeliverNext() {
    Notice next;
    {
        std::lock_guard lock(m_mutex);
        if (m_notices.empty()) return;
        next = std::move(m_notices.front());
        m_notices.pop_front();
    }
    next.job();
}

void NoticeQueue::DeliverAll() {
    size_t count;
    {
        std::lock_guard lock(m_mutex);
        count = m_notices.size();
    }
    for (; count > 0; --count) DeliverNext();
}

}  // namespace VUMO::AV
