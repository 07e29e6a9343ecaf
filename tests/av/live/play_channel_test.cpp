// The play's state machine: what happens, which state follows, what the engine is asked, and what
// the application hears.

#include "av/live/play_channel.h"

#include <gtest/gtest.h>

#include "base/names.h"
#include "fake_engine.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

using State = PlayChannelState;

// Drives a PlayChannel against a fake engine and a clock of its own. The tests list steps; Run()
// carries them out on the main task and compares state, engine calls and reports after each. The
// fixture itself implements the callbacks that write the reports.
class PlayChannelTest : public testing::Test,
                        public IVumoLiveCallback2,
                        public IVumoLiveEventCallback {
protected:
    // Empty calls or reports demand that nothing was asked or told; they don't mean "not checked".
    struct Step {
        const char* what;
        std::function<void()> happens;
        State state;
        const char* calls = "";
        const char* reports = "";
    };

    void SetUp() override {
        // Has to be set before Create(), so that the owner gets the fake. The raw pointer lets the
        // tests read its calls and set its answers.
        EngineOwner::SetFactory([this] { return engine = new test::FakeEngine; });
        owner.Create();
        av.callbacks.SetCallbackInner(static_cast<IVumoLiveCallback2*>(this), 1);
        av.callbacks.SetCallbackInner(static_cast<IVumoLiveEventCallback*>(this), 1);
        OnMain([&] { channel = std::make_shared<PlayChannel>(0, owner, [this] { return now; }); });
    }
    // The channel is released on the main task, where it was made. The factory is taken back
    // because it captures this fixture, which is gone when the next test begins.
    void TearDown() override {
        OnMain([&] { channel.reset(); });
        EngineOwner::SetFactory(nullptr);
    }

    void OnMain(std::function<void()> action) { RunOnMainTaskAndWait(std::move(action)); }

    // Stops waiting for a step as soon as calls and reports match, else after about half a second
    // (49 sleeps of 10 ms). A step that expects nothing can pass at the first look; a call that
    // comes after that is counted in the next step.
    void Run(const std::vector<Step>& steps) {
        for (const Step& step : steps) {
            SCOPED_TRACE(step.what);
            OnMain([&] {
                m_reports.clear();
                step.happens();
            });
            std::string calls;
            bool asExpected = false;
            // What a step sets off may come up to 100 ms later.
            for (int i = 0; i < 50 && !asExpected; ++i) {
                if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
                av.Drain(av.mt.get());
                OnMain([&] {
                    // TakeCalls() empties the fake's list, so the calls are gathered over the
                    // rounds. m_reports is not emptied until the next step and can be compared as
                    // it is.
                    calls += engine->TakeCalls();
                    asExpected = calls == step.calls && m_reports == step.reports;
                });
            }
            EXPECT_EQ(calls, step.calls);
            OnMain([&] {
                EXPECT_EQ(m_reports, step.reports);
                EXPECT_STREQ(PlayStateName(int(channel->GetState())),
                             PlayStateName(int(step.state)));
            });
        }
    }

    // Gives each name its own CDN server, in the order of trial; an empty list gives a stream
    // without address. The result runs later, so the URLs are copied into it.
    std::function<void()> Play(std::vector<std::string> urls, const char* name = "stream") {
        return [this, urls, name] {
            VumoLiveStream stream{.streamAlias = name};
            for (const std::string& url : urls)
                stream.cdnServers.push_back(
                    {"", "rtmp://127.0.0.1/live/" + url, kResolveLocalDns, kProtocolRtmp});
            channel->PlayStream({kResourceCdn}, stream, "", "channel", true);
        };
    }
    std::function<void()> Begin() {
        return [this] { Success(0); };
    }
    // Looks up the last play when the step runs, not when the table is built, so the error carries
    // the address and number of the play in progress.
    std::function<void()> Fail(int reason, const char* detail = "") {
        return [this, reason, detail] {
            const auto play = engine->LastPlay();
            channel->HandlePlayError(play.url, uint32_t(play.seq), reason, detail);
        };
    }
    // A monitor cycle, some seconds after the last.
    std::function<void()> Cycle(double bytes, int seconds = 3) {
        // Moves the clock before the timer fires. With 3 s a cycle, one silent cycle stays below
        // the 5 s limit and two, 6 s, exceed it.
        return [this, bytes, seconds] {
            now += seconds;
            engine->bytesPerQuery = bytes;
            channel->OnTimer(0);
        };
    }
    std::function<void()> Net(int type) {
        return [this, type] { av.signals.NetTypeDidChange.emit(type); };
    }
    std::function<void()> Stop() {
        return [this] { channel->StopPlayStream("", true); };
    }
    // An offset of -1 wraps around in uint32_t and yields the number before: 5 + 4294967295 gives
    // 4. That makes a report on an earlier play.
    void Success(int seqOffset) {
        const auto play = engine->LastPlay();
        channel->HandlePlaySuccess(play.url, uint32_t(play.seq) + uint32_t(seqOffset));
    }

    void OnPlayStateUpdate(const char*, const char*, VumoAVAPIState state, const char*) override {
        m_reports += std::string(LiveStateName(state)) + "; ";
    }
    void OnOrbexEvent(int event, EventInfo*) override {
        m_reports += std::string(LiveEventName(event)) + "; ";
    }
    void OnPlayQulityUpdate(const char*, PlayQuality) override { ++qualities; }

    test::AVFixture av;
    EngineOwner owner;
    test::FakeEngine* engine = nullptr;
    std::shared_ptr<PlayChannel> channel;
    int64_t now = 1000;
    int qualities = 0;

private:
    std::string m_reports;  // on "mt"
};

// The engine's success alone gives Started; BEGIN is told when the first data are counted. A
// report with an older number changes nothing, nor does one that comes after the stop.
TEST_F(PlayChannelTest, PlaysAndStops) {
    Run({
        {"play", Play({"a"}), State::StartingEngine, "play a; "},
        {"an older start begins", [&] { Success(-1); }, State::StartingEngine},
        {"it begins", Begin(), State::Started},
        {"no data yet", Cycle(0), State::Started},
        {"data arrive", Cycle(100000), State::Started, "", "BEGIN; "},
        {"more data", Cycle(100000), State::Started},
        {"the same request again", [&] { channel->RepeatPlay("stream", "", "channel"); },
         State::Started, "", "BEGIN; "},
        {"stop", Stop(), State::Ended, "stop; ", "END; "},
        {"a late report", Fail(7), State::Ended},
    });
    // As many as there were monitor cycles, the one without data included.
    EXPECT_EQ(qualities, 3);
    EXPECT_EQ(channel->GetStreamID(), "");
}

// A refusal leads to the next address until none is left. playAnswer stays -1 from the step
// "engine refuses" on, which is why the file fails as well.
TEST_F(PlayChannelTest, TriesEveryAddressBeforeItGivesUp) {
    Run({
        {"play", Play({"a", "b"}), State::StartingEngine, "play a; "},
        {"a is refused", Fail(1), State::StartingEngine, "play b; "},
        {"b too", Fail(1), State::Ended, "stop; stop; ", "MEDIA_SERVER_NETWORK_ERROR; "},
        {"no address at all", Play({}), State::WaitingDnsQuery, "", "NO_STREAM_ERROR; "},
        {"engine refuses", [&] { engine->playAnswer = -1, Play({"a"})(); }, State::WaitingDnsQuery,
         "play a; ", "FATAL_ERROR; "},
        {"and a file", [&] { channel->PlayLocalFile("file:///b"); }, State::StartingEngine,
         "play b without address; ", "FATAL_ERROR; "},
    });
}

// After data have come, a break is answered with the same address, a, and not with b. If a then
// doesn't even begin within the limit, b has its turn. The application hears Play_RetrySuccess
// instead of a second BEGIN.
TEST_F(PlayChannelTest, ComesBackToALineThatHasPlayed) {
    Run({
        {"play", Play({"a", "b"}), State::StartingEngine, "play a; "},
        {"it begins", Begin(), State::Started},
        {"data arrive", Cycle(100000), State::Started, "", "BEGIN; "},
        {"connection breaks", Fail(6), State::StartingEngine, "play a; ",
         "Play_TempDisconnected; Play_BeginRetry; "},
        {"it begins again", Begin(), State::Started},
        {"data arrive again", Cycle(100000), State::Started, "", "Play_RetrySuccess; "},
        {"silence", Cycle(0), State::Started},
        {"more than 5 s of it", Cycle(0), State::StartingEngine, "play a; ",
         "Play_TempDisconnected; Play_BeginRetry; "},
        {"not even a begin", Cycle(0, 6), State::StartingEngine, "play b; ",
         "Play_TempDisconnected; Play_BeginRetry; "},
    });
}

// Whatever replaces a play has to stop it and drop its pending retry. A retry that survived
// InitPlayInfo() would show up as one more "play a; ".
TEST_F(PlayChannelTest, LeavesNoPlayBehindWhenAnotherTakesItsPlace) {
    Run({
        {"play", Play({"a"}), State::StartingEngine, "play a; "},
        {"another, which has no address", Play({}, "other"), State::WaitingDnsQuery, "stop; ",
         "NO_STREAM_ERROR; "},
        {"play", Play({"a"}), State::StartingEngine, "play a; "},
        {"another, whose address is asked for, while a retry is due",
         [&] { Fail(1)(), channel->InitPlayInfo("b", ""); }, State::WaitingStreamList},
        {"there is none", [&] { channel->Reset(); }, State::Ended, "stop; "},
    });
}

// Each play is answered with an error as soon as it is seen. The lower bounds demand that the
// channel keeps trying, the upper ones that it waits in between: polled every 2 ms, an unchecked
// loop could reach hundreds of plays.
TEST_F(PlayChannelTest, DoesNotHammerAServerThatRefuses) {
    av.setting.playLoopRetry.Set(true);
    const struct {
        int reason;
        const char* detail;
        std::chrono::milliseconds time;
        int least, most;
    } cases[] = {
        // Each address at once, then again, later each time.
        {1, "", std::chrono::milliseconds(2400), 4, 6},
        // To another server at once, but not for ever: they may lead round.
        {105, R"({"action":3,"ins":[{"ip":"127.0.0.1","port":99}]})",
         std::chrono::milliseconds(1000), 6, 12},
    };
    for (const auto& c : cases) {
        OnMain(Play({"a", "b"}));
        int plays = 0;
        const auto end = std::chrono::steady_clock::now() + c.time;
        while (std::chrono::steady_clock::now() < end) {
            OnMain([&] {
                if (engine->TakeCalls().empty()) return;
                ++plays;
                Fail(c.reason, c.detail)();
            });
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        EXPECT_GE(plays, c.least) << c.reason;
        EXPECT_LE(plays, c.most) << c.reason;
        OnMain(Stop());
        engine->TakeCalls();
    }
}

// A record that waits for a server to come back would wait for ever when another took its place.
TEST_F(PlayChannelTest, LooksForAStreamThatIsNeverGivenUp) {
    av.setting.playLoopRetry.Set(true);
    // Captured by reference, so the last step can change what the search returns: from an address
    // usable at once to one that needs a dispatch, which can't be asked here.
    ResolveType resolve = kResolveLocalDns;
    channel->SetFindMoved([&](const VumoLiveStream& former) {
        VumoLiveStream moved = former;
        moved.cdnServers = {{"", "rtmp://127.0.0.1/live/moved", resolve, kProtocolRtmp}};
        return std::optional(moved);
    });
    // Two failures make 60 s on the clock, at which the play goes where the search leads instead
    // of back to a.
    const auto failLater = [this] { now += 30, Fail(1)(); };
    Run({
        {"play", Play({"a", "b"}), State::StartingEngine, "play a; "},
        {"a fails", failLater, State::StartingEngine, "play b; "},
        {"b too, and a minute has passed", failLater, State::StartingEngine, "play moved; "},
        {"it begins", Begin(), State::Started},
        {"data arrive", Cycle(100000), State::Started, "", "BEGIN; "},
        {"silence", Cycle(0, 6), State::StartingEngine, "play moved; ",
         "Play_TempDisconnected; Play_BeginRetry; "},
        {"nobody knows the next place", [&] { resolve = kResolveDispatch, Cycle(0, 60)(); },
         State::WaitingDnsQuery, "", "Play_TempDisconnected; "},
    });
}

// After a restart the channel asks the engine again for the play in progress, and tells
// Play_BeginRetry without Play_TempDisconnected. It does nothing before a play or after a stop.
TEST_F(PlayChannelTest, GoesOnInARestartedEngine) {
    const auto restart = [&] { channel->HandleEngineStart(); };
    Run({
        {"nothing plays", restart, State::Ended},
        {"play", Play({"a", "b"}), State::StartingEngine, "play a; "},
        {"it begins", Begin(), State::Started},
        {"data arrive", Cycle(100000), State::Started, "", "BEGIN; "},
        {"engine restarted", restart, State::StartingEngine, "play a; ", "Play_BeginRetry; "},
        {"the old play ends", [&] { Success(-1); }, State::StartingEngine},
        {"it begins again", Begin(), State::Started},
        {"stop", Stop(), State::Ended, "stop; ", "END; "},
        {"engine restarted", restart, State::Ended},
    });
}

// While the network is gone, the silence limit doesn't count: 60 s without data bring neither a
// retry nor a new report.
TEST_F(PlayChannelTest, WaitsForTheNetwork) {
    Run({
        {"play", Play({"a"}), State::StartingEngine, "play a; "},
        {"it begins", Begin(), State::Started},
        {"data arrive", Cycle(100000), State::Started, "", "BEGIN; "},
        {"network gone", Net(kNetNone), State::WaitingNetworkRecover, "stop; ",
         "Play_TempDisconnected; "},
        {"a cycle without it", Cycle(0, 60), State::WaitingNetworkRecover},
        {"network back", Net(kNetLine), State::StartingEngine, "play a; ", "Play_BeginRetry; "},
    });
}

// Reason 105 carries JSON. Action 1 ends the play, and err picks the report. Action 3 plays the
// same stream at a server from the list, and an entry without ip doesn't prevent that. What can't
// be followed leads to the next address, b.
TEST_F(PlayChannelTest, ObeysAServerThatTurnsItAway) {
    constexpr int kDenied = 105;
    const struct {
        const char* detail;
        State state;
        const char* calls;
        const char* reports;
    } cases[] = {
        {R"({"action":1,"err":1011})", State::Ended, "stop; ", "PLAY_FORBID_ERROR; "},
        {R"({"action":1,"err":1004})", State::Ended, "stop; ", "PLAY_STREAM_NOT_EXIST_ERROR; "},
        {R"({"action":1,"err":5})", State::Ended, "stop; ", "PLAY_DENIED_ERROR; "},
        {R"({"action":3,"ins":[{"ip":"127.0.0.2","port":99},{"port":1}]})", State::StartingEngine,
         "play a; ", ""},
        // No dispatch can be asked here, so these go the way of any other error.
        {R"({"action":2})", State::StartingEngine, "play b; ", ""},
        {R"({"action":4})", State::StartingEngine, "play b; ", ""},
        {R"({"action":3,"ins":[]})", State::StartingEngine, "play b; ", ""},
        {"no json", State::StartingEngine, "play b; ", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.detail);
        Run({{"play", Play({"a", "b"}), State::StartingEngine, "play a; "},
             {"denied", Fail(kDenied, c.detail), c.state, c.calls, c.reports},
             {"stop", Stop(), State::Ended, "stop; ", "END; "}});
    }
    // The last case has just played b at its own address, so the server that an earlier case was
    // sent to has not stuck.
    EXPECT_NE(engine->LastPlay().url.find("127.0.0.1/live"), std::string::npos);
}

}  // namespace
}  // namespace VUMO::AV
