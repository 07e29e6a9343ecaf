// The configuration component against a stand-in of the service.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "av/dispatch/av_world.h"
#include "av/dispatch/cert_data.h"
#include "av/dispatch/http_request.h"
#include "base/log_capture.h"
#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/temp_folder.h"
#include "support/test_certificates.h"

namespace VUMO::AV {
namespace {

using standin::ServiceStandin;

// One answer that fills the settings checked below and mixes in values the parser has to cope
// with: an unknown resource "x", a repeated "cdn", a second cdn entry without a config_id, a
// fraction for request_control and a speed_port above 65535.
constexpr char kInit[] = R"({"online":1,"init_timeout":3600,"default_http":1,
    "domain":["main.test","backup.test"],
    "media_network":{
      "media_play_svr":{"resource_order":["cdn","x","cdn"],
        "cdn":[{"config_id":"c1","url_tpl":"rtmp://127.0.0.1/live/{STREAM_NAME}","protocol":"rtmp",
                "resolve_type":"local_dns"},
               {"url_tpl":"x://","protocol":"RTMP"}],
        "rtc":[{"url_tpl":"udp://127.0.0.1/live/{STREAM_NAME}","protocol":"udp"}]},
      "dispatch":{"rtc":{"udp":{"url":"http://127.0.0.1/d","reusable":1}}}},
    "capabilities":{"allow_playing_specific_url":1},
    "timeout":{"publish_retry_timeout":33},
    "pull_type":2,"push_type":1,
    "speed_ips":["127.0.0.1"],"speed_port":70000,
    "network_detect":{"tcp_detect_server":[],"network_broken_timeout":44},
    "quality_params":{"play":{"B1":7}},
    "lm_tpl":{"open_udp":1,"pull_dispatch":1},
    "request_control":50.9,
    "live_deny":{"publish":{"deny_max_retries":3}},
    "speed_log_params":{}})";

// Every world of a test is built on the same folder and the same service, so whatever one world
// stores the next one finds. The worlds are locals of the tests and therefore end before the
// service and the folder do.
class ConfigurationTest : public testing::Test {
protected:
    // A fatal failure in SetUp keeps the test body from running, so no test goes on against a
    // service that didn't start.
    void SetUp() override { ASSERT_TRUE(service.Start()); }
    // Gives a world that has not been started. Tests use the gap before Init to shorten retry
    // times or to set callbacks, and end one world before they build the next on the same folder.
    std::unique_ptr<AVWorld> NewWorld() {
        return std::make_unique<AVWorld>(folder.Path(), service.http.Host());
    }

    test::TempFolder folder;
    // The secrets are derived from the same application id and sign that AVWorld uses; with others
    // the two sides couldn't read each other's enciphered data.
    ServiceStandin service{standin::SecretsOfLibrary(AVWorld::kAppId, AVWorld::kSign)};
};

// Runs the same checks twice: on a world that fetched kInit, then on a second one that has nothing
// but the first one's stored copy.
TEST_F(ConfigurationTest, FetchesAppliesAndCachesForAStartWithoutService) {
    service.config.SetInit(kInit);
    // Puts the service's clock 5000 seconds ahead, so that a server time taken from the local
    // clock would be noticed.
    service.http.SetClockOffset(5000);
    const auto check = [](const AVWorld& world, const char* what) {
        SCOPED_TRACE(what);
        const Setting& setting = world.setting;
        EXPECT_EQ(setting.GetMainDomain(), "main.test");
        EXPECT_EQ(setting.GetBackupDomain(), "backup.test");
        EXPECT_FALSE(setting.IsHttps());
        EXPECT_EQ(setting.GetPlayCdnServerInfo(),
                  (std::vector<ServerInfo>{{"c1", "rtmp://127.0.0.1/live/{STREAM_NAME}",
                                            kResolveLocalDns, kProtocolRtmp}}));
        EXPECT_EQ(setting.GetPlayUltraServerInfo().size(), 1u);
        // The unknown "x" is dropped, while the order and the repeated "cdn" are kept: cdn, x, cdn
        // becomes cdn, rtc, cdn.
        EXPECT_EQ(setting.GetAppPlayResourceType(),
                  (std::vector{kResourceCdn, kResourceRtc, kResourceCdn}));
        EXPECT_EQ(setting.GetDispatchUrl(kResourceRtc, kProtocolUdp), "http://127.0.0.1/d");
        EXPECT_TRUE(setting.IsDispatchResultReusable(kResourceRtc, kProtocolUdp));
        EXPECT_TRUE(setting.allowPlayingSpecificUrl.Get());
        EXPECT_EQ(setting.publishRetryTimeout.Get(), 33u);
        EXPECT_EQ(setting.networkBrokenTimeout.Get(), 44u);
        // The two directions are set apart from each other: pull_type 2 selects the template for
        // playing, push_type 1 the login data for publishing.
        EXPECT_EQ(setting.GetEffectivePlayInfoStrategy(), kStrategyTemplate);
        EXPECT_EQ(setting.GetEffectivePublishInfoStrategy(), kStrategyLogin);
        EXPECT_EQ(setting.GetPlayCalcParams().B1, 7);
        // Only B1 is given in kInit, so its neighbour G1 has to stay 0.
        EXPECT_EQ(setting.GetPlayCalcParams().G1, 0);
        EXPECT_TRUE(setting.ownTransport.Get());
        EXPECT_EQ(setting.playDispatchMode.Get(), 1u);
        // lm_tpl names pull_dispatch but nothing for publishing, which therefore stays at 0.
        EXPECT_EQ(setting.publishDispatchMode.Get(), 0u);
        // The fraction is cut off, not rounded: 50.9 gives 50.
        EXPECT_EQ(setting.requestFrequencyThreshold.Get(), 50u);
        EXPECT_EQ(setting.publishDenyMaxRetries.Get(), 3u);
        // live_deny has a publish part only. The limit for playing keeps its default of 8 while
        // the one for publishing becomes 3.
        EXPECT_EQ(setting.playDenyMaxRetries.Get(), 8u);
        EXPECT_EQ(setting.chargeInfoReportCycle.Get(), 2u);
        std::vector<std::pair<std::string, uint16_t>> servers;
        EXPECT_TRUE(world.dns.GetSpeedTestIps(servers));
        // The port is reduced to 16 bits: 70000 - 65536 = 4464.
        EXPECT_EQ(servers, (std::vector<std::pair<std::string, uint16_t>>{{"127.0.0.1", 4464}}));
    };
    {
        const auto world = NewWorld();
        world->Init();
        EXPECT_EQ(world->InitResults(1), std::vector<int>{0});
        check(*world, "fetched");
        // The tolerance of 2 covers the seconds that may pass between the answer and this
        // comparison.
        EXPECT_NEAR(double(world->setting.GetServerTime()), double(time(nullptr) + 5000), 2);
        world->Uninit();
    }
    service.Stop();
    const auto world = NewWorld();
    world->Init();
    // Two results are expected from one Init: the stored copy is applied and reported first, then
    // the query to the stopped service fails. The first success must not hide the later error.
    const std::vector<int> results = world->InitResults(2);
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0], 0) << "from the stored copy";
    EXPECT_EQ(results[1], CURLE_COULDNT_CONNECT);
    check(*world, "stored");
}

TEST_F(ConfigurationTest, FindsAServiceThatComesUpLate) {
    // The port is noted so that the service can come back at the address the world already knows.
    const int port = service.http.Port();
    service.Stop();
    const auto world = NewWorld();
    EXPECT_EQ(world->dns.GetInitData().retryMs, 10000u);
    // The defaults would make the test wait ten seconds for a second try. Both intervals have to
    // be shortened before Init, which starts the first queries.
    world->dns.GetInitData().retryMs = world->dns.GetRouteData().retryMs = 200;
    service.config.SetRoute(R"({"domain_maps":[{"domain":"a.test","ips":["10.0.0.1"]}]})");
    world->Init();
    ASSERT_EQ(world->InitResults(1), std::vector<int>{CURLE_COULDNT_CONNECT});
    ASSERT_TRUE(service.Start(port));
    // Results accumulate and the early failures stay in the list, so only the latest one tells
    // whether a retry got through.
    EXPECT_TRUE(Eventually([&] { return world->InitResults(1).back() == 0; }));
    // The route data are asked for separately and need a retry of their own; a successful init
    // answer doesn't prove that they arrived.
    EXPECT_TRUE(Eventually([&] { return !world->setting.GetDomainIps("a.test").empty(); }));
}

TEST_F(ConfigurationTest, KeepsTheServersTimeWhileTheServiceIsGone) {
    // A timeout of one second makes the world ask again while the test is waiting, by which time
    // the service has been stopped.
    service.config.SetInit(R"({"online":1,"init_timeout":1,"media_network":{}})");
    const auto world = NewWorld();
    world->Init();
    ASSERT_EQ(world->InitResults(1), std::vector<int>{0});
    service.Stop();
    // The list still begins with the successful first query; the failure of the repeated one is
    // added behind it.
    ASSERT_EQ(world->InitResults(2), (std::vector<int>{0, CURLE_COULDNT_CONNECT}));
    EXPECT_NE(world->setting.GetServerTime(), 0u);
}

TEST_F(ConfigurationTest, AsksAgainWithinADayWhateverTheAnswerSays) {
    using Log = CLogCapture<1>;
    // The answer gives seconds and the timer takes milliseconds, with a day as the upper limit:
    // 3600 gives 3600000, while 4000000000 seconds are cut to 86400000. Zero and a missing value
    // also mean a day, not an immediate or endless wait.
    const struct {
        const char* json;
        const char* ms;
    } cases[] = {{R"({"online":1,"media_network":{},"init_timeout":3600})", "3600000"},
                 {R"({"online":1,"media_network":{},"init_timeout":4000000000})", "86400000"},
                 {R"({"online":1,"media_network":{},"init_timeout":0})", "86400000"},
                 {R"({"online":0})", "86400000"}};
    for (const auto& c : cases) {
        service.config.SetInit(c.json);
        // A folder for each case keeps the configuration stored by the previous one from being
        // applied first and starting a timer of its own.
        const test::TempFolder own;
        AVWorld world(own.Path(), service.http.Host());
        Log::Install();
        world.Init();
        world.InitResults(1);
        EXPECT_TRUE(Eventually([&] {
            return Log::Count("[CVumoDNS::SetInitQueryTimer] Start Init Query Timer: " +
                              std::string(c.ms)) == 1;
        })) << c.json;
    }
}

// The first world only leaves a stored configuration behind. The second one reports it from within
// Init, and the callback ends the world at that very moment, so the rest of Init runs on a world
// that is already shut down.
TEST_F(ConfigurationTest, AsksForNothingOnceTheApplicationHasEndedInACallback) {
    {
        const auto world = NewWorld();
        world->Init();
        ASSERT_EQ(world->InitResults(1), std::vector<int>{0});
    }
    // Drops the requests of the first world, so that the count at the end concerns the second one
    // alone.
    service.http.Forget();
    const auto world = NewWorld();
    world->callbacks.SetInitDoneDelegate([&](int) { world->Uninit(); }, NextGlobalSeq());
    world->Init();  // the stored data call back before anything is asked for
    // A request that must not come can't be waited for, so the test allows some time in which a
    // stray one would show up.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(service.http.Requests().size(), 0u);
}

TEST_F(ConfigurationTest, ReportsUselessAnswersAndKeepsTheStoredOne) {
    // Stores a good configuration with one play server before each case; whether that server is
    // still there later tells if the stored copy survived. A failed assertion in here leaves just
    // the lambda, not the test.
    const auto seed = [&] {
        service.config.SetInit(kInit);
        const auto world = NewWorld();
        world->Init();
        ASSERT_EQ(world->InitResults(1).back(), 0);
    };
    // An answer that can't be read leaves the stored copy alone. One that can be read replaces it
    // even when it is refused, and also when the application is offline, which counts as success
    // with error 0.
    const struct {
        const char* what;
        const char* json;  // enciphered by the service
        const char* raw;   // sent as it is
        int error;
        bool isStoredKept;
    } cases[] = {
        {"deciphers to no JSON", "{\"online\":1,", "", kConfigNotReadable, true},
        {"a proxy's page; HTTPS fails as well", "", "<html>", kConfigNotReadable, true},
        {"no media network", R"({"online":1})", "", kNoMediaNetwork, false},
        {"another service's domain",
         R"({"online":1,"media_network":{},"flexible_domain":"other.test"})", "", kBadDomain,
         false},
        {"the application is offline", R"({"online":0})", "", 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        seed();
        // A case with raw text is sent without enciphering; an empty raw means that the json is to
        // be used.
        if (*c.raw)
            service.config.SetRawInit(c.raw);
        else
            service.config.SetInit(c.json);
        {
            const auto world = NewWorld();
            world->Init();
            // The 0 comes from the seeded copy, the second value from the answer under test.
            EXPECT_EQ(world->InitResults(2), (std::vector<int>{0, c.error}));
            EXPECT_EQ(world->setting.GetPlayCdnServerInfo().empty(), !c.isStoredKept);
        }
        // The previous world showed the settings in memory. This one runs with the service
        // stopped, so what it has can only come from the disk.
        const auto world = NewWorld();
        service.Stop();
        world->Init();
        world->InitResults(1);
        EXPECT_EQ(world->setting.GetPlayCdnServerInfo().empty(), !c.isStoredKept);
        // The next case seeds through the service again, at the same port.
        ASSERT_TRUE(service.Start(service.http.Port()));
    }
}

TEST_F(ConfigurationTest, RouteDataGiveDomainsAndTheirAddresses) {
    // The data hold irregular entries on purpose: blanks and a line break around a host, a domain
    // listed twice, an empty domain name and an empty address list. None of them may spoil the
    // rest.
    service.config.SetRoute(R"({"w":"w.test","hb":" hb.test\n","report":"r.test","domain_maps":[
        {"domain":"a.test","ips":["10.0.0.1"]},{"domain":"a.test","ips":["10.0.0.2","::1"]},
        {"domain":"","ips":["10.0.0.3"]},{"domain":"b.test","ips":[]}]})");
    const auto world = NewWorld();
    world->Init();
    ASSERT_TRUE(Eventually([&] { return !world->setting.GetDomainIps("a.test").empty(); }));
    EXPECT_EQ(world->setting.GetDomainIps("a.test"), (std::vector<std::string>{"10.0.0.2", "::1"}));
    const HostAddresses known = world->dns.GetIpOfDomain("a.test");
    ASSERT_EQ(known.size(), 2u);
    // 10 is AF_INET6 on Linux: the family is worked out from the text "::1".
    EXPECT_EQ(known[1].family, 10u);
    world->setting.SetUsingSpecificDomain(true);
    // The blanks and the line break around "hb.test" have been trimmed; left in, they would end up
    // in the URL.
    EXPECT_EQ(world->setting.GetHbBaseUrl(), "http://hb.test");
}

TEST_F(ConfigurationTest, TakesOnlyBundlesOfAuthoritiesAsTrustedRoots) {
    const test::TestAuthority first("First"), second("Second");
    const std::string file = folder.Path() + "/server.pem";
    // A valid certificate signed by the first authority, which is not an authority itself.
    first.Issue("host.test", time(nullptr), time(nullptr) + 60, file);
    std::stringstream server;
    server << std::ifstream(file).rdbuf();

    EXPECT_TRUE(IsCABundle(first.Pem() + second.Pem()));
    EXPECT_FALSE(IsCABundle(""));
    EXPECT_FALSE(IsCABundle("<html>"));
    // One certificate of the wrong kind spoils the whole bundle, although the authority in front
    // of it would pass alone. The same goes for the bundle below that ends in the middle of its
    // second certificate.
    EXPECT_FALSE(IsCABundle(first.Pem() + server.str())) << "a server's certificate in it";
    EXPECT_FALSE(IsCABundle(first.Pem() + second.Pem().substr(0, 200))) << "cut off";
}

// The server's certificate is signed by the built-in authority and the bundle it hands out holds
// another one. The bundle may be taken only if the loader supplied the roots to check that server
// with.
TEST_F(ConfigurationTest, TakesTrustedRootsOnlyFromAServerThatItTrustsAlready) {
    const test::TestAuthority builtIn("Built in"), fresh("Fresh");
    const std::string pem = folder.Path() + "/server.pem";
    builtIn.Issue("service.test", time(nullptr) - 60, time(nullptr) + 60, pem);
    standin::HttpTable server;
    server.UseTls(pem);
    ASSERT_TRUE(server.Start());
    const std::string bundle = standin::EncipherForStore(
        fresh.Pem(), standin::SecretsOfLibrary(AVWorld::kAppId, AVWorld::kSign));
    server.On("GET", "/root/cert.2018", standin::Answer{.body = bundle});

    for (const bool isTrusted : {false, true}) {
        SCOPED_TRACE(isTrusted);
        // The loader is global and refers to locals of this pass. The world, declared after it,
        // ends before those locals do.
        BASE::RootCertLoader = [&](std::string& roots) {
            roots = builtIn.Pem();
            return isTrusted;
        };
        // What an earlier run or somebody else has left there.
        AVWorld world(folder.Path(), "service.test:" + std::to_string(server.Port()));
        world.patterns.SaveLocalPattern(fresh.Pem(), "root_cert_all", PatternKey::Store);
        // Leads the name to this machine, so that the connection is made to "service.test", the
        // name in the certificate, and not to a bare address.
        world.dns.GetCache().SetResolver([](auto&) { return HostAddresses{{"127.0.0.1", 2}}; });
        std::string roots;
        // The planted roots are the very ones the server will offer, yet finding them in the store
        // is not enough to have them accepted.
        EXPECT_FALSE(world.dns.GetCertData().Get(roots));
        world.Init();
        world.InitResults(1);
        // Success may take up to ten seconds and returns early. In the other pass nothing should
        // happen, so half a second of waiting has to do.
        EXPECT_EQ(Eventually([&] { return world.dns.GetCertData().Get(roots); },
                             std::chrono::milliseconds(isTrusted ? 10000 : 500)),
                  isTrusted);
        EXPECT_EQ(roots, isTrusted ? fresh.Pem() : "");
    }
    // Both passes tried, but without trusted roots the TLS handshake fails before a request is
    // sent. Just the second pass got through.
    EXPECT_EQ(server.Requests("/root/cert.2018").size(), 1u);
    BASE::RootCertLoader = nullptr;
}

// Only the bundle vouches for the service's other hosts here.
TEST_F(ConfigurationTest, AsksAgainForTrustedRootsWhenARequestFailsForWantOfThem) {
    // The built-in authority vouches for the configuration server alone. The api server's
    // certificate is signed by the other one, whose root comes only with the bundle.
    const test::TestAuthority builtIn("Built in"), own("Own");
    standin::HttpTable config, api;
    const time_t now = time(nullptr);
    builtIn.Issue("config.test", now - 60, now + 60, folder.Path() + "/config.pem");
    own.Issue("api.test", now - 60, now + 60, folder.Path() + "/api.pem");
    config.UseTls(folder.Path() + "/config.pem");
    api.UseTls(folder.Path() + "/api.pem");
    api.On("GET", "/", standin::Answer{});
    ASSERT_TRUE(config.Start() && api.Start());
    const std::string path = "/root/cert.2018";
    const standin::Answer bundle{
        .body = standin::EncipherForStore(
            own.Pem(), standin::SecretsOfLibrary(AVWorld::kAppId, AVWorld::kSign))};

    // What the first request for the bundle meets. No server, a busy one, a foreign page or an
    // empty body all leave the question open; only the 404 is taken as a final answer.
    const struct {
        const char* what;
        standin::Answer atFirst;
        bool isAway, isAskedAgain;
    } cases[] = {{"away", {}, true, true},
                 {"busy", {.status = 503}, false, true},
                 {"a gateway's page", {.body = "<html>"}, false, true},
                 {"nothing", {}, false, true},
                 {"a service without a bundle", {.status = 404}, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        config.On("GET", path, c.atFirst);
        // Otherwise the wait for the first request would be satisfied by one from an earlier case.
        config.Forget();
        AVWorld world(folder.Path(), "config.test:" + std::to_string(config.Port()));
        EXPECT_EQ(world.dns.GetCertData().retryMs, 10000u);
        // With the default of ten seconds between two tries, the two seconds allowed below would
        // be too short.
        world.dns.GetCertData().retryMs = 0;
        world.dns.GetCache().SetResolver([](auto&) { return HostAddresses{{"127.0.0.1", 2}}; });
        // Prefers the downloaded bundle and falls back to the built-in root. It looks into the
        // world of this pass, so every pass has to install its own.
        BASE::RootCertLoader = [&](std::string& roots) {
            if (!world.dns.GetCertData().Get(roots)) roots = builtIn.Pem();
            return true;
        };
        // Sends one request to the api server and blocks until it ends, giving the curl code. The
        // promise is shared because the waiting side may wake up and leave while set_value is
        // still returning.
        const auto ask = [&] {
            const auto error = std::make_shared<std::promise<int>>();
            BASE::GetHttpCenter()->StartRequest(
                [&](int, const BASE::HttpClientPtr& client) {
                    client->ignoresLimit = true;
                    return HttpGetSingleUrl(
                               client, "https://api.test:" + std::to_string(api.Port()) + "/") == 0;
                },
                [error](int, auto, int result, int) { error->set_value(result); });
            return error->get_future().get();
        };
        if (c.isAway) config.Stop();
        world.Init();
        world.InitResults(1);
        // Makes sure that the first answer has been asked for before it is replaced by the bundle.
        // With the server away there is no request to wait for.
        EXPECT_TRUE(c.isAway || config.WaitFor(path, 1));
        // This has to fail in each pass, even though an earlier world with the same folder has
        // already received the bundle.
        EXPECT_EQ(ask(), CURLE_PEER_FAILED_VERIFICATION);

        config.On("GET", path, bundle);
        EXPECT_TRUE(!c.isAway || config.Start(config.Port()));
        // Each failing request can set off another request for the bundle, so the polling itself
        // drives the recovery. After the 404 it must keep failing, for which a tenth of a second
        // is allowed.
        EXPECT_EQ(Eventually([&] { return ask() == 0; },
                             std::chrono::milliseconds(c.isAskedAgain ? 2000 : 100)),
                  c.isAskedAgain);
    }
    BASE::RootCertLoader = nullptr;
}

// The iterator holds a descriptor while it walks, so a count of /proc/self/fd includes it. As this
// is so in every count, comparisons still hold.
size_t CountEntries(const char* folder) {
    using std::filesystem::directory_iterator;
    return size_t(std::distance(directory_iterator(folder), directory_iterator()));
}

// Runs longer with TIVORA_CYCLES=500.
TEST_F(ConfigurationTest, StartsAndStopsWithoutLeavingThreadsOrDescriptors) {
    const char* cycles = getenv("TIVORA_CYCLES");
    size_t threads = 0, descriptors = 0;
    // The count has to be above 2, because the numbers to compare with are taken when i reaches 2.
    const int count = cycles ? atoi(cycles) : 12;
    for (int i = 0; i < count; ++i) {
        if (i == 2) {  // everything that is created once exists now
            threads = CountEntries("/proc/self/task");
            descriptors = CountEntries("/proc/self/fd");
        }
        const auto world = NewWorld();
        world->Init();
        // Cycles 0, 3, 6 and so on wait for a result; the others shut down in the middle of their
        // work, where a thread or a socket would most easily be left behind.
        if (i % 3 == 0) world->InitResults(1);  // else it ends with requests under way
        world->Uninit();
    }
    // Threads and sockets may take a moment to go after Uninit, hence the polling. Fewer than at
    // first is fine, more is not.
    EXPECT_TRUE(Eventually([&] {
        return CountEntries("/proc/self/task") <= threads &&
               CountEntries("/proc/self/fd") <= descriptors;
    })) << CountEntries("/proc/self/task")
        << " threads, " << CountEntries("/proc/self/fd") << " descriptors, at first " << threads
        << " and " << descriptors;
}

}  // namespace
}  // namespace VUMO::AV
