// Publishing through the exported functions. The engine can't send, so a publish that has found its
// servers goes on until it is stopped, and nobody hears that it has begun.

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/task_runner.h"
#include "av_application.h"
#include "base/json.h"

using namespace VUMO::AV;
using namespace std::chrono_literals;

namespace {

// Templates for the second channel, which needs no login.
constexpr char kTemplates[] =
    R"({"media_publish_svr":{"cdn":[{"protocol":"rtmp","resolve_type":"local_dns",)"
    R"("url_tpl":"rtmp://127.0.0.1/live/{STREAM_NAME}"}]}})";

// Calls the exported functions and checks three traces: callbacks as "stream/state/seq/channel",
// such as "one/END/5/0", the requests that reached the service, and the statistics sent to it.
class Publish : public testing::Test {
protected:
    void SetUp() override { app.Login(); }
    standin::LiveService& Service() { return app.service.live; }

    bool WaitForRequests(const char* path, size_t count) {
        return app.service.http.WaitFor(path, count, 10s);
    }
    // Callbacks that have come by now.
    std::vector<std::string> Reports() {
        PauseRecord();  // waits for "mt"
        std::vector<std::string> reports;
        // The predicate copies the list and yields true, so one look is enough and no particular
        // report is awaited.
        app.WaitFor([&] { return reports = app.publishes, true; });
        return reports;
    }
    bool WaitForReport(const std::string& report) {
        return app.WaitFor([&] { return std::ranges::count(app.publishes, report) > 0; });
    }
    // Error, reason and events of the stream's task "Publish", once the statistics have arrived.
    std::string Statistics(const std::string& stream) {
        // Polls for at least 10 s (1000 sleeps of 10 ms) and gives an empty string when the task
        // doesn't turn up, so that the caller's comparison fails.
        for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(10ms))
            for (const std::string& log : app.service.report.Logs()) {
                const CVumoJson tasks = CVumoJson(log.c_str())["speed_detail"];
                for (unsigned k = 0; k < tasks.GetArraySize(); ++k)
                    if (tasks[k]["type"].GetStdString() == "Publish" &&
                        tasks[k]["msg_ext"]["stream"].GetStdString() == stream)
                        return Shown(tasks[k]);
            }
        return "";
    }
    // Gives for example "4 (reason) AnchorLoginBegin", and without a reason "0 AnchorLoginBegin".
    static std::string Shown(const CVumoJson& task) {
        std::string text = std::to_string(task["error"].GetInt());
        if (const std::string reason = task["result"].GetStdString(); !reason.empty())
            text += " (" + reason + ")";
        const CVumoJson events = task["events"];
        for (unsigned i = 0; i < events.GetArraySize(); ++i)
            text += " " + events[i]["event"].GetStdString();
        return text;
    }

    test::AvApplication app{kTemplates};
};

TEST_F(Publish, LogsInFindsServersAndLogsOut) {
    EXPECT_TRUE(StartPublish2("title", "one", 0, 5, kPublishMain));
    // The second request for the same stream is accepted but changes nothing: END carries 5, not
    // 6, and there is one login.
    EXPECT_TRUE(StartPublish2("title", "one", 0, 6, kPublishMain)) << "is on its way";
    ASSERT_TRUE(WaitForRequests("/anchor/login", 1));
    std::this_thread::sleep_for(1s);  // nothing tells that the answer was taken
    // A loss and return of the network within one task. Both appear in the statistics below, but
    // neither causes a report or a second login.
    RunOnMainTaskAndWait([] {
        GetAVSignals().NetTypeDidChange.emit(kNetNone);
        GetAVSignals().NetTypeDidChange.emit(kNetLine);
    });
    EXPECT_EQ(Reports(), std::vector<std::string>{}) << "nothing was sent";
    StopPublish(7, "bye", kPublishMain);
    EXPECT_TRUE(WaitForReport("one/END/5/0"));
    ASSERT_TRUE(WaitForRequests("/anchor/logout", 1));
    const std::string logout = Service().Requests("/anchor/logout")[0];
    for (const char* member :
         {R"("stop_flag":7)", R"("third_define_data":"bye")", R"("live_id":7)"})
        EXPECT_NE(logout.find(member), std::string::npos) << logout;
    EXPECT_EQ(Service().Requests("/anchor/login").size(), 1u);
    EXPECT_EQ(Statistics("one"),
              "0 AnchorLoginBegin GotPublishInfo StartingEngine WaitingNetworkRecover "
              "NetworkRecovered StopPublish");
}

TEST_F(Publish, SecondChannelNeedsNoLogin) {
    StartPublish2("", "two", 0, 1, kPublishAux);
    // Takes over the channel without an END for "two": the list below holds that of "three" alone.
    StartPublish2("", "three", 0, 2, kPublishAux);  // in its place
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(Reports(), std::vector<std::string>{});
    StopPublish(0, "", kPublishAux);
    EXPECT_EQ(Reports(), std::vector<std::string>{"three/END/2/1"});
    EXPECT_EQ(Service().Requests("/anchor/login").size(), 0u);
}

TEST(PublishSpeedTest, ComesWithTheLoginOfTheNewestRequest) {
    // Goes where the other tests pass kTemplates: an empty object for that value, then speed_ips
    // as a further member beside it.
    test::AvApplication app{R"({},"speed_ips":["127.0.0.1"])"};
    app.Login();
    // One main task for all three, so no answer can be handled there between them. The newest
    // wins: one login with the title "second", and a single END, with 3.
    RunOnMainTaskAndWait([] {  // before the answer of any server
        StartPublish2("", "former", 0, 1, kPublishMain);
        StartPublish2("first", "one", 0, 2, kPublishMain);
        StartPublish2("second", "one", 0, 3, kPublishMain);
    });
    // Once the login is at the server, the stop has something to log out from.
    ASSERT_TRUE(app.service.http.WaitFor("/anchor/login", 1, 10s));
    StopPublish(0, "", kPublishMain);
    ASSERT_TRUE(app.service.http.WaitFor("/anchor/logout", 1, 10s));
    const auto logins = app.service.live.Requests("/anchor/login");
    ASSERT_EQ(logins.size(), 1u);
    for (const char* member : {R"("title":"second")", R"("speed_detail":[{"127.0.0.1":)"})
        EXPECT_NE(logins[0].find(member), std::string::npos) << logins[0];
    EXPECT_TRUE(
        app.WaitFor([&] { return app.publishes == std::vector<std::string>{"one/END/3/0"}; }));
}

// Two ways to end a publish whose login has reached the server but is still unanswered. The server
// would keep a stream that nobody uses, so a logout must follow all the same.
TEST_F(Publish, LeavesNoAnchorBehindWhoseAnswerComesLate) {
    const struct {
        const char* what;
        void (*end)();
    } cases[] = {{"stopped", [] { StopPublish(0, "", kPublishMain); }},
                 {"logged out", [] { LogoutChannel(); }}};
    // With a former login that has ended already.
    StartPublish2("", "former", 0, 1, kPublishMain);
    ASSERT_TRUE(WaitForRequests("/anchor/login", 1));
    std::this_thread::sleep_for(1s);  // nothing tells that the answer was taken
    StopPublish(0, "", kPublishMain);
    ASSERT_TRUE(WaitForRequests("/anchor/logout", 1));

    // Leaves 300 ms in which cases[i].end() can run before the answer.
    Service().SetDelay(300);
    for (size_t i = 0; i < std::size(cases); ++i) {
        StartPublish2("", "late", 0, 1, kPublishMain);
        // The former login is the first, so case 0 waits for two requests and case 1 for three.
        EXPECT_TRUE(WaitForRequests("/anchor/login", i + 2));  // it has the login, we no answer
        cases[i].end();
        EXPECT_TRUE(WaitForRequests("/anchor/logout", i + 2)) << cases[i].what;
        const std::string logout = Service().Requests("/anchor/logout").back();
        EXPECT_NE(logout.find(R"("stream_id":"late")"), std::string::npos) << logout;
    }
    EXPECT_EQ(Service().Requests("/anchor/logout").size(), 3u) << "one for each login";
    // The first character is the error: ending early doesn't count as one.
    EXPECT_EQ(Statistics("late").substr(0, 1), "0");
}

TEST_F(Publish, TellsWhatWentWrong) {
    // A refusal by the service is told as CREATE_STREAM_ERROR under the request's own number.
    Service().SetCode(40002);
    StartPublish2("", "refused", 0, 1, kPublishMain);
    EXPECT_TRUE(WaitForReport("refused/CREATE_STREAM_ERROR/1/0"));
    Service().SetCode(0);

    // What the application begins inside the callback is not taken for the old one.
    app.InNext("publish", [] { StartPublish2("", "next", 0, 3, kPublishMain); });
    StartPublish2("", "first", 0, 2, kPublishMain);
    StopPublish(0, "", kPublishMain);
    EXPECT_TRUE(WaitForReport("first/END/2/0"));
    // WaitForReport() may see the END while the callback still runs. This lets it finish, so that
    // the stop below meets "next".
    PauseRecord();
    StopPublish(0, "", kPublishMain);
    EXPECT_TRUE(WaitForReport("next/END/3/0"));

    // The answer names another stream than was asked for, though they differ only behind the
    // question mark. That is enough to fail the publish, even with code 0.
    app.service.http.On("POST", "/anchor/login",
                        standin::Answer{.body = R"({"code":0,"data":{"stream_alias":"a?k=2"}})"});
    StartPublish2("", "a?k=1", 0, 1, kPublishMain);
    EXPECT_TRUE(WaitForReport("a?k=1/CREATE_STREAM_ERROR/1/0"));
    EXPECT_EQ(Statistics("a?k=1"),
              "4 (anchor login error: 0, streamID: a?k=1, new streamID: a?k=2.) AnchorLoginBegin");

    // After this the main channel refuses with NOT_LOGIN_ERROR, still under the caller's number,
    // 4.
    LogoutChannel();
    StartPublish2("", "out", 0, 4, kPublishMain);
    EXPECT_TRUE(WaitForReport("out/NOT_LOGIN_ERROR/4/0"));
}

}  // namespace
