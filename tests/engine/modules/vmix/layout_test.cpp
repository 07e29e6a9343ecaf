/*
 * Places inputs, pictures, labels and a timecode on the mixed canvas and checks where they end up.
 * The tests feed colours with Show() and Place(), change the layout between LockMix() and
 * UnlockMix(), then read single pixels or count colours in the picture that Compose() returns.
 * Changes show once the batch is closed, so a Compose() ahead of UnlockMix() still gives the old
 * picture. A LayoutRect is written top, left, bottom, right, with bottom and right just outside
 * it, whereas PixelAt() takes x before y.
 */
#include "engine/modules/vmix/layout.h"

#include <sys/stat.h>

#include <fstream>
#include <future>

#include "engine/modules/vmix/mixer_fixture.h"
#include "support/temp_folder.h"

using namespace test;

namespace AVE {
namespace {

constexpr char kFont[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr LabelColors kWhiteOnBlue{{255, 255, 255}, {0, 0, 255}, 255};

class Layout : public Mixer {
protected:
    // A picture file of one colour, R, G, B and alpha.
    std::string PictureFile(const std::string& name, int width, int height,
                            const std::array<uint8_t, 4>& color) {
        const std::string path = folder.Path() + "/" + name;
        // TGA: 32 bits a pixel as B, G, R, A, from the top row down.
        std::string data{0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        // Two bytes each, the low one first: a width of 400 is 0x190 and goes out as 0x90, 0x01.
        // They land at offsets 12 to 15, which PictureFilesHaveLimits overwrites.
        for (const int value : {width, height}) {
            data += char(value);
            data += char(value >> 8);
        }
        data += char(32);
        // Bit 5 (0x20) says that the first row is the top one, and the low four bits say that 8
        // bits are alpha. Without bit 5 the picture would be read upside down.
        data += char(0x28);
        for (int i = 0; i < width * height; ++i)
            for (const int part : {2, 1, 0, 3}) data += char(color[size_t(part)]);
        // The temporary stream is destroyed at the end of this statement, which writes out the
        // data and closes the file before a test opens it by its path.
        std::ofstream(path, std::ios::binary) << data;
        return path;
    }
    // How many pixels of the rectangle have the colour.
    static int Count(const MediaFrame& picture, const LayoutRect& rect, const Yuv& color) {
        // Bottom and right are left out, so a rectangle that matches throughout gives exactly
        // Width() * Height(). The tolerance of 6 lets small rounding differences pass.
        int count = 0;
        for (int y = rect.top; y < rect.bottom; ++y)
            for (int x = rect.left; x < rect.right; ++x)
                count += Near(PixelAt(picture, x, y), color, 6);
        return count;
    }

    TempFolder folder;
};

TEST_F(Layout, RectanglesAndLayersPlaceTheInputs) {
    Show(0, kRed);
    Show(1, kGreen);
    Show(2, kBlue);
    Place(0, {0, 0, 121, 161}, 0);
    Place(1, {60, 80, 180, 240}, 1);
    Place(2, {100, 100, 240, 320}, 2);
    const MediaFrame picture = Compose();
    // Row 119 is red's last one, since 121 goes down to 120, and column 79 is the last before
    // green, which starts at 80. In the next check 161 has gone down to 160, which leaves column
    // 160 to the canvas.
    EXPECT_TRUE(Near(PixelAt(picture, 79, 119), kRed));
    EXPECT_TRUE(Near(PixelAt(picture, 160, 0), kBlack)) << "coordinates go down to even";
    EXPECT_TRUE(Near(PixelAt(picture, 80, 60), kGreen));
    EXPECT_TRUE(Near(PixelAt(picture, 100, 100), kBlue));

    // Down into layer 0: over the one that is there, under what lies higher.
    Place(2, {0, 0, 240, 320}, 0);
    // Blue now spans the entire canvas, so it hides red in its own layer while green, one layer
    // up, stays in front.
    const MediaFrame lower = Compose();
    EXPECT_TRUE(Near(PixelAt(lower, 0, 0), kBlue));
    EXPECT_TRUE(Near(PixelAt(lower, 80, 60), kGreen));
    // Up into layer 1: under the one that is there.
    Place(2, {0, 0, 240, 320}, 1);
    EXPECT_TRUE(Near(PixelAt(Compose(), 80, 60), kGreen));
}

TEST_F(Layout, PlaceThatLeavesTheCanvasIsRefused) {
    Show(0, kRed);
    // In turn: a right edge 2 beyond the canvas, an empty rectangle on the right edge, a top above
    // the canvas, and a bottom above its own top.
    const LayoutRect refused[] = {
        {0, 0, 240, 322}, {0, 320, 0, 320}, {-2, 0, 10, 10}, {10, 0, 0, 10}};
    Place(0, {0, 0, 240, 320});
    for (const LayoutRect& rect : refused) {
        layout.LockMix();
        EXPECT_EQ(layout.SetLayout(0, 0, rect, 0), -1);
        layout.UnlockMix();
        EXPECT_EQ(Count(Compose(), {0, 0, 240, 320}, kRed), 240 * 320) << "it stays where it was";
    }
    layout.LockMix();
    // The refused size must leave the canvas at 320x240; the count of 76800 red pixels below
    // depends on it.
    EXPECT_EQ(layout.SetCanvasSize(16384, 16384), -1) << "no H.264 picture is that large";
    layout.UnlockMix();
    EXPECT_EQ(Count(Compose(), {0, 0, 240, 320}, kRed), 240 * 320);
}

TEST_F(Layout, PicturesFitTheirRectangleInTwoWays) {
    // The source is the part of the picture that is used, the target the part of the rectangle
    // that it fills. kCrop trims the source, kWhole leaves bars. For "top cut", a 640x360
    // rectangle needs 480 * 360 / 640 = 270 of the 640 rows; the margin (640 - 270) / 2 = 185 goes
    // down to the even 184, so rows 184 to 454 are used.
    const struct {
        const char* what;
        FitMode mode;
        int width, height, rectWidth, rectHeight;
        LayoutRect source, target;
    } cases[] = {
        {"same size", FitMode::kCrop, 320, 240, 320, 240, {0, 0, 240, 320}, {0, 0, 240, 320}},
        {"sides cut", FitMode::kCrop, 640, 480, 320, 320, {0, 80, 480, 560}, {0, 0, 320, 320}},
        {"top cut", FitMode::kCrop, 480, 640, 640, 360, {184, 0, 454, 480}, {0, 0, 360, 640}},
        {"letterbox", FitMode::kWhole, 640, 480, 320, 320, {0, 0, 480, 640}, {40, 0, 280, 320}},
        {"pillarbox", FitMode::kWhole, 480, 640, 640, 360, {0, 0, 640, 480}, {0, 184, 360, 454}},
        {"no room", FitMode::kWhole, 480, 640, 2, 2, {0, 0, 640, 480}, {0, 0, 2, 2}},
        {"phone", FitMode::kWhole, 1080, 1920, 640, 360, {0, 0, 1920, 1080}, {0, 218, 360, 420}},
    };
    // Widths go down to even too: "phone" gets 360 * 1080 / 1920 = 202.5, so 202 columns, and its
    // margin of 219 becomes 218. In "no room" 1.5 columns would go down to none, so the picture
    // fills the rectangle instead.
    for (const auto& c : cases) {
        const PictureFit fit = FitPicture(c.mode, c.width, c.height, c.rectWidth, c.rectHeight);
        EXPECT_EQ(fit.source, c.source) << c.what;
        EXPECT_EQ(fit.target, c.target) << c.what;
    }
}

TEST_F(Layout, BatchShowsAtOnceAndHoldsNothingUp) {
    Show(0, kRed);
    Place(0, {0, 0, 240, 320});
    EXPECT_EQ(layout.SetCanvasColor(255, 255, 255), -1) << "without a batch";
    EXPECT_EQ(layout.UnlockMix(), -1);
    layout.LockMix();
    layout.SetCanvasColor(255, 255, 255);
    // This takes input 0 off the canvas, which is why the last check finds white and not red.
    layout.SetLayout(0, 0, {0, 0, 0, 0}, 0);
    EXPECT_TRUE(Near(PixelAt(Compose(), 0, 0), kRed)) << "composed while the batch is open";
    // The result is fetched after UnlockMix(), so the test can't hang if this call has to wait for
    // the open batch. Either way it must return -1 and leave the canvas white, not black.
    auto other = std::async(std::launch::async, [&] { return layout.SetCanvasColor(0, 0, 0); });
    // The batch is still open on this very thread, so the test would hang here if stopping or
    // starting the display waited for it to close.
    mixer.StopDisplay();
    mixer.StartDisplay();
    layout.UnlockMix();
    EXPECT_EQ(other.get(), -1) << "another thread's batch isn't its own";
    EXPECT_TRUE(Near(PixelAt(Compose(), 0, 0), kWhite));
}

TEST_F(Layout, PictureFilesFillCanvasAndInputs) {
    const std::string red = PictureFile("red.tga", 50, 100, {255, 0, 0, 255});
    const std::string green = PictureFile("green.tga", 50, 100, {0, 255, 0, 255});
    layout.LockMix();
    EXPECT_EQ(layout.SetCanvasBackgroundPicture(red.c_str()), 0);
    EXPECT_EQ(layout.SetLayoutBackgroundPicture(1, green.c_str()), 0);
    // The 50x100 picture keeps its shape in this 100x100 rectangle and takes columns 25 to 75, so
    // x 50 meets green and x 0 meets a bar. The canvas picture is stretched to 320x240 whatever
    // its shape.
    layout.SetLayout(1, 0, {0, 0, 100, 100}, 1);
    layout.UnlockMix();
    const MediaFrame picture = Compose();
    EXPECT_TRUE(Near(PixelAt(picture, 319, 239), kRed)) << "stretched";
    EXPECT_TRUE(Near(PixelAt(picture, 50, 50), kGreen));
    EXPECT_TRUE(Near(PixelAt(picture, 0, 0), {0})) << "whole, between bars";
    // A picture from the input hides the background file, and the end of the stream brings the
    // file back without another call.
    Show(1, kBlue);
    EXPECT_TRUE(Near(PixelAt(Compose(), 50, 50), kBlue));
    mixer.GetInputPin(1).SendCommand(ModuleCommand::kEndOfStream);
    EXPECT_TRUE(Near(PixelAt(Compose(), 50, 50), kGreen));

    // The canvas picture follows the canvas, and a failed call removes a picture.
    layout.LockMix();
    layout.SetCanvasSize(640, 480);
    EXPECT_EQ(layout.SetLayoutBackgroundPicture(1, ""), -1);
    layout.SetLayout(1, 0, {0, 0, 100, 100}, 1);
    layout.UnlockMix();
    // Input 1 has neither a picture nor a background now, so the red canvas picture shows through
    // its rectangle.
    EXPECT_TRUE(Near(PixelAt(Compose(), 50, 50), kRed));
    layout.LockMix();
    // A null path is a valid way to remove the picture: it returns 0, and the fixture's black
    // canvas colour is back.
    EXPECT_EQ(layout.SetCanvasBackgroundPicture(nullptr), 0);
    layout.UnlockMix();
    EXPECT_TRUE(Near(PixelAt(Compose(), 639, 479), kBlack));
}

TEST_F(Layout, PictureFilesHaveLimits) {
    std::string huge = PictureFile("huge.tga", 1, 1, {0, 0, 0, 0});
    // Opening for both reading and writing doesn't truncate, so just the four size bytes from
    // offset 12 change. 10000 is 0x2710, low byte first, and as none of the bytes is zero the
    // whole string is written. The header then claims far more pixels than the file holds.
    std::fstream(huge, std::ios::in | std::ios::out | std::ios::binary).seekp(12)
        << "\x10\x27\x10\x27";  // 10000x10000
    const std::string text = folder.Path() + "/text.png";
    std::ofstream(text) << "no picture";
    const std::string pipe = folder.Path() + "/pipe.png";
    // Opening a FIFO for reading normally blocks until a writer comes, and none does here, so the
    // call has to turn it away without waiting.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    layout.LockMix();
    for (const std::string& path : {huge, text, pipe, folder.Path(), folder.Path() + "/none.png"})
        EXPECT_EQ(layout.SetCanvasBackgroundPicture(path.c_str()), -1) << path;
    layout.UnlockMix();
}

TEST_F(Layout, WaterMarkLiesOverEverything) {
    const std::string half = PictureFile("half.tga", 40, 20, {255, 255, 255, 128});
    const std::string large = PictureFile("large.tga", 400, 100, {255, 255, 255, 255});
    Show(0, kBlack);
    Place(0, {0, 0, 240, 320});
    // White with alpha 128 over black, in limited range: 16 + (235 - 16) * 128 / 255 is about 126.
    const Yuv blended{126, 128, 128};
    const struct {
        const char* what;
        const std::string& file;
        LayoutRect box;
        int mode;
        LayoutRect place;
        Yuv color;
    } cases[] = {
        {"centred", half, {20, 100, 60, 200}, 0, {30, 130, 50, 170}, blended},
        {"stretched", half, {20, 100, 60, 200}, 1, {20, 100, 60, 200}, blended},
        {"shrunk", large, {20, 100, 60, 200}, 0, {28, 100, 52, 200}, kWhite},
        {"clipped", large, {-9, -9, 999, 999}, 1, {0, 0, 240, 320}, kWhite},
    };
    // Mode 0 centres the picture and shrinks it if it must, mode 1 stretches it to the box. For
    // "shrunk", 400x100 in a box 100 wide and 40 high becomes 100x25, then 24 rows; the 16 rows
    // left over are split, so it starts at 20 + 8 = 28.
    for (const auto& c : cases) {
        layout.LockMix();
        // This call takes left, top, right, bottom, which isn't the order of LayoutRect.
        EXPECT_EQ(layout.SetCanvasWaterMark(c.file.c_str(), c.box.left, c.box.top, c.box.right,
                                            c.box.bottom, c.mode),
                  0);
        layout.UnlockMix();
        const MediaFrame picture = Compose();
        const int area = c.place.Width() * c.place.Height();
        // The first count shows that the place is filled, the second, over the entire canvas, that
        // nothing lies outside it.
        EXPECT_EQ(Count(picture, c.place, c.color), area) << c.what;
        EXPECT_EQ(Count(picture, {0, 0, 240, 320}, c.color), area) << c.what;
    }
    // Smaller than the watermark's place: it is cut off.
    layout.LockMix();
    layout.SetCanvasSize(100, 100);
    layout.UnlockMix();
    EXPECT_TRUE(Near(PixelAt(Compose(), 99, 99), kWhite));
    layout.LockMix();
    // The box starts at x 200 on a canvas 100 wide. The refused call also drops the watermark that
    // was there, hence black below.
    EXPECT_EQ(layout.SetCanvasWaterMark(half.c_str(), 200, 0, 300, 50, 1), -1);
    layout.UnlockMix();
    EXPECT_TRUE(Near(PixelAt(Compose(), 50, 50), kBlack));
}

TEST_F(Layout, LabelsStandInTheirInputs) {
    Show(0, kRed);
    Place(0, {20, 20, 200, 320});
    layout.SetFontFile(kFont);
    const struct {
        const char* what;
        LayoutRect rect;
        LayoutRect place;
    } cases[] = {
        {"at the bottom left", {-1, -1, 20, 100}, {179, 20, 199, 120}},
        {"placed", {40, 60, 60, 160}, {60, 80, 80, 180}},
        {"moved inside", {170, 290, 190, 390}, {179, 219, 199, 319}},
        {"too wide and high", {0, 0, 400, 400}, {20, 20, 200, 320}},
    };
    // Label rectangles count from the corner of the input, here 20, 20, so "placed" goes from 40,
    // 60 to 60, 80. With -1 for top and left the other two numbers are height and width. A label
    // that would stick out is moved back until it ends one pixel before the edge: 320 - 1 - 100 =
    // 219.
    for (const auto& c : cases) {
        layout.LockMix();
        EXPECT_EQ(layout.SetLayoutLabel(0, "", c.rect, kWhiteOnBlue), 0);
        layout.UnlockMix();
        const MediaFrame picture = Compose();
        // Luma alone is compared, because in I420 four pixels share one chroma value, and along a
        // label that starts at the odd row 179 that value can belong to blue and red at once.
        int blue = 0;
        int blueInPlace = 0;
        for (int y = 0; y < 240; ++y)
            for (int x = 0; x < 320; ++x)
                if (std::abs(PixelAt(picture, x, y).y - kBlue.y) < 3) {
                    ++blue;
                    blueInPlace += y >= c.place.top && y < c.place.bottom && x >= c.place.left &&
                                   x < c.place.right;
                }
        EXPECT_EQ(blue, c.place.Width() * c.place.Height()) << c.what;
        EXPECT_EQ(blueInPlace, blue) << c.what;
    }
    layout.LockMix();
    layout.SetLayoutLabel(0, "", {0, 0, 20, 100}, kWhiteOnBlue);
    EXPECT_EQ(layout.SetLayoutLabel(0, "x", {-2, 0, 20, 100}, kWhiteOnBlue), -1);
    // A null text removes the label. It would have covered x 30, y 30, so red there proves that it
    // is gone.
    EXPECT_EQ(layout.SetLayoutLabel(0, nullptr, {}, {}), 0);
    layout.UnlockMix();
    EXPECT_TRUE(Near(PixelAt(Compose(), 30, 30), kRed));
}

TEST_F(Layout, LabelWithoutASizeGetsAReadableOne) {
    Show(0, kRed);
    layout.SetFontFile(kFont);
    for (const LayoutRect& window : {LayoutRect{0, 0, 240, 320}, LayoutRect{0, 0, 60, 80}}) {
        Place(0, window);
        layout.LockMix();
        EXPECT_EQ(layout.SetLayoutLabel(0, "camera", {-1, -1, -1, -1}, kWhiteOnBlue), 0);
        layout.UnlockMix();
        const MediaFrame picture = Compose();
        // The input is red and the label's ground blue, so white is text. Finding the same number
        // in the lower half as in the whole window means that no text lies above the middle.
        const int ink = Count(picture, window, kWhite);
        EXPECT_GT(ink, 50) << window.right;
        EXPECT_EQ(Count(picture, {window.bottom / 2, 0, window.bottom, window.right}, kWhite), ink);
    }
}

TEST_F(Layout, TimecodeStandsAtTheTopRight) {
    EXPECT_EQ(layout.SetLayoutTimecode(200, 20, 0), -1) << "no font";
    layout.SetFontFile(kFont);
    EXPECT_EQ(layout.SetLayoutTimecode(200, 21, 0), 0);
    const MediaFrame picture = Compose();
    const LayoutRect place{20, 60, 42, 300};
    // No input is shown and the canvas is black, so whatever isn't black is the timecode. The same
    // number inside the place means that none of it lies outside.
    const int ink = 240 * 320 - Count(picture, {0, 0, 240, 320}, kBlack);
    EXPECT_GT(ink, 500);
    EXPECT_EQ(place.Width() * place.Height() - Count(picture, place, kBlack), ink);
}

}  // namespace
}  // namespace AVE
