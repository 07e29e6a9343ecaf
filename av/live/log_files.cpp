#include "av/live/log_files.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>

#include "av/settings/av_setting.h"
#include "av/settings/log_writer.h"
#include "base/file.h"
#include "base/log.h"
#include "tivora/av.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "API";

constexpr uint64_t kMinSize = 0x500000;
constexpr uint64_t kMaxSize = 0x6400000;

}  // namespace

std::array<std::string, 3> ChooseLogFiles(const std::string& folder, uint64_t maxSize) {
    std::array<std::string, 3> files;
    for (size_t i = 0; i < files.size(); ++i)
        files[i] = folder + "/vumoavlog" + std::to_string(i + 1) + ".txt";
    const auto current = std::find_if(files.begin(), files.end(), [&](const std::string& file) {
        return !vumofile_exists(file.c_str()) || vumofile_size(file.c_str()) < maxSize;
    });
    if (current == files.end())
        for (const std::string& file : files) vumofile_remove(file.c_str());
    else
        std::rotate(files.begin(), current, files.end());
    return files;
}

std::string GetDefaultLogFolder() {
    const passwd* user = getpwuid(getuid());
    const bool hasHome = user && user->pw_dir && *user->pw_dir;
    return hasHome ? std::string(user->pw_dir) + "/vumolog" : "";
}

void StartLogFiles(std::string folder, uint64_t maxSize) {
    maxSize = std::clamp(maxSize, kMinSize, kMaxSize);
    if (folder.empty()) folder = GetDefaultLogFolder();
    if (folder.ends_with('/') || folder.ends_with('\\')) folder.pop_back();
    if (!folder.empty()) vumofolder_ensure(folder.c_str());

    const auto files = ChooseLogFiles(folder, maxSize);
    Setting::SetLogFilePaths(files[0], files[1], files[2]);
    init_log(files[0].c_str(), files[1].c_str(), files[2].c_str(), maxSize);
    SetLogFileLevel(ESYSLOG_DEBUG);
    PrintConsoleLog("SDK Version: [%s][%s], VumoLogs Folder: [%s]", GetSDKVersion(),
                    GetSDKVersion2(), folder.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[SetLogLevel], level: %d, folder: %s, max size: %d", ESYSLOG_DEBUG,
           folder.c_str(), int(maxSize));
}

}  // namespace VUMO::AV
