/*
 * Checks how delay, loss and queued bytes become a score from 1 to 100 and a grade, where 0 is
 * best and 4 means no connection. Single values are tested on both sides of each step, then the
 * filter, the comparison of lines and the TCP estimate are fed whole series with made-up times.
 * Two of these series start just below the 32-bit limit, so the time wraps around during the test.
 */
#include "engine/net/net_quality.h"

#include <gtest/gtest.h>
#include <netinet/tcp.h>

#include "engine/net/line_quality.h"
#include "engine/net/net_quality_filter.h"
#include "engine/net/tcp_bandwidth_est.h"

namespace AVE {
namespace {

TEST(NetQuality, Curves) {
    const int grades[][2] = {{85, 0}, {84, 1}, {60, 1}, {59, 2}, {30, 2}, {29, 3}, {1, 3}, {0, 4}};
    for (const auto& [score, grade] : grades) EXPECT_EQ(NetGradeFromScore(score), grade) << score;

    const int delays[][2] = {{0, 100},  {100, 97}, {250, 88},  {500, 60},  {501, 47},
                             {799, 30}, {800, 30}, {1999, 30}, {2000, 11}, {2500, 11}};
    for (const auto& [delay, score] : delays) EXPECT_EQ(NetScoreFromDelay(delay), score) << delay;

    // The limit is 262144 bytes, and half of it already brings the score down to 30. The last case
    // lies far beyond the limit, and merely doubling it would overflow a 32-bit int; the score
    // must still end at 1.
    const struct {
        int queued, score, grade;
    } queues[] = {{0, 100, 0},     {1, 60, 1},      {436, 60, 1},
                  {437, 47, 2},    {131072, 30, 2}, {193934, 30, 2},
                  {193935, 11, 3}, {262144, 4, 3},  {2000000000, 1, 3}};
    for (const auto& q : queues) {
        const NetQuality quality = NetGradeFromSendQueue(q.queued, 262144);
        EXPECT_EQ(quality.score, q.score) << q.queued;
        EXPECT_EQ(quality.grade, q.grade) << q.queued;
    }
    EXPECT_EQ(NetScoreFromLoss(0), 100);
    EXPECT_EQ(NetScoreFromLoss(255), 1);
    EXPECT_EQ(NetGradeFromDelayAndLoss(0, 0).score, 100);
    EXPECT_EQ(NetGradeFromDelayAndLoss(900, 128).grade, 3);
    EXPECT_FLOAT_EQ(NetRateFactor(1000000, 900000, false), 0.9f);
    // Half the rate would give 0.5, but without the flag the factor stops at 0.65.
    EXPECT_FLOAT_EQ(NetRateFactor(1000000, 500000, false), 0.65f);
    EXPECT_FLOAT_EQ(NetRateFactor(1000000, 500000, true), 0.5f);
}

TEST(NetQualityFilter, DampsAPeakAndFollowsAChange) {
    CNetQualityFilter filter;
    uint32_t now = 0;
    for (int i = 0; i < 20; ++i) filter.Update(now += 1000, 50, 0);
    // One higher delay after twenty steady ones leaves the grade at 0, while ten bad samples in a
    // row must bring it to 3.
    EXPECT_EQ(filter.UpdateAndGrade(now += 1000, 90, 0).grade, 0);
    NetQuality quality;
    for (int i = 0; i < 10; ++i) quality = filter.UpdateAndGrade(now += 1000, 900, 128);
    EXPECT_EQ(quality.grade, 3);
}

TEST(LineQuality, PrefersALineOnlyWhenItIsClearlyBetter) {
    CLineQuality lines;
    // 256 ms before the wrap, so already the first Evaluate() gets a time that is numerically
    // smaller than the start.
    uint32_t now = 0xFFFFFF00;
    ASSERT_EQ(lines.Init(4, 0, now), 0);
    EXPECT_EQ(lines.Init(5, 0, now), -1);
    for (int line = 0; line < 3; ++line) lines.SetConnectTime(line, now + 50);
    lines.MarkFailed(3);
    // Connect times alone don't give a result; samples have to come first.
    EXPECT_TRUE(lines.Evaluate(now + 3000).empty());
    const int delays[] = {450, 20, 440};
    for (int i = 0; i < 30; ++i) {
        now += 500;
        for (int line = 0; line < 3; ++line) {
            lines.CountSend(line, now);
            lines.AddSample(line, delays[line] + i % 10, 0);
        }
    }
    const auto results = lines.Evaluate(now + 1000);
    ASSERT_EQ(results.size(), 4u);
    const int expected[] = {0, 1, 1, -1};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(results[i].comparison, expected[i]) << i;
    EXPECT_EQ(results[1].quality.grade, 0);
    EXPECT_EQ(results[3].quality.grade, 4);
}

TEST(TcpBandwidthEst, RatesCoverTheLastTenSeconds) {
    CTCPBandwidthEstPosix estimator;
    CTCPBandwidthEstPosix::Estimate last;
    estimator.SetDelegate([&](const auto& estimate) { last = estimate; });
    // The kernel gives tcpi_rtt in microseconds, so 30000 is expected as 30 ms.
    const tcp_info info{
        .tcpi_snd_mss = 1000, .tcpi_unacked = 10, .tcpi_rtt = 30000, .tcpi_snd_cwnd = 20};
    uint32_t now = 0xFFFFF000;
    for (int i = 0; i < 60; ++i) {
        // The last thirty seconds bring 125000 bytes each, which is 1000000 bits a second. If the
        // eight times faster first half still counted, the result would be far outside the
        // tolerance.
        estimator.AddBytes(i < 30 ? 1000000 : 125000, now += 1000);
        if (estimator.SampleDue(now)) estimator.Sample(info, now);
    }
    EXPECT_NEAR(last.bitsPerSecond, 1000000, 110000);
    EXPECT_EQ(last.rttMs, 30);
    EXPECT_EQ(last.state, CTCPBandwidthEstPosix::kOpen);
    EXPECT_FALSE(last.congested);
}

}  // namespace
}  // namespace AVE
