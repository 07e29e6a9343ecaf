/*
 * Covers the parts that choose a play-out delay: an estimate from packet arrivals, a memory of
 * repeated peaks and a verdict on the buffer's level. Time is passed in as plain numbers, so long
 * runs need no waiting.
 */
#include "engine/audio/delay_estimator.h"

#include <gtest/gtest.h>

#include "engine/audio/playout_level_controller.h"

namespace AVE {
namespace {

struct DelayEstimatorTest : testing::Test {
    CDelayEstimator estimator;
    int64_t stamp = 0;
    int64_t clock = 0;
    std::optional<int> better;

    // Packets of 20 ms that come in bursts of `burst`.
    void Receive(int packets, int burst) {
        for (int i = 0; i < packets; ++i, stamp += 20) {
            // A whole burst arrives when its last packet is complete: with 5 packets from stamp 0,
            // all come at 100.
            if (i % burst == 0) clock = stamp + 20 * burst;
            if (const auto level = estimator.Update(stamp, clock)) better = level;
        }
    }
};

TEST_F(DelayEstimatorTest, DelayFollowsTheNetwork) {
    EXPECT_EQ(estimator.TargetMs(), 80);
    Receive(500, 1);
    EXPECT_EQ(estimator.TargetMs(), 20) << "everything in time";
    Receive(500, 5);
    // Bursts of 5 packets need about 5 * 20 ms, and the bursts of 30 below about 600.
    EXPECT_NEAR(estimator.TargetMs(), 100, 20);
    Receive(600, 30);
    EXPECT_NEAR(estimator.TargetMs(), 600, 40);
    // New bounds apply at once, without another packet.
    estimator.SetBounds(0, 400);
    EXPECT_EQ(estimator.TargetMs(), 400);

    EXPECT_FALSE(better);
    Receive(320, 1);
    ASSERT_TRUE(better) << "200 ms better than before";
    EXPECT_LT(*better, 600);
}

TEST(DelayPeakDetector, RepeatedPeaksAreExpectedAgain) {
    CDelayPeakDetector peaks;
    EXPECT_FALSE(peaks.Update(20, 2, 1000));
    EXPECT_FALSE(peaks.Update(30, 2, 6000)) << "two might be chance";
    // The third peak at a distance of 5 s makes a pattern. It still holds 9 s after the last peak,
    // but not after 11 s, and then one new peak is not enough.
    EXPECT_TRUE(peaks.Update(25, 2, 11000));
    EXPECT_EQ(peaks.Highest(), 30);
    EXPECT_TRUE(peaks.Update(6, 2, 20000)) << "not a peak itself";
    EXPECT_FALSE(peaks.Update(0, 2, 22000));
    EXPECT_FALSE(peaks.Update(20, 2, 32000)) << "forgotten";
}

TEST_F(DelayEstimatorTest, JumpsOfTheStampsTeachNothing) {
    Receive(500, 1);
    // Receive derives the clock from the stamp, so both leap 400 s ahead and later 10 s back.
    stamp += 400000;
    Receive(5, 1);
    stamp -= 10000;
    Receive(5, 1);
    EXPECT_EQ(estimator.TargetMs(), 20);
}

TEST(PlayoutLevelController, KeepsTheLevelNearItsTarget) {
    using enum PlayoutDecision;
    struct {
        const char* what;
        int target, level;
        bool ultraLow;
        // The first answer and the one after 1000 more calls can differ: 200 ms on a target of 80
        // pass at first and are too full only when they stay.
        PlayoutDecision first, settled;
    } cases[] = {{"in range", 80, 90, false, InRange, InRange},
                 {"too little", 80, 50, false, TooEmpty, TooEmpty},
                 {"too much", 80, 200, false, InRange, TooFull},
                 {"far too much", 80, 700, false, InRange, FarTooFull},
                 {"a burst on a long delay", 200, 500, false, FarTooFull, TooFull},
                 {"one packet", 20, 25, false, TooEmpty, TooEmpty},
                 {"one packet is enough", 20, 25, true, InRange, InRange}};
    for (const auto& c : cases) {
        CPlayoutLevelController controller;
        // Restart comes before SetTarget, and a new controller for each case keeps the cases
        // apart.
        controller.Restart(c.ultraLow);
        controller.SetTarget(c.target);
        EXPECT_EQ(controller.Decide(c.level), c.first) << c.what;
        for (int i = 0; i < 1000; ++i) controller.Decide(c.level);
        EXPECT_EQ(controller.Decide(c.level), c.settled) << c.what;
    }
}

}  // namespace
}  // namespace AVE
