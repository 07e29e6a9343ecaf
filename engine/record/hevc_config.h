#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Builds the HEVC decoder configuration record (hvcC, ISO/IEC 14496-15) from the parameter sets
// and SEI units of a length-prefixed frame. `complete` announces that the stream repeats no other
// parameter sets. False, with `record` unchanged, when a VPS, SPS or PPS is missing or damaged.
bool BuildHvcc(std::span<const uint8_t> frame, bool complete, std::vector<uint8_t>* record);

// The hvcC of the newest key frame.
class CHevcConfig {
public:
    enum class Result {
        Incomplete,  // the frame does not carry VPS, SPS and PPS
        Unchanged,
        Changed,
    };
    Result Update(std::span<const uint8_t> frame);

    // Before the first good key frame: a record without parameter sets, which is right for
    // streams that carry them in their key frames.
    const std::vector<uint8_t>& Record() const { return m_record; }

private:
    std::vector<uint8_t> m_paramSets;  // length-prefixed; what m_record was built from
    std::vector<uint8_t> m_record = EmptyRecord();

    static std::vector<uint8_t> EmptyRecord();
};

}  // namespace AVE
