#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/video/picture.h"

namespace AVE {

// In pixels; bottom and right are the first outside.
struct LayoutRect {
    int32_t top = 0;
    int32_t left = 0;
    int32_t bottom = 0;
    int32_t right = 0;

    int32_t Width() const { return right - left; }
    int32_t Height() const { return bottom - top; }
    bool IsEmpty() const { return Width() < 1 || Height() < 1; }
    bool operator==(const LayoutRect&) const = default;
};

struct YuvColor {
    uint8_t y = 0;
    uint8_t u = 128;
    uint8_t v = 128;
    bool operator==(const YuvColor&) const = default;
};
YuvColor LimitedRangeYuv(uint8_t red, uint8_t green, uint8_t blue);  // black is 16
YuvColor FullRangeYuv(uint8_t red, uint8_t green, uint8_t blue);     // black is 0

// An I420 picture that covers what is below it as far as its alpha says.
struct Overlay {
    MediaFrame picture;
    std::vector<uint8_t> alpha;  // a byte a pixel, rows without gaps

    int32_t Width() const { return picture.format.width; }
    int32_t Height() const { return picture.format.height; }
};
// From rows of R, G, B, A without gaps. Null: no such size, or no memory.
std::shared_ptr<const Overlay> MakeOverlay(const uint8_t* rgba, int width, int height);
std::shared_ptr<const Overlay> ScaleOverlay(const Overlay& from, int width, int height);

enum class FitMode {
    kCrop = 0,   // fills the rectangle; what is too much of the picture is cut off
    kWhole = 1,  // shows the whole picture, between black bars
};

// The part of a picture that is shown, and where in the rectangle.
struct PictureFit {
    LayoutRect source;
    LayoutRect target;  // empty when nothing of the picture is left
};
// Keeps the proportions as near as even sizes allow. All sizes are above 0.
PictureFit FitPicture(FitMode mode, int width, int height, int rectWidth, int rectHeight);

}  // namespace AVE
