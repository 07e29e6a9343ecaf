/*
 * Prepares what is drawn on a canvas: colours in YUV, overlays with their alpha, and the
 * rectangles that fit a picture into a window. Overlays are built completely, then handed out as
 * const, so a change of size makes a new one and leaves the source as it was. FitPicture only
 * calculates; it touches no pixels.
 */
#include "engine/modules/vmix/drawing.h"

#include <libyuv.h>

#include <algorithm>
#include <tuple>
#include <utility>

namespace AVE {
namespace {

// The picture gets a block pool of its own before AllocPicture is called. Null when that call
// fails.
std::shared_ptr<Overlay> NewOverlay(int width, int height) {
    auto overlay = std::make_shared<Overlay>();
    overlay->picture.blockPool = CDataBlockPool::Create();
    if (AllocPicture(overlay->picture, kPictureI420, width, height) != 0) return nullptr;
    // In size_t, as the product of two ints could overflow.
    overlay->alpha.resize(static_cast<size_t>(width) * height);
    return overlay;
}

// Begin and end of what is a / b long, in the middle of `room`. Both are even where the room is, as
// chroma has half the resolution.
std::pair<int, int> Centre(int room, int64_t a, int64_t b) {
    // Rounds a / b to the nearest even number in whole numbers: 691200 / 640 is 1080, and (691200
    // + 640) / 1280 * 2 gives 1080 too. Below 1 it becomes 0, which makes the range empty.
    const int nearestEven = static_cast<int>((a + b) / (2 * b)) * 2;
    const int length = std::min(nearestEven, room);
    // Rounding down to even may put the range one pixel off the middle: length 362 in 640 begins
    // at 138, not 139.
    const int begin = (room - length) / 2 & ~1;
    return {begin, begin + length};
}

}  // namespace

YuvColor LimitedRangeYuv(uint8_t red, uint8_t green, uint8_t blue) {
    return {static_cast<uint8_t>(0.257 * red + 0.504 * green + 0.098 * blue + 16),
            static_cast<uint8_t>(-0.148 * red - 0.291 * green + 0.439 * blue + 128),
            static_cast<uint8_t>(0.439 * red - 0.368 * green - 0.071 * blue + 128)};
}

// The casts cut off the fraction, which also keeps the extremes within a byte: pure red has a V of
// 255.5, stored as 255.
YuvColor FullRangeYuv(uint8_t red, uint8_t green, uint8_t blue) {
    return {static_cast<uint8_t>(0.299 * red + 0.587 * green + 0.114 * blue),
            static_cast<uint8_t>(-0.169 * red - 0.331 * green + 0.5 * blue + 128),
            static_cast<uint8_t>(0.5 * red - 0.419 * green - 0.081 * blue + 128)};
}

std::shared_ptr<const Overlay> MakeOverlay(const uint8_t* rgba, int width, int height) {
    auto overlay = NewOverlay(width, height);
    if (!overlay) return nullptr;
    const auto& planes = overlay->picture.planes;
    const int32_t* strides = overlay->picture.format.strides;
    // libyuv names formats by the 32-bit number, from its high byte down.
    libyuv::ABGRToI420(rgba, width * 4, planes[0].data, strides[0], planes[1].data, strides[1],
                       planes[2].data, strides[2], width, height);
    // I420 has no room for alpha, so it is kept in a plane of its own, with the width as its
    // stride.
    libyuv::ARGBExtractAlpha(rgba, width * 4, overlay->alpha.data(), width, width, height);
    return overlay;
}

std::shared_ptr<const Overlay> ScaleOverlay(const Overlay& from, int width, int height) {
    auto overlay = NewOverlay(width, height);
    if (!overlay) return nullptr;
    const auto& source = from.picture.planes;
    const int32_t* sourceStrides = from.picture.format.strides;
    const auto& planes = overlay->picture.planes;
    const int32_t* strides = overlay->picture.format.strides;
    libyuv::I420Scale(source[0].data, sourceStrides[0], source[1].data, sourceStrides[1],
                      source[2].data, sourceStrides[2], from.Width(), from.Height(), planes[0].data,
                      strides[0], planes[1].data, strides[1], planes[2].data, strides[2], width,
                      height, libyuv::kFilterBox);
    // Alpha is scaled with the same filter as the picture, so that the edges of both still match.
    libyuv::ScalePlane(from.alpha.data(), from.Width(), from.Width(), from.Height(),
                       overlay->alpha.data(), width, width, height, libyuv::kFilterBox);
    return overlay;
}

PictureFit FitPicture(FitMode mode, int width, int height, int rectWidth, int rectHeight) {
    PictureFit fit{{0, 0, height, width}, {0, 0, rectHeight, rectWidth}};
    const int64_t w = width;
    const int64_t h = height;
    // Compares the proportions by cross-multiplying in 64 bits, without division. A picture of
    // 1920x1080 is wider than a square of 640: cropping shows its columns 420 to 1500, while
    // showing it whole fills rows 140 to 500 of the square.
    const bool isWider = rectHeight * w > rectWidth * h;
    if (mode == FitMode::kCrop && isWider)
        std::tie(fit.source.left, fit.source.right) = Centre(width, rectWidth * h, rectHeight);
    else if (mode == FitMode::kCrop)
        std::tie(fit.source.top, fit.source.bottom) = Centre(height, rectHeight * w, rectWidth);
    else if (isWider)
        std::tie(fit.target.top, fit.target.bottom) = Centre(rectHeight, rectWidth * h, w);
    else
        std::tie(fit.target.left, fit.target.right) = Centre(rectWidth, rectHeight * w, h);
    return fit;
}

}  // namespace AVE
