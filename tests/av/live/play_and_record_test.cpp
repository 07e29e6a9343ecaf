// The library from the outside: a service that only the stand-in plays, and a real media server.

#include "av_application.h"

using namespace VUMO::AV;
using namespace std::chrono_literals;

namespace {

constexpr int kBoth = 3;  // sound and picture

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
    EXPECT_EQ(app.DecodeErrors(path), "");
}

}  // namespace
