#include "av/settings/service_url_setting.h"

#include "base/log.h"
#include "base/names.h"
#include "base/url.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Setting";
constexpr uint32_t kBizRtv = 2;

ServiceUrls BuildUrls(const std::string& prefix, const ServiceUrls& labels,
                      const std::string& domain) {
    return {prefix + labels.base + domain, prefix + labels.heartbeat + domain,
            prefix + labels.report + domain};
}

// Belongs to the process and outlives every object.
std::atomic<uint32_t> g_bizType{0};

void LogVariant(const char* name) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::%s]", name);
}

}  // namespace

ServiceUrlSetting::ServiceUrlSetting()
    : m_mainDomain(GetServiceValues().mainDomain),
      m_flexibleDomain(GetServiceValues().flexibleDomain) {}

void ServiceUrlSetting::InitServiceUrls(uint32_t appID) {
    {
        std::lock_guard lock(m_mutex);
        m_appID = appID;
        m_useSpecificDomain = false;
        m_readDomain.clear();
        m_writeDomain.clear();
        m_reportDomain.clear();
    }
    UpdateUrlsIfInited();
}

void ServiceUrlSetting::UninitServiceUrls() {
    std::lock_guard lock(m_mutex);
    m_appID = 0;
    m_useHttps = m_isHttpsConfigured = true;
}

std::string ServiceUrlSetting::Copy(const std::string& text) const {
    std::lock_guard lock(m_mutex);
    return text;
}

void ServiceUrlSetting::SetBizType(uint32_t type) {
    g_bizType = type;
}
uint32_t ServiceUrlSetting::GetBizType() {
    return g_bizType;
}

void ServiceUrlSetting::UpdateUrlsIfInited() {
    if (m_appID != 0) UpdateBaseUrl();
}

void ServiceUrlSetting::UpdateBaseUrl() {
    std::lock_guard lock(m_mutex);
    LogVariant("SetupFlexibleUrl");
    const std::string flexible = "://" + m_flexibleDomain + (m_testEnv ? "/test/" : "/online/") +
                                 (GetBizType() == kBizRtv ? "rtv/" : "live/") +
                                 std::to_string(m_appID);
    m_flexibleHttpUrl = "http" + flexible;
    m_flexibleHttpsUrl = "https" + flexible;
    BuildServiceUrls();
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::UpdateBaseUrl] biz: %d, test env: %s, base: [%s][%s], hb: [%s][%s], "
           "report: [%s][%s], flexible: %s",
           static_cast<int>(GetBizType()), BoolToString(m_testEnv), m_urls.base.c_str(),
           m_backupUrls.base.c_str(), m_urls.heartbeat.c_str(), m_backupUrls.heartbeat.c_str(),
           m_urls.report.c_str(), m_backupUrls.report.c_str(), m_flexibleHttpUrl.c_str());
}

void ServiceUrlSetting::BuildServiceUrls() {
    const ServiceValues& service = GetServiceValues();
    const bool rtv = GetBizType() == kBizRtv;
    if (m_alphaEnv) {
        LogVariant("SetUsingAlphaUrl");
        m_urls = rtv ? service.alphaRtvUrls : service.alphaLiveUrls;
        return;
    }
    if (m_testEnv) {
        LogVariant("SetUsingTestUrl");
        m_urls = m_testRegion == "hk" ? service.hkTestUrls
                                      : BuildUrls(rtv ? "http://testrtv" : "http://test",
                                                  service.testLabels, m_mainDomain);
        return;
    }
    LogVariant("SetUsingOnlineUrl");
    m_urls = OnlineUrls(m_mainDomain);
    m_backupUrls = m_backupDomain.empty() ? ServiceUrls{} : OnlineUrls(m_backupDomain);
    if (!m_useSpecificDomain) return;
    LogVariant("SetUsingSpecialUrl");
    if (!m_readDomain.empty()) m_urls.heartbeat = "http://" + m_readDomain;
    if (!m_writeDomain.empty()) m_urls.base = "http://" + m_writeDomain;
    if (!m_reportDomain.empty()) m_urls.report = "http://" + m_reportDomain;
}

ServiceUrls ServiceUrlSetting::OnlineUrls(const std::string& domain) const {
    const std::string scheme = m_useHttps ? "https://" : "http://";
    const std::string word = GetBizType() == kBizRtv ? "rtv" : "live";
    return BuildUrls(scheme + word + std::to_string(m_appID), GetServiceValues().onlineLabels,
                     domain);
}

void ServiceUrlSetting::SetUseTestEnv(bool test) {
    {
        std::lock_guard lock(m_mutex);
        m_testEnv = test;
    }
    UpdateUrlsIfInited();
}

bool ServiceUrlSetting::GetUseTestEnv() const {
    std::lock_guard lock(m_mutex);
    return m_testEnv;
}

void ServiceUrlSetting::SetUseAlphaEnv(bool alpha) {
    {
        std::lock_guard lock(m_mutex);
        m_alphaEnv = alpha;
    }
    UpdateUrlsIfInited();
}

void ServiceUrlSetting::SetMainDomain(const std::string& main, const std::string& backup,
                                      bool useHttps) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetMainDomain] main: %s, backup: %s, useHttps: %d",
           main.c_str(), backup.c_str(), useHttps);
    {
        std::lock_guard lock(m_mutex);
        m_mainDomain = main;
        m_backupDomain = backup;
        m_useHttps = m_isHttpsConfigured = useHttps;
    }
    UpdateUrlsIfInited();
}

std::string ServiceUrlSetting::GetMainDomain() const {
    return Copy(m_mainDomain);
}
std::string ServiceUrlSetting::GetBackupDomain() const {
    return Copy(m_backupDomain);
}

void ServiceUrlSetting::EnableHttps(bool enable) {
    if (!enable || m_useHttps.exchange(true)) return;
    UpdateUrlsIfInited();
}

bool ServiceUrlSetting::ReturnToHttp() {
    {
        std::lock_guard lock(m_mutex);
        if (m_isHttpsConfigured || !m_useHttps.exchange(false)) return false;
    }
    UpdateUrlsIfInited();
    return true;
}

void ServiceUrlSetting::SetSpecificDomain(const std::string& read, const std::string& write,
                                          const std::string& report) {
    TV_LOG(ESYSLOG_NOTICE, "%s, read: %s, write: %s, report: %s", "SetSpecificDomain", read.c_str(),
           write.c_str(), report.c_str());
    {
        std::lock_guard lock(m_mutex);
        m_readDomain = read;
        m_writeDomain = write;
        m_reportDomain = report;
    }
    UpdateUrlsIfInited();
}

bool ServiceUrlSetting::SetUsingSpecificDomain(bool use) {
    {
        std::lock_guard lock(m_mutex);
        use = use && !m_writeDomain.empty();
        m_useSpecificDomain = use;
    }
    UpdateUrlsIfInited();
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetUsingSpecificDomain] %d", use);
    return use;
}

bool ServiceUrlSetting::GetTestDomainOfRegion(const std::string& region, std::string& domain) {
    std::lock_guard lock(m_mutex);
    if (!m_testEnv) return true;
    m_testRegion = region;
    if (region.empty()) return true;
    if (region != "cn" && region != "hk") return false;
    domain = region == "cn" ? GetServiceValues().mainDomain : GetServiceValues().hkDomain;
    return true;
}

void ServiceUrlSetting::ForgetTestRegion() {
    std::lock_guard lock(m_mutex);
    m_testRegion.clear();
}

void ServiceUrlSetting::SetFlexibleDomain(const std::string& domain) {
    {
        std::lock_guard lock(m_mutex);
        m_flexibleDomain = domain;
    }
    UpdateUrlsIfInited();
}

std::string ServiceUrlSetting::GetFlexibleDomain() const {
    return Copy(m_flexibleDomain);
}

bool ServiceUrlSetting::IsDefaultFlexibleDomain() const {
    std::lock_guard lock(m_mutex);
    return m_flexibleDomain == GetServiceValues().flexibleDomain;
}

std::string ServiceUrlSetting::GetFlexibleHttpUrl() const {
    return Copy(m_flexibleHttpUrl);
}
std::string ServiceUrlSetting::GetFlexibleHttpsUrl() const {
    return Copy(m_flexibleHttpsUrl);
}

std::string ServiceUrlSetting::GetBaseUrl() const {
    return Copy(m_urls.base);
}
std::string ServiceUrlSetting::GetHbBaseUrl() const {
    return Copy(m_urls.heartbeat);
}
std::string ServiceUrlSetting::GetReportBaseUrl() const {
    return Copy(m_urls.report);
}
std::string ServiceUrlSetting::GetBackupBaseUrl() const {
    return Copy(m_backupUrls.base);
}
std::string ServiceUrlSetting::GetBackupHbBaseUrl() const {
    return Copy(m_backupUrls.heartbeat);
}
std::string ServiceUrlSetting::GetBackupReportBaseUrl() const {
    return Copy(m_backupUrls.report);
}

bool ServiceUrlSetting::IsServiceUrl(const std::string& url) const {
    const std::string host = ::GetBaseUrl(url).str();
    if (host.empty()) return false;
    std::lock_guard lock(m_mutex);
    for (const ServiceUrls* urls : {&m_urls, &m_backupUrls})
        for (const std::string* own : {&urls->base, &urls->heartbeat, &urls->report})
            if (host == ::GetBaseUrl(*own).str()) return true;
    for (const std::string* domain : {&m_mainDomain, &m_backupDomain}) {
        const std::string name = domain->substr(0, domain->find(':'));
        if (!name.empty() && (host == name || host.ends_with("." + name))) return true;
    }
    return false;
}

}  // namespace VUMO::AV
