#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <limits>
#include <mutex>
#include <thread>

namespace AVE {

// A named thread that runs posted tasks one at a time, in the order they were posted.
// Stopping it first lets every queued task run; it can be started again under another name.
// Post, PostAndWait and Stop are callable on any thread; Stop never from a task.
class CQueueThread {
public:
    using Task = std::function<int()>;
    static constexpr size_t kUnbounded = std::numeric_limits<size_t>::max();

    // With "capacity" tasks waiting, Post blocks until the thread takes one. kUnbounded is for
    // owners that bound their queue themselves, as the muxer does by bytes.
    explicit CQueueThread(size_t capacity = 16) : m_capacity(capacity) {}
    ~CQueueThread() { Stop(); }
    CQueueThread(const CQueueThread&) = delete;
    CQueueThread& operator=(const CQueueThread&) = delete;

    // Something that the thread does every now and then, when no task waits.
    struct Tick {
        std::chrono::milliseconds period;
        std::function<void()> function;  // empty: nothing
    };

    // False: the system has no thread left. Does nothing when the thread runs already.
    bool Start(const char* name, Tick tick = {});
    // 0 when every queued task has run and the thread has ended; 1 when it was stopped before or
    // another thread is stopping it.
    int Stop();

    // False: the thread is not running, or is being stopped, and the task will not run.
    // A task may post to its own thread; that never blocks.
    bool Post(Task task);
    // The same for a task that may wait up to kBatchTime for others, so that the thread wakes less
    // often. Any other task, and Stop, bring it forward.
    bool PostLater(Task task);
    static constexpr std::chrono::milliseconds kBatchTime{500};
    // The task's result; -1 at once when the thread is not running. Not from a task.
    int PostAndWait(Task task);

    bool IsCurrentThread() const;
    // No task runs or waits.
    bool IsIdle() const;

private:
    enum class State { kStopped, kRunning, kStopping };

    bool Add(Task task, bool isUrgent);
    void Run(const Tick& tick);

    const size_t m_capacity;
    mutable std::mutex m_mutex;
    std::condition_variable m_work;  // a task was queued, or the thread shall end
    std::condition_variable m_room;  // a task was taken, or the thread shall end
    std::deque<Task> m_tasks;
    bool m_urgent = false;  // a task waits that must not wait for the batch
    bool m_isInTask = false;
    bool m_batching = false;  // the thread lets tasks gather before it takes them
    State m_state = State::kStopped;
    std::thread m_thread;
};

// Engine code knows the thread by these names too.
using CWorkerThread = CQueueThread;
using CSyncWorkerThread = CQueueThread;

}  // namespace AVE
