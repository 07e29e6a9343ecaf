#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "engine/framework/media_format.h"
#include "engine/video/h264_parser.h"
#include "engine/video/h265_parser.h"
#include "engine/video/media_side_info_receiver.h"

namespace AVE {

// Takes video frames apart: their NAL units, the picture size and the side information they carry.
// The parameter sets of one frame serve the next ones.
class CVideoFrameReader {
public:
    // The kind of the side information as a 32-bit big-endian number, then its data.
    std::function<void(std::span<const uint8_t>)> onSideInfo;
    // The size was read, from each sequence parameter set and each VP8 key frame.
    std::function<void(int width, int height)> onSize;

    void SetChannelIndex(int index);
    // Appends the units of a frame with start codes; they point into it. False: the frame is
    // broken.
    bool ReadUnits(int codec, std::span<const uint8_t> frame,
                   std::vector<std::span<const uint8_t>>* units);
    void ReadVp8Size(std::span<const uint8_t> frame);

    // Whether the frame can be decoded without parameter sets from elsewhere.
    static bool HasParamSets(int codec, std::span<const uint8_t> frame);

private:
    bool ReadH264(std::span<const uint8_t> frame, std::vector<std::span<const uint8_t>>* units);
    bool ReadH265(std::span<const uint8_t> frame, std::vector<std::span<const uint8_t>>* units);
    bool ReadH264Sps();
    bool ReadH265Sps();

    H264Parser m_h264;
    H265Parser m_h265;
    CMediaSideInfoReceiver m_sideInfo;
    std::vector<uint8_t> m_message;
    int m_channelIndex = 0;
};

}  // namespace AVE
