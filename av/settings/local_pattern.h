// Small data that must survive a restart, as enciphered files beside the log files, with a cache in
// front. The service's configuration answers come in the same form and are deciphered here.
//
// Reads run on the caller's thread, writes on "log". A file is replaced as a whole: after a crash
// it holds either the old or the new content.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

namespace VUMO::AV {

// Whose key enciphers a content.
enum class PatternKey {
    Application,  // application ID and signature: unreadable for another application
    Store,        // the library's own
};

class CVumoLocalPattern {
public:
    static constexpr size_t kMaxContent = 0x7ffff;

    bool Init() { return true; }
    bool Uninit() { return true; }

    // The cache takes every content at once; a file is written only for 1 to kMaxContent bytes.
    void SaveLocalPattern(const std::string& content, const std::string& key, PatternKey choice);
    // From the cache at once; the file goes after what was saved before has been written.
    void RemoveLocalPattern(const std::string& key);
    // False: nothing readable is stored under the key.
    bool GetContentFromLocalPattern(const std::string& key, std::string& content,
                                    PatternKey choice);

    // Deciphers an answer of the service. False: damaged, or meant for somebody else.
    static bool DecryptContent(std::string_view stored, std::string& content, PatternKey choice);
    // Empty: the application is not known yet.
    static std::string GetEncryptContent(std::string_view content, PatternKey choice);

    // Folder of the log files with its separator. Empty: logging has no folder yet.
    static std::string GetPatternFilePath();

    void ClearCache();
    void Reset() { ClearCache(); }

private:
    std::mutex m_mutex;
    std::map<std::string, std::string> m_cache;
    std::set<std::string> m_missing;  // paths without a file, not worth another look
};

// The store of the process, which holds the device identifier. Never destroyed.
CVumoLocalPattern& GetProcessPatternStore();

}  // namespace VUMO::AV
