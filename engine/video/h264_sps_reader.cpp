/*
 * Decodes the body of an H.264 sequence parameter set, bit by bit and in stream order, into the
 * record it was given. Read runs the parts one after another on a shared bit reader, so a part
 * that takes one bit too many or too few shifts everything behind it. Values read early steer what
 * comes later: the profile decides whether chroma format and scaling lists are there, and flags
 * decide about cropping and the VUI. Two templates decode the scaling lists of both sizes for
 * ReadScalingMatrix. Everything before the VUI has to parse, while a broken VUI doesn't fail the
 * set.
 */
#include "engine/video/h264_sps_reader.h"

#include <algorithm>
#include <iterator>

namespace {

// Tables 7-3 and 7-4, in zig-zag order: intra, inter.
constexpr std::array<uint8_t, 16> kDefault4x4[] = {
    {6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},
    {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34}};
constexpr std::array<uint8_t, 64> kDefault8x8[] = {
    {6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
     25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
     31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
     22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
     27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35}};

// Table E-1, from aspect_ratio_idc 0.
constexpr struct {
    int width, height;
} kSampleAspectRatios[] = {{0, 0},   {1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33},
                           {24, 11}, {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11},
                           {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};
// With this idc, width and height follow in the stream with 16 bits each.
constexpr int kExtendedSar = 255;

// False: broken. `useDefault` is set when the list says so.
template <size_t N>
bool ReadScalingList(NalBitReader& in, std::array<uint8_t, N>& list, bool* useDefault) {
    // The first delta counts from 8: a delta of -2 makes the first entry 6.
    int last = 8;
    int next = 8;
    for (size_t i = 0; i < N; ++i) {
        if (next != 0) {
            int delta;
            if (!in.ReadSe(&delta) || delta < -128 || delta > 127) return false;
            // `last` stays within 1 to 255, so adding 256 keeps the sum positive and the remainder
            // within a byte. 200 with a delta of 100 wraps to 44.
            next = (last + delta + 256) % 256;
            // A 0 at the first place stands for the default table. The list is left as it was, and
            // the caller has to copy the table.
            if (i == 0 && next == 0) {
                *useDefault = true;
                return true;
            }
        }
        // From the first 0 on, no more deltas are read and the last value fills the rest. Deltas
        // of 2 and -10 give 10 in all places.
        if (next != 0) last = next;
        list[i] = uint8_t(last);
    }
    return true;
}

// Lists of one group: those that fall back take the list `step` places before them (Table 7-2).
template <size_t N>
bool ReadScalingLists(NalBitReader& in, std::array<std::array<uint8_t, N>, 6>& lists, int count,
                      int step, const std::array<uint8_t, N> (&defaults)[2]) {
    for (int i = 0; i < count; ++i) {
        // 4x4 lists (step 1) come as three intra, then three inter. 8x8 lists (step 2) alternate
        // between the two.
        const auto& byDefault = defaults[step == 1 ? i / 3 : i % 2];
        // The first list of each kind has none of its kind before it, so it falls back to the
        // default table. 4x4 list 3 does so, while 8x8 list 3 copies list 1.
        const bool first = step == 1 ? i % 3 == 0 : i < 2;
        bool present;
        if (!in.ReadFlag(&present)) return false;
        bool useDefault = false;
        if (!present)
            lists[i] = first ? byDefault : lists[i - step];
        else if (!ReadScalingList(in, lists[i], &useDefault))
            return false;
        // Has to be done before the next list is read, since that one may copy this one.
        if (useDefault) lists[i] = byDefault;
    }
    return true;
}

}  // namespace

bool H264SpsReader::Read(int* id) {
    // The reader must stand behind the NAL header, at profile_idc.
    if (!m_in.ReadBits(8, &m_sps.profile_idc) || !m_in.ReadBits(8, &m_sps.constraint_set_flags) ||
        !m_in.ReadBits(8, &m_sps.level_idc) || !ReadUeUpTo(31, &m_sps.seq_parameter_set_id))
        return false;
    *id = m_sps.seq_parameter_set_id;
    // The frame number length goes first because ReadPicOrderCount derives MaxFrameNum from it. A
    // failure from here on still leaves the caller with the identifier.
    if (!ReadChromaFormat() || !ReadUeUpTo(12, &m_sps.log2_max_frame_num_minus4) ||
        !ReadPicOrderCount() || !ReadPictureSize() ||
        !m_in.ReadFlag(&m_sps.vui_parameters_present_flag))
        return false;
    // No picture needs the rest. Some encoders get it wrong, and decoders play their streams.
    if (m_sps.vui_parameters_present_flag) ReadVui();
    // Also true after a broken VUI. What ReadVui stored before it stopped stays in the record.
    return true;
}

bool H264SpsReader::ReadChromaFormat() {
    // 16 is the flat weight that applies when no lists are sent. It is filled in before the
    // profile check, so that profiles without lists get it too.
    for (auto& list : m_sps.scaling_list4x4) list.fill(16);
    for (auto& list : m_sps.scaling_list8x8) list.fill(16);

    constexpr int kHighProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 144};
    // The other profiles have none of the elements below, so reading on would take bits of the
    // frame number length. The record keeps its initial values for them.
    if (std::find(std::begin(kHighProfiles), std::end(kHighProfiles), m_sps.profile_idc) ==
        std::end(kHighProfiles))
        return true;

    if (!ReadUeUpTo(3, &m_sps.chroma_format_idc)) return false;
    // The flag is in the stream for 4:4:4 only.
    if (m_sps.chroma_format_idc == 3 && !m_in.ReadFlag(&m_sps.separate_colour_plane_flag))
        return false;
    // Separate planes are each coded like a monochrome picture, hence 0. 4:4:4 without them gives
    // 3.
    m_sps.ChromaArrayType = m_sps.separate_colour_plane_flag ? 0 : m_sps.chroma_format_idc;
    // At most 6, which means 14 bits per sample. Chroma has 8x8 lists of its own only in 4:4:4, so
    // there are six of them there and two elsewhere.
    return ReadUeUpTo(6, &m_sps.bit_depth_luma_minus8) &&
           ReadUeUpTo(6, &m_sps.bit_depth_chroma_minus8) &&
           m_in.ReadFlag(&m_sps.qpprime_y_zero_transform_bypass_flag) &&
           m_in.ReadFlag(&m_sps.seq_scaling_matrix_present_flag) &&
           (!m_sps.seq_scaling_matrix_present_flag ||
            ReadScalingMatrix(m_sps.chroma_format_idc == 3 ? 6 : 2));
}

// With two 8x8 lists only the first intra and inter ones are read, and the other four keep what
// they held.
bool H264SpsReader::ReadScalingMatrix(int lists8x8) {
    return ReadScalingLists(m_in, m_sps.scaling_list4x4, 6, 1, kDefault4x4) &&
           ReadScalingLists(m_in, m_sps.scaling_list8x8, lists8x8, 2, kDefault8x8);
}

bool H264SpsReader::ReadPicOrderCount() {
    // The range check on the length keeps this between 16 and 65536.
    m_sps.MaxFrameNum = 1 << (m_sps.log2_max_frame_num_minus4 + 4);
    if (!ReadUeUpTo(2, &m_sps.pic_order_cnt_type)) return false;
    if (m_sps.pic_order_cnt_type == 0)
        return ReadUeUpTo(12, &m_sps.log2_max_pic_order_cnt_lsb_minus4);
    // Type 2 derives the output order from the frame numbers and sends nothing more.
    if (m_sps.pic_order_cnt_type == 2) return true;

    if (!m_in.ReadFlag(&m_sps.delta_pic_order_always_zero_flag) ||
        !m_in.ReadSe(&m_sps.offset_for_non_ref_pic) ||
        !m_in.ReadSe(&m_sps.offset_for_top_to_bottom_field) ||
        !ReadUeUpTo(254, &m_sps.num_ref_frames_in_pic_order_cnt_cycle))
        return false;
    // What is left is type 1, with one offset for each reference frame of a cycle.
    for (int i = 0; i < m_sps.num_ref_frames_in_pic_order_cnt_cycle; ++i) {
        if (!m_in.ReadSe(&m_sps.offset_for_ref_frame[i])) return false;
        // Adds up what a whole cycle advances: offsets of 2, 2 and 4 give 8. The sum has to start
        // at 0, which is why the record must be fresh.
        m_sps.ExpectedDeltaPerPicOrderCntCycle += m_sps.offset_for_ref_frame[i];
    }
    return true;
}

// Sizes are kept as coded. Progressive 1920x1080 in 4:2:0 comes as 119 and 67, that is 1920x1088,
// with a bottom crop of 4 units of two rows.
bool H264SpsReader::ReadPictureSize() {
    if (!m_in.ReadUe(&m_sps.max_num_ref_frames) ||
        !m_in.ReadFlag(&m_sps.gaps_in_frame_num_value_allowed_flag) ||
        !m_in.ReadUe(&m_sps.pic_width_in_mbs_minus1) ||
        !m_in.ReadUe(&m_sps.pic_height_in_map_units_minus1) ||
        !m_in.ReadFlag(&m_sps.frame_mbs_only_flag))
        return false;
    // Only streams that may hold fields carry this flag.
    if (!m_sps.frame_mbs_only_flag && !m_in.ReadFlag(&m_sps.mb_adaptive_frame_field_flag))
        return false;
    if (!m_in.ReadFlag(&m_sps.direct_8x8_inference_flag) ||
        !m_in.ReadFlag(&m_sps.frame_cropping_flag))
        return false;
    return !m_sps.frame_cropping_flag || (m_in.ReadUe(&m_sps.frame_crop_left_offset) &&
                                          m_in.ReadUe(&m_sps.frame_crop_right_offset) &&
                                          m_in.ReadUe(&m_sps.frame_crop_top_offset) &&
                                          m_in.ReadUe(&m_sps.frame_crop_bottom_offset));
}

bool H264SpsReader::ReadVui() {
    bool present;
    if (!m_in.ReadFlag(&present)) return false;
    if (present) {
        int idc;
        if (!m_in.ReadBits(8, &idc)) return false;
        if (idc == kExtendedSar) {
            if (!m_in.ReadBits(16, &m_sps.sar_width) || !m_in.ReadBits(16, &m_sps.sar_height))
                return false;
        } else if (idc < int(std::size(kSampleAspectRatios))) {
            // For example, 14 gives 4:3.
            m_sps.sar_width = kSampleAspectRatios[idc].width;
            m_sps.sar_height = kSampleAspectRatios[idc].height;
        } else {
            // 17 to 254 have no ratio in the table. Giving up here leaves the rest of the VUI
            // unread.
            return false;
        }
    }
    bool overscan;
    // The overscan value is read only to get past it.
    if (!m_in.ReadFlag(&present) || (present && !m_in.ReadFlag(&overscan))) return false;
    if (!ReadVideoSignal()) return false;
    if (!m_in.ReadFlag(&present)) return false;
    if (present && (!m_in.ReadUe(&m_sps.chroma_sample_loc_type_top_field) ||
                    !m_in.ReadUe(&m_sps.chroma_sample_loc_type_bottom_field)))
        return false;

    if (!m_in.ReadFlag(&m_sps.timing_info_present_flag)) return false;
    if (m_sps.timing_info_present_flag) {
        int unitsHigh, unitsLow, scaleHigh, scaleLow;
        if (!m_in.ReadBits(16, &unitsHigh) || !m_in.ReadBits(16, &unitsLow) ||
            !m_in.ReadBits(16, &scaleHigh) || !m_in.ReadBits(16, &scaleLow) ||
            !m_in.ReadFlag(&m_sps.fixed_frame_rate_flag))
            return false;
        // The high half comes first: 1 and 0x86A0 give 100000. Casting before the shift keeps a
        // high half from 0x8000 on out of a sign bit.
        m_sps.num_units_in_tick = uint32_t(unitsHigh) << 16 | uint32_t(unitsLow);
        m_sps.time_scale = uint32_t(scaleHigh) << 16 | uint32_t(scaleLow);
    }

    if (!m_in.ReadFlag(&m_sps.nal_hrd_parameters_present_flag) ||
        (m_sps.nal_hrd_parameters_present_flag && !ReadHrd()) ||
        !m_in.ReadFlag(&m_sps.vcl_hrd_parameters_present_flag) ||
        (m_sps.vcl_hrd_parameters_present_flag && !ReadHrd()))
        return false;
    // One low delay flag serves both blocks, and it is there as soon as one of them is.
    const bool hrd = m_sps.nal_hrd_parameters_present_flag || m_sps.vcl_hrd_parameters_present_flag;
    if (hrd && !m_in.ReadFlag(&m_sps.low_delay_hrd_flag)) return false;

    return m_in.ReadFlag(&m_sps.pic_struct_present_flag) &&
           m_in.ReadFlag(&m_sps.bitstream_restriction_flag) &&
           (!m_sps.bitstream_restriction_flag || ReadBitstreamRestriction());
}

bool H264SpsReader::ReadVideoSignal() {
    if (!m_in.ReadFlag(&m_sps.video_signal_type_present_flag)) return false;
    // Having no description is no error, and the fields keep their initial values.
    if (!m_sps.video_signal_type_present_flag) return true;
    if (!m_in.ReadBits(3, &m_sps.video_format) || !m_in.ReadFlag(&m_sps.video_full_range_flag) ||
        !m_in.ReadFlag(&m_sps.colour_description_present_flag))
        return false;
    return !m_sps.colour_description_present_flag ||
           (m_in.ReadBits(8, &m_sps.colour_primaries) &&
            m_in.ReadBits(8, &m_sps.transfer_characteristics) &&
            m_in.ReadBits(8, &m_sps.matrix_coefficients));
}

// Clause E.1.2. Nothing of it is kept.
bool H264SpsReader::ReadHrd() {
    int count, ignored;
    if (!ReadUeUpTo(31, &count) || !m_in.ReadBits(8, &ignored)) return false;
    // The count is coded less 1, so 0 still means one entry. Stopping at `i < count` would leave
    // the reader inside the last one.
    for (int i = 0; i <= count; ++i) {
        bool constantRate;
        if (!m_in.ReadUe(&ignored) || !m_in.ReadUe(&ignored) || !m_in.ReadFlag(&constantRate))
            return false;
    }
    // Four lengths of 5 bits each.
    return m_in.ReadBits(20, &ignored);
}

bool H264SpsReader::ReadBitstreamRestriction() {
    bool flag;
    int ignored;
    if (!m_in.ReadFlag(&flag)) return false;  // motion_vectors_over_pic_boundaries_flag
    for (int i = 0; i < 4; ++i)               // bytes per picture, bits per block, vector lengths
        if (!m_in.ReadUe(&ignored)) return false;
    // Needs max_num_ref_frames from ReadPictureSize. The buffer must hold all reference frames and
    // all reordered ones: 4 reference frames with a buffering of 3 are refused.
    return m_in.ReadUe(&m_sps.max_num_reorder_frames) &&
           m_in.ReadUe(&m_sps.max_dec_frame_buffering) &&
           m_sps.max_dec_frame_buffering >= m_sps.max_num_ref_frames &&
           m_sps.max_num_reorder_frames <= m_sps.max_dec_frame_buffering;
}
