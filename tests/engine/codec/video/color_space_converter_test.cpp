/*
 * Sends one-colour pictures through the converter and back to I420, then compares single pixels,
 * so a swapped channel or plane shows as a wrong colour. A helper sets up a new converter for each
 * call, which keeps the conversions independent. The last test keeps one converter instead, to see
 * what a failed Config() leaves behind.
 */
#include "engine/codec/video/color_space_converter.h"

#include <gtest/gtest.h>

#include "support/pictures.h"

using namespace test;

namespace AVE {
namespace {

MediaFrame EmptyPicture(int32_t codec, int width, int height) {
    MediaFrame frame(CDataBlockPool::Create());
    AllocPicture(frame, codec, width, height);
    return frame;
}

// Convert() has to answer as Config() did, so a refused pair must also fail on use.
int Convert(const MediaFrame& from, MediaFrame& to) {
    CColorSpaceConverter converter;
    const int result = converter.Config(from.format, to.format);
    EXPECT_EQ(converter.Convert(from, to), result);
    return result;
}

TEST(ColorSpaceConverter, ColorsSurviveEachFormat) {
    // 0: there is no way there from I420, so the pixel is written by hand.
    const struct {
        const char* what;
        int32_t codec;
        // Bytes of one red pixel in memory order; empty where the converter makes the picture
        // itself.
        std::vector<uint8_t> red;
    } cases[] = {
        {"rgb24", kPictureRgb24, {}},
        {"argb", kPictureArgb, {}},
        {"abgr", kPictureAbgr, {}},
        {"bgra", kPictureBgra, {255, 255, 0, 0}},
        {"rgba", kPictureRgba, {255, 0, 0, 255}},
        {"yuy2", kPictureYuy2, {}},
        {"nv12", kPictureNv12, {}},
        {"nv21", kPictureNv21, {}},
    };
    // With odd sizes the halved chroma planes round up, 35x17 to 18x9, and the last pixel (34, 16)
    // needs that extra column and row.
    const MediaFrame red = MakePicture(35, 17, kRed);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MediaFrame between = EmptyPicture(c.codec, 35, 17);
        if (c.red.empty()) {
            ASSERT_EQ(Convert(red, between), 0);
        } else {
            ASSERT_EQ(Convert(red, between), -1);
            // The pattern runs on across rows, so the stride has to be a multiple of its four
            // bytes.
            for (int i = 0; i < between.planes[0].length; ++i)
                between.planes[0].data[i] = c.red[size_t(i) % c.red.size()];
        }
        MediaFrame back = EmptyPicture(kPictureI420, 35, 17);
        ASSERT_EQ(Convert(between, back), 0);
        EXPECT_TRUE(Near(PixelAt(back, 0, 0), kRed)) << PixelAt(back, 0, 0);
        EXPECT_TRUE(Near(PixelAt(back, 34, 16), kRed)) << PixelAt(back, 34, 16);
    }
}

TEST(ColorSpaceConverter, Rgb24TurnsItsOrderForAbgr) {
    MediaFrame rgb = EmptyPicture(kPictureRgb24, 35, 17);
    MediaFrame abgr = EmptyPicture(kPictureAbgr, 35, 17);
    MediaFrame back = EmptyPicture(kPictureI420, 35, 17);
    ASSERT_EQ(Convert(MakePicture(35, 17, kRed), rgb), 0);
    ASSERT_EQ(Convert(rgb, abgr), 0);
    ASSERT_EQ(Convert(abgr, back), 0);
    EXPECT_TRUE(Near(PixelAt(back, 34, 16), kRed)) << PixelAt(back, 34, 16);
}

TEST(ColorSpaceConverter, RefusesWhatItCannotConvert) {
    CColorSpaceConverter converter;
    MediaFrame red = MakePicture(32, 16, kRed);
    MediaFrame out = EmptyPicture(kPictureI420, 32, 16);
    ASSERT_EQ(converter.Config(red.format, out.format), 0);
    MediaFormat noPicture;
    noPicture.SetVideo(kCodecH264, 32, 16);
    EXPECT_EQ(converter.Config(noPicture, out.format), -1);
    EXPECT_EQ(converter.Convert(red, out), 0) << "still as configured before";
    // Widths 34 and 32 differ. Unlike the refused codec above, this failure also ends the earlier
    // setting.
    EXPECT_EQ(converter.Config(MakePicture(34, 16, kRed).format, out.format), -1);
    EXPECT_EQ(converter.Convert(red, out), -1);
}

}  // namespace
}  // namespace AVE
