/*
 * Runs the engine, mostly against a local media server, and checks what it leaves behind: the
 * files, which are probed and decoded again, and the notifications kept in m_receiver. Where a
 * stream is recorded, StartRecord comes before StartPlay so that the file gets the first frames.
 * The test then waits for the recorded time to grow or the record to begin, and stops. A record
 * that ends well has reason 0.
 */
#include <gtest/gtest.h>

#include "engine/control/engine_fixture.h"
#include "support/decode_errors.h"
#include "support/media_server.h"

namespace AVE {
namespace {

TEST_F(EngineTest, RecordsTwelveStreamsAtOnceIntoEveryContainer) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    const auto clip = server.MakeClip("clip.flv", {.seconds = 3});
    ASSERT_FALSE(clip.empty());
    const auto source = test::ProbePackets(clip);
    const auto videoFrames = std::count_if(source.begin(), source.end(),
                                           [](const auto& packet) { return packet.video; });

    ASSERT_FALSE(server.MakeClip("low.flv", {.seconds = 3, .sampleRate = 24000}).empty());
    const std::string live = server.RtmpUrl("s"), http = server.HttpUrl("clip.flv"),
                      lowRate = server.HttpUrl("low.flv");

    struct Case {
        const char* name;
        std::string url;
        RecordSettings record;
        bool video = true;
    };
    // The twelve cases take up the channels that the fixture allows. The seconds of c.mp4 and
    // f.m3u8 shorten nothing: both must hold as many video frames as the clip. An ending in
    // capitals, as in j.FLV, has to be understood too.
    const Case cases[] = {
        {"a.flv", live, {}},
        {"b.mp4", live, {}},
        {"c.mp4", live, {.seconds = 1}},
        {"d.mkv", live, {}},
        {"e.ts", live, {}},
        {"f.m3u8", live, {.seconds = 2}},
        {"g.mp3", live, {.streams = kStreamAudio}, false},
        {"h.aac", live, {.streams = kStreamAudio}, false},
        {"i.mp4", live, {.streams = kStreamVideo}},
        {"j.FLV", http, {}},
        {"k.mp4", lowRate, {}},
        {"l.ts", lowRate, {}},
    };

    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    for (int i = 0; const auto& c : cases) {
        RecordSettings record = c.record;
        record.path = server.Dir().File(c.name);
        EXPECT_EQ(m_engine->StartRecord(i, record), 0);
        EXPECT_EQ(m_engine->StartPlay(c.url.c_str(), i, nullptr, 100 + i, c.name), 0);
        ++i;
    }
    // The feed starts after play 0 has begun. The files are compared with the clip frame for frame
    // in number, so its first ones must not go by unseen.
    ASSERT_TRUE(m_receiver.WaitFor([&] { return m_receiver.playing.count(0) > 0; }));
    auto feed = server.Publish(clip, "s", 2);
    ASSERT_EQ(feed.Wait(), 0);
    // 2500 of the clip's 3000 ms show that each record runs; the rest is awaited afterwards, on
    // channel 0.
    for (int i = 0; i < 12; ++i) EXPECT_TRUE(WaitForRecordedTime(i, 2500));
    WaitForQuietRecord(0);

    for (int i = 0; const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(m_engine->StopRecord(i), 0);
        const auto path = server.Dir().File(c.name);
        EXPECT_EQ(m_receiver.records[path].begun, 1);
        EXPECT_EQ(m_receiver.records[path].ends, std::vector{0});
        EXPECT_EQ(test::DecodeErrors(path), "");
        const auto recorded = test::ProbePackets(path);
        EXPECT_EQ(std::count_if(recorded.begin(), recorded.end(),
                                [](const auto& packet) { return packet.video; }),
                  c.video ? videoFrames : 0);
        // Takes the largest timestamp, whatever the order of the packets. A packet's time is its
        // start, so the last one lies somewhat before the clip's 3000 ms. i.mp4 asks for video
        // alone and is not held to this.
        int64_t audioEndMs = 0;
        for (const auto& packet : recorded)
            if (!packet.video) audioEndMs = std::max(audioEndMs, packet.ptsMs);
        if (c.record.streams & kStreamAudio) {
            EXPECT_GT(audioEndMs, 2800);
        }
        ++i;
    }
    EXPECT_EQ(m_receiver.sizes[0], std::pair(320, 180));
    EXPECT_EQ(StopEngine(), 0);
}

TEST_F(EngineTest, FullDiskEndsOneRecordAndTheOthersGoOn) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    const auto clip = server.MakeClip("clip.flv", {.seconds = 2});
    const auto full = server.Dir().File("full.flv"), good = server.Dir().File("good.flv");
    // On Linux each write to /dev/full fails as on a full disk. The link gives it a name whose
    // ending is that of a container.
    std::filesystem::create_symlink("/dev/full", full);

    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    for (int i = 0; const auto& path : {full, good}) {
        m_engine->StartRecord(i, {.path = path});
        // i is raised here, after the record on the same channel was started with it.
        m_engine->StartPlay(server.HttpUrl("clip.flv").c_str(), i++, nullptr, 0, nullptr);
    }
    EXPECT_TRUE(WaitForRecordedTime(0, 1));
    EXPECT_TRUE(WaitForRecordedTime(1, 1850));
    StopEngine();
    // The list has one reason: stopping the engine adds no second end to a record that has failed
    // already.
    EXPECT_EQ(m_receiver.records[full].ends, std::vector{4});
    EXPECT_EQ(m_receiver.records[good].ends, std::vector{0});
    EXPECT_EQ(test::DecodeErrors(good), "");
}

// In a mode without a mix, pictures are decoded for whoever asks.
TEST_F(EngineTest, ShowsPicturesOfAStreamThatIsRecorded) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    ASSERT_FALSE(server.MakeClip("clip.flv", {.seconds = 4}).empty());
    // Static because the callback below captures nothing, atomic because pictures may arrive while
    // the test polls.
    static std::atomic<int> pictures;
    pictures = 0;
    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    EXPECT_EQ(m_engine->EnableVideoDecodeInFeatureRecord(2, true), -1) << "nobody looks";
    m_engine->SetVideoFrameCallback(
        [](void*, int channel, const MediaFrame& picture) {
            if (channel == 2 && picture.format.width == 320 && picture.planes[2].length > 0)
                ++pictures;
        },
        nullptr);
    EXPECT_EQ(m_engine->EnableVideoDecodeInFeatureRecord(2, true), 0);
    m_engine->StartPlay(server.HttpUrl("clip.flv").c_str(), 2, nullptr, 0, nullptr);
    const auto shows = [&](int before) {
        // Up to 1000 waits of 10 ms, ten seconds in all, for a picture beyond the given count.
        for (int i = 0; i < 1000 && pictures <= before; ++i) std::this_thread::sleep_for(10ms);
        return pictures > before;
    };
    EXPECT_TRUE(shows(0)) << "before a record";
    std::this_thread::sleep_for(300ms);  // until the clip is decoded
    // The first play has shown its pictures by now, so a higher count has to come from the play
    // that is being recorded.
    const int before = pictures;
    const auto path = server.Dir().File("a.flv");
    m_engine->StartRecord(2, {.path = path});  // first: the server sends the clip at once
    m_engine->StartPlay(server.HttpUrl("clip.flv").c_str(), 2, nullptr, 0, nullptr);
    EXPECT_TRUE(WaitForRecordedTime(2, 1500));
    EXPECT_TRUE(shows(before)) << "during one";
    m_engine->StopRecord(2);
    EXPECT_EQ(m_engine->EnableVideoDecodeInFeatureRecord(2, false), 0);
    EXPECT_EQ(StopEngine(), 0);
    EXPECT_EQ(test::DecodeErrors(path), "");
}

TEST_F(EngineTest, RefusesWhatItCannotDo) {
    EXPECT_EQ(StopEngine(), -1) << "not started";
    EXPECT_EQ(m_engine->StartPlay("rtmp://h/a/s", 0, nullptr, 0, nullptr), -1);
    // A refused start still notifies an end with its reason, which is checked further down. Each
    // try has a path of its own, as the receiver keeps records by path.
    EXPECT_EQ(m_engine->StartRecord(0, {.path = "early.flv"}), -1);

    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    EXPECT_EQ(m_engine->Start(EngineMode::RecordOnly), 0) << "keeps running";
    EXPECT_EQ(m_engine->Uninit(), -1) << "while started";
    EXPECT_EQ(m_engine->StartPlay("gopher://h/s", 0, nullptr, 0, nullptr), -1);
    // Out of range, as max_channels is 12.
    EXPECT_EQ(m_engine->StartPlay("rtmp://h/a/s", 15, nullptr, 0, nullptr), -1);
    EXPECT_EQ(m_engine->StartRecord(-1, {.path = "mix.flv"}), -1) << "no mix in this mode";
    EXPECT_EQ(m_engine->StartRecord(0, {.path = "x.avi"}), -1);
    // 1104 characters with the ending, which is refused with reason 2.
    const std::string longPath = std::string(1100, 'x') + ".flv";
    EXPECT_EQ(m_engine->StartRecord(0, {.path = longPath}), -1);
    MuxerStatus status;
    EXPECT_EQ(m_engine->GetMuxerStatus(&status, 15), -1);

    EXPECT_EQ(m_receiver.records["early.flv"].ends, std::vector<int>{kRecordRefused});
    EXPECT_EQ(m_receiver.records["mix.flv"].ends, std::vector<int>{kRecordRefused});
    EXPECT_EQ(m_receiver.records["x.avi"].ends, std::vector<int>{kRecordUnknownContainer});
    EXPECT_EQ(m_receiver.records[longPath].ends, std::vector{2});
    EXPECT_EQ(StopEngine(), 0);
    EXPECT_EQ(m_engine->Uninit(), 0);
    EXPECT_EQ(m_engine->Start(EngineMode::RecordOnly), -1) << "not initialised";
}

// Stopping while frames flow, over and over, in one process.
TEST_F(EngineTest, RestartsWhileStreamsRun) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    ASSERT_FALSE(server.MakeClip("clip.flv", {.seconds = 2}).empty());
    for (int round = 0; round < 12; ++round) {
        // Twelve rounds run each of three modes four times: twice stopped at once and twice, in
        // the odd rounds, after the record began.
        const auto mode = EngineMode(round % 3);
        ASSERT_EQ(m_engine->Start(mode), 0);
        const auto path = server.Dir().File(std::to_string(round) + ".flv");
        // Without a mix the record takes a single stream, and channel 3 is the last of the four
        // played below. The other modes record the mix.
        const int channel = mode == EngineMode::RecordOnly ? 3 : kMixedChannel;
        EXPECT_EQ(m_engine->StartRecord(channel, {.path = path, .attachMp3 = true}), 0);
        for (int i = 0; i < 4; ++i)
            m_engine->StartPlay(server.HttpUrl("clip.flv").c_str(), i, nullptr, 0, nullptr);
        if (round % 2) {
            EXPECT_TRUE(m_receiver.WaitFor([&] { return m_receiver.records[path].begun == 1; }));
        }
        EXPECT_EQ(StopEngine(), 0);
        // A record that was stopped too early for any frame is no success.
        const auto& record = m_receiver.records[path];
        EXPECT_EQ(record.ends, std::vector{record.begun ? 0 : kRecordFailed}) << "round " << round;
        // A record that never began must not leave a file behind.
        EXPECT_EQ(std::filesystem::exists(path), record.begun > 0);
    }
}

}  // namespace
}  // namespace AVE
