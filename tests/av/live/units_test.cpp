// The small parts of the live layer that need neither engine nor service.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "av/live/fragile_resource_setter.h"
#include "av/live/live_state_monitor.h"
#include "av/live/log_files.h"
#include "av/live/play_meter.h"
#include "av/live/play_quality.h"
#include "av/live/record_table.h"
#include "av/live/service_error_name.h"
#include "av/live/stream_records.h"
#include "fake_engine.h"
#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/av_context.h"
#include "support/media_server.h"
#include "tivora/av.h"

namespace VUMO::AV {
namespace {

// The two statuses lie 2000 ms apart. 50 more frames make 25 fps, and 5000 more bytes make 5000 *
// 8 / 2000 = 20 kbps. Neither depends on the grade, which follows from the audio if some came, and
// otherwise from the bytes and heartbeats.
TEST(PlayQuality, GradesLatenessAndSilence) {
    const struct {
        const char* what;
        int bucket;  // how late the audio came; -1: none came
        // Growth of the video counter. A negative one makes the counter fall, from 1000000 to
        // 995000, and that must give 0 kbps and the worst grade rather than a negative rate.
        double bytes;
        int heartbeats;
        int quality;
    } cases[] = {
        {"in time", 0, 5000, 0, 0},         {"a little late", 7, 5000, 0, 1},
        {"late", 11, 5000, 0, 3},           {"only recorded", -1, 5000, 0, 0},
        {"nothing at all", -1, 99, 0, 4},   {"only heartbeats", -1, 0, 1, 3},
        {"source closed", -1, -5000, 0, 4},
    };
    for (const auto& c : cases) {
        AVE::PlayOutStatus before, after;
        before.videoBytes = after.videoBytes = 1e6;
        before.videoFrames = 100;
        after.videoFrames = 150;
        after.videoBytes += c.bytes;
        after.heartbeatsSent = c.heartbeats;
        // With bucket -1 no audio entry grows, which is how a stream without audio playout looks
        // to the measurement.
        if (c.bucket >= 0) after.audioJitter[c.bucket] = 10;
        const PlayQuality quality = MeasurePlayQuality(before, after, 2000, {});
        EXPECT_EQ(quality.quality, c.quality) << c.what;
        EXPECT_EQ(quality.fps, 25) << c.what;
        EXPECT_EQ(quality.videoKbps, std::max(c.bytes, 0.0) * 8 / 2000) << c.what;
    }
}

// A short record may end before its first cycle, or long after its last one.
TEST(PlayMeter, TotalsOfARecordedStreamLeaveNothingOut) {
    test::AVFixture av;
    test::FakeEngine* engine = nullptr;
    // The owner gets its engine from this factory, and the raw pointer lets the test steer the
    // same engine afterwards.
    EngineOwner::SetFactory([&] { return engine = new test::FakeEngine; });
    EngineOwner owner;
    owner.Create();
    // The factory refers to a local variable of this test, so it must not stay behind for later
    // tests.
    EngineOwner::SetFactory(nullptr);
    const struct {
        const char* what;
        bool mixes, isClosed;
        double bytes;
    } cases[] = {{"recorded", false, false, 2000},
                 {"its source is closed", false, true, 1000},
                 {"mixed", true, false, 1000}};
    for (const auto& c : cases) {
        PlayMeter meter(owner, 0);
        engine->StartPlay("rtmp://host/a", 0, nullptr, 0, nullptr);  // counts from 0
        engine->bytesPerQuery = 1000;
        engine->mixes = c.mixes;
        engine->isClosed = false;
        // The cycle takes in the first 1000 bytes. Totals then has to add what came since: another
        // 1000 for the recorded stream, nothing for the closed or the mixed one.
        meter.Measure(1);
        engine->isClosed = c.isClosed;
        const auto totals = meter.Totals();
        const auto bytes = std::ranges::find(totals, "vb", &TaskMsg::key);
        ASSERT_NE(bytes, totals.end()) << c.what;
        // std::get throws if the value is held as another type than double, so the type of the
        // message is checked too.
        EXPECT_EQ(std::get<double>(bytes->value), c.bytes) << c.what;
    }
}

// The late bucket falls from 50 to 0, as after a restart of the engine's counters. The grade must
// come from the 10 new entries in bucket 0, not from a negative difference.
TEST(PlayQuality, CountersMayBeginAnew) {
    AVE::PlayOutStatus before, after;
    before.audioJitter[11] = 50;
    after.audioJitter[0] = 10;
    after.audioBytes = 5000;
    EXPECT_EQ(MeasurePlayQuality(before, after, 2000, {}).quality, 0);
}

// The second argument is a running count, not the breaks since the last call. At 133 the sample of
// 103 is the oldest one left, so 5 - 2 = 3 breaks in 30 s make 6 a minute. At 103 the cycle of
// 3000 ms before the first sample counts as well, which gives the 6 s.
TEST(BreakRate, CountsBreaksAMinuteOverItsWindow) {
    BreakRate rate;
    EXPECT_EQ(rate.Add(100, 0, 3000, 30), 0);
    EXPECT_EQ(rate.Add(103, 2, 3000, 30), 20) << "2 in 6 s";
    EXPECT_EQ(rate.Add(106, -1, 3000, 30), 20) << "counters started again: the last rate";
    EXPECT_EQ(rate.Add(130, 5, 3000, 30), 10) << "5 in the window of 30 s";
    EXPECT_EQ(rate.Add(133, 5, 3000, 30), 6) << "the first sample has left it";
}

TEST(LiveStateMonitor, KnowsWhatArrivesOnEachChannel) {
    test::AVFixture av;
    test::FakeEngine* engine = nullptr;
    EngineOwner::SetFactory([&] { return engine = new test::FakeEngine; });
    EngineOwner owner;
    owner.Create();
    // The monitor is made, used and ended within one piece of work on the main task, so nothing
    // else on that task comes in between.
    RunOnMainTaskAndWait([&] {
        LiveStateMonitor monitor(owner, 12);
        AVE::PlayOutStatus status;
        EXPECT_FALSE(monitor.GetPlayoutStat(0, status)) << "not initialised";
        monitor.Init();
        EXPECT_TRUE(monitor.StartMonitorPlay(11));
        // With 12 channels the last valid index is 11.
        EXPECT_FALSE(monitor.StartMonitorPlay(12));
        EXPECT_TRUE(monitor.GetPlayoutStat(11, status));
        EXPECT_EQ(status.videoBytes, engine->bytesPerQuery);
        // A negative amount makes the monitor refuse the status, although the channel is still
        // being monitored.
        engine->bytesPerQuery = -engine->bytesPerQuery;
        EXPECT_FALSE(monitor.GetPlayoutStat(11, status)) << "no data";
        EXPECT_TRUE(monitor.StopMonitorPlay(11));
        monitor.Uninit();
    });
    EngineOwner::SetFactory(nullptr);
}

// Stop frees the channel at once, but the entry stays until TakeEnd fetches it by its number. Two
// records of the same path can therefore wait for their ends side by side, and only the number
// tells them apart.
TEST(RecordTable, FindsTheRecordThatEnded) {
    RecordTable table;
    const auto first = table.Start({.channel = 1, .path = "a", .streamID = "stream"});
    EXPECT_FALSE(table.Start({.channel = 1, .path = "b"})) << "still recording";
    EXPECT_TRUE(table.Stop(1, 7));
    // The second Stop finds nothing running. Its reason 8 must not replace the 7, which is checked
    // at the end.
    EXPECT_FALSE(table.Stop(1, 8));
    const auto second = table.Start({.channel = 1, .path = "a"});
    ASSERT_TRUE(first && second) << "the same file again";
    EXPECT_EQ(table.StreamOf(*first, "next"), "stream");
    // A record without a stream takes the name offered here and keeps it, as the TakeEnd below
    // shows.
    EXPECT_EQ(table.StreamOf(*second, "next"), "next") << "was started before its play";
    // Ends may be fetched in another order than the starts, and even without a Stop before them.
    EXPECT_EQ(table.TakeEnd(*second)->streamID, "next");
    EXPECT_EQ(table.TakeEnd(*first)->reason, 7);
    EXPECT_FALSE(table.TakeEnd(*first));
    EXPECT_FALSE(table.Has(1));
}

// The limit is 4 bytes and "full" has exactly 4, so a file that reaches the limit counts as having
// no room.
TEST(LogFiles, TakesTheFirstWithRoom) {
    test::TempDir dir;
    const auto first = [&] {
        const auto files = ChooseLogFiles(dir.Path(), 4);
        // The fifth character from the end is the digit before ".txt", so "231" means that file 2
        // is written first and file 1 last.
        return std::string{files[0].end()[-5], files[1].end()[-5], files[2].end()[-5]};
    };
    const auto fill = [&](int i) {
        std::ofstream(dir.File("vumoavlog" + std::to_string(i) + ".txt")) << "full";
    };
    EXPECT_EQ(first(), "123");
    fill(1);
    EXPECT_EQ(first(), "231");
    fill(2);
    EXPECT_EQ(first(), "312");
    fill(3);
    EXPECT_EQ(first(), "123");
    EXPECT_TRUE(std::filesystem::is_empty(dir.Path())) << "all were full";
}

// Taking away acts at once, while setting is queued. The null for key 3 therefore comes first and
// drops the queued &a of that key, but both resources of key 4 still arrive, in their order.
TEST(FragileResourceSetter, TakingAwayOutdatesWhatIsQueued) {
    test::AVFixture av;
    unsigned seq = 0;
    PRIVATE::FragileResourceSetter setter(av.mt.get(), [&] { return ++seq; });
    std::vector<std::pair<int, void*>> assigned;
    const auto set = [&](void* resource, int key) {
        setter.SetResource(resource, key, [&, key](void* r) { assigned.push_back({key, r}); });
    };
    int a, b;
    // As all four calls run in one piece on the main task, no queued assignment can slip in
    // between them.
    RunOnMainTaskAndWait([&] {
        set(&a, 3);
        set(&a, 4);
        set(nullptr, 3);
        set(&b, 4);
    });
    av.Drain(av.mt.get());
    EXPECT_EQ(assigned, (std::vector<std::pair<int, void*>>{{3, nullptr}, {4, &a}, {4, &b}}));
}

TEST(StreamRecords, OrderUrlsAndProveThem) {
    test::AVFixture av;
    av.setting.Init(107, {});
    const auto stream = ParseLiveStream(CVumoJson(
        R"({"stream_alias":"s","type":"mix","rtmp_url":["r1","r2"],"hdl_url":["f"],"hls_url":["h"],)"
        R"("lm_pull_url":["u"]})"));
    std::string order;
    for (const auto& server : stream.cdnServers) order += server.url + " ";
    // The kinds of address keep a fixed order, and within a kind that of the list. The lm_pull_url
    // goes to ultraServers instead.
    EXPECT_EQ(order, "r1 r2 f h ");
    EXPECT_EQ(stream.kind, kStreamMix);
    ASSERT_EQ(stream.ultraServers.size(), 1u);
    // A number in place of the list gives no servers instead of an error.
    EXPECT_EQ(ParseLiveStream(CVumoJson(R"({"type":"Mix","rtmp_url":7})")).cdnServers.size(), 0u);

    const std::string proof = MakeStreamAuthParam(107, "s?x=1", "user");
    EXPECT_EQ(proof.find("vumoid="), 0u);
    // The query after the stream name does not enter the proof, but the user does, as the next
    // line shows.
    EXPECT_EQ(proof, MakeStreamAuthParam(107, "s", "user"));
    EXPECT_NE(proof, MakeStreamAuthParam(107, "s", "other"));

    EXPECT_STREQ(ServiceErrorName(41003), "Live don't Exist");
    EXPECT_STREQ(ServiceErrorName(0), "Unknown Error");
}

// The initialisation may still be queued, or run just now.
TEST(ExportedFunctions, EndWhatHasHardlyBegun) {
    // The pause grows from 0 to 9 ms, so that DestroyAVApiImpl meets the initialisation at
    // different stages. Nothing is compared: the test passes if every round ends without a crash
    // or a hang.
    unsigned char sign[1] = {};
    for (int i = 0; i < 10; ++i) {
        CreateAVApiImpl();
        SetConfig("init_domain_name=127.0.0.1:1");
        InitSDK(107, sign, 1);
        std::this_thread::sleep_for(std::chrono::milliseconds(i));
        DestroyAVApiImpl();
    }
}

TEST(ExportedFunctions, MakeTheLayerAndItsLog) {
    test::TempDir dir;
    standin::ServiceStandin service(standin::SecretsOfLibrary(107, ""));
    ASSERT_TRUE(service.Start());
    struct Callback : IVumoLiveCallback2 {
        void OnInitSDK(int error) override { result.set_value(error); }
        std::promise<int> result;
    } callback;
    // No CreateAVApiImpl comes first, so the layer has to come into being through these calls.
    EXPECT_TRUE(SetLogLevel(kLogDebug, dir.Path().c_str(), 0));
    SetCallback2(&callback);
    SetConfig(("init_domain_name=" + service.http.Host()).c_str());
    EXPECT_TRUE(InitSDK(107, nullptr, 0));
    // This asks only whether OnInitSDK was called within 10 s, whatever error it carried.
    EXPECT_EQ(callback.result.get_future().wait_for(std::chrono::seconds(10)),
              std::future_status::ready);
    // The layer must end before the callback and the service, both locals of this test, go out of
    // scope.
    DestroyAVApiImpl();
    EXPECT_GT(std::filesystem::file_size(dir.File("vumoavlog1.txt")), 0u);
}

TEST(ExportedFunctions, CheckTheirArguments) {
    EXPECT_FALSE(SetCallback(nullptr)) << "before the layer exists";
    EXPECT_FALSE(PlayStream("s", 0, nullptr));
    CreateAVApiImpl();
    unsigned char sign[1] = {};
    // The calls run while the array is being built, in the order of the list. Several stand just
    // outside a limit: 499 where 500 is accepted below, and index 3 where there are 3 sources, 0
    // to 2.
    const std::pair<const char*, bool> refused[] = {
        {"application 0", InitSDK(0, sign, 1)},
        {"null user", LoginChannel(nullptr, "", "", 0)},
        {"blank in user", LoginChannel("a b", "", "c", 0)},
        {"null stream", PlayStream(nullptr, 0, nullptr)},
        {"null stop", StopPlayStream(nullptr)},
        {"null path", StartRecord(nullptr, 0, 3, 0, false, 0, {})},
        {"short cycle", SetPlayQualityMoniterCycle(499)},
        {"long cycle", SetPublishQualityMoniterCycle(60001)},
        {"odd angle", SetDisplayRotation(45)},
        {"external index", StartExternalVideoPlay(3, nullptr)},
        {"blank in stream", StartPublish("", "s", "m m", 0, 0, 0)},
    };
    for (const auto& [what, accepted] : refused) EXPECT_FALSE(accepted) << what;
    // An empty user is accepted where a null one is refused.
    EXPECT_TRUE(LoginChannel("", "", "", 0)) << "queued until there is an SDK";
    EXPECT_TRUE(SetPlayQualityMoniterCycle(500));
    EXPECT_TRUE(SetViewRotation(270, 0));
    EXPECT_TRUE(UpdateMixStreamConfig(nullptr, 3));
    EXPECT_EQ(GetMaxPlayChannelCount(), 12);
    EXPECT_EQ(GetMaxExternalVideoSourceCount(), 3);
    DestroyAVApiImpl();
}

}  // namespace
}  // namespace VUMO::AV
