// Quality reports as the service reads them.

#include "kernel/module/datacollector/speed_report.h"

#include <gtest/gtest.h>

#include "kernel/module/datacollector/speed_logger.h"
#include "kernel/module/datacollector/speed_packet.h"
#include "service/report_service.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

class SpeedReportTest : public testing::Test {
protected:
    // The sender is taken from the settings, so these must be filled before SetSender.
    void SetUp() override {
        av.setting.Init(107, AppSignature(32, 'x'));
        av.setting.SetUserID("ann");
        report.SetSender(SpeedReportSender::Current());
    }
    // A packet that can't be read marks the test as failed but still returns the report, so the
    // checks that follow run on whatever it holds.
    static standin::ReportService::PlayedReport Read(const std::string& packet) {
        standin::ReportService::PlayedReport report;
        EXPECT_TRUE(standin::ReportService::Read(packet, report));
        return report;
    }

    test::AVFixture av;
    SpeedReport report;
    uint32_t lastChargeTime = 0;
};

TEST_F(SpeedReportTest, TellsWhatWasPlayed) {
    report.Add(CChargeInfo{.time = 1000,
                           .resolutions = {{{1280, 720}, 2}, {{0, 0}, 1}},
                           .audioOnlyKbps = 48,
                           .roomID = "room"});
    report.Add(CChargeInfo{.time = 1002});
    // Two samples of the same stream and room must come out as one stream with two samples, the
    // second with 10 * 2 = 20 as its first figure.
    for (uint32_t i : {1u, 2u}) {
        CPlayQualityInfo play{.streamID = "s", .ip = "1.2.3.4", .time = 1000 + i, .roomID = "room"};
        play.figures[0] = 10 * i;
        play.figures[11] = 7;
        report.Add(play);
    }
    report.Add(CHardwareInfo{.time = 1004, .figures = {1, 2, 3, 4}});
    report.Add(CPublishQualityInfo{.streamID = "p", .ip = "::1", .time = 1005});

    const auto [sendTime, sender, played] = Read(report.ToPb(lastChargeTime));
    EXPECT_EQ(sendTime, 0u);
    // The earliest time is the base and the others are told as distances from it: 1002 becomes 2
    // in the charges and 1004 becomes 4 in the load.
    EXPECT_EQ(sender.since(), 1000u);
    EXPECT_EQ(sender.application(), 107u);
    EXPECT_EQ(sender.user(), "ann");
    EXPECT_EQ(sender.business(), 1u);
    EXPECT_EQ(sender.id().size(), 16u);
    ASSERT_EQ(played.played_size(), 1);
    const auto& stream = played.played(0);
    EXPECT_EQ(stream.name() + stream.room(), "sroom");
    EXPECT_EQ(stream.ipv4(), 1u + 2 * 256 + 3 * 65536 + 4 * 16777216);
    ASSERT_EQ(stream.samples_size(), 2);
    EXPECT_EQ(stream.samples(1).first(), 20u);
    EXPECT_EQ(stream.samples(1).last(), 7u);
    EXPECT_EQ(played.published(0).address(), "::1");
    EXPECT_EQ(played.load().to(), 4u);
    ASSERT_EQ(played.load().moments_size(), 1);
    EXPECT_EQ(played.load().moments(0).last(), 4u);
    const auto& charges = played.charges();
    EXPECT_EQ(charges.room(), "room");
    EXPECT_EQ(charges.to(), 2u);
    ASSERT_EQ(charges.moments_size(), 2);
    EXPECT_EQ(charges.moments(0).sound(), 48u);
    ASSERT_EQ(charges.moments(0).sizes_size(), 2);
    // The entry of 1280x720 was given first but comes second, behind 0x0.
    EXPECT_EQ(charges.moments(0).sizes(1).longer(), 1280u);
    EXPECT_EQ(charges.moments(0).sizes(1).channels(), 2u);
}

TEST_F(SpeedReportTest, TellsTheGapToTheReportBefore) {
    // A gap is told only if it is plausible: 1000 - 900 gives 100, while 181 is too long and
    // becomes 0. A last time of 0 means no report before, and one later than the record gives 0
    // instead of wrapping below zero.
    const struct { uint32_t last, gap; } cases[] = {{0, 0}, {900, 100}, {819, 0}, {1001, 0}};
    for (const auto& c : cases) {
        SpeedReport one;
        one.SetSender(SpeedReportSender::Current());
        one.Add(CChargeInfo{.time = 1000});
        uint32_t last = c.last;
        EXPECT_EQ(Read(one.ToPb(last)).played.charges().gap(), c.gap) << c.last;
        // The time is moved on whether or not a gap was told, so the next report counts from here.
        EXPECT_EQ(last, 1000u);
    }
}

TEST_F(SpeedReportTest, IsSentWhenItIsFullOrOldAndBelongsToOneUser) {
    // 85 records don't fill the report yet, so only age decides: 60 seconds is not due, 61 is.
    for (int i = 0; i < 85; ++i) report.Add(CChargeInfo{.time = 1000});
    EXPECT_FALSE(report.IsDue(1060));
    EXPECT_TRUE(report.IsDue(1061));
    EXPECT_TRUE(report.SetSender(SpeedReportSender::Current()));
    av.setting.SetUserID("bob");
    EXPECT_FALSE(report.SetSender(SpeedReportSender::Current()));
    report.Add(CChargeInfo{.time = 1000});
    // The 86th record makes it due at once, with no time gone by.
    EXPECT_TRUE(report.IsDue(1000));
}

TEST_F(SpeedReportTest, WantsSamplesOfPlaysWhileFewAreThere) {
    struct State : IVumoLiveState {
        bool IsPublishing() const override { return isPublishing; }
        uint32_t GetPlayingChannelCount() const override { return 0; }
        uint32_t GetUserCount() const override { return users; }
        uint32_t GetStreamCount() const override { return streams; }
        bool isPublishing = false;
        // With 21 users and 6 streams, and nothing published, no samples are wanted. The lines
        // below change one value at a time to find what is enough.
        uint32_t users = 21, streams = 6;
    } state;
    SpeedLogParams params{.playRate = 1};
    CSpeedLogger logger(av.mt.get(), params);
    EXPECT_FALSE(logger.NeedReportPlayQuality()) << "nobody to ask";
    logger.SetLiveState(&state);
    EXPECT_FALSE(logger.NeedReportPlayQuality());
    // Five streams are enough, though the users are still 21.
    state.streams = 5;
    EXPECT_TRUE(logger.NeedReportPlayQuality());
    // Back at six streams, publishing alone is enough.
    state.streams = 6, state.isPublishing = true;
    EXPECT_TRUE(logger.NeedReportPlayQuality());
    // The logger sees this change made after it was built, so params must outlive it. A rate of 0
    // stops samples of plays even while publishing, but not those of publishing: 6 is still
    // wanted, 7 no more.
    params.playRate = 0;
    EXPECT_FALSE(logger.NeedReportPlayQuality());
    EXPECT_TRUE(logger.NeedReportPublishQuality(6));
    EXPECT_FALSE(logger.NeedReportPublishQuality(7));
}

TEST(SpeedPacket, ReadsOnlyAnswersOfTheService) {
    // The two bytes are protobuf for field 1 with the value 7, which is added to 4200000. The page
    // fails at its first byte: 0x3C would end a group that was never begun. An empty answer is a
    // valid message without fields, hence 0.
    const std::pair<std::string, uint32_t> cases[] = {
        {"", 0}, {std::string("\x08\x07", 2), 4200007}, {"<html>", 41400003}};
    for (const auto& [answer, code] : cases) EXPECT_EQ(ParseRspFromPb(answer), code);
}

}  // namespace
}  // namespace VUMO::AV
