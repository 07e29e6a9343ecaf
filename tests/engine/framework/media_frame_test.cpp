/*
 * Checks who owns the bytes of a frame when it is copied, refilled or moved, which settings a
 * format refuses, and how a fork passes frames on. Frames with a pool share its blocks when
 * copied, so a refill must take another block while others still read the old one. The helpers
 * Fill and Text write and read a frame's bytes as text.
 */
#include "engine/framework/media_frame.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "engine/framework/fork_module.h"

namespace AVE {
namespace {

void Fill(MediaFrame& frame, const std::string& text) {
    ASSERT_EQ(frame.AllocBlocks(static_cast<int32_t>(text.size())), 0);
    std::memcpy(frame.planes[0].data, text.data(), text.size());
    // AllocBlocks only makes room; the length has to be set by hand.
    frame.planes[0].length = static_cast<int32_t>(text.size());
}

std::string Text(const MediaFrame& frame) {
    const auto payload = frame.Payload();
    return {payload.begin(), payload.end()};
}

struct MediaFrameTest : testing::Test {
    Ref<CDataBlockPool> pool = CDataBlockPool::Create();
    MediaFrame source{pool}, copy{pool}, third{pool};
};

TEST_F(MediaFrameTest, CopySharesBlocksAndCarriesTheHeader) {
    Fill(source, "abc");
    source.dts = 7;
    source.pts = 9;
    source.sequence = 3;
    source.flags = kFrameKey | kFrameFormat;
    source.format.SetVideo(kCodecH264, 640, 480);
    ASSERT_EQ(copy.CopyFrom(&source), 0);
    EXPECT_EQ(copy.planes[0].data, source.planes[0].data);
    EXPECT_TRUE(source.shared);
    EXPECT_EQ(copy.dts, 7);
    EXPECT_EQ(copy.pts, 9);
    EXPECT_EQ(copy.sequence, 3);
    EXPECT_EQ(copy.format.width, 640);
    // Two frames, but a single block.
    EXPECT_EQ(pool->AllocatedCount(), 1);
}

// Whoever of the holders refills first, the others keep their bytes.
TEST_F(MediaFrameTest, RefillNeverWritesIntoBytesThatAnotherFrameReads) {
    MediaFrame plain;
    uint8_t bytes[] = {'n', 'e', 'w'};
    // This frame has no pool and only points at the local array, so there is no block to share and
    // its bytes have to be copied.
    plain.planes[0] = {.data = bytes, .length = 3};
    const struct {
        const char* what;
        std::function<void()> refill;
        MediaFrame& refilled;
    } cases[] = {
        {"source", [&] { Fill(source, "new"); }, source},
        {"copy", [&] { Fill(copy, "new"); }, copy},
        {"copy, by copying", [&] { copy.CopyFrom(&plain); }, copy},
        {"copy of the copy", [&] { third.DeepCopyFrom(&plain); }, third},
    };
    for (const auto& c : cases) {
        // The case before has left one frame with "new", so all three start from the same shared
        // block again.
        Fill(source, "old");
        copy.CopyFrom(&source);
        third.CopyFrom(&copy);
        c.refill();
        for (MediaFrame* frame : {&source, &copy, &third})
            EXPECT_EQ(Text(*frame), frame == &c.refilled ? "new" : "old") << c.what;
    }
}

TEST_F(MediaFrameTest, KeepsItsBlockWhileThereIsRoom) {
    Fill(source, "0123456789");
    const uint8_t* block = source.planes[0].data;
    source.planes[0].offset = 4;
    source.planes[0].data += 4;
    // Of the 10 bytes 4 lie before the offset, so 6 still fit: the block and even the old length
    // stay.
    EXPECT_EQ(source.AllocBlocks(6), 0);
    EXPECT_EQ(source.planes[0].data, block + 4);
    EXPECT_EQ(source.planes[0].length, 10);
    EXPECT_EQ(source.AllocBlocks(7), 0);  // doesn't fit behind the offset any more
    EXPECT_EQ(source.planes[0].offset, 0);
    EXPECT_EQ(source.planes[0].length, 0);
}

TEST_F(MediaFrameTest, NullEmptiesAndMissingPoolFails) {
    Fill(source, "abc");
    source.flags = kFrameKey;
    EXPECT_EQ(source.DeepCopyFrom(nullptr), -1);
    // Unlike the deep copy, which fails on null, this empties the frame and answers 1.
    EXPECT_EQ(source.CopyFrom(nullptr), 1);
    EXPECT_EQ(source.flags, 0u);
    EXPECT_TRUE(source.Payload().empty());
    EXPECT_EQ(MediaFrame().AllocBlocks(1), -1);
}

TEST_F(MediaFrameTest, MovedFrameTakesThePayloadAlong) {
    std::memcpy(source.AllocOwnBuffer(3), "own", 3);
    MediaFrame moved = std::move(source);
    EXPECT_EQ(Text(moved), "own");
    EXPECT_TRUE(source.Payload().empty());
    ASSERT_EQ(copy.CopyFrom(&moved), 0);
    EXPECT_EQ(Text(copy), "own");
    // These bytes were in the frame's own buffer and not in a block of the pool, so the copy must
    // have its own.
    EXPECT_NE(copy.planes[0].data, moved.planes[0].data);
}

TEST(MediaFormat, RefusesAConfigurationThatDoesNotFit) {
    MediaFormat format;
    EXPECT_EQ(format.kind, MediaFormat::kNone);
    EXPECT_EQ(format.sampleRate, 16000);
    EXPECT_EQ(format.samplesPerFrame, 160);
    const uint8_t config[65] = {1, 2};
    // The 65 bytes are one more than fits. The refusal must leave the format as it was, while
    // exactly 64 are accepted.
    EXPECT_EQ(format.SetAudio(kCodecAac, 44100, 2, 1024, config), -1);
    EXPECT_EQ(format.kind, MediaFormat::kNone);
    EXPECT_EQ(format.SetAudio(kCodecAac, 44100, 2, 1024, std::span(config).first(64)), 0);
    EXPECT_EQ(format.Config().size(), 64u);
}

TEST(ForkModule, DeliversInOrderWhateverTheOutputsAnswer) {
    CForkModule<2> fork("vfork");
    std::string calls;
    const auto pin = [&](char name) {
        return ModulePin{.data = [&calls, name](MediaFrame&) {
            calls += name;
            return -1;
        }};
    };
    MediaFrame frame;
    EXPECT_EQ(fork.SetOutputPin(1, pin('b')), 0);
    // The fork has two outputs, 0 and 1, so 2 is refused.
    EXPECT_EQ(fork.SetOutputPin(2, pin('c')), -1);
    // Output 0 is not set yet and is passed over. That output 1 answers -1 doesn't show in the
    // result.
    EXPECT_EQ(fork.GetInputPin(0).Send(frame), 0);
    EXPECT_EQ(calls, "b");
    EXPECT_EQ(fork.SetOutputPin(0, pin('a')), 0);
    EXPECT_EQ(fork.GetInputPin(0).Send(frame), 0);
    // One "b" from the first frame, then "ab" from the second: by number, not in the order in
    // which they were set.
    EXPECT_EQ(calls, "bab");
}

}  // namespace
}  // namespace AVE
