/*
 * Decides from a single NAL unit whether its stream's pictures are too large to decode. A unit
 * that is no sequence parameter set of the given codec gives false at once. Otherwise a fresh
 * parser reads it, and the size it codes, before any cropping, is held against the limits.
 */
#include "engine/codec/video/picture_limit.h"

#include "engine/video/h264_parser.h"
#include "engine/video/h265_parser.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr int kH264Sps = 7;
constexpr int kH265Sps = 33;
constexpr int64_t kMaxSide = 1 << 16;

bool IsRefused(int64_t width, int64_t height) {
    if (width < 1 || height < 1 || width > kMaxSide || height > kMaxSide) return true;
    constexpr int64_t kAlignment = 64;  // libavcodec counts whole lines of memory
    // The check of both sides above keeps this product far from overflow. 4096x2304 gives exactly
    // the limit and passes; 4097x2304 counts as 4160x2304 and is refused.
    return (width + kAlignment - 1) / kAlignment * kAlignment * height > kMaxDecodedPixels;
}

// False also for one that can't be read: the decoder tells of those itself.
template <class Parser, class Nalu, class Check>
bool CheckSps(std::span<const uint8_t> nalu, Check isRefused) {
    constexpr int kStartCode = 3;
    Parser parser;
    // The parser gets three bytes in front of the unit too, so the unit must lie right behind its
    // start code in the same buffer.
    parser.SetInput(nalu.data() - kStartCode, int64_t(nalu.size()) + kStartCode);
    Nalu header;
    int id;
    return parser.ReadNextNalu(&header) == NaluResult::Ok &&
           parser.ParseSps(&id) == NaluResult::Ok && isRefused(*parser.GetSps(id));
}

}  // namespace

bool AnnouncesRefusedSize(std::span<const uint8_t> nalu, bool h265) {
    if (h265)
        return H265NaluType(nalu) == kH265Sps &&
               CheckSps<H265Parser, H265Nalu>(nalu, [](const H265Sps& sps) {
                   return IsRefused(sps.pic_width_in_luma_samples, sps.pic_height_in_luma_samples);
               });
    return H264NaluType(nalu) == kH264Sps &&
           CheckSps<H264Parser, H264Nalu>(nalu, [](const H264Sps& sps) {
               // Interlaced streams count their height in units of two rows: 34 of them give 34 *
               // 16 * 2 = 1088 lines.
               const int fields = sps.frame_mbs_only_flag ? 1 : 2;
               return IsRefused((int64_t{sps.pic_width_in_mbs_minus1} + 1) * 16,
                                (int64_t{sps.pic_height_in_map_units_minus1} + 1) * 16 * fields);
           });
}

}  // namespace AVE
