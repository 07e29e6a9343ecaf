/*
 * Feeds made-up 20 ms audio packets to a ring that sorts them by sequence number, and to the
 * jitter buffer that releases them to a record. The ring tests check what Push answers and what
 * Pop returns, with true asking for a substitute where a packet is missing. The jitter tests
 * replay arrival times, sorted by the clock, and let Released collect what comes out. Time is
 * passed in as a number, so nothing here waits for a real clock.
 */
#include "engine/record/record_audio_jitter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

using PushResult = CAudioPacketRing::PushResult;

// The sequence is cut to 16 bits, so 65536 becomes 0. 960 samples at 48000 Hz last 20 ms, which is
// why the tests advance ms by 20 per packet. The payload is static because the packet merely
// points to it.
MediaFrame Packet(int sequence, int64_t ms) {
    static uint8_t payload[] = {1, 2, 3};
    MediaFrame packet;
    packet.sequence = uint16_t(sequence);
    packet.dts = packet.pts = ms * kMs;
    packet.flags = kFrameFormat;
    packet.format.SetAudio(kCodecAac, 48000, 1, 960);
    packet.planes[0].data = payload;
    packet.planes[0].length = 3;
    return packet;
}

TEST(AudioPacketRing, PutsPacketsInOrderAcrossTheWrap) {
    CAudioPacketRing ring;
    // The sequences are 65535, 1 and 0 after the cut, so the last packet fills the gap across the
    // wrap.
    for (const int n : {0, 2, 1})
        EXPECT_EQ(ring.Push(Packet(65535 + n, n * 20)), PushResult::Stored);
    EXPECT_EQ(ring.Push(Packet(65535 + 2, 40)), PushResult::Dropped) << "twice";
    EXPECT_EQ(ring.LevelMs(), 60);
    for (int n = 0; n < 3; ++n) EXPECT_EQ(ring.Pop(false)->dts, n * 20 * kMs);
    // Even when asked for a substitute, an empty ring returns nothing: there is no later packet to
    // show that one is missing.
    EXPECT_EQ(ring.Pop(true), nullptr);
    EXPECT_EQ(ring.LevelMs(), 0);
}

TEST(AudioPacketRing, TellsWhenPacketsMissIt) {
    // Each row repeats one packet after 1000 at 20000 ms. 198 places ahead still fits, 199
    // doesn't, and the third refusal in a row brings a resync. A packet 1.5 s behind is dropped
    // twelve times without one, while at 2.5 s behind the tenth attempt resyncs.
    struct {
        const char* what;
        int sequence;
        int64_t ms;
        std::vector<PushResult> results;
    } cases[] = {{"too far ahead",
                  1199,
                  23980,
                  {PushResult::TooFar, PushResult::TooFar, PushResult::Resync}},
                 {"the last place", 1198, 23960, {PushResult::Stored, PushResult::Dropped}},
                 {"counted anew while the time goes on",
                  0,
                  20100,
                  {PushResult::Dropped, PushResult::Dropped, PushResult::Resync}},
                 {"a little late", 900, 18500, std::vector(12, PushResult::Dropped)},
                 {"very late", 900, 17500, [] {
                      std::vector results(10, PushResult::Dropped);
                      results.back() = PushResult::Resync;
                      return results;
                  }()}};
    for (const auto& c : cases) {
        // A new ring for each row, as refusals add up within a ring.
        CAudioPacketRing ring;
        ring.Push(Packet(1000, 20000));
        for (const auto result : c.results)
            EXPECT_EQ(ring.Push(Packet(c.sequence, c.ms)), result) << c.what;
    }
}

TEST(AudioPacketRing, SwallowsWhatWasConcealed) {
    CAudioPacketRing ring;
    ring.Push(Packet(1, 0));
    ring.Push(Packet(3, 40));
    ring.Pop(false);
    // Packet 2 is missing, so a plain Pop holds back packet 3. Pop(true) then gives a substitute
    // with the time of the gap.
    EXPECT_EQ(ring.Pop(false), nullptr);
    MediaFrame* lost = ring.Pop(true);
    ASSERT_NE(lost, nullptr);
    EXPECT_EQ(lost->flags, 0x11u);
    EXPECT_EQ(lost->dts, 20 * kMs);
    // The real packet comes after its substitute has left. The first arrival is told apart as
    // Concealed; a repetition is an ordinary drop.
    EXPECT_EQ(ring.Push(Packet(2, 20)), PushResult::Concealed);
    EXPECT_EQ(ring.Push(Packet(2, 20)), PushResult::Dropped);
    ring.SetFormat(0, 960);  // must not divide
}

// Muted users send nothing. Sound placed at the mute's begin would pull all after it there.
TEST(AudioPacketRing, WhatIsLostAfterAPauseBelongsToItsEnd) {
    CAudioPacketRing ring;
    ring.Push(Packet(1, 0));
    ring.Pop(false);
    ring.Push(Packet(4, 400000));
    // Packets 2 and 3 are dated back from packet 4, at 20 ms each, and not forward from packet 1,
    // which would give 20 and 40. The third Pop returns packet 4 itself.
    for (const int ms : {399960, 399980, 400000}) EXPECT_EQ(ring.Pop(true)->dts, ms * kMs);
}

struct Released {
    std::vector<int64_t> times;
    int lost = 0;
    int64_t lastMs = 0;

    // The callback keeps a pointer to this object, so it must stay in place while the jitter
    // buffer is in use.
    explicit Released(CRecordAudioJitter& jitter) {
        jitter.output = [this](MediaFrame& frame) {
            EXPECT_TRUE(frame.flags & kFrameFormat);
            times.push_back(frame.dts / kMs);
            lost += (frame.flags & kFrameLost) != 0;
            return 0;
        };
    }
};

// 20 ms packets for a minute, some lost, delayed or swapped: every place leaves once, in order.
TEST(RecordAudioJitter, ReleasesEveryPacketInOrder) {
    // In the stalls the delay shrinks by 20 ms per packet, so they arrive together: packets 500 to
    // 549 all come at the time of packet 550.
    struct {
        const char* what;
        bool (*lost)(int);
        int (*delay)(int);
        int lostCount;
    } cases[] = {{"steady", [](int) { return false; }, [](int) { return 0; }, 0},
                 {"jitter", [](int) { return false; }, [](int n) { return n * 37 % 90; }, 0},
                 {"a stall of 1 s", [](int) { return false; },
                  [](int n) { return n >= 500 && n < 550 ? (550 - n) * 20 : 0; }, 0},
                 {"two stalls of 3.5 s", [](int) { return false; },
                  [](int n) {
                      // Each stall holds 175 packets, or 3.5 s. The second begins at packet 755,
                      // just 1.6 s after the first has ended.
                      for (const int end : {675, 930})
                          if (n >= end - 175 && n < end) return (end - n) * 20;
                      return 0;
                  },
                  0},
                 {"one lost", [](int n) { return n == 500; }, [](int) { return 0; }, 1},
                 {"ten lost in a row", [](int n) { return n >= 500 && n < 510; },
                  [](int) { return 0; }, 10}};
    for (const auto& c : cases) {
        CRecordAudioJitter jitter;
        Released released(jitter);
        constexpr int kPackets = 3000;
        // Sorted by arrival time; packets that arrive at the same moment keep the order in which
        // they were added.
        std::multimap<int64_t, int> arrivals;
        for (int n = 0; n < kPackets; ++n)
            if (!c.lost(n)) arrivals.emplace(1000 + n * 20 + c.delay(n), n);
        size_t mostHeld = 0;
        for (const auto& [now, n] : arrivals) {
            jitter.Push(Packet(n, n * 20), now);
            // Measured long after the last stall, which ends at packet 930. The minimum keeps the
            // unsigned difference from going below zero when packet n itself is already out.
            if (n > 2000)
                mostHeld = std::max(mostHeld, n - std::min<size_t>(n, released.times.size()));
        }
        EXPECT_LT(mostHeld, 30u) << c.what << ": what a hiccup held back is caught up";
        jitter.Flush();
        // Lost packets count as well, since a substitute leaves in their place.
        ASSERT_EQ(released.times.size(), size_t(kPackets)) << c.what;
        for (int n = 0; n < kPackets; ++n) ASSERT_EQ(released.times[n], n * 20) << c.what;
        EXPECT_EQ(released.lost, c.lostCount) << c.what;
    }
}

// As after an outage, over a network that delays each packet by up to 100 ms. What came too late is
// lost, but nothing may lead the record back in time: its sound would be behind for ever.
TEST(RecordAudioJitter, ABurstInDisorderMovesNothing) {
    CRecordAudioJitter jitter;
    Released released(jitter);
    constexpr int kPackets = 2000, kFirstHeld = 500, kLastHeld = 900;
    std::multimap<int64_t, int> arrivals;
    for (int n = 0; n < kPackets; ++n) {
        const bool isHeld = n >= kFirstHeld && n <= kLastHeld;
        // The 401 held packets share one base time, and the remainder spreads them over 0 to 100
        // ms, out of order.
        arrivals.emplace(1000 + 20 * (isHeld ? kLastHeld : n) + n * 37 % 101, n);
    }
    for (const auto& [now, n] : arrivals) jitter.Push(Packet(n, n * 20), now);
    jitter.Flush();
    EXPECT_TRUE(std::ranges::is_sorted(released.times));
    EXPECT_LE(released.times.size(), size_t(kPackets));
    EXPECT_EQ(released.times.back(), (kPackets - 1) * 20);
}

TEST(RecordAudioJitter, TicksReleaseTheLastPackets) {
    CRecordAudioJitter jitter;
    Released released(jitter);
    for (int n = 0; n < 10; ++n) jitter.Push(Packet(n, n * 20), 1000);
    const size_t before = released.times.size();
    EXPECT_LT(before, 10u);
    // Ten ticks without a new packet or a Flush must be enough to empty the buffer.
    for (int64_t now = 1000; now < 2000; now += 110) jitter.OnTick(now);
    EXPECT_EQ(released.times.size(), 10u);
}

TEST(RecordAudioJitter, AResyncLosesNothingThatWasHere) {
    CRecordAudioJitter jitter;
    Released released(jitter);
    for (int n = 0; n < 20; ++n) jitter.Push(Packet(n, n * 20), 1000);
    for (int n = 5000; n < 5003; ++n) jitter.Push(Packet(n, n * 20), 1000);
    jitter.Flush();
    // Packets 5000 and 5001 are refused as too far ahead, and 5002 brings the resync. The 20
    // packets before it plus 5002 make 21, so what was held is released and not thrown away.
    ASSERT_EQ(released.times.size(), 21u);
    EXPECT_EQ(released.times.back(), 5002 * 20);
}

}  // namespace
}  // namespace AVE
