/*
 * Checks how playout is judged: a score from 100 to 500 out of buffer level, losses and breaks,
 * and counters that turn single events into rates and histograms. Both get the time in
 * milliseconds as an argument, so the tests pick the moments themselves and need no waiting.
 */
#include "engine/audio/playout_quality.h"

#include <gtest/gtest.h>

#include "engine/audio/playout_statistics.h"

namespace AVE {
namespace {

TEST(PlayoutQuality, ScoresTheLastThreeSeconds) {
    struct Break {
        int begin, end;  // end 0: still open
    };
    struct {
        const char* what;
        int bufferedMs;
        PlayoutDecision decision;
        int losses;
        std::vector<Break> breaks;
        int score;
    } cases[] = {{"perfect", 100, PlayoutDecision::InRange, 0, {}, 500},
                 {"much delay", 200, PlayoutDecision::InRange, 0, {}, 475},
                 {"played faster", 90, PlayoutDecision::FarTooFull, 0, {}, 480},
                 {"one loss", 100, PlayoutDecision::InRange, 1, {}, 446},
                 {"many losses", 100, PlayoutDecision::InRange, 30, {}, 350},
                 {"a short break", 0, PlayoutDecision::InRange, 4, {{9000, 9100}}, 425},
                 {"a longer one", 0, PlayoutDecision::InRange, 4, {{9000, 9300}}, 330},
                 {"broken for long", 0, PlayoutDecision::InRange, 0, {{5000, 0}}, 100},
                 {"long ago", 0, PlayoutDecision::InRange, 0, {{5000, 6000}}, 500},
                 {"two long ones", 0, PlayoutDecision::InRange, 0, {{7200, 8400}, {8600, 0}}, 145}};
    // Scored at 10000, the window begins at 7000. A break from 5000 to 6000 therefore costs
    // nothing, while one open since 5000 fills the window and gives 100.
    for (const auto& c : cases) {
        CPlayoutQuality quality;
        quality.SetLevel(c.bufferedMs, c.decision);
        for (int i = 0; i < c.losses; ++i) quality.RecordLoss(8000 + i);
        for (const Break& b : c.breaks) {
            quality.BeginBreak(b.begin, b.begin + 60);
            // A break is known by its begin, so a repeated report mustn't count as a second one.
            quality.BeginBreak(b.begin, b.begin + 80);  // the same one
            if (b.end) quality.EndBreak(b.begin, b.end);
        }
        EXPECT_EQ(quality.ComputeScore(10000), c.score) << c.what;
    }
}

TEST(PlayoutStatistics, RatesCoverAtLeastASecond) {
    CPlayoutCounters counters;
    counters.Restart(1000);
    // The last of the 50 blocks comes at 5980, a block every 20 ms. The rate counts from the first
    // block at 5000, not from the restart at 1000.
    for (int i = 0; i < 50; ++i) counters.CountBlock(5000 + i * 20);
    for (int i = 0; i < 3; ++i) counters.CountTargetLevel(80);
    counters.CountTargetLevel(700);
    counters.CountTargetLevel(60000);
    EXPECT_EQ(counters.Get(5900, true).outputRate, 0) << "not a second since the first block";
    const PlayoutStatistics first = counters.Get(6000, true);
    EXPECT_EQ(first.outputRate, 50);
    EXPECT_EQ(first.jitterScore, 5);
    // The three levels of 80 fall in place 0 and 700 in place 7; 60000 is far beyond the others
    // and ends up in 19.
    EXPECT_EQ(first.targetHistogram[0], 3);
    EXPECT_EQ(first.targetHistogram[7], 1);
    EXPECT_EQ(first.targetHistogram[19], 1);
    // Only 900 ms have passed since the rate was taken at 6000, so that rate stands although no
    // block came since.
    EXPECT_EQ(counters.Get(6900, true).outputRate, 50);
    EXPECT_EQ(counters.Get(7000, false).jitterScore, 10) << "no packets";
    EXPECT_EQ(counters.Get(7000, false).qualityScore, -1);
}

}  // namespace
}  // namespace AVE
