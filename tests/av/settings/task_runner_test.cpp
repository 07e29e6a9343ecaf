#include "av/settings/task_runner.h"

#include <gtest/gtest.h>

#include <set>

#include "support/av_context.h"
#include "support/shortages.h"
#include "tivora/event.h"

namespace VUMO::AV {
namespace {

TEST(TaskRunner, RunsAtOnceOnTheThreadItselfAndPostsFromOthers) {
    test::AVFixture av;
    bool outer = false, inner = false, posted = false;
    RunOnMainTaskAndWait([&] {
        outer = IsOnTask(av.mt.get());
        RunOnMainTask([&] { inner = true; });
        EXPECT_TRUE(inner);
        PostToMainTask([&] { posted = true; });
        EXPECT_FALSE(posted);
    });
    EXPECT_TRUE(outer);
    av.Drain(av.mt.get());
    EXPECT_TRUE(posted);
}

TEST(TaskRunner, TheWaitEndsWhenTheJobIsDropped) {
    test::AVFixture av;
    av.mt->Stop();
    bool ran = false;
    RunOnMainTaskAndWait([&] { ran = true; });
    EXPECT_FALSE(ran);
}

TEST(DnsTaskPool, GrowsToFiveWhileEveryThreadTimesOut) {
    DnsTaskPool pool;
    std::set<CVUMOTaskIO*> tasks;
    for (int i = 0; i < 8; ++i) {
        CVUMOTaskIO* task = pool.GetDNSTask();
        EXPECT_EQ(pool.GetDNSTask(), task) << "no need for another";
        tasks.insert(task);
        pool.IncDNSTaskTimeoutCount(task);
        if (tasks.size() == 5) break;
    }
    EXPECT_EQ(tasks.size(), 5u);
    CVUMOTaskIO* good = *std::next(tasks.begin(), 3);
    EXPECT_EQ(pool.GetDNSTask(), *tasks.begin());
    pool.ResetDNSTaskTimeoutCount(good);
    EXPECT_EQ(pool.GetDNSTask(), good);
}

TEST(DnsTaskPool, ServesAgainAfterAShortageOfThreads) {
    test::AVFixture av;
    DnsTaskPool pool;
    const auto lookUp = [&](int timeoutMs) {
        CVUMOTaskIO* const task = pool.GetDNSTask();
        const auto done = std::make_shared<CVUMOEvent>();
        task->PushTask({nullptr, [done] { return done->Set(), 0u; }});
        if (done->Wait(timeoutMs) == 0) return true;
        pool.IncDNSTaskTimeoutCount(task);
        return false;
    };
    {
        const NoThreads shortage;
        for (int i = 0; i < 6; ++i) EXPECT_FALSE(lookUp(1));
    }
    for (int i = 0; i < 6; ++i) EXPECT_TRUE(lookUp(5000));
}

}  // namespace
}  // namespace VUMO::AV
