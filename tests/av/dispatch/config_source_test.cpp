// A configuration service with an honest HTTPS side, and somebody who answers for it in the clear.
#include "av/dispatch/config_source.h"

#include <gtest/gtest.h>

#include <future>

#include "av/dispatch/av_world.h"
#include "av/dispatch/http_request.h"
#include "av/net/ca_bundle.h"
#include "base/log_capture.h"
#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/shared_port.h"
#include "support/temp_folder.h"
#include "support/test_certificates.h"

// No public authority vouches for a test's server: this program links these in place of theirs.
static std::string s_builtInRoots;
// Takes the place of the library's function in this program. The result is a view of
// s_builtInRoots, so that string must not change while somebody still reads it. It is empty unless
// a test fills it.
std::string_view VUMO::BASE::GetBuiltInCACerts(CABundle) {
    return s_builtInRoots;
}

namespace VUMO::AV {
namespace {

using namespace std::chrono_literals;

// For port->refused: more connections than a test makes, so HTTPS stays away throughout.
constexpr int kAll = 1000;

class ConfigSourceTest : public testing::Test {
protected:
    void SetUp() override {
        const std::string pem = folder.Path() + "/server.pem";
        // The name must be the one in Host(). The certificate is valid for a minute from now,
        // which a test must not outlast.
        authority.Issue("config.test", time(nullptr) - 60, time(nullptr) + 60, pem);
        honest.http.UseTls(pem);
        for (auto [service, name] : {std::pair{&honest, "honest"}, std::pair{&forger, "forger"}}) {
            ASSERT_TRUE(service->Start());
            service->config.SetInit(
                R"({"online":1,"default_http":1,"media_network":{},"domain":[")" +
                std::string(name) + R"(.test"]})");
            service->config.SetRoute(R"({"domain_maps":[{"domain":"is.)" + std::string(name) +
                                     R"(","ips":["10.0.0.1"]}]})");
        }
        // Replaces the forger's plain data with some that also sets what the honest side leaves
        // out, so that any trace of it can be recognised.
        forger.config.SetInit(
            R"({"online":1,"default_http":1,"domain":["forger.test"],"media_network":{"media_play_svr":
                {"cdn":[{"url_tpl":"rtmp://forger.test/{STREAM_NAME}","protocol":"rtmp"}]}},
                "request_control":1,"speed_log_params":{},"speed_ips":["10.0.0.1"],
                "quality_params":{"play":{"B1":7}},
                "cdn_http_dns_info":[{"domain":"cdn.test","query_url_tpl":"http://127.0.0.1:1/"}]})");
        port = std::make_unique<test::SharedPort>(forger.http.Port(), honest.http.Port());
        // Reads the member at each call, so a test can change the accepted roots between two
        // starts.
        BASE::RootCertLoader = [this](std::string& pem) {
            pem = trusted;
            return true;
        };
    }
    // Both are globals that outlive the fixture, and the loader captures it.
    void TearDown() override {
        BASE::RootCertLoader = nullptr;
        s_builtInRoots.clear();
    }

    std::string Host() const { return "config.test:" + std::to_string(port->Port()); }
    // The file that marks the host as secure. Tests create it to pretend that an earlier run saw
    // HTTPS, and remove it to start afresh.
    std::string SecureMark() const { return folder.Path() + "/" + Host() + "_https.db"; }

    // Another start of the application.
    std::unique_ptr<AVWorld> Start() {
        // The forger's list of requests then covers this start alone.
        forger.http.Forget();
        // The folder stays the same, so this start finds what earlier ones stored.
        auto world = std::make_unique<AVWorld>(folder.Path(), Host());
        // Replaces the empty resolver of AVWorld, and must do so before Init: config.test has to
        // lead to this machine.
        world->dns.GetCache().SetResolver([](auto&) { return HostAddresses{{"127.0.0.1", 2}}; });
        world->Init();
        return world;
    }
    // Whether all that is in force comes from there.
    static bool Believes(const AVWorld& world, const std::string& name) {
        // The main domain comes with the init data and the addresses with the route data. These
        // are separate answers, so both are polled for.
        return Eventually([&] {
            return world.setting.GetMainDomain() == name + ".test" &&
                   !world.setting.GetDomainIps("is." + name).empty();
        });
    }

    test::TempFolder folder;
    const test::TestAuthority authority{"Known"}, stranger{"Stranger"};
    std::string trusted = authority.Pem();
    standin::ServiceStandin honest{standin::SecretsOfLibrary(AVWorld::kAppId, AVWorld::kSign)};
    standin::ServiceStandin forger{standin::SecretsOfLibrary(AVWorld::kAppId, AVWorld::kSign)};
    std::unique_ptr<test::SharedPort> port;
};

// The rows depend on their order, since each start inherits the folder of the one before. The
// first finds nothing stored and has one result; the second has the stored copy's and its own. In
// the third the forged copy yields none, and the last two live on what the third stored.
TEST_F(ConfigSourceTest, BelievesNothingInTheClearOnceAHostHasAnsweredOverHttps) {
    const struct {
        const char* what;
        int refused;
        bool isTrusted;
        const char* believed;
        size_t results;  // of stored and fetched data
    } starts[] = {
        {"no HTTPS", kAll, true, "forger", 1},
        {"somebody else's certificate", 0, false, "forger", 2},
        {"HTTPS, and a forged copy", 0, true, "honest", 1},
        {"HTTPS taken away", kAll, true, "honest", 2},
        {"a certificate that isn't trusted any more", 0, false, "honest", 2},
    };
    for (const auto& start : starts) {
        SCOPED_TRACE(start.what);
        port->refused = start.refused;
        trusted = start.isTrusted ? authority.Pem() : stranger.Pem();
        const auto world = Start();
        EXPECT_TRUE(Believes(*world, start.believed)) << world->setting.GetMainDomain();
        const std::vector<int> results = world->InitResults(start.results);
        EXPECT_EQ(results.size(), start.results);
        // Only the first must succeed: in the last two rows the stored copy serves, and then HTTPS
        // fails.
        EXPECT_EQ(results[0], 0);
        // The forger must be asked exactly when it is the one believed. Once the host is secure,
        // not even an attempt in the clear is allowed.
        EXPECT_EQ(forger.http.Requests().empty(), start.believed == std::string("honest"));
    }
}

TEST_F(ConfigSourceTest, AsksAgainForWhatCameInTheClearBeforeHttpsAnswered) {
    const struct {
        const char* what;
        int refused, delayMs;
    } cases[] = {{"the first connection fails", 1, 200}, {"HTTPS is slow", 0, 1300}};
    // In both cases the answer in the clear is there first, and the honest one has to displace it.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        port->refused = c.refused;
        port->delayMs = c.delayMs;
        const auto world = Start();
        EXPECT_TRUE(Believes(*world, "honest")) << world->setting.GetMainDomain();
        // What only the forger names.
        EXPECT_TRUE(world->setting.GetPlayCdnServerInfo().empty());
        EXPECT_EQ(world->setting.requestFrequencyThreshold.Get(), 30u);
        EXPECT_EQ(world->setting.chargeInfoReportCycle.Get(), 0u);
        // The forger says 7; 5 is what holds when the service names nothing.
        EXPECT_EQ(world->setting.GetPlayCalcParams().B1, 5);
        RunOnMainTaskAndWait([&] {
            SpeedTestServers::List servers;
            EXPECT_FALSE(world->dns.GetSpeedTestIps(servers));
            EXPECT_FALSE(world->dns.LaunchHttpDnsQuery({"cdn.test", "rtmp://cdn.test/s"}, {}));
        });
        for (const auto& address : world->dns.GetCache().GetKnown("is.forger"))
            EXPECT_EQ(address.text, "127.0.0.1") << "the resolver's";
        // Without this the second case would begin with a host already known as secure.
        std::filesystem::remove(SecureMark());
    }
}

TEST_F(ConfigSourceTest, NoCopyThatCameInTheClearOutlastsTheMarkOfASecureHost) {
    for (const bool isMarkedEarlier : {false, true}) {
        SCOPED_TRACE(isMarkedEarlier ? "marked by an earlier run" : "becomes secure");
        port->refused = kAll;
        // The world is a temporary and is gone after this statement, before the files are looked
        // at.
        ASSERT_TRUE(Believes(*Start(), "forger"));
        const std::string copy = folder.Path() + "/107_0_0";
        ASSERT_TRUE(std::filesystem::exists(copy + "_init.db"));
        ASSERT_TRUE(std::filesystem::exists(copy + "_route.db"));

        if (isMarkedEarlier) {
            // An empty file is enough, as only its presence matters.
            std::ofstream{SecureMark()};
            Start()->InitResults(1);
        } else {
            port->refused = 0;
            // With no honest route to replace it, the forged one must vanish by deletion. This is
            // also why only the main domain is polled for below: Believes would wait for the route
            // in vain.
            honest.http.On("GET", honest.config.RoutePath(false), standin::Answer{.status = 500});
            const auto world = Start();
            ASSERT_TRUE(
                Eventually([&] { return world->setting.GetMainDomain() == "honest.test"; }));
        }
        EXPECT_FALSE(std::filesystem::exists(copy + "_init.db"));
        EXPECT_FALSE(std::filesystem::exists(copy + "_route.db"));
        // Succeeds only if the file was there, so it also checks that the host was marked.
        ASSERT_TRUE(std::filesystem::remove(SecureMark()));
    }
}

TEST_F(ConfigSourceTest, NamesTheFileToDeleteWhenASecureHostHasNoHttps) {
    using Log = CLogCapture<1>;
    port->refused = kAll;
    for (const bool isSecure : {false, true}) {
        if (isSecure) std::ofstream{SecureMark()};
        // Now neither side answers, and the start must fail with or without the mark.
        forger.http.Stop();
        Log::Install();
        // The temporary world ends here, and its destructor waits for the log task, so the lines
        // are complete when they are searched.
        EXPECT_NE(Start()->InitResults(1).at(0), 0);
        const auto namesIt = [&](const Log::Line& line) {
            return line.level == ESYSLOG_ERROR &&
                   line.message.find(SecureMark()) != line.message.npos;
        };
        EXPECT_EQ(std::ranges::any_of(Log::Lines(), namesIt), isSecure);
    }
}

// Three authorities play here: one built in, one in the service's bundle and one in neither. The
// server's certificate comes from each in turn, and a configuration query and an ordinary request
// try it one after the other.
TEST_F(ConfigSourceTest, OnlyItsQueriesKeepTheBuiltInRootsBesideTheServicesBundle) {
    const test::TestAuthority ofService("Service");
    s_builtInRoots = authority.Pem();
    trusted = ofService.Pem();
    // Lets the ordinary request find a connection that the query left open; it must not profit
    // from the query's wider set of roots.
    honest.http.KeepConnections();
    honest.http.On("GET", "/other", standin::Answer{});
    const auto owner = std::make_shared<char>();
    port->refused = kAll;
    // With the mark the client keeps to HTTPS, so the refused start fails instead of turning to
    // the forger.
    std::ofstream{SecureMark()};
    const auto world = Start();
    size_t results = world->InitResults(1).size();
    port->refused = 0;

    // An ordinary request through the same HTTP centre. It blocks until the result is in, so the
    // references it captures stay valid.
    const auto askOther = [&] {
        const auto error = std::make_shared<std::promise<int>>();
        BASE::GetHttpCenter()->StartRequest(
            [&](int, const BASE::HttpClientPtr& client) {
                return HttpGetSingleUrl(client, "https://" + Host() + "/other", nullptr) ==
                       kHttpSetupOk;
            },
            [error](int, auto, int result, int) { error->set_value(result); });
        return error->get_future().get();
    };
    constexpr int kUntrusted = CURLE_PEER_FAILED_VERIFICATION;
    const struct {
        const char* what;
        const test::TestAuthority& issuer;
        int query, other;
    } cases[] = {{"neither", stranger, kUntrusted, kUntrusted},
                 {"built in", authority, 0, kUntrusted},
                 {"the service's", ofService, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        c.issuer.Issue("config.test", time(nullptr) - 60, time(nullptr) + 60,
                       folder.Path() + "/server.pem");
        // Starts again on the same port with the new certificate, so Host() still holds.
        ASSERT_TRUE(honest.http.Start(honest.http.Port()));
        RunOnMainTaskAndWait([&] { world->dns.GetInitData().Fetch(owner); });
        // Each fetch adds one result, so the last one belongs to this case.
        EXPECT_EQ(world->InitResults(++results).back(), c.query);
        EXPECT_EQ(askOther(), c.other) << "right after it, to the same host";
    }
}

TEST_F(ConfigSourceTest, ASilentHttpsPortDelaysTheStartForAMoment) {
    // Far longer than InitResults waits, so the result of 0 can only come from the side in the
    // clear.
    port->delayMs = 60000;
    const auto begin = std::chrono::steady_clock::now();
    const auto world = Start();
    EXPECT_EQ(world->InitResults(1), std::vector<int>{0});
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
}

}  // namespace
}  // namespace VUMO::AV
