// The engine parameters that the AV layer decides itself. Used on "mt"; values readable anywhere.
#pragma once

#include <cstdint>

#include "av/settings/setting_tunables.h"

namespace VUMO::AV {

int GetEngineMaxChannels();  // 0 without an engine

class EngineSetting {
public:
    Tunable<uint32_t> audioDeviceMode{3};
    Tunable<uint32_t> maxPlayChannelCount{12};
    Tunable<uint32_t> engineStartMode{0};

    void ConfigEngineBeforeCreate();
    void ConfigEngineBeforeStarted();
};

}  // namespace VUMO::AV
