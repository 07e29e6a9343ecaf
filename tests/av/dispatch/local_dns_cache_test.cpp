/*
 * Exercises the cache of resolved addresses with a resolver supplied by the tests, so that
 * look-ups can be counted, changed and held back. The fixture's resolver hands out whatever Know
 * has set, and Ask turns the cache's answer into text that shows both the addresses and their
 * order. Tests about waiting put in a resolver that blocks on a gate until the test opens it. The
 * resolver is called on other threads, so the state it shares with the test is atomic or guarded
 * by the mutex. As an answer from the cache is refreshed only afterwards, changes are awaited by
 * polling.
 */
#include "av/dispatch/local_dns_cache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "av/dispatch/av_world.h"
#include "service/http_table.h"
#include "support/temp_folder.h"

namespace VUMO::AV {
namespace {

class LocalDnsCacheTest : public testing::Test {
protected:
    void SetUp() override {
        cache.SetResolver([this](const std::string&) {
            // Counted on entry, before the list is read: a higher count proves that a look-up has
            // begun, not that its result is in the cache.
            ++lookups;
            std::lock_guard lock(mutex);
            return known;
        });
    }
    // Replaces the whole list; an empty one makes the following look-ups fail. The 2 is AF_INET,
    // so this is for IPv4 addresses only.
    void Know(const std::vector<std::string>& ips) {
        std::lock_guard lock(mutex);
        known.clear();
        for (const auto& ip : ips) known.push_back({ip, 2});
    }
    std::string Ask(const std::string& domain, bool* isFromCache = nullptr) {
        std::string text;
        for (const auto& address : cache.DNSResolve(domain, isFromCache))
            text += address.text + " ";
        return text;
    }
    // Waits for the refresh that follows every answer from the cache.
    void Settle(int count) {
        // The count runs from the start of the test, not from the previous call.
        EXPECT_TRUE(Eventually([&] { return lookups >= count; }));
    }
    BASE::NetDetectResult Probe(const char* ip, uint64_t seq, bool isReachable) {
        return {.ip = ip, .seq = seq, .isConnected = true, .isReachable = isReachable};
    }

    // The resolver's threads use these until the world ends.
    std::atomic<int> lookups{0}, underWay{0}, most{0};
    std::mutex mutex;
    HostAddresses known;
    test::TempFolder folder;
    // Declared behind everything the resolver uses, so that it is destroyed first. No test here
    // calls Init on it, so the host is not asked for a configuration.
    AVWorld world{folder.Path(), "127.0.0.1:1"};
    LocalDNSCache& cache = world.dns.GetCache();
};

TEST_F(LocalDnsCacheTest, AnswersLiteralsAndKnownNamesWithoutWaiting) {
    bool isFromCache = false;
    EXPECT_EQ(Ask("10.1.2.3", &isFromCache), "10.1.2.3 ");
    EXPECT_TRUE(isFromCache);
    EXPECT_EQ(cache.DNSResolve("::1").at(0).family, 10u);
    EXPECT_EQ(Ask("localhost"), "") << "no public host";
    EXPECT_EQ(Ask(""), "");
    // Literals, "localhost" and the empty name were all answered without the resolver.
    EXPECT_EQ(lookups, 0);

    // The failed look-up isn't remembered as an answer: the next question goes to the resolver
    // again and gets 10.0.0.1.
    EXPECT_EQ(Ask("a.test", &isFromCache), "");
    EXPECT_FALSE(isFromCache);
    Know({"10.0.0.1"});
    EXPECT_EQ(Ask("a.test", &isFromCache), "10.0.0.1 ");
    EXPECT_FALSE(isFromCache);
    Know({"10.0.0.2"});
    EXPECT_EQ(Ask("a.test", &isFromCache), "10.0.0.1 ");
    EXPECT_TRUE(isFromCache);
    EXPECT_TRUE(Eventually([&] { return Ask("a.test") == "10.0.0.2 "; })) << "refreshed meanwhile";
    Know({});
    const int before = lookups;
    // The comma first asks, which sets off a refresh, and then checks whether the resolver has
    // been called again.
    EXPECT_TRUE(Eventually([&] { return Ask("a.test"), lookups > before; }));
    EXPECT_EQ(Ask("a.test"), "10.0.0.2 ") << "a failed look-up forgets nothing";
}

TEST_F(LocalDnsCacheTest, LooksANameUpOnceForAllWhoWait) {
    std::promise<void> open;
    const std::shared_future<void> gate = open.get_future().share();
    cache.SetResolver([this, gate](const std::string&) {
        // Keeps the highest number of resolver calls that were under way at the same time.
        most = std::max(most.load(), ++underWay);
        ++lookups;
        gate.wait();
        --underWay;
        return HostAddresses{{"10.0.0.1", 2}};
    });
    std::vector<std::future<std::string>> waiters;
    for (int i = 0; i < 8; ++i)
        waiters.push_back(std::async(std::launch::async, [&] { return Ask("a.test"); }));
    // From here on the look-up of "a.test" is held at the gate, so the jobs added below meet a
    // resolver that is busy.
    Settle(1);
    // A look-up wanted on the resolver's own thread must not wait for a job queued behind it.
    auto onPool = std::make_shared<std::promise<std::string>>();
    PostToTask([&, onPool] { onPool->set_value(Ask("b.test")); }, GetDnsTasks().GetDNSTask());
    cache.PreResolve("b.test");
    open.set_value();
    for (auto& waiter : waiters) EXPECT_EQ(waiter.get(), "10.0.0.1 ");
    EXPECT_EQ(onPool->get_future().get(), "10.0.0.1 ");
    EXPECT_EQ(most, 1);
}

TEST_F(LocalDnsCacheTest, ANameWithoutAnAnswerHoldsNoOtherUp) {
    std::promise<void> open;
    cache.SetResolver([gate = open.get_future().share()](const std::string& domain) {
        // Just this name gets stuck. PreResolve returns without waiting for it, and the question
        // for the other name must be answered while it still hangs.
        if (domain == "dead.test") gate.wait();
        return HostAddresses{{"10.0.0.1", 2}};
    });
    cache.PreResolve("dead.test");
    EXPECT_EQ(Ask("a.test"), "10.0.0.1 ");
    open.set_value();
}

TEST_F(LocalDnsCacheTest, WaitsForAUselessResolverOnlyOnceWhenABackupIsKnown) {
    cache.UpdateBackupLine("a.test", {"10.0.0.9"});
    // The resolver knows nothing yet, so this first question finds it useless and falls back to
    // the backup.
    EXPECT_EQ(Ask("a.test"), "10.0.0.9 ");
    std::promise<void> open;
    cache.SetResolver([gate = open.get_future().share()](const std::string&) {
        gate.wait();
        return HostAddresses{{"10.0.0.1", 2}};
    });
    const auto start = std::chrono::steady_clock::now();
    // The resolver now hangs, but after the earlier failure the backup is given without waiting
    // for it.
    EXPECT_EQ(Ask("a.test"), "10.0.0.9 ");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
    open.set_value();
    // Once the gate is open the resolved address takes the first place and the backup stays behind
    // it.
    EXPECT_TRUE(Eventually([&] { return Ask("a.test") == "10.0.0.1 10.0.0.9 "; }));
}

TEST_F(LocalDnsCacheTest, PutsFailedAddressesAsideUntilTheyAnswerAgain) {
    cache.UpdateDnsLine("a.test", {{"10.0.0.1", 2}, {"10.0.0.2", 2}});
    Know({"10.0.0.1", "10.0.0.2"});
    cache.HandleHttpRequestError("a.test", "10.0.0.1", 8080);
    EXPECT_EQ(Ask("a.test"), "10.0.0.2 ");
    Settle(1);
    EXPECT_EQ(Ask("a.test"), "10.0.0.2 ") << "a refresh doesn't forgive";

    cache.HandleHttpRequestError("a.test", "10.0.0.2", 80);
    cache.HandleHttpRequestError("a.test", "10.0.0.2", 80);
    EXPECT_EQ(Ask("a.test"), "10.0.0.1 10.0.0.2 ") << "all failed: the least failed first";

    cache.OnNetDetectResult("a.test", Probe("10.0.0.2", 1, true));
    EXPECT_EQ(Ask("a.test"), "10.0.0.2 ");
    cache.OnNetDetectResult("a.test", Probe("10.0.0.1", 1, true));
    EXPECT_EQ(Ask("a.test"), "10.0.0.2 ") << "a result counts once";

    cache.UpdateBackupLine("a.test", {"10.0.0.2", "10.0.0.9"});
    EXPECT_EQ(Ask("a.test"), "10.0.0.2 10.0.0.9 ");
}

TEST_F(LocalDnsCacheTest, AConfiguredAddressThatFailedIsTriedAgain) {
    standin::HttpTable server;
    ASSERT_TRUE(server.Start());
    cache.UpdateBackupLine("a.test", {"10.0.0.9", "127.0.0.1"});
    for (int i = 0; i < 2; ++i)  // the second time its own port is probed
        cache.HandleHttpRequestError("a.test", "127.0.0.1", uint16_t(server.Port()));
    EXPECT_EQ(Ask("a.test"), "10.0.0.9 ");
    // The server really listens at that port, so the probe succeeds and the address returns to its
    // configured place behind 10.0.0.9.
    cache.DetectUnreachableIp();
    EXPECT_TRUE(Eventually([&] { return Ask("a.test") == "10.0.0.9 127.0.0.1 "; }));
}

TEST_F(LocalDnsCacheTest, AnotherNetworkKeepsOnlyConfiguredAddresses) {
    cache.UpdateDnsLine("a.test", {{"10.0.0.1", 2}});
    cache.UpdateDnsLine("b.test", {{"10.0.0.2", 2}});
    cache.UpdateBackupLine("b.test", {"10.0.0.3"});
    cache.CleanCache();
    EXPECT_EQ(Ask("a.test"), "");
    EXPECT_EQ(Ask("b.test"), "10.0.0.3 ");
}

TEST_F(LocalDnsCacheTest, ForgetsTheNamesThatNobodyAsksForAnyMore) {
    cache.UpdateBackupLine("configured.test", {"10.0.0.1"});
    cache.UpdateDnsLine("old.test", {{"10.0.0.2", 2}});
    cache.UpdateDnsLine("used.test", {{"10.0.0.3", 2}});
    // Enough new names to push out the ones not in use. "used.test" is asked for in every round
    // and stays, "configured.test" stays without being asked for, and "old.test" has neither
    // reason to be kept.
    for (int i = 0; i < 300; ++i) {
        cache.UpdateDnsLine(std::to_string(i) + ".test", {{"10.0.0.4", 2}});
        Ask("used.test");
    }
    EXPECT_EQ(Ask("configured.test"), "10.0.0.1 ");
    EXPECT_EQ(Ask("old.test"), "");
    EXPECT_EQ(Ask("used.test"), "10.0.0.3 ");
}

}  // namespace
}  // namespace VUMO::AV
