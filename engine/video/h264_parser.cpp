/*
 * Splits a frame at its start codes, reads the header of each unit and keeps sequence parameter
 * sets by id. SetInput begins a walk and ReadNextNalu steps through it. That leaves the bit reader
 * behind the header, where ParseSps goes on, so ParseSps has to come before the next step.
 */
#include "engine/video/h264_parser.h"

#include <algorithm>
#include <cstring>

#include "engine/framework/log.h"
#include "engine/video/h264_sps_reader.h"

namespace AVE {

bool FindStartCode(const uint8_t* data, int64_t size, int64_t* offset, int* codeSize) {
    // memchr finds the last of the three bytes, many bytes at a time. Where it isn't the end of a
    // start code, the next one's zeros are yet to come.
    for (int64_t i = 2; i < size; i += 3) {
        const void* one = memchr(data + i, 1, size_t(size - i));
        if (!one) break;
        i = static_cast<const uint8_t*>(one) - data;
        if (data[i - 1] != 0 || data[i - 2] != 0) continue;
        const bool four = i > 2 && data[i - 3] == 0;
        *offset = i - (four ? 3 : 2);
        *codeSize = four ? 4 : 3;
        return true;
    }
    *offset = size < 3 ? 0 : size - 2;
    *codeSize = 0;
    return false;
}

bool CStartCodeUnits::Next(std::span<const uint8_t>* unit) {
    int64_t offset;
    int codeSize;
    if (HasTooMany() || !FindStartCode(m_rest.data(), int64_t(m_rest.size()), &offset, &codeSize))
        return false;
    ++m_units;
    // Units of 20 bytes end the walk at the 2082nd: the 2081 before it hold 41620 bytes, worth 81
    // units beyond the free 2000.
    if (HasTooMany()) {
        Log("[WARNING] video -- more than %d nalus in a frame\n", int(m_units - 1));
        return false;
    }
    m_rest = m_rest.subspan(size_t(offset + codeSize));
    // The next start code stays in m_rest for the next call to find. The last unit takes all the
    // rest, since the offset of a failed search would cut off its last bytes.
    const bool isLast = !FindStartCode(m_rest.data(), int64_t(m_rest.size()), &offset, &codeSize);
    *unit = m_rest.first(isLast ? m_rest.size() : size_t(offset));
    m_rest = m_rest.subspan(unit->size());
    m_unitBytes += unit->size();
    return true;
}

}  // namespace AVE

void H264Parser::SetInput(const uint8_t* data, int64_t size) {
    m_units = AVE::CStartCodeUnits({data, size_t(size)});
}

NaluResult H264Parser::ReadNextNalu(H264Nalu* nalu) {
    std::span<const uint8_t> unit;
    if (!m_units.Next(&unit))
        return m_units.HasTooMany() ? NaluResult::Invalid : NaluResult::EndOfStream;
    nalu->data = unit.data();
    nalu->size = int64_t(unit.size());
    if (!m_reader.Init(nalu->data, nalu->size)) return NaluResult::Empty;

    int forbidden;
    if (!m_reader.ReadBits(1, &forbidden) || forbidden ||
        !m_reader.ReadBits(2, &nalu->nal_ref_idc) || !m_reader.ReadBits(5, &nalu->nal_unit_type))
        return NaluResult::Invalid;
    return NaluResult::Ok;
}

NaluResult H264Parser::ParseSps(int* id) {
    *id = -1;
    H264Sps sps;
    const bool ok = H264SpsReader(m_reader, sps).Read(id);
    if (!ok) return NaluResult::Invalid;
    // A set with a known id is overwritten in place: a pointer from GetSps stays valid, but shows
    // the new values.
    m_sps[*id] = sps;
    return NaluResult::Ok;
}

const H264Sps* H264Parser::GetSps(int id) const {
    const auto it = m_sps.find(id);
    if (it != m_sps.end()) return &it->second;
    AVE::Log("Requested a nonexistent SPS id %d \n", id);
    return nullptr;
}

std::optional<VisibleRect> H264Parser::GetVisibleRect(const H264Sps& sps) {
    // These bounds keep the products below within an int: 0x7FFFFFF * 16 and 0x3FFFFFF * 32 both
    // just fit.
    const int maxMapUnits = sps.frame_mbs_only_flag ? 0x7FFFFFF : 0x3FFFFFF;
    if (sps.pic_width_in_mbs_minus1 > 0x7FFFFFE ||
        sps.pic_height_in_map_units_minus1 >= maxMapUnits) {
        AVE::Log("Coded size is too large.\n");
        return std::nullopt;
    }
    const int fields = sps.frame_mbs_only_flag ? 1 : 2;
    const int width = (sps.pic_width_in_mbs_minus1 + 1) * 16;
    const int height = (sps.pic_height_in_map_units_minus1 + 1) * 16 * fields;
    if (!sps.frame_cropping_flag) return VisibleRect{0, 0, width, height};

    // Cropping counts in chroma samples, and twice as many lines where fields are possible. For
    // 4:2:0 with frames only, 1088 lines and a bottom offset of 4 give 1088 - 8 = 1080.
    const bool chroma = sps.ChromaArrayType != 0;
    const int unitX = chroma && sps.chroma_format_idc < 3 ? 2 : 1;
    const int unitY = (chroma && sps.chroma_format_idc < 2 ? 2 : 1) * fields;
    // Dividing the size, not multiplying the offsets, keeps a huge offset from overflowing.
    if (std::max(sps.frame_crop_left_offset, sps.frame_crop_right_offset) > width / unitX ||
        std::max(sps.frame_crop_top_offset, sps.frame_crop_bottom_offset) > height / unitY) {
        AVE::Log("Frame cropping exceeds coded size.\n");
        return std::nullopt;
    }
    const int left = sps.frame_crop_left_offset * unitX;
    const int right = sps.frame_crop_right_offset * unitX;
    const int top = sps.frame_crop_top_offset * unitY;
    const int bottom = sps.frame_crop_bottom_offset * unitY;
    if (right >= width - left || bottom >= height - top) {
        AVE::Log("Frame cropping excludes entire frame.\n");
        return std::nullopt;
    }
    return VisibleRect{left, top, width - left - right, height - top - bottom};
}
