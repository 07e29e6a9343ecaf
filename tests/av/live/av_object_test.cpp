// The AV object through its exported functions, with a fake engine below and the stand-in of the
// service beside it.

#include <future>

#include "av/dispatch/http_request.h"
#include "av/live/delegates.h"
#include "av/live/engine_owner.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/task_runner.h"
#include "av_application.h"
#include "fake_engine.h"
#include "kernel/module/datacollector/data_collector.h"

using namespace VUMO::AV;
using namespace std::chrono_literals;

namespace {

constexpr char kDispatched[] =
    R"({"dispatch":{"rtc":{"udp":{"url":"http://HOST/dispatch/{STREAM_NAME}","reusable":0}}},)"
    R"("media_play_svr":{"rtc":[{"protocol":"udp","resolve_type":"dispatch",)"
    R"("url_tpl":"rtmp://media.test/live/{STREAM_NAME}"}]}})";

// Runs the whole library over a FakeEngine, so a test sees two sides: what the application is
// told, through app, and what the engine is asked to play or record, through engine.
class AvObject : public testing::Test {
protected:
    ~AvObject() override {
        // The library goes first, because until then it may call the factory, which captures this
        // fixture.
        app.reset();
        EngineOwner::SetFactory(nullptr);
    }
    void StartApplication(const std::string& mediaNetwork = "{}") {
        // Set before the application exists, since its constructor already initialises the
        // library. The fixture doesn't delete the engine; its pointer is to the one made last and
        // is of no use once the library has let go of it.
        EngineOwner::SetFactory([this] { return engine = new test::FakeEngine; });
        app = std::make_unique<test::AvApplication>(mediaNetwork);
        // The first alias carries parameters, yet a play of plain "a" has to find it. The list is
        // filled before Login(), so the first request already sees it.
        app->service.live.SetStreams({{.alias = "a?token=1", .rtmpUrls = {"rtmp://127.0.0.1/l/a"}},
                                      {.alias = "b", .rtmpUrls = {"rtmp://127.0.0.1/l/b"}}});
        app->Login();
    }
    bool WaitForPlay(const std::string& url) {
        // Polls for up to five seconds, as the engine is asked to play on a thread of the library.
        for (int i = 0; i < 500 && engine->LastPlay().url != url; ++i)
            std::this_thread::sleep_for(10ms);
        return engine->LastPlay().url == url;
    }
    bool WaitForEnd(const std::string& path) {
        // The lookup creates an entry for a path that has none. A test that wants to prove the
        // absence of a record must not wait for its end here.
        return app->WaitFor([&] { return !app->records[path].ends.empty(); });
    }

    test::FakeEngine* engine = nullptr;
    std::unique_ptr<test::AvApplication> app;
};

// The engine tells the end of a record when the next one has long begun.
TEST_F(AvObject, EveryRecordEndsOnceWithItsOwnReason) {
    StartApplication();
    StartRecord("1.flv", 0, 3, 0, false, 0, {});
    // A record is already running on the channel, so this one is neither begun nor ended.
    StartRecord("ignored.flv", 0, 3, 0, false, 0, {});
    StopRecord(0, false, 11);
    // The first stop has settled the reason, so 99 must not replace 11.
    StopRecord(0, false, 99);
    StartRecord("2.flv", 0, 3, 0, false, 0, {});
    PauseRecord();  // waits until all that is done
    engine->EndRecord("1.flv");
    EXPECT_TRUE(WaitForEnd("1.flv"));
    StopRecord(0, false, 22);
    PauseRecord();
    engine->EndRecord("2.flv");
    // The second end of the same file must not reach the application: 2.flv is expected to have
    // the single entry 22.
    engine->EndRecord("2.flv");
    EXPECT_TRUE(WaitForEnd("2.flv"));
    StartRecord("3.flv", 0, 3, 0, false, 0, {});
    PauseRecord();
    engine->EndRecord("3.flv", AVE::kRecordDiskFull);  // by itself
    EXPECT_TRUE(WaitForEnd("3.flv"));
    // A record that can't be started still gets its end, so an application waiting for it isn't
    // left hanging.
    engine->refusesRecords = true;
    StartRecord("4.flv", 0, 3, 0, false, 0, {});
    EXPECT_TRUE(WaitForEnd("4.flv"));

    // The first two carry the reasons given to StopRecord(). The last two were never stopped by
    // the application, so their reasons come from the engine.
    const std::pair<const char*, int> ends[] = {
        {"1.flv", 11}, {"2.flv", 22}, {"3.flv", 4}, {"4.flv", AVE::kRecordRefused}};
    for (const auto& [path, reason] : ends) EXPECT_EQ(app->records[path].ends, std::vector{reason});
    // Uses count(), because operator[] would create the very entry that must be missing.
    EXPECT_EQ(app->records.count("ignored.flv"), 0u);
}

// The file is closed while the channel goes on with another stream.
TEST_F(AvObject, RecordKeepsItsStream) {
    StartApplication();
    PlayStream("a", 0, nullptr);
    StartRecord("1.flv", 0, 3, 0, false, 0, {});
    StopRecord(0, false, 0);
    PlayStream("b", 0, nullptr);
    ASSERT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/b"));
    // The engine reports begin and end only now, with b already playing. The name must therefore
    // come from the time the record was started.
    engine->BeginRecord("1.flv");
    engine->EndRecord("1.flv");
    EXPECT_TRUE(WaitForEnd("1.flv"));
    EXPECT_EQ(app->records["1.flv"].stream, "a");
}

TEST_F(AvObject, NoPlayWaitsForTheListOfAnEarlierLogin) {
    StartApplication();
    PlayStream("x", 0, nullptr);
    // Replaces the login under which x was asked for. The play must get its answer all the same
    // instead of waiting for a list that no longer matters.
    LoginChannel("user", "", "another channel", 1);
    EXPECT_TRUE(app->WaitForState("x", kStateNoStreamError));
    PlayStream("y", 0, nullptr);
    LoginChannel("user", "", "", 1);  // fails
    EXPECT_TRUE(app->WaitForState("y", kStateNotLoginError));
}

TEST_F(AvObject, SaysSoWhenThereIsNoEngine) {
    // Sets its own factory and builds the application itself, since StartApplication() would put
    // the fake engine in place.
    EngineOwner::SetFactory([] { return nullptr; });
    app = std::make_unique<test::AvApplication>();
    app->service.live.SetStreams({{.alias = "a", .rtmpUrls = {"rtmp://127.0.0.1/l/a"}}});
    app->Login();
    PlayStream("a", 0, nullptr);
    EXPECT_TRUE(app->WaitForState("a", kStateFatalError));
    StartRecord("1.flv", 0, 3, 0, false, 0, {});
    EXPECT_TRUE(WaitForEnd("1.flv"));
    EXPECT_NE(app->records["1.flv"].ends[0], 0);
    // Starts from a value other than zero to show that a failing call leaves the status untouched.
    MuxerStatus status{.timeMs = 5};
    EXPECT_FALSE(GetMuxerStatus(0, status));
    EXPECT_EQ(status.timeMs, 5u);
}

TEST_F(AvObject, OneRequestFindsManyStreams) {
    StartApplication();
    // Twelve plays at once, on channels 0 to 11. Channel 7 asks for a stream that exists, so
    // eleven errors are expected.
    for (int i = 0; i < 12; ++i) PlayStream(i == 7 ? "a" : "unknown", unsigned(i), nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/a"));
    EXPECT_TRUE(app->WaitFor([&] { return app->states.size() == 11; }));
    for (const auto& state : app->states) EXPECT_EQ(state.state, kStateNoStreamError);
    const auto requests = app->service.live.Requests("/hb/get");
    // Twelve separate requests would be the simple way; the plays have to share them.
    ASSERT_EQ(requests.size(), 2u) << "the second for those that joined the first";
    for (const char* member : {R"("tid":0)", R"("live_id":0)", R"("id_name":"user")",
                               R"("live_channel":"channel")", R"("appid":107)"})
        EXPECT_NE(requests[0].find(member), std::string::npos) << requests[0];

    // A service in trouble takes no known stream away.
    app->service.live.SetCode(41002);
    PlayStream("unknown", 1, nullptr);
    EXPECT_TRUE(app->WaitFor([&] { return app->states.size() == 12; }));
    // Known from the list received before the trouble. The parameters of this play end up on the
    // URL that the service had listed.
    PlayStream("b?token=2", 1, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/b?token=2"));
}

TEST_F(AvObject, FindsAStreamThatIsNewerThanTheListUnderWay) {
    StartApplication();
    app->service.live.SetDelay(500);
    PlayStream("a", 0, nullptr);
    // The 200 ms lie inside the delay of 500 ms, so the second play falls between the request and
    // its answer. That answer can't name the new stream, and a further request has to be made for
    // it.
    std::this_thread::sleep_for(200ms);  // the answer is on its way now
    app->service.live.SetStreams({{.alias = "a", .rtmpUrls = {"rtmp://127.0.0.1/l/a"}},
                                  {.alias = "new", .rtmpUrls = {"rtmp://127.0.0.1/l/new"}}});
    PlayStream("new", 1, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/new"));
}

TEST_F(AvObject, AnotherRequestDoesntEndAPlayThatHasLeftTheList) {
    StartApplication();
    engine->begins = true;
    PlayStream("a", 0, nullptr);
    ASSERT_TRUE(app->WaitForState("a", kStateBegin));
    app->service.live.SetStreams({});
    PlayStream("unknown", 1, nullptr);  // brings the new list
    ASSERT_TRUE(app->WaitForState("unknown", kStateNoStreamError));
    // Discards the calls so far, so that the check at the end sees only what the repeated play
    // causes.
    engine->TakeCalls();
    PlayStream("a", 0, nullptr);
    EXPECT_TRUE(app->WaitFor([&] {
        return std::ranges::count(app->states, test::AvApplication::PlayState{"a", kStateBegin}) ==
               2;
    }));
    // The application is told of a second begin, but the engine isn't asked for anything: the
    // running play simply goes on.
    EXPECT_EQ(engine->TakeCalls(), "");
}

// The low-latency servers that the service names for a publish are the nearest ones.
TEST_F(AvObject, PlaysFromTheServersOfAPublish) {
    StartApplication();
    app->service.live.SetStreams(
        {{.alias = "u", .rtmpUrls = {}, .flvUrls = {}, .ultraUrls = {"avertp://media.test/l/u"}}});
    StartPublish2("", "mine", 0, 1, kPublishMain);
    // Tries up to 100 times, 50 ms apart, because nothing tells the test when the answer to the
    // publish has been taken in. Stopping first makes each play choose its server anew.
    for (int i = 0; i < 100 && engine->LastPlay().address != "127.0.0.2"; ++i) {
        StopPlayStream("u");  // played before the answer to the publish
        PlayStream("u", 0, nullptr);
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_EQ(engine->LastPlay().address, "127.0.0.2");
}

TEST_F(AvObject, PlaysTheApplicationsOwnUrls) {
    StartApplication();
    VumoStreamExtraPlayInfo* extra = vumo_stream_extra_info_create();
    vumo_stream_extra_info_set_params(extra, "k=v");
    // A scheme that can't be played is passed over. The next URL shows that capitals in the scheme
    // are accepted and kept as written.
    vumo_stream_extra_info_add_rtmp_url(extra, "ftp://127.0.0.1/no");
    vumo_stream_extra_info_add_rtmp_url(extra, "RTMP://127.0.0.1/own");
    // A null URL must be tolerated and add nothing.
    vumo_stream_extra_info_add_flv_url(extra, nullptr);
    PlayStream("mine", 0, extra);
    EXPECT_TRUE(WaitForPlay("RTMP://127.0.0.1/own?k=v"));
    // The first play has used up the contents of extra, so this one has no URLs of its own, and
    // the service doesn't know the stream.
    PlayStream("emptied", 1, extra);
    EXPECT_TRUE(app->WaitForState("emptied", kStateNoStreamError)) << "played with nothing extra";
    vumo_stream_extra_info_destroy(extra);
}

TEST_F(AvObject, PlaysFromTheContentNetworkWhatNoLowLatencyServerHas) {
    StartApplication(R"({"dispatch":{"rtc":{"udp":{"url":"http://HOST/dispatch/{STREAM_NAME}"}}},)"
                     R"("media_play_svr":{"rtc":[{"protocol":"udp","resolve_type":"dispatch",)"
                     R"("url_tpl":"rtmp://low.test/live/{STREAM_NAME}"}],)"
                     R"("cdn":[{"protocol":"rtmp","resolve_type":"local_dns",)"
                     R"("url_tpl":"rtmp://127.0.0.1/cdn/{STREAM_NAME}"}]}})");
    // An answer that arrives but names no servers, in contrast to the request below that gets no
    // answer in time.
    app->service.dispatch.SetServers("/dispatch/x", {}, {});
    PlayStream("x", 0, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/cdn/x"));

    // A request that nobody answers may take a minute, which the record would lack.
    std::promise<void> end;
    // The future is shared because the handler has to be copyable and may be called more than
    // once.
    app->service.http.On("GET", "/dispatch/y", [ended = end.get_future().share()](auto&) {
        ended.wait();
        return standin::Answer{.status = 500};
    });
    PlayStream("y", 1, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/cdn/y"));
    end.set_value();
}

// Nor does a record wait for the list of streams when there is another way to its stream.
TEST_F(AvObject, PlaysWhatItCanWhileTheListIsAwaited) {
    StartApplication(R"({"media_play_svr":{"cdn":[{"protocol":"rtmp","resolve_type":"local_dns",)"
                     R"("url_tpl":"rtmp://127.0.0.1/cdn/{STREAM_NAME}"}]}})");
    // Longer than the five seconds of WaitForPlay(), so the play can't have waited for the list.
    app->service.live.SetDelay(6000);
    PlayStream("x", 0, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/cdn/x"));
}

// The service lists every way to a stream, also those that this build lacks.
TEST_F(AvObject, PlaysFromWhatTheEngineUnderstands) {
    StartApplication();
    app->service.live.SetStreams({{.alias = "c",
                                   .rtmpUrls = {"rtmps://127.0.0.1/l/no", "rtmp://127.0.0.1/l/c"},
                                   .flvUrls = {},
                                   .ultraUrls = {"quic://127.0.0.1/l/no"}}});
    PlayStream("c", 0, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/c"));
}

// An outside HTTP-DNS may know a server that can't be reached from here.
TEST_F(AvObject, FallsBackFromTheAddressesOfAnHttpDns) {
    StartApplication(
        R"({"media_play_svr":{"cdn":[{"protocol":"rtmp","resolve_type":"local_dns",)"
        R"("url_tpl":"rtmp://media.test/live/{STREAM_NAME}"}]}},"cdn_http_dns_info":[)"
        R"({"rsp_type":"qiniu","domain":"media.test","query_url_tpl":"http://HOST/dns"}])");
    // What an ordinary lookup would give for the host, and the address to fall back to. The
    // HTTP-DNS names a different one, so the two can be told apart.
    GetVumoDNS().GetCache().UpdateDnsLine("media.test", {{"127.0.0.1", 2}});
    app->service.dispatch.SetHttpDns("/dns", {"127.0.0.9"});
    PlayStream("x", 0, nullptr);
    ASSERT_TRUE(WaitForPlay("rtmp://media.test/live/x"));
    EXPECT_EQ(engine->LastPlay().address, "127.0.0.9");
    engine->End(1);
    // The URL is the same for both addresses, so WaitForPlay() would succeed at once; the address
    // has to be polled instead.
    for (int i = 0; i < 500 && engine->LastPlay().address != "127.0.0.1"; ++i)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(engine->LastPlay().address, "127.0.0.1");
}

// Many networks let no UDP through.
TEST_F(AvObject, FallsBackFromTheLowLatencyServers) {
    StartApplication(
        R"({"dispatch":{"rtc":{"udp":{"url":"http://HOST/dispatch/{STREAM_NAME}","reusable":0}}},)"
        R"("media_play_svr":{"rtc":[{"protocol":"udp","resolve_type":"dispatch",)"
        R"("url_tpl":"avertp://media.test/live/{STREAM_NAME}"}],)"
        R"("cdn":[{"protocol":"rtmp","resolve_type":"local_dns",)"
        R"("url_tpl":"rtmp://127.0.0.1/live/{STREAM_NAME}"}]}})");
    app->service.dispatch.SetServers("/dispatch/x", {"127.0.0.1"}, {1001});
    PlayStream("x", 0, nullptr);
    // The template has no port. The 1001 comes from the dispatch answer and shows that it was
    // used.
    ASSERT_TRUE(WaitForPlay("avertp://media.test:1001/live/x"));
    engine->End(101, "");
    EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/live/x"));
}

TEST_F(AvObject, AsksDispatchAgainWhenTheServerSaysSo) {
    StartApplication(kDispatched);
    app->service.dispatch.SetServers("/dispatch/x", {"127.0.0.1"}, {1001});
    PlayStream("x", 0, nullptr);
    ASSERT_TRUE(WaitForPlay("rtmp://media.test:1001/live/x"));
    // Changed before the play ends, so that port 1002 can come only from a second request and not
    // from the first answer.
    app->service.dispatch.SetServers("/dispatch/x", {"127.0.0.1"}, {1002});
    engine->End(105, R"({"action":4})");
    EXPECT_TRUE(WaitForPlay("rtmp://media.test:1002/live/x"));
}

// An answer that may be used again names servers that may die.
TEST_F(AvObject, AsksDispatchAgainAfterItsServersHaveFailed) {
    std::string reusable = kDispatched;
    // Swaps twelve characters for twelve, which turns the flag of the dispatch answer from 0 to 1.
    reusable.replace(reusable.find("\"reusable\":0"), 12, "\"reusable\":1");
    StartApplication(reusable);
    app->service.dispatch.SetServers("/dispatch/x", {"127.0.0.1"}, {1001});
    PlayStream("x", 0, nullptr);
    ASSERT_TRUE(WaitForPlay("rtmp://media.test:1001/live/x"));
    app->service.dispatch.SetServers("/dispatch/x", {"127.0.0.1"}, {1002});
    engine->End(101, "");
    // Waits until the failure has been dealt with. A play that came earlier could still meet the
    // old one.
    ASSERT_TRUE(app->WaitForState("x", kStateMediaServerNetworkError));
    // Reusing the kept answer would lead to port 1001 again, so 1002 proves that the failure has
    // made it void.
    PlayStream("x", 0, nullptr);
    EXPECT_TRUE(WaitForPlay("rtmp://media.test:1002/live/x"));
}

TEST_F(AvObject, TellsTheServiceWhatIsPlayedOverItsOwnTransport) {
    StartApplication();
    GetDataCollector().speedLogParams.playRate = 1;
    EXPECT_TRUE(GetDataCollector().GetSpeedLogger().NeedReportPlayQuality()) << "few users";
    // The two URLs differ in their path: u has avertp in it, b has not. Both are played, and only
    // u may be counted.
    app->service.live.SetStreams({{.alias = "u", .rtmpUrls = {"rtmp://127.0.0.1/avertp/u"}},
                                  {.alias = "b", .rtmpUrls = {"rtmp://127.0.0.1/l/b"}}});
    PlayStream("u", 0, nullptr);
    PlayStream("b", 1, nullptr);
    ASSERT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/b"));
    RunOnMainTaskAndWait([] { GetAVSignals().ChargeInfoReportCycleDidChange.emit(1); });
    // Leaves time for a moment to be sampled while both streams play; stopping u then closes its
    // share of the report.
    std::this_thread::sleep_for(1500ms);
    StopPlayStream("u");
    ASSERT_TRUE(app->service.http.WaitFor("/report/stream", 1, 10s));
    const auto report = app->service.report.PlayedReports()[0];
    EXPECT_EQ(report.sender.user(), "user");
    const auto& charges = report.played.charges();
    EXPECT_EQ(charges.room(), "channel");
    ASSERT_GE(charges.moments_size(), 1);
    // One channel, although two were playing: b went over plain RTMP.
    EXPECT_EQ(charges.moments(0).sizes(0).channels(), 1u);
}

// An outside HTTP-DNS answers in plain text, which says nothing about the service's own requests.
// Neither does a page that a gateway puts in place of one answer make a service speak HTTPS.
TEST_F(AvObject, GoesToHttpsWhenTheServicesAnswersAreTamperedWithAndBackWhenItHasNone) {
    StartApplication();
    std::mutex mutex;
    std::vector<bool> schemes;
    // Notes changes only, dropping repeats of the same scheme. The lock is needed because the
    // delegate is called on another thread than the test's.
    VUMO::PRIVATE::SetOnDomainNameUpdatedDelegate([&](auto, auto, bool https) {
        std::lock_guard lock(mutex);
        if (schemes.empty() || schemes.back() != https) schemes.push_back(https);
    });
    auto& http = app->service.http;
    http.On("GET", "/plain", standin::Answer{200, "10.0.0.1;10.0.0.2"});
    const std::string port = ":" + std::to_string(http.Port());
    // The outside host is asked once and leaves the scheme alone. The service's own host is tried
    // six times, during which the library goes to HTTPS and, finding none there, back again.
    const struct {
        const char* host;
        size_t requests;
        std::vector<bool> schemes;
    } cases[] = {{"outside.test", 1, {}}, {"live107-hb.service.test", 6, {true, false}}};
    for (const auto& c : cases) {
        GetVumoDNS().GetCache().UpdateDnsLine(c.host, {{"127.0.0.1", 2}});
        http.Forget();
        std::promise<void> answered;
        VUMO::BASE::GetHttpCenter()->StartRequest(
            [&](int, const VUMO::BASE::HttpClientPtr& client) {
                return HttpGetSingleUrl(client, "http://" + (c.host + port) + "/plain") == 0;
            },
            [&](int, auto, int, int) { answered.set_value(); });
        // The callback refers to a promise of this round of the loop, so the round must not end
        // before it has run.
        answered.get_future().wait();
        EXPECT_EQ(http.Requests("/plain").size(), c.requests) << c.host;
        http.On("GET", "/json", standin::Answer{200, "{}"});
        std::promise<int> result;
        // Shows that the service's own address still works after each case, whatever scheme the
        // library has gone through.
        VUMO::BASE::GetHttpCenter()->StartRequest(
            [](int, const VUMO::BASE::HttpClientPtr& client) {
                return HttpGetSingleUrl(client, GetSetting().GetHbBaseUrl() + "/json") == 0;
            },
            [&](int, auto, int error, int) { result.set_value(error); });
        EXPECT_EQ(result.get_future().get(), 0) << c.host;
        std::lock_guard lock(mutex);
        // Between two of the tries a request of the library's own may have found no HTTPS.
        if (schemes.size() > 2) schemes = {schemes.front(), schemes.back()};
        EXPECT_EQ(schemes, c.schemes) << c.host;
    }
    // The delegate refers to the mutex and the list of this function, so it must be removed before
    // they go.
    VUMO::PRIVATE::SetOnDomainNameUpdatedDelegate(nullptr);
}

// "mt" waits for the thread on which side information comes when it ends a record or a play.
TEST_F(AvObject, SideInformationCantWaitForMainTask) {
    StartApplication();
    // Starts at -1 to tell three outcomes apart: the callback didn't run, waiting was refused (0),
    // or waiting was allowed (1).
    int waited = -1;
    SetMediaSideCallback(&waited, [](void* result, int, const unsigned char*, int) {
        *static_cast<int*>(result) = RunOnMainTaskAndWait([] {});
    });
    // Lets the main task finish what is queued before the engine's callback is used.
    RunOnMainTaskAndWait([] {});
    // Called straight from the test's thread, which thereby takes the part of the thread that
    // brings side information.
    engine->onSideInfo(0);
    EXPECT_EQ(waited, 0);
}

// Whatever a callback does, it returns, and a torn-down SDK is silent.
TEST_F(AvObject, CallbacksMayEndEverything) {
    const struct {
        const char* what;
        void (*action)();
        bool isTornDown;
    } actions[] = {
        {"stop", [] { StopPlayStream("a"), StopRecord(0, false, 1); }, false},
        {"log out", [] { LogoutChannel(); }, false},
        {"uninitialise", [] { UninitSDK(); }, true},
        {"destroy", [] { DestroyAVApiImpl(); }, true},
    };
    // Every action is run inside every one of these callbacks, each pair with a library of its
    // own: five times four gives twenty rounds.
    for (const char* callback : {"play", "quality", "record end", "login", "record data"}) {
        for (const auto& action : actions) {
            SCOPED_TRACE(std::string(action.what) + " in " + callback);
            StartApplication();
            engine->begins = true;
            PlayStream("a", 0, nullptr);
            StartRecord("1.flv", 0, 3, 0, false, 0, {});
            PauseRecord();
            // Set after the start, or the login inside StartApplication() would already use up the
            // action meant for "login".
            app->InNext(callback, action.action);
            // Some callbacks need a push from here or from the lines below. The quality callback
            // comes by itself, every 500 ms.
            if (callback == std::string("record end")) engine->EndRecord("1.flv");
            if (callback == std::string("login")) LoginChannel("user", "", "channel", 1);
            // As the muxer's thread, for which "mt" may wait.
            if (callback == std::string("record data"))
                engine->recordData.load()->OnRecordData(0, 1, "", 0);
            // The count rises after the action has returned, so an action that deadlocks shows up
            // as a timeout here.
            EXPECT_TRUE(app->WaitFor([&] { return app->reactions == 1; }));
            if (action.isTornDown) {
                if (!PauseRecord()) DestroyAVApiImpl();  // until it has ended
                const int calls = app->calls;
                std::this_thread::sleep_for(30ms);
                // Any callback that still came after the end would have raised the count.
                EXPECT_EQ(app->calls, calls);
            }
            // Must be done before the next round: StartApplication() builds the new application
            // before the assignment destroys the old one, and two can't share the process-wide
            // library.
            app.reset();
        }
    }
}

TEST_F(AvObject, ComesBackAfterItsEnd) {
    StartApplication();
    for (int round = 0; round < 3; ++round) {
        UninitSDK();
        // Ending twice in a row must do no harm, and the start below has to work all the same.
        UninitSDK();
        PauseRecord();
        {
            // Both are left from the previous start. Init() waits for exactly one result, and
            // Login() would return at once on the old flag.
            app->initResults.clear();
            app->loggedIn = false;
        }
        app->Init();
        app->Login();
        PlayStream("b", 11, nullptr);
        EXPECT_TRUE(WaitForPlay("rtmp://127.0.0.1/l/b"));
        // Channels count from 0, so 11 above is the last one and 12 is just past the end.
        PlayStream("b", 12, nullptr);
        EXPECT_TRUE(app->WaitForState("b", kStateFatalError)) << "there are twelve channels";
        // Otherwise the error of this round would satisfy the wait of the next.
        app->states.clear();
    }
}

}  // namespace
