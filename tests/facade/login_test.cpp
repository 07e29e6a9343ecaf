// Initialisation, users and the road into a room.

#include <future>

#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/task_runner.h"
#include "facade/application.h"

using namespace VUMO::TIVORA;
using namespace std::chrono_literals;

namespace {

const std::string kRefused = std::to_string(kErrorNotStarted);

// Stream a is in the room before the login and is told as an addition, 2001, like b that comes
// later. A removal is told as 2002.
TEST(Login, TellsTheRoomsStreamsAndTheirChanges) {
    test::Application app;
    app.service.room.AddStream("room", {.userId = "u", .streamId = "a"});
    app.EnterRoom();
    EXPECT_TRUE(app.WaitFor("stream 2001 a room"));
    app.service.room.AddStream("room", {.userId = "u", .streamId = "b"});
    EXPECT_TRUE(app.WaitFor("stream 2001 b room"));
    app.service.room.RemoveStream("room", "a");
    EXPECT_TRUE(app.WaitFor("stream 2002 a room"));
    LogoutRoom();
    EXPECT_TRUE(app.WaitFor("logout 0 room"));
}

// The service's initialisation data are fetched again until they are good. A login that was told of
// the failure is carried out then.
TEST(Login, OutlivesBadInitialisationData) {
    test::Application app(108);  // an application that the library has no data of
    app.service.config.SetRawInit("no data");
    app.Init();
    LoginRoom("room");
    // Polls for up to 5 seconds, 500 times 10 ms, until that many logins were answered with
    // whatever code. More answers than expected fail too.
    const auto answers = [&](size_t count) {
        for (int i = 0; i < 500 && app.LinesOf("login").size() < count; ++i)
            std::this_thread::sleep_for(10ms);
        return app.LinesOf("login").size() == count;
    };
    EXPECT_TRUE(answers(1)) << "the login that waited";
    LoginRoom("room");
    EXPECT_TRUE(answers(2)) << "the login that came later";
    EXPECT_EQ(app.Count("login 0 room"), 0);

    VUMO::AV::CallbackCenter& service = VUMO::AV::GetCallbackCenter();
    // The good answer is fed in by hand, the domain name before the end of the initialisation,
    // while the served data stay bad. No LoginRoom follows, so the success below comes from a
    // login that had failed.
    service.OnDomainNameUpdated("service.test:" + std::to_string(app.service.http.Port()), "",
                                false);
    service.OnInitDone(0);
    EXPECT_TRUE(app.WaitFor("login 0 room"));
}

// In the wrong order it works too: the login waits for the SDK.
TEST(Login, MayComeBeforeTheInitialisation) {
    test::Application app;
    LoginRoom("room");
    app.Init();
    EXPECT_TRUE(app.WaitFor("login 0 room"));
}

TEST(Login, GoesToTheBackupServerAndTheRoomFollowsTheService) {
    test::Application app;
    // Started and stopped only to get a port where nothing answers. The host names then list it,
    // so that the login has to try the other address.
    standin::HttpTable main;
    ASSERT_TRUE(main.Start());
    main.Stop();
    app.service.ServeHostNames(main.Port());
    app.EnterRoom();

    // Now the service moves to the port that was dead and leaves the one the login found. The new
    // stream can be heard of only if the room changes servers too.
    app.service.http.Stop();
    ASSERT_TRUE(app.service.http.Start(main.Port()));
    app.service.room.SetPushing(false);  // so that it takes a heartbeat and the stream list
    app.service.room.AddStream("room", {.userId = "u", .streamId = "a"});
    EXPECT_TRUE(app.WaitFor("stream 2001 a room"));
}

TEST(Login, AKickOutCarriesItsCodeAndEndsTheLogin) {
    test::Application app;
    app.EnterRoom();
    // The 2 comes back as kErrorKickedOut2. No logout is needed before the next login, whose line
    // is the second of its kind.
    app.service.room.KickOut("room", GetUserID(), 2);
    EXPECT_TRUE(app.WaitFor("kick " + std::to_string(kErrorKickedOut2) + " room"));
    LoginRoom("room");
    EXPECT_TRUE(app.WaitFor("login 0 room", 2));
}

TEST(Login, WrongCallsAreRefusedAndDoNoHarm) {
    test::Application app;
    // Lengths on both sides of a limit: an ID of 63 characters is taken and one of 64 refused, and
    // for names it is 255 and 256.
    const std::string id63(63, 'i'), id64(64, 'i'), name255(255, 'n'), name256(256, 'n');
    EXPECT_TRUE(SetUser(id63.c_str(), name255.c_str()));
    EXPECT_FALSE(SetUser(id64.c_str(), "n"));
    EXPECT_FALSE(SetUser("i", name256.c_str()));
    EXPECT_FALSE(SetUser("a b", "n"));
    EXPECT_FALSE(SetUser(nullptr, "n"));
    EXPECT_EQ(GetUserID(), id63) << "the former user stays";

    // Before InitSDK.
    VumoRecordStatus status;
    EXPECT_TRUE(UnInitSDK());
    EXPECT_TRUE(LogoutRoom());
    EXPECT_FALSE(GetRecordStatus("s", status));
    EXPECT_FALSE(GetRecordStatus(nullptr, status));
    // The call returns true though nothing can be recorded: the failure comes through the
    // callback, with kErrorNotStarted as the reason.
    EXPECT_TRUE(StartRecordSingleStream("s", "/tmp/s.flv", kMuxerBoth, 0, nullptr));
    EXPECT_TRUE(app.WaitFor("end s /tmp/s.flv " + kRefused));
    EXPECT_FALSE(TakeStreamSnapshot("s", "/tmp/s.jpg"));

    EXPECT_TRUE(InitSDK(0)) << "and the right call may follow";
    app.EnterRoom();
    app.Init();  // once more: ignored

    EXPECT_FALSE(LoginRoom(nullptr));
    EXPECT_FALSE(StartRecordSingleStream(nullptr, "/tmp/s.flv", kMuxerBoth, 0, nullptr));
    EXPECT_FALSE(StartRecordSingleStream("s", "", kMuxerBoth, 0, nullptr));
    EXPECT_FALSE(StartRecordSingleStream("s", nullptr, kMuxerBoth, 0, nullptr));
    EXPECT_FALSE(StopRecordSingleStream(nullptr));
    EXPECT_FALSE(StartPlayingStream(nullptr, nullptr, nullptr));
    EXPECT_FALSE(StopPlayingStream(nullptr));
    EXPECT_FALSE(ActivateAudioPlayStream(nullptr, true));
    EXPECT_EQ(GetRecordLastMediaSideTime(nullptr), 0u);
    EXPECT_TRUE(StopRecordSingleStream("unknown"));
    EXPECT_TRUE(StopPlayingStream("unknown"));
    EXPECT_FALSE(GetRecordStatus("unknown", status));
    EXPECT_FALSE(SetChatRoomCallback(nullptr));
    // The cycle may be 500 to 60000 ms, both ends included.
    for (const unsigned cycleMs : {499u, 60001u})
        EXPECT_FALSE(SetPublishQualityMonitorCycle(cycleMs));
    for (const unsigned cycleMs : {500u, 60000u})
        EXPECT_TRUE(SetPublishQualityMonitorCycle(cycleMs));
    EXPECT_FALSE(StartRecordMixStream(nullptr));
    // One fault of the configuration is mended before the next is tried, so that each refusal has
    // a reason of its own: the path, the missing inputs, the size.
    VumoMixStreamRecordConfig mix;
    EXPECT_FALSE(StartRecordMixStream(&mix)) << "no path";
    mix.outputPath[0] = 'x';
    mix.inputCount = 1;
    EXPECT_FALSE(StartRecordMixStream(&mix)) << "no inputs";
    mix.inputCount = 0;
    mix.width = mix.height = 16384;
    EXPECT_FALSE(StartRecordMixStream(&mix)) << "no encoder takes it";
    EXPECT_FALSE(UpdateInputStreamConfig(nullptr, 1));
    EXPECT_TRUE(UpdateInputStreamConfig(nullptr, 0)) << "does nothing";
    EXPECT_FALSE(PauseRecordMixStream());
    EXPECT_FALSE(SetFontFile(""));
    EXPECT_FALSE(TakeStreamSnapshot(nullptr, "/tmp/s.jpg"));
    EXPECT_FALSE(TakeStreamSnapshot("s", "s.jpg")) << "no folder";
}

// The AV layer calls these straight away, on any thread. The former one may be destroyed.
TEST(Login, ReplacedCallbacksOfTheAvLayerAreCalledNoMore) {
    struct Counter : VUMO::AV::IVumoAudioRecordCallback, VUMO::AV::IVumoLiveEventCallback {
        void OnChannelAudioData(int, const AVE::ChannelAudioFrame*) override { Count(); }
        void OnOrbexEvent(int, VUMO::AV::EventInfo*) override { Count(); }
        // The pause comes before the count. A call that is still under way after its callback was
        // replaced therefore counts late, where the loop below sees it.
        void Count() {
            std::this_thread::sleep_for(1ms);
            ++calls;
        }
        std::atomic<int> calls{0};
    };
    test::Application app;
    app.Init();
    std::atomic<bool> isEnding{false};
    // Each thread keeps its own copy of call and refers to isEnding, so both must be joined before
    // the test returns.
    const auto repeat = [&](auto call) {
        return std::thread([&, call] {
            while (!isEnding) call(VUMO::AV::GetCallbackCenter());
        });
    };
    std::thread sound = repeat([](auto& center) { center.OnChannelAudioData(0, nullptr); });
    std::thread events = repeat([](auto& center) { center.OnOrbexEvent(0, nullptr); });
    Counter counters[2];
    SetAudioRecordCallback(&counters[1]);
    VUMO::AV::GetCallbackCenter().OnChannelAudioData(0, nullptr);
    EXPECT_GT(counters[1].calls, 0) << "also right behind InitSDK, which sets the library's own";
    VUMO::AV::RunOnMainTaskAndWait([&] {  // as a callback does
        SetAudioRecordCallback(&counters[0]);
        SetAudioRecordCallback(nullptr);
    });
    VUMO::AV::RunOnMainTaskAndWait([] {});
    counters[0].calls = 0;
    VUMO::AV::GetCallbackCenter().OnChannelAudioData(0, nullptr);
    EXPECT_EQ(counters[0].calls, 0) << "set and taken back inside one callback";
    int late = 0;
    for (int i = 0; i < 100; ++i) {
        SetAudioRecordCallback(&counters[i % 2]);
        SetLiveEventCallback(&counters[i % 2]);
        // At i = 0 counters[0] is set and counters[1] is the former. Its count is read after the
        // replacement and must be the same 2 ms later, longer than the 1 ms that a call sleeps.
        Counter& former = counters[1 - i % 2];
        const int calls = former.calls;
        std::this_thread::sleep_for(2ms);
        late += former.calls != calls;
    }
    SetAudioRecordCallback(nullptr);
    SetLiveEventCallback(nullptr);
    isEnding = true;
    sound.join();
    events.join();
    EXPECT_EQ(late, 0);
    EXPECT_GT(counters[0].calls, 0);
}

// It may wait for the application, and that for "mt".
TEST(Login, ASoundCallbackThatIsTakenBackHoldsUpOnlyItsCaller) {
    // Good for one call: a promise can be set, and its future fetched, only once. The first call
    // reports that it is inside and stays there until the test lets it go.
    struct Waiting : VUMO::AV::IVumoAudioRecordCallback {
        void OnChannelAudioData(int, const AVE::ChannelAudioFrame*) override {
            entered.set_value();
            leave.get_future().wait();
        }
        std::promise<void> entered, leave;
    } callback;
    test::Application app;
    app.Init();
    SetAudioRecordCallback(&callback);
    auto sound = std::async(std::launch::async,
                            [] { VUMO::AV::GetCallbackCenter().OnChannelAudioData(0, nullptr); });
    // Without this wait the callback might be taken back before the sound call reaches it.
    callback.entered.get_future().wait();
    auto taken = std::async(std::launch::async, [] { SetAudioRecordCallback(nullptr); });
    EXPECT_EQ(taken.wait_for(200ms), std::future_status::timeout) << "it may not be destroyed yet";
    auto other = std::async(std::launch::async, [] { VUMO::AV::RunOnMainTaskAndWait([] {}); });
    EXPECT_EQ(other.wait_for(5s), std::future_status::ready);
    // Must come before the end of the test: the futures of std::async wait for their tasks when
    // they are destroyed, and two of the tasks hang on this promise.
    callback.leave.set_value();
}

// A user who stays in the list looks present to the others until the service gives him up.
TEST(Login, ALogoutIsSentBeforeTheSdkEnds) {
    test::Application app;
    for (int i = 0; i < 5; ++i) {
        app.Init();
        LoginRoom("room");
        // Lines pile up over the rounds, so round i waits for login number i + 1.
        ASSERT_TRUE(app.WaitFor("login 0 room", i + 1));
        LogoutRoom();
        UnInitSDK();
        // Looked at without any wait: the logout must have reached the service by the time
        // UnInitSDK returns.
        EXPECT_TRUE(app.service.room.Users("room").empty());
    }
    // A service that is away holds nobody up for long.
    app.Init();
    LoginRoom("room");
    ASSERT_TRUE(app.WaitFor("login 0 room", 6));
    app.service.http.Stop();
    const auto begin = std::chrono::steady_clock::now();
    LogoutRoom();
    UnInitSDK();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
}

// A callback of the former session must not reach the next one, and inside a callback both calls
// return at once.
TEST(Login, TheSdkCanBeginAnewFromInsideACallback) {
    test::Application app;
    app.EnterRoom();
    // The action runs in the thread of the callback, so UnInitSDK ends the very session that is
    // calling it. Another room tells the new session's login from the first.
    app.Inside("kick", [&] {
        UnInitSDK();
        app.Init();
        LoginRoom("other");
    });
    app.service.room.KickOut("room", GetUserID());
    EXPECT_TRUE(app.WaitFor("login 0 other"));
}

}  // namespace
