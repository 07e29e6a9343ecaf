// Pulls from real servers: nginx and ffmpeg.
#include <gtest/gtest.h>

#include <algorithm>
#include <future>

#include "engine/control/play.h"
#include "engine/modules/net-src/rtmp-src/flv_parser.h"
#include "engine/modules/net-src/rtmp-src/rtmp_client.h"
#include "support/media_server.h"

namespace AVE {
namespace {

// What the source should have made of a file: each packet's time and size. FLV stores H.264 with
// 4-byte lengths, in whose place the start codes stand, so sizes agree.
std::vector<test::Packet> Received(const test::FrameSink& sink) {
    // Times are brought from units of 100 ns to milliseconds. Config frames are left out, as the
    // probed file does not count them, and sound always counts as a key frame.
    std::vector<test::Packet> out;
    for (const auto& f : sink.Frames())
        if (!f.IsConfig())
            out.push_back({f.video, f.pts / 10000, f.dts / 10000,
                           static_cast<int>(f.payload.size()), !f.video || f.IsKey()});
    return out;
}

std::vector<test::Packet> OfKind(std::vector<test::Packet> packets, bool video) {
    std::erase_if(packets, [&](const test::Packet& p) { return p.video != video; });
    return packets;
}

// Compares what the sink got with the packets probed in the file, sound and pictures apart: the
// order within a kind matters, how the two interleave does not.
void ExpectWhole(const test::Play& play, const std::string& file) {
    const auto want = test::ProbePackets(file), got = Received(play.sink);
    // Without this, a clip that failed to encode would agree with a sink that received nothing.
    ASSERT_GT(want.size(), 100u);
    for (const bool video : {false, true}) {
        SCOPED_TRACE(video ? "video" : "audio");
        const auto w = OfKind(want, video), g = OfKind(got, video);
        EXPECT_EQ(g.size(), w.size());
        // This is the length of the common beginning, since mismatch stops at the end of the
        // shorter list. With 75 packets wanted and 70 equal ones received it is 70, and the
        // message shows the wanted time of packet 70 and -1 for the missing one.
        const size_t same = std::mismatch(w.begin(), w.end(), g.begin(), g.end()).first - w.begin();
        EXPECT_EQ(same, w.size()) << "first difference at dts "
                                  << w[std::min(same, w.size() - 1)].dtsMs << ", got "
                                  << (same < g.size() ? g[same].dtsMs : -1);
    }
}

// The server and the clip are made once and shared by the tests, which therefore use stream and
// file names of their own.
class Pull : public testing::Test {
protected:
    static void SetUpTestSuite() {
        server = std::make_unique<test::MediaServer>();
        ASSERT_TRUE(server->Start()) << server->Log();
        // With B-frames the decoding and presentation times differ, so mixing them up would be
        // noticed.
        clip = server->MakeClip("clip.flv", {.seconds = 3, .bFrames = 2});
        ASSERT_NE(clip, "") << server->Log("clip.flv.encode.log");
    }
    static void TearDownTestSuite() { server.reset(); }

    static std::unique_ptr<test::MediaServer> server;
    static std::string clip;
};
std::unique_ptr<test::MediaServer> Pull::server;
std::string Pull::clip;

TEST_F(Pull, RtmpGivesEveryFrame) {
    test::Play play;
    // The play is opened and has started before the publisher comes, so the stream can be expected
    // from its very first frame.
    ASSERT_EQ(play.Open(server->RtmpUrl("a")), 0);
    ASSERT_TRUE(play.WaitForStart());
    auto feed = server->Publish(clip, "a", 4);
    EXPECT_EQ(feed.Wait(), 0);
    // One more than the packets, because the sink also holds a config frame that Received leaves
    // out.
    play.sink.WaitForFrames(test::ProbePackets(clip).size() + 1);
    ExpectWhole(play, clip);
    EXPECT_FALSE(play.WaitedForStart());

    const auto formats = play.sink.Formats();
    ASSERT_EQ(formats.size(), 2u);
    EXPECT_EQ(formats[0].codec, kSignalRtmp);
    EXPECT_EQ(formats[1].codec, kCodecAac);
    EXPECT_EQ(formats[1].sampleRate, 44100);
    EXPECT_EQ(formats[1].channels, 2);
    EXPECT_EQ(formats[1].samplesPerFrame, 1024);

    EXPECT_EQ(play.proxy.GetStreamId(), "stream");
    // Closed by hand here to see the end reported and the stream id gone. The destructor of Play
    // closes once more afterwards.
    play.proxy.CloseSource();
    EXPECT_EQ(play.Ends(), std::vector{0});
    EXPECT_EQ(play.proxy.GetStreamId(), std::nullopt);
}

TEST_F(Pull, HttpFlvGivesEveryFrame) {
    const int port = test::FreePort();
    // The same clip comes from ffmpeg in the first case and from nginx in the second. The body is
    // framed differently, and the packets must not show it.
    auto ffmpeg = server->ServeOnce(clip, port, 4);
    const struct {
        const char* what;
        std::string url;
    } cases[] = {
        {"chunked, from ffmpeg", "http://127.0.0.1:" + std::to_string(port) + "/live/s.flv"},
        {"a file, from nginx", server->HttpUrl("clip.flv")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        test::Play play;
        ASSERT_EQ(play.Open(c.url), 0);
        play.sink.WaitForFrames(test::ProbePackets(clip).size() + 1);
        ExpectWhole(play, clip);
        EXPECT_FALSE(play.WaitedForStart());
    }
}

TEST_F(Pull, Mp3IsLearntFromItsFrames) {
    const auto mp3 = server->MakeClip(
        "mp3.flv", {.seconds = 3, .sampleRate = 22050, .audioCodec = "libmp3lame"});
    test::Play play;
    ASSERT_EQ(play.Open(server->HttpUrl("mp3.flv")), 0);
    // The result is not checked, since ExpectWhole decides. The shorter timeout limits the wait if
    // the extra frame does not come.
    play.sink.WaitForFrames(test::ProbePackets(mp3).size() + 1, std::chrono::seconds(2));
    ExpectWhole(play, mp3);
    const auto formats = play.sink.Formats();
    ASSERT_EQ(formats.size(), 2u);
    EXPECT_EQ(formats[1].codec, kCodecMp3);
    EXPECT_EQ(formats[1].sampleRate, 22050);
    // MPEG-2 Layer III, which 22050 Hz implies, has 576 samples in a frame where MPEG-1 has 1152.
    // FLV carries no config for MP3, so this has to come from the frame headers.
    EXPECT_EQ(formats[1].samplesPerFrame, 576);
    EXPECT_EQ(formats[1].configLength, 0);
}

// Our own publisher, watched by our own player.
TEST_F(Pull, PublishedStreamArrivesWhole) {
    test::Play play;
    ASSERT_EQ(play.Open(server->RtmpUrl("own")), 0);
    ASSERT_TRUE(play.WaitForStart());

    // The promise and the list are declared before the publisher, whose delegate refers to them,
    // so they outlive it.
    std::promise<void> started;
    std::vector<std::pair<RtmpState, RtmpError>> end;
    CRtmpClient publisher("test");
    publisher.SetEventDelegate([&](RtmpState state, RtmpError error) {
        if (state == RtmpState::PublishStarted) started.set_value();
        if (state == RtmpState::Disconnected) end.emplace_back(state, error);
    });
    ASSERT_EQ(publisher.Publish(server->RtmpUrl("own").c_str(), nullptr), 0);
    // Nothing is sent until the server has accepted the stream.
    ASSERT_EQ(started.get_future().wait_for(std::chrono::seconds(5)), std::future_status::ready);

    EXPECT_EQ(publisher.SendMetaData({.width = 320, .height = 180}, 0), 0);
    std::ifstream in(clip, std::ios::binary);
    std::vector<uint8_t> flv{std::istreambuf_iterator<char>(in), {}};
    // The parser takes the file apart and hands each tag's payload and time to the publisher, all
    // within this one call and without pacing.
    CFlvParser(
        [&](uint8_t* d, int n, uint32_t t) {
            publisher.SendAudio({d, size_t(n)}, t);
        },
        [&](uint8_t* d, int n, uint32_t t) {
            publisher.SendVideo({d, size_t(n)}, t);
        },
        [](CFlvParser::Event) {})
        .Parse(flv.data(), static_cast<int>(flv.size()));
    play.sink.WaitForFrames(test::ProbePackets(clip).size() + 1);
    ExpectWhole(play, clip);

    publisher.Unpublish();
    publisher.Stop();
    // An orderly stop must be reported once, and as no error.
    EXPECT_EQ(end, (std::vector{std::pair(RtmpState::Disconnected, RtmpError::None)}));
    EXPECT_EQ(publisher.SendAudio({}, 0), -1);
}

// Long streams: the time field ends at 24 bits (4 h 40 min) in the short RTMP header and, as read,
// at 31 (25 days). Each clip plays across one border.
TEST_F(Pull, RtmpTimeGoesOnBeyondItsField) {
    const auto want = OfKind(test::ProbePackets(clip), true);
    for (const int64_t border : {int64_t{1} << 24, int64_t{1} << 31}) {
        SCOPED_TRACE(border);
        test::Play play;
        const std::string stream = "long" + std::to_string(border);
        ASSERT_EQ(play.Open(server->RtmpUrl(stream)), 0);
        ASSERT_TRUE(play.WaitForStart());
        // The offset is in whole seconds. For 2^24 = 16777216 it is 16777 - 1 = 16776 s, which is
        // 1216 ms before the border; for 2^31 it is 1648 ms before. The clip of 3 seconds crosses
        // both.
        auto feed = server->Publish(clip, stream, 4,
                                    {"-output_ts_offset", std::to_string(border / 1000 - 1)});
        EXPECT_EQ(feed.Wait(), 0);
        play.sink.WaitForFrames(test::ProbePackets(clip).size() + 1);
        const auto got = OfKind(Received(play.sink), true);
        ASSERT_EQ(got.size(), want.size());
        EXPECT_LT(got.front().dtsMs, border);
        EXPECT_GT(got.back().dtsMs, border);
        // Distances from the first picture are compared, as the offset moves all times alike.
        for (size_t i = 0; i < want.size(); ++i)
            ASSERT_EQ(got[i].dtsMs - got[0].dtsMs, want[i].dtsMs - want[0].dtsMs) << i;
    }
}

// The same for the 32 bits of FLV, with a clip that ends after the wrap.
TEST_F(Pull, HttpFlvTimeGoesOnBeyondItsField) {
    std::ifstream in(clip, std::ios::binary);
    std::string flv{std::istreambuf_iterator<char>(in), {}};
    // The wrap comes about 1.5 seconds into the clip. The value is kept in 64 bits, since the
    // expected times go beyond 32.
    const int64_t start = 0xFFFFFFFF - 1500;
    // Without the cast a char above 127 could be negative and would spill ones into the higher
    // bits.
    const auto byte = [&](size_t at) -> uint32_t { return static_cast<uint8_t>(flv[at]); };
    // The first tag follows 9 bytes of file header and 4 of previous tag size.
    for (size_t tag = 13; tag + 11 < flv.size();) {
        const uint32_t size = byte(tag + 1) << 16 | byte(tag + 2) << 8 | byte(tag + 3);
        // FLV keeps the lower 24 bits of the time in bytes 4 to 6 and the top 8 in byte 7. The sum
        // wraps at 32 bits: a tag at 2000 ms becomes 4294967795 - 4294967296 = 499.
        const uint32_t time =
            (byte(tag + 7) << 24 | byte(tag + 4) << 16 | byte(tag + 5) << 8 | byte(tag + 6)) +
            static_cast<uint32_t>(start);
        for (int i = 0; i < 3; ++i) flv[tag + 4 + i] = static_cast<char>(time >> (16 - 8 * i));
        flv[tag + 7] = static_cast<char>(time >> 24);
        // An 11 byte header, the data, and 4 bytes that repeat the tag's size.
        tag += 11 + size + 4;
    }
    std::ofstream(server->Dir().File("www/wrap.flv"), std::ios::binary) << flv;

    const auto want = test::ProbePackets(clip);
    test::Play play;
    ASSERT_EQ(play.Open(server->HttpUrl("wrap.flv")), 0);
    ASSERT_TRUE(play.sink.WaitForFrames(want.size() + 1));
    const auto got = Received(play.sink);
    ASSERT_EQ(got.size(), want.size());
    // The tag written as 499 has to come out as 4294967795 again, so the source must have counted
    // the wrap.
    for (size_t i = 0; i < want.size(); ++i) ASSERT_EQ(got[i].dtsMs, want[i].dtsMs + start) << i;
}

}  // namespace
}  // namespace AVE
