#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <mutex>

#include "engine/framework/tick_ms.h"

namespace AVE {

// The one-shot timers of one control session, fired by the thread that calls Run before each
// poll of its socket. Schedule, Cancel and CancelAll may come from any thread. Delegates are
// called with no lock held and may schedule and cancel timers.
class CCSTimers {
public:
    // What a delegate is called with. On anything but kDue it returns at once and must not start
    // a timer again.
    enum Result : int { kDue = 0, kCancelled = -2 };
    using Delegate = std::function<void(int result)>;
    using Id = uint64_t;  // 0: none

    // "wake" is called, on the scheduling thread, when a new timer is due before all others, so
    // that a sleeping poll can be cut short. "clock" is for tests.
    explicit CCSTimers(std::function<void()> wake = {}, std::function<uint32_t()> clock = GetTickMs)
        : m_wake(std::move(wake)), m_clock(std::move(clock)) {}

    // 0 while CancelAll runs; the delegate has then been called with kCancelled.
    Id Schedule(uint32_t delayMs, Delegate delegate);
    // The delegate is not called any more, unless its call has begun. Ids of timers that are gone
    // are ignored.
    void Cancel(Id id);
    // Calls every delegate with kCancelled. Timers scheduled meanwhile are refused.
    int CancelAll();

    // Fires what is due within 10 ms. Returns for how many milliseconds the caller may sleep:
    // 200 without a timer, at least 10 after it fired some.
    int Run();

    // A timer that is started again and again, by value in its owner.
    class CTimer {
    public:
        explicit CTimer(CCSTimers& timers) : m_timers(timers) {}
        ~CTimer() { Stop(); }
        CTimer(const CTimer&) = delete;
        CTimer& operator=(const CTimer&) = delete;

        // Forgets an earlier start that has not fired.
        void Start(uint32_t delayMs, Delegate delegate);
        void Stop();

    private:
        CCSTimers& m_timers;
        Id m_id = 0;  // guarded by the mutex of the timers
    };

private:
    struct Entry {
        Id id;
        uint32_t due;
        Delegate delegate;
    };
    using List = std::list<Entry>;

    // Schedules under "id", in place of what was scheduled under it.
    void Replace(Id& id, uint32_t delayMs, Delegate delegate);
    // Moves a timer that has not fired to "gone".
    void Remove(Id id, List& gone);
    void Fire(std::unique_lock<std::mutex>& lock, List& entries, Result result);

    const std::function<void()> m_wake;
    const std::function<uint32_t()> m_clock;
    std::mutex m_mutex;
    Id m_lastId = 0;
    int m_cancelling = 0;
    List m_pending;    // by due time, equal ones in the order they were scheduled
    List m_firing;     // taken by Run, not called yet
    List m_cancelled;  // taken by CancelAll, not called yet
};

}  // namespace AVE
