/*
 * Checks how CRtpParser turns what a source delivers into frames for a record. The fixture sends
 * sound to input pin 0 and pictures to input pin 1, and the output pins fill lists of formats and
 * frames that the tests compare. A signal names the kind of source: whole frames after
 * construction, numbered packets once a test signals kSignalTransport. The parser may hold frames
 * back in its transcoder or packet buffers, so tests that need the last of them first call Stop or
 * send kEndOfStream.
 */
#include "engine/record/record_input.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "engine/codec/audio/aac_config.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/media_frame.h"
#include "engine/video/nal_units.h"
#include "engine/video/video_packets.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

// The left side is taken by value, so a moved operand lends its buffer. The loops below that
// append thousands of pieces with std::move rely on this; otherwise each step would copy the whole
// picture.
Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Both forms of the start code occur in the input, also mixed within one frame, and the parser has
// to split at either.
const Bytes kStart = {0, 0, 0, 1};
const Bytes kShortStart = {0, 0, 1};
// 1280 x 720.
const Bytes kSps = {0x67, 0x64, 0x00, 0x1f, 0xac, 0xd9, 0x40, 0x50, 0x05, 0xbb, 0x01, 0x10, 0x00,
                    0x00, 0x03, 0x00, 0x10, 0x00, 0x00, 0x03, 0x03, 0x20, 0xf1, 0x83, 0x19, 0x60};
const Bytes kPps = {0x68, 0xeb, 0xe3, 0xcb, 0x22, 0xc0};
const Bytes kIdr = {0x65, 0x88, 0x84};
const Bytes kInter = {0x41, 0x9a, 0x24};
// The configuration as a source sends it ahead of a key frame. It is put together at run time from
// the constants above and has to stay below them.
const Bytes kSets = kStart + kSps + kStart + kPps;

// A copy of a frame that left the parser, made during the call. A MediaFrame merely points to its
// bytes, which need not outlast the call.
struct Sent {
    int64_t dtsMs;
    int64_t ptsMs;
    uint32_t flags;
    MediaFormat format;
    Bytes data;
    int64_t arrivalMs;
};

class RtpParser : public testing::Test {
protected:
    // The pins are connected before Init and Start, and the source is signalled last. Each test so
    // finds a running parser that expects whole frames.
    RtpParser() {
        ModulePin video = Keep(&m_videoFormats, &m_video);
        ModulePin audio = Keep(&m_audioFormats, &m_audio);
        m_parser.SetOutputPin(0, video);
        m_parser.SetOutputPin(1, audio);
        m_parser.SetVideoSizeCallback([this](int w, int h) { m_sizes.emplace_back(w, h); });
        m_parser.Init();
        m_parser.Start();
        Signal(kSignalRtmp);
    }

    // The lambdas copy the pointers, not the lists. The lists are members of the fixture, so the
    // pointers stay good while the lists grow.
    static ModulePin Keep(std::vector<MediaFormat>* formats, std::vector<Sent>* frames) {
        ModulePin pin;
        pin.format = [=](const MediaFormat& f) {
            formats->push_back(f);
            return 0;
        };
        pin.data = [=](MediaFrame& f) {
            frames->push_back({f.dts / kMs, f.pts / kMs, f.flags, f.format,
                               Bytes(f.Payload().begin(), f.Payload().end()), f.arrivalMs});
            return 0;
        };
        return pin;
    }

    // The begin of the stream goes in by the sound pin and the kind of source by the picture pin.
    // Tests of either medium rely on the pair.
    void Signal(int code) {
        m_parser.GetInputPin(0).SendCommand(ModuleCommand::kBeginOfStream);
        MediaFormat signal;
        signal.SetSignal(code);
        m_parser.GetInputPin(1).Send(signal);
    }

    // Returns what the pin answers, which is -1 for a refused frame. A negative ptsMs stands for a
    // pts equal to the dts. The format says 0 x 0, so a size reported later has to come from the
    // bitstream.
    int Video(const Bytes& data, int64_t dtsMs, uint32_t flags = 0, int codec = kCodecH264,
              int64_t ptsMs = -1) {
        Bytes buffer = data;
        MediaFrame frame;
        frame.dts = dtsMs * kMs;
        frame.pts = (ptsMs < 0 ? dtsMs : ptsMs) * kMs;
        frame.flags = kFrameTimed | kFrameFromSource | kFrameFormat | flags;
        frame.format.SetVideo(codec, 0, 0);
        frame.planes[0].data = buffer.data();
        frame.planes[0].length = int32_t(buffer.size());
        const int result = m_parser.GetInputPin(1).Send(frame);
        // The output has another layout than the input, and the parser has to build it in memory
        // of its own. Comparing with the untouched argument exposes a write into the source's
        // buffer.
        EXPECT_EQ(buffer, data) << "the source's memory is shared";
        return result;
    }

    // A piece of a frame, as the own transport brings it.
    void Packet(const test::PacketFields& fields, const Bytes& payload) {
        // Header and payload share a buffer that ends with this call, so the parser has to copy a
        // piece that waits for the rest of its frame.
        Bytes bytes = test::VideoPacketBytes(fields, {payload.begin(), payload.end()});
        MediaFrame frame;
        frame.dts = frame.pts = int64_t{fields.timeMs} * kMs;
        frame.arrivalMs = m_nowMs;
        frame.planes[0] = {bytes.data(), int32_t(bytes.size()), 0};
        m_parser.GetInputPin(1).Send(frame);
    }

    void AudioFormat(const MediaFormat& format) { m_parser.GetInputPin(0).Send(format); }
    void Audio(Bytes data, int64_t ms, int sequence) {
        MediaFrame frame;
        frame.dts = frame.pts = ms * kMs;
        frame.flags = 0x487;
        frame.arrivalMs = m_nowMs;
        // Cut to 16 bits, the number goes on at 0 after 65535. AFewPacketsMakeNoHoursOfSilence
        // counts up to 99200 and passes that point.
        frame.sequence = uint16_t(sequence);
        frame.planes[0].data = data.data();
        frame.planes[0].length = int32_t(data.size());
        m_parser.GetInputPin(0).Send(frame);
    }

    // Lets the tests compare units by content, whatever divides them: the input has start codes,
    // the output is of kCodecH264Length.
    static std::vector<Bytes> Units(const Sent& frame) {
        std::vector<Bytes> units;
        for (const auto unit : NalUnits(frame.data)) units.emplace_back(unit.begin(), unit.end());
        return units;
    }

    int64_t m_nowMs = 0;  // when frames come; 0: now
    CRtpParser m_parser;
    std::vector<Sent> m_video, m_audio;
    std::vector<MediaFormat> m_videoFormats, m_audioFormats;
    std::vector<std::pair<int, int>> m_sizes;
};

TEST_F(RtpParser, ARecordBeginsWithAWholeKeyFrame) {
    Video(kSets, 0, kFrameKey | kFrameConfig);
    Video(kStart + kInter, 0);
    EXPECT_TRUE(m_video.empty())
        << "neither the configuration alone nor a frame before a key frame";
    // This key frame has no sets of its own. Those that came alone before are remembered and put
    // in front of it.
    Video(kStart + kIdr, 40, kFrameKey);
    // Two units of one call, behind a long and a short start code, stay together as one frame.
    Video(kStart + kInter + kShortStart + kInter, 80);
    Video(kSets + kStart + kIdr, 120, kFrameKey);
    ASSERT_EQ(m_video.size(), 3u);
    EXPECT_EQ(Units(m_video[0]), (std::vector{kSps, kPps, kIdr}));
    EXPECT_EQ(Units(m_video[1]), (std::vector{kInter, kInter}));
    EXPECT_EQ(Units(m_video[2]), (std::vector{kSps, kPps, kIdr})) << "it had its own sets";
    EXPECT_EQ(m_video[0].format.codec, kCodecH264Length);
    EXPECT_TRUE(m_video[0].flags & kFrameKey);

    EXPECT_EQ(m_sizes, (std::vector{std::pair(1280, 720)})) << "reported once";
    ASSERT_EQ(m_videoFormats.size(), 1u);
    EXPECT_EQ(m_videoFormats[0].codec, kCodecH264Length);
    int width, height;
    m_parser.GetVideoSize(&width, &height);
    EXPECT_EQ(height, 720);
}

TEST_F(RtpParser, ConfigurationIsKeptWhileStopped) {
    m_parser.Stop();
    // Sets that arrive while the parser is stopped have to be remembered, but the key frame of
    // that time is not sent later. After Start the parser waits for the next one, which leaves as
    // SPS, PPS and IDR.
    Video(kSets, 0, kFrameKey | kFrameConfig);
    Video(kStart + kIdr, 0, kFrameKey);
    m_parser.Start();
    Video(kStart + kInter, 40);
    Video(kStart + kIdr, 5000, kFrameKey);
    ASSERT_EQ(m_video.size(), 1u);
    EXPECT_EQ(Units(m_video[0]).size(), 3u);
}

// Switched off and on again by the application.
TEST_F(RtpParser, PicturesThatReturnBeginWithAKeyFrame) {
    Video(kSets + kStart + kIdr, 0, kFrameKey);
    m_parser.GetInputPin(1).SendCommand(ModuleCommand::kEndOfStream);
    Video(kStart + kInter, 5000);
    EXPECT_EQ(m_video.size(), 1u) << "what it refers to was not received";
    Video(kSets + kStart + kIdr, 5040, kFrameKey);
    Video(kStart + kInter, 5080);
    EXPECT_EQ(m_video.size(), 3u);
}

TEST_F(RtpParser, ReorderedFramesKeepTheirDistance) {
    // The dts rise by 40 while the pts jump ahead and back, as with pictures stored out of their
    // order of display. Both have to leave as they came, neither sorted nor shifted to zero.
    const int64_t times[][2] = {{10000, 10080}, {10040, 10200}, {10080, 10120}, {10120, 10160}};
    for (const auto& [dts, pts] : times)
        Video(kSets + kStart + kIdr, dts, dts == 10000 ? uint32_t{kFrameKey} : 0, kCodecH264, pts);
    ASSERT_EQ(m_video.size(), 4u);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(m_video[i].dtsMs, times[i][0]);
        EXPECT_EQ(m_video[i].ptsMs, times[i][1]);
    }
}

TEST_F(RtpParser, NothingIsLostWhenTimeStepsBack) {
    Video(kSets + kStart + kIdr, 100, kFrameKey);
    Video(kStart + kInter, 140);
    Video(kStart + kInter, 140);
    Video(kStart + kInter, 139);
    Video(kStart + kInter, 180);
    Video(kSets + kStart + kIdr, 220, kFrameKey);
    std::vector<int64_t> times;
    for (const auto& frame : m_video) times.push_back(frame.dtsMs);
    EXPECT_EQ(times, (std::vector<int64_t>{100, 140, 140, 139, 180, 220}));

    MediaFormat mp3;
    mp3.SetAudio(kCodecMp3, 44100, 2, 1152);
    m_parser.SetRecordAudioCodec(CAudioEncoder::kMp3);
    AudioFormat(mp3);
    // A single byte is no frame that a decoder could use, so four results also show that MP3
    // enters an MP3 record unconverted. The step from 240 back to 230 costs nothing.
    for (int ms : {220, 240, 230, 250}) Audio({1}, ms, 0);
    EXPECT_EQ(m_audio.size(), 4u);
}

TEST_F(RtpParser, H265AndVp8) {
    const Bytes vps = {0x40, 1, 1};
    // Main profile, 1920 x 1088 as coded.
    const Bytes sps = {0x42, 0x01, 0x01, 0x01, 0x60, 0x00, 0x00, 0x03, 0x00, 0x90, 0x00, 0x00,
                       0x03, 0x00, 0x00, 0x03, 0x00, 0x78, 0xa0, 0x03, 0xc0, 0x80, 0x11, 0x07,
                       0xcb, 0x88, 0x15, 0xee, 0x45, 0x95, 0x4d, 0x40, 0x40, 0x40, 0x40, 0x20};
    const Bytes pps = {0x44, 1, 2};
    const Bytes slice = {0x26, 1, 3};
    Video(kStart + vps + kStart + sps + kStart + pps, 0, kFrameKey | kFrameConfig, kCodecH265);
    // Two start codes in a row enclose an empty unit, which has to vanish: four units come out.
    Video(kStart + kStart + slice, 0, kFrameKey, kCodecH265);
    ASSERT_EQ(m_video.size(), 1u);
    EXPECT_EQ(Units(m_video[0]), (std::vector{vps, sps, pps, slice}));
    EXPECT_EQ(m_video[0].format.codec, kCodecH265Length);

    // Width and height are 14-bit numbers with the low byte first: 0x4280 & 0x3FFF is 640, and
    // 0x01E0 is 480. The two bits above them are a scale and must not count.
    const Bytes vp8 = {0x10, 0, 0, 0x9D, 0x01, 0x2A, 0x80, 0x42, 0xE0, 0x01};
    Video(vp8, 40, kFrameKey, kCodecVp8);
    // Cut off before the size. The frame passes all the same but reports no new size.
    Video({0x10, 0, 0, 0x9D}, 80, kFrameKey, kCodecVp8);
    ASSERT_EQ(m_video.size(), 3u);
    EXPECT_EQ(m_video[1].data, vp8);
    EXPECT_EQ(m_sizes, (std::vector{std::pair(1920, 1088), {640, 480}}));
}

TEST_F(RtpParser, BrokenVideoIsRefusedFrameByFrame) {
    const Bytes cutSps(kSps.begin(), kSps.begin() + 6);
    Bytes countless = kSets + kStart + kIdr;
    // These 2100 units of two bytes are refused, while the next test passes 20000 larger ones. The
    // number of units alone is therefore not the limit.
    for (int i = 0; i < 2100; ++i) countless = std::move(countless) + kShortStart + Bytes{6, 5};
    // In turn: nothing at all, no start code, a unit of a single byte, the first byte of kIdr with
    // its top bit set, a cut SPS, start codes without a unit, and too many tiny units.
    for (const Bytes& broken :
         {Bytes{}, Bytes{1, 2, 3}, kStart + Bytes{0x41}, kStart + Bytes{0xE5, 1}, kStart + cutSps,
          kStart + kStart, countless})
        EXPECT_EQ(Video(broken, 0, kFrameKey), -1);
    EXPECT_TRUE(m_video.empty());
    // The refused frames must leave nothing behind that spoils a good one.
    Video(kSets + kStart + kIdr, 0, kFrameKey);
    EXPECT_EQ(m_video.size(), 1u);
}

TEST_F(RtpParser, TheLargestPicturePassesInSlicesOfSmallPackets) {
    constexpr size_t kSlices = 20000;
    // A slice takes 3 + 3 + 500 = 506 bytes, so the picture grows to about 10 MB.
    const Bytes slice = kShortStart + kIdr + Bytes(500, 0x55);
    Bytes picture = kSets;
    for (size_t i = 0; i < kSlices; ++i) picture = std::move(picture) + slice;
    Video(picture, 0, kFrameKey);
    ASSERT_EQ(m_video.size(), 1u);
    EXPECT_EQ(Units(m_video[0]).size(), 2 + kSlices);
}

TEST_F(RtpParser, SideInformationReachesTheApplication) {
    std::vector<Bytes> got;
    m_parser.SetMediaSideCallback(7, [&](int channel, const uint8_t* data, int length) {
        EXPECT_EQ(channel, 7);
        got.emplace_back(data, data + length);
    });
    const Bytes sei = {6, 5, 1, 'x', 0x80};
    const Bytes internal = {0x18, 0, 0, 3, 0xEA, 'x'};
    Video(kSets + kStart + kIdr + kShortStart + sei + kStart + internal, 0, kFrameKey);
    ASSERT_EQ(got.size(), 1u);
    // The unit arrives whole behind four more bytes. The other special unit is not passed on, yet
    // both stay in the recorded frame, which keeps its five units.
    EXPECT_EQ(got[0], (Bytes{0, 0, 3, 0xE8} + sei));
    EXPECT_EQ(Units(m_video.at(0)).size(), 5u);

    bool isWanted = false;
    // The last function is asked again for later frames, so a change of isWanted works without
    // setting the callback anew.
    m_parser.SetMediaSideCallback(
        7, [&](int, const uint8_t*, int) { got.emplace_back(); }, [&] { return isWanted; });
    Video(kStart + sei + kStart + kInter, 40);
    EXPECT_EQ(got.size(), 1u);
    isWanted = true;
    Video(kStart + sei + kStart + kInter, 80);
    EXPECT_EQ(got.size(), 2u);
}

// The application may wait there for who waits for the parser.
TEST_F(RtpParser, SideInformationHoldsUpNobody) {
    std::promise<void> inside, release;
    m_parser.SetMediaSideCallback(7, [&](int, const uint8_t*, int) {
        inside.set_value();
        release.get_future().wait();
    });
    std::thread source([&] {
        Video(kSets + kStart + kIdr + kStart + Bytes{6, 5, 1, 'x', 0x80}, 0, kFrameKey);
    });
    // Waits until the callback runs, so that Stop meets the parser in the middle of a frame.
    inside.get_future().wait();
    auto stopped = std::async(std::launch::async, [&] { m_parser.Stop(); });
    // If the parser held a lock during the callback that Stop needs, the five seconds would run
    // out. EXPECT goes on after a failure; ASSERT would return with the source thread still
    // joinable, which ends the process.
    EXPECT_EQ(stopped.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    release.set_value();
    source.join();
}

MediaFormat Aac(const Bytes& config, int rate, int channels) {
    MediaFormat format;
    format.SetAudio(kCodecAac, rate, channels, 1024, config);
    return format;
}

// A real AAC frame for this configuration, so the transcoder can decode it. Arbitrary bytes will
// do just where frames pass unchanged.
Bytes Silence(const Bytes& config) {
    const auto frame = GetAacSilentFrame(config.data(), int(config.size()));
    return Bytes(frame.begin(), frame.end());
}

TEST_F(RtpParser, AudioPassesOrIsTranscodedOnce) {
    const Bytes accepted = {0x12, 0x10};
    const Bytes foreign = {0x12, 0x10, 0x56, 0xE5, 0x00};
    // Refuses everything but one configuration, also what the transcoder makes of mono.
    m_parser.SetAudioConfigCheck([&](const uint8_t* config, int length) {
        return Bytes(config, config + length) == accepted ? 0 : -1;
    });
    AudioFormat(Aac(accepted, 44100, 2));
    const Bytes packet = Silence(accepted);
    // Each time is worked out from the start, so rounding does not add up: frame 49 stands at 1137
    // ms.
    for (int n = 0; n < 50; ++n) Audio(packet, n * 1024 * 1000 / 44100, n);
    ASSERT_EQ(m_audio.size(), 50u);
    EXPECT_EQ(m_audio[0].data, packet);
    EXPECT_EQ(m_audioFormats.size(), 1u);

    const Bytes mono = {0x12, 0x08};
    // Mono is refused and goes through the transcoder. The check refuses the transcoder's result
    // as well, which must not lead to another round or stop the sound.
    AudioFormat(Aac(mono, 44100, 1));
    const Bytes monoPacket = Silence(mono);
    for (int n = 50; n < 100; ++n) Audio(monoPacket, n * 1024 * 1000 / 44100, n);
    EXPECT_NEAR(double(m_audio.size()), 100, 2);
    ASSERT_EQ(m_audioFormats.size(), 2u);
    EXPECT_EQ(m_audioFormats[1].configLength, 2);
    EXPECT_NEAR(double(m_audio.back().dtsMs), 99 * 23.2, 50);

    AudioFormat(Aac(foreign, 44100, 2));
    for (int n = 100; n < 150; ++n) Audio(packet, n * 1024 * 1000 / 44100, n);
    // Two bytes instead of the five of foreign show that these frames went through the transcoder
    // too.
    EXPECT_EQ(m_audioFormats.back().configLength, 2);
    EXPECT_NEAR(double(m_audio.size()), 150, 4);
}

// What the transcoder still holds then belongs before them, not at the record's end.
TEST_F(RtpParser, TheTranscoderEndsWhenFramesFitAgain) {
    const Bytes accepted = {0x12, 0x10}, mono = {0x12, 0x08};
    m_parser.SetAudioConfigCheck([&](const uint8_t* config, int length) {
        return Bytes(config, config + length) == accepted ? 0 : -1;
    });
    int n = 0;
    for (const Bytes& config : {accepted, mono, accepted}) {
        AudioFormat(Aac(config, 44100, config == mono ? 1 : 2));
        // n runs on across the configurations, and with it times and numbers. end is fixed on
        // entry, so each configuration gets 50 frames.
        for (const int end = n + 50; n < end; ++n)
            Audio(Silence(config), n * 1024 * 1000 / 44100, n);
    }
    const size_t count = m_audio.size();
    EXPECT_NEAR(double(count), 150, 3);
    m_parser.Stop();
    // Nothing may be left for Stop to send: the rest of the mono part had to leave when the
    // accepted configuration returned.
    EXPECT_EQ(m_audio.size(), count);
}

TEST_F(RtpParser, AnMp3RecordTakesItsProfile) {
    GetEngineConfig().SetConfig("audio_profile=medium");
    m_parser.SetRecordAudioCodec(CAudioEncoder::kMp3);
    const Bytes config = {0x11, 0x90};
    AudioFormat(Aac(config, 48000, 2));
    const Bytes packet = Silence(config);
    for (int n = 0; n < 100; ++n) Audio(packet, n * 1024 / 48, n);
    // The configuration belongs to the whole process. It is put back before the ASSERT lines,
    // which could leave the test early and keep the medium profile for later tests.
    GetEngineConfig().SetConfig("audio_profile=high");
    ASSERT_FALSE(m_audioFormats.empty());
    EXPECT_EQ(m_audioFormats[0].codec, kCodecMp3);
    EXPECT_EQ(m_audioFormats[0].sampleRate, 16000);
    ASSERT_FALSE(m_audio.empty());
    // The last input stands at about 2109 ms. An MP3 frame at 16000 Hz holds 576 samples, or 36
    // ms, and the encoder lags behind, hence the wide margin.
    EXPECT_NEAR(double(m_audio.back().dtsMs), 99 * 21.3, 150);
}

// What the encoder holds back belongs to the record that ends, not to the next one.
TEST_F(RtpParser, TranscodedAudioEndsWithItsRecord) {
    constexpr double kFrameMs = 1024 / 44.1;
    const Bytes config = {0x12, 0x10};
    const Bytes packet = Silence(config);
    for (const int codec : {CAudioEncoder::kAac, CAudioEncoder::kMp3}) {
        // Refusing whatever comes sends the sound through the encoder also when the record wants
        // AAC.
        m_parser.SetAudioConfigCheck([](const uint8_t*, int) { return -1; });
        m_parser.SetRecordAudioCodec(codec);
        AudioFormat(Aac(config, 44100, 2));
        // The second record begins an hour later in stream time and has to start clean, without
        // samples of the first.
        for (const int beginMs : {0, 3600 * 1000}) {
            m_audio.clear();
            m_video.clear();
            m_parser.Start();
            for (int n = 0; n < 40; ++n) {
                Audio(packet, beginMs + int64_t(n * kFrameMs), n);
                if (n == 0) Video(kSets + kStart + kIdr, beginMs, kFrameKey);
            }
            m_parser.Stop();
            ASSERT_FALSE(m_audio.empty());
            // The time of the last frame plus its length. 40 frames are 928.8 ms: an earlier end
            // means that sound was held back, and 43 frames or more mean that too much was added.
            const double endMs = double(m_audio.back().dtsMs - beginMs) + kFrameMs;
            EXPECT_GE(endMs, 40 * kFrameMs - 2) << codec;
            EXPECT_LT(endMs, 43 * kFrameMs) << codec;
        }
    }
}

// Files without time stamps are as long as their samples make them.
TEST_F(RtpParser, ConvertedAudioKeepsItsLength) {
    m_parser.SetRecordAudioCodec(CAudioEncoder::kMp3);
    const Bytes config = {0x11, 0x88};
    AudioFormat(Aac(config, 48000, 1));
    for (int n = 0; n < 1000; ++n) Audio(Silence(config), 1000 + n * 1024 / 48, n);
    ASSERT_FALSE(m_audio.empty());
    // Each MP3 frame is 1152 / 44.1 = 26.12 ms long. Over some 21 s the samples may differ from
    // the time stamps by 3 ms, so the change from 48 to 44.1 kHz must not lose any along the way.
    EXPECT_NEAR(double(m_audio.size() - 1) * 1152 / 44.1,
                double(m_audio.back().dtsMs - m_audio.front().dtsMs), 3);
}

TEST_F(RtpParser, AnMp3RecordKeepsItsChannels) {
    m_parser.SetRecordAudioCodec(CAudioEncoder::kMp3);
    for (const int channels : {2, 1}) {
        // channels << 3 gives 0x10 for stereo and 0x08 for mono, as in the configurations above.
        const Bytes config = {0x12, uint8_t(channels << 3)};
        AudioFormat(Aac(config, 44100, channels));
        // Stereo takes the time up to 460 ms and mono begins at 500, so time goes forward across
        // the change.
        for (int n = 0; n < 20; ++n) Audio(Silence(config), (2 - channels) * 500 + n * 23, n);
    }
    ASSERT_FALSE(m_audioFormats.empty());
    // The mono sound is fitted to the two channels with which the record began.
    EXPECT_EQ(m_audioFormats.back().channels, 2);
}

// The own transport brings frames in pieces. Also those that are still held belong to the record.
TEST_F(RtpParser, JoinsThePacketsOfTheOwnTransport) {
    Signal(kSignalTransport);
    const Bytes idr = kSets + kStart + kIdr + Bytes(30, 1);
    Packet({.number = 0, .timeMs = 0}, kStart + kInter + Bytes(30, 1));
    // This piece opens the key frame and the next one ends it. The picture before them is dropped,
    // as no key frame has come yet.
    Packet({.number = 1, .timeMs = 40, .last = false, .key = true}, idr);
    Packet({.number = 2, .timeMs = 40, .first = false, .key = true}, {7, 7});
    for (uint16_t n = 3; n < 53; ++n)
        Packet({.number = n, .timeMs = n * 40u}, kStart + kInter + Bytes(30, 1));
    m_parser.Stop();
    // The joined key frame and the 50 pictures of the loop. Stop has to send those that are still
    // held before it returns.
    ASSERT_EQ(m_video.size(), 51u);
    ASSERT_EQ(Units(m_video[0]).size(), 3u);
    EXPECT_EQ(Units(m_video[0])[2], (kIdr + Bytes(30, 1) + Bytes{7, 7}));
    EXPECT_EQ(m_video[50].dtsMs - m_video[0].dtsMs, 51 * 40);
    EXPECT_EQ(m_sizes, (std::vector{std::pair(1280, 720)}));

    m_parser.Start();
    Packet({.number = 53, .timeMs = 3000}, kStart + kInter + Bytes(30, 1));
    m_parser.Stop();
    EXPECT_EQ(m_video.size(), 51u) << "the next record begins with a key frame";

    m_parser.Start();
    Packet({.number = 100, .timeMs = 4000, .key = true}, idr);
    m_parser.GetInputPin(1).SendCommand(ModuleCommand::kEndOfStream);
    Packet({.number = 0, .timeMs = 4040, .key = true}, idr);
    m_parser.Stop();
    EXPECT_EQ(m_video.size(), 53u) << "the picture was off, and its packets are counted anew";
}

// Nothing came for a while, but nothing is missing either. Or the sender counts anew.
TEST_F(RtpParser, PicturesGoOnAfterAPauseOfTheOwnTransport) {
    Signal(kSignalTransport);
    const Bytes idr = kSets + kStart + kIdr + Bytes(30, 1), inter = kStart + kInter + Bytes(30, 1);
    const auto pause = [&] {
        for (const auto code : {ModuleCommand::kStreamInterrupted, ModuleCommand::kStreamResumed})
            for (const int pin : {0, 1}) m_parser.GetInputPin(pin).SendCommand(code);
    };
    Packet({.number = 100, .timeMs = 0, .key = true}, idr);
    pause();
    Packet({.number = 101, .timeMs = 6000}, inter);
    pause();
    // Number 102 is missing and this is no key frame, so it stays out. Number 101 followed 100
    // directly and passes in spite of its six seconds. The key frame with number 7 passes although
    // number and time go back.
    Packet({.number = 103, .timeMs = 12000}, inter);
    pause();
    Packet({.number = 7, .timeMs = 0, .key = true}, idr);
    Packet({.number = 8, .timeMs = 40}, inter);
    m_parser.Stop();
    EXPECT_EQ(m_video.size(), 4u) << "all but the one behind a gap";
}

// The notice that the camera or the stream is on again is lost at first, and overtaken by media.
TEST_F(RtpParser, ALateNoticeCostsNothing) {
    Signal(kSignalTransport);
    const Bytes idr = kSets + kStart + kIdr + Bytes(30, 1), inter = kStart + kInter + Bytes(30, 1);
    Packet({.number = 0, .timeMs = 0, .key = true}, idr);
    m_parser.GetInputPin(1).SendCommand(ModuleCommand::kCameraOff);
    // Packets after kCameraOff show that the camera is on again, so they are taken without waiting
    // for kCameraOn. When that command comes late, it must not make the parser wait for a new key
    // frame: the last picture is none.
    Packet({.number = 1, .timeMs = 5000, .key = true}, idr);
    Packet({.number = 2, .timeMs = 5040}, inter);
    m_parser.GetInputPin(1).SendCommand(ModuleCommand::kCameraOn);
    Packet({.number = 3, .timeMs = 5080}, inter);

    AudioFormat(Aac({0x12, 0x10}, 44100, 2));
    m_parser.GetInputPin(0).SendCommand(ModuleCommand::kStreamInterrupted);
    // The same for sound: ten frames come before the notice and ten after it, and all twenty
    // count.
    for (int n = 0; n < 10; ++n) Audio({1, 2, 3}, 5000 + n * 23, n);
    m_parser.GetInputPin(0).SendCommand(ModuleCommand::kStreamResumed);
    for (int n = 10; n < 20; ++n) Audio({1, 2, 3}, 5000 + n * 23, n);
    m_parser.Stop();
    EXPECT_EQ(m_video.size(), 4u);
    EXPECT_EQ(m_audio.size(), 20u);
}

// Packets of the own transport may be lost for good.
TEST_F(RtpParser, LostAacFramesBecomeSilence) {
    Signal(kSignalTransport);
    const Bytes config = {0x11, 0x90};
    AudioFormat(Aac(config, 48000, 2));
    const Bytes packet = {1, 2, 3};
    for (const int n : {0, 1, 3, 4}) Audio(packet, n * 1024 / 48, n);
    // Number 2 was left out above. The end of the stream releases frames that may still wait for
    // it.
    m_parser.GetInputPin(0).SendCommand(ModuleCommand::kEndOfStream);
    ASSERT_EQ(m_audio.size(), 5u);
    EXPECT_EQ(m_audio[1].data, packet);
    EXPECT_EQ(m_audio[2].data, Silence(config));
    // The silent frame has to look like any other to the record, without the mark of a loss.
    EXPECT_FALSE(m_audio[2].flags & kFrameLost);
}

// However long its buffers hold them: the record would take a pause for a jump.
TEST_F(RtpParser, FramesOfTheOwnTransportKeepTheTimeOfTheirArrival) {
    Signal(kSignalTransport);
    AudioFormat(Aac({0x11, 0x90}, 48000, 2));
    const Bytes idr = kSets + kStart + kIdr + Bytes(30, 1);
    // Indexed by packet number: 1003 belongs to the lost packet and is not used.
    const int arrivals[] = {1000, 1001, 1002, 1003, 61000};
    for (const uint16_t n : {0, 1, 2, 4}) {  // one is lost
        m_nowMs = arrivals[n];
        Audio({1, 2, 3}, n * 1024 / 48, n);
        Packet({.number = n, .timeMs = n * 40u, .key = true, .frameNumber = n}, idr);
    }
    m_parser.Stop();
    std::vector<int64_t> sounds, pictures;
    for (const Sent& frame : m_audio) sounds.push_back(frame.arrivalMs);
    for (const Sent& frame : m_video) pictures.push_back(frame.arrivalMs);
    // Four packets make five sounds: the silence for number 3 takes the arrival time of number 4.
    // Lost pictures get no substitute, so there are four.
    EXPECT_EQ(sounds, (std::vector<int64_t>{1000, 1001, 1002, 61000, 61000}));
    EXPECT_EQ(pictures, (std::vector<int64_t>{1000, 1001, 1002, 61000}));
}

// Each pair of packets claims that 200 were lost between them.
TEST_F(RtpParser, AFewPacketsMakeNoHoursOfSilence) {
    Signal(kSignalTransport);
    AudioFormat(Aac({0x11, 0x90}, 48000, 2));
    // A hundred rounds bring 400 packets. Filling each gap by its numbers would make about 99200
    // frames, or 35 minutes. The time stamps span 99.2 s, about 4650 frames of 21.3 ms, which the
    // upper bound just admits; the lower one shows that gaps are still filled in part.
    for (int n = 0; n < 100000; n += 1000) {
        for (const int next : {0, 1, 2, 200}) Audio({1, 2, 3}, n + next, n + next);
    }
    m_parser.Stop();
    EXPECT_GT(m_audio.size(), 2000u);
    EXPECT_LT(m_audio.size(), 5000u);
}

}  // namespace
}  // namespace AVE
