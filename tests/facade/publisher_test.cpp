// Publishing through the exported functions. The engine can't send yet, so that the tests report in
// its place that a stream has begun.

#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/task_runner.h"
#include "facade/application.h"

using namespace VUMO;
using namespace VUMO::TIVORA;
using namespace std::chrono_literals;

namespace {

// An application that also listens to its publishes and notes each report as a line, which the
// tests wait for and count.
class PublishApplication : public test::Application, public ILivePublisherCallback {
public:
    PublishApplication() { SetLivePublisherCallback(this); }
    ~PublishApplication() {
        // Ends while this object is still whole, so that a report that comes during the end still
        // finds OnPublishStateUpdate. The callback is taken away only afterwards.
        End();
        SetLivePublisherCallback(nullptr);
    }

    // Plays the engine's part. The address is in every report, also in one of a failure. A number
    // of 0 fits whichever publish is current, while other numbers must match it.
    static void Report(AV::VumoAVAPIState state, const char* name, int seq = 0) {
        AV::VumoStreamInfo info;
        info.rtmp = {{"rtmp://a"}, 1};
        AV::GetCallbackCenter().OnPublishStateUpdate("", "", state, name, info, seq,
                                                     AV::kPublishMain);
    }
    bool WaitForStreams(std::vector<std::string> expected) {
        std::vector<std::string> ids;
        // Asks the service's room itself, for up to ten seconds. The ids must agree in order as
        // well as in number.
        for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(10ms)) {
            ids.clear();
            for (const auto& stream : service.room.Streams("room")) ids.push_back(stream.streamId);
            if (ids == expected) return true;
        }
        return false;
    }

private:
    void OnPublishStateUpdate(int state, const char* stream,
                              const VumoPublishStreamInfo& info) override {
        Add("publish", state, stream, info.rtmp.count ? info.rtmp.urls[0] : "nowhere");
    }
};

TEST(Publisher, APublishedStreamIsInTheRoomUntilItEnds) {
    PublishApplication app;
    // An id with a space in it is refused at once, by the return value and without a report.
    EXPECT_FALSE(StartPublishing("t", "a b", 0, ""));
    app.EnterRoom();
    ASSERT_TRUE(StartPublishing("t", "s", 0, "x=1"));
    app.Report(AV::kStateBegin, "other");  // of no publish
    // The report carries the parameters given to StartPublishing, but the application and the room
    // know the stream as plain "s".
    app.Report(AV::kStateBegin, "s?x=1");
    EXPECT_TRUE(app.WaitFor("publish 0 s rtmp://a"));
    EXPECT_TRUE(app.WaitForStreams({"s"}));

    // A stop that the application asked for takes the stream out of the room without a report.
    StopPublishing(0, nullptr, AV::kPublishMain);
    EXPECT_TRUE(app.WaitForStreams({}));

    ASSERT_TRUE(StartPublishing("t", "s", 0, nullptr));
    app.Report(AV::kStateBegin, "s");
    EXPECT_TRUE(app.WaitFor("publish 0 s rtmp://a", 2));
    // This publish had begun, so its failure is told with the address it was sent to.
    app.Report(AV::kStateMediaServerNetworkError, "s");
    EXPECT_TRUE(app.WaitFor("publish 7 s rtmp://a"));
    EXPECT_TRUE(app.WaitForStreams({}));

    // One that fails before it has begun was never there.
    ASSERT_TRUE(StartPublishing("t", "s", 0, nullptr));
    app.Report(AV::kStateFatalError, "s");
    // The report above did name an address, but a stream that never began is told without one.
    EXPECT_TRUE(app.WaitFor("publish 3 s nowhere"));
    // Two beginnings and two failures. Neither the unknown stream nor the stop has added a line.
    EXPECT_EQ(app.LinesOf("publish").size(), 4u);
}

TEST(Publisher, WaitsForTheLoginOfTheRoom) {
    PublishApplication app;
    app.Init();
    ASSERT_TRUE(app.WaitFor("init 0"));
    AV::PostToMainTask([&] {  // the answer can't come meanwhile
        LoginRoom("room");
        StartPublishing("t", "s", 0, nullptr);
        app.Report(AV::kStateBegin, "s");
    });
    EXPECT_TRUE(app.WaitFor("publish 0 s rtmp://a"));
    // The publish waits for the login already under way and doesn't cause a second one.
    EXPECT_EQ(app.Count("login 0 room"), 1);
    EXPECT_TRUE(app.WaitForStreams({"s"}));
}

// Each publish has a number.
TEST(Publisher, LateReportsOfAFormerPublishDontCount) {
    PublishApplication app;
    app.EnterRoom();
    // Messages and publishes draw on the same count, so the numbers of two messages enclose that
    // of the publish: with 5 before and 7 after, the publish has 6.
    const int before = SendReliableMessage("t", "x");
    ASSERT_TRUE(StartPublishing2("t", "s", 0, nullptr, AV::kPublishMain));
    // The publish must have taken its number before the next message takes one.
    AV::RunOnMainTaskAndWait([] {});
    const int after = SendReliableMessage("t", "x");
    ASSERT_EQ(after, before + 2);
    // Carries a number older than the publish, so this failure must not end it. The beginning
    // below has the right one.
    app.Report(AV::kStateFatalError, "s", before);
    app.Report(AV::kStateBegin, "s", before + 1);
    EXPECT_TRUE(app.WaitFor("publish 0 s rtmp://a"));
    EXPECT_EQ(app.LinesOf("publish").size(), 1u);
}

}  // namespace
