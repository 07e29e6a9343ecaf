#include "base/task_queue.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

tagCallTask Returns(unsigned value) {
    return {nullptr, [value] { return value; }};
}

}  // namespace

TEST(TaskQueue, DelayedJobsComeByDueTimeThenOrder) {
    CTaskQueue queue;
    queue.PushDelayed(Returns(1), 1000, 50, false);
    queue.PushDelayed(Returns(2), 1000, 50, false);
    queue.PushDelayed(Returns(3), 1000, 20, false);
    EXPECT_FALSE(queue.TakeDue(1019));
    for (const unsigned expected : {3u, 1u, 2u}) {
        const auto job = queue.TakeDue(1050);
        ASSERT_TRUE(job);
        EXPECT_EQ(job->task.Invoke(), expected);
    }
    EXPECT_FALSE(queue.TakeDue(9999));
}

TEST(TaskQueue, RepeatingJobIsDueAnIntervalAfterItsRun) {
    CTaskQueue queue;
    const unsigned id = queue.PushDelayed(Returns(0), 0, 100, true);
    auto job = queue.TakeDue(100);
    ASSERT_TRUE(job);
    queue.Repeat(std::move(*job), 130);  // the run took 30 ms
    EXPECT_FALSE(queue.TakeDue(229));
    job = queue.TakeDue(230);
    ASSERT_TRUE(job);
    EXPECT_EQ(job->id, id);

    queue.Cancel(id);  // as from inside the run
    queue.Repeat(std::move(*job), 230);
    queue.ApplyCancels();
    EXPECT_FALSE(queue.TakeDue(9999));
}

TEST(TaskQueue, WhatIsToComeNextOvertakesOnlyTheOthers) {
    CTaskQueue queue;
    queue.Push(Returns(3));
    queue.PushNext(Returns(1));
    queue.PushNext(Returns(2));
    EXPECT_EQ(queue.TakeImmediate()->task.Invoke(), 1u);
    queue.PushNext(Returns(22));
    for (const unsigned expected : {2u, 22u, 3u})
        EXPECT_EQ(queue.TakeImmediate()->task.Invoke(), expected);
    queue.PushNext(Returns(4));
    EXPECT_EQ(queue.TakeImmediate()->task.Invoke(), 4u);
}

TEST(TaskQueue, CancelledJobMayCancelOthersWhileItDies) {
    CTaskQueue queue;
    const unsigned other = queue.Push(Returns(0));
    std::shared_ptr<void> atDeath(nullptr, [&](void*) { queue.Cancel(other); });
    const unsigned id = queue.Push({nullptr, [atDeath = std::move(atDeath)] { return 0u; }});
    EXPECT_EQ(id, 2u);
    queue.Cancel(id);
    queue.ApplyCancels();
    queue.ApplyCancels();
    EXPECT_FALSE(queue.TakeImmediate());
}

TEST(TaskQueue, ClosesOnlyWithoutImmediateJobs) {
    CTaskQueue queue;
    queue.Push(Returns(0));
    queue.PushDelayed(Returns(0), 0, 1, false);
    EXPECT_FALSE(queue.CloseIfDrained());
    EXPECT_TRUE(queue.TakeImmediate());
    EXPECT_TRUE(queue.CloseIfDrained());
    EXPECT_FALSE(queue.TakeDue(9999));
    EXPECT_EQ(queue.Push(Returns(0)), 0u);
    EXPECT_EQ(queue.PushDelayed(Returns(0), 0, 1, false), 0u);
}
