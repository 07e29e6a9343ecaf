/*
 * Runs the thread helpers on real threads: a task queue, the handing over of threads that end on
 * their own, a loop of named tasks and a periodic timer. Latches and promises hold a task at a
 * known point, so that the state of a queue is certain before it is checked. A test releases the
 * tasks it holds before it waits for their thread to end, as it would hang otherwise.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <latch>
#include <thread>
#include <vector>

#include "engine/framework/queue_thread.h"
#include "engine/framework/retired_threads.h"
#include "engine/framework/timer_thread.h"
#include "engine/framework/worker_loop.h"
#include "support/shortages.h"

namespace AVE {
namespace {

TEST(QueueThread, StopRunsWhatIsQueuedAndRefusesTheRest) {
    CQueueThread thread;
    // A thread that isn't running has nothing to stop: Stop gives 1, against 0 when it ends a
    // running one, and posts are refused.
    EXPECT_EQ(thread.Stop(), 1);
    EXPECT_FALSE(thread.Post([] { return 0; }));
    EXPECT_EQ(thread.PostAndWait([] { return 5; }), -1);
    for (const char* name : {"first", "second"}) {  // it can be started again
        std::vector<int> order;
        thread.Start(name);
        EXPECT_EQ(thread.PostAndWait([] { return 5; }), 5);
        for (int i = 0; i < 5; ++i)
            EXPECT_TRUE(thread.Post([&order, i] {
                order.push_back(i);
                return 0;
            }));
        // Stop comes back only after the queued tasks have run, so order can be read below without
        // a lock.
        EXPECT_EQ(thread.Stop(), 0);
        EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4}));
        EXPECT_EQ(thread.Stop(), 1);
    }
}

TEST(QueueThread, RetiredOneEndsOnItsOwn) {
    std::promise<void> go;
    std::atomic<int> ended = 0;
    for (int i = 0; i < 2; ++i) {
        auto thread = std::make_shared<CQueueThread>();
        thread->Start("long");
        // Only the second task asks for the future, since a promise gives it out once. It waits
        // for go, which is set after the loop, so a RetireThread that waited for its thread would
        // hang here.
        thread->Post([&, released = i == 0] {
            if (!released) go.get_future().wait();
            return ++ended;
        });
        RetireThread(std::move(thread));
    }
    go.set_value();
    JoinRetiredThreads();
    EXPECT_EQ(ended, 2);
}

// A full queue holds the poster back until there is room, or until the thread is stopped.
TEST(QueueThread, FullQueueBlocksThePosterButNotItsOwnTasks) {
    CQueueThread thread(2);
    thread.Start("full");
    std::latch started(1);
    std::promise<void> go;
    std::atomic<int> ran = 0;
    const auto count = [&] { return ++ran; };
    thread.Post([&] {
        started.count_down();
        go.get_future().wait();
        EXPECT_TRUE(thread.Post(count));  // full, and only this thread could make room
        return 0;
    });
    // Until the first task has left the queue, it would take one of the two places.
    started.wait();
    EXPECT_TRUE(thread.Post(count));
    EXPECT_TRUE(thread.Post(count));
    auto blocked = std::async(std::launch::async, [&] { return thread.Post(count); });
    EXPECT_EQ(blocked.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    go.set_value();
    // The answer has to come before Stop, which would refuse a poster that still waits. The four
    // runs are the two that filled the queue, the blocked one and the one posted from inside.
    EXPECT_TRUE(blocked.get());
    thread.Stop();
    EXPECT_EQ(ran, 4);
}

TEST(QueueThread, TasksThatMayWaitGatherAndKeepTheirOrder) {
    CQueueThread thread(CQueueThread::kUnbounded);
    thread.Start("batches");
    std::vector<int> order;
    const auto add = [&order](int i) {
        return [&order, i] {
            order.push_back(i);
            return 0;
        };
    };
    // Reads how often the thread gave up the processor of its own accord. RUSAGE_THREAD means the
    // calling thread, so this has to run as a task.
    const auto count = [](long* sleeps) {
        rusage usage{};
        getrusage(RUSAGE_THREAD, &usage);
        *sleeps = usage.ru_nvcsw;
        return 0;
    };
    long before = 0, after = 0;
    thread.PostAndWait([&] { return count(&before); });
    // The posts are 5 ms apart, so waking up for each would cost about 100 sleeps. Fewer than 20
    // show that the tasks run in batches.
    for (int i = 0; i < 100; ++i) {
        thread.PostLater(add(i));
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // The last of them have waited for less than their time.
    thread.PostAndWait([&] { return count(&after); });
    ASSERT_EQ(order.size(), 100u);
    EXPECT_TRUE(std::ranges::is_sorted(order));
    EXPECT_LT(after - before, 20);

    // A task that may wait still runs by itself when nothing else is posted.
    std::promise<void> ran;
    thread.PostLater([&] {
        ran.set_value();
        return 0;
    });
    EXPECT_EQ(ran.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    // Stop must not leave behind a task whose time hasn't come yet.
    thread.PostLater(add(100));
    thread.Stop();
    EXPECT_EQ(order.size(), 101u);
}

TEST(QueueThread, StopReleasesABlockedPoster) {
    CQueueThread thread(1);
    thread.Start("stop");
    std::latch started(1);
    std::promise<void> go;
    thread.Post([&] {
        started.count_down();
        go.get_future().wait();
        return 0;
    });
    started.wait();
    thread.Post([] { return 0; });
    auto blocked = std::async(std::launch::async, [&] { return thread.Post([] { return 0; }); });
    auto stopped = std::async(std::launch::async, [&] { return thread.Stop(); });
    // The answer comes while the first task still holds the thread, so the poster doesn't wait for
    // Stop to finish. It is false as well if Stop got in before the post.
    EXPECT_FALSE(blocked.get());
    go.set_value();
    EXPECT_EQ(stopped.get(), 0);
}

TEST(WorkerLoop, DropsNotificationsBeyondTheBound) {
    CWorkerLoop loop;
    std::atomic<int> ran = 0;
    std::latch started(1);
    std::promise<void> go;
    // Shared, because the task waits on it in each of its three runs.
    auto wait = go.get_future().share();
    std::latch done(3);
    const int task = loop.AddTask("mix", [&] {
        // A latch must not be counted below zero, so only the first run counts it down.
        if (ran++ == 0) started.count_down();
        wait.wait();
        done.count_down();
    });
    EXPECT_FALSE(loop.Notify(task));
    loop.Start("loop");
    EXPECT_TRUE(loop.Notify(task));
    started.wait();
    EXPECT_TRUE(loop.Notify(task));
    EXPECT_TRUE(loop.Notify(task));
    // One run is under way and two more were taken; the next is refused instead of queued.
    EXPECT_FALSE(loop.Notify(task));
    go.set_value();
    done.wait();
    loop.Stop();
    EXPECT_EQ(ran, 3);
    EXPECT_FALSE(loop.Notify(task));
}

TEST(WorkerLoop, GetsItsThreadWhenTheSystemHasOneAgain) {
    CWorkerLoop loop;
    std::latch done(1);
    const int task = loop.AddTask(
        "mix", [&] { done.count_down(); }, 1);
    {
        const NoThreads shortage;
        loop.Start("loop");
        // Taken although no thread can be had; done.wait() below returns only if this notification
        // isn't lost.
        EXPECT_TRUE(loop.Notify(task));
    }
    EXPECT_FALSE(loop.Notify(task)) << "one is outstanding";
    done.wait();
}

TEST(TimerThread, MakesUpForALateTickAndStopsAtOnce) {
    CTimerThread timer;
    std::atomic<int> ticks = 0;
    std::latch done(4);
    const auto begin = std::chrono::steady_clock::now();
    timer.Start("timer", 10, [&] {
        if (++ticks == 1) std::this_thread::sleep_for(std::chrono::milliseconds(25));
        // The timer ticks on until it is started anew, so later ticks must leave the latch alone.
        if (ticks <= 4) done.count_down();
    });
    done.wait();
    const auto elapsed = std::chrono::steady_clock::now() - begin;
    // From the first tick to the fourth are three periods of 10 ms. The 25 ms spent in the first
    // make the following ones late, but the fourth must not come early for it.
    EXPECT_GE(elapsed, std::chrono::milliseconds(30));
    timer.Start("timer", 1000000, [&] {});  // anew, while it runs
    timer.Stop();                           // doesn't wait for the period
}

}  // namespace
}  // namespace AVE
