/*
 * Collects side information as length-prefixed NAL units and brings each into the form of the
 * record's codec when it is written. SendMediaSideInfo fills the queue once SetMediaSideFlags has
 * started the sender. InsertIntoFrame then empties it into a video frame, or OnTick sends each
 * message as its own frame, while SendSingleFrame supplies small key frames. Both ways of emptying
 * the queue go through Convert and build their bytes in m_inserted, so that buffer changes with
 * each use.
 */
#include "engine/video/media_side_info_sender.h"

#include <algorithm>
#include <array>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr int64_t kSingleFrameIntervalMs = 2000;
// This limit is tested while the emulation-prevention bytes are still in the payload; the one for
// H.265 is tested before they are put in.
constexpr size_t kMaxInternalToH264 = 1024;
constexpr size_t kMaxInternalToH265 = 512;

// SPS, PPS and one slice of an H.264 picture of 16 x 16.
constexpr std::array<uint8_t, 44> kCarrierFrame = {
    0x00, 0x00, 0x00, 0x0C, 0x67, 0x4D, 0x40, 0x33, 0x8C, 0x8D, 0x4E, 0x40, 0x3C, 0x22, 0x11,
    0xA8, 0x00, 0x00, 0x00, 0x04, 0x68, 0xEE, 0x3C, 0x80, 0x00, 0x00, 0x00, 0x10, 0x65, 0xB8,
    0x00, 0x04, 0x00, 0x00, 0x09, 0xFF, 0xFE, 0xDE, 0x23, 0xC0, 0xA6, 0x1E, 0x49, 0x80};

// A range test: it relies on the codec numbers between these two all being forms of H.264.
bool IsH264(int codec) {
    return codec >= kCodecH264 && codec <= kCodecH264LayeredLength;
}
bool IsH265(int codec) {
    return codec == kCodecH265 || codec == kCodecH265Length;
}

void AppendNalu(std::vector<uint8_t>* out, std::initializer_list<uint8_t> header,
                std::span<const uint8_t> rest) {
    const size_t at = out->size();
    out->resize(at + 4);
    // The length counts header and rest but not itself: a 2-byte header with 10 more bytes gives
    // 12, and out grows by 16.
    WriteU32(&(*out)[at], uint32_t(header.size() + rest.size()));
    out->insert(out->end(), header);
    out->insert(out->end(), rest.begin(), rest.end());
}

void AppendSei265(std::vector<uint8_t>* out, std::span<const uint8_t> payload, int payloadType) {
    const size_t at = out->size();
    // An SEI size field takes one extra byte for each full 255 bytes of payload, and 16 bytes
    // cover the length, headers and ending. A payload of 600 bytes thus gets 600 + 2 + 16 = 618.
    int size = int(payload.size() + payload.size() / 255 + 16);
    out->resize(at + size);
    CMediaSideInfo::BuildSeiNalu(payload.data(), int(payload.size()), payloadType, true,
                                 &(*out)[at], &size);
    // Gives back the unused room. When the unit could not be built, size is 0 and out is as long
    // as before.
    out->resize(at + size);
}

// The internal kind is an SEI message in H.265 and a custom unit in H.264.
bool ToH264(std::span<const uint8_t> nalu, std::vector<uint8_t>* out) {
    if (nalu.size() < 3) return false;
    if (nalu[2] != kSeiInternal) {
        // The H.265 header has 2 bytes and the H.264 one has 1, so only the header is exchanged.
        // The message behind it stays as it is, emulation prevention included.
        AppendNalu(out, {kH264NaluSei}, nalu.subspan(2));
        return true;
    }
    CMediaSideInfo::Message message;
    if (!CMediaSideInfo::ParseSeiPayload(nalu, true, &message) ||
        message.payload.size() > kMaxInternalToH264)
        return false;
    const auto payload = CMediaSideInfo::RemoveEmulationPrevention(message.payload);
    const size_t at = out->size();
    // The 9 bytes are the length (4), the unit header (1) and the kind (4), the layout that
    // CustomToH265 takes apart.
    int size = int(payload.size()) + 9;
    out->resize(at + size);
    // On failure out keeps the added room, so the caller has to cut it back or clear it.
    return CMediaSideInfo::BuildCustomNalu(payload.data(), int(payload.size()), kSideInfoInternal,
                                           &(*out)[at], &size) == 0;
}

bool InternalToH265(std::span<const uint8_t> payload, std::vector<uint8_t>* out) {
    if (payload.size() > kMaxInternalToH265) return false;
    // The vector made here lives until the call ends, which is long enough because AppendSei265
    // copies the bytes into out.
    AppendSei265(out, CMediaSideInfo::InsertEmulationPrevention(payload), kSeiInternal);
    return true;
}

bool SeiToH265(std::span<const uint8_t> nalu, std::vector<uint8_t>* out) {
    if (nalu.size() < 2) return false;
    if (nalu[1] != kSeiInternal) {
        // The H.265 unit type stands one bit up in the first header byte, so 39 becomes 78. The
        // second byte, 1, means layer 0 and the lowest temporal level.
        AppendNalu(out, {kH265NaluPrefixSei << 1, 1}, nalu.subspan(1));
        return true;
    }
    CMediaSideInfo::Message message;
    return CMediaSideInfo::ParseSeiPayload(nalu, false, &message) &&
           InternalToH265(message.payload, out);
}

bool CustomToH265(std::span<const uint8_t> nalu, std::vector<uint8_t>* out) {
    // One header byte and four of kind must be there. A unit of exactly 5 bytes is accepted and
    // has an empty payload.
    if (nalu.size() < 5) return false;
    const auto payload = nalu.subspan(5);
    switch (ReadU32(&nalu[1])) {
        case kSideInfoInternal:
            return InternalToH265(payload, out);
        case kSideInfoUser:
            AppendSei265(out, payload, kSeiUser);
            return true;
        default:
            return false;
    }
}

}  // namespace

bool CMediaSideInfoSender::Convert(const Item& item, bool h265, std::vector<uint8_t>* out) {
    // Skips the length field. SendMediaSideInfo takes nothing below 5 bytes, so at least one byte
    // is left for the type to be read from.
    const auto nalu = std::span(item.nalu).subspan(4);
    if (!h265 && IsH265(item.codec)) return ToH264(nalu, out);
    if (h265 && IsH264(item.codec)) {
        switch (H264NaluType(nalu)) {
            case kH264NaluSei:
                return SeiToH265(nalu, out);
            case kH264NaluCustom:
                return CustomToH265(nalu, out);
            default:
                return false;
        }
    }
    out->insert(out->end(), item.nalu.begin(), item.nalu.end());
    return true;
}

void CMediaSideInfoSender::SetMediaSideFlags(bool started, bool audioOnly, int mediaInfoType,
                                             int sendType) {
    if (mediaInfoType < 0 || mediaInfoType > 2) {
        LogWithLevel(1,
                     "[WARNNING] SideInfo -- SetMediaSideFlags invalid nMediaInfoType:%d, modify "
                     "to SEI_VUMO_DEFINED.\n",
                     mediaInfoType);
    }
    if (sendType < 0 || sendType > 1) {
        LogWithLevel(1,
                     "[WARNNING] SideInfo -- SetMediaSideFlags invalid nSeiSendType:%d, modify to "
                     "SEI_SEND_IN_VIDEO_FRAME.\n",
                     sendType);
        sendType = kInVideoFrame;
    }
    // Runs after the range check so that it also sees a corrected value: a sendType of 7 in an
    // audio-only record first becomes 1 and then 0.
    if (sendType == kInVideoFrame && audioOnly) {
        LogWithLevel(1,
                     "[WARNNING] SideInfo -- SetMediaSideFlags invalid nSeiSendType:%d in audio "
                     "only mode, modify to SEI_SEND_SINGLE_FRAME.\n",
                     sendType);
        sendType = kSingleFrame;
    }
    m_started = started;
    m_sendType = sendType;
    // A new record counts its time from 0 and has no video format yet.
    m_lastSingleFrameMs.reset();
}

void CMediaSideInfoSender::SendMediaSideInfo(const uint8_t* data, int length, int codec) {
    if (!m_started) {
        if (m_refusedCount++ % 200 == 0)
            LogError("[ERROR] SideInfo -- SendMediaSideInfo sender not start, channel index:%d.\n",
                     m_channelIndex);
        return;
    }
    // Counted before the checks below, so that input minus insert in the statistics gives the
    // messages that were too short or met a full queue. Refused calls are counted apart.
    ++m_inputCount;
    if (length < 5) return;
    if (m_queue.size() >= kQueueLimit) {
        Log("[INFO] SideInfo -- drop side info, channel index:%d.\n", m_channelIndex);
        return;
    }
    ++m_insertCount;
    // The item owns a copy, so the caller's buffer may go after the call. For 24 bytes given, the
    // first 4 are overwritten with 20.
    Item& item = m_queue.emplace_back(Item{{data, data + length}, codec});
    WriteU32(item.nalu.data(), uint32_t(length - 4));
}

MediaFrame& CMediaSideInfoSender::InsertIntoFrame(MediaFrame& frame, bool h265) {
    // In single-frame mode the queue is left as it is for OnTick.
    if (m_queue.empty() || m_sendType == kSingleFrame) return frame;
    m_inserted.clear();
    for (const Item& item : m_queue) {
        const size_t before = m_inserted.size();
        if (Convert(item, h265, &m_inserted))
            ++m_sendCount;
        else
            m_inserted.resize(before);
    }
    m_queue.clear();
    if (m_inserted.empty()) return frame;

    const auto payload = frame.Payload();
    // In a key frame the messages go behind the parameter sets, in other frames to the very front.
    // With 1000 bytes of payload, 40 of sets and 60 inserted, the result is 40 + 60 + 960 = 1060
    // bytes.
    int sets = 0;
    if (frame.flags & kFrameKey)
        sets = h265 ? GetH265ParamSetsLength(payload.data(), int(payload.size()))
                    : GetH264ParamSetsLength(payload.data(), int(payload.size()));
    static_cast<MediaFrameHeader&>(m_workFrame) = frame;
    m_workFrame.format = frame.format;
    m_workFrame.sideTable = frame.sideTable;
    uint8_t* out = m_workFrame.AllocOwnBuffer(int32_t(payload.size() + m_inserted.size()));
    out = std::copy_n(payload.begin(), sets, out);
    out = std::copy(m_inserted.begin(), m_inserted.end(), out);
    std::copy(payload.begin() + sets, payload.end(), out);
    return m_workFrame;
}

void CMediaSideInfoSender::SendSingleFrame(int64_t timeStamp, const DataDelegate& data,
                                           const FormatDelegate& format) {
    const int64_t ms = timeStamp / kMs;
    // Exactly 2000 ms is still too early, and so is a time stamp that runs backwards. The empty
    // value marks the first frame of a record, which passes at once and is preceded by the format.
    if (m_lastSingleFrameMs && ms - *m_lastSingleFrameMs <= kSingleFrameIntervalMs) return;
    if (!m_lastSingleFrameMs && format) {
        MediaFormat carrier;
        carrier.SetVideo(kCodecH264Length, 16, 16);
        format(carrier);
    }
    m_lastSingleFrameMs = ms;

    // The frame points to this local copy, so the bytes are gone once the function returns; the
    // delegate must finish with them or copy them.
    auto payload = kCarrierFrame;
    MediaFrame frame;
    frame.dts = frame.pts = timeStamp;
    frame.flags = kFrameTimed | kFrameFromSource | kFrameKey | kFrameSideInfo;
    frame.planes[0].data = payload.data();
    frame.planes[0].length = int32_t(payload.size());
    if (data) data(frame);
}

void CMediaSideInfoSender::OnTick(int64_t timeStamp, bool h265, const DataDelegate& first,
                                  const DataDelegate& second) {
    while (!m_queue.empty()) {
        m_inserted.clear();
        const bool usable = Convert(m_queue.front(), h265, &m_inserted);
        // The converted bytes are in m_inserted by now, so the item can go before the delegates
        // run. The next round overwrites them, and a delegate may not keep the pointer.
        m_queue.pop_front();
        if (!usable) continue;

        // Counts messages, not deliveries: two delegates still add 1.
        ++m_sendCount;
        MediaFrame frame;
        frame.dts = frame.pts = timeStamp;
        frame.flags = kFrameTimed | kFrameFromSource | kFrameSideInfo;
        frame.planes[0].data = m_inserted.data();
        frame.planes[0].length = int32_t(m_inserted.size());
        if (first) first(frame);
        if (second) second(frame);
    }
}

void CMediaSideInfoSender::PrintStats() const {
    if (m_inputCount)
        Log("[INFO] SideInfo -- SendMediaSideInfo input(timming):%d insert:%d send:%d channel "
            "index:%d\n",
            int(m_inputCount), int(m_insertCount), int(m_sendCount), m_channelIndex);
}

}  // namespace AVE
