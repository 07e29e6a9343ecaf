/*
 * Runs posted tasks one at a time, in queue order, on a thread of its own, with an optional
 * periodic tick between them. Post and PostLater both go through Add into a bounded queue, which
 * Run empties; m_work wakes the thread and m_room the posters waiting for space. m_urgent and
 * m_batching, guarded by the same mutex, decide whether a new task wakes the thread at once or
 * waits for the batch to end. Tasks and the tick run with the mutex released, so they may post
 * themselves.
 */
#include "engine/framework/queue_thread.h"

#include <algorithm>
#include <cassert>
#include <memory>
#include <optional>
#include <utility>

#include "engine/framework/named_thread.h"

namespace AVE {

bool CQueueThread::IsCurrentThread() const {
    std::lock_guard lock(m_mutex);
    return m_thread.get_id() == std::this_thread::get_id();
}

bool CQueueThread::IsIdle() const {
    std::lock_guard lock(m_mutex);
    return m_tasks.empty() && !m_isInTask;
}

bool CQueueThread::Start(const char* name, Tick tick) {
    std::lock_guard lock(m_mutex);
    if (m_state != State::kStopped) return true;
    m_thread = StartNamedThread(name ? name : "no_name_thread",
                                [this, tick = std::move(tick)] { Run(tick); });
    if (m_thread.joinable()) m_state = State::kRunning;
    return m_state == State::kRunning;
}

int CQueueThread::Stop() {
    std::unique_lock lock(m_mutex);
    if (m_state != State::kRunning) return 1;
    assert(m_thread.get_id() != std::this_thread::get_id());
    m_state = State::kStopping;
    m_work.notify_all();
    // Posters blocked on a full queue wake up, see the changed state and return false.
    m_room.notify_all();
    // Taken out so that the join can happen without the mutex, which Run needs to finish the
    // remaining tasks.
    std::thread thread = std::move(m_thread);
    lock.unlock();
    thread.join();  // after the queue has run empty
    lock.lock();
    m_state = State::kStopped;
    return 0;
}

bool CQueueThread::Post(Task task) {
    return Add(std::move(task), true);
}

bool CQueueThread::PostLater(Task task) {
    return Add(std::move(task), false);
}

bool CQueueThread::Add(Task task, bool isUrgent) {
    std::unique_lock lock(m_mutex);
    const bool ownThread = m_thread.get_id() == std::this_thread::get_id();
    // A full queue ends the batch pause early; otherwise the posters would wait for room while the
    // thread sits the pause out.
    if (m_tasks.size() >= m_capacity && !m_urgent) {
        m_urgent = true;
        m_work.notify_one();
    }
    // The queue's own thread never waits here, since only it can make room; its posts may exceed
    // the capacity.
    m_room.wait(lock, [&] {
        return m_state != State::kRunning || m_tasks.size() < m_capacity || ownThread;
    });
    if (m_state != State::kRunning) return false;
    m_tasks.push_back(std::move(task));
    m_urgent |= isUrgent;
    if (m_urgent || !m_batching) m_work.notify_one();
    return true;
}

int CQueueThread::PostAndWait(Task task) {
    assert(!IsCurrentThread());
    // Kept alive by the task: the waiter may return while the thread is still signalling.
    struct Done {
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<int> result;
    };
    auto done = std::make_shared<Done>();
    const bool posted = Post([done, task = std::move(task)] {
        const int result = task();
        std::lock_guard lock(done->mutex);
        done->result = result;
        done->changed.notify_one();
        return result;
    });
    if (!posted) return -1;
    std::unique_lock lock(done->mutex);
    done->changed.wait(lock, [&] { return done->result.has_value(); });
    return *done->result;
}

void CQueueThread::Run(const Tick& tick) {
    using Clock = std::chrono::steady_clock;
    auto tickDue = Clock::now() + tick.period;
    const auto batchEnd = [&] {
        const auto end = Clock::now() + kBatchTime;
        return tick.function ? std::min(end, tickDue) : end;
    };
    std::unique_lock lock(m_mutex);
    for (;;) {
        const auto hasWork = [&] { return !m_tasks.empty() || m_state == State::kStopping; };
        if (tick.function)
            m_work.wait_until(lock, tickDue, hasWork);
        else
            m_work.wait(lock, hasWork);
        // Stopping alone doesn't end the loop: tasks accepted before Stop still run.
        if (m_tasks.empty() && m_state == State::kStopping) return;
        m_batching = !m_urgent;
        while (!m_tasks.empty()) {
            Task task = std::move(m_tasks.front());
            m_tasks.pop_front();
            m_isInTask = true;
            m_room.notify_one();
            lock.unlock();
            if (task) task();
            task = nullptr;  // what it holds goes outside the lock too
            lock.lock();
            m_isInTask = false;
        }
        if (tick.function && Clock::now() >= tickDue) {
            m_batching = false;
            lock.unlock();
            tick.function();
            lock.lock();
            // Counted from the end of the tick, so a slow one isn't followed by a burst: a 10 ms
            // period and 4 ms of work put starts at least 14 ms apart.
            tickDue = Clock::now() + tick.period;
            continue;  // tasks may have come
        }
        m_urgent = false;
        // After a round without urgent tasks the thread pauses to let PostLater tasks gather,
        // until kBatchTime is over, the tick is due, or an urgent task, a full queue or Stop cuts
        // it short.
        if (m_batching)
            m_work.wait_until(lock, batchEnd(),
                              [&] { return m_urgent || m_state == State::kStopping; });
        m_batching = false;
    }
}

}  // namespace AVE
