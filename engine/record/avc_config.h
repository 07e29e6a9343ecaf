#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// The AVC decoder configuration record (avcC) of a stream's parameter sets, as containers carry it.
class CAvcConfig {
public:
    // Starts with parameter sets of a small picture: containers that are opened before the first
    // key frame need some.
    CAvcConfig();

    // Takes all SPS and PPS out of a length-prefixed frame. True when they differ from those
    // held. A frame without both, or with one that no record can hold, changes nothing.
    bool Update(std::span<const uint8_t> frame);

    std::vector<uint8_t> Record() const;

private:
    using ParamSets = std::vector<std::vector<uint8_t>>;

    ParamSets m_sps;
    ParamSets m_pps;
};

}  // namespace AVE
