// The configuration of the AV layer: application, user, service URLs, server time, and through its
// bases the tunables and the media servers.
//
// Written on "mt" (EnableHttps and ReturnToHttp on "hc"); every reader on any thread gets whole
// copies. Until Init() gives an application ID no URL is built, and setters only store their
// values.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "av/settings/service_url_setting.h"
#include "av/settings/setting_tunables.h"

namespace VUMO::AV {

using AppSignature = std::vector<uint8_t>;

class Setting : public SettingTunables, public ServiceUrlSetting {
public:
    bool Init(uint32_t appID, const AppSignature& signature);
    bool Uninit();  // user, URLs, domains and environment survive
    // All but the domains is as before the first initialisation data, which leave alone what they
    // don't name.
    void ForgetInitData();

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
    // belong to the process and outlive the object.
    static void SetLogFilePaths(const std::string& current, const std::string& next,
                                const std::string& last);
    static std::string GetLogFilePath();
    static std::string GetNextLogFilePath();
    static std::string GetLastLogFilePath();

private:
    std::string Copy(const std::string& text) const;

    mutable std::mutex m_mutex;  // guards everything below that is no atomic
    std::atomic<uint32_t> m_appID{0};
    AppSignature m_signature;
    std::string m_secret;
    std::string m_userID, m_userName, m_platform;

    std::atomic<bool> m_networkConnected{true};
    bool m_serverTimeKnown = false;
    int64_t m_serverTimeOffset = 0;  // seconds, to the machine's uptime

    PlayCalcParams m_playCalc;
    PublishCalcParams m_publishCalc;
    std::map<std::string, std::vector<std::string>> m_domainIps;
    DeviceReporter m_deviceReporter;
};

}  // namespace VUMO::AV
