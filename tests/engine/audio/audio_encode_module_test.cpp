/*
 * Sends a 1000 Hz tone in 20 ms ticks through an encode module, catches the packets and decodes
 * them to measure what is left of the tone. A test joins the capture pin, picks a codec, announces
 * the input format and starts a record with ActiveStream before it feeds. Ticks carry numbers, so
 * both the phase of the tone and the frame times run on across several Feed calls.
 */
#include "engine/audio/audio_encode_module.h"

#include <gtest/gtest.h>

#include "engine/audio/pcm_sink.h"
#include "engine/audio/tone.h"
#include "engine/codec/audio/audio_decoder.h"
#include "engine/framework/engine_config.h"

namespace AVE {
namespace {

// 20 ms in units of 100 ns, which is the time that rate / 50 samples last.
constexpr int64_t kTick = 200000;

// Keeps the packets of an encode module, and decodes them.
struct Packets {
    MediaFormat format;
    std::vector<int64_t> times;
    std::vector<std::vector<uint8_t>> data;
    int formats = 0;

    // The callbacks hold this object's address, so it must outlive the module. Assigning an empty
    // Packets to it drops the catch but leaves the pin working.
    ModulePin Pin() {
        return {.data =
                    [this](MediaFrame& frame) {
                        times.push_back(frame.dts);
                        data.emplace_back(frame.Payload().begin(), frame.Payload().end());
                        return 0;
                    },
                .format =
                    [this](const MediaFormat& f) {
                        format = f;
                        ++formats;
                        return 0;
                    }};
    }
    std::vector<int16_t> Decode(int decoderId) const {
        auto decoder = CAudioDecoder::Create(decoderId, format.sampleRate, format.channels);
        decoder->SetConfig(format.config, format.configLength);
        std::vector<int16_t> all;
        for (const auto& packet : data) {
            std::vector<int16_t> pcm(CAudioDecoder::kMaxFrameBytes / 2);
            // Goes in as the room in bytes and comes back as the bytes written, so half of it is
            // the number of samples.
            int bytes = CAudioDecoder::kMaxFrameBytes;
            decoder->Decode(packet.data(), int(packet.size()), pcm.data(), &bytes, nullptr);
            all.insert(all.end(), pcm.begin(), pcm.begin() + bytes / 2);
        }
        return all;
    }
};

struct EncodeModuleTest : testing::Test {
    Packets packets;

    void Join(CEnc& enc) { enc.SetOutputPin(0, packets.Pin()); }
    static void Announce(CEnc& enc, int rate, int channels) {
        MediaFormat format;
        format.SetAudio(kCodecPcm, rate, channels, rate / 50);
        enc.GetInputPin(0).Send(format);
    }
    // Returns the result of the last tick only, so a failure must last to the end of the call to
    // be seen.
    static int Feed(CEnc& enc, int rate, int channels, int tick, int ticks) {
        int result = 0;
        for (const int end = tick + ticks; tick < end; ++tick) {
            // Tick 5 at 48000 starts at sample 4800, just where tick 4 ended, so the tone has no
            // break.
            test::PcmFrame frame(
                test::Tone(1000, 8000, rate, channels, int64_t{tick} * rate / 50, rate / 50),
                tick * kTick, rate, channels);
            result = enc.GetInputPin(0).Send(frame);
        }
        return result;
    }
};

TEST_F(EncodeModuleTest, MixLeavesInTheRecordsCodec) {
    // Opus has no 44100 mode, so its case expects 48000 out of a 44100 input; the others leave at
    // 44100 whatever comes in.
    struct {
        const char* what;
        int codec, channels, decoder, inRate, rate;
    } cases[] = {{"AAC", CAudioEncoder::kAac, 2, CAudioDecoder::kAac, 48000, 44100},
                 {"HE-AAC", CAudioEncoder::kHeAac, 1, CAudioDecoder::kAac, 16000, 44100},
                 {"MP3", CAudioEncoder::kMp3, 2, CAudioDecoder::kMp3, 44100, 44100},
                 {"Opus", CAudioEncoder::kOpus, 1, CAudioDecoder::kOpus, 44100, 48000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        packets = {};
        CEnc enc;
        Join(enc);
        enc.SetCodecId(c.codec, c.channels);
        Announce(enc, c.inRate, 2);
        EXPECT_EQ(Feed(enc, c.inRate, 2, 0, 5), 0);
        EXPECT_EQ(packets.formats, 0) << "no record runs";
        enc.ActiveStream(true);
        EXPECT_EQ(Feed(enc, c.inRate, 2, 5, 100), 0);
        EXPECT_EQ(packets.formats, 1);
        EXPECT_EQ(packets.format.sampleRate, c.rate);
        EXPECT_EQ(packets.format.channels, c.channels);
        const auto pcm = packets.Decode(c.decoder);
        // The middle half leaves out the codec's start and its unfinished end.
        const std::span settled = std::span(pcm).subspan(pcm.size() / 4, pcm.size() / 2);
        EXPECT_NEAR(test::ToneLevel(settled, 1000, c.rate, c.channels), 8000, 600);
    }
}

// The clock runs on between records: nothing of the first, with its old time, may lead the second.
TEST_F(EncodeModuleTest, EachRecordStartsWithItsFormatAndItsTime) {
    CEnc enc;
    Join(enc);
    enc.SetCodecId(CAudioEncoder::kAac, 1);
    Announce(enc, 44100, 1);
    enc.ActiveStream(true);
    Feed(enc, 44100, 1, 0, 50);
    enc.ActiveStream(false);
    // Nine seconds pass with no record running, so a leftover of the first would show a time far
    // too old.
    Feed(enc, 44100, 1, 50, 450);
    packets = {};
    enc.ActiveStream(true);
    Feed(enc, 44100, 1, 500, 50);
    EXPECT_EQ(packets.formats, 1);
    // The 24 ms of allowance cover one AAC packet, as 1024 samples at 44100 last 23.2 ms.
    EXPECT_GE(packets.times.at(0), 500 * kTick - 240000);
}

TEST_F(EncodeModuleTest, SettingsReachTheRunningEncoder) {
    CEnc enc;
    Join(enc);
    // Set before there is a codec, and must still hold after one is chosen.
    enc.SetBitrate(64000);
    enc.SetCodecId(CAudioEncoder::kAac, 2);
    EXPECT_EQ(enc.GetBitrate(), 64000);
    Announce(enc, 48000, 2);
    enc.ActiveStream(true);
    Feed(enc, 48000, 2, 0, 10);
    enc.SetBitrate(500000);
    Feed(enc, 48000, 2, 10, 10);
    // The new rate is cut to the limit while the record runs, without a second format.
    EXPECT_EQ(enc.GetBitrate(), 192000) << "the codec's limit";
    EXPECT_EQ(packets.formats, 1);

    enc.SetCodecId(CAudioEncoder::kMp3, 2);
    Feed(enc, 48000, 2, 20, 10);
    EXPECT_EQ(packets.format.codec, kCodecMp3);

    EXPECT_EQ(Feed(enc, 48000, 2, 30, 1), 0);
    enc.SetCodecId(77, 2);
    // Two ticks are fed, and the second must still report the failure.
    EXPECT_EQ(Feed(enc, 48000, 2, 31, 2), -1);
    enc.SetCodecId(CAudioEncoder::kAac, 7);
    EXPECT_EQ(Feed(enc, 48000, 2, 33, 2), -1) << "a record without sound is an error";
}

TEST_F(EncodeModuleTest, KeepsItsConfiguredRateAfterARestart) {
    GetEngineConfig().SetConfig("audio_encoder_fs=32000");
    CEnc enc;
    Join(enc);
    enc.SetCodecId(CAudioEncoder::kAac, 1);
    Announce(enc, 48000, 1);
    // The second round follows Uninit without a new codec or input format, so the module must
    // remember both.
    for (int start = 0; start < 2; ++start) {
        enc.ActiveStream(true);
        Feed(enc, 48000, 1, 0, 5);
        EXPECT_EQ(packets.format.sampleRate, 32000);
        enc.ActiveStream(false);
        enc.Uninit();
    }
    GetEngineConfig().SetConfig("audio_encoder_fs=44100");
}

TEST_F(EncodeModuleTest, EncodedInputPassesThrough) {
    CEnc enc;
    Join(enc);
    MediaFormat format;
    format.SetAudio(kCodecOpus, 48000, 2, 960);
    enc.GetInputPin(0).Send(format);
    // No codec is chosen and no record started, yet each frame leaves as one packet. The bytes are
    // not real Opus, which shows that they are passed on unread.
    Feed(enc, 48000, 2, 0, 3);
    EXPECT_EQ(packets.format.codec, kCodecOpus);
    EXPECT_EQ(packets.data.size(), 3u);
}

}  // namespace
}  // namespace AVE
