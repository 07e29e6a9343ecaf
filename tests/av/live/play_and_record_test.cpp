// The library from the outside: a service that only the stand-in plays, and a real media server.

#include "av_application.h"
#include "support/decode_errors.h"

using namespace VUMO::AV;
using namespace std::chrono_literals;

namespace {

constexpr int kBoth = 3;  // sound and picture

// Each test gets its own server, a 60 s clip published there as "s", and a logged-in application
// whose service lists it as "stream". Members are destroyed in reverse order, so the application
// goes before the feed and the server that it plays from.
class PlayAndRecord : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(media.Start());
        clip = media.MakeClip("clip.flv", {.seconds = 60});
        ASSERT_FALSE(clip.empty());
        feed = media.Publish(clip, "s");
        app.service.live.SetStreams(
            {{.alias = "stream", .rtmpUrls = {media.RtmpUrl("s")}, .flvUrls = {}}});
        app.Login();
    }

    test::MediaServer media;
    std::string clip;
    test::ChildProcess feed;
    test::AvApplication app;
};

TEST_F(PlayAndRecord, FindsPlaysAndRecordsAStreamOfTheService) {
    const std::string path = app.dir.File("a.flv");
    ASSERT_TRUE(PlayStream("stream", 0, nullptr));
    ASSERT_TRUE(StartRecord(path.c_str(), 0, kBoth, 0, false, 0, {}));
    EXPECT_TRUE(app.WaitForState("stream", kStateBegin));
    EXPECT_TRUE(app.WaitForRecordedMs(0, 2000));
    EXPECT_TRUE(app.WaitFor([&] { return app.qualities["stream"].size() >= 3; }));
    StopRecord(0, false, 7);
    EXPECT_TRUE(app.WaitFor([&] { return !app.records[path].ends.empty(); }));
    StopPlayStream("stream");
    EXPECT_TRUE(app.WaitForState("stream", kStateEnd));

    EXPECT_EQ(app.records[path].begun, 1);
    EXPECT_EQ(app.records[path].ends, std::vector{7}) << "the reason given to StopRecord()";
    EXPECT_EQ(app.records[path].stream, "stream");
    EXPECT_NEAR(app.qualities["stream"].back().fps, 25, 8);
    EXPECT_GT(app.qualities["stream"].back().videoKbps, 50);
    EXPECT_EQ(test::DecodeErrors(path), "");
}

// Both URLs lead to the server that dies. The record has to outlive the outage.
TEST_F(PlayAndRecord, RecordGoesOnAfterTheMediaServerCameBack) {
    // Nothing is published under the second URL, so a switch to it brings no data and the play has
    // to find its way back to the first.
    app.service.live.SetStreams({{.alias = "two ways",
                                  .rtmpUrls = {media.RtmpUrl("s")},
                                  .flvUrls = {media.HttpUrl("missing.flv")}}});
    const std::string path = app.dir.File("a.mp4");
    PlayStream("two ways", 0, nullptr);
    StartRecord(path.c_str(), 0, kBoth, 0, false, 0, {});
    ASSERT_TRUE(app.WaitForState("two ways", kStateBegin));
    ASSERT_TRUE(app.WaitForRecordedMs(0, 2000));

    media.Stop();
    std::this_thread::sleep_for(2s);
    // Taken two seconds into the outage, so that the 2000 ms demanded below have to come from the
    // restarted server.
    const uint32_t before = app.RecordedMs(0);
    ASSERT_TRUE(media.Restart());
    feed = media.Publish(clip, "s");
    EXPECT_TRUE(app.WaitForRecordedMs(0, before + 2000, 20s));
    StopRecord(0, false, 0);
    EXPECT_TRUE(app.WaitFor([&] { return !app.records[path].ends.empty(); }));

    // One begin and one end: the outage must not split the record or open the file a second time.
    EXPECT_EQ(app.records[path].begun, 1);
    EXPECT_EQ(app.records[path].ends, std::vector{0});
    EXPECT_EQ(test::DecodeErrors(path), "");
    EXPECT_TRUE(app.WaitFor([&] { return std::ranges::count(app.events, 5) > 0; })) << "broken";
    EXPECT_TRUE(app.WaitFor([&] { return std::ranges::count(app.events, 2) > 0; })) << "back";
}

TEST_F(PlayAndRecord, NoticesAServerThatFallsSilent) {
    const std::string path = app.dir.File("a.flv");
    PlayStream("stream", 0, nullptr);
    StartRecord(path.c_str(), 0, kBoth, 0, false, 0, {});
    ASSERT_TRUE(app.WaitForState("stream", kStateBegin));
    ASSERT_TRUE(app.WaitForRecordedMs(0, 1000));

    // SIGSTOP freezes the process but leaves its sockets open. No connection error arrives, so the
    // player can notice the trouble only by the lack of data.
    media.Signal(SIGSTOP);
    EXPECT_TRUE(app.WaitFor([&] { return std::ranges::count(app.events, 1) > 0; }, 15s))
        << "it tries again";
    const uint32_t before = app.RecordedMs(0);
    media.Signal(SIGCONT);
    EXPECT_TRUE(app.WaitForRecordedMs(0, before + 2000, 20s));
    StopRecord(0, false, 0);
    EXPECT_TRUE(app.WaitFor([&] { return !app.records[path].ends.empty(); }));
    EXPECT_EQ(test::DecodeErrors(path), "");
}

// "Close this file, open the next", all queued before the first of it runs.
TEST_F(PlayAndRecord, TwoHundredRecordsBackToBack) {
    constexpr int kRounds = 200;
    const auto path = [&](int i) { return app.dir.File(std::to_string(i) + ".flv"); };
    for (int i = 0; i < kRounds; ++i) {
        // The loop doesn't wait for any of these calls to take effect. Round 0 stops with reason
        // 1, round 1 with reason 2 and so on, which ties each end to its own record.
        PlayStream("stream", 0, nullptr);
        StartRecord(path(i).c_str(), 0, kBoth, 0, false, 0, {});
        // The last round is left running, so that one record gets data before it is stopped with
        // kRounds.
        if (i + 1 == kRounds) break;
        StopRecord(0, false, i + 1);
        StopPlayStream("stream");
    }
    EXPECT_TRUE(app.WaitForRecordedMs(0, 1000));
    StopRecord(0, false, kRounds);
    ASSERT_TRUE(app.WaitFor([&] { return !app.records[path(kRounds - 1)].ends.empty(); }));
    // A vector with a single element also rules out a second end, and a number that belongs to
    // another round would show that stops were mixed up.
    for (int i = 0; i < kRounds; ++i)
        EXPECT_EQ(app.records[path(i)].ends, std::vector{i + 1}) << "record " << i;
    // The play of the last round is not stopped, hence 199 ends for 200 plays.
    EXPECT_EQ(std::ranges::count(app.states, test::AvApplication::PlayState{"stream", kStateEnd}),
              kRounds - 1);
    EXPECT_EQ(test::DecodeErrors(path(kRounds - 1)), "");
}

// All twelve aliases lead to the same published stream, but each has its own channel, file and
// stop reason i, so mixed-up ends would show.
TEST_F(PlayAndRecord, TwelveRecordsStopTogether) {
    std::vector<standin::LiveStream> streams;
    for (int i = 0; i < 12; ++i)
        streams.push_back({.alias = "s" + std::to_string(i), .rtmpUrls = {media.RtmpUrl("s")}});
    app.service.live.SetStreams(streams);
    const auto path = [&](int i) { return app.dir.File(std::to_string(i) + ".mp4"); };
    for (int i = 0; i < 12; ++i) {
        PlayStream(streams[size_t(i)].alias.c_str(), unsigned(i), nullptr);
        StartRecord(path(i).c_str(), i, kBoth, 0, false, 0, {});
    }
    for (int i = 0; i < 12; ++i) EXPECT_TRUE(app.WaitForRecordedMs(i, 1000)) << i;
    for (int i = 0; i < 12; ++i) StopRecord(i, false, i);
    // Comes right behind the stops, with no wait for the ends: shutting down must still finish all
    // twelve files and tell their ends.
    UninitSDK();
    PauseRecord();  // until that is done, and nothing more will be told
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(app.records[path(i)].ends, std::vector{i}) << i;
        EXPECT_EQ(app.records[path(i)].stream, streams[size_t(i)].alias);
        EXPECT_EQ(test::DecodeErrors(path(i)), "") << i;
    }
}

}  // namespace
