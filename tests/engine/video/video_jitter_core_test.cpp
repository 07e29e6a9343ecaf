/*
 * Runs the jitter core on made-up packets and a made-up clock, so that a minute of traffic takes
 * no minute to test. Arrivals makes the schedule, Receive plays it in order of arrival into a new
 * core and collects the output times in milliseconds, and the tests judge how many pictures came
 * out and whether in order.
 */
#include "engine/video/video_jitter_core.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "engine/framework/log.h"
#include "engine/video/video_packets.h"

namespace AVE {
namespace {

constexpr int kFrames = 1500, kFrameMs = 40, kFirstHeld = 500, kKeyInterval = 32;

// A minute of pictures by the time of their packets' arrival. The network disorders them, some are
// lost and sent again, and for a while nothing comes, then all at once.
std::multimap<int64_t, test::PacketFields> Arrivals(int stallMs, unsigned seed) {
    std::mt19937 random(seed);
    const auto chance = [&] { return std::uniform_real_distribution<>(0, 1)(random); };
    std::multimap<int64_t, test::PacketFields> arrivals;
    const int stallEnd = kFirstHeld * kFrameMs + stallMs;
    uint16_t number = 0;
    for (int n = 0; n < kFrames; ++n) {
        // Pictures of the stall all leave at its end: with 1000 ms it lasts from 20000 to 21000,
        // so numbers 500 to 524 are sent together with number 525, which is due then.
        const int sent = n < kFirstHeld ? n * kFrameMs : std::max(n * kFrameMs, stallEnd);
        const bool isKey = n % kKeyInterval == 0;
        const int packets = isKey ? 10 : 2;
        for (int i = 0; i < packets; ++i) {
            const int delay = int(chance() * 30) + (chance() < 0.03 ? 120 : 0);
            // Packets of the same millisecond stay in the order of their numbers, since a multimap
            // inserts behind equal keys.
            arrivals.emplace(1000 + sent + delay,
                             test::PacketFields{.number = number++,
                                                .timeMs = uint32_t(n * kFrameMs),
                                                .first = i == 0,
                                                .last = i == packets - 1,
                                                .key = isKey});
        }
    }
    return arrivals;
}

struct VideoJitterCore : testing::Test {
    VideoJitterCore() {
        SetLogCallback([](int, const char*) {});
    }
    ~VideoJitterCore() override { SetLogCallback(nullptr); }

    void Receive(const std::multimap<int64_t, test::PacketFields>& arrivals) {
        times.clear();
        core = std::make_unique<CVideoJitterCore>();
        core->output = [this](MediaFrame& frame) {
            // 10000 units of dts make a millisecond, the reverse of what the loop below does with
            // timeMs.
            times.push_back(frame.dts / 10000);
            return 0;
        };
        for (const auto& [now, fields] : arrivals) {
            auto bytes = test::VideoPacketBytes(fields, "x");
            MediaFrame packet;
            packet.dts = packet.pts = int64_t{fields.timeMs} * 10000;
            packet.planes[0] = {.data = bytes.data(), .length = int32_t(bytes.size())};
            core->OnPacket(packet, now);
        }
    }

    std::unique_ptr<CVideoJitterCore> core;
    std::vector<int64_t> times;
};

TEST_F(VideoJitterCore, LosesNoPictureAfterAStall) {
    for (const int stallMs : {0, 1000, 2200, 8000}) {
        for (unsigned seed = 0; seed < 10; ++seed) {
            Receive(Arrivals(stallMs, seed));
            core->Flush();
            EXPECT_EQ(times.size(), size_t(kFrames)) << stallMs << " ms, seed " << seed;
            EXPECT_TRUE(std::ranges::is_sorted(times));
        }
    }
}

TEST_F(VideoJitterCore, AFewPicturesASecondAreNoStall) {
    std::multimap<int64_t, test::PacketFields> arrivals;
    // One packet each, 500 ms apart, so the core must not take the usual gap for a stall. Nothing
    // is flushed here: up to four of the 200 pictures may still be held.
    for (uint16_t n = 0; n < 200; ++n)
        arrivals.emplace(n * 500,
                         test::PacketFields{.number = n, .timeMs = n * 500U, .key = n == 0});
    Receive(arrivals);
    EXPECT_GT(times.size(), 195u);
}

}  // namespace
}  // namespace AVE
