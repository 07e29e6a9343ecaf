/*
 * Runs the whole mixer on a hand-driven clock and checks when pictures come out, what they show
 * and what is announced along with them. Each Tick() may make a picture due, and the sink receives
 * it, so waiting for that picture is what keeps test and mixer in step. Tests that install their
 * own sink do so between StopDisplay() and StartDisplay().
 */
#include "engine/modules/vmix/video_mixer.h"

#include <latch>
#include <set>

#include "engine/modules/vmix/mixer_fixture.h"

using namespace test;

namespace AVE {
namespace {

// The same fixture under another name, which keeps these tests in a suite of their own.
class VideoMixer : public Mixer {};

TEST_F(VideoMixer, ShowsTheBackgroundWithoutInputs) {
    EXPECT_TRUE(Near(PixelAt(Compose(), 0, 0), kBlack));
    Show(0, kRed);
    Place(0, {0, 0, 240, 320});
    EXPECT_TRUE(Near(PixelAt(Compose(), 0, 0), kRed));
    mixer.GetInputPin(0).SendCommand(ModuleCommand::kEndOfStream);
    EXPECT_TRUE(Near(PixelAt(Compose(), 0, 0), kBlack));
}

TEST_F(VideoMixer, ComposesAtItsFrameRate) {
    // Pictures are due at multiples of the period and come at the nearest 20 ms tick. At 15 a
    // second that is 66.7, 133.3 and 200 ms, hence 60, 140 and 200. A wish for 100 is cut to 50,
    // one picture for each tick.
    const struct {
        int wanted;
        int fps;
        std::set<int> times;  // ms
    } cases[] = {
        {15, 15, {60, 140, 200, 260, 340, 400}},
        {30, 30, {40, 60, 100, 140, 160, 200, 240, 260, 300, 340, 360, 400}},
        {100, 50, {20,  40,  60,  80,  100, 120, 140, 160, 180, 200,
                   220, 240, 260, 280, 300, 320, 340, 360, 380, 400}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.wanted);
        EXPECT_EQ(mixer.SetFps(c.wanted), c.fps);
        mixer.Start();
        clock = 0;
        for (int time = 20; time <= 400; time += 20) {
            // The colour tells which tick a picture belongs to.
            const auto gray = uint8_t(time / 2);
            layout.LockMix();
            layout.SetCanvasColor(gray, gray, gray);
            layout.UnlockMix();
            Tick(20);
            // Nothing is fetched on such a tick. A picture made here by mistake would stay in the
            // queue and fail the next comparison with the wrong gray.
            if (!c.times.contains(time)) continue;
            const int luma = LimitedRangeYuv(gray, gray, gray).y;
            ASSERT_EQ(PixelAt(Next(), 0, 0).y, luma) << time;
        }
    }
}

TEST_F(VideoMixer, LastPictureStandsInForThoseThatASlowEncoderMissed) {
    std::mutex encoder;
    std::vector<int64_t> times;
    std::latch begun(1), done(6);
    mixer.StopDisplay();
    mixer.SetOutputPin(0, {.data = [&](MediaFrame& picture) {
                           // Signalled ahead of the lock: the test holds that lock while it waits
                           // for this, so the other order would never get on.
                           if (times.empty()) begun.count_down();
                           std::lock_guard lock(encoder);
                           times.push_back(picture.dts / 10000);
                           done.count_down();
                           return 0;
                       }});
    mixer.StartDisplay();
    {
        // While this lock is held the sink is stuck in its first picture, and seven more fall due.
        // Of these eight, 200 and 300 are given up and the last five are made good, which with the
        // first makes the six that the latch counts.
        std::lock_guard slow(encoder);
        Tick(100);
        begun.wait();
        for (int i = 0; i < 7; ++i) Tick(100);
    }
    done.wait();
    // Stopped before the times are read, so that the sink no longer adds to them.
    mixer.StopDisplay();
    EXPECT_EQ(times, (std::vector<int64_t>{100, 400, 500, 600, 700, 800}))
        << "a few: new pictures matter more";
}

TEST_F(VideoMixer, FormatComesAheadOfEachNewSize) {
    Compose();
    ASSERT_EQ(formats.size(), 1u);
    EXPECT_EQ(formats[0].codec, kPictureI420);
    EXPECT_EQ(formats[0].width, 320);
    Compose();
    layout.LockMix();
    // Sizes go down to even but not below 2: 641 becomes 640 and 1 becomes 2. The Compose() before
    // this kept the size, so it must not have added a format.
    layout.SetCanvasSize(641, 1);
    layout.UnlockMix();
    EXPECT_EQ(Compose().format.width, 640);
    ASSERT_EQ(formats.size(), 2u);
    EXPECT_EQ(formats[1].width, 640);
    EXPECT_EQ(formats[1].height, 2);
}

TEST_F(VideoMixer, CameraOffShowsWhatTheChannelAsksFor) {
    Show(0, kGreen);
    Place(0, {0, 0, 240, 320});
    const struct {
        const char* what;
        int mode;
        Yuv shown;
    } cases[] = {{"last picture", 0, kGreen}, {"colour", 1, {76, 84, 255}}, {"nothing", 2, kBlack}};
    for (const auto& c : cases) {
        // A new picture ends the camera-off state of the case before, so each case starts from
        // green.
        Show(0, kGreen);
        EXPECT_EQ(layout.SetChannelFillMode(0, c.mode, 255, 0, 0), 0);
        mixer.GetInputPin(0).SendCommand(ModuleCommand::kCameraOff);
        EXPECT_TRUE(Near(PixelAt(Compose(), 160, 120), c.shown)) << c.what;
    }
    Show(0, kGreen);
    EXPECT_TRUE(Near(PixelAt(Compose(), 160, 120), kGreen)) << "the camera is back";
}

TEST_F(VideoMixer, InputsTakePicturesAloneAndFollowTheirSize) {
    Place(0, {0, 0, 240, 320}, 0, 1);
    Show(0, kRed, 320, 240);
    MediaFrame encoded = MakePicture(320, 240, kBlue);
    // The red picture has to stay: a frame marked as H.264 isn't taken for a picture.
    encoded.format.codec = kCodecH264;  // decoders pass it on as well
    mixer.GetInputPin(0).Send(encoded);
    EXPECT_TRUE(Near(PixelAt(Compose(), 0, 0), kRed));
    // The channel was placed with mode 1, which shows the picture whole. At 240 rows it is only
    // some 32 columns wide around x 160, so x 100 lies in the bar beside it.
    Show(0, kGreen, 33, 241);  // odd, and much higher than wide
    const MediaFrame picture = Compose();
    EXPECT_TRUE(Near(PixelAt(picture, 160, 239), kGreen));
    EXPECT_TRUE(Near(PixelAt(picture, 100, 0), {0}));

    EXPECT_FALSE(mixer.GetInputPin(-1).data);
    EXPECT_FALSE(mixer.GetInputPin(60).data) << "56 channels and 4";
    EXPECT_TRUE(mixer.GetInputPin(59).data);
}

TEST_F(VideoMixer, LayoutInfoIsHandedOnOnce) {
    std::vector<std::vector<uint8_t>> seen;
    mixer.StopDisplay();
    mixer.SetLayoutInfoSink([&](const std::vector<uint8_t>& info) { seen.push_back(info); });
    mixer.StartDisplay();
    const std::vector<uint8_t> info{7, 8, 9};
    EXPECT_EQ(layout.SetLayoutInfo(info.data(), 3, 1), 0);
    Compose();
    Compose();
    // Two pictures were composed, but the info came once, with the last argument of
    // SetLayoutInfo() as its first byte.
    EXPECT_EQ(seen, (std::vector<std::vector<uint8_t>>{{1, 7, 8, 9}}));

    const std::vector<uint8_t> startCode{5, 0, 0, 1, 5};
    const std::vector<uint8_t> tooLong(1001, 1);
    // The bytes 0, 0, 1 form an H.264 start code, so info that contains them is refused. The
    // length has to be from 1 to 1000.
    EXPECT_EQ(layout.SetLayoutInfo(startCode.data(), 5, 1), -1);
    EXPECT_EQ(layout.SetLayoutInfo(tooLong.data(), 1001, 1), -1);
    EXPECT_EQ(layout.SetLayoutInfo(tooLong.data(), 0, 1), -1);
    EXPECT_EQ(layout.SetLayoutInfo(tooLong.data(), 1000, 1), 0);
}

}  // namespace
}  // namespace AVE
