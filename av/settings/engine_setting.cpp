#include "av/settings/engine_setting.h"

#include <string>

#include "av/settings/av_context.h"
#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "EngineSetting";

}  // namespace

int GetEngineMaxChannels() {
    const auto get = GetAVContext().engine.getMaxChannels;
    return get ? get() : 0;
}

void EngineSetting::ConfigEngineBeforeCreate() {
    TV_LOG(ESYSLOG_NOTICE, "[EngineSetting::ConfigEngineBeforeCreate]");
    const unsigned channels = maxPlayChannelCount.Get();
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_VE_CFG [EngineSetting::ConfigEngineBeforeCreate] max play channel count: %u",
           channels);
    if (const auto set = GetAVContext().engine.setConfig)
        set(("max_channels=" + std::to_string(channels)).c_str());
}

void EngineSetting::ConfigEngineBeforeStarted() {
    TV_LOG(ESYSLOG_NOTICE, "[EngineSetting::ConfigEngineBeforeStarted]");
}

}  // namespace VUMO::AV
