/*
 * Splits a video frame into spans of its NAL units and tells listeners what it meets on the way.
 * ReadUnits picks the H.264 or H.265 loop, which lets a parser cut the next unit, reads the size
 * from sequence parameter sets, offers side information to m_sideInfo and then appends the unit. A
 * unit that cannot be read ends the loop with false, but the units before it stay in the list and
 * their callbacks have already run. ReadVp8Size and HasParamSets use neither parser.
 */
#include "engine/record/video_frame_reader.h"

#include "engine/framework/log.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr int kH264Slice = 1;
constexpr int kH264LastStandardType = 23;

bool IsH265(int codec) {
    return codec == kCodecH265 || codec == kCodecH265Length;
}

}  // namespace

void CVideoFrameReader::SetChannelIndex(int index) {
    m_channelIndex = index;
    m_sideInfo.SetChannelIndex(index);
}

bool CVideoFrameReader::ReadUnits(int codec, std::span<const uint8_t> frame,
                                  std::vector<std::span<const uint8_t>>* units) {
    // Each codec that is not H.265 goes to the H.264 reader, so callers must keep VP8 away.
    return IsH265(codec) ? ReadH265(frame, units) : ReadH264(frame, units);
}

bool CVideoFrameReader::ReadH264(std::span<const uint8_t> frame,
                                 std::vector<std::span<const uint8_t>>* units) {
    m_h264.SetInput(frame.data(), int64_t(frame.size()));
    for (;;) {
        H264Nalu nalu;
        const NaluResult result = m_h264.ReadNextNalu(&nalu);
        if (result == NaluResult::EndOfStream) return true;
        if (result == NaluResult::Empty) continue;
        if (result != NaluResult::Ok) return false;

        const std::span unit(nalu.data, size_t(nalu.size));
        // One byte is the NAL header alone: such a slice has no picture data.
        if (nalu.nal_unit_type == kH264Slice && nalu.size <= 1) return false;
        if (nalu.nal_unit_type == kH264NaluSps && !ReadH264Sps()) return false;
        // Types 24 to 31 are offered to the receiver just as SEI is. ParseSei stands before the
        // test of onSideInfo, so the receiver gets the unit even when nobody listens.
        if ((nalu.nal_unit_type == kH264NaluSei || nalu.nal_unit_type > kH264LastStandardType) &&
            m_sideInfo.ParseSei(unit, &m_message) && onSideInfo)
            onSideInfo(m_message);
        units->push_back(unit);
    }
}

bool CVideoFrameReader::ReadH264Sps() {
    int id;
    if (m_h264.ParseSps(&id) != NaluResult::Ok) return false;
    const auto rect = H264Parser::GetVisibleRect(*m_h264.GetSps(id));
    // The visible rectangle leaves out cropped rows: 1088 coded with 8 cropped give 1080. Without
    // a rectangle the frame counts as broken.
    if (rect && onSize) onSize(rect->width, rect->height);
    return rect.has_value();
}

bool CVideoFrameReader::ReadH265(std::span<const uint8_t> frame,
                                 std::vector<std::span<const uint8_t>>* units) {
    m_h265.SetInput(frame.data(), int64_t(frame.size()));
    for (;;) {
        H265Nalu nalu;
        const NaluResult result = m_h265.ReadNextNalu(&nalu);
        if (result == NaluResult::EndOfStream) return true;
        if (result == NaluResult::Empty) continue;
        if (result != NaluResult::Ok) {
            LogError("[ERROR] CRtpParser -- chnIdx:%d Failed to parse H.265 stream \n",
                     m_channelIndex);
            return false;
        }
        const std::span unit(nalu.data, size_t(nalu.size));
        if (nalu.nal_unit_type == kH265NaluSps && !ReadH265Sps()) return false;
        if (nalu.nal_unit_type == kH265NaluPrefixSei &&
            m_sideInfo.ParseSeiFiltered(unit, true, &m_message) && onSideInfo)
            onSideInfo(m_message);
        units->push_back(unit);
    }
}

bool CVideoFrameReader::ReadH265Sps() {
    int id;
    const NaluResult result = m_h265.ParseSps(&id);
    if (result != NaluResult::Ok) {
        LogError(result == NaluResult::Unsupported
                     ? "[ERROR] vdec -- chnIdx:%d Unsupported SPS \n"
                     : "[ERROR] vdec -- chnIdx:%d Could not parse SPS \n",
                 m_channelIndex);
        return false;
    }
    const H265Sps& sps = *m_h265.GetSps(id);
    if (onSize) onSize(sps.pic_width_in_luma_samples, sps.pic_height_in_luma_samples);
    return true;
}

// After the start code 9D 01 2A come 14 bits each of width and height, little-endian.
void CVideoFrameReader::ReadVp8Size(std::span<const uint8_t> frame) {
    // Three bytes of frame tag, three of start code and four of size make ten. Inter frames have
    // no start code and end here, without a call of onSize.
    if (frame.size() < 10 || frame[3] != 0x9D || frame[4] != 0x01 || frame[5] != 0x2A) return;
    // The mask drops the two upper bits, which hold a scale: bytes 80 42 make 0x4280, and 0x0280
    // is left, a width of 640.
    const int width = (frame[6] | frame[7] << 8) & 0x3FFF;
    const int height = (frame[8] | frame[9] << 8) & 0x3FFF;
    if (onSize) onSize(width, height);
}

bool CVideoFrameReader::HasParamSets(int codec, std::span<const uint8_t> frame) {
    CStartCodeUnits units(frame);
    std::span<const uint8_t> unit;
    // H.264 has no such set, so it counts as found from the start.
    bool vps = !IsH265(codec);
    bool sps = false;
    bool pps = false;
    while (!(vps && sps && pps) && units.Next(&unit)) {
        if (unit.empty()) continue;
        const int type = IsH265(codec) ? H265NaluType(unit) : H264NaluType(unit);
        if (IsH265(codec)) {
            vps |= type == kH265NaluVps;
            sps |= type == kH265NaluSps;
            pps |= type == kH265NaluPps;
            if (type < kH265NaluVps) return false;  // the picture: the sets stand before it
        } else {
            sps |= type == kH264NaluSps;
            pps |= type == kH264NaluPps;
            if (type >= kH264Slice && type <= 5) return false;
        }
    }
    // True also when the sets were found and no picture follows them.
    return vps && sps && pps;
}

}  // namespace AVE
