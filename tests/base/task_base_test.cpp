#include "base/task_base.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/log_capture.h"
#include "base/queue_runner.h"
#include "base/system.h"
#include "base/task_io.h"
#include "base/task_thread.h"
#include "base/thread.h"
#include "support/shortages.h"

using VUMO::BASE::CVumoQueueRunner;

TEST(TaskThread, RunsJobsPostedBeforeStartInOrderAndDrainsThemAtStop) {
    for (int round = 0; round < 20; ++round) {
        auto task = CRefPtr<CVUMOTaskBase>::Adopt(vumotask_new("order", 1));
        CVumoQueueRunner runner;
        std::vector<int> order;
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(CVumoQueueRunner::PostTask(
                          &runner, [&, i] { order.push_back(i); }, task.get()),
                      i + 1u);
        }
        EXPECT_FALSE(task->Stop());  // not started yet
        EXPECT_TRUE(task->Start());
        EXPECT_TRUE(task->IsRunning());
        EXPECT_FALSE(task->Start());
        for (int i = 3; i < 8; ++i) {
            CVumoQueueRunner::PostTask(
                &runner, [&, i] { order.push_back(i); }, task.get());
        }
        EXPECT_TRUE(task->Stop());
        EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4, 5, 6, 7}));
        EXPECT_FALSE(task->IsRunning());
        EXPECT_EQ(CVumoQueueRunner::PostTask(
                      &runner, [] {}, task.get()),
                  0u);
        EXPECT_FALSE(task->Start());
    }
}

TEST(TaskThread, JobsSeeTheirTask) {
    CTaskThread thread;
    EXPECT_EQ(vumotask_get_current(), nullptr);
    EXPECT_EQ(vumotask_get_current_fevent(), nullptr);
    thread.Run([&] {
        EXPECT_EQ(vumotask_get_current(), thread.Get());
        EXPECT_EQ(vumotask_get_current_fevent(), thread.Get()->GetFEvent());
        EXPECT_EQ(thread.Get()->GetThreadId(), vumothread_gettid());
        EXPECT_STREQ(vumothread_get_name(), "test");
        EXPECT_TRUE(thread.Get()->Stop());  // on its own thread: only asks
    });
    EXPECT_FALSE(thread.Get()->IsRunning());
}

TEST(TaskThread, SleepsUntilAJobIsPostedOrDue) {
    for (const bool io : {false, true}) {
        const auto task = io ? CRefPtr<CVUMOTaskBase>(MakeRef<CVUMOTaskIO>("sleeper", 60000, 1))
                             : MakeRef<CVUMOTaskBase>("sleeper", 60000, 1);
        task->Start();
        CVumoQueueRunner runner;
        const auto run = [&](int delayMs, std::function<void()> job) {
            auto done = std::make_shared<CVUMOEvent>();
            CVumoQueueRunner::PostDelayedTask(&runner, std::move(job), task.get(), delayMs, done);
            return done->Wait(20000) == 0;
        };
        long before = 0, after = 0;  // times that the thread went to sleep
        const auto count = [](long* sleeps) {
            rusage usage{};
            getrusage(RUSAGE_THREAD, &usage);
            *sleeps = usage.ru_nvcsw;
        };
        EXPECT_TRUE(run(0, [&] { count(&before); }));
        const int64_t start = vumo_steady_ms();
        EXPECT_TRUE(run(300, [] {}));
        EXPECT_GE(vumo_steady_ms() - start, 300);
        EXPECT_TRUE(run(0, [&] { count(&after); }));
        EXPECT_LT(after - before, 20) << "a look each 10 ms would be 30";

        // What a cancelled job holds goes at once, not at the job's time.
        auto gone = std::make_shared<CVUMOEvent>();
        std::shared_ptr<void> held(nullptr, [gone](void*) { gone->Set(); });
        const unsigned id =
            task->PushDelayTask({nullptr, [held = std::move(held)] { return 0u; }}, 600000, false);
        EXPECT_TRUE(task->CancelTask(id));
        EXPECT_EQ(gone->Wait(20000), 0);
        task->Stop();
    }
}

TEST(TaskThread, WaiterIsReleasedWhenTheJobIsDropped) {
    CTaskThread thread;
    const auto post = [&](CVumoQueueRunner* runner, int delayMs) {
        auto event = std::make_shared<CVUMOEvent>();
        CVumoQueueRunner::PostDelayedTask(
            runner, [] { FAIL() << "ran for a dead owner"; }, thread.Get(), delayMs, event);
        return event;
    };
    CVumoQueueRunner alive;
    auto dying = std::make_unique<CVumoQueueRunner>();
    std::shared_ptr<CVUMOEvent> dead;
    thread.Run([&] {
        dead = post(dying.get(), 0);
        dying.reset();
    });
    EXPECT_EQ(dead->Wait(5000), 0) << "owner died";

    const auto late = post(&alive, 100000);
    thread.Get()->Stop();
    EXPECT_EQ(late->Wait(0), 0) << "queued when the thread ended";
    EXPECT_EQ(post(&alive, 0)->Wait(0), 0) << "posted after its end";
}

// The shortage passes, and then there is one who helps the task to its thread.
TEST(TaskThread, AThreadThatWasNotToBeHadComesLater) {
    for (const std::string helper :
         {"who starts it", "another task", "a later post", "who waits"}) {
        SCOPED_TRACE(helper);
        auto other = helper == "who starts it" ? nullptr : std::make_unique<CTaskThread>();
        std::optional<NoThreads> shortage;
        CVUMOEvent passes;
        std::thread relief([&] {
            passes.Wait();
            vumo_sleep_ms(200);
            shortage.reset();
        });
        shortage.emplace();
        if (!other) passes.Set();
        const auto task = MakeRef<CVUMOTaskBase>("late", 10, 1);
        EXPECT_TRUE(task->Start());
        if (helper != "another task") other.reset();
        const auto done = std::make_shared<CVUMOEvent>();
        task->PushTask({nullptr, [done] { return done->Set(), 0u; }});
        passes.Set();
        if (helper == "who waits")
            CVumoQueueRunner::PostAndWait(
                nullptr, [] {}, task.get());
        relief.join();
        if (helper == "a later post") task->PushTask({nullptr, [] { return 0u; }});
        EXPECT_EQ(done->Wait(20000), 0);
        EXPECT_TRUE(task->Stop());
    }
}

TEST(TaskThread, NobodyWaitsForAThreadThatWillNotCome) {
    CTaskThread other;
    const auto task = MakeRef<CVUMOTaskBase>("stopped", 10, 1);
    const auto dropped = std::make_shared<CVUMOEvent>();
    {
        const NoThreads shortage;
        task->Start();
        CVumoQueueRunner::PostDelayedTask(
            static_cast<CRefCount*>(nullptr), [] { FAIL() << "ran on a stopped task"; }, task.get(),
            0, dropped);
        EXPECT_FALSE(task->Stop());
    }
    EXPECT_EQ(dropped->Wait(0), 0);
    EXPECT_FALSE(task->Start());
}

TEST(TaskThread, RepeatingJobEndsWithItsHolder) {
    InnerLog::Install();
    CTaskThread thread;
    int owner = 0;
    auto holder = MakeRef<CScopeHolder<int>>(&owner);
    std::atomic<int> runs{0};
    const unsigned id = thread.Get()->PushDelayTask({holder.get(),
                                                     [&] {
                                                         if (++runs == 3) holder->Clear();
                                                         return 0u;
                                                     }},
                                                    1, true);
    const std::string line = "object is not valid anymore for task[" + std::to_string(id) +
                             "], just remove it! please call CancelTask when object destroyed....";
    for (int i = 0; i < 2000 && !InnerLog::Count(line); ++i) vumo_sleep_ms(1);
    EXPECT_EQ(InnerLog::Count(line), 1);
    EXPECT_EQ(runs, 3);
}

TEST(TaskThread, LastReferenceEndsTheThread) {
    std::atomic<int> runs{0};
    const auto count = [&runs] {
        ++runs;
        return 0u;
    };
    {  // from outside, without Stop()
        auto task = MakeRef<CVUMOTaskIO>("outside", 1, 1);
        task->Start();
        task->PushTask({nullptr, count});
    }
    EXPECT_EQ(runs, 1);

    // On the task's own thread, while later jobs still wait.
    auto gone = std::make_shared<CVUMOEvent>();
    auto task = MakeRef<CVUMOTaskIO>("inside", 1, 1);
    CVUMOTaskIO* raw = task.get();
    // Posted first, so that the task has not ended when the second one is.
    auto go = std::make_shared<CVUMOEvent>();
    raw->PushTask({nullptr, [go, task = std::move(task)]() mutable {
                       go->Wait();
                       task.reset();
                       return 0u;
                   }});
    raw->PushTask({nullptr, [&, gone] {
                       CRefPtr self(vumotask_get_current());
                       self.reset();
                       count();
                       return 0u;
                   }});
    raw->PushDelayTask({nullptr, [keep = std::shared_ptr<void>(
                                      nullptr, [gone](void*) { gone->Set(); })] { return 0u; }},
                       100000, false);
    raw->Start();
    go->Set();
    EXPECT_EQ(gone->Wait(5000), 0);
    EXPECT_EQ(runs, 2);
}

TEST(TaskThread, LastReferenceGoesWhileAJobTakesOthers) {
    for (int round = 0; round < 300; ++round) {
        auto task = MakeRef<CVUMOTaskIO>("busy", 1, 1);
        std::atomic<bool> busy{false};
        task->PushTask({nullptr, [&busy] {
                            busy = true;
                            for (int i = 0; i < 2000; ++i) CRefPtr self(vumotask_get_current());
                            return 0u;
                        }});
        task->Start();
        while (!busy) std::this_thread::yield();
        task.reset();
    }
}
