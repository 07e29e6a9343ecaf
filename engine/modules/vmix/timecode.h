#pragma once

#include <ctime>

#include "engine/modules/vmix/drawing.h"
#include "engine/modules/vmix/font.h"

namespace AVE {

// Date and time as an overlay: "2026-01-31 23:59:59", cyan on nothing.
class CTimecode {
public:
    // `height` is that of the characters and goes up to even. False: can't be drawn.
    bool Init(const char* fontFile, int height);

    // In local time; drawn anew when the second changes. Null when there is no memory.
    const Overlay* At(time_t now);

private:
    CFontLibrary m_font;
    RgbaPixels m_pixels;
    int m_textHeight = 0;
    time_t m_shown = 0;
    std::shared_ptr<const Overlay> m_overlay;
};

}  // namespace AVE
