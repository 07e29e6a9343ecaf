#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/framework/config_keys.h"

namespace AVE {

// The engine's settings: text keys with text values, set by the application and by the engine,
// read by modules when they are created, prepared or started. Any thread.
// There is one for the process, see GetEngineConfig; it is never cleared.
class CEngineConfig {
public:
    CEngineConfig();

    // "key=value". The first '=' divides them, nothing is trimmed; a text without '=' is both
    // key and value. Null does nothing.
    void SetConfig(const char* text);

    // The value, or what holds while the key isn't set.
    int Get(const IntKey& key) const { return GetInt(key.name, key.otherwise); }
    bool Get(const BoolKey& key) const { return GetBool(key.name, key.otherwise); }
    std::string Get(const TextKey& key) const { return GetString(key.name, key.otherwise); }

    // The same for any key. A number is its leading digits, 0 when there are none.
    int GetInt(std::string_view key, int defaultValue) const;
    // Only the exact text "false" is false.
    bool GetBool(std::string_view key, bool defaultValue) const;
    std::string GetString(std::string_view key, std::string_view defaultValue) const;

private:
    mutable std::mutex m_mutex;
    std::map<std::string, std::string, std::less<>> m_values;
};

CEngineConfig& GetEngineConfig();

}  // namespace AVE
