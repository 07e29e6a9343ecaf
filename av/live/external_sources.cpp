#include "av/live/external_sources.h"

#include "av/live/missing.h"

namespace VUMO::AV {

bool ExternalSources::StartExternalVideoPlay(int, const std::string&) {
    return RefuseMissing("StartExternalVideoPlay", "external video sources");
}

bool ExternalSources::StopExternalVideoPlay(int) {
    return RefuseMissing("StopExternalVideoPlay", "external video sources");
}

std::string ExternalSources::GetExternalVideoStreamID(int) const {
    return "";
}

}  // namespace VUMO::AV
