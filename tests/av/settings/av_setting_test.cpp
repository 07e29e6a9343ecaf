/*
 * Checks how Setting turns what it is told into urls, times, strategies and dispatch data, and
 * which of it survives a reset. Each test has its own Setting and changes it step by step, so an
 * expectation depends on the calls before it in the same test. Order is often the point: a later
 * environment or https switch alters urls from domains set earlier, and a strategy change may wait
 * for the next command result.
 */
#include "av/settings/av_setting.h"

#include <gtest/gtest.h>

#include "base/time_util.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

const AppSignature kSignature(24, 0xab);

TEST(Setting, BuildsUrlsFromEnvironmentAndDomains) {
    Setting setting;
    setting.SetFlexibleDomain("config.test:8080");
    EXPECT_EQ(setting.GetFlexibleHttpUrl(), "") << "before the application is known";
    setting.Init(42, kSignature);
    EXPECT_EQ(setting.GetFlexibleHttpUrl(), "http://config.test:8080/online/live/42");
    EXPECT_EQ(setting.GetFlexibleHttpsUrl(), "https://config.test:8080/online/live/42");

    // The last argument chooses https for these urls. The id 42 and the purpose of the url become
    // part of the host name.
    setting.SetMainDomain("main.test", "backup.test", true);
    EXPECT_EQ(setting.GetBaseUrl(), "https://live42-api.main.test");
    EXPECT_EQ(setting.GetBackupReportBaseUrl(), "https://live42-report.backup.test");
    // An empty backup domain gives an empty url and not a host name with its end missing.
    setting.SetMainDomain("main.test", "", false);
    EXPECT_EQ(setting.GetHbBaseUrl(), "http://live42-hb.main.test");
    EXPECT_EQ(setting.GetBackupBaseUrl(), "");
    // Turns the main urls to https although the domain was set without it.
    setting.EnableHttps(true);
    EXPECT_EQ(setting.GetBaseUrl(), "https://live42-api.main.test");

    setting.SetSpecificDomain("read.test", "", "");
    EXPECT_FALSE(setting.SetUsingSpecificDomain(true)) << "without a write domain";
    setting.SetSpecificDomain("", "write.test", "");
    EXPECT_TRUE(setting.SetUsingSpecificDomain(true));
    // The write domain is taken as it stands, without the id in front, and with http although
    // https is on. The heartbeat url stays with the main domain.
    EXPECT_EQ(setting.GetBaseUrl(), "http://write.test");
    EXPECT_EQ(setting.GetHbBaseUrl(), "https://live42-hb.main.test");

    // The test environment wins over the specific domain. It replaces the id in the host name by
    // "test", while the path of the flexible url keeps 42.
    setting.SetUseTestEnv(true);
    EXPECT_EQ(setting.GetBaseUrl(), "http://test-test-api.main.test");
    EXPECT_EQ(setting.GetFlexibleHttpUrl(), "http://config.test:8080/test/live/42");
    // An unknown region must leave the caller's string untouched.
    std::string domain = "kept";
    EXPECT_FALSE(setting.GetTestDomainOfRegion("xx", domain));
    EXPECT_EQ(domain, "kept");
    EXPECT_TRUE(setting.GetTestDomainOfRegion("hk", domain));
    EXPECT_EQ(domain, GetServiceValues().hkDomain);
    setting.SetUseAlphaEnv(true);
    EXPECT_EQ(setting.GetBaseUrl(), GetServiceValues().alphaLiveUrls.base) << "before test";
}

TEST(Setting, ForgetsTheApplicationButNotTheUser) {
    Setting setting;
    setting.Init(42, kSignature);
    EXPECT_EQ(setting.GetAppSecret(), "abababababababab");
    setting.SetUserID("u");
    // These values differ from the defaults expected below, so a reset that leaves one out is
    // noticed.
    setting.playQualityMonitorCycleMs.Set(500);
    setting.chargeInfoReportCycle.Set(2);
    setting.networkBrokenTimeout.Set(1);
    setting.Uninit();
    EXPECT_EQ(setting.GetAppID(), 0u);
    EXPECT_EQ(setting.playQualityMonitorCycleMs.Get(), 3000u);
    EXPECT_EQ(setting.chargeInfoReportCycle.Get(), 0u);
    EXPECT_EQ(setting.networkBrokenTimeout.Get(), 600u);
    EXPECT_EQ(setting.GetUserID(), "u");
    // Init with an empty signature must not bring back the secret derived for application 42.
    setting.Init(43, {});
    EXPECT_EQ(setting.GetAppSecret(), "") << "another application's";
}

TEST(Setting, KnowsTheServersTimeAlsoWithoutAnOffset) {
    Setting setting;
    EXPECT_EQ(setting.GetServerTime(), 0u);
    // The offset to the local clock is about zero here, and that must not be taken for "unknown",
    // which also reads as 0.
    setting.SetServerSystemTime(GetCurrentTimeSec());
    // Two seconds of tolerance let the clock tick between the calls.
    EXPECT_NEAR(setting.GetServerTime(), GetCurrentTimeSec(), 2);
    setting.SetServerSystemTime(GetCurrentTimeSec() - 5000);
    EXPECT_NEAR(setting.GetServerTime(), GetCurrentTimeSec() - 5000, 2);
    // Zero makes the time unknown again; it is not stored as an offset back to 1970.
    setting.SetServerSystemTime(0);
    EXPECT_EQ(setting.GetServerTime(), 0u);
}

TEST(Setting, ReportsTheDeviceOncePerUser) {
    Setting setting;
    std::vector<std::string> users;
    setting.SetDeviceReporter([&](const Setting::DeviceReport& r) { users.push_back(r.userID); });
    // The empty user gives no report, and neither does the second "a" in a row.
    for (const char* user : {"", "a", "a", "b"}) setting.SetUserID(user);
    EXPECT_EQ(users, (std::vector<std::string>{"a", "b"}));
}

TEST(Setting, SwitchesToTemplatesAtOnceAndBackWithTheNextCommand) {
    Setting setting;
    // Has no effect, as the target strategy has not been set to templates.
    setting.SetEffectivePlayInfoStrategy(kStrategyTemplate);
    EXPECT_EQ(setting.GetEffectivePlayInfoStrategy(), kStrategyLogin);
    setting.SetTargetPlayInfoStrategy(kStrategyTemplate);
    EXPECT_EQ(setting.GetEffectivePlayInfoStrategy(), kStrategyTemplate);
    // The way back is delayed: the effective strategy stays on templates until a read command has
    // its result.
    setting.SetTargetPlayInfoStrategy(kStrategyLogin);
    EXPECT_EQ(setting.GetEffectivePlayInfoStrategy(), kStrategyTemplate);
    setting.AddServerCmdResult(kCmdWrite, true);
    EXPECT_EQ(setting.GetEffectivePlayInfoStrategy(), kStrategyTemplate) << "the other kind";
    // A failed read is enough to switch back. It also counts as a failure, until the next
    // successful read sets the count to 0.
    setting.AddServerCmdResult(kCmdRead, false);
    EXPECT_EQ(setting.GetEffectivePlayInfoStrategy(), kStrategyLogin);
    EXPECT_EQ(setting.GetServerCmdFailures(kCmdRead), 1u);
    setting.AddServerCmdResult(kCmdRead, true);
    EXPECT_EQ(setting.GetServerCmdFailures(kCmdRead), 0u);
}

TEST(Setting, KeepsDispatchTemplatesWhenAnswersAreCleared) {
    Setting setting;
    setting.SetDispatchInfo({{kResourceRtc, {{kProtocolUdp, {"https://d/{s}", true, {}, {}}}}}});
    setting.SetCachedDispatchIps(kResourceRtc, kProtocolUdp, {"1.2.3.4"});
    EXPECT_EQ(setting.GetDispatchUrl(kResourceRtc, kProtocolUdp), "https://d/{s}");
    EXPECT_EQ(setting.GetCachedDispatchIps(kResourceRtc, kProtocolUdp).size(), 1u);
    // Drops the cached addresses but keeps the url template and whether its result may be reused.
    setting.ClearCachedDispatchResults();
    EXPECT_TRUE(setting.GetCachedDispatchIps(kResourceRtc, kProtocolUdp).empty());
    EXPECT_TRUE(setting.IsDispatchResultReusable(kResourceRtc, kProtocolUdp));
    // The template was stored with https and comes out with http, so the scheme follows the
    // current setting when the url is asked for.
    setting.SetMainDomain("m", "", false);
    EXPECT_EQ(setting.GetDispatchUrl(kResourceRtc, kProtocolUdp), "http://d/{s}");
    EXPECT_EQ(setting.GetDispatchUrl(kResourceCdn, kProtocolUdp), "");
}

}  // namespace
}  // namespace VUMO::AV
