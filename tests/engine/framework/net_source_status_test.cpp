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
    const R first = status.Report(++now);
    EXPECT_DOUBLE_EQ(first.bytes[R::kMediaBytes].kbps, 16);
    EXPECT_DOUBLE_EQ(first.counts[R::kVideoFrames].perSecond, 1);

    // Within a second the bytes grow, the rates stand.
    status.CountBytes(R::kMediaBytes, 500, now += 500);
    const R second = status.Report(now);
    EXPECT_DOUBLE_EQ(second.bytes[R::kMediaBytes].kbps, 16);
    EXPECT_EQ(second.bytes[R::kMediaBytes].bytes, 2500u);
    EXPECT_DOUBLE_EQ(status.Report(now + 500).bytes[R::kMediaBytes].kbps, 4);
}

}  // namespace
}  // namespace AVE
