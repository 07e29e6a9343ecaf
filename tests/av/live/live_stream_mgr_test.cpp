// The client of the live-stream service as an anchor; av_object_test.cpp shows it as audience.

#include "av/live/live_stream_mgr.h"

#include "av/settings/task_runner.h"
#include "av_application.h"

namespace VUMO::AV {
namespace {

// Results are appended in order of arrival, so comparing the whole text also proves that nothing
// came twice or in addition. Syncs are only counted, which keeps them out of that text.
struct Results : IVumoLiveStreamMgrCallback {
    void OnLoginToPublishResult(uint32_t error, const std::string&, const std::string&,
                                const AnchorPublishInfo& publish, int) override {
        text += "login " + std::to_string(error) + " " + publish.streamId + "; ";
    }
    void OnChannelDisconnected(uint32_t error, const std::string&, const std::string&) override {
        text += "disconnected " + std::to_string(error) + "; ";
    }
    void OnSyncDataComplete(uint32_t, const std::string&, const std::string&) override { ++syncs; }

    void OnCleanPublishState(uint32_t publishSeq, uint32_t error) override {
        text += "clean " + std::to_string(publishSeq) + " " + std::to_string(error) + "; ";
    }

    std::string text;
    int syncs = 0;
};

TEST(LiveStreamMgr, AnchorLogsInKeepsAliveAndLogsOut) {
    constexpr unsigned kHeartbeat = 1;
    test::AvApplication app;
    app.Login();
    standin::LiveService& service = app.service.live;
    service.SetStreams({{.alias = "mine", .rtmpUrls = {"rtmp://127.0.0.1/mine"}, .flvUrls = {}}});
    Results results;
    std::unique_ptr<CVumoLiveStreamMgr> mgr;
    const auto onMain = [](auto job) { RunOnMainTaskAndWait(job); };
    // Looks up to 1000 times, at once and then every 10 ms, so it gives up after about ten
    // seconds. The condition runs on the main task, where the manager is used too.
    const auto waitFor = [&](auto condition) {
        bool holds = false;
        for (int i = 0; i < 1000 && !holds; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(i ? 10 : 0));
            onMain([&] { holds = condition(); });
        }
        return holds;
    };
    onMain([&] {
        // The manager is created, called and destroyed on the main task, hence the pointer that is
        // filled in here.
        mgr = std::make_unique<CVumoLiveStreamMgr>();
        mgr->Init();
        mgr->SetCallback(&results);
        EXPECT_FALSE(mgr->Anchor().AnchorLogin("", "mine", 3, {})) << "no channel yet";
        EXPECT_TRUE(mgr->AudienceLogin("user", "", "channel"));
        // The next login replaces this one before its answer is reported: the text awaited below
        // has no entry for "overtaken".
        EXPECT_TRUE(mgr->Anchor().AnchorLogin("", "overtaken", 3, {}));
        EXPECT_TRUE(mgr->Anchor().AnchorLogin("", "mine", 3, {}));
        EXPECT_TRUE(mgr->AudienceLogin("user", "", "channel")) << "the answer is still welcome";
    });
    EXPECT_TRUE(waitFor([&] { return results.text == "login 0 mine; "; })) << results.text;
    const std::string login = service.Requests("/anchor/login").back();
    for (const char* member : {R"("title":".")", R"("flag":3)", R"("nick_name":"name of user")"})
        EXPECT_NE(login.find(member), std::string::npos) << login;

    // From here each heartbeat fails. The loop checks the text before each beat, so nine failures
    // pass silently and the tenth brings the disconnection.
    service.SetCode(41003);
    for (int i = 1; i <= 10; ++i) {
        EXPECT_EQ(results.text, "login 0 mine; ") << "after " << i << " heartbeats";
        // The timer is fired by hand and each beat is awaited through its sync, which makes the
        // number of beats exact.
        onMain([&] { mgr->OnTimer(kHeartbeat); });
        EXPECT_TRUE(waitFor([&] { return results.syncs == i; }));
    }
    EXPECT_EQ(results.text, "login 0 mine; disconnected 41003; ");
    EXPECT_EQ(service.Requests("/anchor/hb").size(), 10u);

    // Meanwhile another anchor's live takes the channel.
    service.SetCode(0);
    service.SetListedLive(9);
    onMain([&] { mgr->SyncData(true); });
    // Ten syncs came with the heartbeats; the eleventh is the one just asked for.
    EXPECT_TRUE(waitFor([&] { return results.syncs == 11; }));

    results.text.clear();
    onMain([&] {
        EXPECT_TRUE(mgr->Anchor().CleanPublishState("10.0.0.1", 3));
        // Two cleanups in a row: only the later one, with sequence 4, is reported.
        EXPECT_TRUE(mgr->Anchor().CleanPublishState("10.0.0.2", 4));
    });
    EXPECT_TRUE(waitFor([&] { return results.text == "clean 4 0; "; })) << results.text;
    const std::string clean = service.Requests("/stream/stop").back();
    // The pattern for the address stops before its last digit, so it fits whichever of the two
    // requests arrived last.
    for (const char* member : {R"("ip":"10.0.0.)", R"("stream_id":"mine")"})
        EXPECT_NE(clean.find(member), std::string::npos) << clean;
    // This answer is valid JSON but has no code in it. It must count as a failure, reported as
    // 4294967295, which is -1 as uint32_t.
    app.service.http.On("POST", "/stream/stop",
                        [](const standin::Request&) { return standin::Answer{.body = "{}"}; });
    onMain([&] {
        results.text.clear();
        EXPECT_TRUE(mgr->Anchor().CleanPublishState("10.0.0.1", 5));
    });
    EXPECT_TRUE(waitFor([&] { return results.text == "clean 5 4294967295; "; })) << results.text;

    onMain([&] {
        EXPECT_TRUE(mgr->Anchor().AnchorLogout(0, ""));
        EXPECT_FALSE(mgr->Anchor().CleanPublishState("10.0.0.1", 5)) << "no anchor any more";
    });
    EXPECT_TRUE(waitFor([&] { return service.Requests("/anchor/logout").size() == 1; }));
    const std::string logout = service.Requests("/anchor/logout")[0];
    // The logout names the anchor's own live, 7, and not the 9 that was listed for the channel
    // meanwhile.
    EXPECT_NE(logout.find(R"("live_id":7)"), std::string::npos) << logout;
    EXPECT_EQ(logout.find("stop_flag"), std::string::npos) << logout;
    // Left to the end of the scope, the manager would be destroyed on the test's thread instead.
    onMain([&] { mgr.reset(); });
}

}  // namespace
}  // namespace VUMO::AV
