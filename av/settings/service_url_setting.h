// The service's URLs, built from environment, business type, application and domains. Written on
// "mt" (EnableHttps and ReturnToHttp on "hc"), read on any thread. No URL is built without an
// application.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "av/settings/media_server_setting.h"
#include "av/settings/service_values.h"

namespace VUMO::AV {

class ServiceUrlSetting : public MediaServerSetting {
public:
    ServiceUrlSetting();

    // 2 selects the "rtv" variant of the service. Takes effect at the next URL rebuild, and
    // outlives the object.
    static void SetBizType(uint32_t type);
    static uint32_t GetBizType();

    // Environment and domains. Each change rebuilds the URLs.
    void SetUseTestEnv(bool test);
    bool GetUseTestEnv() const;
    void SetUseAlphaEnv(bool alpha);
    void SetMainDomain(const std::string& main, const std::string& backup, bool useHttps);
    std::string GetMainDomain() const;
    std::string GetBackupDomain() const;
    bool IsHttps() const { return m_useHttps; }
    void EnableHttps(bool enable);  // never switches it off
    // After EnableHttps: back to what SetMainDomain said. False: that is what counts already.
    bool ReturnToHttp();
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

protected:
    void InitServiceUrls(uint32_t appID);
    void UninitServiceUrls();  // URLs, domains and environment survive
    void ForgetTestRegion();   // counts from the next URL rebuild on

private:
    ServiceUrls OnlineUrls(const std::string& domain) const;
    void BuildServiceUrls();
    void UpdateUrlsIfInited();
    std::string Copy(const std::string& text) const;

    mutable std::mutex m_mutex;  // guards everything below that is no atomic
    std::atomic<uint32_t> m_appID{0};
    bool m_testEnv = false;
    bool m_alphaEnv = false;
    std::string m_mainDomain, m_backupDomain, m_flexibleDomain;
    std::string m_readDomain, m_writeDomain, m_reportDomain;
    bool m_useSpecificDomain = false;
    std::string m_testRegion;
    bool m_isHttpsConfigured = true;
    ServiceUrls m_urls, m_backupUrls;
    std::string m_flexibleHttpUrl, m_flexibleHttpsUrl;
};

}  // namespace VUMO::AV
