/*
 * Feeds made-up millisecond times to RequestFrequency to pin down what counts as the same request
 * and when an old one drops out.
 */
#include "av/net/request_frequency.h"

#include <gtest/gtest.h>

namespace VUMO::BASE {
namespace {

TEST(RequestFrequency, AdmitsOneMoreThanTheThresholdWithinAMinute) {
    RequestFrequency frequency;
    for (uint64_t i = 0; i < 31; ++i)
        EXPECT_FALSE(frequency.ShouldControl("http://a/x?" + std::to_string(i), 30, 1000000 + i));
    // The 31 calls before differ in their query alone, so they count together.
    EXPECT_TRUE(frequency.ShouldControl("http://a/x", 30, 1000031));
    EXPECT_FALSE(frequency.ShouldControl("http://b/x", 30, 1000031)) << "another host";
    EXPECT_FALSE(frequency.ShouldControl("http://a/heartbeat", 30, 1000031)) << "another path";
    EXPECT_TRUE(frequency.ShouldControl("http://a/x", 30, 1060000)) << "the first still counts";
    // The call at 1000000 has dropped out and refused calls were not counted, so 30 remain; this
    // one makes 31 and the next is refused.
    EXPECT_FALSE(frequency.ShouldControl("http://a/x", 30, 1060001));
    EXPECT_TRUE(frequency.ShouldControl("http://a/x", 30, 1060001));
    EXPECT_FALSE(frequency.ShouldControl("http://a/x", 0, 1060001)) << "no limit";
    EXPECT_FALSE(frequency.ShouldControl("", 0, 1060001));
}

}  // namespace
}  // namespace VUMO::BASE
