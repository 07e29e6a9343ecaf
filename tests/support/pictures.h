// Raw pictures for tests of what encodes, decodes and mixes them.
#pragma once

#include <array>
#include <cmath>
#include <cstring>
#include <ostream>

#include "engine/video/picture.h"

namespace test {

struct Yuv {
    int y = 0;
    int u = 128;
    int v = 128;

    friend std::ostream& operator<<(std::ostream& out, const Yuv& c) {
        return out << c.y << "/" << c.u << "/" << c.v;
    }
};
inline bool Near(const Yuv& a, const Yuv& b, int tolerance = 3) {
    return std::abs(a.y - b.y) <= tolerance && std::abs(a.u - b.u) <= tolerance &&
           std::abs(a.v - b.v) <= tolerance;
}

inline constexpr Yuv kRed{81, 90, 240};
inline constexpr Yuv kGreen{145, 54, 34};
inline constexpr Yuv kBlue{41, 240, 110};
inline constexpr Yuv kWhite{235, 128, 128};
inline constexpr Yuv kBlack{16, 128, 128};

// An I420 picture of one colour, with its own memory pool.
inline AVE::MediaFrame MakePicture(int width, int height, const Yuv& color) {
    AVE::MediaFrame frame(AVE::CDataBlockPool::Create());
    if (AVE::AllocPicture(frame, AVE::kPictureI420, width, height) != 0) return frame;
    const std::array values{color.y, color.u, color.v};
    for (int i = 0; i < 3; ++i)
        std::memset(frame.planes[i].data, values[i], size_t(frame.planes[i].length));
    return frame;
}

// The pixel of an I420 picture. `format` is for frames that come without one.
inline Yuv PixelAt(const AVE::MediaFrame& frame, const AVE::MediaFormat& format, int x, int y) {
    const auto at = [&](int plane, int px, int py) -> int {
        return frame.planes[plane].data[py * format.strides[plane] + px];
    };
    return {at(0, x, y), at(1, x / 2, y / 2), at(2, x / 2, y / 2)};
}
inline Yuv PixelAt(const AVE::MediaFrame& frame, int x, int y) {
    return PixelAt(frame, frame.format, x, y);
}

}  // namespace test
