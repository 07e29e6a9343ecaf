#include "engine/record/timestamp_repair.h"

#include <gtest/gtest.h>

namespace AVE {
namespace {

constexpr int64_t kMs = 10000;
constexpr double kAacMs = 23.22;

// A record that began at stream time 100 s, at wall time 5 s.
struct Begun {
    Begun() {
        clock.firstTs = 100000 * kMs;
        clock.firstWallMs = 5000;
    }
    RecordClock clock;
};

TEST(TimestampRepair, FirstVideoMeetsTheBeginOfTheAudio) {
    const struct {
        const char* what;
        int64_t ts, nowMs, expected;  // ms
    } cases[] = {
        {"1.5 s before", 98500, 5400, 98500},
        {"3 s before", 97000, 5400, 100400},
        {"shortly after", 100700, 5400, 100700},
        {"hours ahead", 7300000, 5400, 100400},
    };
    for (const auto& c : cases) {
        const Begun begun;
        CVideoTimeRepair repair(0);
        // The second comes before the muxer has seen the first.
        for (int64_t ms : {0, 40})
            EXPECT_EQ(repair.Repair((c.ts + ms) * kMs, false, kAacMs, begun.clock, c.nowMs) / kMs,
                      c.expected + ms)
                << c.what;
    }
}

TEST(TimestampRepair, AudioFollowsItsLastFrame) {
    const struct {
        const char* what;
        int64_t ts, nowMs;  // of the frame after one of 101000 ms at 6000 ms
        double expected;
    } cases[] = {
        {"in time", 101023, 6023, 101023},
        {"same time again", 101000, 6023, 101000},
        {"70 s ahead", 171000, 6020, 101020},
        {"50 s ahead", 151000, 6020, 151000},
        {"5 ms back", 100995, 6021, 101021},
        {"5 ms back, in a burst", 100995, 6000, 101000 + kAacMs},
        {"5 ms back after a stall", 100995, 9000, 101100},
        {"restarted after 10 s", 0, 16000, 111000},
    };
    for (const auto& c : cases) {
        const Begun begun;
        CAudioTimeRepair repair(0);
        repair.Repair(101000 * kMs, kAacMs, begun.clock, 6000);
        EXPECT_EQ(repair.Repair(c.ts * kMs, kAacMs, begun.clock, c.nowMs),
                  int64_t(c.expected * kMs))
            << c.what;
    }
}

// Jitter, small steps back and restarts leave no lead behind that adds up over a long record.
TEST(TimestampRepair, RepairsDoNotAddUp) {
    const struct {
        const char* what;
        int64_t restartMs;  // the time that the stream begins anew with
        int jitterEvery;
    } cases[] = {{"jitter", 101020, 50},
                 {"much jitter", 101020, 3},
                 {"restarted", 0, 50},
                 {"stepped back", 100500, 7}};
    for (const auto& c : cases) {
        const Begun begun;
        CAudioTimeRepair repair(0);
        const int64_t begin = c.restartMs ? c.restartMs : 101020;
        int64_t last = repair.Repair(101000 * kMs, kAacMs, begun.clock, 6000);
        for (int64_t i = 0; i < 10000; ++i) {
            const int64_t ms = i * 20;
            const int64_t in = c.restartMs + ms - (i % c.jitterEvery == 2 ? 25 : 0);
            const int64_t out = repair.Repair(in * kMs, kAacMs, begun.clock, 6020 + ms);
            EXPECT_GE(out, last) << c.what;
            last = out;
            if (i > 1000) {
                ASSERT_NEAR(double(out) / kMs, double(begin + ms), 100) << c.what;
            }
        }
    }
}

}  // namespace
}  // namespace AVE
