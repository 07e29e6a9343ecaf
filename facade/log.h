// Log lines of the top-level interface. A source that uses TV_LOG has a kTag: the word its lines
// begin with.
#pragma once

#include "base/log.h"

namespace VUMO::TIVORA {

// A text of the application's, for a log line.
inline const char* Shown(const char* text) {
    return text ? text : "(null)";
}
// Play parameters may carry tokens: a line only tells whether there were any.
inline const char* Hidden(const char* text) {
    return text && *text ? "***" : "";
}

}  // namespace VUMO::TIVORA
