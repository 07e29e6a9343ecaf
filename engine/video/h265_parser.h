#pragma once

#include <array>
#include <cstdint>
#include <map>

#include "engine/video/h264_parser.h"

struct H265Nalu {
    const uint8_t* data = nullptr;  // the NAL header, right after the start code
    int64_t size = 0;
    int nal_unit_type = 0;
    int nuh_layer_id = 0;
    int nuh_temporal_id_plus1 = 0;
};

// profile_tier_level() of the H.265 standard, clause 7.3.3.
struct H265ProfileTierLevel {
    struct Block {
        int profile_space = 0;
        bool tier_flag = false;
        int profile_idc = 0;
        std::array<bool, 32> profile_compatibility_flag{};
        int level_idc = 0;
        bool progressive_source_flag = false;
        bool interlaced_source_flag = false;
        bool non_packed_constraint_flag = false;
        bool frame_only_constraint_flag = false;
    };
    Block general;
    std::array<Block, 7> sub_layer{};
    std::array<bool, 7> sub_layer_profile_present_flag{};
    std::array<bool, 7> sub_layer_level_present_flag{};
};

// The beginning of a sequence parameter set, up to the size of the coded picture.
struct H265Sps {
    int sps_video_parameter_set_id = 0;
    int sps_max_sub_layers = 0;
    H265ProfileTierLevel profile_tier_level;
    int chroma_format_idc = 0;  // 0 also for separate colour planes
    bool separate_colour_plane_flag = false;
    int pic_width_in_luma_samples = 0;
    int pic_height_in_luma_samples = 0;
};

// Walks the NAL units of an H.265 frame with start codes, and keeps the head of its sequence
// parameter sets by identifier. Nothing is copied: units point into the caller's buffer.
class H265Parser {
public:
    void SetInput(const uint8_t* data, int64_t size);
    NaluResult ReadNextNalu(H265Nalu* nalu);

    // Parses the SPS whose header ReadNextNalu has just read, and keeps it under `id` (-1 until
    // known). A failure leaves what was kept before.
    NaluResult ParseSps(int* id);
    const H265Sps* GetSps(int id) const;

    // 0; 1 for data that ends early; -1 for a structure that can't hold what it announces.
    int ParseProfileTierLevel(H265ProfileTierLevel* out, int subLayers);

private:
    AVE::CStartCodeUnits m_units;
    NalBitReader m_reader;
    std::map<int, H265Sps> m_sps;
};
