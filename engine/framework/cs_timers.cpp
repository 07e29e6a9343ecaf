/*
 * Keeps one-shot timers in a list sorted by due time. Run and CancelAll take timers over by
 * splicing them into a list of their own, where Remove still finds them until Fire takes them out
 * to call them. One mutex guards the lists and ids; it is released around delegates and the wake
 * call.
 */
#include "engine/framework/cs_timers.h"

#include <algorithm>
#include <iterator>

namespace AVE {

CCSTimers::Id CCSTimers::Schedule(uint32_t delayMs, Delegate delegate) {
    Id id = 0;
    Replace(id, delayMs, std::move(delegate));
    return id;
}

void CCSTimers::Replace(Id& id, uint32_t delayMs, Delegate delegate) {
    List gone;  // declared before the lock: delegates are destroyed without it
    std::unique_lock lock(m_mutex);
    // The old timer goes first, also when the new one is then refused.
    Remove(id, gone);
    id = 0;
    // The refused delegate runs on the scheduling thread, before this returns, and the id stays 0.
    if (m_cancelling > 0) {
        lock.unlock();
        if (delegate) delegate(kCancelled);
        return;
    }
    const uint32_t due = m_clock() + delayMs;
    // From the back: new timers are mostly the latest.
    auto place = m_pending.end();
    while (place != m_pending.begin() && ElapsedMs(std::prev(place)->due, due) < 0) --place;
    // Found out before the insertion, which puts an entry in front of "place".
    const bool earliest = place == m_pending.begin();
    id = ++m_lastId;
    m_pending.insert(place, {.id = id, .due = due, .delegate = std::move(delegate)});
    lock.unlock();
    if (earliest && m_wake) m_wake();
}

void CCSTimers::Cancel(Id id) {
    List gone;
    std::lock_guard lock(m_mutex);
    Remove(id, gone);
}

void CCSTimers::Remove(Id id, List& gone) {
    if (id == 0) return;
    // A timer in none of the lists has been called, is being called or was removed before.
    for (List* list : {&m_pending, &m_firing, &m_cancelled}) {
        const auto found = std::ranges::find(*list, id, &Entry::id);
        if (found == list->end()) continue;
        gone.splice(gone.end(), *list, found);
        return;
    }
}

// Calls the delegates of a member list, one after another, so that a delegate can still cancel
// those behind it. Comes and goes with the lock held.
void CCSTimers::Fire(std::unique_lock<std::mutex>& lock, List& entries, Result result) {
    while (!entries.empty()) {
        // Moved out and unlinked before unlocking, so that a Cancel meanwhile can't destroy a
        // delegate that is running.
        const Delegate delegate = std::move(entries.front().delegate);
        entries.pop_front();
        lock.unlock();
        if (delegate) delegate(result);
        lock.lock();
    }
}

int CCSTimers::CancelAll() {
    std::unique_lock lock(m_mutex);
    // A count, since several threads, or a delegate, may be inside CancelAll at once.
    ++m_cancelling;
    // Takes over what a running Run has yet to call; its Fire then finds an empty list and ends.
    m_cancelled.splice(m_cancelled.end(), m_firing);
    m_cancelled.splice(m_cancelled.end(), m_pending);
    Fire(lock, m_cancelled, kCancelled);
    --m_cancelling;
    return 0;
}

int CCSTimers::Run() {
    constexpr int kIdleMs = 200;
    constexpr int kSlackMs = 10;
    std::unique_lock lock(m_mutex);
    if (m_pending.empty()) return kIdleMs;
    const uint32_t now = m_clock();
    const int untilFirst = ElapsedMs(now, m_pending.front().due);
    if (untilFirst > kSlackMs) return untilFirst;

    // With timers due in 8, 10 and 12 ms, the first two are taken and the third stays.
    auto later = std::ranges::find_if(
        m_pending, [&](const Entry& entry) { return ElapsedMs(now, entry.due) > kSlackMs; });
    m_firing.splice(m_firing.end(), m_pending, m_pending.begin(), later);
    Fire(lock, m_firing, kDue);
    // Looked at afresh, as delegates may have scheduled or cancelled timers while the lock was
    // released.
    if (m_pending.empty()) return kIdleMs;
    return std::clamp(ElapsedMs(m_clock(), m_pending.front().due), kSlackMs, kIdleMs);
}

void CCSTimers::CTimer::Start(uint32_t delayMs, Delegate delegate) {
    m_timers.Replace(m_id, delayMs, std::move(delegate));
}

void CCSTimers::CTimer::Stop() {
    List gone;
    // Taken after "gone" is declared, so the delegate is destroyed unlocked.
    std::lock_guard lock(m_timers.m_mutex);
    m_timers.Remove(m_id, gone);
    m_id = 0;
}

}  // namespace AVE
