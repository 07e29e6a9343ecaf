/*
 * Holds the values that the AV layers share: the app's identity, the user, server time, quality
 * parameters, domain addresses and log paths. Init() fills in the identity and the service
 * addresses; Uninit() takes them back and resets much of the rest, but user ID, user name and
 * platform text stay. Strings and structures are copied in and out under m_mutex, so a reader
 * never holds a reference into the object. Code from elsewhere, such as the device reporter and
 * the signals, is called without that lock. Log paths belong to the process and not to a Setting.
 */
#include "av/settings/av_setting.h"

#include <algorithm>
#include <ctime>

#include "av/settings/av_context.h"
#include "av/settings/av_signals.h"
#include "av/settings/version.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/names.h"
#include "base/service_token.h"
#include "base/time_util.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Setting";

// Outlives every object and static destructor: task threads read it until the process is gone.
struct ProcessSetting {
    std::mutex mutex;
    // By index: 0 is the current file, 1 the next, 2 the last.
    std::string logPaths[3];
};

ProcessSetting& Process() {
    static ProcessSetting& process = *new ProcessSetting;
    return process;
}

std::string GetLogPath(int index) {
    std::lock_guard lock(Process().mutex);
    return Process().logPaths[index];
}

// Goes on while the machine sleeps, and nobody can set it.
int64_t UptimeSec() {
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    return now.tv_sec;
}

}  // namespace

bool Setting::Init(uint32_t appID, const AppSignature& signature) {
    SetTokenSalt(GetServiceValues().tokenSalt.c_str());
    InitMediaServers();
    audioChannelCount.Reset();
    latencyMode.Reset();
    {
        std::lock_guard lock(m_mutex);
        m_appID = appID;
        m_signature = signature;
        m_secret.clear();
        // The secret is made from what follows the first 16 bytes: a signature of 48 bytes leaves
        // 32, or 64 hex digits. With 16 or fewer the secret stays empty, and Init() still
        // succeeds.
        if (signature.size() > 16)
            m_secret = HexEncodeToString(&signature[16], signature.size() - 16).c_str();
        m_domainIps.clear();
    }
    TV_LOG(ESYSLOG_NOTICE, "[Setting::Init], app id: %u", appID);
    InitServiceUrls(appID);
    return true;
}

bool Setting::Uninit() {
    // Comes before the lock below, because it takes the same mutex itself.
    ForgetInitData();
    hardwareEncode.Reset();
    hardwareDecode.Reset();
    rateControl.Reset();
    playQualityMonitorCycleMs.Reset();
    publishQualityMonitorCycleMs.Reset();
    // Connected is the assumption until somebody reports otherwise. Set directly, so no signal
    // goes out.
    m_networkConnected = true;
    UninitServiceUrls();
    std::lock_guard lock(m_mutex);
    m_appID = 0;
    m_signature.clear();
    m_secret.clear();
    m_domainIps.clear();
    return true;
}

void Setting::ForgetInitData() {
    UninitMediaServers();
    ForgetTestRegion();
    // Assigns the base class part alone: a tunable added to ConfiguredTunables is reset here by
    // itself, while the other members keep their values.
    static_cast<ConfiguredTunables&>(*this) = ConfiguredTunables{};
    std::lock_guard lock(m_mutex);
    m_playCalc = {};
    m_publishCalc = {};
}

// Takes a reference to a member, so that its text is first read under the lock. The result is
// built before the lock is released.
std::string Setting::Copy(const std::string& text) const {
    std::lock_guard lock(m_mutex);
    return text;
}

uint32_t Setting::GetAppID() const {
    // Read once, so that the check and the answer agree. 0 is logged but still returned.
    const uint32_t appID = m_appID;
    if (appID == 0) TV_LOG(ESYSLOG_ERROR, "%s, app id is 0", "GetAppID");
    return appID;
}

AppSignature Setting::GetAppSign() const {
    std::lock_guard lock(m_mutex);
    return m_signature;
}

std::string Setting::GetAppSecret() const {
    return Copy(m_secret);
}

std::string Setting::GetUserID() const {
    return Copy(m_userID);
}

void Setting::SetUserID(const std::string& userID) {
    DeviceReporter reporter;
    {
        std::lock_guard lock(m_mutex);
        // Setting the same ID again reports nothing.
        if (m_userID == userID) return;
        m_userID = userID;
        reporter = m_deviceReporter;
    }
    // Called on a copy after the lock is released: GetPlatformInfo() takes the mutex again, and so
    // may the reporter. One that is installed later isn't told of an ID set before.
    if (!reporter) return;
    reporter({.userID = userID,
              .deviceInfo = GetPlatformInfo(),
              .sdkVersion = GetSDKBuildTag(),
              .engineVersion = GetEngineVersion(),
              .netType = netType.Get(),
              .bizType = GetBizType()});
}

void Setting::SetDeviceReporter(DeviceReporter reporter) {
    std::lock_guard lock(m_mutex);
    m_deviceReporter = std::move(reporter);
}

std::string Setting::GetUserName() const {
    return Copy(m_userName);
}

void Setting::SetUserName(const std::string& userName) {
    std::lock_guard lock(m_mutex);
    m_userName = userName;
}

std::string Setting::GetPlatformInfo() const {
    std::lock_guard lock(m_mutex);
    return m_platform.empty() ? GetOSName() : m_platform;
}

void Setting::SetPlatformInfo(const std::string& platform) {
    std::lock_guard lock(m_mutex);
    m_platform = platform;
}

// Platform, height, width, frame rate, bitrate and the two flags, joined by commas, as in
// "X,1280,720,15,900,1,0". Height comes before width.
std::string Setting::GetPublishDeviceDesc() const {
    std::string desc = GetPlatformInfo();
    for (uint32_t value : {GetVideoHeight(), GetVideoWidth(), videoFps.Get(), videoBitrate.Get(),
                           uint32_t{publishFlag1.Get()}, uint32_t{publishFlag2.Get()}})
        desc += "," + std::to_string(value);
    return desc;
}

void Setting::SetNetworkConnected(bool connected) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetNetworkConnected] connected: %s", BoolToString(connected));
    // Stored before the signal, so that a listener asking this object finds the new state.
    m_networkConnected = connected;
    GetAVSignals().NetworkConnected(connected);
}

void Setting::SetServerSystemTime(uint64_t seconds) {
    std::lock_guard lock(m_mutex);
    m_serverTimeKnown = seconds != 0;
    if (!m_serverTimeKnown) {
        TV_LOG(ESYSLOG_NOTICE, "[Setting::SetServerSystemTime] systemTime is zero");
        return;
    }
    // Kept against uptime, so a change of the device's clock doesn't move it. Server time
    // 1700000000 at uptime 5000 gives 1699995000; at uptime 5060 GetServerTime() answers
    // 1700000060. The delta logged below is another number, the distance to the device's clock.
    m_serverTimeOffset = static_cast<int64_t>(seconds) - UptimeSec();
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetServerSystemTime] delta %lld",
           static_cast<long long>(seconds - GetCurrentTimeMs() / 1000));
}

uint64_t Setting::GetServerTime() const {
    std::lock_guard lock(m_mutex);
    if (!m_serverTimeKnown) return 0;
    // 0 above means unknown. The sum is kept from going below 0, which would turn into a huge
    // unsigned time.
    return std::max<int64_t>(UptimeSec() + m_serverTimeOffset, 0);
}

void Setting::SetPlayCalcParams(const PlayCalcParams& p) {
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::SetPlayCalcParams], B1: %d, B2: %d, B3: %d, W0: %.2f, W1: %.2f, "
           "W2: %.2f, W3: %.2f, G1: %.2f, G2: %.2f, G3: %.2f",
           p.B1, p.B2, p.B3, p.W0, p.W1, p.W2, p.W3, p.G1, p.G2, p.G3);
    std::lock_guard lock(m_mutex);
    m_playCalc = p;
}

PlayCalcParams Setting::GetPlayCalcParams() const {
    std::lock_guard lock(m_mutex);
    return m_playCalc;
}

void Setting::SetPublishCalcParams(const PublishCalcParams& p) {
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::SetPublishCalcParams], a: %.2f, c1: %.2f, c2: %.2f, Gfps: %.2f, "
           "G1: %.2f, G2: %.2f, G3: %.2f",
           p.a, p.c1, p.c2, p.Gfps, p.G1, p.G2, p.G3);
    std::lock_guard lock(m_mutex);
    m_publishCalc = p;
}

PublishCalcParams Setting::GetPublishCalcParams() const {
    std::lock_guard lock(m_mutex);
    return m_publishCalc;
}

void Setting::SetDomainIps(std::map<std::string, std::vector<std::string>> domains) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetDomainIps], domain cnt:%d",
           static_cast<int>(domains.size()));
    std::lock_guard lock(m_mutex);
    // Replaces the whole table; domains missing from the new one are forgotten.
    m_domainIps = std::move(domains);
}

std::vector<std::string> Setting::GetDomainIps(const std::string& domain) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_domainIps.find(domain);
    // An unknown domain gives an empty list and adds no entry.
    return found == m_domainIps.end() ? std::vector<std::string>{} : found->second;
}

bool Setting::IsCloudRecorderMode() const {
    const uint32_t mode = recordMode.Get();
    return mode == 3 || mode == 4;
}

void Setting::SetLogFilePaths(const std::string& current, const std::string& next,
                              const std::string& last) {
    std::lock_guard lock(Process().mutex);
    Process().logPaths[0] = current;
    Process().logPaths[1] = next;
    Process().logPaths[2] = last;
}

std::string Setting::GetLogFilePath() {
    return GetLogPath(0);
}
std::string Setting::GetNextLogFilePath() {
    return GetLogPath(1);
}
std::string Setting::GetLastLogFilePath() {
    return GetLogPath(2);
}

}  // namespace VUMO::AV
