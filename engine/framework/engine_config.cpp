/*
 * Holds the settings as text in one map under a mutex. Numbers and switches are parsed at every
 * read, so a new value counts from the next read on. The getters fall back to the caller's default
 * only when the key is missing.
 */
#include "engine/framework/engine_config.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "engine/framework/log.h"

namespace AVE {

CEngineConfig& GetEngineConfig() {
    // Never destroyed: engine threads may still read it while the process exits.
    static auto* config = new CEngineConfig;
    return *config;
}

CEngineConfig::CEngineConfig() {
    // These take the same way as the application's settings, so a later text with the same key
    // replaces them.
    SetConfig("video_encoder_rc=ABR");
    SetConfig("video_encoder_crf=23");
    SetConfig("audio_device_mode=3");
    SetConfig("lower_audio_cap_sample_rate=0");
}

void CEngineConfig::SetConfig(const char* text) {
    if (!text) return;
    Log("[INFO] engine -- SetConfig  %s\n", text);
    const std::string_view all = text;
    const size_t equals = all.find('=');
    // "a=b=c" gives the key "a" and the value "b=c".
    const std::string_view value = equals == all.npos ? all : all.substr(equals + 1);
    std::lock_guard lock(m_mutex);
    m_values.insert_or_assign(std::string(all.substr(0, equals)), std::string(value));
}

int CEngineConfig::GetInt(std::string_view key, int defaultValue) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_values.find(key);
    if (found == m_values.end()) return defaultValue;
    // "48k" reads as 48. A key set to "abc" gives 0, not the default.
    const long value = std::strtol(found->second.c_str(), nullptr, 10);
    // Where long has 64 bits, 3000000000 becomes 2147483647 instead of wrapping.
    return static_cast<int>(
        std::clamp<long>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

bool CEngineConfig::GetBool(std::string_view key, bool defaultValue) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_values.find(key);
    return found == m_values.end() ? defaultValue : found->second != "false";
}

std::string CEngineConfig::GetString(std::string_view key, std::string_view defaultValue) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_values.find(key);
    // Returns a copy, because the stored text may be replaced once the lock is gone.
    return found == m_values.end() ? std::string(defaultValue) : found->second;
}

}  // namespace AVE
