/*
 * Checks the configuration records that CAvcConfig and CHevcConfig build from parameter sets
 * inside frames, when they report a change, and that SilentFrame gives MP3 that decodes. The AVC
 * units are written by hand, the HEVC ones come from an encoded clip, and Frame puts either behind
 * four-byte lengths.
 */
#include <gtest/gtest.h>

#include "engine/record/avc_config.h"
#include "engine/record/clip.h"
#include "engine/record/hevc_config.h"
#include "engine/record/silent_audio.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes Frame(std::initializer_list<Bytes> units) {
    Bytes out;
    for (const Bytes& unit : units) {
        out.insert(out.end(), {0, 0, uint8_t(unit.size() >> 8), uint8_t(unit.size())});
        out.insert(out.end(), unit.begin(), unit.end());
    }
    return out;
}

TEST(AvcConfig, FollowsTheNewestParameterSets) {
    CAvcConfig config;
    // The low five bits of a first byte are the type: 9 is a delimiter, 7 the SPS, 8 the PPS, 5 a
    // key picture. The record repeats 100, 0, 31 from the SPS, and 0xE1 counts one SPS.
    const Bytes frame = Frame({{0x09, 0xF0}, {0x67, 100, 0, 31, 1}, {0x68, 7}, {0x65, 1, 2}});
    EXPECT_TRUE(config.Update(frame));
    EXPECT_EQ(config.Record(),
              (Bytes{1, 100, 0, 31, 0xFF, 0xE1, 0, 5, 0x67, 100, 0, 31, 1, 1, 0, 2, 0x68, 7}));
    EXPECT_FALSE(config.Update(frame)) << "the same again";
    EXPECT_FALSE(config.Update(Frame({{0x67, 1, 2, 3}}))) << "no PPS";
    // Two SPS count as 0xE2. The PPS that comes twice is stored once, and the header follows the
    // first SPS, with 30.
    EXPECT_TRUE(config.Update(Frame(
        {{0x67, 66, 0, 30}, {0x67, 66, 0, 31}, {0x68, 7}, {0x68, 8}, {0x68, 7}, {0x65, 1, 2}})));
    EXPECT_EQ(config.Record(), (Bytes{1,    66, 0, 30, 0xFF, 0xE2, 0, 4,    0x67, 66, 0, 30,   0, 4,
                                      0x67, 66, 0, 31, 2,    0,    2, 0x68, 7,    0,  2, 0x68, 8}));
    Bytes cut = frame;
    cut[3 + 2 + 1 + 4] = 200;  // the SPS claims more than there is
    EXPECT_FALSE(config.Update(cut));
}

// What the encoder put around its parameter sets does not matter, nor in which order they stand.
TEST(HevcConfig, FindsParameterSetsAnywhere) {
    const test::Clip& clip = test::EncodeClip({.video = "libx265"});
    std::vector<Bytes> units;
    // Frames are sorted by decode time, so sound may come before the first picture.
    for (auto nalu : NalUnits(clip.frames[0].isVideo ? clip.frames[0].data : clip.frames[1].data))
        units.emplace_back(nalu.begin(), nalu.end());
    ASSERT_GE(units.size(), 4u);
    const Bytes &vps = units[0], &sps = units[1], &pps = units[2];
    // Type 35, an access unit delimiter, which has no place in the record.
    const Bytes aud{0x46, 0x01, 0x50};

    CHevcConfig config;
    EXPECT_EQ(config.Update(Frame({vps, sps})), CHevcConfig::Result::Incomplete);
    ASSERT_EQ(config.Update(Frame({sps, aud, pps, aud, vps})), CHevcConfig::Result::Changed);
    const Bytes record = config.Record();
    // A header of 23 bytes, three for each of the three arrays, and a two-byte length before each
    // set.
    ASSERT_EQ(record.size(), 23 + 3 * 3 + 3 * 2 + vps.size() + sps.size() + pps.size());
    EXPECT_EQ(record[1], 1) << "Main profile";
    EXPECT_EQ(record[16], 0xFD) << "4:2:0";
    EXPECT_EQ(record[21] & 3, 3) << "4-byte lengths";
    EXPECT_EQ(record[22], 3);
    // The VPS came last in the frame, yet its array is the first.
    EXPECT_EQ(record[23], 0x80 | 32);
    EXPECT_EQ(config.Update(Frame({vps, sps, pps})), CHevcConfig::Result::Unchanged);

    // A damaged set leaves the record as it is, and is tried again when it comes whole.
    const Bytes cutSps(sps.begin(), sps.begin() + 8);
    EXPECT_EQ(config.Update(Frame({vps, cutSps, pps})), CHevcConfig::Result::Unchanged);
    EXPECT_EQ(config.Record(), record);
}

TEST(SilentAudio, DecodesAtEveryRate) {
    const test::TempDir dir;
    for (int rate : {48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000}) {
        MediaFormat format;
        format.SetAudio(kCodecMp3, rate, 1, 1152);
        const Bytes frame = SilentFrame(format, 64000);
        const std::string path = dir.File("s.mp3");
        FILE* out = fopen(path.c_str(), "wb");
        for (int i = 0; i < 50; ++i) fwrite(frame.data(), 1, frame.size(), out);
        // Writes out what is still buffered, before ffmpeg's tools read the file.
        fclose(out);
        EXPECT_EQ(test::DecodeErrors(path), "") << rate;
        EXPECT_NEAR(test::DurationSeconds(path), 50 * AudioFrameMs(format) / 1000, 0.05) << rate;
    }
}

}  // namespace
}  // namespace AVE
