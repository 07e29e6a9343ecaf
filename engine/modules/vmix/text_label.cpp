/*
 * Draws a line of text over a plain background and makes an overlay of it. The text goes from
 * UTF-8 through UTF-16 to code points before the font lays it out. RenderLabel and LabelWidth set
 * the font to half the label's height and use the same margin, so a width from the latter suits
 * the former. The font is shared and keeps its last height, which is why both set it before laying
 * out.
 */
#include "engine/modules/vmix/text_label.h"

#include <string>

#include "base/strutf16.h"
#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int64_t kMaxPixels = 16 << 20;  // more than any canvas has

std::u32string ToCharacters(const char* utf8) {
    const vumo::strutf16 units(utf8);
    std::u32string characters;
    char32_t high = 0;
    // Characters above U+FFFF come as two units, and the high one waits for its partner: D83D and
    // DE00 give 10000 + F400 + 200, which is 1F600, all in hexadecimal.
    for (const char16_t unit : units.view()) {
        if (unit >= 0xD800 && unit < 0xDC00)
            high = unit;
        else if (unit >= 0xDC00 && unit < 0xE000)
            characters += 0x10000 + ((high - 0xD800) << 10) + (unit - 0xDC00);
        else
            characters += unit;
    }
    return characters;
}

int Margin(int height) {
    return height / 3;
}

}  // namespace

std::shared_ptr<const Overlay> RenderLabel(CFontLibrary& font, const char* text, int width,
                                           int height, const LabelColors& colors) {
    if (width < 1 || height < 1 || int64_t{width} * height > kMaxPixels ||
        !font.SetHeight(height / 2)) {
        Log("[Error] -- Font library set size failed.\n");
        return nullptr;
    }
    RgbaPixels pixels{width, height, {}};
    pixels.data.resize(size_t(width) * size_t(height) * 4);
    for (size_t i = 0; i < pixels.data.size(); i += 4) {
        pixels.data[i] = colors.background.red;
        pixels.data[i + 1] = colors.background.green;
        pixels.data[i + 2] = colors.background.blue;
        pixels.data[i + 3] = colors.opacity;
    }
    const CFontLibrary::Line line = font.LayOut(ToCharacters(text));
    const int margin = Margin(height);
    if (line.width > width - margin || line.height > height)
        Log("[INFO] FreeType -- string too long to lay down.\n");
    CFontLibrary::Draw(line, margin, (height - line.height) / 2, colors.text, colors.opacity == 255,
                       &pixels);
    return MakeOverlay(pixels.data.data(), width, height);
}

int LabelWidth(CFontLibrary& font, const char* text, int height) {
    if (!font.SetHeight(height / 2)) return 0;
    // A margin on both sides, then up to even: a text 101 wide in a label 30 high needs 121, which
    // becomes 122.
    return (font.LayOut(ToCharacters(text)).width + 2 * Margin(height) + 1) & ~1;
}

}  // namespace AVE
