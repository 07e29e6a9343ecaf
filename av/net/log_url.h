// URLs as they may stand in a log: without the query, which carries signatures and tokens.
#pragma once

#include <string>
#include <string_view>

inline std::string LogUrl(std::string_view url) {
    return std::string(url.substr(0, url.find('?')));
}
// The query alone: only whether there is one.
inline const char* LogParams(std::string_view params) {
    return params.empty() ? "" : "***";
}
