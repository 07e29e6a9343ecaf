/*
 * Reads parameter sets ahead of the decoder and refuses those that are unreadable, too large or
 * unsound. Each accepted H.264 sequence set leaves flags that decide how later picture sets are
 * checked, so units must come in stream order. The H.265 checks keep no state.
 */
#include "engine/codec/video/parameter_set_guard.h"

#include <optional>

#include "engine/codec/video/picture_limit.h"
#include "engine/video/h264_parser.h"
#include "engine/video/h264_pps_reader.h"
#include "engine/video/h265_hrd_reader.h"
#include "engine/video/h265_parser.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

// Checked before the sizes are multiplied, which keeps the product far within 64 bits.
constexpr int64_t kMaxSide = 1 << 16;

bool IsRefusedSize(int64_t width, int64_t height) {
    if (width < 1 || height < 1 || width > kMaxSide || height > kMaxSide) return true;
    constexpr int64_t kAlignment = 64;  // libavcodec counts whole lines of memory
    // A width of 1921 counts as 1984, while 1920 stays as it is.
    return (width + kAlignment - 1) / kAlignment * kAlignment * height > kMaxDecodedPixels;
}

// The set that the unit holds, or none when it can't be read.
template <class Sps, class Parser, class Nalu>
std::optional<Sps> ReadSps(std::span<const uint8_t> nalu) {
    constexpr int kStartCode = 3;
    Parser parser;
    // Steps back to the start code, so the 3 bytes before the unit must be readable memory.
    parser.SetInput(nalu.data() - kStartCode, int64_t(nalu.size()) + kStartCode);
    Nalu header;
    int id;
    if (parser.ReadNextNalu(&header) != NaluResult::Ok || parser.ParseSps(&id) != NaluResult::Ok)
        return std::nullopt;
    // A copy, since the parser that holds the set ends here.
    return *parser.GetSps(id);
}

bool IsH265SpsRefused(std::span<const uint8_t> nalu) {
    const auto sps = ReadSps<H265Sps, H265Parser, H265Nalu>(nalu);
    return !sps || IsRefusedSize(sps->pic_width_in_luma_samples, sps->pic_height_in_luma_samples) ||
           !H265HrdReader(nalu).IsSpsSound();
}

}  // namespace

bool ParameterSetGuard::IsRefused(std::span<const uint8_t> nalu, bool h265) {
    if (!h265) {
        if (H264NaluType(nalu) == kH264NaluSps) return IsH264SpsRefused(nalu);
        return H264NaluType(nalu) == kH264NaluPps && IsH264PpsRefused(nalu);
    }
    // The layer's number spans the last bit of the first byte and the upper five of the second:
    // 0x42 0x01 is layer 0, 0x42 0x09 is layer 1.
    const bool isOfOtherLayer = nalu.size() > 1 && ((nalu[0] & 1) || nalu[1] >> 3);
    if (isOfOtherLayer) return false;  // the decoder leaves them out
    if (H265NaluType(nalu) == kH265NaluSps) return IsH265SpsRefused(nalu);
    return H265NaluType(nalu) == kH265NaluVps && !H265HrdReader(nalu).IsVpsSound();
}

bool ParameterSetGuard::NeedsNewDecoder(std::span<const uint8_t> frame) const {
    if (!m_has444) return false;
    CStartCodeUnits units(frame);
    for (std::span<const uint8_t> nalu; units.Next(&nalu);) {
        if (nalu.empty() || H264NaluType(nalu) != kH264NaluSps) continue;
        const auto sps = ReadSps<H264Sps, H264Parser, H264Nalu>(nalu);
        // The first sequence set decides; one that can't be read asks for no new decoder.
        return sps && sps->chroma_format_idc != 3;
    }
    return false;
}

bool ParameterSetGuard::IsH264SpsRefused(std::span<const uint8_t> nalu) {
    // Where reading fails, the decoder tries again with the emulation-prevention bytes left in. No
    // encoder needs one before the picture's size, and so both readings are the same up to there.
    size_t end = 2;
    while (end < nalu.size() && (nalu[end] > 3 || nalu[end - 1] != 0 || nalu[end - 2] != 0)) ++end;
    // For 67 64 00 00 03 in hex, the loop stops at the 03 and only the first 2 bytes are read.
    const auto sps =
        ReadSps<H264Sps, H264Parser, H264Nalu>(end < nalu.size() ? nalu.first(end - 2) : nalu);
    if (!sps) return true;
    // Without frame_mbs_only_flag a map unit covers two rows of macroblocks: a stored 33 gives 34
    // * 16 * 2 = 1088 lines.
    const int fields = sps->frame_mbs_only_flag ? 1 : 2;
    if (IsRefusedSize((int64_t{sps->pic_width_in_mbs_minus1} + 1) * 16,
                      (int64_t{sps->pic_height_in_map_units_minus1} + 1) * 16 * fields))
        return true;
    // Reached only by accepted sets, and never cleared again.
    m_mayPpsHaveScaling |= MayPpsHaveScaling(*sps);
    m_has444 |= sps->chroma_format_idc == 3;
    return false;
}

bool ParameterSetGuard::IsH264PpsRefused(std::span<const uint8_t> nalu) const {
    // Until a sequence allows scaling lists, picture sets pass unread.
    return m_mayPpsHaveScaling && !HasSoundScaling(nalu, m_has444);
}

}  // namespace AVE
