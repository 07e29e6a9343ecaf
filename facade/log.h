// Log lines of the top-level interface. A source that uses TV_LOG has a kTag: the word its lines
// begin with.
#pragma once

#include <string>

#include "base/log.h"

namespace VUMO::TIVORA {

// A text of the application's, for a log line.
inline const char* Shown(const char* text) {
    return text ? text : "(null)";
}
// The same for a stream ID, whose parameters may carry tokens.
inline std::string ShownStream(const char* streamID) {
    const std::string text = Shown(streamID);
    return text.substr(0, text.find('?'));
}
// Play parameters may carry tokens: a line only tells whether there were any.
inline const char* Hidden(const char* text) {
    return text && *text ? "***" : "";
}

}  // namespace VUMO::TIVORA
