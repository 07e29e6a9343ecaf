#pragma once

#include "base/log.h"

namespace VUMO::AV {

// Logs that this build lacks what was asked for. Always false.
inline bool RefuseMissing(const char* operation, const char* what) {
    vumolog_print(1, ESYSLOG_WARNING, "Impl", __LINE__,
                  "[VumoAVApiImpl::%s] refused: this build has no %s", operation, what);
    return false;
}

}  // namespace VUMO::AV
