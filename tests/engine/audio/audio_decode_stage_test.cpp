/*
 * Encodes rising tones with Opus, feeds the packets to a decode stage and inspects the PCM it puts
 * out. The output callback keeps just the newest block and its time, so a test reads pcm and pts
 * right after the call it checks. Encode comes first, as it fills packets and gives the stage its
 * format.
 */
#include "engine/audio/audio_decode_stage.h"

#include <gtest/gtest.h>
#include <opus/opus.h>

#include "engine/audio/tone.h"
#include "engine/framework/engine_config.h"

namespace AVE {
namespace {

// Speech-like packets that repeat the one before each, as a sender on a bad network makes them.
struct DecodeStageTest : testing::Test {
    CAudioDecodeStage stage;
    std::vector<int16_t> pcm;
    // Stays -1 until a block comes out, which shows that a refused call gave no output.
    int64_t pts = -1;
    std::vector<std::vector<uint8_t>> packets;

    DecodeStageTest() {
        stage.output = [this](const PcmBlock& block) {
            pcm.assign(block.samples.begin(), block.samples.end());
            pts = block.pts;
        };
    }
    void Encode(int rate, int channels, int frameMs, int count) {
        int error = 0;
        OpusEncoder* encoder = opus_encoder_create(rate, channels, OPUS_APPLICATION_VOIP, &error);
        opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(1));
        // Opus adds the copy of the previous frame only if it is told to expect loss, so turning
        // FEC on is not enough.
        opus_encoder_ctl(encoder, OPUS_SET_PACKET_LOSS_PERC(30));
        opus_encoder_ctl(encoder, OPUS_SET_BITRATE(32000));
        const int samples = rate * frameMs / 1000;
        for (int i = 0; i < count; ++i) {
            // The pitch rises, so that each packet is unlike the one before.
            auto voice = test::Tone(150 + 10 * i, 6000, rate, channels, 0, samples);
            const auto overtone = test::Tone(450 + 30 * i, 4000, rate, channels, 0, samples);
            // The first half is a faint ramp from 0 to 6 and the second half is voice: of 30
            // packets, 15 to 29 are loud.
            for (size_t s = 0; s < voice.size(); ++s)
                voice[s] = int16_t(i < count / 2 ? s % 7 : voice[s] + overtone[s]);
            std::vector<uint8_t> packet(1500);
            packet.resize(opus_encode(encoder, voice.data(), samples, packet.data(), 1500));
            packets.push_back(packet);
        }
        opus_encoder_destroy(encoder);
        MediaFormat format;
        format.SetAudio(kCodecOpus, rate, channels, samples);
        EXPECT_EQ(stage.SetFormat(format), 0);
    }
    MediaFrame Packet(int i, int frameMs = 20) {
        MediaFrame frame;
        // Times are in units of 100 ns and begin at 1 ms, so packet 25 lies at 501 ms.
        frame.dts = frame.pts = i * frameMs * 10000 + 10000;
        // The frame only points into packets, which must stay unchanged while it is in use.
        frame.planes[0] = {.data = packets[i].data(), .length = int32_t(packets[i].size())};
        return frame;
    }
};

TEST_F(DecodeStageTest, LostFrameComesBackFromTheNext) {
    Encode(16000, 1, 20, 30);
    // Fills the place of packet 25, then decodes the same run with that packet present, and
    // returns the mean difference per sample.
    const auto error = [&](bool recover) {
        stage.DestroyDecoder();
        for (int i = 0; i < 25; ++i) stage.Decode(Packet(i));
        EXPECT_EQ(recover ? stage.RecoverLostPacket(Packet(26)) : stage.Conceal(), 0);
        EXPECT_EQ(pts, Packet(25).pts) << "its place in the stream";
        const auto filled = pcm;
        // A fresh decoder gives the reference run the same starting state as the run with the
        // loss.
        stage.DestroyDecoder();
        for (int i = 0; i <= 25; ++i) stage.Decode(Packet(i));
        double sum = 0;
        for (size_t i = 0; i < pcm.size(); ++i) sum += std::abs(pcm[i] - filled.at(i));
        return sum / double(pcm.size());
    };
    EXPECT_LT(error(true), error(false) * 0.6);
}

TEST_F(DecodeStageTest, LongPacketsFit) {
    Encode(48000, 2, 60, 3);
    EXPECT_EQ(stage.Decode(Packet(2, 60)), 0);
    // 60 ms at 48000 are 2880 samples for each of two channels.
    EXPECT_EQ(pcm.size(), 5760u);
}

TEST_F(DecodeStageTest, LongLossEndsInSilence) {
    Encode(16000, 1, 20, 20);
    for (int i = 0; i < 20; ++i) stage.Decode(Packet(i));
    for (int i = 0; i < 5; ++i) EXPECT_EQ(stage.Conceal(), 0);
    EXPECT_EQ(pcm, std::vector<int16_t>(320));

    // Frames that say they are silent need no decoder.
    GetEngineConfig().SetConfig("decode_silence_audio=false");
    stage.LoadConfig();
    // Packet 10 is the first loud one of the 20, so decoding it gives sound until voice is set to
    // 0.
    MediaFrame silent = Packet(10);
    stage.Decode(silent);
    EXPECT_NE(pcm, std::vector<int16_t>(320));
    silent.voice = 0;
    EXPECT_EQ(stage.Decode(silent), 0);
    EXPECT_EQ(pcm, std::vector<int16_t>(320));
    // The configuration is shared with other tests, so it is put back.
    GetEngineConfig().SetConfig("decode_silence_audio=true");
}

TEST_F(DecodeStageTest, RefusesWhatItCannotDecode) {
    MediaFormat format;
    format.SetAudio(0x1004, 44100, 1, 256);
    EXPECT_EQ(stage.SetFormat(format), -1);
    packets = {{1, 2, 3}};
    EXPECT_EQ(stage.Decode(Packet(0)), -1);
    EXPECT_EQ(stage.Conceal(), -1);
    EXPECT_EQ(pts, -1);
}

}  // namespace
}  // namespace AVE
