/*
 * Checks the AMF0 writer against the readers and feeds the readers broken input. Reading functions
 * take the value off the front of the span, so calls have to follow the order of writing, and an
 * empty span at the end proves that nothing was left over.
 */
#include "engine/modules/net-src/rtmp-src/amf0.h"

#include <gtest/gtest.h>

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(Amf0, ReadsWhatItWrites) {
    Bytes bytes;
    CAmf0Writer(bytes)
        .String("_result")
        .Number(2)
        .Null()
        .BeginObject()
        .Name("code")
        .String("ok")
        .Name("n")
        .Number(-1.5)
        .End()
        .BeginEcmaArray(1)
        .Name("flag")
        .Boolean(true)
        .End()
        .String(std::string(70000, 'x'));

    ByteSpan in(bytes);
    EXPECT_EQ(Amf0ReadString(in), "_result");
    EXPECT_EQ(Amf0ReadNumber(in), 2);
    EXPECT_TRUE(Amf0SkipValue(in));
    ASSERT_TRUE(Amf0EnterObject(in));
    std::string_view name;
    bool ok = false;
    ASSERT_TRUE(Amf0NextProperty(in, name, ok));
    EXPECT_EQ(name, "code");
    EXPECT_EQ(Amf0ReadString(in), "ok");
    ASSERT_TRUE(Amf0NextProperty(in, name, ok));
    EXPECT_EQ(Amf0ReadNumber(in), -1.5);
    // False both at the end of the object and on failure; ok tells the two apart.
    EXPECT_FALSE(Amf0NextProperty(in, name, ok));
    EXPECT_TRUE(ok);
    EXPECT_TRUE(Amf0SkipValue(in));
    // 70000 doesn't fit the 16-bit length of a plain string, so the writer has to use the long
    // kind.
    EXPECT_EQ(Amf0ReadString(in)->size(), 70000u);
    EXPECT_TRUE(in.empty());

    // Cut anywhere, no walk reads beyond the end.
    for (size_t size = 0; size < 80; ++size)
        Amf0SkipAll(Bytes(bytes.begin(), bytes.begin() + size));
}

TEST(Amf0, WalksOrRefusesEveryKind) {
    // The strict array counts 2 and holds a null, 5, and a boolean, 1 and 1. A count of -1 is read
    // as no values.
    const struct {
        const char* what;
        Bytes bytes;
        bool ok;
    } cases[] = {
        {"date", {11, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, true},
        {"strict array", {10, 0, 0, 0, 2, 5, 1, 1}, true},
        {"strict array that lacks a value", {10, 0, 0, 0, 2, 5}, false},
        {"strict array with a negative count", {10, 255, 255, 255, 255}, true},
        {"end out of place", {9}, true},
        {"long string beyond the end", {12, 255, 255, 255, 255, 'x'}, false},
        {"object without an end", {3, 0, 1, 'a', 5}, false},
        {"number cut short", {0, 0, 0}, false},
        {"reference", {7, 0, 1}, false},
        {"unknown kind", {18}, false},
        {"nothing", {}, false},
    };
    for (const auto& c : cases) {
        ByteSpan in(c.bytes);
        EXPECT_EQ(Amf0SkipValue(in), c.ok) << c.what;
        // A value that is accepted has to be used up to its last byte.
        EXPECT_TRUE(!c.ok || in.empty()) << c.what;
    }
}

TEST(Amf0, DeepNestingFailsInsteadOfEndingTheStack) {
    // Nests objects 4 bytes a level and arrays 5 bytes a level, so 2.5 and 2 million levels.
    for (const Bytes& level : {Bytes{3, 0, 1, 'a'}, Bytes{10, 0, 0, 0, 1}}) {
        Bytes bytes;
        while (bytes.size() < 10'000'000) bytes.insert(bytes.end(), level.begin(), level.end());
        ByteSpan in(bytes);
        EXPECT_FALSE(Amf0SkipValue(in));
    }
}

}  // namespace
}  // namespace AVE
