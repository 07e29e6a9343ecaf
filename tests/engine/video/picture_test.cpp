#include "engine/video/picture.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace AVE;

TEST(Picture, LaysOutItsPlanesWithoutGaps) {
    struct {
        int32_t codec, width, height, planes, bytes;
    } cases[] = {
        {kPictureI420, 5, 3, 3, 15 + 2 * 3 * 2},
        {kPictureNv12, 5, 3, 2, 15 + 6 * 2},
        {kPictureYuy2, 5, 3, 1, 36},
        {kPictureRgb24, 5, 3, 1, 45},
        {kPictureI420, 0, 3, 0, 0},
        {kPictureI420, 5, kMaxPictureSide + 1, 0, 0},
        {kCodecH264, 5, 3, 0, 0},
    };
    for (const auto& c : cases) {
        const PictureLayout layout = LayOutPicture(c.codec, c.width, c.height);
        EXPECT_EQ(layout.planes, c.planes) << c.codec;
        EXPECT_EQ(layout.bytes, c.bytes) << c.codec;
    }
}

TEST(Picture, IsAllocatedOnceAndSharedByItsCopies) {
    MediaFrame frame(CDataBlockPool::Create());
    ASSERT_EQ(AllocPicture(frame, kPictureI420, 6, 4), 0);
    for (int i = 0; i < 3; ++i) std::memset(frame.planes[i].data, i + 1, frame.planes[i].length);

    MediaFrame copy(frame.blockPool);
    copy.CopyFrom(&frame);
    frame.Reset();
    EXPECT_EQ(copy.planes[1].data, copy.planes[0].data + 24);
    EXPECT_EQ(copy.planes[2].data[5], 3);
    EXPECT_EQ(copy.format.strides[1], 3);
}
