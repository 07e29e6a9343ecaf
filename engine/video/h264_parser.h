#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>

#include "engine/video/nal_bit_reader.h"

namespace AVE {

// Finds the first 00 00 01 in the data. `offset` is where the start code begins: `codeSize` is 4
// when a zero byte stands before it, else 3. Without one, `offset` tells how many bytes can be
// skipped before more data is looked at, and `codeSize` is 0.
bool FindStartCode(const uint8_t* data, int64_t size, int64_t* offset, int* codeSize);

// Takes a frame apart at its start codes. Every source's frames come by here, for a record and for
// a decoder alike, and whoever walks a frame does some work for each unit. So a frame may have only
// so many of them: a frame is left out when HasTooMany() says so at the end of the walk.
class CStartCodeUnits {
public:
    // So many of any size, and one more for each kBytesPerUnit that the walk has passed: a picture
    // in slices of a packet's size may be of any length, while a flood of tiny units ends early.
    static constexpr size_t kFreeUnits = 2000;
    static constexpr size_t kBytesPerUnit = 512;

    CStartCodeUnits() = default;
    explicit CStartCodeUnits(std::span<const uint8_t> frame) : m_rest(frame) {}

    // False when there is no unit left, or too many were there. The unit is empty when another
    // start code follows at once.
    bool Next(std::span<const uint8_t>* unit);
    bool HasTooMany() const { return m_units > kFreeUnits + m_unitBytes / kBytesPerUnit; }

private:
    std::span<const uint8_t> m_rest;
    size_t m_units = 0;
    size_t m_unitBytes = 0;
};

}  // namespace AVE

// What the NAL unit walks and the parameter-set parsers answer.
enum class NaluResult {
    Ok = 0,
    Invalid = 1,
    Unsupported = 2,
    EndOfStream = 3,
    Empty = 4,  // a start code right behind another: go on with the next unit
};

struct H264Nalu {
    const uint8_t* data = nullptr;  // the NAL header, right after the start code
    int64_t size = 0;
    int nal_ref_idc = 0;
    int nal_unit_type = 0;
};

// A sequence parameter set, with the names of the H.264 standard (clauses 7.3.2.1.1 and E.1.1).
struct H264Sps {
    int profile_idc = 0;
    int constraint_set_flags = 0;  // the byte between profile and level
    int level_idc = 0;
    int seq_parameter_set_id = 0;

    int chroma_format_idc = 1;
    bool separate_colour_plane_flag = false;
    int bit_depth_luma_minus8 = 0;
    int bit_depth_chroma_minus8 = 0;
    bool qpprime_y_zero_transform_bypass_flag = false;
    bool seq_scaling_matrix_present_flag = false;
    std::array<std::array<uint8_t, 16>, 6> scaling_list4x4{};
    std::array<std::array<uint8_t, 64>, 6> scaling_list8x8{};

    int log2_max_frame_num_minus4 = 0;
    int pic_order_cnt_type = 0;
    int log2_max_pic_order_cnt_lsb_minus4 = 0;
    bool delta_pic_order_always_zero_flag = false;
    int offset_for_non_ref_pic = 0;
    int offset_for_top_to_bottom_field = 0;
    int num_ref_frames_in_pic_order_cnt_cycle = 0;
    std::array<int, 255> offset_for_ref_frame{};
    int max_num_ref_frames = 0;
    bool gaps_in_frame_num_value_allowed_flag = false;
    int pic_width_in_mbs_minus1 = 0;
    int pic_height_in_map_units_minus1 = 0;
    bool frame_mbs_only_flag = false;
    bool mb_adaptive_frame_field_flag = false;
    bool direct_8x8_inference_flag = false;
    bool frame_cropping_flag = false;
    int frame_crop_left_offset = 0;
    int frame_crop_right_offset = 0;
    int frame_crop_top_offset = 0;
    int frame_crop_bottom_offset = 0;

    bool vui_parameters_present_flag = false;
    int sar_width = 0;  // 0: not told
    int sar_height = 0;
    bool video_signal_type_present_flag = false;
    int video_format = 5;
    bool video_full_range_flag = false;
    bool colour_description_present_flag = false;
    int colour_primaries = 2;
    int transfer_characteristics = 2;
    int matrix_coefficients = 2;
    int chroma_sample_loc_type_top_field = 0;
    int chroma_sample_loc_type_bottom_field = 0;
    bool timing_info_present_flag = false;
    uint32_t num_units_in_tick = 0;
    uint32_t time_scale = 0;
    bool fixed_frame_rate_flag = false;
    bool nal_hrd_parameters_present_flag = false;
    bool vcl_hrd_parameters_present_flag = false;
    bool low_delay_hrd_flag = false;
    bool pic_struct_present_flag = false;
    bool bitstream_restriction_flag = false;
    int max_num_reorder_frames = 0;
    int max_dec_frame_buffering = 0;

    // Derived.
    int ChromaArrayType = 1;
    int MaxFrameNum = 0;
    int64_t ExpectedDeltaPerPicOrderCntCycle = 0;
};

struct VisibleRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
};

// Walks the NAL units of an H.264 frame with start codes, and keeps its sequence parameter sets by
// identifier from one frame to the next. Nothing is copied: units point into the caller's buffer.
class H264Parser {
public:
    void SetInput(const uint8_t* data, int64_t size);
    NaluResult ReadNextNalu(H264Nalu* nalu);

    // Parses the SPS whose header ReadNextNalu has just read, and keeps it under `id` (-1 until
    // known). A failure leaves what was kept before.
    NaluResult ParseSps(int* id);
    const H264Sps* GetSps(int id) const;

    // The coded picture less its cropping. Empty when the SPS describes no picture.
    static std::optional<VisibleRect> GetVisibleRect(const H264Sps& sps);

private:
    AVE::CStartCodeUnits m_units;
    NalBitReader m_reader;
    std::map<int, H264Sps> m_sps;
};
