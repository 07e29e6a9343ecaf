#include "base/task_queue.h"

#include <algorithm>
#include <climits>
#include <utility>

unsigned CTaskQueue::NewId() {
    while (m_ids.contains(m_nextId)) ++m_nextId;
    m_ids.insert(m_nextId);
    return m_nextId++;
}

unsigned CTaskQueue::Push(tagCallTask task) {
    std::lock_guard lock(m_mutex);
    if (m_closed) return 0;
    m_immediate.push_back({.id = NewId(), .task = std::move(task)});
    WakeSleeper();
    return m_immediate.back().id;
}

void CTaskQueue::PushNext(tagCallTask task) {
    std::lock_guard lock(m_mutex);
    if (m_closed) return;
    m_immediate.insert(std::next(m_immediate.begin(), m_nextCount++),
                       {.id = NewId(), .task = std::move(task)});
    WakeSleeper();
}

unsigned CTaskQueue::PushDelayed(tagCallTask task, int64_t nowMs, int64_t delayMs, bool repeat) {
    std::lock_guard lock(m_mutex);
    if (m_closed) return 0;
    const unsigned id = NewId();
    const auto job = m_delayed.emplace(nowMs + delayMs, Job{id, std::move(task), delayMs, repeat});
    if (job == m_delayed.begin()) WakeSleeper();
    return id;
}

void CTaskQueue::Cancel(unsigned id) {
    std::lock_guard lock(m_mutex);
    if (!m_ids.contains(id)) return;
    m_cancelled.insert(id);
    WakeSleeper();  // what the job holds shall not wait for its time
}

void CTaskQueue::ApplyCancels() {
    std::list<Job> dropped;
    std::lock_guard lock(m_mutex);
    for (const unsigned id : std::exchange(m_cancelled, {})) {
        if (m_ids.erase(id) == 0) continue;
        const auto job = std::find_if(m_immediate.begin(), m_immediate.end(),
                                      [id](const Job& j) { return j.id == id; });
        if (job != m_immediate.end()) {
            dropped.splice(dropped.end(), m_immediate, job);
            continue;
        }
        const auto delayed = std::find_if(m_delayed.begin(), m_delayed.end(),
                                          [id](const auto& j) { return j.second.id == id; });
        if (delayed == m_delayed.end()) continue;
        dropped.push_back(std::move(delayed->second));
        m_delayed.erase(delayed);
    }
}

std::optional<CTaskQueue::Job> CTaskQueue::TakeImmediate() {
    std::lock_guard lock(m_mutex);
    if (m_immediate.empty()) return std::nullopt;
    Job job = std::move(m_immediate.front());
    m_immediate.pop_front();
    if (m_nextCount > 0) --m_nextCount;
    m_ids.erase(job.id);
    return job;
}

std::optional<CTaskQueue::Job> CTaskQueue::TakeDue(int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    if (m_delayed.empty() || m_delayed.begin()->first > nowMs) return std::nullopt;
    Job job = std::move(m_delayed.begin()->second);
    m_delayed.erase(m_delayed.begin());
    if (!job.repeat) m_ids.erase(job.id);
    return job;
}

void CTaskQueue::Repeat(Job job, int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    const int64_t due = nowMs + job.intervalMs;
    m_delayed.emplace(due, std::move(job));
}

void CTaskQueue::Forget(unsigned id) {
    std::lock_guard lock(m_mutex);
    m_ids.erase(id);
}

int CTaskQueue::SleepMs(int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    int64_t wait = -1;
    if (!m_delayed.empty())
        wait = std::clamp<int64_t>(m_delayed.begin()->first - nowMs, 0, INT_MAX);
    if (!m_immediate.empty() || !m_cancelled.empty()) wait = 0;
    m_sleeps = wait != 0;
    return static_cast<int>(wait);
}

void CTaskQueue::Awake() {
    std::lock_guard lock(m_mutex);
    m_sleeps = false;
    if (std::exchange(m_woken, false)) m_wake.Drain();
}

void CTaskQueue::Wake() {
    std::lock_guard lock(m_mutex);
    m_woken = true;
    m_wake.Signal();
}

// With the lock held.
void CTaskQueue::WakeSleeper() {
    if (!std::exchange(m_sleeps, false)) return;
    m_woken = true;
    m_wake.Signal();
}

bool CTaskQueue::CloseIfDrained() {
    std::multimap<int64_t, Job> dropped;
    std::lock_guard lock(m_mutex);
    if (!m_immediate.empty()) return false;
    m_closed = true;
    dropped.swap(m_delayed);
    return true;
}

void CTaskQueue::Close() {
    std::list<Job> dropped;
    {
        std::lock_guard lock(m_mutex);
        m_closed = true;
        dropped.swap(m_immediate);
    }
    CloseIfDrained();
}
