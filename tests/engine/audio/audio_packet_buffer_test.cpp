/*
 * Pushes one-byte frames by their time and checks the order, gaps and verdicts that come back. The
 * byte is derived from the time, so Pop can tell whether a payload still belongs to its frame.
 */
#include "engine/audio/audio_packet_buffer.h"

#include <gtest/gtest.h>

namespace AVE {
namespace {

using Result = CAudioPacketBuffer::PushResult;

struct PacketBufferTest : testing::Test {
    CAudioPacketBuffer buffer;  // 20 ms a frame

    Result Push(int64_t ms) {
        // Gone once Push returns, so the buffer must keep its own copy.
        uint8_t byte = uint8_t(ms / 20);
        MediaFrame frame;
        frame.dts = frame.pts = ms * 10000;
        frame.planes[0] = {.data = &byte, .length = 1};
        return buffer.Push(frame);
    }
    // The frame's time in ms; lost ones are negative, 0 is none.
    int64_t Pop(bool conceal = true) {
        MediaFrame* frame = buffer.Pop(conceal);
        if (!frame) return 0;
        if (frame->flags & kFrameLost) return -frame->dts / 10000;
        EXPECT_EQ(frame->Payload()[0], uint8_t(frame->dts / 200000));
        return frame->dts / 10000;
    }
};

TEST_F(PacketBufferTest, PutsFramesInOrderAndMarksTheMissing) {
    for (const int64_t ms : {1000, 1020, 1080, 1040, 1121}) EXPECT_EQ(Push(ms), Result::Stored);
    EXPECT_EQ(Push(1043), Result::Late) << "here already";
    // From 1000 to 1121 is 121 ms, plus the 20 ms of the last frame.
    EXPECT_EQ(buffer.GetDurationMs(), 141);
    for (const int64_t ms : {1000, 1020, 1040}) EXPECT_EQ(Pop(false), ms);
    EXPECT_EQ(Pop(false), 0) << "it may still come";
    EXPECT_EQ(Pop(), -1060);
    // The place of 1060 was already given out as lost, which is told once; a repeat is merely
    // late.
    EXPECT_EQ(Push(1062), Result::PlayedAsLost);
    EXPECT_EQ(Push(1062), Result::Late);
    EXPECT_EQ(Pop(), 1080);
    EXPECT_EQ(Pop(), -1100);
    EXPECT_EQ(Pop(), 1121);
    EXPECT_EQ(Pop(), 0);
    EXPECT_EQ(buffer.GetDurationMs(), 0);
}

TEST_F(PacketBufferTest, AsksForANewBeginWhenTheStreamLeaves) {
    Push(1000000);
    EXPECT_EQ(Push(1000000 + 198 * 20), Result::Stored);
    // Forward by more than 32 bits of 100 ns hold, and a little.
    for (const int64_t ahead : {199 * 20, 300000}) {
        // Too far ahead twice, then the third in a row asks for a resync. 300000 ms are 3000000000
        // units, above the signed 32-bit limit of 2147483647.
        EXPECT_EQ(Push(1000000 + ahead), Result::TooFar);
        EXPECT_EQ(Push(1000020 + ahead), Result::TooFar);
        EXPECT_EQ(Push(1000040 + ahead), Result::Resync);
    }
    for (int i = 0; i < 9; ++i) EXPECT_EQ(Push(900000 + i * 20), Result::Late);
    EXPECT_EQ(Push(900180), Result::Resync);
    // Resync only asks: until the caller resets, the buffer keeps its old place.
    buffer.Reset(true);
    EXPECT_EQ(Push(900200), Result::Stored);
    EXPECT_EQ(Pop(), 900200);
}

}  // namespace
}  // namespace AVE
