/*
 * Checks with recording lambdas in what order queued notices reach the main task, which one
 * replaces another, and what an immediate delivery leaves for later.
 */
#include "av/live/notice_queue.h"

#include <gtest/gtest.h>

#include <future>

#include "support/av_context.h"

namespace VUMO::AV {
namespace {

TEST(NoticeQueue, OnlyTheNewestOfWhatAStreamRepeatsWaits) {
    test::AVFixture av;
    NoticeQueue queue;
    std::string told;
    const auto tell = [&](std::string what) { return [&told, what] { told += what + " "; }; };
    const auto size = [&](int channel, const std::string& stream, const std::string& what) {
        queue.PostNewest({"size", channel, stream}, tell(what));
    };

    std::promise<void> release;
    // The main task is held until release, so that everything below piles up and nothing is
    // delivered in between.
    PostToMainTask([&] { release.get_future().wait(); });
    for (int i = 0; i <= 1000; ++i) {
        size(0, "a", "a" + std::to_string(i));
        size(1, "b", "b" + std::to_string(i));
        queue.PostNewest({"microphone", 0, "a"}, tell("mic" + std::to_string(i)));
    }
    size(0, "c", "c");
    queue.Post(0, tell("end"));
    queue.Post(0, tell("end"));
    // Stays a notice of its own: the plain posts on channel 0 came after "a1000", so replacing
    // that one would move news ahead of "end". Channel 1 had no such post, so the last "b" still
    // takes the old place.
    size(0, "a", "again");
    size(1, "b", "b");
    release.set_value();
    av.Drain(av.mt.get());
    EXPECT_EQ(told, "a1000 b mic1000 c end end again ");
}

// As when the application wants to hear all before it goes.
TEST(NoticeQueue, DeliversAtOnceWhatWaits) {
    test::AVFixture av;
    NoticeQueue queue;
    int told = 0;
    RunOnMainTaskAndWait([&] {
        for (int i = 0; i < 3; ++i)
            queue.Post(0, [&] {
                ++told;
                queue.Post(0, [&] { ++told; });  // comes in its turn
            });
        queue.DeliverAll();
        EXPECT_EQ(told, 3);
    });
    av.Drain(av.mt.get());
    EXPECT_EQ(told, 6);
}

}  // namespace
}  // namespace VUMO::AV
