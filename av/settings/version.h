// Names and versions that reports, requests and log files carry.
#pragma once

#include <cstdint>
#include <string>

const char* GetOSName();       // "Linux"
const char* GetSDKBuildTag();  // date_time_edition, with the revision behind "-g"
uint32_t GetSDKBuildTime();    // Unix seconds; serves as numeric version
const char* GetEngineVersion();

namespace VUMO::AV {

// System, node, release, version and machine, joined by "_". Empty: the system doesn't tell.
std::string GetOSInfoText();

}  // namespace VUMO::AV
