#include "engine/video/video_dejitter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <deque>
#include <random>

#include "engine/framework/engine_context.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/video/video_packets.h"

namespace AVE {
namespace {

constexpr int kTickMs = 20;

struct VideoDeJitter : testing::Test {
    VideoDeJitter() {
        SetLogCallback([](int, const char*) {});
        auto tracer = MakeRef<CEventTracer>();
        tracer->SetNotify([this](int, int code, int) { breaks.push_back(code); });
        context.AddService(tracer);
        module.SetChannelIndex(0);
        module.SetContext(&context);
        module.SetOutputPin(0, {.data = [this](MediaFrame& f) { return OnFrame(f); },
                                .command =
                                    [this](const ModuleCommand& c) {
                                        commands.push_back(c.code);
                                        return 0;
                                    }});
        module.Start();
        input = module.GetInputPin(0);
    }
    ~VideoDeJitter() override { SetLogCallback(nullptr); }

    int OnFrame(const MediaFrame& frame) {
        if (refuses) return -1;
        frames.push_back(frame.dts / kMs);
        if (onFrame) onFrame(frame.dts / kMs);
        return 0;
    }
    void Push(int64_t ms, bool key = false) {
        uint8_t data[10] = {};
        MediaFrame frame;
        frame.dts = frame.pts = ms * kMs;
        frame.flags = kFrameTimed | kFrameFormat | (key ? uint32_t{kFrameKey} : 0);
        frame.planes[0] = {data, sizeof data, 0};
        input.Send(frame);
    }
    void Tick(int count = 1) {
        while (count-- > 0) {
            context.VideoTick(clockMs * kMs);
            clockMs += kTickMs;
        }
    }

    CEngineContext context;
    CVideoDeJitter module;
    ModulePin input;
    int64_t clockMs = 0;
    bool refuses = false;
    std::vector<int64_t> frames;
    std::vector<int> commands, breaks;
    std::function<void(int64_t)> onFrame;
};

// Pictures go ahead of their sound by what it takes to decode and mix them.
TEST_F(VideoDeJitter, KeepsStepWithTheSound) {
    const struct {
        const char* what;
        double fps;
        int audioDelayMs;   // behind the video's arrival
        double audioSpeed;  // against the video's clock
        int pauseAtMs, pauseMs;
        int seconds;
    } cases[] = {
        {"25 frames a second", 25, 200, 1, 0, 0, 60},
        {"60 frames a second", 60, 200, 1, 0, 0, 60},
        {"sound far behind", 25, 2500, 1, 0, 0, 60},
        {"clocks 200 ppm apart, an hour", 25, 200, 1.0002, 0, 0, 3600},
        {"3 s without data", 50, 200, 1, 20000, 3000, 60},
        {"a minute without data", 25, 200, 1, 20000, 60000, 120},
    };
    std::mt19937 random(1);
    for (const auto& c : cases) {
        module.Start();
        frames.clear();
        const int64_t begin = clockMs;
        const auto live = [&] { return double(clockMs - begin); };
        const auto isPaused = [&] {
            return c.pauseMs && live() >= c.pauseAtMs && live() < c.pauseAtMs + c.pauseMs;
        };
        // What was sent in the pause never comes.
        module.SetAudioQuery([&]() -> std::optional<CVideoTimeline::Audio> {
            const double time = (live() - c.audioDelayMs) * c.audioSpeed;
            if (time < 0 || isPaused()) return std::nullopt;
            return CVideoTimeline::Audio{.time = int64_t(time * kMs)};
        });
        double worst = 0, sum = 0;
        int count = 0;
        double steadyFrom = c.audioDelayMs + 2000;
        onFrame = [&](int64_t time) {
            if (live() < steadyFrom) return;
            const double ahead = double(time) - (live() - c.audioDelayMs) * c.audioSpeed - 30;
            worst = std::max(worst, std::abs(ahead));
            sum += ahead;
            ++count;
        };
        int64_t sent = 0;
        while (live() < c.seconds * 1000) {
            if (isPaused()) steadyFrom = c.pauseAtMs + c.pauseMs + c.audioDelayMs + 2000;
            const double arrived = live() - double(random() % 40);
            for (; double(sent) * 1000 / c.fps <= arrived * c.audioSpeed; ++sent)
                if (!isPaused()) Push(int64_t(double(sent) * 1000 / c.fps), sent % 50 == 0);
            Tick();
        }
        EXPECT_LT(std::abs(sum / count), 25) << c.what;
        EXPECT_LE(worst, 60) << c.what;
        EXPECT_GT(count,
                  (c.seconds - 5 - c.pauseMs / 1000 - 2 * c.audioDelayMs / 1000) * c.fps * 0.9)
            << c.what;
    }
    onFrame = nullptr;
}

// After a stall the sound is played a quarter faster. More pictures come than the mix shows, and so
// each waits its longest there.
TEST_F(VideoDeJitter, LeavesTimeForTheMixWhileTheSoundCatchesUp) {
    const auto soundMs = [&] { return double(clockMs) * 1.25; };
    module.SetAudioQuery([&] {
        return CVideoTimeline::Audio{
            .time = int64_t(soundMs() * kMs), .playsFaster = true, .catchesUp = true};
    });
    for (int64_t ms = 0; ms < 10000; ms += 40) Push(ms, ms % 1000 == 0);
    int count = 0;
    onFrame = [&](int64_t time) {
        if (clockMs < 2000) return;
        EXPECT_NEAR(double(time) - soundMs(), 40, 30);
        ++count;
    };
    Tick(350);
    EXPECT_GT(count, 150);
}

// Arrives in bursts, leaves evenly.
TEST_F(VideoDeJitter, SmoothsWhatComesInBursts) {
    for (int ms = 0; ms < 60000; ms += kTickMs) {
        if (ms % 400 == 0)
            for (int i = 0; i < 10; ++i) Push(ms + i * 40, i == 0);
        Tick();
        if (ms == 20000)
            onFrame = [&, last = int64_t{0}](int64_t) mutable {
                if (last) {
                    EXPECT_LE(clockMs - last, 80);
                }
                last = clockMs;
            };
    }
    EXPECT_GT(frames.size(), 1480u);
    EXPECT_TRUE(breaks.empty());
}

TEST_F(VideoDeJitter, RefusedFrameIsOfferedAgain) {
    Tick();
    for (int i = 0; i < 3; ++i) Push(i * 40, i == 0);
    refuses = true;
    Tick(10);
    refuses = false;
    Tick(10);
    EXPECT_EQ(frames, (std::vector<int64_t>{0, 40, 80}));
}

TEST_F(VideoDeJitter, ADecoderThatIsTooSlowStaysInTime) {
    Tick();
    refuses = true;
    for (int i = 0; i < 100; ++i) {
        Push(i * 40, i % 25 == 0);
        Tick(2);
    }
    refuses = false;
    Tick();
    ASSERT_FALSE(frames.empty());
    EXPECT_EQ(frames[0] % 1000, 0) << "a key frame";
    EXPECT_GE(frames[0], 2000);
}

TEST_F(VideoDeJitter, TellsBreaksAndPassesCommandsInTheirPlace) {
    Tick();
    Push(0, true);
    Tick();
    input.SendCommand(ModuleCommand::kCameraOff);
    Tick(20);
    EXPECT_TRUE(commands.empty()) << "pictures may still come";
    Tick(10);
    EXPECT_EQ(commands, std::vector<int>{ModuleCommand::kCameraOff});
    EXPECT_EQ(breaks, std::vector{2});
    Push(700, true);
    Tick(6);
    EXPECT_EQ(breaks, (std::vector{2, 4}));

    EXPECT_EQ(module.Flow().Stalls(), 1);

    Push(740);
    input.SendCommand(ModuleCommand::kEndOfStream);
    Tick();
    EXPECT_EQ(commands.back(), ModuleCommand::kEndOfStream);
    EXPECT_EQ(frames.size(), 2u) << "the rest is dropped";
    Tick(100);
    EXPECT_EQ(breaks.size(), 2u) << "the end is no break";
}

TEST_F(VideoDeJitter, PostersShowUntilTheStreamComes) {
    MediaFormat signal;
    signal.SetSignal(kSignalTransport);
    input.Send(signal);
    const auto packet = [&](const test::PacketFields& fields) {
        auto bytes = test::VideoPacketBytes(fields, "picture");
        MediaFrame frame;
        frame.dts = frame.pts = fields.timeMs * kMs;
        frame.planes[0] = {bytes.data(), int32_t(bytes.size()), 0};
        input.Send(frame);
    };
    Tick();
    packet({.number = 1, .timeMs = 5000, .key = true, .type = 3});
    Tick();
    packet({.number = 1, .timeMs = 40, .key = true});
    packet({.number = 2, .timeMs = 9000, .key = true, .type = 3});
    packet({.number = 2, .timeMs = 80});
    Tick(5);
    EXPECT_EQ(frames, (std::vector<int64_t>{5000, 40, 80}));
}

}  // namespace
}  // namespace AVE
