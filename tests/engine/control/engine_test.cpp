#include "engine/control/engine.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <map>
#include <mutex>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "support/decode_errors.h"
#include "support/media_server.h"

using namespace std::chrono_literals;

namespace AVE {
namespace {

// Keeps what the engine notified.
class Receiver : public CEngine::IStreamNotify {
public:
    struct Record {
        int begun = 0;
        std::vector<int> ends;  // reasons
    };

    void AVE_OnPlayBegin(int channel, const char*, uint64_t userValue) override {
        Change([&] { playing[channel] = userValue; });
    }
    void AVE_OnPlayEnd(int channel, const char*, int reason, uint64_t, const uint8_t*,
                       int) override {
        Change([&] {
            playing.erase(channel);
            playEnds[channel].push_back(reason);
        });
    }
    void AVE_OnRecordBegin(int, const char* path) override {
        Change([&] { ++records[path].begun; });
    }
    void AVE_OnRecordEnd(int, const char* path, int reason) override {
        Change([&] { records[path].ends.push_back(reason); });
    }
    void AVE_OnVideoSizeChanged(int channel, int width, int height) override {
        Change([&] { sizes[channel] = {width, height}; });
    }
    void AVE_OnPlayTraceEvent(int, int, int) override {}
    void AVE_OnRemoteMicOperation(int, int, int) override {}

    template <class Condition>
    bool WaitFor(Condition condition, std::chrono::milliseconds timeout = 10s) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, timeout, condition);
    }

    std::map<int, uint64_t> playing;
    std::map<int, std::vector<int>> playEnds;
    std::map<std::string, Record> records;
    std::map<int, std::pair<int, int>> sizes;

private:
    template <class Action>
    void Change(Action action) {
        std::lock_guard lock(m_mutex);
        action();
        m_changed.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
};

class EngineTest : public testing::Test {
protected:
    EngineTest() {
        SetLogCallback([](int, const char*) {});
        GetEngineConfig().SetConfig("max_channels=12");
        m_engine->SetStreamNotify(&m_receiver);
        m_engine->Init();
    }
    ~EngineTest() override {
        DestroyEngine(m_engine);
        SetLogCallback(nullptr);
    }

    bool WaitForRecordedTime(int channel, uint32_t ms, std::chrono::milliseconds timeout = 15s) {
        const auto end = std::chrono::steady_clock::now() + timeout;
        MuxerStatus status;
        while (m_engine->GetMuxerStatus(&status, channel) == 0 && status.timeMs < ms) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(10ms);
        }
        return true;
    }

    // Until a feed that has ended is in the file to its last frame.
    void WaitForQuietRecord(int channel) {
        MuxerStatus before, now;
        do {
            before = now;
            std::this_thread::sleep_for(200ms);
            m_engine->GetMuxerStatus(&now, channel);
        } while (now.timeMs != before.timeMs);
    }

    Receiver m_receiver;
    CEngine* m_engine = CreateEngine();
};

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
    ASSERT_TRUE(m_receiver.WaitFor([&] { return m_receiver.playing.count(0) > 0; }));
    auto feed = server.Publish(clip, "s", 2);
    ASSERT_EQ(feed.Wait(), 0);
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
        int64_t audioEndMs = 0;
        for (const auto& packet : recorded)
            if (!packet.video) audioEndMs = std::max(audioEndMs, packet.ptsMs);
        if (c.record.streams & kStreamAudio) {
            EXPECT_GT(audioEndMs, 2800);
        }
        ++i;
    }
    EXPECT_EQ(m_receiver.sizes[0], std::pair(320, 180));
    EXPECT_EQ(m_engine->Stop(), 0);
}

TEST_F(EngineTest, FullDiskEndsOneRecordAndTheOthersGoOn) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    const auto clip = server.MakeClip("clip.flv", {.seconds = 2});
    const auto full = server.Dir().File("full.flv"), good = server.Dir().File("good.flv");
    std::filesystem::create_symlink("/dev/full", full);

    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    for (int i = 0; const auto& path : {full, good}) {
        m_engine->StartRecord(i, {.path = path});
        m_engine->StartPlay(server.HttpUrl("clip.flv").c_str(), i++, nullptr, 0, nullptr);
    }
    EXPECT_TRUE(WaitForRecordedTime(1, 1850));
    m_engine->Stop();
    EXPECT_EQ(m_receiver.records[full].ends, std::vector{4});
    EXPECT_EQ(m_receiver.records[good].ends, std::vector{0});
    EXPECT_EQ(test::DecodeErrors(good), "");
}

TEST_F(EngineTest, RefusesWhatItCannotDo) {
    EXPECT_EQ(m_engine->Stop(), -1) << "not started";
    EXPECT_EQ(m_engine->StartPlay("rtmp://h/a/s", 0, nullptr, 0, nullptr), -1);
    EXPECT_EQ(m_engine->StartRecord(0, {.path = "early.flv"}), -1);

    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    EXPECT_EQ(m_engine->Start(EngineMode::RecordOnly), 0) << "keeps running";
    EXPECT_EQ(m_engine->Uninit(), -1) << "while started";
    EXPECT_EQ(m_engine->StartPlay("gopher://h/s", 0, nullptr, 0, nullptr), -1);
    EXPECT_EQ(m_engine->StartPlay("rtmp://h/a/s", 12, nullptr, 0, nullptr), -1);
    EXPECT_EQ(m_engine->StartRecord(-1, {.path = "mix.flv"}), -1) << "no mix in this mode";
    EXPECT_EQ(m_engine->StartRecord(0, {.path = "x.avi"}), -1);
    const std::string longPath = std::string(1100, 'x') + ".flv";
    EXPECT_EQ(m_engine->StartRecord(0, {.path = longPath}), -1);
    MuxerStatus status;
    EXPECT_EQ(m_engine->GetMuxerStatus(&status, 12), -1);

    EXPECT_EQ(m_receiver.records["early.flv"].ends, std::vector{kRecordEndRefused});
    EXPECT_EQ(m_receiver.records["mix.flv"].ends, std::vector{kRecordEndRefused});
    EXPECT_EQ(m_receiver.records["x.avi"].ends, std::vector{kRecordEndBadContainer});
    EXPECT_EQ(m_receiver.records[longPath].ends, std::vector{2});
    EXPECT_EQ(m_engine->Stop(), 0);
    EXPECT_EQ(m_engine->Uninit(), 0);
    EXPECT_EQ(m_engine->Start(EngineMode::RecordOnly), -1) << "not initialised";
}

// Stopping while frames flow, over and over, in one process.
TEST_F(EngineTest, RestartsWhileStreamsRun) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    ASSERT_FALSE(server.MakeClip("clip.flv", {.seconds = 2}).empty());
    for (int round = 0; round < 10; ++round) {
        ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
        const auto path = server.Dir().File(std::to_string(round) + ".flv");
        m_engine->StartRecord(3, {.path = path});
        for (int i = 0; i < 4; ++i)
            m_engine->StartPlay(server.HttpUrl("clip.flv").c_str(), i, nullptr, 0, nullptr);
        if (round % 2) {
            EXPECT_TRUE(m_receiver.WaitFor([&] { return m_receiver.records[path].begun == 1; }));
        }
        EXPECT_EQ(m_engine->Stop(), 0);
        // A record that was stopped too early for any frame is no success.
        const auto& record = m_receiver.records[path];
        EXPECT_EQ(record.ends, std::vector{record.begun ? 0 : kRecordEndNothingCame})
            << "round " << round;
        EXPECT_EQ(std::filesystem::exists(path), record.begun > 0);
    }
}

}  // namespace
}  // namespace AVE
