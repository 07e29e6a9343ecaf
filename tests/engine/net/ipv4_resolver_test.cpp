/*
 * Checks that ResolveIpv4() returns addresses unchanged, looks names up through a function passed
 * in, and gives up on a slow look-up when it is cancelled.
 */
#include "engine/net/ipv4_resolver.h"

#include <gtest/gtest.h>

#include <future>
#include <memory>

namespace AVE {
namespace {

TEST(HostLookup, ResolvesNamesAndTakesAddressesAsTheyAre) {
    CWakeEvent wake;
    const std::atomic<bool> cancelled{false};
    const auto lookUp = [](const std::string& host) { return HostAddresses{host + ".1", "2"}; };
    // Had the look-up been asked, the result would be "10.1.2.3.1" and "2".
    EXPECT_EQ(ResolveIpv4("10.1.2.3", wake, cancelled, lookUp), HostAddresses{"10.1.2.3"});
    wake.Signal();  // a wake-up alone cancels nothing
    EXPECT_EQ(ResolveIpv4("name", wake, cancelled, lookUp), (HostAddresses{"name.1", "2"}));
    EXPECT_EQ(ResolveIpv4("localhost", wake, cancelled), HostAddresses{"127.0.0.1"});
    EXPECT_TRUE(ResolveIpv4("", wake, cancelled, lookUp).empty());
}

TEST(HostLookup, SlowNameServerIsLeftBehind) {
    CWakeEvent wake;
    std::atomic<bool> cancelled{false};
    std::promise<void> answer, ended;
    auto resolving = std::async(std::launch::async, [&] {
        return ResolveIpv4("slow", wake, cancelled, [&](const std::string&) {
            answer.get_future().wait();
            ended.set_value();
            return HostAddresses{"1.1.1.1"};
        });
    });
    // The flag is set before the wake-up; the other way round the waiting side could wake, find
    // nothing cancelled and go on waiting.
    cancelled = true;
    wake.Signal();
    EXPECT_TRUE(resolving.get().empty());
    answer.set_value();
    // The look-up that was left behind still uses these local promises, so the test waits for it
    // before they go out of scope.
    ended.get_future().wait();
}

}  // namespace
}  // namespace AVE
