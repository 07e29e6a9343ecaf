/*
 * Checks which times the center gives to frames and whom it calls on a tick. The fixture sends
 * empty frames into input 0 for sound or 1 for picture, and both outputs end in lists of times
 * that the tests compare. All tests but the last move the clock by calling Tick themselves, which
 * makes the times exact; the last one lets the real timer run.
 */
#include "engine/framework/center.h"

#include <gtest/gtest.h>

#include <latch>
#include <string>
#include <vector>

#include "engine/framework/engine_context.h"

namespace AVE {
namespace {

struct CenterTest : testing::Test {
    CEngineContext context;
    CCenter center;
    std::vector<int64_t> audio, video;

    CenterTest() {
        center.SetContext(&context);
        center.SetVideoFramePeriod(666666);
        center.SetOutputPin(0, {.data = [this](MediaFrame& f) { return Keep(audio, f); }});
        center.SetOutputPin(1, {.data = [this](MediaFrame& f) { return Keep(video, f); }});
    }
    static int Keep(std::vector<int64_t>& times, const MediaFrame& frame) {
        EXPECT_EQ(frame.pts, frame.dts);
        times.push_back(frame.dts);
        return 0;
    }
    void Send(int input) {
        MediaFrame frame;
        center.GetInputPin(input).Send(frame);
    }
    void Ticks(int count) {
        while (count-- > 0) center.Tick();
    }
};

// Three pictures sent within one tick still get times of their own, each later than the one
// before: the third stands only 10000 after the second.
TEST_F(CenterTest, StampsVideoOnTheGridOfItsFrameRate) {
    Ticks(5);
    Send(1);
    Send(1);
    Send(1);  // the record clock is behind now
    Ticks(5);
    Send(1);
    EXPECT_EQ(video, (std::vector<int64_t>{660000, 1320000, 1330000, 1990000}));
}

TEST_F(CenterTest, LatePicturesStandWhereTheyWereDue) {
    center.SetVideoFramePeriod(400000);
    Ticks(20);
    // All three come after the ticks, yet keep the times they bring, and the gap between the last
    // two stays open.
    for (const int64_t due : {2000000, 2400000, 4000000}) {
        MediaFrame frame;
        frame.flags = kFrameTimed;
        frame.dts = due;
        center.GetInputPin(1).Send(frame);
    }
    EXPECT_EQ(video, (std::vector<int64_t>{2000000, 2400000, 4000000}));
}

TEST_F(CenterTest, PausedRecordDropsFramesAndItsClockStands) {
    Ticks(2);
    center.SetRecordRunning(false);
    Ticks(10);
    Send(0);
    Send(1);
    center.SetRecordRunning(true);
    // A second start in a row must not disturb the clock.
    center.SetRecordRunning(true);
    Send(0);
    EXPECT_EQ(audio, (std::vector<int64_t>{600000}));
    EXPECT_TRUE(video.empty());
}

TEST_F(CenterTest, TicksEveryoneInOrderUntilTheContextStops) {
    std::string calls;
    const auto note = [&](char name) {
        return [&calls, name](auto...) {
            calls += name;
            return 0;
        };
    };
    // Stopping the context drops these four, so they are set once more later. The two set on the
    // center itself stay, which is why "fl" remains.
    const auto start = [&] {
        context.SetMixDelegate(note('m'));
        context.SetVideoMixDelegate(note('M'));
        context.AddTickSink(note('a'));
        context.AddVideoTickSink(note('v'));
    };
    center.SetAudioOutput(note('l'));
    center.SetTickDelegate(note('f'));
    start();
    Ticks(1);
    EXPECT_EQ(calls, "fvMaml");
    context.Stop();  // the modules behind the sinks may be gone now
    calls.clear();
    Ticks(1);
    EXPECT_EQ(calls, "fl");
    start();
    calls.clear();
    Ticks(1);
    EXPECT_EQ(calls, "fvMaml");
}

TEST_F(CenterTest, TimerRunsBetweenStartAndStop) {
    EXPECT_EQ(center.Stop(), 0);  // not running: returns at once
    center.Init();
    for (int round = 0; round < 2; ++round) {
        std::latch ticked(3);
        int left = 3;
        center.SetTickDelegate([&] {
            // Further ticks may come before Stop, and counting a latch below zero is undefined.
            if (left-- > 0) ticked.count_down();
            return 0;
        });
        EXPECT_EQ(center.Start(), 0);
        ticked.wait();
        center.Stop();  // no tick touches this round's locals any more
    }
    center.Uninit();
}

}  // namespace
}  // namespace AVE
