// The configuration of the AV layer: application, user, service URLs, server time, and through its
// bases the tunables and the media servers.
//
// Written on "mt" (EnableHttps also on "hc"); every reader on any thread gets whole copies. Until
// Init() gives an application ID no URL is built, and setters only store their values.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "av/settings/media_server_setting.h"
#include "av/settings/service_values.h"
#include "av/settings/setting_tunables.h"

namespace VUMO::AV {

using AppSignature = std::vector<uint8_t>;

class Setting : public SettingTunables, public MediaServerSetting {
public:
    Setting();

    bool Init(uint32_t appID, const AppSignature& signature);
    bool Uninit();  // user, URLs, domains and environment survive

    // Identity.
    uint32_t GetAppID() const;
    AppSignature GetAppSign() const;
    std::string GetAppSecret() const;  // hex of the signature from its 17th byte on
    std::string GetUserID() const;
    // A changed user is also reported to the statistics.
    void SetUserID(const std::string& userID);
    std::string GetUserName() const;
    void SetUserName(const std::string& userName);
    std::string GetPlatformInfo() const;  // the operating system's name until one was set
    void SetPlatformInfo(const std::string& platform);
    std::string GetPublishDeviceDesc() const;
    uint32_t GetVideoWidth() const { return 640; }
    uint32_t GetVideoHeight() const { return 360; }
    std::string GetRegionID() const { return {}; }  // nothing assigns regions in this edition

    // Environment and domains. Each change rebuilds the URLs.
    void SetUseTestEnv(bool test);
    bool GetUseTestEnv() const;
    void SetUseAlphaEnv(bool alpha);
    void SetMainDomain(const std::string& main, const std::string& backup, bool useHttps);
    std::string GetMainDomain() const;
    std::string GetBackupDomain() const;
    bool IsHttps() const { return m_useHttps; }
    void EnableHttps(bool enable);  // never switches it off
    // Domains that replace the built heartbeat, base and report hosts.
    void SetSpecificDomain(const std::string& read, const std::string& write,
                           const std::string& report);
    // Answers the resulting switch: on needs a write domain.
    bool SetUsingSpecificDomain(bool use);
    // False: no such region. Otherwise domain is set when the test environment has one for it.
    bool GetTestDomainOfRegion(const std::string& region, std::string& domain);

    // The configuration service.
    void SetFlexibleDomain(const std::string& domain);
    std::string GetFlexibleDomain() const;
    bool IsDefaultFlexibleDomain() const;
    std::string GetFlexibleHttpUrl() const;
    std::string GetFlexibleHttpsUrl() const;
    std::string GetRootCertName() const;  // local pattern key of the certificate data

    // Service URLs. The backup ones are empty without a backup domain.
    std::string GetBaseUrl() const;
    std::string GetHbBaseUrl() const;
    std::string GetReportBaseUrl() const;
    std::string GetBackupBaseUrl() const;
    std::string GetBackupHbBaseUrl() const;
    std::string GetBackupReportBaseUrl() const;
    void UpdateBaseUrl();
    // Whether the URL leads to the service itself: to one of the hosts above or of its domains.
    bool IsServiceUrl(const std::string& url) const;

    // Network and time.
    void SetNetworkConnected(bool connected);  // raises the network-connected signal
    bool IsNetworkConnected() const { return m_networkConnected; }
    void SetServerSystemTime(uint64_t seconds);  // 0: no longer known
    uint64_t GetServerTime() const;              // seconds since 1970; 0: not known

    // Quality grading.
    void SetPlayCalcParams(const PlayCalcParams& params);
    PlayCalcParams GetPlayCalcParams() const;
    void SetPublishCalcParams(const PublishCalcParams& params);
    PublishCalcParams GetPublishCalcParams() const;

    // Known addresses of domains.
    void SetDomainIps(std::map<std::string, std::vector<std::string>> domains);
    std::vector<std::string> GetDomainIps(const std::string& domain) const;

    bool IsCloudRecorderMode() const;

    // What the statistics learn about the device when the user changes.
    struct DeviceReport {
        std::string userID;
        std::string deviceInfo;
        std::string sdkVersion;
        std::string engineVersion;
        uint32_t netType = 0;
        uint32_t bizType = 0;
    };
    using DeviceReporter = std::function<void(const DeviceReport&)>;
    // Installed by the statistics, which this layer doesn't know. Called on the thread that sets
    // the user.
    void SetDeviceReporter(DeviceReporter reporter);

    // Log files: the one written when logging started, and the two that follow in rotation. They
    // and the business type belong to the process and outlive the object.
    static void SetLogFilePaths(const std::string& current, const std::string& next,
                                const std::string& last);
    static std::string GetLogFilePath();
    static std::string GetNextLogFilePath();
    static std::string GetLastLogFilePath();
    // 2 selects the "rtv" variant of the service. Takes effect at the next URL rebuild.
    static void SetBizType(uint32_t type);
    static uint32_t GetBizType();

private:
    ServiceUrls OnlineUrls(const std::string& domain) const;
    void BuildServiceUrls();
    void UpdateUrlsIfInited();
    std::string Copy(const std::string& text) const;

    mutable std::mutex m_mutex;  // guards everything below that is no atomic
    std::atomic<uint32_t> m_appID{0};
    AppSignature m_signature;
    std::string m_secret;
    std::string m_userID, m_userName, m_platform;

    bool m_testEnv = false;
    bool m_alphaEnv = false;
    std::string m_mainDomain, m_backupDomain, m_flexibleDomain;
    std::string m_readDomain, m_writeDomain, m_reportDomain;
    bool m_useSpecificDomain = false;
    std::string m_testRegion;
    ServiceUrls m_urls, m_backupUrls;
    std::string m_flexibleHttpUrl, m_flexibleHttpsUrl;

    std::atomic<bool> m_networkConnected{true};
    bool m_serverTimeKnown = false;
    int64_t m_serverTimeOffset = 0;  // seconds, to the machine's uptime

    PlayCalcParams m_playCalc;
    PublishCalcParams m_publishCalc;
    std::map<std::string, std::vector<std::string>> m_domainIps;
    DeviceReporter m_deviceReporter;
};

}  // namespace VUMO::AV
