/*
 * Checks reading whole numbers from text at the edges of each type, and two small system
 * functions. Spaces around a number, a sign and 0x are allowed; other text makes the call fail.
 */
#include "base/number_text.h"

#include <gtest/gtest.h>

#include "base/system.h"

TEST(NumberText, Reads) {
    const struct {
        const char* text;
        bool ok;
        int32_t value;
    } signedCases[] = {
        {" -42 ", true, -42}, {"0x7FFFFFFF", true, 2147483647},
        {"+7", true, 7},      {"-2147483647", true, -2147483647},
        {"12a", false, 12},   {"+ 5", false, 0},
        {"", false, 0},       {" - ", false, 0},
        {nullptr, false, 0},
    };
    for (const auto& c : signedCases) {
        // Starting at 99 shows that value is written on failure too: 12 for 12a, 0 for a null
        // text.
        int32_t value = 99;
        EXPECT_EQ(vumo_text_to_int32(c.text, &value), c.ok) << (c.text ? c.text : "null");
        EXPECT_EQ(value, c.value) << (c.text ? c.text : "null");
    }
}

TEST(NumberText, KnowsItsLimits) {
    int32_t i32;
    uint32_t u32;
    int64_t i64;
    uint64_t u64;
    EXPECT_FALSE(vumo_text_to_int32("2147483648", &i32));
    // Both signs share the limit 2147483647, so the lowest int32 is refused.
    EXPECT_FALSE(vumo_text_to_int32("-2147483648", &i32));
    EXPECT_FALSE(vumo_text_to_int32("0x80000000", &i32));
    EXPECT_TRUE(vumo_text_to_uint32("4294967295", &u32));
    EXPECT_FALSE(vumo_text_to_uint32("4294967296", &u32));
    EXPECT_FALSE(vumo_text_to_uint32("-1", &u32));
    EXPECT_TRUE(vumo_text_to_int64("9223372036854775807", &i64));
    EXPECT_FALSE(vumo_text_to_int64("9223372036854775808", &i64));
    EXPECT_TRUE(vumo_text_to_uint64("18446744073709551615", &u64));
    // Uses the u64 read just above, so the order matters.
    EXPECT_EQ(vumo_u64_to_text(u64), "18446744073709551615");
    EXPECT_FALSE(vumo_text_to_uint64("18446744073709551616", &u64));
    EXPECT_TRUE(vumo_text_to_uint64("0xffffFFFFffffFFFF", &u64));
    EXPECT_FALSE(vumo_text_to_uint64("0x10000000000000000", &u64));
}

TEST(System, RandFollowsItsState) {
    // Seeding with 1 restarts a fixed sequence, which must not change.
    vumo_srand(1);
    EXPECT_EQ(vumo_rand(), 41);
    EXPECT_EQ(vumo_rand(), 18467);
    EXPECT_EQ(vumo_rand(), 6334);
}

TEST(System, KeepsOneValueForTheProcess) {
    // Holds only while nothing earlier in the same process has set the value.
    EXPECT_EQ(vumo_process_value(), 0);
    vumo_set_process_value(-5);
    EXPECT_EQ(vumo_process_value(), -5);
}
