/*
 * Turns a pair of picture formats into one libyuv call. Config looks the pair up in a table and
 * keeps the row with both formats, and Convert then hands the planes of each frame to that row's
 * function, so a Config that succeeded has to come first. ConvertToBt601 stands apart and keeps no
 * state: it takes an I420 picture through ARGB, strip by strip, to change its colour matrix.
 */
#include "engine/codec/video/color_space_converter.h"

#include <libyuv.h>

#include <algorithm>
#include <tuple>
#include <vector>

#include "engine/video/picture.h"

namespace AVE {

// A row of the table. Images go in as arrays of planes and strides, so that functions for one, two
// or three planes fit the same pointer type.
struct PictureConversion {
    struct Image {
        uint8_t* const* planes;
        const int32_t* strides;
    };
    int32_t source;
    int32_t target;
    int (*run)(const Image& from, const Image& to, int width, int height);
};

namespace {

using Image = PictureConversion::Image;

// Builds one flat argument list: the indices 0 and 1 give planes[0], strides[0], planes[1],
// strides[1].
template <size_t... I>
auto PlanesAndStrides(const Image& image, std::index_sequence<I...>) {
    return std::tuple_cat(std::tuple(image.planes[I], image.strides[I])...);
}

// One of libyuv's functions. They all take the source's planes, each with its stride, then the
// target's, then the size.
template <auto Function, size_t SourcePlanes, size_t TargetPlanes>
int Run(const Image& from, const Image& to, int width, int height) {
    // The numbers of planes are fixed at compile time, and a row whose numbers don't fit the
    // function's parameters won't compile. I420ToNV12 with 3 and 2 gets 6 + 4 + 2 = 12 arguments.
    return std::apply(
        Function, std::tuple_cat(PlanesAndStrides(from, std::make_index_sequence<SourcePlanes>()),
                                 PlanesAndStrides(to, std::make_index_sequence<TargetPlanes>()),
                                 std::tuple(width, height)));
}

// Config takes the first row that matches, and a pair without a row is refused. ARGBCopy serves
// ABGR as well, since a plain copy of 4 bytes a pixel doesn't depend on their order.
constexpr PictureConversion kConversions[] = {
    {kPictureI420, kPictureI420, Run<libyuv::I420Copy, 3, 3>},
    {kPictureI420, kPictureRgb24, Run<libyuv::I420ToRGB24, 3, 1>},
    {kPictureI420, kPictureArgb, Run<libyuv::I420ToARGB, 3, 1>},
    {kPictureI420, kPictureAbgr, Run<libyuv::I420ToABGR, 3, 1>},
    {kPictureI420, kPictureYuy2, Run<libyuv::I420ToYUY2, 3, 1>},
    {kPictureI420, kPictureNv12, Run<libyuv::I420ToNV12, 3, 2>},
    {kPictureI420, kPictureNv21, Run<libyuv::I420ToNV21, 3, 2>},
    {kPictureRgb24, kPictureI420, Run<libyuv::RGB24ToI420, 1, 3>},
    // libyuv's RAW is R, G, B: so this one turns the order round.
    {kPictureRgb24, kPictureAbgr, Run<libyuv::RAWToARGB, 1, 1>},
    {kPictureArgb, kPictureI420, Run<libyuv::ARGBToI420, 1, 3>},
    {kPictureArgb, kPictureArgb, Run<libyuv::ARGBCopy, 1, 1>},
    {kPictureArgb, kPictureAbgr, Run<libyuv::ARGBToABGR, 1, 1>},
    {kPictureArgb, kPictureNv12, Run<libyuv::ARGBToNV12, 1, 2>},
    {kPictureArgb, kPictureNv21, Run<libyuv::ARGBToNV21, 1, 2>},
    {kPictureAbgr, kPictureI420, Run<libyuv::ABGRToI420, 1, 3>},
    {kPictureAbgr, kPictureArgb, Run<libyuv::ABGRToARGB, 1, 1>},
    {kPictureAbgr, kPictureAbgr, Run<libyuv::ARGBCopy, 1, 1>},
    {kPictureAbgr, kPictureNv12, Run<libyuv::ABGRToNV12, 1, 2>},
    {kPictureAbgr, kPictureNv21, Run<libyuv::ABGRToNV21, 1, 2>},
    {kPictureBgra, kPictureI420, Run<libyuv::BGRAToI420, 1, 3>},
    {kPictureBgra, kPictureArgb, Run<libyuv::BGRAToARGB, 1, 1>},
    {kPictureRgba, kPictureI420, Run<libyuv::RGBAToI420, 1, 3>},
    {kPictureRgba, kPictureArgb, Run<libyuv::RGBAToARGB, 1, 1>},
    {kPictureYuy2, kPictureI420, Run<libyuv::YUY2ToI420, 1, 3>},
    {kPictureYuy2, kPictureArgb, Run<libyuv::YUY2ToARGB, 1, 1>},
    {kPictureNv12, kPictureI420, Run<libyuv::NV12ToI420, 2, 3>},
    {kPictureNv12, kPictureArgb, Run<libyuv::NV12ToARGB, 2, 1>},
    {kPictureNv12, kPictureAbgr, Run<libyuv::NV12ToABGR, 2, 1>},
    {kPictureNv12, kPictureNv12, Run<libyuv::NV12Copy, 2, 2>},
    {kPictureNv21, kPictureI420, Run<libyuv::NV21ToI420, 2, 3>},
    {kPictureNv21, kPictureArgb, Run<libyuv::NV21ToARGB, 2, 1>},
    {kPictureI422, kPictureI420, Run<libyuv::I422ToI420, 3, 3>},
    {kPictureI422, kPictureArgb, Run<libyuv::I422ToARGB, 3, 1>},
    {kPictureI422, kPictureAbgr, Run<libyuv::I422ToABGR, 3, 1>},
    {kPictureUyvy, kPictureArgb, Run<libyuv::UYVYToARGB, 1, 1>},
};

bool IsPicture(const MediaFormat& format) {
    return LayOutPicture(format.codec, format.width, format.height).planes > 0;
}

}  // namespace

int CColorSpaceConverter::Config(const MediaFormat& source, const MediaFormat& target) {
    // Returns before any member changes, so an earlier configuration stays in force.
    if (!IsPicture(source) || !IsPicture(target)) return -1;
    const auto* found = std::ranges::find_if(kConversions, [&](const PictureConversion& c) {
        return c.source == source.codec && c.target == target.codec;
    });
    // A conversion gets a single width and height for both pictures, so the sizes have to be
    // equal.
    const bool possible = found != std::end(kConversions) && source.width == target.width &&
                          source.height == target.height;
    // A failure here also drops the former conversion; otherwise Convert would run it with the
    // strides of the new formats. The pointer stays valid because the table is static.
    m_conversion = possible ? found : nullptr;
    m_source = source;
    m_target = target;
    return possible ? 0 : -1;
}

int CColorSpaceConverter::Convert(const MediaFrame& source, MediaFrame& target) const {
    if (!m_conversion) return -1;
    // Only the planes come from the frames. Strides and size are those given to Config, so frames
    // laid out differently need another Config first. Run reads just the planes that its row
    // counts, whatever the other entries hold.
    uint8_t* const from[] = {source.planes[0].data, source.planes[1].data, source.planes[2].data};
    uint8_t* const to[] = {target.planes[0].data, target.planes[1].data, target.planes[2].data};
    return m_conversion->run({from, m_source.strides}, {to, m_target.strides}, m_target.width,
                             m_target.height);
}

// Decodes to RGB with the matrix of the source and encodes again with ARGBToI420, which writes
// BT.601 in limited range.
int ConvertToBt601(const MediaFrame& source, MediaFrame& target) {
    const int width = source.format.width;
    const int height = source.format.height;
    if (AllocPicture(target, kPictureI420, width, height) != 0) return -1;
    // Whatever is neither BT.709 nor BT.2020 is read as BT.601.
    const auto* matrix = source.format.matrix == ColorMatrix::kBt709 ? &libyuv::kYuvH709Constants
                         : source.format.matrix == ColorMatrix::kBt2020
                             ? &libyuv::kYuv2020Constants
                             : &libyuv::kYuvI601Constants;
    // Has to be even: a row of chroma covers two rows of luma, and a strip that began on an odd
    // row would split one. A height of 100 gives strips at 0, 32, 64 and 96, the last with 4 rows.
    constexpr int kRows = 32;  // at a time, so that they stay in the processor's cache
    // One strip of ARGB, used again for each: 1280 pixels across take 1280 * 4 * 32 = 163840
    // bytes.
    std::vector<uint8_t> rgb(static_cast<size_t>(width) * 4 * kRows);
    const int32_t* from = source.format.strides;
    const int32_t* to = target.format.strides;
    for (int top = 0; top < height; top += kRows) {
        const int rows = std::min(kRows, height - top);
        // The start of the strip in a plane. The strip at row 96 begins at row 48 of the chroma
        // planes. The product is taken in ptrdiff_t so that it can't overflow an int in large
        // pictures.
        const auto at = [&](const MediaFrame& frame, int plane) {
            const int row = plane == 0 ? top : top / 2;
            return frame.planes[plane].data + ptrdiff_t{row} * frame.format.strides[plane];
        };
        libyuv::I420ToARGBMatrix(at(source, 0), from[0], at(source, 1), from[1], at(source, 2),
                                 from[2], rgb.data(), width * 4, matrix, width, rows);
        libyuv::ARGBToI420(rgb.data(), width * 4, at(target, 0), to[0], at(target, 1), to[1],
                           at(target, 2), to[2], width, rows);
    }
    return 0;
}

}  // namespace AVE
