/*
 * Fills rectangles, scales pictures and blends overlays straight into the planes of one I420
 * picture, leaving the work on pixels to libyuv. Positions are given in luma pixels and turned
 * into plane addresses by PixelOf. Nothing is buffered, so a later call covers what an earlier one
 * drew, and the order of calls is the order of the layers.
 */
#include "engine/modules/vmix/canvas.h"

#include <libyuv.h>

#include <algorithm>

namespace AVE {
namespace {

// Chroma planes have half the resolution both ways: luma pixel (6, 4) is chroma sample (3, 2). Odd
// positions round down, which is why callers prefer even ones.
uint8_t* PixelOf(const MediaFrame& picture, int plane, int left, int top) {
    const int shift = plane == 0 ? 0 : 1;
    return picture.planes[plane].data + (top >> shift) * picture.format.strides[plane] +
           (left >> shift);
}

}  // namespace

uint8_t* CCanvas::At(int plane, int left, int top) const {
    return PixelOf(m_picture, plane, left, top);
}

void CCanvas::Fill(const LayoutRect& rect, const YuvColor& color) {
    if (rect.IsEmpty()) return;
    // I420Rect adds the rectangle's offset itself, so it gets the planes' origins.
    const int32_t* strides = m_picture.format.strides;
    libyuv::I420Rect(At(0, 0, 0), strides[0], At(1, 0, 0), strides[1], At(2, 0, 0), strides[2],
                     rect.left, rect.top, rect.Width(), rect.Height(), color.y, color.u, color.v);
}

void CCanvas::Draw(const MediaFrame& picture, const LayoutRect& source, const LayoutRect& target) {
    if (source.IsEmpty() || target.IsEmpty()) return;
    const auto from = [&](int plane) { return PixelOf(picture, plane, source.left, source.top); };
    const auto to = [&](int plane) { return At(plane, target.left, target.top); };
    const int32_t* fromStrides = picture.format.strides;
    const int32_t* strides = m_picture.format.strides;
    // Averages where it shrinks a lot, interpolates elsewhere, copies what has its size already.
    libyuv::I420Scale(from(0), fromStrides[0], from(1), fromStrides[1], from(2), fromStrides[2],
                      source.Width(), source.Height(), to(0), strides[0], to(1), strides[1], to(2),
                      strides[2], target.Width(), target.Height(), libyuv::kFilterBox);
}

void CCanvas::Blend(const Overlay& overlay, int left, int top, const LayoutRect& area) {
    // Only the right and bottom are cut: 200 pixels at left 1200 in an area that ends at 1280
    // leave 80. A negative left or top draws nothing at all.
    const int width = std::min(overlay.Width(), area.right - left);
    const int height = std::min(overlay.Height(), area.bottom - top);
    if (left < 0 || top < 0 || width < 1 || height < 1) return;
    const auto& planes = overlay.picture.planes;
    const int32_t* from = overlay.picture.format.strides;
    const int32_t* strides = m_picture.format.strides;
    uint8_t* const y = At(0, left, top);
    uint8_t* const u = At(1, left, top);
    uint8_t* const v = At(2, left, top);
    // The canvas is both the background and the result. The alpha stride stays the overlay's full
    // width even when fewer columns are drawn.
    libyuv::I420Blend(planes[0].data, from[0], planes[1].data, from[1], planes[2].data, from[2], y,
                      strides[0], u, strides[1], v, strides[2], overlay.alpha.data(),
                      overlay.Width(), y, strides[0], u, strides[1], v, strides[2], width, height);
}

}  // namespace AVE
