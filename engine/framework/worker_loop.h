#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace AVE {

// A named thread that runs its registered tasks when they are notified, each as often as it was
// notified, up to a bound. For work that comes with a clock and must not pile up.
class CWorkerLoop {
public:
    CWorkerLoop() = default;
    ~CWorkerLoop() { Stop(); }
    CWorkerLoop(const CWorkerLoop&) = delete;
    CWorkerLoop& operator=(const CWorkerLoop&) = delete;

    // Registers a task and returns its index. Before Start.
    // While "maxPending" runs are outstanding, further notifications are dropped.
    int AddTask(const char* name, std::function<void()> task, int maxPending = 2);

    // Stops the thread first when it runs. When the system has none left, each notification tries
    // again.
    void Start(const char* name);
    // Waits for the task that runs; outstanding notifications are dropped. Not from a task.
    void Stop();

    // Any thread, never blocks. False: dropped.
    bool Notify(int index);

private:
    struct Entry {
        std::string name;
        std::function<void()> run;
        int maxPending;
        int pending = 0;
    };
    void Run();

    std::mutex m_mutex;
    std::condition_variable m_wake;
    std::vector<Entry> m_tasks;
    std::string m_name;
    bool m_running = false;
    std::thread m_thread;
};

}  // namespace AVE
