/*
 * Checks the RTMP chunk writer against exact bytes, the reader against wire data built by hand,
 * and both together by sending messages through one into the other. Both carry state from one
 * chunk to the next, so the order of calls within a test matters, and each test starts with fresh
 * ones. In the byte lists, the top two bits of a chunk's first byte choose how much header
 * follows, from 0 for a whole one to 3 for none, and the low six bits give the chunk stream or say
 * that its number follows. The later tests bound the memory that unfinished messages may take.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <random>

#include "engine/modules/net-src/rtmp-src/rtmp_chunk_reader.h"
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_writer.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

// Returns only the bytes of this message. What the writer may leave out depends on the messages it
// wrote before, so a test passes the same writer along.
Bytes Write(CRtmpChunkWriter& writer, const CRtmpMessage& m) {
    Bytes out;
    writer.Write(m, out);
    return out;
}

// Reads with everything unused coming again, as a connection does, `step` bytes at a time.
struct Reading {
    std::vector<CRtmpMessage> messages;
    // Copies the message and leaves the reader's own buffer alone, which the tests on memory below
    // build on. The pointer to this object ties the reader to its place.
    CRtmpChunkReader reader{"test", [this](CRtmpMessage& m) {
                                messages.push_back(m);
                                return true;
                            }};
    Bytes pending;

    // Returns false as soon as the reader refuses. A rest that the reader did not use stays in
    // pending for the next call, so a chunk may be spread over several calls.
    bool Feed(const Bytes& in, size_t step = SIZE_MAX) {
        for (size_t at = 0; at < in.size();) {
            const size_t n = std::min(step, in.size() - at);
            pending.insert(pending.end(), in.begin() + at, in.begin() + at + n);
            at += n;
            const int used = reader.Read(pending.data(), static_cast<int>(pending.size()));
            if (used < 0) return false;
            pending.erase(pending.begin(), pending.begin() + used);
        }
        return true;
    }
};

TEST(RtmpChunk, HeadersLeaveOutWhatRepeats) {
    CRtmpChunkWriter writer;
    CRtmpMessage m{.type = RtmpType::Audio,
                   .chunkStream = 4,
                   .timeMs = 0,
                   .policy = RtmpHeaderPolicy::SameStream,
                   .payload = {9}};
    // 0x44 is header form 1 on stream 4: three bytes of time, three of length and the type,
    // without a stream id.
    EXPECT_EQ(Write(writer, m), (Bytes{0x44, 0, 0, 0, 0, 0, 1, 8, 9}));
    m.timeMs = 40;
    // Same length and type, so form 2 carries only the step of 40.
    EXPECT_EQ(Write(writer, m), (Bytes{0x84, 0, 0, 40, 9}));
    m.timeMs = 80;
    // The step is 40 again, so form 3 needs no field at all.
    EXPECT_EQ(Write(writer, m), (Bytes{0xC4, 9}));
    m.timeMs = 581;  // logs a jump, and is sent unchanged
    // The step is 581 - 80 = 501, which is 1 * 256 + 245.
    EXPECT_EQ(Write(writer, m), (Bytes{0x84, 0, 1, 245, 9}));
}

TEST(RtmpChunk, LongMessagesContinueInShortHeaders) {
    CRtmpChunkWriter writer;
    const Bytes out = Write(writer, {.chunkStream = 400, .streamId = 1, .payload = Bytes(200)});
    // Stream 400 takes the three-byte form: a 1 in the low bits, then 400 - 64 = 336 = 0x150 with
    // the low byte first. The stream id also has its low byte first, while the length 200 has it
    // last.
    EXPECT_EQ((Bytes{out.begin(), out.begin() + 14}),
              (Bytes{0x01, 0x50, 0x01, 0, 0, 0, 0, 0, 200, 20, 1, 0, 0, 0}));
    // 14 bytes of header, a full chunk of 128, three bytes to continue, and the 72 that remain.
    // The second header therefore starts at 14 + 128 = 142.
    ASSERT_EQ(out.size(), 14u + 128 + 3 + 72);
    EXPECT_EQ((Bytes{out.begin() + 142, out.begin() + 145}), (Bytes{0xC1, 0x50, 0x01}));
}

// What goes in comes out, cut anywhere, with chunks of several streams in between.
TEST(RtmpChunk, MessagesSurviveChunking) {
    CRtmpChunkWriter writer;
    std::vector<CRtmpMessage> sent;
    Bytes wire;
    // The fixed seed gives the same lengths in each run.
    std::minstd_rand random(1);
    // The edges of the three ways to write a stream number: up to 63 in one byte, up to 319 (255 +
    // 64) in two, up to 65599 (65535 + 64) in three.
    const uint32_t streams[] = {3, 63, 64, 319, 320, 65599};
    // Each stream gets every sixth message, so its time moves by 42 ms. From message 100 on the
    // times no longer fit into 24 bits, which brings in the extended time; the first six messages
    // after that jump carry whole headers, one for each stream.
    for (int i = 0; i < 200; ++i) {
        CRtmpMessage m{
            .type = RtmpType::Video,
            .chunkStream = streams[i % 6],
            .timeMs = i < 100 ? i * 7u : 0x1000000u + i * 7u,
            .streamId = 1,
            .policy = i < 6 || i == 100 ? RtmpHeaderPolicy::Full : RtmpHeaderPolicy::SameStream,
            .payload = Bytes(random() % 700, static_cast<uint8_t>(i))};
        // Large steps are understood as times, so they go with a whole header.
        if (i >= 100 && i < 106) m.policy = RtmpHeaderPolicy::Full;
        sent.push_back(m);
        writer.Write(m, wire);
    }
    for (const size_t step : {size_t{1}, size_t{1000}, SIZE_MAX}) {
        // A new reader for each step size, as the old one remembers the headers of the last run.
        Reading in;
        ASSERT_TRUE(in.Feed(wire, step));
        ASSERT_EQ(in.messages.size(), sent.size());
        for (size_t i = 0; i < sent.size(); ++i) {
            SCOPED_TRACE(i);
            EXPECT_EQ(in.messages[i].timeMs, sent[i].timeMs);
            EXPECT_EQ(in.messages[i].chunkStream, sent[i].chunkStream);
            EXPECT_EQ(in.messages[i].streamId, 1u);
            EXPECT_EQ(in.messages[i].payload, sent[i].payload);
        }
    }
}

TEST(RtmpChunk, UnderstandsPeersThatBendTheRules) {
    const Bytes first{0x03, 0, 0, 10, 0, 0, 1, 8, 1, 0, 0, 0, 7};
    // All times are worked out by the reader. The shortest header repeats the last time field as a
    // step, 10 + 10 = 20. The extended value 0xFFFFFFFE is read as -2, giving 8, while 0x01000005
    // replaces the time. 0x80000005 without its top bit is 5.
    const struct {
        const char* what;
        Bytes bytes;
        bool ok;
        std::vector<uint32_t> times;
        size_t lastSize;
    } cases[] = {
        {"control stream beginning with a short header",
         {0x42, 0, 0, 0, 0, 0, 1, 8, 5},
         true,
         {0},
         1},
        {"another stream doing so", {0x43, 0, 0, 0, 0, 0, 1, 8, 5}, false, {}, 0},
        {"message beginning with the shortest header",
         {0x03, 0, 0, 10, 0, 0, 1, 8, 1, 0, 0, 0, 7, 0xC3, 7},
         true,
         {10, 20},
         1},
        {"extended time is a time, not a step",
         {0x03, 0, 0, 10, 0, 0, 1, 8, 1, 0, 0, 0, 7, 0x83, 255, 255, 255, 1, 0, 0, 5, 7},
         true,
         {10, 0x01000005},
         1},
        {"unless it is a small step back",
         {0x03, 0, 0, 10, 0, 0, 1, 8, 1, 0, 0, 0, 7, 0x83, 255, 255, 255, 255, 255, 255, 254, 7},
         true,
         {10, 8},
         1},
        {"its top bit is dropped",
         {0x03, 255, 255, 255, 0, 0, 1, 8, 1, 0, 0, 0, 0x80, 0, 0, 5, 7},
         true,
         {5},
         1},
        {"empty message", {0x03, 0, 0, 10, 0, 0, 0, 8, 1, 0, 0, 0}, true, {10}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Reading in;
        EXPECT_EQ(in.Feed(c.bytes), c.ok);
        std::vector<uint32_t> times;
        for (const auto& m : in.messages) times.push_back(m.timeMs);
        EXPECT_EQ(times, c.times);
        // An empty message also has size 0; the list of times tells it from none at all.
        EXPECT_EQ(in.messages.empty() ? 0 : in.messages.back().payload.size(), c.lastSize);
    }
}

TEST(RtmpChunk, FirstMessageMayBeLongerThanAChunk) {
    CRtmpChunkWriter writer;
    Reading in;
    // With chunks of 128 bytes this goes out as 128 + 128 + 44, and must come back as one message.
    EXPECT_TRUE(in.Feed(Write(writer, {.chunkStream = 3, .payload = Bytes(300)})));
    EXPECT_EQ(in.messages.size(), 1u);
}

// From 4 h 40 min on, most servers repeat the extended time in every chunk, and some don't.
TEST(RtmpChunk, ExtendedTimeMayStandInTheFirstChunkOnly) {
    for (const bool repeated : {true, false}) {
        SCOPED_TRACE(repeated);
        Bytes wire, payload;
        for (int message = 0; message < 2; ++message) {
            // Length 1 * 256 + 44 = 300. Three bytes of 255 say that the real time, 0x01000005,
            // follows the header.
            wire.insert(wire.end(), {3, 255, 255, 255, 0, 1, 44, 9, 1, 0, 0, 0, 1, 0, 0, 5});
            for (int i = 0; i < 300; ++i) {
                // The places where a 128-byte chunk ends and a short header has to stand.
                if (i == 128 || i == 256) {
                    wire.push_back(0xC3);
                    // Nothing in the short header tells whether the time is repeated. Where it
                    // isn't, the payload goes on with 128, 129 or with 0, 1, so it can't be
                    // mistaken for 1, 0, 0, 5.
                    if (repeated) wire.insert(wire.end(), {1, 0, 0, 5});
                }
                wire.push_back(static_cast<uint8_t>(i));
                if (message == 0) payload.push_back(static_cast<uint8_t>(i));
            }
        }
        Reading in;
        ASSERT_TRUE(in.Feed(wire, 100));
        // The second message shows that the reader was still in step after the first: four bytes
        // taken wrongly would have shifted it.
        ASSERT_EQ(in.messages.size(), 2u);
        for (const CRtmpMessage& m : in.messages) {
            EXPECT_EQ(m.payload, payload);
            EXPECT_EQ(m.timeMs, 0x01000005u);
        }
    }
}

TEST(RtmpChunk, LengthChangedHalfWayBeginsANewMessage) {
    // Against the 200 announced and 128 received: 150 is shorter but still needs a second chunk,
    // 100 is less than what is already there, and 5000 is longer than both.
    for (const int newLength : {150, 100, 5000}) {
        Reading in;
        Bytes wire{0x03, 0, 0, 0, 0, 0, 200, 8, 1, 0, 0, 0};
        wire.resize(wire.size() + 128, 0xAA);
        const Bytes header{
            0x03, 0, 0, 0, 0, static_cast<uint8_t>(newLength >> 8), static_cast<uint8_t>(newLength),
            8,    1, 0, 0, 0};
        wire.insert(wire.end(), header.begin(), header.end());
        // Each chunk but the first gets a short header. For 150 that makes 128 and 22 bytes.
        for (int left = newLength; left > 0; left -= 128) {
            if (left != newLength) wire.push_back(0xC3);
            wire.resize(wire.size() + std::min(left, 128), 0xBB);
        }
        ASSERT_TRUE(in.Feed(wire)) << newLength;
        ASSERT_EQ(in.messages.size(), 1u) << newLength;
        // Not one 0xAA may be left: the 128 bytes of the first message are dropped, not continued.
        EXPECT_EQ(in.messages[0].payload, Bytes(newLength, 0xBB));
    }
}

TEST(RtmpChunk, UnfinishedMessagesAreBounded) {
    Reading in;
    ASSERT_TRUE(in.Feed({0x03, 0, 0, 0, 0, 0, 0, 8, 1, 0, 0, 0}));  // past the first message
    // Every size from 1 to 31 bits is in range; 0 would make no progress, and the top bit is not
    // part of the size.
    EXPECT_TRUE(in.reader.SetChunkSize(0x7FFFFFFF)) << "for messages in one piece";
    EXPECT_FALSE(in.reader.SetChunkSize(0));
    EXPECT_FALSE(in.reader.SetChunkSize(0x80000000));
    // With chunks of one byte, a message can be begun and left open by sending a single byte of
    // it.
    ASSERT_TRUE(in.reader.SetChunkSize(1));

    // Each stream begins a message of 4 MiB.
    int accepted = 0;
    // The break skips the increment, so only streams that were let in are counted. The length
    // bytes 64, 0, 0 make 0x400000.
    for (uint8_t stream = 4; stream < 24; ++stream, ++accepted)
        if (!in.Feed({stream, 0, 0, 0, 64, 0, 0, 9, 1, 0, 0, 0, 7})) break;
    // Four make 16 MiB and the fifth is refused, though only a few bytes have arrived: what counts
    // is the length announced.
    EXPECT_EQ(accepted, 4);
}

// Nobody takes a message of 16 MB, and what comes behind it is as good as ever.
TEST(RtmpChunk, MessagesThatAreTooLongAreSkipped) {
    Reading in;
    ASSERT_TRUE(in.reader.SetChunkSize(0xFFFFFF));
    Bytes wire{0x03, 0, 0, 10, 255, 255, 255, 9, 1, 0, 0, 0};
    wire.resize(wire.size() + 0xFFFFFF);
    // A step of 5 on the same stream. The result of 15 shows that the time of the skipped message,
    // 10, still counts.
    wire.insert(wire.end(), {0x43, 0, 0, 5, 0, 0, 1, 9, 7});
    ASSERT_TRUE(in.Feed(wire, 1 << 20));
    ASSERT_EQ(in.messages.size(), 1u);
    EXPECT_EQ(in.messages[0].timeMs, 15u);
    EXPECT_EQ(in.messages[0].payload, Bytes{7});
}

// A message that has just begun may hold the memory of a large one before it.
TEST(RtmpChunk, UnfinishedMessagesAreBoundedByWhatTheyHold) {
    constexpr size_t kLarge = 1 << 20;
    Reading in;
    ASSERT_TRUE(in.reader.SetChunkSize(kLarge));
    Bytes whole{0x03, 0, 0, 0, 0x10, 0, 0, 9, 1, 0, 0, 0};
    whole.resize(whole.size() + kLarge);
    size_t begun = 0;
    // Each round completes 1 MiB on stream 3, then leaves a message of 2 bytes half done on a
    // stream not used before. These lengths add up to 510 bytes at most, so counting them alone
    // would not stop the loop.
    for (uint8_t stream = 0; stream < 255 && in.Feed(whole); ++stream, ++begun) {
        // Drops the test's own copy, or they would pile up at 1 MiB a round.
        in.messages.clear();
        in.reader.SetChunkSize(1);
        // A first byte of 0 means that one more byte holds the stream number less 64.
        if (!in.Feed({0x00, stream, 0, 0, 0, 0, 0, 2, 9, 1, 0, 0, 0, 7})) break;
        in.reader.SetChunkSize(kLarge);
    }
    // Each message left open may hold the 1 MiB of the one before, so the bound allows no more
    // than this many.
    EXPECT_LE(begun, CRtmpChunkReader::kMaxUnfinishedBytes / kLarge);
}

TEST(RtmpChunk, MessagesThatAreGivenUpHoldNoMemory) {
    // Blocks in the ordinary heap plus those mapped on their own. glibc usually maps buffers of
    // this size separately, so the first number alone would miss them.
    const auto allocated = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    Reading in;
    ASSERT_TRUE(in.reader.SetChunkSize(1));
    const size_t before = allocated();
    for (uint8_t stream = 3; stream < 13; ++stream) {
        ASSERT_TRUE(in.Feed({stream, 0, 0, 0, 0xA0, 0, 0, 9, 1, 0, 0, 0, 7}));  // of 10 MB
        // A whole header on the same stream gives up the 10 MiB message. All ten streams must be
        // accepted, though their first messages come to 100 MiB together, so the memory has to be
        // released each time.
        ASSERT_TRUE(in.Feed({stream, 0, 0, 0, 0xB0, 0, 0, 9, 1, 0, 0, 0, 7}));  // now of 11 MB
    }
    EXPECT_LT(allocated(), before + CRtmpChunkReader::kMaxUnfinishedBytes);
}

// The sound that begins behind one such picture must not hold its memory during the next.
TEST(RtmpChunk, LongestMessagesPassAmidOthers) {
    constexpr size_t kLongest = 10 << 20;
    Reading in;
    // The first round leaves a large buffer behind. Only from the second on could the sound pick
    // it up and hold it while the picture needs 10 MiB more.
    for (int i = 0; i < 3; ++i) {
        in.reader.SetChunkSize(1);
        // Half of a 2-byte sound on stream 4 stays open while the picture begins on stream 6.
        ASSERT_TRUE(in.Feed({0x04, 0, 0, 0, 0, 0, 2, 8, 1, 0, 0, 0, 7}));
        ASSERT_TRUE(in.Feed({0x06, 0, 0, 0, 0xA0, 0, 0, 9, 1, 0, 0, 0, 7})) << i;
        in.reader.SetChunkSize(kLongest);
        // Ends the sound first, then the picture, whose first byte was already sent; the raised
        // chunk size lets the rest follow in one piece. So the picture is messages[1].
        Bytes rest{0xC4, 7, 0xC6};
        rest.resize(rest.size() + kLongest - 1);
        ASSERT_TRUE(in.Feed(rest));
        ASSERT_EQ(in.messages.size(), 2u);
        EXPECT_EQ(in.messages[1].payload.size(), kLongest);
        in.messages.clear();
    }
}

// The bound is on what is unfinished at one time, not on what a connection ever carries.
TEST(RtmpChunk, FinishedMessagesLeaveRoomForTheNext) {
    size_t bytes = 0;
    // Only adds up the sizes, so the test keeps no payload itself.
    CRtmpChunkReader reader("test", [&](CRtmpMessage& m) {
        bytes += m.payload.size();
        return true;
    });
    ASSERT_TRUE(reader.SetChunkSize(0xFFFFFF));
    constexpr size_t kMessage = 4 << 20;
    Bytes wire{0x03, 0, 0, 0, 0x40, 0, 0, 9, 1, 0, 0, 0};
    wire.resize(wire.size() + kMessage);
    // The same bytes go in again and again, each time one whole message of 4 MiB, until twice the
    // bound has passed. A reader that didn't subtract finished messages would refuse about half
    // way.
    for (size_t sent = 0; sent < 2 * CRtmpChunkReader::kMaxUnfinishedBytes; sent += kMessage)
        ASSERT_GT(reader.Read(wire.data(), static_cast<int>(wire.size())), 0) << sent;
    EXPECT_EQ(bytes, 2 * CRtmpChunkReader::kMaxUnfinishedBytes);
}

}  // namespace
}  // namespace AVE
