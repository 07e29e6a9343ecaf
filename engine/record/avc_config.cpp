#include "engine/record/avc_config.h"

#include <algorithm>
#include <utility>

#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr size_t kMinSps = 4;  // header, profile, constraints, level
constexpr size_t kMaxParamSet = 0xFFFF;
constexpr size_t kMaxSps = 31;
constexpr size_t kMaxPps = 255;

// Encoders may repeat a set within a frame. False: no record can hold it.
bool Add(std::vector<std::vector<uint8_t>>& sets, std::span<const uint8_t> set, size_t minSize,
         size_t maxCount) {
    if (set.size() < minSize || set.size() > kMaxParamSet) return false;
    for (const auto& known : sets)
        if (std::ranges::equal(known, set)) return true;
    sets.emplace_back(set.begin(), set.end());
    return sets.size() <= maxCount;
}

void AppendParamSets(std::vector<uint8_t>& record, uint8_t countBits,
                     const std::vector<std::vector<uint8_t>>& sets) {
    record.push_back(uint8_t(countBits | sets.size()));
    for (const auto& set : sets) {
        record.insert(record.end(), {uint8_t(set.size() >> 8), uint8_t(set.size())});
        record.insert(record.end(), set.begin(), set.end());
    }
}

}  // namespace

CAvcConfig::CAvcConfig()
    : m_sps{{0x67, 0x42, 0xC0, 0x34, 0x8C, 0x8D, 0x40, 0x50, 0x17, 0xBC, 0xB0, 0x0F, 0x08, 0x84,
             0x6A}},
      m_pps{{0x68, 0xCE, 0x3C, 0x80}} {}

bool CAvcConfig::Update(std::span<const uint8_t> frame) {
    ParamSets sps, pps;
    for (std::span<const uint8_t> nalu : NalUnits(frame)) {
        const int type = H264NaluType(nalu);
        if (type == kH264NaluSps && !Add(sps, nalu, kMinSps, kMaxSps)) return false;
        if (type == kH264NaluPps && !Add(pps, nalu, 1, kMaxPps)) return false;
    }
    if (sps.empty() || pps.empty() || (sps == m_sps && pps == m_pps)) return false;
    m_sps = std::move(sps);
    m_pps = std::move(pps);
    return true;
}

std::vector<uint8_t> CAvcConfig::Record() const {
    // Version 1, then profile, constraints and level of the SPS (players choose their decoder by
    // them), and 4-byte NAL lengths.
    const auto& sps = m_sps[0];
    std::vector<uint8_t> record{0x01, sps[1], sps[2], sps[3], 0xFF};
    AppendParamSets(record, 0xE0, m_sps);
    AppendParamSets(record, 0, m_pps);
    return record;
}

}  // namespace AVE
