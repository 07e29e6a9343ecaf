/*
 * Renders labels and timecodes and examines their alpha values in place of comparing them with
 * stored pictures. FindInk() reduces a label to its number of text pixels and their leftmost and
 * rightmost columns, from which the tests judge margins, cut text and rejected text. The font
 * files have to be installed at the paths below, or the tests that load them stop at Init().
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/modules/vmix/text_label.h"
#include "engine/modules/vmix/timecode.h"

namespace AVE {
namespace {

constexpr char kLatin[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr char kChinese[] = "/usr/share/fonts/truetype/wqy/wqy-zenhei.ttc";

// The left edge starts far beyond the width of the labels used here, so the first text pixel
// replaces it. Without text it keeps that value, so look at the pixel count first.
struct Ink {
    int pixels = 0;
    int left = 1 << 20;
    int right = 0;
};
// Where a label on transparent ground has text.
Ink FindInk(const Overlay& label) {
    Ink ink;
    // Alpha is stored row by row, so the remainder by the width is the column: with a width of
    // 200, index 413 is column 13 of row 2.
    for (int i = 0; i < int(label.alpha.size()); ++i) {
        if (label.alpha[size_t(i)] == 0) continue;
        ++ink.pixels;
        ink.left = std::min(ink.left, i % label.Width());
        ink.right = std::max(ink.right, i % label.Width());
    }
    return ink;
}

TEST(TextLabel, DrawsEveryScriptThatTheFontHas) {
    const LabelColors colors{.text = {255, 255, 255}};
    const struct {
        const char* font;
        const char* text;
        bool hasInk;
    } cases[] = {
        {kLatin, "Zoë Łukasz", true}, {kLatin, "Ελένη Сергей", true},
        {kChinese, "直播录制", true}, {kLatin, "\U0001F600", true},
        {kLatin, "", false},          {kLatin, "cut \xE7\x9B", false},
        {kLatin, "\xFF\xFE", false},
    };
    // Text that isn't valid UTF-8 still gives a label, but one without ink. In the case that
    // breaks off inside a character, even the valid letters ahead of the break aren't drawn.
    for (const auto& c : cases) {
        CFontLibrary font;
        ASSERT_TRUE(font.Init(c.font));
        const auto label = RenderLabel(font, c.text, 200, 40, colors);
        ASSERT_TRUE(label);
        const Ink ink = FindInk(*label);
        EXPECT_EQ(ink.pixels > 50, c.hasInk) << c.text;
        if (c.hasInk) {
            EXPECT_GE(ink.left, 13) << "a margin of a third of the height";
        }
    }
}

TEST(TextLabel, LongTextEndsWithTheLastCharacterThatFits) {
    CFontLibrary font;
    ASSERT_TRUE(font.Init(kLatin));
    const LabelColors colors{.text = {255, 255, 255}};
    const auto label = RenderLabel(font, std::string(150, 'W').c_str(), 200, 40, colors);
    const Ink ink = FindInk(*label);
    // The text must come close to the right edge of the 200 columns without running past it.
    EXPECT_GT(ink.right, 170);
    EXPECT_LT(ink.right, 200);
    // 100 characters at most.
    const auto wide = RenderLabel(font, std::string(150, 'W').c_str(), 4000, 40, colors);
    EXPECT_EQ(wide->alpha,
              RenderLabel(font, std::string(100, 'W').c_str(), 4000, 40, colors)->alpha);
}

TEST(TextLabel, BackgroundHasItsOwnOpacity) {
    CFontLibrary font;
    ASSERT_TRUE(font.Init(kLatin));
    for (const uint8_t opacity : {uint8_t{255}, uint8_t{128}}) {
        const auto label = RenderLabel(font, "W", 100, 40, {{255, 255, 255}, {}, opacity});
        // The first pixel is the corner, where there is only background. The maximum of 255 comes
        // from the letter, which stays opaque when the background is at 128.
        EXPECT_EQ(label->alpha.front(), opacity);
        EXPECT_EQ(*std::ranges::max_element(label->alpha), 255);
    }
}

TEST(Font, NeedsAFontFile) {
    CFontLibrary font;
    EXPECT_FALSE(font.Init(""));
    // This file exists and can be read, but it is no font, so being able to open a file isn't
    // enough.
    EXPECT_FALSE(font.Init("/etc/passwd"));
}

TEST(Timecode, IsDrawnOnceASecond) {
    CTimecode timecode;
    ASSERT_TRUE(timecode.Init(kLatin, 25));
    const Overlay* first = timecode.At(1700000000);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->Height(), 26) << "odd pictures can't be blended";
    EXPECT_EQ(first->Width() % 4, 0);
    // A copy, because later calls to At() may draw into the overlay behind this pointer.
    const auto alpha = first->alpha;
    // The same pointer for the same second: nothing is drawn anew. Going back to an earlier second
    // further down must give the same picture again.
    EXPECT_EQ(timecode.At(1700000000), first);
    EXPECT_NE(timecode.At(1700000001)->alpha, alpha);
    EXPECT_EQ(timecode.At(1700000000)->alpha, alpha);
}

}  // namespace
}  // namespace AVE
