// What the AV layer measures for the quality reports. Plain values; times are seconds since 1970.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace VUMO::AV {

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
