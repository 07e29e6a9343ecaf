/*
 * Carries play parameters and two URL lists in the order added.
 */
#pragma once

#include <string>
#include <vector>

#include "tivora/stream_extra_info.h"

struct VumoStreamExtraPlayInfo {
    std::string params;
    std::vector<std::string> rtmpUrls;
    std::vector<std::string> flvUrls;
};
