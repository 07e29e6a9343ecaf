#include <gtest/gtest.h>

#include "engine/video/bit_writer.h"
#include "engine/video/h264_parser.h"
#include "engine/video/h265_parser.h"
#include "engine/video/nal_units.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Concat(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const auto& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

const Bytes kStart4 = {0, 0, 0, 1};
const Bytes kStart3 = {0, 0, 1};

struct Crop {
    int left, right, top, bottom;
};

Bytes BaselineSps(int id, int widthMbs, int heightMbs, const Crop* crop) {
    BitWriter w;
    w.Bits(8, 0x67).Bits(8, 66).Bits(8, 0).Bits(8, 30).Ue(id);
    w.Ue(0).Ue(2).Ue(1).Bits(1, 0).Ue(widthMbs - 1).Ue(heightMbs - 1).Bits(1, 1).Bits(1, 1);
    w.Bits(1, crop != nullptr);
    if (crop) w.Ue(crop->left).Ue(crop->right).Ue(crop->top).Ue(crop->bottom);
    w.Bits(1, 0);
    return Concat({kStart4, w.Bytes()});
}

NaluResult Parse(H264Parser& parser, const Bytes& sps, int* id) {
    parser.SetInput(sps.data(), int64_t(sps.size()));
    H264Nalu nalu;
    EXPECT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Ok);
    EXPECT_EQ(nalu.nal_unit_type, 7);
    return parser.ParseSps(id);
}

TEST(NalBitReader, RemovesEmulationPrevention) {
    struct {
        const char* what;
        Bytes in;
        std::vector<int> out;
    } cases[] = {{"inside and at the end", {0, 0, 3, 1, 0, 0, 3}, {0, 0, 1, 0, 0}},
                 {"alone", {0, 0, 3}, {0, 0}},
                 {"a 3 that protects nothing stays", {0, 3, 0, 0, 3, 3}, {0, 3, 0, 0, 3}}};
    for (const auto& c : cases) {
        NalBitReader reader;
        ASSERT_TRUE(reader.Init(c.in.data(), int64_t(c.in.size())));
        std::vector<int> out;
        for (int byte; reader.ReadBits(8, &byte);) out.push_back(byte);
        EXPECT_EQ(out, c.out) << c.what;
    }
}

TEST(NalBitReader, ExpGolombCodesAreBounded) {
    struct {
        int zeros;
        uint32_t rest;
        bool ok;
        int value;
    } cases[] = {{0, 0, true, 0},
                 {20, 5, true, (1 << 20) - 1 + 5},
                 {31, 0, true, 0x7FFFFFFF},
                 {31, 1, false, 0},
                 {32, 0, false, 0}};
    for (const auto& c : cases) {
        const Bytes bytes = BitWriter().Bits(c.zeros, 0).Bits(1, 1).Bits(c.zeros, c.rest).Bytes();
        NalBitReader reader;
        ASSERT_TRUE(reader.Init(bytes.data(), int64_t(bytes.size())));
        int value = 0;
        EXPECT_EQ(reader.ReadUe(&value), c.ok) << c.zeros;
        EXPECT_TRUE(!c.ok || value == c.value) << c.zeros;
    }
}

TEST(H264Parser, WalksUnitsBehindBothStartCodes) {
    const Bytes frame =
        Concat({{9, 9}, kStart4, {0x67, 1}, kStart4, kStart3, {0x68}, kStart4, {0xE5, 1}});
    H264Parser parser;
    parser.SetInput(frame.data(), int64_t(frame.size()));
    H264Nalu nalu;
    EXPECT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Ok);
    EXPECT_EQ(nalu.nal_unit_type, 7);
    EXPECT_EQ(nalu.size, 2);
    EXPECT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Empty);
    EXPECT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Ok);
    EXPECT_EQ(nalu.nal_unit_type, 8);
    EXPECT_EQ(nalu.size, 1);
    EXPECT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Invalid) << "forbidden bit";
    EXPECT_EQ(parser.ReadNextNalu(&nalu), NaluResult::EndOfStream);
}

TEST(H264Parser, TellsTheVisiblePicture) {
    struct {
        const char* what;
        int width, height;
        Crop crop;
        std::optional<std::pair<int, int>> visible;
    } cases[] = {{"1080 lines in 68 rows of blocks", 120, 68, {0, 0, 0, 4}, {{1920, 1080}}},
                 {"crop beyond the picture", 2, 2, {20, 0, 0, 0}, {}},
                 {"crop of everything", 2, 2, {8, 8, 0, 0}, {}}};
    for (const auto& c : cases) {
        H264Parser parser;
        int id = -1;
        ASSERT_EQ(Parse(parser, BaselineSps(3, c.width, c.height, &c.crop), &id), NaluResult::Ok);
        ASSERT_EQ(id, 3);
        const auto rect = H264Parser::GetVisibleRect(*parser.GetSps(3));
        ASSERT_EQ(rect.has_value(), c.visible.has_value()) << c.what;
        if (!rect) continue;
        EXPECT_EQ(std::pair(rect->width, rect->height), *c.visible) << c.what;
    }
}

TEST(H264Parser, ABrokenSpsChangesNothing) {
    H264Parser parser;
    int id = -1;
    ASSERT_EQ(Parse(parser, BaselineSps(0, 40, 30, nullptr), &id), NaluResult::Ok);

    Bytes cut = BaselineSps(0, 80, 60, nullptr);
    cut.erase(cut.end() - 3, cut.end());
    EXPECT_EQ(Parse(parser, cut, &id), NaluResult::Invalid);
    EXPECT_EQ(H264Parser::GetVisibleRect(*parser.GetSps(0))->width, 640);

    EXPECT_EQ(Parse(parser, BaselineSps(32, 40, 30, nullptr), &id), NaluResult::Invalid);
    EXPECT_EQ(parser.GetSps(32), nullptr);
}

// As x264 writes it: High profile, 1280x720, with timing and bitstream restriction.
TEST(H264Parser, ReadsAnEncodersSps) {
    const Bytes sps = Concat(
        {kStart4, {0x67, 0x64, 0x00, 0x1f, 0xac, 0xd9, 0x40, 0x50, 0x05, 0xbb, 0x01, 0x10, 0x00,
                   0x00, 0x03, 0x00, 0x10, 0x00, 0x00, 0x03, 0x03, 0x20, 0xf1, 0x83, 0x19, 0x60}});
    H264Parser parser;
    int id = -1;
    ASSERT_EQ(Parse(parser, sps, &id), NaluResult::Ok);
    const H264Sps& parsed = *parser.GetSps(id);
    const auto rect = H264Parser::GetVisibleRect(parsed);
    EXPECT_EQ(std::pair(rect->width, rect->height), std::pair(1280, 720));
    EXPECT_EQ(parsed.time_scale, 50u * parsed.num_units_in_tick);
    EXPECT_TRUE(parsed.bitstream_restriction_flag);
}

// A decoder buffer of 1 picture for 4 reference frames, and an end in the middle of that advice.
// Decoders play such streams.
TEST(H264Parser, WrongAdviceForPlayersCostsNoPicture) {
    const Bytes sps =
        Concat({kStart4, {0x67, 0x64, 0x00, 0x0c, 0xac, 0xb2, 0x82, 0x83, 0x3f, 0x3e, 0x02, 0x20,
                          0x00, 0x00, 0x03, 0x00, 0x20, 0x00, 0x00, 0x06, 0x41, 0xe2, 0x85, 0x54}});
    for (const Bytes& wrong : {sps, Bytes(sps.begin(), sps.end() - 6)}) {
        H264Parser parser;
        int id = -1;
        ASSERT_EQ(Parse(parser, wrong, &id), NaluResult::Ok);
        EXPECT_EQ(H264Parser::GetVisibleRect(*parser.GetSps(id))->height, 180);
    }
}

TEST(H264Parser, ScalingListsFallBack) {
    // The first 4x4 list is sent as the default one, the second is flat 8, all others are absent.
    BitWriter w;
    w.Bits(8, 0x67).Bits(8, 100).Bits(8, 0).Bits(8, 30).Ue(0).Ue(1).Ue(0).Ue(0).Bits(1, 0);
    w.Bits(1, 1);
    w.Bits(1, 1).Ue(16);                       // delta -8: use the default
    w.Bits(1, 1).Ue(0).Ue(16);                 // delta 0, then -8: the rest repeats 8
    for (int i = 2; i < 8; ++i) w.Bits(1, 0);  // absent
    w.Ue(0).Ue(2).Ue(1).Bits(1, 0).Ue(9).Ue(9).Bits(1, 1).Bits(1, 1).Bits(1, 0).Bits(1, 0);
    H264Parser parser;
    int id = -1;
    ASSERT_EQ(Parse(parser, Concat({kStart4, w.Bytes()}), &id), NaluResult::Ok);
    const auto& lists = parser.GetSps(0)->scaling_list4x4;
    EXPECT_EQ(lists[0][15], 42);
    EXPECT_EQ(lists[1][15], 8);
    EXPECT_EQ(lists[2], lists[1]);
    EXPECT_EQ(lists[3][15], 34) << "the first inter list falls back to its default";
    EXPECT_EQ(parser.GetSps(0)->scaling_list8x8[1][63], 35);
}

Bytes H265SpsUnit(int subLayersMinus1, int profileIdc, uint32_t compatibility) {
    BitWriter w;
    w.Bits(16, 33 << 9 | 1).Bits(4, 0).Bits(3, subLayersMinus1).Bits(1, 1);
    w.Bits(2, 0).Bits(1, 0).Bits(5, profileIdc).Bits(32, compatibility);
    w.Bits(4, 9).Bits(22, 0x155555).Bits(22, 0x155555).Bits(8, 120);
    w.Ue(0).Ue(1).Ue(1920).Ue(1088);
    return Concat({kStart4, w.Bytes()});
}

TEST(H265Parser, ReadsProfileAndCodedSize) {
    H265Parser parser;
    H265Nalu nalu;
    int id = -1;
    const Bytes sps = H265SpsUnit(0, 0, 0x20000000);
    parser.SetInput(sps.data(), int64_t(sps.size()));
    ASSERT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Ok);
    EXPECT_EQ(nalu.nal_unit_type, 33);
    ASSERT_EQ(parser.ParseSps(&id), NaluResult::Ok);
    EXPECT_EQ(parser.GetSps(id)->profile_tier_level.general.profile_idc, 2);
    EXPECT_EQ(parser.GetSps(id)->pic_width_in_luma_samples, 1920);
    EXPECT_EQ(parser.GetSps(id)->pic_height_in_luma_samples, 1088);

    const Bytes tooManyLayers = H265SpsUnit(7, 1, 0);
    parser.SetInput(tooManyLayers.data(), int64_t(tooManyLayers.size()));
    ASSERT_EQ(parser.ReadNextNalu(&nalu), NaluResult::Ok);
    EXPECT_EQ(parser.ParseSps(&id), NaluResult::Unsupported);
}

TEST(NalUnits, NeverLeaveTheFrame) {
    struct {
        const char* what;
        Bytes frame;
        std::vector<size_t> sizes;
    } cases[] = {{"two units", {0, 0, 0, 1, 7, 0, 0, 0, 2, 8, 8}, {1, 2}},
                 {"length 0 ends the walk", {0, 0, 0, 1, 7, 0, 0, 0, 0, 0, 0, 0, 1, 5}, {1}},
                 {"length beyond the frame", {0, 0, 0, 1, 7, 0, 0, 0, 3, 8, 8}, {1}},
                 {"huge length", {0xFF, 0xFF, 0xFF, 0xFF, 7}, {}},
                 {"half a length", {0, 0, 0}, {}}};
    for (const auto& c : cases) {
        std::vector<size_t> sizes;
        for (const auto nalu : AVE::NalUnits(c.frame)) sizes.push_back(nalu.size());
        EXPECT_EQ(sizes, c.sizes) << c.what;
    }
}

}  // namespace
