/*
 * Probes a local server through a NetMonitor and checks what its requesters are told. The fixture
 * starts the server and makes a new monitor for each test, and Start turns the callback of
 * StartDetect into a future that the test can wait on. Host names go through the global
 * DetectHostResolver, which a test may replace and TearDown empties. The cases cover the reasons
 * for failure, requests that share a probe, the turn-taking among configured servers and the first
 * report of the network type.
 */
#include <gtest/gtest.h>

#include <future>

#include "av/net/net_monitor.h"
#include "service/http_table.h"
#include "support/av_context.h"

namespace VUMO::BASE {
namespace {

class NetDetectorTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(server.Start()); }
    // A resolver set by a test refers to that test's locals, so it must not stay installed for the
    // next one.
    void TearDown() override {
        DetectHostResolver = nullptr;
        monitor.reset();
    }

    std::future<NetDetectResult> Start(const NetDetectRequest& request) {
        auto result = std::make_shared<std::promise<NetDetectResult>>();
        monitor->StartDetect(&request, [result](NetDetectResult r) { result->set_value(r); });
        return result->get_future();
    }
    uint16_t Port() const { return static_cast<uint16_t>(server.Port()); }

    // Declared before the monitor, so the context is there when the monitor is created and
    // outlives it.
    test::AVFixture av;
    standin::HttpTable server;
    std::shared_ptr<NetMonitor> monitor = NetMonitor::Create();
};

TEST_F(NetDetectorTest, TellsWhyAServerIsOutOfReach) {
    // Atomic because the resolver may be called on another thread than the test's.
    std::atomic<int> lookUps{0};
    DetectHostResolver = [&](const std::string& host) {
        ++lookUps;
        return host == "known" ? std::vector<ResolvedAddress>{{"127.0.0.1", 2}}
                               : std::vector<ResolvedAddress>{};
    };
    // The third field of a request says whether the host is looked up. Where it is false the host
    // is taken as an address, so "no address" fails at connecting and not at the look-up.
    const struct {
        NetDetectRequest request;
        bool reachable;
        const char* reason;
    } cases[] = {{{"known", Port()}, true, ""},
                 {{"unknown", Port()}, false, "dns failed"},
                 {{"127.0.0.1", Port(), false}, true, ""},
                 {{"127.0.0.9", Port(), false}, false, "tcp failed"},
                 {{"no address", Port(), false}, false, "tcp connect failed"}};
    for (const auto& c : cases) {
        const NetDetectResult result = Start(c.request).get();
        EXPECT_EQ(result.isReachable, c.reachable) << c.request.host;
        EXPECT_EQ(result.reason, c.reason) << c.request.host;
        // The network counts as connected even where the server can't be reached; the two flags
        // are independent here.
        EXPECT_TRUE(result.isConnected);
    }
    // Two of the five cases go through the resolver, "known" and "unknown".
    EXPECT_EQ(lookUps, 2);

    // With the network off the probe ends before the look-up, so the count stays at 2.
    av.setting.SetNetworkConnected(false);
    const NetDetectResult offline = Start({"known", Port()}).get();
    EXPECT_FALSE(offline.isReachable || offline.isConnected);
    EXPECT_EQ(lookUps, 2);
}

TEST_F(NetDetectorTest, RequestersOfOneServerShareTheProbe) {
    const NetDetectRequest request{"127.0.0.1", Port(), false};
    std::promise<NetDetectResult> second, again;
    std::future<NetDetectResult> first;
    // Both requests are made within one job on the main task, so the second comes while the first
    // is still open and joins its probe.
    VUMO::AV::RunOnMainTaskAndWait([&] {
        first = Start(request);
        monitor->StartDetect(&request, [&](NetDetectResult r) {
            // A new probe from inside the answer is answered too.
            monitor->StartDetect(&request, [&](NetDetectResult r) { again.set_value(r); });
            second.set_value(r);
        });
    });
    const uint64_t seq = first.get().seq;
    EXPECT_EQ(second.get_future().get().seq, seq);
    // If the shared probe had number 5, the request made inside its answer gets 6: it starts a new
    // probe and doesn't join the one being answered. Waiting for it here also keeps the captured
    // locals alive until the last callback has run.
    EXPECT_EQ(again.get_future().get().seq, seq + 1);
}

TEST_F(NetDetectorTest, TakesTheConfiguredServersInTurn) {
    EXPECT_TRUE(Start({}).get().isReachable) << "none configured";
    // Nothing needs to answer at the second server, as just the host of the result is compared.
    const std::vector<NetDetectServer> servers{{"127.0.0.1", Port()}, {"127.0.0.2", 1}};
    monitor->SetNetDetectServer(servers);
    for (const char* host : {"127.0.0.1", "127.0.0.2", "127.0.0.1"})
        EXPECT_EQ(Start({}).get().host, host);
    // After three turns the next would be 127.0.0.2. Setting the list again, even with the same
    // content, starts over at its first entry.
    monitor->SetNetDetectServer(servers);
    EXPECT_EQ(Start({}).get().host, "127.0.0.1");
}

TEST_F(NetDetectorTest, ReportsAWiredNetworkAtTheStart) {
    std::vector<int> types;
    monitor->SetNetChangedDelegate([&](VUMO::AV::VUMONetType type) { types.push_back(type); });
    monitor->Start();
    // Read without any waiting, so the delegate must have been called, exactly once, before Start
    // returns.
    EXPECT_EQ(types, std::vector<int>{VUMO::AV::kNetLine});
}

}  // namespace
}  // namespace VUMO::BASE
