// What the data collector needs of the speed logger, which keeps its failed reports in the same
// database and works on the same thread "dc".
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

class DataBaseOperation;

namespace VUMO::AV {

// How often quality is reported, and for whom.
struct SpeedLogParams {
    uint32_t reportCount = 10;
    uint32_t timeoutMs = 15000;  // between retries of failed reports
    uint16_t publish_rc = 3;     // every so many publish samples
    uint16_t play_rc = 0;        // 0: play quality isn't reported
    uint16_t hardware_rs = 9;    // seconds between hardware samples
    uint16_t max_user_cnt = 20;
    uint16_t max_stream_cnt = 5;
};

class ISpeedLogger {
public:
    virtual ~ISpeedLogger() = default;

    virtual void Init() = 0;
    virtual void UnInit() = 0;

    // The rest runs on "dc", while the collector restores what an earlier run left behind.
    virtual void SetDataBase(std::shared_ptr<DataBaseOperation> db) = 0;
    virtual void AddToRetryList(const std::string& key, uint32_t size, bool checkLimit) = 0;
    virtual size_t GetRetryCount() const = 0;
    // Destroys and opens the whole database again and empties the retry list.
    virtual void ResetDataBase() = 0;
    virtual void StartRetryTimer(uint32_t intervalMs) = 0;
};

}  // namespace VUMO::AV
