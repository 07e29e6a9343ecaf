#pragma once

#include "engine/modules/vmix/drawing.h"
#include "engine/modules/vmix/font.h"

namespace AVE {

struct LabelColors {
    TextColor text;
    TextColor background;
    uint8_t opacity = 0;  // of the background
};

// One line of UTF-8 in characters of half the label's height. What doesn't fit is cut off at the
// right; text that isn't UTF-8 gives an empty label. Null, after logging: no label has that size.
std::shared_ptr<const Overlay> RenderLabel(CFontLibrary& font, const char* text, int width,
                                           int height, const LabelColors& colors);
// How wide a label of this height has to be for the whole text.
int LabelWidth(CFontLibrary& font, const char* text, int height);

}  // namespace AVE
