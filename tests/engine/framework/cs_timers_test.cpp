/*
 * Checks the timer queue with a clock and a wake function of the test's own, so time passes only
 * when a test adds to now. Run fires what is due and returns how long it may be left alone, 200 at
 * the longest here. The delegates leave letters in fired, and those made by Note add '!' when the
 * result isn't kDue.
 */
#include "engine/framework/cs_timers.h"

#include <gtest/gtest.h>

#include <string>

namespace AVE {
namespace {

struct CSTimersTest : testing::Test {
    // 256 before the wrap: a timer after 100 is due in front of it, those after 300 and 500 behind
    // it.
    uint32_t now = 0xFFFFFF00;  // the clock wraps during the tests
    int wakes = 0;
    CCSTimers timers{[this] { ++wakes; }, [this] { return now; }};
    std::string fired;

    CCSTimers::Delegate Note(char name) {
        return [this, name](int result) {
            fired += name;
            if (result != CCSTimers::kDue) fired += '!';
        };
    }
};

TEST_F(CSTimersTest, FiresByDueTimeAcrossTheClocksWrap) {
    EXPECT_EQ(timers.Run(), 200);
    timers.Schedule(500, Note('c'));
    timers.Schedule(100, Note('a'));
    timers.Schedule(500, Note('d'));
    timers.Schedule(300, Note('b'));
    EXPECT_EQ(wakes, 2);  // only what was due before all others
    EXPECT_EQ(timers.Run(), 100);
    now += 90;
    // At 90 the timer set for 100 fires already, as ten early is near enough.
    EXPECT_EQ(timers.Run(), 200);  // the next one is 210 away
    EXPECT_EQ(fired, "a");
    now += 205;
    EXPECT_EQ(timers.Run(), 200);
    now += 300;
    EXPECT_EQ(timers.Run(), 200);
    EXPECT_EQ(fired, "abcd");
}

TEST_F(CSTimersTest, FiringTimersCanBeCancelledAndStartedAgain) {
    CCSTimers::CTimer again(timers);
    CCSTimers::Id victim = 0;
    timers.Schedule(0, [&](int) {
        fired += 'a';
        // Both are due in the same run, so the second must be dropped although its time has come.
        timers.Cancel(victim);
        again.Start(50, Note('c'));
    });
    victim = timers.Schedule(0, Note('b'));
    EXPECT_EQ(timers.Run(), 50);
    timers.Cancel(victim);
    EXPECT_EQ(fired, "a");
    again.Start(0, Note('d'));  // in place of the first start
    EXPECT_EQ(timers.Run(), 200);
    EXPECT_EQ(fired, "ad");
    again.Start(0, Note('e'));
    again.Stop();
    timers.Run();
    EXPECT_EQ(fired, "ad");
}

TEST_F(CSTimersTest, CancelAllReportsAndRefusesNewTimers) {
    CCSTimers::CTimer retry(timers);
    CCSTimers::Id second = 0;
    timers.Schedule(10, [&](int result) {
        fired += result == CCSTimers::kCancelled ? 'x' : '?';
        timers.Cancel(second);
        retry.Start(0, Note('r'));
    });
    second = timers.Schedule(20, Note('b'));
    timers.Schedule(30, Note('c'));
    timers.CancelAll();
    // The first delegate silences the second, and its retry is turned down at once, before the
    // third is told.
    EXPECT_EQ(fired, "xr!c!");
    EXPECT_EQ(timers.Run(), 200);
    EXPECT_NE(timers.Schedule(0, {}), 0u);
}

}  // namespace
}  // namespace AVE
