/*
 * Runs a table of single sound frames through PlainSoundFrame and compares what it leaves of each.
 * A frame comes back unchanged, without its ADTS header, or empty when it can't be used.
 */
#include "engine/record/sound_frame.h"

#include <gtest/gtest.h>

#include <vector>

#include "engine/framework/media_format.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(SoundFrame, OnlyWhatPlayersCanUseGoesIntoFiles) {
    const Bytes raw{0x21, 0x10, 0x04};
    const struct {
        const char* what;
        int codec;
        // An empty kept means that the frame must be refused whole, not repaired: the ADTS row
        // that is cut off lacks just the last byte of the row two above it, and nothing of it
        // stays.
        Bytes frame, kept;
    } cases[] = {
        {"raw AAC", kCodecAac, raw, raw},
        {"ADTS", kCodecAac, {0xFF, 0xF1, 0x50, 0x80, 1, 0x5F, 0xFC, 0x21, 0x10, 0x04}, raw},
        {"ADTS with a checksum",
         kCodecAac,
         {0xFF, 0xF0, 0x50, 0x80, 1, 0x9F, 0xFC, 9, 9, 0x21, 0x10, 0x04},
         raw},
        {"ADTS, cut off", kCodecAac, {0xFF, 0xF1, 0x50, 0x80, 1, 0x5F, 0xFC, 0x21, 0x10}, {}},
        {"half a header", kCodecAac, {0xFF, 0xF1}, {}},
        {"ADTS in ADTS", kCodecAac, {0xFF, 0xF1, 0x50, 0x80, 1, 0x3F, 0xFC, 0xFF, 0xF1}, {}},
        {"endless AAC", kCodecAac, Bytes(9000, 0x21), {}},
        {"MP3", kCodecMp3, {0xFF, 0xFB, 0x90, 0x64, 1}, {0xFF, 0xFB, 0x90, 0x64, 1}},
        {"MP3 without its begin", kCodecMp3, {0xFB, 0x90, 0x64, 1}, {}},
        {"MP3 of no bit rate", kCodecMp3, {0xFF, 0xFB, 0xF0, 0x64}, {}},
        {"MP3 of no sample rate", kCodecMp3, {0xFF, 0xFB, 0x9C, 0x64}, {}},
        {"MP3 of no version", kCodecMp3, {0xFF, 0xEB, 0x90, 0x64}, {}},
    };
    for (const auto& c : cases) {
        const auto kept = PlainSoundFrame(c.codec, c.frame);
        // Names the row when a comparison fails.
        EXPECT_EQ(Bytes(kept.begin(), kept.end()), c.kept) << c.what;
    }
}

}  // namespace
}  // namespace AVE
