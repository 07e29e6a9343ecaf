/*
 * Checks what a mixed record shows and plays, by reading it back from a fake engine: pictures,
 * labels and marks from its layout, sound from its volumes. The fixture sets the number of
 * channels and the factory first, lets the owner create the engine, and only then configures the
 * mix and gives it an output. Tests then change inputs, volumes, output or watermark and look at
 * the engine again. An external input n sits behind the twelve play channels, on channel 12 + n.
 */
#include "av/live/mix_contents.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/framework/engine_config.h"
#include "fake_engine.h"
#include "support/temp_folder.h"

namespace VUMO::AV {
namespace {

// Labels are expected to be drawn, so this font has to be installed where the tests run.
constexpr char kFont[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

// Twelve play channels and three external ones.
class MixedRecordTest : public testing::Test {
protected:
    MixedRecordTest() {
        // A binary PPM of 8 by 8 pixels with three bytes each, 192 in all. The temporary stream
        // closes the file before anything loads it.
        std::ofstream(picture) << "P6 8 8 255\n" << std::string(8 * 8 * 3, 'x');
        // The engine gets its channels when it is created, so this has to come before Create.
        AVE::GetEngineConfig().SetConfig("max_channels=12");
        EngineOwner::SetFactory([this] { return engine = new test::FakeEngine; });
        owner.Create();
        mix.ConfigureNewEngine();
        mix.SetFontFile(kFont);
        mix.SetOutput(output, {});
    }
    ~MixedRecordTest() override { EngineOwner::SetFactory(nullptr); }

    // The rectangle is 320 wide and 200 high. It fits the 640 by 360 output, but its right edge at
    // 360 exceeds a canvas of 320.
    static MixInputStreamConfig Input(int channel, const std::string& label = "") {
        return {.streamId = "s" + std::to_string(channel),
                .top = 20,
                .left = 40,
                .bottom = 220,
                .right = 360,
                .channel = channel,
                .label = label,
                .labelLeft = 0,
                .labelTop = 0,
                .labelWidth = 100,
                .labelHeight = 20};
    }
    // Gives the layout as it is now; call it again after each change.
    std::shared_ptr<const AVE::MixLayout> Layout() { return engine->Layout().Current(); }
    // Channels that are seen, and those that are heard.
    std::vector<int> Seen() {
        std::vector<int> seen;
        for (int i = 0; i < 15; ++i)
            if (!Layout()->inputs[i].rect.IsEmpty()) seen.push_back(i);
        return seen;
    }
    std::vector<int> Heard() {
        std::vector<int> heard;
        for (int i = 0; i < 15; ++i)
            if (engine->volumes[i] > 0) heard.push_back(i);
        return heard;
    }

    const test::TempFolder folder;
    const std::string picture = folder.Path() + "/picture.ppm";
    test::FakeEngine* engine = nullptr;
    EngineOwner owner;
    // Declared before mix, whose callback counts here, so that it exists as long as mix does.
    int stops = 0;
    MixContents mix{owner, [this] { ++stops; }};
    const MixOutputConfig output{.fps = 15,
                                 .width = 640,
                                 .height = 360,
                                 .backgroundColor = int(0xFF000000),
                                 .backgroundPath = picture,
                                 .timecodeWidth = 100,
                                 .timecodeHeight = 20};
    const ImageWatermarkConfig mark{
        .path = picture, .left = 0, .top = 0, .width = 64, .height = 64};
};

TEST_F(MixedRecordTest, OnlyInputsAreSeenAndHeard) {
    // Channels that are not inputs start out audible, so SetInputs has to silence them, not just
    // set its own.
    for (auto& volume : engine->volumes) volume = 100;  // as an engine starts
    MixInputStreamConfig external = Input(1);
    external.isExternal = true;
    mix.SetInputs({Input(3, "three"), external});
    // External input 1 is on channel 12 + 1 = 13.
    EXPECT_EQ(Seen(), (std::vector{3, 13}));
    EXPECT_EQ(Heard(), (std::vector{3, 13}));
    EXPECT_EQ(Layout()->inputs[3].rect, (AVE::LayoutRect{20, 40, 220, 360}));
    EXPECT_TRUE(mix.HasInput(13));

    // Channel -1 stands for all. Inputs 3 and 13 go to 50, which is the value that channel 3 must
    // still have after it is moved below.
    mix.SetPlayVolume(50, -1);
    EXPECT_EQ(Heard(), (std::vector{3, 13})) << "a volume for all is not for those outside the mix";
    mix.SetPlayVolume(50, 0);
    EXPECT_EQ(Heard(), (std::vector{3, 13}));

    MixInputStreamConfig moved = Input(3, "three");
    moved.left = 0;
    mix.SetInputs({moved});
    EXPECT_EQ(Seen(), std::vector{3});
    EXPECT_EQ(engine->volumes[3], 50) << "moving an input changes no volume";
    // Channel 13 is no longer an input and is silenced.
    EXPECT_EQ(engine->volumes[13], 0);
}

TEST_F(MixedRecordTest, ChannelForgetsItsFormerInput) {
    MixInputStreamConfig former = Input(0, "former");
    former.backgroundPath = picture;
    mix.SetInputs({former});
    EXPECT_TRUE(Layout()->inputs[0].label);
    EXPECT_TRUE(Layout()->inputs[0].background);

    MixInputStreamConfig next = Input(0);
    // Another stream on the same channel: whatever it does not set itself must be gone, not
    // inherited.
    next.streamId = "next";
    mix.SetInputs({next});
    EXPECT_FALSE(Layout()->inputs[0].label);
    EXPECT_FALSE(Layout()->inputs[0].background);

    // Brings the label back first; otherwise the last check would hold without the new input doing
    // anything.
    mix.SetInputs({former});
    next.label = "nowhere";
    next.labelTop = -2;
    mix.SetInputs({next});
    EXPECT_FALSE(Layout()->inputs[0].label) << "one that can't be drawn replaces it too";
}

TEST_F(MixedRecordTest, NextRecordCarriesNothingOfTheFormer) {
    // This stop happened in the constructor, which sets the first output.
    EXPECT_EQ(stops, 1);
    mix.SetOutput(output, mark);
    EXPECT_EQ(stops, 1) << "the same output leaves the engine running";
    EXPECT_TRUE(Layout()->waterMark);
    EXPECT_TRUE(Layout()->background);
    EXPECT_TRUE(Layout()->timecode);
    mix.SetInputs({Input(0), Input(1)});
    // Channel 1 is muted for this record only: after the next SetOutput it must be back at 100,
    // even though the output is the same.
    mix.SetPlayVolume(0, 1);
    mix.SetOutput(output, mark);
    mix.SetInputs({Input(1)});
    EXPECT_EQ(engine->volumes[1], 100);

    // Another size needs a stopped engine, hence the second stop. The background and timecode
    // fields left out here must clear what the former output had set.
    mix.SetOutput({.fps = 15, .width = 320, .height = 240}, {});
    EXPECT_EQ(stops, 2);
    EXPECT_FALSE(Layout()->waterMark);
    EXPECT_FALSE(Layout()->background);
    EXPECT_FALSE(Layout()->timecode);
    EXPECT_EQ(Layout()->width, 320);
    mix.SetInputs({Input(1)});
    // The input's right edge is 360 and the canvas is now 320 wide.
    EXPECT_EQ(Seen(), std::vector<int>{}) << "it leaves the smaller canvas";
    mix.SetInputs({});
    EXPECT_EQ(Heard(), std::vector<int>{});
}

TEST_F(MixedRecordTest, WatermarkChangesAtAnyTime) {
    mix.SetWatermark(mark);
    const auto first = Layout()->waterMark;
    EXPECT_TRUE(first);
    mix.SetWatermark(mark);
    // The same pointer shows that the picture was not loaded again.
    EXPECT_EQ(Layout()->waterMark, first) << "nothing to do";
    mix.SetWatermark({.path = picture, .left = 8, .top = 8, .width = 32, .height = 32, .mode = 1});
    EXPECT_EQ(Layout()->waterMarkLeft, 8);
    // A configuration without a path takes the watermark away.
    mix.SetWatermark({});
    EXPECT_FALSE(Layout()->waterMark);
}

}  // namespace
}  // namespace VUMO::AV
