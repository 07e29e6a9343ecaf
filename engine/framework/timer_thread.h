#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace AVE {

// Calls a delegate periodically on a thread of its own, the first time at once. The schedule
// doesn't drift: each tick is due one period after the last one was due, and a late thread makes
// up for the ticks it missed.
class CTimerThread {
public:
    CTimerThread() = default;
    ~CTimerThread() { Stop(); }
    CTimerThread(const CTimerThread&) = delete;
    CTimerThread& operator=(const CTimerThread&) = delete;

    // Stops the timer first when it runs.
    void Start(const char* name, int periodMs, std::function<void()> tick);
    // Returns when no tick runs any more. Not from the tick.
    void Stop();

private:
    void Run(int periodMs, const std::function<void()>& tick);

    std::mutex m_mutex;
    std::condition_variable m_wake;
    bool m_running = false;
    std::thread m_thread;
};

}  // namespace AVE
