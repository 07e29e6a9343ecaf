#pragma once

#include "engine/modules/vmix/drawing.h"

namespace AVE {

// The I420 picture that a composition draws on. Whatever leaves it is cut off.
class CCanvas {
public:
    // A fresh picture with undefined contents, in a block of the frame's pool. -1: no memory.
    int Create(MediaFrame& frame, int width, int height);

    void Fill(const LayoutRect& rect, const YuvColor& color);
    // Scales the part `source` of an I420 picture to the size of `target`, which must lie on the
    // canvas.
    void Draw(const MediaFrame& picture, const LayoutRect& source, const LayoutRect& target);
    void Blend(const Overlay& overlay, int left, int top);

    int Width() const { return m_frame->format.width; }
    int Height() const { return m_frame->format.height; }
    LayoutRect Area() const { return {0, 0, Height(), Width()}; }

private:
    MediaFrame* m_frame = nullptr;
};

}  // namespace AVE
