#include "av/settings/engine_setting.h"

#include <atomic>
#include <string>

#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "EngineSetting";

std::atomic<void (*)(const char*)> g_setConfig{nullptr};
std::atomic<int (*)()> g_getMaxChannels{nullptr};

}  // namespace

void SetEngineAccess(const EngineAccess& access) {
    g_setConfig = access.setConfig;
    g_getMaxChannels = access.getMaxChannels;
}

int GetEngineMaxChannels() {
    const auto get = g_getMaxChannels.load();
    return get ? get() : 0;
}

void EngineSetting::ConfigEngineBeforeCreate() {
    TV_LOG(ESYSLOG_NOTICE, "[EngineSetting::ConfigEngineBeforeCreate]");
    const unsigned channels = maxPlayChannelCount.Get();
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_VE_CFG [EngineSetting::ConfigEngineBeforeCreate] max play channel count: %u",
           channels);
    if (const auto set = g_setConfig.load())
        set(("max_channels=" + std::to_string(channels)).c_str());
}

void EngineSetting::ConfigEngineBeforeStarted() {
    TV_LOG(ESYSLOG_NOTICE, "[EngineSetting::ConfigEngineBeforeStarted]");
}

}  // namespace VUMO::AV
