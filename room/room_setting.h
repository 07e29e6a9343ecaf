// What all rooms share: application, user, network type and the addresses of the room service.
//
// Written on the room task; any thread reads and gets whole copies. Until Init() gives an
// application ID no URL is built, and setters only store their values.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/signal.h"
#include "tivora/stream.h"

namespace VUMO::ROOM {

constexpr int kNetTypeUnset = -1;
constexpr int kNetTypeNone = 0;
constexpr int kNetTypeUnknown = 32;

class Setting {
public:
    static constexpr const char* kPlatformName = "Linux";
    static constexpr size_t kMinSignSize = 32;
    static constexpr const char* kVersionText = "NO VERSION INFO. NOT BUILT BY SCRIPT.";

    Setting();

    bool Init(uint32_t appID, const vumo::stream& sign);
    bool Uninit();  // number and token of the user, network type, domains and URLs survive

    uint32_t GetAppID() const;
    vumo::stream GetAppSign() const;
    std::string GetAppSecret() const;  // hex of the signature from its 17th byte on

    // The user's number, given by the service at login.
    uint64_t GetUID() const;
    void SetUID(uint64_t uid);
    std::string GetUserID() const;
    void SetUserID(const std::string& userID);
    std::string GetUserName() const;
    void SetUserName(const std::string& userName);
    std::string GetToken() const;
    void SetToken(const std::string& token);  // an empty one changes nothing

    int GetRoomScene() const;
    void SetRoomScene(int scene);

    int GetNetType() const;
    bool HasNet() const;  // it is known to be there
    void SetNetType(int type);
    // Emitted on the thread that reports a changed type.
    vumo::signal<int> NetTypeDidChange;

    bool IsTestEnv() const;
    void SetUseTestEnv(bool test);
    bool IsAlphaEnv() const;
    void SetUseAlphaEnv(bool alpha);  // wins over the test environment
    // An empty main domain keeps the one before.
    void SetDomainName(const std::string& main, const std::string& backup, bool https);
    // Empty stands for kPlatformName, which requests carry whatever is set here.
    std::string GetPlatform() const;
    void SetPlatform(const std::string& platform);
    static bool IsWholeSign(std::string_view text) { return text.size() >= kMinSignSize; }
    std::string GetRootCert() const;
    void SetRootCert(const std::string& cert);

    // Scheme and host of the room service; the backup is empty without a backup domain.
    std::string GetMainBaseUrl() const;
    std::string GetBackupBaseUrl() const;
    // Those that are not empty, in the order in which to try them.
    std::vector<std::string> GetBaseUrls() const;

private:
    // With the lock held.
    void UpdateBaseUrl();
    template <typename T>
    T Copy(const T& value) const;
    template <typename T>
    void Store(T& to, const T& value);

    mutable std::mutex m_mutex;
    uint32_t m_appID = 0;
    uint64_t m_uid = 0;
    vumo::stream m_sign;
    std::string m_secret;
    std::string m_token, m_userID, m_userName;
    int m_netType = kNetTypeUnknown;
    int m_scene = 0;
    bool m_testEnv = false;
    bool m_alphaEnv = false;
    bool m_https = true;
    std::string m_mainDomain, m_backupDomain, m_rootCert, m_platform;
    std::string m_mainUrl, m_backupUrl;
};

// Numbers the requests of all rooms: 1, 2, 3 … Any thread.
uint32_t NextRequestSeq();

}  // namespace VUMO::ROOM
