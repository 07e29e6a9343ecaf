/*
 * Works out how the planes of a raw picture follow one another and sets up frames accordingly.
 * AllocPicture takes strides, rows and total size from LayOutPicture, so memory and format agree.
 * A layout with 0 planes is the sign of failure between them.
 */
#include "engine/video/picture.h"

namespace AVE {
namespace {

constexpr int32_t kSpareBytes = 64;

}  // namespace

PictureLayout LayOutPicture(int32_t codec, int32_t width, int32_t height) {
    if (width < 1 || height < 1 || width > kMaxPictureSide || height > kMaxPictureSide) return {};
    const int32_t halfWidth = (width + 1) / 2;
    const int32_t halfHeight = (height + 1) / 2;
    PictureLayout layout;
    switch (codec) {
        case kPictureI420:
            layout = {3, {width, halfWidth, halfWidth}, {height, halfHeight, halfHeight}};
            break;
        case kPictureI422:
            layout = {3, {width, halfWidth, halfWidth}, {height, height, height}};
            break;
        case kPictureNv12:
        case kPictureNv21:
            // Two chroma samples share each place in the row, so an odd width is rounded up to a
            // pair: 5 x 3 gives rows of 5 and 6 bytes, 15 + 12 = 27 in all.
            layout = {2, {width, halfWidth * 2}, {height, halfHeight}};
            break;
        case kPictureYuy2:
        case kPictureUyvy:
            layout = {1, {halfWidth * 4}, {height}};
            break;
        case kPictureRgb24:
            layout = {1, {width * 3}, {height}};
            break;
        case kPictureArgb:
        case kPictureAbgr:
        case kPictureBgra:
        case kPictureRgba:
            layout = {1, {width * 4}, {height}};
            break;
        default:
            return {};
    }
    // The side limit keeps this within 32 bits: 16384 x 16384 at 4 bytes is 2^30, with room for
    // the spare bytes.
    for (int i = 0; i < layout.planes; ++i) layout.bytes += layout.strides[i] * layout.rows[i];
    return layout;
}

int AllocPicture(MediaFrame& frame, int32_t codec, int32_t width, int32_t height) {
    const PictureLayout layout = LayOutPicture(codec, width, height);
    if (layout.planes == 0 || frame.AllocBuffer(layout.bytes + kSpareBytes) != 0) return -1;
    int32_t offset = 0;
    for (int i = 0; i < layout.planes; ++i) {
        const int32_t length = layout.strides[i] * layout.rows[i];
        // The spare bytes lie behind the last plane and are in no plane's length.
        frame.planes[i] = {frame.blocks[0]->Data() + offset, length, offset};
        // A copy takes over each plane that has a block of its own.
        frame.blocks[i] = frame.blocks[0];
        offset += length;
    }
    frame.format.SetVideo(codec, width, height, layout.strides.data(), layout.planes);
    frame.flags |= kFrameFormat;
    return 0;
}

}  // namespace AVE
