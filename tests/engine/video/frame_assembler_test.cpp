/*
 * Sends small packets through the real parser into the assembler and compares the frames that come
 * out as text. Letters stand for frames, capitals for key frames, and a letter's packet number
 * also sets its time, so gaps and order can be read from the strings. The tests cover joining,
 * loss, jumps of numbers or times, layers, refusal, overflow and flushing; the last one checks the
 * parser alone.
 */
#include "engine/video/frame_assembler.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/video/video_packets.h"

namespace AVE {
namespace {

using Insertion = CEncodedFragRing::Insertion;
using test::PacketFields;

// What the assembler hands on, frame by frame: its payload, in capitals for a key frame.
struct FrameAssembler : testing::Test {
    FrameAssembler() {
        // Swallows the log for the length of a test. The callback is global, so the destructor
        // takes it back.
        SetLogCallback([](int, const char*) {});
    }
    ~FrameAssembler() override { SetLogCallback(nullptr); }

    Insertion Push(const PacketFields& fields, const std::string& payload) {
        const auto bytes = test::VideoPacketBytes(fields, payload);
        const auto packet = ReadVideoPacket(bytes);
        EXPECT_TRUE(packet);
        return assembler.PushPacket(*packet, fields.timeMs * kMs);
    }
    // A frame of one packet for each letter, 40 ms after the one before.
    void PushFrames(int first, const std::string& letters) {
        // Number and time go together: 10 is at 400 ms and 13 at 520 ms, which a packet pushed
        // later on its own must repeat to fit in the gap.
        for (int n = first; const char letter : letters) {
            Push({.number = uint16_t(n), .timeMs = uint32_t(n * 40), .key = bool(isupper(letter))},
                 {letter});
            ++n;
        }
    }
    // Hands on one frame at most. A hole is waited for until lateMs reaches the limit of 500. The
    // exchange empties the text, so each call returns just its own frame.
    std::string Pump(int64_t lateMs = 0) {
        assembler.Pump(
            [&](MediaFrame& frame) {
                const auto payload = frame.Payload();
                EXPECT_EQ(frame.dts, frame.pts);
                taken += std::string(payload.begin(), payload.end()) + " ";
                return answer;
            },
            lateMs * kMs, 500 * kMs);
        return std::exchange(taken, "");
    }
    // Ends at the first empty result and needs an answer of 0, since a refused frame would come
    // again forever.
    std::string PumpAll() {
        std::string all;
        for (std::string one; !(one = Pump()).empty();) all += one;
        return all;
    }

    CEncodedFrameAssembler assembler;
    std::string taken;
    int answer = 0;
};

// The numbers 65535, 0 and 1 cross the 16-bit wrap and still make one frame. The middle piece
// comes last, so nothing goes out before it.
TEST_F(FrameAssembler, JoinsPiecesInAnyOrder) {
    Push({.number = 65535, .timeMs = 40, .last = false, .key = true}, "A");
    Push({.number = 1, .timeMs = 40, .first = false, .key = true}, "C");
    EXPECT_EQ(Pump(), "");
    EXPECT_EQ(Push({.number = 0, .timeMs = 40, .first = false, .last = false, .key = true}, "B"),
              Insertion::Stored);
    EXPECT_EQ(Pump(), "ABC ");
    EXPECT_EQ(Push({.number = 0, .timeMs = 40}, "B"), Insertion::Known);
}

TEST_F(FrameAssembler, AfterALossTheNextKeyFrameGoesOn) {
    PushFrames(10, "Abc");
    PushFrames(14, "efGh");  // 13 is missing
    EXPECT_EQ(PumpAll(), "A b c ");
    EXPECT_EQ(Pump(400), "") << "it may still come";
    EXPECT_EQ(Pump(500), "") << "e is given up,";
    EXPECT_EQ(Pump(500), "") << "f too";
    EXPECT_EQ(Pump(500), "G ");
    EXPECT_EQ(PumpAll(), "h ");
    // Frames behind 13 have gone out or been given up. Its first late arrival is reported as lost,
    // the second as a mere duplicate.
    EXPECT_EQ(Push({.number = 13, .timeMs = 520}, "d"), Insertion::WasLost);
    EXPECT_EQ(Push({.number = 13, .timeMs = 520}, "d"), Insertion::Known);
}

TEST_F(FrameAssembler, ALatePieceInTimeLosesNothing) {
    PushFrames(10, "Ab");
    PushFrames(13, "de");
    PushFrames(12, "c");
    EXPECT_EQ(PumpAll(), "A b c d e ");
}

// How a sender that restarts looks.
TEST_F(FrameAssembler, GoesOnWhenNumbersOrTimesJump) {
    // Distances count in 16 bits: from 60002, number 20000 is 25534 ahead, but 50000 is 10002
    // behind and looks old at first. That costs four frames before the new numbering is accepted.
    const struct {
        const char* what;
        uint16_t number;
        uint32_t timeMs;
        int lost;
    } cases[] = {
        {"numbers begin anew, the time runs on", 50000, 100000, 4},
        {"numbers far ahead", 20000, 100000, 0},
        {"the time begins anew", 60010, 40, 0},
        {"the time jumps ahead", 60010, 900000, 0},
    };
    for (const auto& c : cases) {
        assembler.Clear();
        for (int i = 0; i < 3; ++i)
            Push({.number = uint16_t(60000 + i), .timeMs = uint32_t(99000 + i * 40), .key = i == 0},
                 "o");
        PumpAll();
        // A piece that waits for the one before it.
        Push({.number = 60004, .timeMs = 99200}, "w");
        // All are key frames, so none depends on another and the count shows just what the jump
        // itself cost.
        for (int i = 0; i < 10; ++i)
            Push({.number = uint16_t(c.number + i),
                  .timeMs = uint32_t(c.timeMs + i * 40),
                  .key = true},
                 "N");
        const std::string all = PumpAll();
        EXPECT_EQ(std::ranges::count(all, 'N'), 10 - c.lost) << c.what;
    }
}

TEST_F(FrameAssembler, SideInformationPassesAndRestoresNothing) {
    // The length is given because the text begins with zero bytes, which would otherwise end it.
    const std::string message("\0\0\0\1\x1f..", 7);
    PushFrames(10, "A");
    PumpAll();
    // With 11 missing, c is given up and a key frame is needed. The message passes in that state
    // without ending it, so e is still dropped and F is the first picture.
    PushFrames(12, "c");
    Pump(500);
    Push({.number = 13, .timeMs = 520}, message);
    PushFrames(14, "eF");
    EXPECT_EQ(PumpAll(), message + " F ");
}

TEST_F(FrameAssembler, TakesTheFirstWholeLayer) {
    // Layer 0 has numbers 10 and 11, layer 1 has 12. Layer 0 is not sent.
    const std::string layers = {char(1 << 6 | 1 << 4 | 2), 0, 12, 0, 13};
    // Not marked as first, since the frame begins with the unsent layer 0. Layer 1 is whole in
    // this one packet, and the five bytes of the table are cut off before it goes out.
    Push({.number = 12, .timeMs = 40, .first = false, .key = true, .format = 1, .frameNumber = 10},
         layers + "PICTURE OF LAYER 1");
    EXPECT_EQ(Pump(), "PICTURE OF LAYER 1 ");
}

TEST_F(FrameAssembler, RefusedFrameStays) {
    PushFrames(10, "Ab");
    answer = -1;
    EXPECT_EQ(Pump(), "A ");
    answer = 0;
    EXPECT_EQ(PumpAll(), "A b ");
}

// A reader that falls behind, and a server that sends much at once.
TEST_F(FrameAssembler, OverflowDropsUpToAKeyFrame) {
    // 250 frames of 40 ms make 10 s. A hundred more are too many, so the frames up to the key
    // frame G, number 210, are dropped.
    std::string letters(250, 'b');
    letters[0] = 'A';
    letters[200] = 'G';
    PushFrames(10, letters);
    EXPECT_EQ(Pump(), "A ") << "all of 10 s fit";
    PushFrames(260, std::string(100, 'c'));
    EXPECT_EQ(Pump(), "G ");

    // The numbers start at 10 again, so the state of the first half must go. This time no key
    // frame follows A until H, and all before H is dropped.
    assembler.Clear();
    letters[200] = 'b';
    PushFrames(10, letters);
    PushFrames(260, std::string(100, 'c') + "Hi");
    EXPECT_EQ(PumpAll(), "H i ") << "nothing that needs a dropped picture";
}

// 12 is missing, so d can't be used and E starts afresh; the half frame lacks its end. Flushing
// goes on although the callback returns -1, unlike Pump(), where that keeps the frame.
TEST_F(FrameAssembler, FlushLeavesOutWhatIsBroken) {
    PushFrames(10, "Ab");
    PushFrames(13, "dEf");
    Push({.number = 16, .timeMs = 640, .last = false}, "half");
    assembler.Flush([&](MediaFrame& frame) {
        taken += char(frame.Payload()[0]);
        return -1;
    });
    EXPECT_EQ(taken, "AbEf");
}

TEST(VideoPacket, RefusesWhatIsDamaged) {
    const std::string kDescriptor = "\xb0\x80";  // promises a picture identifier
    // The good payloads are split into two literals because the d and a of "data" would be read as
    // further hex digits of the escape.
    const struct {
        const char* what;
        int format;
        std::string payload;
        bool isGood;
    } cases[] = {
        {"VP8", 3,
         "\x10"
         "data",
         true},
        {"VP8 with a two-byte identifier", 3,
         "\x90\x80\x80\x01"
         "data",
         true},
        {"VP8 without descriptor", 3, "", false},
        {"VP8 partition 9", 3,
         "\x09"
         "data",
         false},
        {"VP8 cut in its descriptor", 3, kDescriptor, false},
        {"layers cut short", 1, "\x30\0\0", false},
        {"no layers at all", 1, "", false},
    };
    for (const auto& c : cases) {
        const auto bytes = test::VideoPacketBytes({.format = c.format}, c.payload);
        const auto packet = ReadVideoPacket(bytes);
        ASSERT_EQ(packet.has_value(), c.isGood) << c.what;
        if (packet) {
            // Just "data" is left, whether the descriptor before it took one byte or four.
            EXPECT_EQ(packet->payload.size(), 4u) << c.what;
        }
    }
    EXPECT_FALSE(ReadVideoPacket(std::vector<uint8_t>(21)));
}

}  // namespace
}  // namespace AVE
