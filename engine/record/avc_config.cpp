#include "engine/record/avc_config.h"

#include <algorithm>

#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr size_t kMinSps = 4;  // header, profile, constraints, level
constexpr size_t kMaxParamSet = 0xFFFF;

void AppendParamSet(std::vector<uint8_t>& record, uint8_t count, std::span<const uint8_t> set) {
    record.insert(record.end(), {count, uint8_t(set.size() >> 8), uint8_t(set.size())});
    record.insert(record.end(), set.begin(), set.end());
}

}  // namespace

CAvcConfig::CAvcConfig()
    : m_sps{0x67, 0x42, 0xC0, 0x34, 0x8C, 0x8D, 0x40, 0x50,
            0x17, 0xBC, 0xB0, 0x0F, 0x08, 0x84, 0x6A},
      m_pps{0x68, 0xCE, 0x3C, 0x80} {}

bool CAvcConfig::Update(std::span<const uint8_t> frame) {
    std::span<const uint8_t> sps, pps;
    for (std::span<const uint8_t> nalu : NalUnits(frame)) {
        if (H264NaluType(nalu) == 7) sps = nalu;
        if (H264NaluType(nalu) == 8) pps = nalu;
        if (!sps.empty() && !pps.empty()) break;
    }
    if (sps.size() < kMinSps || pps.empty()) return false;
    if (sps.size() > kMaxParamSet || pps.size() > kMaxParamSet) return false;
    if (std::ranges::equal(sps, m_sps) && std::ranges::equal(pps, m_pps)) return false;
    m_sps.assign(sps.begin(), sps.end());
    m_pps.assign(pps.begin(), pps.end());
    return true;
}

std::vector<uint8_t> CAvcConfig::Record() const {
    // Version 1, then profile, constraints and level of the SPS (players choose their decoder by
    // them), and 4-byte NAL lengths.
    std::vector<uint8_t> record{0x01, m_sps[1], m_sps[2], m_sps[3], 0xFF};
    AppendParamSet(record, 0xE1, m_sps);
    AppendParamSet(record, 0x01, m_pps);
    return record;
}

}  // namespace AVE
