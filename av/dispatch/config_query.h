// Asks the configuration service for one of its enciphered texts. What can't be deciphered was put
// there on the way, so it is asked for once more over HTTPS. On "mt".
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "av/settings/local_pattern.h"

namespace VUMO::AV {

inline constexpr int kConfigNotReadable = -1003;

struct ConfigQuery {
    const char* name;  // "Init", "Route" or "Cert", for the log and the console
    std::function<std::string(bool useHttps)> url;
    PatternKey key = PatternKey::Application;
    // Error 0 with an empty text: the service had nothing to say. Otherwise an error of the
    // transfer or the one above.
    std::function<void(int error, const std::string& text)> done;
    std::function<void(const std::string& body)> logUnreadable;
    std::weak_ptr<char> owner;   // no answer after its end
    const char* task = nullptr;  // for the statistics
};

void Ask(const ConfigQuery& query, bool useHttps = false);

}  // namespace VUMO::AV
