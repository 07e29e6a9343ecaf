/*
 * Calls a tick on a thread of its own: Run alternates between the tick and a timed wait, which
 * Stop cuts short before it joins.
 */
#include "engine/framework/timer_thread.h"

#include <cassert>
#include <chrono>

#include "engine/framework/named_thread.h"

namespace AVE {

void CTimerThread::Start(const char* name, int periodMs, std::function<void()> tick) {
    Stop();
    m_running = true;
    m_thread =
        StartNamedThread(name, [this, periodMs, tick = std::move(tick)] { Run(periodMs, tick); });
}

void CTimerThread::Stop() {
    if (!m_thread.joinable()) return;
    assert(m_thread.get_id() != std::this_thread::get_id());
    {
        // Under the mutex, or Run could test the flag, miss the wake and sleep out its period.
        std::lock_guard lock(m_mutex);
        m_running = false;
    }
    m_wake.notify_one();
    m_thread.join();
}

void CTimerThread::Run(int periodMs, const std::function<void()>& tick) {
    auto due = std::chrono::steady_clock::now();
    std::unique_lock lock(m_mutex);
    while (m_running) {
        lock.unlock();
        tick();
        lock.lock();
        // With a period of 20, a tick lasting 50 ms leaves 20 and 40 overdue, so two more follow
        // without a wait.
        due += std::chrono::milliseconds(periodMs);
        m_wake.wait_until(lock, due, [&] { return !m_running; });
    }
}

}  // namespace AVE
