#include "engine/video/frame_duration_estimator.h"

#include <gtest/gtest.h>

#include <string>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

TEST(FrameDurationEstimator, FollowsTheStreamAndWarnsOfDisorderOnce) {
    static std::string log;
    log.clear();
    SetLogCallback([](int, const char* text) { log += text; });
    CFrameDurationEstimator estimator;
    for (int i = 0; i < 250; ++i) estimator.Update(i * 40 * kMs);
    EXPECT_EQ(estimator.Duration(), 40 * kMs);
    EXPECT_EQ(log, "[DEBUG] vdj-frame-duration: [40.00]\n");

    log.clear();
    for (int i = 0; i < 100; ++i) estimator.Update((i % 2 ? 0 : 9000) * kMs);
    EXPECT_EQ(log, "[WARNING] vdj: ts going backward !!!!!!!!!!!!! [9000,9960] [960]\n");
    EXPECT_EQ(estimator.Duration(), 0);

    log.clear();
    estimator.Restart();
    estimator.Update(100000 * kMs);
    EXPECT_EQ(log, "");
    SetLogCallback(nullptr);
}

}  // namespace
}  // namespace AVE
