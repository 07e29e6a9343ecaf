#include "av/settings/comp_center.h"

#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "CompCenter";

}  // namespace

int CompCenter::Init() {
    TV_LOG(ESYSLOG_NOTICE, "[CompCenter::Init]");
    return 0;
}

int CompCenter::UnInit() {
    TV_LOG(ESYSLOG_NOTICE, "[CompCenter::UnInit]");
    return 0;
}

CompCenter::~CompCenter() {
    UnInit();
}

}  // namespace VUMO::AV

namespace VUMO::BASE {

std::shared_ptr<BackgroundMonitor> BackgroundMonitor::Create() {
    vumolog_print(1, ESYSLOG_WARNING, "BackgroundMonitor", __LINE__,
                  "[BackgroundMonitor::Create] NO IMPLEMENTATION");
    return nullptr;
}

std::shared_ptr<AudioRouteMonitor> AudioRouteMonitor::Create() {
    return nullptr;
}

}  // namespace VUMO::BASE
