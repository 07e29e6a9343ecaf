#include "av/settings/local_pattern.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/pattern_cipher.h"
#include "av/settings/service_values.h"
#include "av/settings/task_runner.h"
#include "base/file.h"
#include "base/log.h"
#include "base/system.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LocalPattern";

PatternSecret GetSecret(PatternKey choice) {
    const ServiceValues& service = GetServiceValues();
    if (choice == PatternKey::Store) return {service.patternStoreId, service.patternStoreKey};
    const AppSignature signature = GetSetting().GetAppSign();
    return {GetSetting().GetAppID(), std::string(signature.begin(), signature.end())};
}

bool WriteAll(int fd, std::string_view data) {
    while (!data.empty()) {
        const ssize_t n = write(fd, data.data(), data.size());
        if (n <= 0) return false;
        data.remove_prefix(n);
    }
    return true;
}

// The file appears under its name only when it is whole and on the disk.
bool ReplaceFile(const std::string& path, std::string_view data) {
    std::string temporary = path + ".XXXXXX";  // a name that nobody can have taken before
    const int fd = mkostemp(temporary.data(), O_CLOEXEC);
    if (fd < 0) return false;
    const bool written = WriteAll(fd, data) && fsync(fd) == 0;
    if (close(fd) == 0 && written && rename(temporary.c_str(), path.c_str()) == 0) return true;
    unlink(temporary.c_str());
    return false;
}

void WritePattern(const std::string& key, std::string_view stored) {
    if (!ReplaceFile(CVumoLocalPattern::GetPatternFilePath() + key, stored))
        TV_LOG(ESYSLOG_WARNING,
               "[CVumoLocalPattern::SaveLocalPattern], write local pattern file error");
}

}  // namespace

void CVumoLocalPattern::SaveLocalPattern(const std::string& content, const std::string& key,
                                         PatternKey choice) {
    if (key.empty()) return;
    {
        std::lock_guard lock(m_mutex);
        m_cache[key] = content;
    }
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLocalPattern::SaveLocalPattern] %s, content size: %u",
           key.c_str(), static_cast<unsigned>(content.size()));
    if (content.empty() || content.size() > kMaxContent) return;
    // Enciphered here: when "log" gets to it, the application may be another one, or none.
    std::string stored = GetEncryptContent(content, choice);
    if (stored.empty()) return;
    RunOnTask([key, stored = std::move(stored)] { WritePattern(key, stored); }, GetLogTask());
}

void CVumoLocalPattern::RemoveLocalPattern(const std::string& key) {
    const std::string path = GetPatternFilePath() + key;
    {
        std::lock_guard lock(m_mutex);
        m_cache.erase(key);
    }
    const auto remove = [path] {
        if (unlink(path.c_str()) != 0 && errno != ENOENT)
            TV_LOG(ESYSLOG_WARNING, "[CVumoLocalPattern::RemoveLocalPattern] %s stays, errno: %d",
                   path.c_str(), errno);
    };
    RunOnTask(remove, GetLogTask());
}

bool CVumoLocalPattern::GetContentFromLocalPattern(const std::string& key, std::string& content,
                                                   PatternKey choice) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLocalPattern::GetContentFromLocalPattern] enter. filename: %s",
           key.c_str());
    if (key.empty()) return false;
    {
        std::lock_guard lock(m_mutex);
        const auto found = m_cache.find(key);
        if (found != m_cache.end()) {
            content = found->second;
            TV_LOG(ESYSLOG_NOTICE,
                   "[CVumoLocalPattern::GetContentFromLocalPattern], get %s from cache",
                   key.c_str());
            return true;
        }
    }
    const int64_t begin = vumo_steady_ms();
    const std::string folder = GetPatternFilePath();
    const std::string path = folder + key;
    {
        std::lock_guard lock(m_mutex);
        if (m_missing.contains(path)) return false;
    }
    vumo::io::CFile file;
    if (folder.empty() || !file.OpenNoFollow(path.c_str())) {
        // A file that is there may open the next time, when the process has descriptors again.
        std::error_code unknown;
        if (!folder.empty() && !std::filesystem::exists(path, unknown) && !unknown) {
            std::lock_guard lock(m_mutex);
            m_missing.insert(path);
        }
        TV_LOG(ESYSLOG_WARNING, "[CVumoLocalPattern::GetContentFromLocalPattern], read %s ERROR",
               key.c_str());
        return false;
    }
    const int64_t size = file.GetSize();
    if (size > static_cast<int64_t>(kMaxContent)) {
        TV_LOG(ESYSLOG_WARNING,
               "[CVumoLocalPattern::GetContentFromLocalPattern], file to large, is not "
               "illeagle");
        return false;
    }
    if (size <= 0) return false;
    std::string stored(size, '\0');
    const int64_t count = file.Read(stored.data(), stored.size());
    if (count <= 0) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLocalPattern::GetContentFromLocalPattern], read local pattern file %s "
               "size zero",
               key.c_str());
        return false;
    }
    stored.resize(count);
    const int64_t readAt = vumo_steady_ms();
    if (!DecryptContent(stored, content, choice)) return false;
    const int64_t end = vumo_steady_ms();
    {
        std::lock_guard lock(m_mutex);
        m_cache[key] = content;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLocalPattern::GetContentFromLocalPattern] read %s success, size: %u, "
           "consume time read: %llu ms, decrypt: %llu, total: %llu ms",
           key.c_str(), static_cast<unsigned>(content.size()),
           static_cast<unsigned long long>(readAt - begin),
           static_cast<unsigned long long>(end - readAt),
           static_cast<unsigned long long>(end - begin));
    return true;
}

bool CVumoLocalPattern::DecryptContent(std::string_view stored, std::string& content,
                                       PatternKey choice) {
    content.clear();
    const PatternSecret secret = GetSecret(choice);
    if (secret.id == 0)
        TV_LOG(ESYSLOG_ERROR, "[CVumoLocalPattern::GetDecryptContent] APPID: %u, sign size: %u",
               secret.id, static_cast<unsigned>(secret.material.size()));
    content = DecryptPattern(stored, secret).value_or("");
    return !content.empty();
}

std::string CVumoLocalPattern::GetEncryptContent(std::string_view content, PatternKey choice) {
    const PatternSecret secret = GetSecret(choice);
    if (secret.id == 0)
        TV_LOG(ESYSLOG_ERROR, "[CVumoLocalPattern::GetDecryptContent] APPID IS ZERO");
    return EncryptPattern(content, secret);
}

std::string CVumoLocalPattern::GetPatternFilePath() {
    const std::string path = Setting::GetLogFilePath();
    size_t separator = path.rfind('\\');
    if (separator == std::string::npos) separator = path.rfind('/');
    if (separator == std::string::npos) {
        TV_LOG(ESYSLOG_WARNING, "[CVumoLocalPattern::GetPatternFilePath], cannot find file path");
        return {};
    }
    return path.substr(0, separator + 1);
}

void CVumoLocalPattern::ClearCache() {
    std::lock_guard lock(m_mutex);
    m_cache.clear();
    m_missing.clear();
}

CVumoLocalPattern& GetProcessPatternStore() {
    static CVumoLocalPattern& store = *new CVumoLocalPattern;
    return store;
}

}  // namespace VUMO::AV
