/*
 * Feeds tones and constant levels to the inputs of a mixer and checks the mixed blocks in a sink.
 * Inputs are filled first and context.AudioTick then makes one 20 ms block of them, so a test
 * sends everything for a tick ahead of it. The output format follows the inputs: it can rise
 * during a run but falls back only after Init.
 */
#include "engine/audio/audio_mixer.h"

#include <gtest/gtest.h>

#include "engine/audio/pcm_sink.h"
#include "engine/audio/tone.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"

namespace AVE {
namespace {

struct MixerTest : testing::Test {
    CEngineContext context;
    CMix mix;
    test::PcmSink sink;

    MixerTest() {
        GetEngineConfig().SetConfig("max_channels=12");
        mix.Prepare();
        mix.SetContext(&context);
        mix.SetOutputPin(0, sink.Pin());
        mix.Init();
    }
    void Tone(int input, double hertz, double level, int rate, int channels, int tick) {
        const int samples = rate / 50;
        // The offset grows with the tick, which keeps the phase unbroken from block to block.
        test::PcmFrame frame(
            test::Tone(hertz, level, rate, channels, int64_t{tick} * samples, samples), 0, rate,
            channels);
        EXPECT_EQ(mix.GetInputPin(input).Send(frame), 0);
    }
    // A frame without data stands for an input that has nothing to say in this tick.
    void Nothing(int input) {
        MediaFrame none;
        mix.GetInputPin(input).Send(none);
    }
    void Level(int input, int16_t level, int samples = 320) {
        test::PcmFrame frame(std::vector<int16_t>(samples, level), 0, 16000, 1);
        mix.GetInputPin(input).Send(frame);
    }
};

TEST_F(MixerTest, EveryInputIsThereAtItsLevel) {
    struct {
        int rate, channels;
        double hertz, level;
    } inputs[] = {{48000, 2, 300, 3000},  {44100, 2, 500, 2000},  {44100, 1, 700, 1500},
                  {32000, 1, 900, 1200},  {24000, 2, 1100, 1000}, {22050, 1, 1300, 2500},
                  {16000, 1, 1500, 1400}, {12000, 1, 1700, 800},  {8000, 2, 1900, 900}};
    for (int tick = 0; tick < 100; ++tick) {
        int input = 0;
        for (const auto& in : inputs) Tone(input++, in.hertz, in.level, in.rate, in.channels, tick);
        context.AudioTick();
    }
    ASSERT_EQ(sink.formats.size(), 1u);
    EXPECT_EQ(sink.formats[0].sampleRate, 48000);
    EXPECT_EQ(sink.formats[0].channels, 2);
    ASSERT_EQ(sink.pcm.size(), 100u * 960 * 2);
    // Drops the first stereo block, 960 samples for each channel, in which the resamplers start
    // up.
    const std::span settled = std::span(sink.pcm).subspan(1920);
    for (const auto& in : inputs)
        for (int channel : {0, 1})
            EXPECT_NEAR(test::ToneLevel(settled, in.hertz, 48000, 2, channel), in.level,
                        in.level * 0.01)
                << in.rate;
}

// A change of the output's format is a click in every other input.
TEST_F(MixerTest, InputsThatComeAndGoLeaveTheOthersSmooth) {
    for (int tick = 0; tick < 200; ++tick) {
        Tone(0, 440, 8000, 44100, 1, tick);
        // Input 1 is there in ticks 10 to 19, 30 to 39 and so on; input 2 comes at tick 25 and
        // changes every 25 ticks.
        if (tick / 10 % 2) Level(1, 0);
        if (tick / 25 % 2) Tone(2, 440, 0, 48000, 2, tick);
        context.AudioTick();
    }
    ASSERT_EQ(sink.formats.size(), 2u);
    EXPECT_EQ(sink.formats[0].sampleRate, 44100);
    EXPECT_EQ(sink.formats[1].sampleRate, 48000);
    // Ticks 25 to 199 are 175 blocks: the sink holds what came since the change to 48000, and
    // input 2 leaving does not change it back.
    ASSERT_EQ(sink.pcm.size(), 175u * 1920);
    int step = 0;
    // Compares neighbours of the same channel, from 200 samples after the change of format.
    for (size_t i = 2 * 200; i < sink.pcm.size(); i += 2)
        step = std::max(step, std::abs(sink.pcm[i] - sink.pcm[i - 2]));
    EXPECT_LT(step, 480);  // the tone itself: 461

    mix.Init();
    Level(0, 0);
    context.AudioTick();
    EXPECT_EQ(sink.formats.back().sampleRate, 16000);
}

TEST_F(MixerTest, SilentTickStillGivesABlock) {
    for (int i = 0; i < 3; ++i) {
        Nothing(0);
        context.AudioTick();
    }
    ASSERT_EQ(sink.formats.size(), 1u);
    EXPECT_EQ(sink.formats[0].samplesPerFrame, 320);
    EXPECT_EQ(sink.pcm, std::vector<int16_t>(3 * 320));
}

TEST_F(MixerTest, AddsSaturatesAndFollowsTheVolume) {
    // Returns the first and last samples of the newest block; the short one covers just the first.
    const auto mixed = [&] {
        Level(3, 20000);
        Level(15, 15000, 100);  // a short block leaves nothing behind
        context.AudioTick();
        return std::pair(sink.pcm[sink.pcm.size() - 320], sink.pcm.back());
    };
    // 20000 + 15000 is 35000, which is cut to 32767 and does not wrap.
    EXPECT_EQ(mixed(), std::pair(int16_t{32767}, int16_t{20000}));
    mix.SetVolume(0, 3);
    EXPECT_EQ(mixed(), std::pair(int16_t{15000}, int16_t{0}));
    // Input -1 means all inputs, so input 3 is heard again. Each product is rounded down before
    // the sum: 3554 + 2666 is 6220.
    mix.SetVolume(50, -1);
    EXPECT_EQ(mixed(), std::pair(int16_t((20000 * 1456 >> 13) + (15000 * 1456 >> 13)),
                                 int16_t(20000 * 1456 >> 13)));
    EXPECT_EQ(mix.SetVolume(100, 16), -1);
    EXPECT_EQ(mix.SetVolume(100, -2), -1);
    EXPECT_FALSE(mix.GetInputPin(16).data);
    EXPECT_FALSE(mix.GetInputPin(-1).data);
}

TEST_F(MixerTest, ListenerHearsEveryInputEachTick) {
    std::vector<std::array<int, 4>> heard;
    mix.SetInputDelegate([&](int input, const int16_t* pcm, int bytes, int rate, int channels) {
        heard.push_back({input, pcm[0], bytes, rate * channels});
    });
    // No tick runs in this test, so the listener is called as the frames are sent.
    Level(0, 7);
    MediaFormat format;
    format.SetAudio(kCodecPcm, 44100, 2, 882);
    mix.GetInputPin(1).Send(format);
    Nothing(1);
    Level(14, 8);
    Level(15, 9);
    // The empty frame on input 1 is heard as a full block of silence in its announced format: 882
    // samples of 2 channels are 3528 bytes. Input 15 is not reported.
    const std::vector<std::array<int, 4>> expected = {
        {0, 7, 640, 16000}, {1, 0, 3528, 88200}, {14, 8, 640, 16000}};
    EXPECT_EQ(heard, expected);
}

}  // namespace
}  // namespace AVE
