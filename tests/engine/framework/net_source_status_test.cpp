/*
 * Checks how counted bytes, frames and delays turn into the figures of a report. The time is
 * handed in as a 32-bit number of milliseconds, so the rate test moves the clock by hand instead
 * of sleeping. The other two tests fill a bare report and read back its totals and its picture
 * width.
 */
#include "engine/framework/net_source_status.h"

#include <gtest/gtest.h>

namespace AVE {
namespace {

using R = NetSourceReport;

TEST(NetSourceStatus, RatesCoverTheTimeSinceMediaBegan) {
    NetSourceStatus status;
    uint32_t now = 0xFFFFFF00;  // the clock wraps below
    status.Reset(now);
    now += 60000;  // a long silence first
    status.CountBytes(R::kMediaBytes, 1000, now);
    status.CountFrame(R::kVideoFrames);
    now += 999;
    EXPECT_EQ(status.Report(now).bytes[R::kMediaBytes].kbps, 0);
    status.CountBytes(R::kMediaBytes, 1000, now);
    // A full second has now passed since the first bytes: 2000 bytes * 8 / 1000 ms = 16 kbps. The
    // 60 s of silence don't count, or the rate would be close to 0.
    const R first = status.Report(++now);
    EXPECT_DOUBLE_EQ(first.bytes[R::kMediaBytes].kbps, 16);
    EXPECT_DOUBLE_EQ(first.counts[R::kVideoFrames].perSecond, 1);

    // Within a second the bytes grow, the rates stand.
    status.CountBytes(R::kMediaBytes, 500, now += 500);
    const R second = status.Report(now);
    EXPECT_DOUBLE_EQ(second.bytes[R::kMediaBytes].kbps, 16);
    EXPECT_EQ(second.bytes[R::kMediaBytes].bytes, 2500u);
    // One second after the last rates were made: 500 bytes * 8 / 1000 ms = 4 kbps.
    EXPECT_DOUBLE_EQ(status.Report(now + 500).bytes[R::kMediaBytes].kbps, 4);
    // A reader that took the time just before the window began anew.
    EXPECT_DOUBLE_EQ(status.Report(now + 499).bytes[R::kMediaBytes].kbps, 4);
}

TEST(NetSourceStatus, TotalsCoverBothWays) {
    // A sum of round trips stops at 65535, but a first part already above that stays as it is, and
    // a negative extra part adds nothing. Losses don't simply add up: two of one half let a
    // quarter through, so 128 and 128 give 192.
    const struct {
        int rtt, extraRtt, totalRtt;
        uint8_t loss, extraLoss, totalLoss;
    } cases[] = {{40, 30, 70, 0, 0, 0},
                 {65000, 1000, 65535, 128, 128, 192},
                 {70000, 0, 70000, 255, 255, 255},
                 {40, -10, 40, 10, 0, 10}};
    for (const auto& c : cases) {
        R report;
        report.SetNetwork(c.rtt, c.loss, c.extraRtt, c.extraLoss);
        EXPECT_EQ(report.totalRttMs, c.totalRtt) << c.rtt;
        EXPECT_EQ(report.totalLoss, c.totalLoss) << c.rtt;
    }
}

TEST(NetSourceStatus, PictureSizeIsWhatIsShown) {
    // Video that is received has a size if the camera is on or bytes flow, otherwise 0. If it
    // isn't received, even 5 kbps give 0.
    const struct {
        const char* what;
        TransportVideoInfo video;
        double kbps;
        int width;
    } cases[] = {
        {"the larger one", {.active = true, .cameraOn = true, .width = 1280}, 0, 1280},
        {"base layer as decoded",
         {.active = true, .cameraOn = true, .codec = 1, .width = 1280},
         0,
         640},
        {"video flows though the camera is off", {.active = true}, 5, 640},
        {"camera off", {.active = true, .width = 1280}, 0, 0},
        {"not received", {.cameraOn = true, .width = 1280}, 5, 0},
    };
    for (const auto& c : cases) {
        R report;
        report.bytes[R::kVideoBytes].kbps = c.kbps;
        report.SetPictureSize(c.video, {.width = 640, .height = 360});
        EXPECT_EQ(report.videoWidth, c.width) << c.what;
    }
}

}  // namespace
}  // namespace AVE
