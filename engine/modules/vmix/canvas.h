#pragma once

#include "engine/modules/vmix/drawing.h"

namespace AVE {

// Draws on an I420 picture, which the caller owns and nobody else holds.
class CCanvas {
public:
    explicit CCanvas(MediaFrame& picture) : m_picture(picture) {}

    int Width() const { return m_picture.format.width; }
    int Height() const { return m_picture.format.height; }
    LayoutRect Area() const { return {0, 0, Height(), Width()}; }

    // Both rectangles below must lie on the canvas.
    void Fill(const LayoutRect& rect, const YuvColor& color);
    // Scales the part `source` of an I420 picture to `target`.
    void Draw(const MediaFrame& picture, const LayoutRect& source, const LayoutRect& target);
    // What leaves the area at the right or below is cut off.
    void Blend(const Overlay& overlay, int left, int top, const LayoutRect& area);

private:
    uint8_t* At(int plane, int left, int top) const;

    MediaFrame& m_picture;
};

}  // namespace AVE
