// What the transport learns of its link from the packets alone.
#include <gtest/gtest.h>

#include "engine/modules/net-src/avertp-src/bitrate_counter.h"
#include "engine/modules/net-src/avertp-src/loss_window.h"
#include "engine/modules/net-src/avertp-src/round_trip.h"

namespace AVE {
namespace {

TEST(LossWindow, CountsWhatCanNotComeAnyMore) {
    CLossWindow window(500);
    uint32_t now = 0xFFFFFF80;
    const auto receive = [&](uint16_t number) {
        window.Record(number, now, now);
        now += 10;
    };
    for (uint16_t i = 65530; i != 10; ++i)
        if (i % 4 != 0) receive(i);
    EXPECT_NEAR(window.Loss(), 64, 12);
    for (uint16_t i = 10; i != 400; ++i) receive(i);
    EXPECT_EQ(window.Loss(), 0);

    // A late packet was not lost, once its lateness is known.
    window.Record(402, now, now);
    window.Record(401, now - 30, now);
    window.Record(400, now - 40, now);
    EXPECT_EQ(window.Loss(), 0);
    // The sender counts anew: after a few packets it is measured again.
    for (uint16_t i = 0; i != 300; i += 2) receive(i);
    EXPECT_NEAR(window.Loss(), 128, 2);
}

TEST(LossWindow, AddsUpTheMedia) {
    CLossWindowSet set;
    EXPECT_EQ(set.Loss(), 0);
    for (int i = 0; i < 200; ++i) {
        set.Record(CLossWindowSet::kVideo, i, i * 10, i * 10);
        set.Record(CLossWindowSet::kAudio, i * 2, i * 10, i * 10);
    }
    EXPECT_NEAR(set.Loss(), 256 / 3, 2);
}

TEST(ArrivalDelay, FollowsWhatPacketsAreLateBy) {
    CRoundTrip roundTrip;
    CArrivalDelayEstimator delay;
    roundTrip.Add(100, 0, 0);
    uint32_t sent = 0;
    const auto receive = [&](int lateMs) {
        sent += 10;
        delay.Update(sent, sent + lateMs, roundTrip);
    };
    for (int i = 0; i < 50; ++i) receive(0);
    EXPECT_NEAR(delay.Delay().valueMs, 100, 1);
    for (int i = 0; i < 50; ++i) receive(80);  // a jump is followed at once
    EXPECT_NEAR(delay.Delay().valueMs, 180, 1);
    // Another clock counts after eleven packets.
    sent -= 100000;
    for (int i = 0; i < 13; ++i) receive(80);
    EXPECT_NEAR(delay.Delay().valueMs, 180, 1);
}

TEST(BitrateCounter, ReportsOnceALinkIsTooNarrow) {
    CBitrateCounter counter;
    uint32_t sent = 0xFFFFF000;
    uint32_t arrived = 77;
    int reports = 0;
    std::optional<BandwidthEstimate> last;
    const auto receive = [&](int packets, int intervalMs) {
        reports = 0;
        for (int i = 0; i < packets; ++i) {
            sent += 10;
            arrived += intervalMs;
            const auto report = counter.Update(
                {.sentMs = sent, .now = arrived, .length = 1000, .payload = 1000}, 0);
            reports += report.has_value();
            if (report) last = report;
        }
    };
    receive(1000, 10);
    EXPECT_EQ(reports, 0);
    EXPECT_FALSE(counter.Overused());
    receive(200, 14);  // a queue grows by 4 ms with each packet
    ASSERT_GT(reports, 0);
    EXPECT_TRUE(counter.Overused());
    EXPECT_EQ(last->usage, 1);
    EXPECT_LE(sent - last->packetMs, 100u);
    EXPECT_NEAR(last->kbps, 620, 100);
    receive(1000, 10);
    EXPECT_FALSE(counter.Overused());
    receive(1000, 10);
    EXPECT_NEAR(reports, 5, 1);
}

}  // namespace
}  // namespace AVE
