// Start and stop hooks of the AV layer's small components, and the platform monitors, none of which
// has anything to watch on a server.
#pragma once

#include <memory>

#include "av/settings/engine_setting.h"

namespace VUMO::AV {

class CompCenter {
public:
    ~CompCenter();

    int Init();
    int UnInit();
    EngineSetting& GetEngineSetting() { return m_engineSetting; }

private:
    EngineSetting m_engineSetting;
};

}  // namespace VUMO::AV

namespace VUMO::BASE {

class BackgroundMonitor {
public:
    static std::shared_ptr<BackgroundMonitor> Create();  // null
};

class AudioRouteMonitor {
public:
    static std::shared_ptr<AudioRouteMonitor> Create();  // null
};

}  // namespace VUMO::BASE
