#include "tivora/stream.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "tivora/strutf8.h"

using vumo::stream;

TEST(Stream, KeepsZerosAndOneBehindTheContent) {
    stream bytes("a\0b", 3);
    bytes.append("\0c", 2);
    EXPECT_EQ(bytes, stream("a\0b\0c", 5));
    EXPECT_EQ(bytes.data()[5], 0);
    bytes.replace(1, 3, "xy", 2);
    EXPECT_EQ(bytes, "axyc");
    bytes.replace(1, 2, nullptr, 9);
    EXPECT_EQ(bytes, "ac");
    bytes = vumo::strutf8("text");
    EXPECT_EQ(bytes, "text");
    bytes.assign("x", 0);
    EXPECT_EQ(bytes.data(), nullptr);
    EXPECT_EQ(stream(u"ab", 0), stream("a\0b\0", 4));
}

TEST(Stream, BitsBeginAtTheHighest) {
    stream bits("\x80");
    EXPECT_TRUE(bits.getbit(0));
    EXPECT_FALSE(bits.getbit(1));
    EXPECT_FALSE(bits.getbit(8));
    bits.setbit(9, true);
    EXPECT_EQ(bits, "\x80\x40");
    bits.setbit(0, false);
    EXPECT_EQ(bits, stream("\0\x40", 2));
    stream empty;
    empty.setbit(17, false);
    EXPECT_EQ(empty, stream("\0\0\0", 3));
}

TEST(Stream, CombinesStreamsOfDifferentLengths) {
    stream bits("\x0F\x0F");
    bits &= stream("\x3C");
    EXPECT_EQ(bits, "\x0C\x0F");
    bits |= stream("\x03\xF0\x01");
    EXPECT_EQ(bits, "\x0F\xFF\x01");
}

TEST(Stream, AdoptsAndHandsOverHeapBuffers) {
    auto* buffer = static_cast<uint8_t*>(std::malloc(4));
    std::memcpy(buffer, "data", 4);
    stream bytes("old");
    bytes.attach(buffer, 4);
    EXPECT_EQ(bytes, "data");
    EXPECT_EQ(bytes.capacity(), 4u);
    EXPECT_EQ(bytes.data()[4], 0) << "room for the zero is made";

    uint8_t* taken = bytes.detach();
    EXPECT_EQ(std::memcmp(taken, "data", 5), 0);
    EXPECT_EQ(bytes.data(), nullptr);
    std::free(taken);
}
