/*
 * Checks the order in which PlayStreamInfo offers the addresses of a stream's URLs, and when it
 * stops offering them. Tests put URLs in, with addresses or without, and then step through them;
 * Walk() turns the steps into one string, with "-" for a step that found nothing. URLs without
 * addresses go to the fixture's resolver, which makes the address out of the URL itself and finds
 * none for a URL containing "dead". Expected strings therefore show which URL was looked up, and
 * lookups shows how often.
 */
#include "av/dispatch/stream_info.h"

#include <gtest/gtest.h>

#include "av/dispatch/av_world.h"
#include "support/temp_folder.h"

namespace VUMO::AV {
namespace {

class StreamInfoTest : public testing::Test {
protected:
    void SetUp() override {
        info.resolver = [this](const std::string& url) {
            ++lookups;
            return url.find("dead") == std::string::npos
                       ? std::vector<IPInfo>{{"local_dns", "ip-of-" + url, ""}}
                       : std::vector<IPInfo>{};
        };
    }
    // The current address of each step of the walk, until it ends.
    std::string Walk(int steps) {
        std::string text;
        for (int i = 0; i < steps; ++i)
            text += info.MoveToNextLine() ? info.GetCurrentIPInfo().ip + " " : "- ";
        return text;
    }
    // With addresses given, the URL has its lines at once, as after an answer from dispatch.
    // Without them, a line has to come from the resolver.
    void Add(const char* url, ResourceType resource, ProtocolType protocol, ResolveType resolve,
             std::vector<std::string> ips = {}) {
        info.AddUrls({{"", url, resolve, protocol}}, resource);
        if (!ips.empty()) info.UpdateLine(url, "t", ips, {"1"});
    }

    PlayStreamInfo info{3};
    int lookups = 0;
};

TEST_F(StreamInfoTest, TakesOneLineOfEveryUrlInTurn) {
    EXPECT_EQ(Walk(1), "- ");
    EXPECT_EQ(info.GetCurrentUrl(), "");
    Add("a", kResourceCdn, kProtocolRtmp, kResolveDispatch, {"a1", "a2"});
    Add("b", kResourceCdn, kProtocolFlv, kResolveDispatch, {"b1", "b2"});
    EXPECT_EQ(Walk(5), "a1 b1 a2 b2 - ");
}

// Were the two URLs taken in turn, as in the test above, b1 would come second instead of last.
TEST_F(StreamInfoTest, UsesUpLowLatencyLinesFirst) {
    Add("u", kResourceRtc, kProtocolUdp, kResolveDispatch, {"u1", "u2", "u3"});
    Add("b", kResourceCdn, kProtocolFlv, kResolveDispatch, {"b1"});
    EXPECT_EQ(Walk(5), "u1 u2 u3 b1 - ");
}

// A plain stream whose only server broke off must be tried again: its recording depends on it.
TEST_F(StreamInfoTest, StartsAgainOnceForAStreamThatHasPlayed) {
    Add("a", kResourceCdn, kProtocolRtmp, kResolveLocalDns);
    EXPECT_EQ(Walk(2), "ip-of-a - ");
    // Allows one more round: the walk yields the address again and then ends again. Each round
    // costs one lookup, hence two in all.
    info.isRestartAllowed = true;
    EXPECT_EQ(Walk(2), "ip-of-a - ");
    EXPECT_EQ(lookups, 2) << "addresses are asked for afresh";
}

TEST_F(StreamInfoTest, LoopRetryNeverEndsButNeverHangsEither) {
    test::TempFolder folder;
    AVWorld world(folder.Path(), "127.0.0.1:1");
    world.setting.playLoopRetry.Set(true);
    Add("dead", kResourceCdn, kProtocolRtmp, kResolveLocalDns);
    // Looping over a URL that has no address must still return from every step, with nothing
    // found.
    EXPECT_EQ(Walk(2), "- - ");
    Add("a", kResourceCdn, kProtocolRtmp, kResolveLocalDns);
    // The dead URL is still in the list and is passed over within a step, so no "-" shows up
    // between the addresses.
    EXPECT_EQ(Walk(3), "ip-of-a ip-of-a ip-of-a ");
}

TEST_F(StreamInfoTest, FollowsARedirect) {
    Add("http://a/s", kResourceCdn, kProtocolFlv, kResolveLocalDns);
    Walk(1);
    // A redirect from a URL that isn't being played changes nothing.
    info.UpdateHTTPRedirectUrl("http://other", "http://b/s");
    EXPECT_EQ(info.GetCurrentUrl(), "http://a/s");
    info.UpdateHTTPRedirectUrl("http://a/s", "http://b/s");
    EXPECT_EQ(info.GetCurrentUrl(), "http://b/s");
    EXPECT_EQ(info.GetCurrentIPInfo().ip, "ip-of-http://b/s");
    // The redirect is still matched by the URL first added, though the current one is already its
    // target. A target without an address leaves no current line.
    info.UpdateHTTPRedirectUrl("http://a/s", "http://dead/s");
    EXPECT_EQ(info.GetCurrentLine(), nullptr);
}

TEST_F(StreamInfoTest, AddsOnlyUsableUrlsInTheOrderOfTheStrategy) {
    const auto server = [](const char* url, ProtocolType protocol) {
        return ServerInfo{"", url, kResolveLocalDns, protocol};
    };
    VumoLiveStream stream;
    stream.cdnServers = {server("flv", kProtocolFlv), server("hls", kProtocolHls)};
    stream.ultraServers = {server("udp", kProtocolUdp), server("rtmp", kProtocolRtmp)};
    info.params = "k=v";
    info.resourceTypes = GetStrategyResourceTypes(kRtcPrefer);
    info.AddUrlsByResourceType(stream);
    // HLS among the CDN servers and RTMP among the low-latency ones are dropped, which leaves one
    // URL of each kind, the low-latency one first.
    ASSERT_EQ(info.lstUrlInfo.size(), 2u);
    EXPECT_EQ(info.GetFirstUltraUrl(), "udp?k=v");
    EXPECT_EQ(info.GetFirstUrl(), "flv?k=v");
    EXPECT_EQ(info.UpdateLine("flv?k=v", "t", {"1", "2"}, {"80"}), 2u);
    EXPECT_EQ(info.GetLineCountOfUrl("flv?k=v"), 2u);
    EXPECT_EQ(info.GetPortCountOfUrl("flv?k=v"), 2u);
    EXPECT_FALSE(info.IsLaunchDnsQuery());
    info.bLaunchCdnHttpDnsQuery = true;
    EXPECT_TRUE(info.IsLaunchDnsQuery());
    // Ports belong to addresses by position. Two addresses came with one port, so the second line
    // has an empty port and doesn't inherit 80.
    EXPECT_EQ(info.lstUrlInfo[1].lines[1].port, "");
    EXPECT_EQ(info.UpdateLine("unknown", "t", {"1"}, {}), 0u);

    // Reset() drops the stream's URLs but keeps what belongs to the channel, its index and its
    // resolver, so the object can serve the next stream.
    info.Reset();
    EXPECT_TRUE(info.lstUrlInfo.empty());
    EXPECT_EQ(info.channelIndex, 3);
    EXPECT_TRUE(info.resolver);
    EXPECT_TRUE(GetStrategyResourceTypes(9).empty());
}

}  // namespace
}  // namespace VUMO::AV
