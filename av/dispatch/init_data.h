// The initialisation data of the service's configuration, on which everything else depends:
// fetched and applied, again and again as often as they say but at least once a day, and every
// 10000 ms until they have come. On "mt".
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "av/dispatch/config_source.h"
#include "av/dispatch/init_data_sections.h"
#include "base/json.h"
#include "base/timer.h"

namespace VUMO::AV {

class InitData : private CVUMOTimer {
public:
    InitData(ConfigSource& source, const InitDataTargets& targets)
        : m_source(source), m_targets(targets) {}

    // The application hears of the outcome of each, and may end the SDK inside: the owner's pointer
    // tells.
    void LoadStored();
    void Fetch(const std::weak_ptr<char>& owner);
    void Uninit();

    uint32_t retryMs = 10000;  // between queries while they fail

private:
    struct Result {
        int error = 0;
        uint32_t nextSec = 0;  // until the next query; 0: they didn't say
    };

    void OnTimer(unsigned id) override;
    Result TakeAnswer(int error, const std::string& text);
    void Report(const Result& result);
    void SetQueryTimer(uint32_t ms);
    void ReadServerTime(const std::string& url, const std::string& header);

    ConfigSource& m_source;
    const InitDataTargets m_targets;
    std::weak_ptr<char> m_owner;
    uint32_t m_timerMs = 0;                   // 0: no timer runs
    std::atomic<bool> m_isTimeSecure{false};  // it came over HTTPS
};

}  // namespace VUMO::AV
