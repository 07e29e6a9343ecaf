#include "av/settings/version.h"

#include <sys/utsname.h>

const char* GetOSName() {
    return "Linux";
}
const char* GetSDKBuildTag() {
    return "220208_054128_tivora-1-g" TIVORA_REVISION "_video_bn1_1";
}
uint32_t GetSDKBuildTime() {
    return 1644298888;
}
const char* GetEngineVersion() {
    return "0601-3090-g6b3b22a02";
}

namespace VUMO::AV {

std::string GetOSInfoText() {
    utsname info;
    if (uname(&info) != 0) return {};
    std::string text = info.sysname;
    for (const char* field : {info.nodename, info.release, info.version, info.machine})
        text.append("_").append(field);
    return text;
}

}  // namespace VUMO::AV
