// Notices between the AV layer's components. Emitted and heard on "mt" only.
#pragma once

#include <vector>

#include "av/settings/media_server.h"
#include "base/signal.h"

namespace VUMO::AV {

struct AVSignals {
    vumo::signal<bool, const std::vector<PingServerResult>&> SpeedTestDidComplete;
    vumo::signal<bool> NetworkConnected;
    vumo::signal<int> NetTypeDidChange;
    vumo::signal<unsigned> ChargeInfoReportCycleDidChange;  // seconds
};

}  // namespace VUMO::AV
