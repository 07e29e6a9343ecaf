// What the AV layer measures for the quality reports. Plain values; times are seconds since 1970.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace VUMO::AV {

// What of it is reported, and how often.
struct SpeedLogParams {
    uint32_t reportCount = 10;
    uint32_t timeoutMs = 15000;  // between retries while they succeed
    uint16_t publishRate = 3;    // every so many samples of a publish; 0: none
    uint16_t playRate = 0;       // 0: no samples of plays
    uint16_t hardwareSec = 9;
    uint16_t maxUserCount = 20;  // beyond both, plays tell nothing
    uint16_t maxStreamCount = 5;
};

// What is played over the own transport at one moment.
struct CChargeInfo {
    uint32_t time = 0;
    uint8_t flag = 0;
    uint32_t channelCount = 0;
    // How many channels show each size: (longer side, shorter side), 0 while unknown.
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> resolutions;
    uint32_t audioOnlyKbps = 0;  // the most among channels without a picture
    std::string roomID;
};

// The load of the machine. Nothing measures it here; only the service knows what the figures mean.
struct CHardwareInfo {
    uint32_t time = 0;
    std::array<uint16_t, 4> figures{};
};

// How one stream went out or came in. Only the service knows what the figures mean.
template <size_t kFigures>
struct QualitySample {
    std::string streamID;
    uint32_t key1 = 0;
    uint16_t key2 = 0, key3 = 0;
    std::string ip;
    uint8_t addressFlag = 0;
    uint32_t time = 0;
    std::string roomID;
    std::string deviceID;
    std::array<uint32_t, kFigures> figures{};
};
using CPublishQualityInfo = QualitySample<8>;
using CPlayQualityInfo = QualitySample<12>;

}  // namespace VUMO::AV
