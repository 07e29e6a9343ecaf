/*
 * Checks the handling of AAC configurations: parsing them, dropping an extension that tells
 * nothing, writing ADTS headers and finding a silent frame to match. The silent frames go through
 * the real decoder, which proves that they fit the configuration they are listed for.
 */
#include "engine/codec/audio/aac_config.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/codec/audio/audio_decoder.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(AacConfig, Parses) {
    struct {
        const char* what;
        Bytes config;
        // For sbr and ps, -1 means that the configuration leaves it open and 0 that it is ruled
        // out. The stereo cases give a ps of 0; an extRate of 0 means none was given.
        int objectType, rate, channels, sbr, extRate, ps;
    } cases[] = {
        {"AAC-LC", {0x12, 0x10}, 2, 44100, 2, -1, 0, 0},
        {"mono leaves PS open", {0x12, 0x08}, 2, 44100, 1, -1, 0, -1},
        {"SBR off behind the configuration", {0x12, 0x08, 0x56, 0xE5, 0x00}, 2, 44100, 1, 0, 0, 0},
        {"SBR on behind the configuration",
         {0x13, 0x90, 0x56, 0xE5, 0xA0},
         2,
         22050,
         2,
         1,
         44100,
         0},
        {"HE-AAC", {0x2B, 0x92, 0x08, 0x00}, 2, 22050, 2, 1, 44100, 0},
        {"explicit rate", {0x17, 0x80, 0x1F, 0x40, 0x10}, 2, 16000, 2, -1, 0, 0},
        {"cut short", {0x12}, 2, 44100, 0, -1, 0, -1}};
    for (const auto& c : cases) {
        Mpeg4AudioConfig parsed;
        // Even the single byte of the last case parses: type and rate come out, and the channels
        // stay 0.
        ASSERT_EQ(ParseAudioSpecificConfig(&parsed, c.config.data(), int(c.config.size()), true),
                  0);
        EXPECT_EQ(parsed.objectType, c.objectType) << c.what;
        EXPECT_EQ(parsed.sampleRate, c.rate) << c.what;
        EXPECT_EQ(parsed.channels, c.channels) << c.what;
        EXPECT_EQ(parsed.sbr, c.sbr) << c.what;
        EXPECT_EQ(parsed.extSampleRate, c.extRate) << c.what;
        EXPECT_EQ(parsed.ps, c.ps) << c.what;
    }
    const Bytes notAls = {0xF8, 0x80, 0, 0, 0, 0, 0, 0};
    Mpeg4AudioConfig parsed;
    EXPECT_EQ(ParseAudioSpecificConfig(&parsed, notAls.data(), int(notAls.size()), true), -1);
}

TEST(AacConfig, KeepsWhatTellsMoreThanNoExtension) {
    struct {
        Bytes config;
        size_t kept;
    } cases[] = {{{0x12, 0x10, 0x56, 0xE5, 0x00}, 2},
                 {{0x12, 0x10}, 2},
                 {{0x13, 0x90, 0x56, 0xE5, 0xA0}, 5},
                 {{}, 0}};
    // An extension that says "no SBR" is cut off, leaving 2 of 5 bytes; one that says "SBR" has to
    // stay, or a decoder would miss it.
    for (const auto& c : cases) EXPECT_EQ(PlainAacConfig(c.config).size(), c.kept);
}

TEST(AacConfig, AdtsHeader) {
    const Bytes config = {0x12, 0x10};
    Mpeg4AudioConfig parsed;
    ParseAudioSpecificConfig(&parsed, config.data(), 2, true);
    Bytes header(kAdtsHeaderSize);
    ASSERT_EQ(WriteAdtsHeader(parsed, 100, header.data()), 7);
    // The length field counts the header too: 100 + 7 = 107, spread over the fourth to sixth byte.
    EXPECT_EQ(header, (Bytes{0xFF, 0xF1, 0x50, 0x80, 0x0D, 0x7F, 0xFC}));
    // 8185 + 7 is 8192, one more than the 13 bits of the length field can hold.
    EXPECT_EQ(WriteAdtsHeader(parsed, 8185, header.data()), 0);
}

TEST(AacConfig, SilentFramesDecodeToSilence) {
    struct {
        Bytes config;
        // The sizes come to about 48 kbit/s: 128 bytes * 8 * 48000 / 1024 samples is 48000.
        size_t size;
        int rate, channels;
    } cases[] = {{{0x11, 0x90}, 128, 48000, 2}, {{0x11, 0x88}, 128, 48000, 1},
                 {{0x12, 0x10}, 139, 44100, 2}, {{0x12, 0x08}, 139, 44100, 1},
                 {{0x13, 0x10}, 256, 24000, 2}, {{0x13, 0x08}, 256, 24000, 1},
                 {{0x13, 0x90}, 278, 22050, 2}, {{0x13, 0x88}, 278, 22050, 1}};
    for (const auto& c : cases) {
        const auto frame = GetAacSilentFrame(c.config.data(), 2);
        ASSERT_EQ(frame.size(), c.size);
        auto decoder = CAudioDecoder::Create(CAudioDecoder::kAac, 0, 0);
        ASSERT_EQ(decoder->SetConfig(c.config.data(), 2), 0);
        // Filled with ones, so that the first silence has to be written by the decoder.
        std::vector<int16_t> pcm(8192, 1);
        for (int i = 0; i < 3; ++i) {
            int bytes = int(pcm.size() * 2);
            AudioPcmInfo info;
            ASSERT_EQ(decoder->Decode(frame.data(), int(frame.size()), pcm.data(), &bytes, &info),
                      0)
                << c.rate;
            // The frames of the lower rates carry SBR and come out at twice their rate.
            const int factor = c.rate < 44100 ? 2 : 1;
            EXPECT_EQ(info.sampleRate, c.rate * factor) << c.rate;
            EXPECT_EQ(info.channels, c.channels) << c.rate;
            EXPECT_EQ(bytes, 1024 * factor * 2 * c.channels) << c.rate;
            EXPECT_TRUE(std::all_of(pcm.begin(), pcm.begin() + bytes / 2,
                                    [](int16_t s) { return s == 0; }));
        }
    }
    // The configuration must match as a whole: a known pair with a third byte behind it finds
    // nothing.
    for (const Bytes& unknown : {Bytes{0x12}, Bytes{0x11, 0x91}, Bytes{0x12, 0x10, 0x56}})
        EXPECT_TRUE(GetAacSilentFrame(unknown.data(), int(unknown.size())).empty());
}

}  // namespace
}  // namespace AVE
