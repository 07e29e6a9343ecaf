#include "engine/video/picture_flow.h"

#include <gtest/gtest.h>

#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

TEST(PictureFlow, CountsStallsAndFreezes) {
    CPictureFlow flow;
    flow.OnMissing(0);  // nothing is missing before the first
    for (const int ms : {40, 80, 680, 1281}) flow.OnReleased(ms * kMs);
    EXPECT_EQ(flow.Released(), 4);
    EXPECT_EQ(flow.Stalls(), 1);
    EXPECT_EQ(flow.Freezes(), 0);

    for (int ms = 1300; ms < 4000; ms += 20) flow.OnMissing(ms * kMs);
    EXPECT_EQ(flow.Freezes(), 1) << "one gap";
    for (int ms = 4000; ms < 5000; ms += 20) {
        flow.OnReleased(ms * kMs);
        flow.OnMissing(ms * kMs);
    }
    EXPECT_EQ(flow.Freezes(), 2) << "one a second";

    flow.Restart();
    flow.OnReleased(90000 * kMs);
    EXPECT_EQ(flow.Stalls(), 2) << "another stream's time";
    flow.Clear();
    EXPECT_EQ(flow.Released() + flow.Stalls() + flow.Freezes(), 0);
}

}  // namespace
}  // namespace AVE
