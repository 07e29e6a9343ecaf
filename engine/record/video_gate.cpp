/*
 * Decides frame by frame whether video enters a record, and keeps the codec, size and decoder
 * configuration that containers ask for. Accept notes the size, then lets BeginsStream judge the
 * frame while nothing has been accepted or when the codec differs. Afterwards frames pass freely,
 * and key or configuration frames refresh the parameter sets. Track returns a copy of this state,
 * with gaps filled from the announced format. The H.264 configuration is held by reference, so it
 * must outlive the gate.
 */
#include "engine/record/video_gate.h"

#include <cstdio>
#include <string>

#include "engine/framework/log.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr size_t kShownBytes = 40;

// Both H.264 forms are recorded alike.
int RecordCodec(int codec) {
    return codec == kCodecH264LayeredLength ? kCodecH264Length : codec;
}

std::string FirstBytes(std::span<const uint8_t> payload) {
    std::string text;
    // Payloads of 40 bytes or fewer give an empty text.
    if (payload.size() <= kShownBytes) return text;
    for (uint8_t byte : payload.first(kShownBytes)) {
        char hex[4];
        snprintf(hex, sizeof(hex), " %02x", byte);
        text += hex;
    }
    return text;
}

// Parameter sets, and a picture behind them.
bool HasH264ParamSets(std::span<const uint8_t> frame) {
    bool sps = false, pps = false;
    for (std::span<const uint8_t> nalu : NalUnits(frame)) {
        // Tested before the flags are set, so another unit must follow both sets: SPS, PPS, IDR is
        // true at the third unit, IDR, SPS, PPS is false.
        if (!IsH264ParameterSet(nalu) && sps && pps) return true;
        sps |= H264NaluType(nalu) == kH264NaluSps;
        pps |= H264NaluType(nalu) == kH264NaluPps;
    }
    if (sps && pps) Log("[WARNING] Muxer -- idr frame sps pps at end\n");
    return false;
}

}  // namespace

bool CVideoGate::Accept(const MediaFrame& frame) {
    const int codec = RecordCodec(frame.format.codec);
    // This comes before the judgement, so sizes of refused frames count too.
    if (!m_track.arrived || frame.flags & kFrameFormat) NoteSize(frame.format);
    // The track keeps its old codec until a frame of the new one is accepted, so frames of the new
    // codec are judged until then.
    if (!m_track.arrived || codec != m_track.codec) {
        if (!BeginsStream(frame, codec)) return false;
        if (m_track.arrived)
            Log("[Info] Muxer -- %d video format change %d to %d\n", m_instance, m_track.codec,
                codec);
        m_track.arrived = true;
        m_track.codec = codec;
    } else if (frame.flags & (kFrameKey | kFrameConfig)) {
        if (codec == kCodecH264Length) m_avc.Update(frame.Payload());
        if (codec == kCodecH265Length) m_hevc.Update(frame.Payload());
    }
    return true;
}

bool CVideoGate::BeginsStream(const MediaFrame& frame, int codec) {
    const std::span<const uint8_t> payload = frame.Payload();
    if (!(frame.flags & kFrameKey) || payload.empty()) {
        // Logs the 1st, 51st and 101st refusal, and so on.
        if (m_discarded++ % 50 == 0)
            Log("[Info] Muxer -- discard %u no IDR frame [%p]\n", m_discarded,
                static_cast<const void*>(this));
        return false;
    }
    if (codec == kCodecVp8) return (payload[0] & 1) == 0;  // 1: an inter frame all the same

    // Stays false for codecs not named below, which therefore cannot open the gate.
    bool complete = false;
    if (codec == kCodecH265Length) {
        complete = m_hevc.Update(payload) != CHevcConfig::Result::Incomplete;
    } else if (codec == kCodecH264Length && HasH264ParamSets(payload)) {
        m_avc.Update(payload);
        complete = true;
    }
    if (!complete)
        Log("[Info] Muxer -- %d discard key frame [%s]\n", m_instance, FirstBytes(payload).c_str());
    return complete;
}

void CVideoGate::NoteSize(const MediaFormat& format) {
    if (format.width > 0 && format.height > 0) {
        m_track.width = format.width;
        m_track.height = format.height;
    }
    const int width = m_track.width, height = m_track.height;
    if (width == m_largestWidth && height == m_largestHeight) return;
    ++m_sizeChanges;
    // Compared by area, in 64 bits against overflow: 720x1280 does not replace 1280x720, as both
    // have 921600 pixels.
    if (int64_t{width} * height > int64_t{m_largestWidth} * m_largestHeight) {
        m_largestWidth = width;
        m_largestHeight = height;
    }
}

VideoTrack CVideoGate::Track(const MediaFormat& announced) const {
    VideoTrack track = m_track;
    if (!track.arrived) {
        const int codec = RecordCodec(announced.codec);
        const bool known = codec == kCodecH265Length || codec == kCodecVp8;
        track.codec = known ? codec : int(kCodecH264Length);
        if (track.width == 0) track.width = announced.width;
        if (track.height == 0) track.height = announced.height;
    }
    // One missing side replaces both: 1280x0 becomes 640x360.
    if (track.width <= 0 || track.height <= 0) {
        track.width = 640;
        track.height = 360;
    }
    if (track.codec == kCodecH264Length) track.config = m_avc.Record();
    if (track.codec == kCodecH265Length) track.config = m_hevc.Record();
    return track;
}

}  // namespace AVE
