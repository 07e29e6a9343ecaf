// Statistics, dispatch, the speed test and the failover of requests, against a stand-in of the
// service.
#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <set>

#include "av/dispatch/http_request.h"
#include "av/dispatch/pinger.h"
#include "av/dispatch/service_fixture.h"
#include "base/json.h"

namespace VUMO::AV {
namespace {

using RequestsTest = ServiceFixture;

// Report creates records, Arrived tells which of them the service has received, and CountStored
// which ones still lie in the database. Code 1 makes the service refuse what it is sent, 0 makes
// it accept.
class StatisticsTest : public RequestsTest {
protected:
    // Task numbers that have arrived, but for the first logs; every record must be complete.
    std::set<unsigned> Arrived(size_t skip = 0) {
        // A set, because a refused record is sent again and would otherwise be counted more than
        // once.
        std::set<unsigned> seqs;
        for (const std::string& log : service.report.Logs()) {
            // Passes over one log for each count left: with skip at 2 the logs 0 and 1 are left
            // out. The first test keeps the unsigned number from going below zero.
            if (skip > 0 && skip--) continue;
            const CVumoJson detail = CVumoJson(log.c_str())["speed_detail"];
            for (unsigned i = 0; i < detail.GetArraySize(); ++i) {
                // The world reports things of its own in the same logs; only the records made by
                // Report are of interest.
                if (detail[i]["type"].GetStdString() != "Test") continue;
                EXPECT_EQ(detail[i]["id_name"].GetStdString(), "ann");
                EXPECT_EQ(detail[i]["s_dev_id"].GetStdString().size(), 36u);
                EXPECT_GT(detail[i]["abs_time_upload"].GetInt(), 0);
                seqs.insert(detail[i]["seq"].GetUInt());
            }
        }
        return seqs;
    }
    // The upper end is not included: 9001 to 9003 makes the two records 9001 and 9002.
    static void Report(AVWorld& world, unsigned from, unsigned to) {
        for (unsigned seq = from; seq < to; ++seq) {
            world.collector.SetTaskStarted(seq, "Test", {{"key", "value"}});
            world.collector.SetTaskFinished(seq, 0, "");
        }
    }
    // Opens the database directly, so the callers let their world end first.
    size_t CountStored() {
        DataBaseOperation db;
        EXPECT_TRUE(db.OpenDB(folder.Path() + "/vumodc"));
        size_t count = 0;
        db.IteratorDB([&](auto, auto) { ++count; });
        return count;
    }
};

TEST_F(StatisticsTest, SendsRefusedRecordsAgainAfterARestartUntilTheyAreAccepted) {
    service.report.SetCode(1);
    {
        const auto world = NewWorld();
        // These two are reported without a user, yet Arrived expects the user's name in them: they
        // have to wait until it is set.
        Report(*world, 9001, 9003);  // before the user is known
        world->setting.SetUserID("ann");
        Report(*world, 9003, 9013);
        // Two records from before and ten from after the user was set make twelve, all of them
        // refused.
        EXPECT_TRUE(Eventually([&] { return Arrived().size() == 12; }));
    }
    // At least twelve, as the world's own records may have been refused and stored too.
    EXPECT_GE(CountStored(), 12u);

    const size_t refused = service.report.Logs().size();
    service.report.SetCode(0);
    {
        const auto world = NewWorld();
        world->setting.SetUserID("ann");
        // Nothing new is reported here by the test, so the old records have to go out because of
        // the restart alone.
        EXPECT_TRUE(Eventually([&] { return service.report.Logs().size() >= refused + 2; }));
        world->InitResults(1);
        // What start-up itself reports goes out as well; then the database runs empty.
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
    }
    EXPECT_EQ(CountStored(), 0u);
}

// The database can't be opened at the start, and can when the first record comes.
TEST_F(StatisticsTest, TakesUpTheOldRecordsWithTheFirstNewOne) {
    service.report.SetCode(1);
    {
        const auto world = NewWorld();
        world->setting.SetUserID("ann");
        Report(*world, 9001, 9011);
        EXPECT_TRUE(Eventually([&] { return Arrived().size() == 10; }));
    }
    const size_t refused = service.report.Logs().size();
    // Holds the database open, so that the next world fails to open it at its start.
    auto other = std::make_unique<DataBaseOperation>();
    ASSERT_TRUE(other->OpenDB(folder.Path() + "/vumodc"));
    const auto world = NewWorld();
    // An empty job that returns once the collector's task has worked through what was queued
    // before it. Without it the database might be released before the first attempt to open it.
    RunOnTaskAndWait([] {}, world->collector.GetTask());
    other.reset();
    service.report.SetCode(0);
    world->setting.SetUserID("ann");
    Report(*world, 9100, 9101);
    // The logs of the first world are skipped. Ten old records and the new one, 9100, make eleven;
    // the old ones come along although no restart has followed.
    EXPECT_TRUE(Eventually([&] { return Arrived(refused).size() == 11; }));
}

// The settings forget the application while "dc" is still busy.
TEST_F(StatisticsTest, StoresWhatEndsWithTheSdkForItsApplication) {
    {
        const auto world = NewWorld();
        world->setting.SetUserID("ann");
        world->InitResults(1);
        std::promise<void> busy;
        auto& collector = world->collector;
        // Keeps the collector's task occupied until the gate opens, and raises the upload interval
        // to a minute so that no timed upload interferes.
        PostToTask(
            [&collector, gate = busy.get_future().share()] {
                collector.uploadIntervalMs = 60000;
                gate.wait();
            },
            collector.GetTask());
        world->collector.SetTaskStarted(9001, "Test", {{"key", std::string(20000, 'x')}});
        world->collector.SetTaskFinished(9001, 0, "");
        // The world is shut down while the collector's task is still blocked, so the work on the
        // record is finished only after the settings have been cleared.
        world->Uninit();
        busy.set_value();
    }
    const auto world = NewWorld();
    world->setting.SetUserID("ann");
    EXPECT_TRUE(Eventually([&] { return Arrived().count(9001) == 1; }));
}

TEST_F(StatisticsTest, KeepsRecordsWhenSomethingElseAnswers) {
    // Status 200 alone must not count as acceptance: the body is a page and not the service's
    // answer, and deleting the records on it would lose them.
    service.http.On("POST", "/speed/logs", standin::Answer{200, "<html>please log in</html>"});
    {
        const auto world = NewWorld();
        world->setting.SetUserID("ann");
        Report(*world, 9001, 9011);
        // The second request shows that the first answer has not settled the matter.
        EXPECT_TRUE(service.http.WaitFor("/speed/logs", 2));
    }
    EXPECT_GE(CountStored(), 10u);
}

TEST_F(RequestsTest, GoesFromADeadServerToItsBackup) {
    const auto world = NewWorld();
    world->dns.GetCache().UpdateDnsLine("dead.test", {{"127.0.0.9", 2}});
    world->dns.GetCache().UpdateDnsLine("half.test", {{"127.0.0.9", 2}, {"127.0.0.1", 2}});
    world->dns.GetCache().UpdateDnsLine("back.test", {{"127.0.0.1", 2}});
    // The only address of "back.test" is marked as failed, but it must still be tried when nothing
    // better is left.
    world->dns.GetCache().HandleHttpRequestError("back.test", "127.0.0.1", 1);
    service.http.On("POST", "/x", standin::Answer{200, "{}"});
    const std::string port = ":" + std::to_string(service.http.Port());
    // Pairs of base and backup, each with one way that works. The third needs two steps, first to
    // the backup and then to its second address; the fourth has no backup and must get by with the
    // other address of its own name.
    const std::pair<std::string, std::string> bases[] = {
        {"http://dead.test" + port, service.http.Url()},
        {"http://unknown.test" + port, service.http.Url()},
        {"http://127.0.0.1:1", "http://half.test" + port},
        {"http://half.test" + port, ""},
        {"http://dead.test" + port, "http://back.test" + port},  // both have failed lately
    };
    for (const auto& [base, backup] : bases) {
        std::promise<int> outcome;
        BASE::GetHttpCenter()->StartRequest(
            [&](int, const BASE::HttpClientPtr& client) {
                return HttpUploadWithBackupUrl(client, base, backup, "/x", "s=");
            },
            [&](int, auto, int error, int) { outcome.set_value(error); });
        // Waiting here also keeps outcome alive until the callback has used it.
        EXPECT_EQ(outcome.get_future().get(), 0) << base;
    }
}

// "CODE IP:PORT ..."
std::string Ask(AVWorld& world, const DispatchDnsQueryInfo& info) {
    std::promise<std::string> answer;
    bool isLaunched = false;
    RunOnMainTaskAndWait([&] {
        isLaunched =
            world.dns.LaunchDispatchQuery(info, [&](int code, const auto& ips, const auto& ports) {
                std::string text = std::to_string(code);
                for (size_t i = 0; i < ips.size(); ++i)
                    text += " " + ips[i] + ":" + (i < ports.size() ? ports[i] : "");
                answer.set_value(text);
            });
    });
    return isLaunched ? answer.get_future().get() : "not launched";
}

TEST_F(RequestsTest, AsksDispatchForServersAndReusesTheAnswer) {
    const auto world = NewWorld();
    world->InitResults(1);
    world->setting.SetDispatchInfo(
        {{kResourceRtc,
          {{kProtocolUdp, {service.http.Url() + "/d?s={STREAM_NAME}", true, {}, {}}}}}});
    world->dns.GetCache().UpdateDnsLine("two.test", {{"10.0.0.1", 2}, {"10.0.0.2", 2}});
    service.dispatch.SetServers("/d", {"two.test", "10.0.0.3"}, {1935, 80});

    const std::string both = "0 10.0.0.1:1935 10.0.0.2:1935 10.0.0.3:80";
    EXPECT_EQ(Ask(*world, {.streamName = "s 1"}), both);
    service.dispatch.SetServers("/d", {"10.0.0.4"}, {1});
    EXPECT_EQ(Ask(*world, {.streamName = "s2", .useCache = true}), both);
    // A push URL of the caller's own rules out the stored answer. Its line break must not turn the
    // rest of the text into a header of the request.
    EXPECT_EQ(
        Ask(*world, {.streamName = "s3", .customPushUrl = "rtmp://p/\r\nx: y", .useCache = true}),
        "0 10.0.0.4:1");
    service.http.On("GET", "/d", standin::Answer{200, R"({"code":7,"ips":["10.0.0.5"]})"});
    // With a code other than 0 the addresses in the answer are ignored.
    EXPECT_EQ(Ask(*world, {.streamName = "s4"}), "7");
    EXPECT_EQ(Ask(*world, {.streamName = "s5", .useCache = true}), "7") << "a refusal isn't reused";
    // Dispatch was set up for UDP only, so there is no URL to ask for this protocol.
    EXPECT_EQ(Ask(*world, {.streamName = "s5", .protocol = kProtocolRtmp}), "not launched");

    const auto requests = service.http.Requests("/d");
    // The streams "s 1", s3, s4 and s5 reached the service. The question for s2 was met from the
    // stored answer, and the last one was never launched.
    ASSERT_EQ(requests.size(), 4u);
    // The blank arrives unchanged, so the name was escaped when it was put into the URL.
    EXPECT_EQ(requests[0].params.at("s"), "s 1");
    EXPECT_TRUE(requests[0].headers.count("grpc-metadata-c"));
    EXPECT_FALSE(requests[1].headers.count("x"));
}

TEST_F(RequestsTest, AnAnswerFullOfUnknownNamesHoldsNobodyUp) {
    const auto world = NewWorld();
    world->InitResults(1);
    world->setting.SetDispatchInfo(
        {{kResourceRtc, {{kProtocolUdp, {service.http.Url() + "/d", false, {}, {}}}}}});
    service.dispatch.SetServers("/d", {"a.test", "b.test", "c.test", "d.test", "10.0.0.1"}, {});
    std::promise<void> open;
    // None of the four names gets an answer while the gate is closed, so waiting for each in turn
    // would add up.
    world->dns.GetCache().SetResolver([gate = open.get_future().share()](const std::string&) {
        gate.wait();
        return HostAddresses{};
    });
    const auto start = std::chrono::steady_clock::now();
    // The names are dropped and the literal is still delivered, without a port because the answer
    // gave none.
    EXPECT_EQ(Ask(*world, {}), "0 10.0.0.1:");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
    open.set_value();
}

TEST_F(RequestsTest, MeasuresServersAndReportsTheSlowestFirst) {
    const auto world = NewWorld();
    world->setting.SetUserID("ann");
    Pinger pinger;
    // A promise takes one value only, so OnDone may be called just once, although PingServers is
    // called twice.
    struct Listener : has_slots {
        std::promise<std::vector<PingServerResult>> results;
        void OnDone(bool, const std::vector<PingServerResult>& list) { results.set_value(list); }
    } listener;
    const uint16_t port = uint16_t(service.http.Port());
    RunOnMainTaskAndWait([&] {
        // Connected before anything is measured, as a result sent earlier would be missed.
        world->signals.SpeedTestDidComplete.connect(&listener, &Listener::OnDone);
        pinger.Init();
        // Without a server to measure the call is refused, but the pinger counts as having
        // reported, so that nobody waits for it.
        EXPECT_FALSE(pinger.PingServers({}, {{"127.0.0.1", port}}));
        EXPECT_TRUE(pinger.HasReported());
        // Three servers are measured: one that answers, one port where nobody listens, and a text
        // that is no address. The host in the second list doesn't appear among the results.
        EXPECT_TRUE(pinger.PingServers({{"127.0.0.1", port}, {"127.0.0.1", 1}, {"no address", 1}},
                                       {{"127.0.0.1", 1}}));
    });
    const auto results = listener.results.get_future().get();
    ASSERT_EQ(results.size(), 3u);
    // Servers that couldn't be reached count as the slowest and come first, which leaves the one
    // that answered at the end.
    EXPECT_EQ(results[0].endMs, PingServerResult::kNotConnected);
    EXPECT_EQ(results[2].port, port);
    EXPECT_LT(results[2].ConsumedMs(), 2000u);
    ASSERT_TRUE(Eventually([&] { return !service.report.Speeds().empty(); }));
    const CVumoJson detail = CVumoJson(service.report.Speeds()[0].c_str())["speed_detail"];
    EXPECT_EQ(detail.GetArraySize(), 3u);
    // The host's failure goes out through the ordinary logs, apart from the speed report with the
    // three servers.
    EXPECT_TRUE(Eventually([&] {
        return std::ranges::any_of(service.report.Logs(), [](const std::string& log) {
            return log.find(R"("time_consumed":0,"error":1,"result":"not connected")") != log.npos;
        });
    })) << "the host";
    // Runs on the main task, where the pinger was started, before pinger and listener leave the
    // scope.
    RunOnMainTaskAndWait([&] { pinger.Uninit(); });
}

}  // namespace
}  // namespace VUMO::AV
