/*
 * Runs the audio encoders and decoders against each other and checks timing, sizes, limits and
 * refusals. Feed wraps samples in a frame, the encoder calls back into a Sink, and the packets
 * kept there go to a decoder. A Sink has to be joined before Init, because the tests expect the
 * format to be there as soon as Init returns.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <numbers>

#include "engine/codec/audio/audio_decoder.h"
#include "engine/codec/audio/audio_encoder.h"
#include "engine/codec/audio/opus_decoder.h"
#include "engine/framework/engine_config.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;
// Times count units of 100 ns.
constexpr int64_t kSecond = 10000000;

struct Packet {
    int64_t dts;
    int64_t pts;
    int voice;
    Bytes data;
};

// Keeps what an encoder sends.
struct Sink {
    MediaFormat format;
    std::vector<Packet> packets;

    // The callbacks hold `this`, so the sink must stay in place while the encoder can still send.
    // Payloads are copied, as the frame is only lent for the call.
    void Join(CAudioEncoder& encoder) {
        encoder.output.format = [this](const MediaFormat& f) {
            format = f;
            return 0;
        };
        encoder.output.data = [this](MediaFrame& f) {
            packets.push_back(
                {f.dts, f.pts, f.voice, Bytes(f.Payload().begin(), f.Payload().end())});
            return 0;
        };
    }
};

// The samples come by value because the frame wants a writable pointer; they are gone when this
// returns, so the frame is good for this one call. The result of Encode is ignored, which lets a
// test feed an encoder whose Init failed.
void Feed(CAudioEncoder& encoder, std::vector<int16_t> pcm, int64_t dts, int voice = 1,
          bool discontinuous = false) {
    MediaFrame frame;
    frame.dts = frame.pts = dts;
    frame.voice = voice;
    frame.planes[0].data = reinterpret_cast<uint8_t*>(pcm.data());
    frame.planes[0].length = int32_t(pcm.size() * 2);
    encoder.Encode(frame, discontinuous);
}

// Half a second of silence and half a second of tone, in blocks that fit no codec's frame, must
// come back with the tone at its time and at its strength.
TEST(AudioCodecs, SoundComesBackAtItsTime) {
    struct {
        const char* what;
        int encoder, decoder, rate, channels, bitrate;
    } cases[] = {{"AAC", CAudioEncoder::kAac, CAudioDecoder::kAac, 44100, 2, 128000},
                 {"AAC mono", CAudioEncoder::kAac, CAudioDecoder::kAac, 48000, 1, 64000},
                 {"HE-AAC", CAudioEncoder::kHeAac, CAudioDecoder::kAac, 44100, 2, 64000},
                 {"HE-AAC low", CAudioEncoder::kHeAac, CAudioDecoder::kAac, 16000, 1, 20000},
                 {"SILK", CAudioEncoder::kSilk, CAudioDecoder::kSilk, 16000, 1, 16000},
                 {"EVS", CAudioEncoder::kEvs, CAudioDecoder::kEvs32000, 32000, 1, 32000},
                 {"Opus", CAudioEncoder::kOpus, CAudioDecoder::kOpus, 48000, 2, 64000},
                 {"MP3", CAudioEncoder::kMp3, CAudioDecoder::kMp3, 44100, 2, 128000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        auto encoder = CAudioEncoder::Create(c.encoder);
        Sink sink;
        sink.Join(*encoder);
        ASSERT_TRUE(encoder->Init(c.rate, c.channels, c.bitrate));
        ASSERT_EQ(sink.format.sampleRate, c.rate);
        ASSERT_EQ(sink.format.channels, c.channels);

        const int64_t begin = 100 * kSecond;
        constexpr int kBlock = 700;
        // The last block may run past the second, as the loop always feeds whole blocks.
        for (int at = 0; at < c.rate; at += kBlock) {
            std::vector<int16_t> pcm;
            for (int i = at; i < at + kBlock; ++i) {
                // The phase counts from the start of the second, not from the onset of the tone.
                const double tone = std::sin(2 * std::numbers::pi * 440 * i / c.rate);
                pcm.insert(pcm.end(), c.channels, int16_t(i < c.rate / 2 ? 0 : 8000 * tone));
            }
            Feed(*encoder, pcm, begin + at * kSecond / c.rate);
        }

        auto decoder = CAudioDecoder::Create(c.decoder, c.rate, c.channels);
        decoder->SetConfig(sink.format.config, sink.format.configLength);
        std::vector<int16_t> pcm(CAudioDecoder::kMaxFrameBytes / 2);
        int64_t onset = 0;
        int64_t previous = 0;
        double peak = 0;
        for (const auto& packet : sink.packets) {
            EXPECT_EQ(packet.pts, packet.dts);
            // Rounded down to whole units: 1024 samples at 44100 Hz are 232199 and a half. That is
            // why neighbours may differ by 2. The first packet has no predecessor and is compared
            // with itself.
            const int64_t duration = sink.format.samplesPerFrame * kSecond / c.rate;
            EXPECT_NEAR(double(packet.dts - (previous ? previous : packet.dts - duration)),
                        double(duration), 2);
            previous = packet.dts;
            // Room on the way in, bytes written on the way out, so it is set again for each
            // packet.
            int bytes = CAudioDecoder::kMaxFrameBytes;
            AudioPcmInfo info;
            ASSERT_EQ(decoder->Decode(packet.data.data(), int(packet.data.size()), pcm.data(),
                                      &bytes, &info),
                      0);
            ASSERT_EQ(info.sampleRate, c.rate);
            ASSERT_EQ(info.channels, c.channels);
            ASSERT_EQ(bytes, sink.format.samplesPerFrame * 2 * c.channels);
            for (int i = 0; i < bytes / 2; ++i) {
                peak = std::max(peak, double(std::abs(pcm[i])));
                // A quarter of the tone's amplitude: high enough to pass over coding noise, yet a
                // 440 Hz sine gets there within 0.1 ms.
                if (!onset && std::abs(pcm[i]) > 2000)
                    onset = packet.dts + i / c.channels * kSecond / c.rate;
            }
        }
        // The encoder's and decoder's delay must already be taken out of the packet times, or the
        // tone would seem late.
        EXPECT_NEAR(double(onset - begin) / kSecond, 0.5, 0.015);
        EXPECT_GT(peak, 6000);
        EXPECT_LT(peak, 13000);
    }
}

// The configuration tells the rate really coded, which may differ from the one asked for: AAC at
// 8000 Hz hands out the same bytes that the parser test reads as 44100 Hz stereo.
TEST(AacEncoder, HandsOutTheTwoByteConfiguration) {
    struct {
        int id, rate, channels;
        Bytes config;
    } cases[] = {{CAudioEncoder::kAac, 44100, 1, {0x12, 0x08}},
                 {CAudioEncoder::kAac, 48000, 2, {0x11, 0x90}},
#ifdef TIVORA_HE_AAC
                 {CAudioEncoder::kHeAac, 44100, 1, {0x13, 0x88}},
                 {CAudioEncoder::kHeAac, 8000, 2, {0x13, 0x90}},
#endif
                 {CAudioEncoder::kAac, 8000, 2, {0x12, 0x10}}};
    for (const auto& c : cases) {
        auto encoder = CAudioEncoder::Create(c.id);
        Sink sink;
        sink.Join(*encoder);
        ASSERT_TRUE(encoder->Init(c.rate, c.channels, 48000));
        EXPECT_EQ(Bytes(sink.format.Config().begin(), sink.format.Config().end()), c.config);
    }
    auto encoder = CAudioEncoder::Create(CAudioEncoder::kAac);
    // Seven channels are refused. Feeding the encoder all the same must do no harm, even with
    // nothing joined to its output.
    EXPECT_FALSE(encoder->Init(44100, 7, 48000));
    Feed(*encoder, std::vector<int16_t>(7 * 1024), 0);
}

TEST(AudioEncoders, SettingsAreBounded) {
    int minimum, maximum;
    EXPECT_EQ(CAudioEncoder::GetBitrateRange(CAudioEncoder::kSilk, &minimum, &maximum), 16000);
    // An unknown codec still gets a range and a bitrate, whereas Create gives null for an id it
    // doesn't know.
    EXPECT_EQ(CAudioEncoder::GetBitrateRange(77, &minimum, &maximum), 192000);
    EXPECT_EQ(minimum, 8000);
    EXPECT_EQ(CAudioEncoder::Create(6), nullptr);

    auto evs = CAudioEncoder::Create(CAudioEncoder::kEvs);
    // The bitrate snaps to a step the codec has. Halfway values go either way: 20400, between
    // 16400 and 24400, goes up, while 48000, between 32000 and 64000, goes down.
    for (const auto& [asked, used] : {std::pair{40000, 32000},
                                      {48000, 32000},
                                      {20000, 16400},
                                      {20400, 24400},
                                      {99000, 64000}}) {
        evs->Init(32000, 1, asked);
        EXPECT_EQ(evs->GetBitrate(), used) << asked;
    }
    // The engine configuration is shared by the whole process, so the profile is set to high again
    // at the end. The checks between don't return early, which would skip that.
    GetEngineConfig().SetConfig("audio_profile=low");
    auto mp3 = CAudioEncoder::Create(CAudioEncoder::kMp3);
    // Init succeeds with values out of range and adjusts them, so callers have to ask for the rate
    // and bitrate in use.
    EXPECT_TRUE(mp3->Init(44100, 1, 1000));
    EXPECT_EQ(mp3->GetSampleRate(), 8000);
    EXPECT_EQ(mp3->GetBitrate(), 32000);
    GetEngineConfig().SetConfig("audio_profile=high");
}

// All four blocks hold zeros, so it is the voice flag and not the sound that decides. A block
// without voice still gives a packet with its time, which keeps the stream free of gaps; only the
// data is empty.
TEST(AudioEncoders, SilenceLeavesAsEmptyFrames) {
    auto encoder = CAudioEncoder::Create(CAudioEncoder::kOpus);
    Sink sink;
    sink.Join(*encoder);
    ASSERT_TRUE(encoder->Init(48000, 1, 32000));
    for (int i = 0; i < 4; ++i)
        Feed(*encoder, std::vector<int16_t>(960), i * kSecond / 50, i == 0 || i == 3, true);
    ASSERT_EQ(sink.packets.size(), 4u);
    for (int i = 0; i < 4; ++i) {
        const bool voiced = i == 0 || i == 3;
        EXPECT_EQ(sink.packets[i].dts, i * kSecond / 50);
        EXPECT_EQ(sink.packets[i].voice, voiced);
        EXPECT_EQ(sink.packets[i].data.empty(), !voiced);
    }
}

// As when a record begins with an encoder that served another one half a minute ago.
TEST(AudioEncoders, NothingOldComesOutAfterAReset) {
    for (const int id : {CAudioEncoder::kAac, CAudioEncoder::kMp3, CAudioEncoder::kOpus}) {
        auto encoder = CAudioEncoder::Create(id);
        Sink sink;
        sink.Join(*encoder);
        ASSERT_TRUE(encoder->Init(id == CAudioEncoder::kOpus ? 48000 : 44100, 1, 64000));
        // 900 samples fit neither codec frames nor the 20 ms between the time stamps, so the
        // encoder is left with a rest that the reset has to drop.
        for (int i = 0; i < 50; ++i) Feed(*encoder, std::vector<int16_t>(900), i * kSecond / 50);
        // From here on, the first packet kept is the first one after the reset. Had the old rest
        // survived, it would carry a time near 1 s instead of 30 s.
        sink.packets.clear();
        encoder->ResetInput();
        for (int i = 0; i < 50; ++i)
            Feed(*encoder, std::vector<int16_t>(900), 30 * kSecond + i * kSecond / 50);
        ASSERT_FALSE(sink.packets.empty());
        EXPECT_NEAR(double(sink.packets[0].dts) / kSecond, 30, 0.06) << id;
    }
}

// One packet of tone from an encoder, after a few to settle.
Packet TonePacket(int id, int rate, int channels, Sink* sink) {
    auto encoder = CAudioEncoder::Create(id);
    sink->Join(*encoder);
    EXPECT_TRUE(encoder->Init(rate, channels, 64000));
    std::vector<int16_t> pcm;
    for (int i = 0; i < rate / 2; ++i)
        pcm.insert(pcm.end(), channels, int16_t(8000 * std::sin(i * 0.06)));
    // Half a second goes in as a single block, which the encoder has to split into frames itself.
    Feed(*encoder, pcm, kSecond);
    // The encoder ends here, but the sink keeps its own copy of the format for the caller's
    // decoder.
    return sink->packets.back();
}

TEST(AudioDecoders, NeverWriteBeyondTheRoomGiven) {
    struct {
        const char* what;
        int encoder, decoder, rate;
    } cases[] = {{"AAC", CAudioEncoder::kAac, CAudioDecoder::kAac, 44100},
                 {"Opus", CAudioEncoder::kOpus, CAudioDecoder::kOpus, 48000},
                 {"MP3", CAudioEncoder::kMp3, CAudioDecoder::kMp3, 44100},
                 {"SILK", CAudioEncoder::kSilk, CAudioDecoder::kSilk, 16000},
                 {"EVS", CAudioEncoder::kEvs, CAudioDecoder::kEvs64000, 32000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Sink sink;
        const Packet packet = TonePacket(c.encoder, c.rate, 1, &sink);
        auto decoder = CAudioDecoder::Create(c.decoder, c.rate, 1);
        decoder->SetConfig(sink.format.config, sink.format.configLength);
        AudioPcmInfo info;
        const int needed = sink.format.samplesPerFrame * 2;
        // One sample less than a frame: for AAC, 2046 bytes where 2048 are needed.
        std::vector<int16_t> pcm(needed / 2 - 1);  // the sanitizer guards its end
        int bytes = needed - 2;
        EXPECT_NE(
            decoder->Decode(packet.data.data(), int(packet.data.size()), pcm.data(), &bytes, &info),
            0);
        EXPECT_EQ(bytes, 0);
        // Too little for a frame of any codec here, and no packet has been decoded yet.
        bytes = 100;
        EXPECT_NE(decoder->Conceal(pcm.data(), &bytes, &info), 0);
        EXPECT_EQ(bytes, 0);

        // Nonsense is refused or decoded to something, and the decoder goes on afterwards.
        std::vector<int16_t> room(CAudioDecoder::kMaxFrameBytes / 2);
        for (int size : {0, 1, 7, 300}) {
            bytes = CAudioDecoder::kMaxFrameBytes;
            const Bytes noise(size, 0x5B);
            const int result = decoder->Decode(noise.data(), size, room.data(), &bytes, &info);
            // Result and size have to agree: a failure reports 0 bytes, and a success reports
            // some.
            EXPECT_EQ(bytes == 0, result != 0) << size;
        }
        // The first packets after the nonsense may still fail or come out odd, so just the size of
        // the last one is checked.
        for (int i = 0; i < 3; ++i) {
            bytes = CAudioDecoder::kMaxFrameBytes;
            decoder->Decode(packet.data.data(), int(packet.data.size()), room.data(), &bytes,
                            &info);
        }
        EXPECT_EQ(bytes, needed);
        bytes = CAudioDecoder::kMaxFrameBytes;
        // After a good packet, a lost one can be replaced by a frame of the same length.
        EXPECT_EQ(decoder->Conceal(room.data(), &bytes, &info), 0);
        EXPECT_EQ(bytes, needed);
    }
    for (int id : {0, 2, 10}) EXPECT_EQ(CAudioDecoder::Create(id, 48000, 2), nullptr);
}

// Opus would make loud noise of them.
TEST(AudioDecoders, RefuseWhatOnlyStandsInForTheirCodec) {
    for (const int id : {CAudioDecoder::kSilk, CAudioDecoder::kEvs32000}) {
        auto decoder = CAudioDecoder::Create(id, 16000, 1);
        std::vector<int16_t> pcm(CAudioDecoder::kMaxFrameBytes / 2);
        AudioPcmInfo info;
        // Tries each value of the first byte, as a packet's kind is read from there.
        for (int first = 0; first < 256; ++first) {
            const Bytes packet(80, uint8_t(first));
            int bytes = CAudioDecoder::kMaxFrameBytes;
            EXPECT_NE(decoder->Decode(packet.data(), 80, pcm.data(), &bytes, &info), 0);
            bytes = CAudioDecoder::kMaxFrameBytes;
            // Refused packets mustn't leave anything behind that Conceal could continue from.
            EXPECT_NE(decoder->Conceal(pcm.data(), &bytes, &info), 0);
        }
    }
}

// The mix's clock waits while a packet is decoded.
TEST(AacDecoder, GivesUpAPacketOfCountlessFrames) {
    const uint8_t config[] = {0x12, 0x68};  // 24 channels
    const auto decoder = CAudioDecoder::Create(CAudioDecoder::kAac, 0, 0);
    ASSERT_EQ(decoder->SetConfig(config, 2), 0);
    const std::vector<uint8_t> emptyFrames(8000, 0xE0);
    std::vector<int16_t> pcm(CAudioDecoder::kMaxFrameBytes / 2);
    // CPU time rather than wall time, so that other processes disturb the comparison less.
    // `frames` is also the packet's size in bytes.
    const auto cpuTime = [&](int frames, int packets) {
        const auto begin = std::clock();
        for (int i = 0; i < packets; ++i) {
            int bytes = CAudioDecoder::kMaxFrameBytes;
            EXPECT_NE(decoder->Decode(emptyFrames.data(), frames, pcm.data(), &bytes, nullptr), 0);
        }
        return std::clock() - begin;
    };
    // Both sides hand over 160000 bytes, as 20 * 8000 and as 20000 * 8. Long packets can be ten
    // times cheaper only if the decoder gives up early in each instead of working through to the
    // end.
    EXPECT_LT(cpuTime(8000, 20), cpuTime(8, 20000) / 10) << "as many frames in all";
}

TEST(AacDecoder, MixesDownWhatWasAnnouncedAsMono) {
    Sink sink;
    const Packet stereo = TonePacket(CAudioEncoder::kAac, 44100, 2, &sink);
    auto decoder = CAudioDecoder::Create(CAudioDecoder::kAac, 0, 0);
    const Bytes mono = {0x12, 0x08};
    // The configuration says mono while the packet carries two channels; the output has to follow
    // the configuration, since the caller has set itself up for that.
    ASSERT_EQ(decoder->SetConfig(mono.data(), 2), 0);
    std::vector<int16_t> pcm(8192);
    int bytes = 16384;
    AudioPcmInfo info;
    ASSERT_EQ(
        decoder->Decode(stereo.data.data(), int(stereo.data.size()), pcm.data(), &bytes, &info), 0);
    EXPECT_EQ(info.channels, 1);
    // 1024 samples of one channel; stereo would take 4096 bytes.
    EXPECT_EQ(bytes, 2048);
}

TEST(OpusDecoder, TellsPacketsThatRepeatTheLastOne) {
    // The top bit of the first byte marks a CELT packet, a mode without redundancy, so the bytes
    // behind it don't matter.
    const Bytes celt = {0x80 | 0x78, 1, 2, 3};
    EXPECT_FALSE(OpusPacketHasFec(celt.data(), int(celt.size())));
    EXPECT_FALSE(OpusPacketHasFec(nullptr, 0));
    // SILK, 20 ms mono: the second bit of the frame is the redundancy flag.
    const Bytes with = {0x08, 0x40, 0, 0};
    // Just the first bit is set, which tells of voice activity and mustn't be taken for
    // redundancy.
    const Bytes without = {0x08, 0x80, 0, 0};
    EXPECT_TRUE(OpusPacketHasFec(with.data(), 4));
    EXPECT_FALSE(OpusPacketHasFec(without.data(), 4));
}

}  // namespace
}  // namespace AVE
