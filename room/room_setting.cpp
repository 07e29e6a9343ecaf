/*
 * Holds the settings shared by the rooms behind one mutex and derives the base URLs of the room
 * service from them. Getters and simple setters go through Copy() and Store(), which take the lock
 * for a single member; methods that touch several members lock once for all of them. Init(), the
 * environment switches and SetDomainName() rebuild the URLs under that same lock. NextRequestSeq()
 * stands apart and uses an atomic counter.
 */
#include "room/room_setting.h"

#include <atomic>
#include <utility>

#include "av/settings/service_values.h"
#include "base/encoding.h"
#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RNC";
constexpr uint32_t kSignedBytes = 16;  // the rest of the signature is the secret

}  // namespace

Setting::Setting() : m_mainDomain(AV::GetServiceValues().mainDomain) {}

template <typename T>
T Setting::Copy(const T& value) const {
    // The argument is a reference to a member, and the result is copied before the lock is
    // released. The mutex isn't recursive, so neither this nor a getter may be called with the
    // lock held.
    std::lock_guard lock(m_mutex);
    return value;
}

template <typename T>
void Setting::Store(T& to, const T& value) {
    std::lock_guard lock(m_mutex);
    to = value;
}

bool Setting::Init(uint32_t appID, const vumo::stream& sign) {
    std::lock_guard lock(m_mutex);
    m_secret.clear();
    // The secret is the hex form of what follows the first 16 bytes: a signature of 32 bytes gives
    // 32 hex digits. One of 16 bytes or less leaves it empty.
    if (sign.length() > kSignedBytes)
        m_secret =
            HexEncodeToString(sign.data() + kSignedBytes, sign.length() - kSignedBytes).str();
    m_appID = appID;
    m_sign = sign;
    // Needs the application ID stored above, as it does nothing while that is 0.
    UpdateBaseUrl();
    TV_LOG(ESYSLOG_NOTICE, "[Setting::Init], appID:%u", appID);
    return true;
}

bool Setting::Uninit() {
    std::lock_guard lock(m_mutex);
    m_appID = 0;
    m_scene = 0;
    m_sign.clear();
    m_secret.clear();
    m_userID.clear();
    m_userName.clear();
    m_https = true;
    return true;
}

uint32_t Setting::GetAppID() const {
    const uint32_t appID = Copy(m_appID);
    if (appID == 0) TV_LOG(ESYSLOG_ERROR, "%s, app id is 0", "GetAppID");
    return appID;
}

vumo::stream Setting::GetAppSign() const {
    return Copy(m_sign);
}
std::string Setting::GetAppSecret() const {
    return Copy(m_secret);
}
uint64_t Setting::GetUID() const {
    return Copy(m_uid);
}
void Setting::SetUID(uint64_t uid) {
    Store(m_uid, uid);
}
std::string Setting::GetUserID() const {
    return Copy(m_userID);
}
void Setting::SetUserID(const std::string& userID) {
    Store(m_userID, userID);
}
std::string Setting::GetUserName() const {
    return Copy(m_userName);
}
void Setting::SetUserName(const std::string& userName) {
    Store(m_userName, userName);
}
std::string Setting::GetToken() const {
    return Copy(m_token);
}
void Setting::SetToken(const std::string& token) {
    if (!token.empty()) Store(m_token, token);
}
int Setting::GetRoomScene() const {
    return Copy(m_scene);
}
void Setting::SetRoomScene(int scene) {
    Store(m_scene, scene);
}
std::string Setting::GetRootCert() const {
    return Copy(m_rootCert);
}
void Setting::SetRootCert(const std::string& cert) {
    Store(m_rootCert, cert);
}
std::string Setting::GetMainBaseUrl() const {
    return Copy(m_mainUrl);
}
std::string Setting::GetBackupBaseUrl() const {
    return Copy(m_backupUrl);
}

std::vector<std::string> Setting::GetBaseUrls() const {
    // Both URLs are read under one lock, so they come from the same rebuild. Two separate getter
    // calls could mix an old one with a new one.
    std::lock_guard lock(m_mutex);
    std::vector<std::string> urls;
    for (const std::string& url : {m_mainUrl, m_backupUrl})
        if (!url.empty()) urls.push_back(url);
    return urls;
}

int Setting::GetNetType() const {
    return Copy(m_netType);
}

bool Setting::HasNet() const {
    const int type = GetNetType();
    return type != kNetTypeNone && type != kNetTypeUnknown && type != kNetTypeUnset;
}

void Setting::SetNetType(int type) {
    {
        std::lock_guard lock(m_mutex);
        const int before = std::exchange(m_netType, type);
        // No signal for the same type, nor for the first type after kNetTypeUnset. From 32 to 1 is
        // a change and is reported; from -1 to 1 is stored silently.
        if (before == type || before == kNetTypeUnset) return;
    }
    // Emitted after the block has released the lock, because handlers may call getters, which
    // would otherwise block on it forever.
    NetTypeDidChange(type);
}

std::string Setting::GetPlatform() const {
    const std::string platform = Copy(m_platform);
    return platform.empty() ? kPlatformName : platform;
}
void Setting::SetPlatform(const std::string& platform) {
    Store(m_platform, platform);
}
bool Setting::IsTestEnv() const {
    return Copy(m_testEnv);
}
bool Setting::IsAlphaEnv() const {
    return Copy(m_alphaEnv);
}

void Setting::SetUseTestEnv(bool test) {
    std::lock_guard lock(m_mutex);
    m_testEnv = test;
    UpdateBaseUrl();
}

void Setting::SetUseAlphaEnv(bool alpha) {
    std::lock_guard lock(m_mutex);
    m_alphaEnv = alpha;
    UpdateBaseUrl();
}

void Setting::SetDomainName(const std::string& main, const std::string& backup, bool https) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetDomainName] main: %s, backup: %s, https: %d", main.c_str(),
           backup.c_str(), https);
    std::lock_guard lock(m_mutex);
    if (!main.empty()) m_mainDomain = main;
    m_backupDomain = backup;
    m_https = https;
    UpdateBaseUrl();
}

void Setting::UpdateBaseUrl() {
    if (m_appID == 0) return;
    const AV::ServiceValues& service = AV::GetServiceValues();
    const std::string scheme = m_https ? "https://" : "http://";
    m_backupUrl.clear();  // the other environments have none
    if (m_alphaEnv) {
        m_mainUrl = scheme + service.alphaRoomHost;
    } else if (m_testEnv) {
        m_mainUrl = scheme + "testroom" + service.testLabels.base + m_mainDomain;
    } else {
        const std::string host =
            scheme + "room" + std::to_string(m_appID) + service.onlineLabels.base;
        m_mainUrl = host + m_mainDomain;
        if (!m_backupDomain.empty()) m_backupUrl = host + m_backupDomain;
    }
    TV_LOG(ESYSLOG_NOTICE, "[Setting::UpdateBaseUrl] baseUrl %s, room scene %d", m_mainUrl.c_str(),
           m_scene);
}

uint32_t NextRequestSeq() {
    static std::atomic<uint32_t> seq{0};
    // The prefix form returns the value this very call produced, so two threads can't get the same
    // number. After 4294967295 it wraps to 0.
    return ++seq;
}

}  // namespace VUMO::ROOM
