/*
 * Turns a recorder's input into frames without start codes. The format decides the path: I420
 * opens an encoder and each picture goes through it, while H.264 only has its start codes replaced
 * by lengths. Both paths end in Send, which adds side information to key frames. Setters only
 * store values under the mutex, and the feeding thread copies them out before it uses them. The
 * encoder itself belongs to that thread and is touched without the lock.
 */
#include "engine/codec/video/video_enc_proxy.h"

#include <algorithm>
#include <chrono>

#include "engine/framework/log.h"
#include "engine/video/h264_parser.h"
#include "engine/video/media_side_info.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr size_t kMaxSideInfoText = 2048;

int32_t OutputCodec(int encoderType) {
    switch (encoderType) {
        case VideoEncoder::kOpenH264:
            return kCodecH264LayeredLength;
        case VideoEncoder::kX265:
            return kCodecH265Length;
        case VideoEncoder::kVp8:
            return kCodecVp8;
        default:
            return kCodecH264Length;
    }
}

}  // namespace

ModulePin CVideoEncProxy::GetInputPin(int /*index*/) {
    return {.data = Bind(this, &CVideoEncProxy::OnFrame),
            .format = Bind(this, &CVideoEncProxy::OnFormat),
            .command = Bind(this, &CVideoEncProxy::OnCommand)};
}

int CVideoEncProxy::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

int CVideoEncProxy::Uninit() {
    // Comes before the lock below, because CloseEncoder takes the same mutex. Bitrate, frame rate
    // and key-frame interval keep their values for the next use; rate control and type go back to
    // their defaults.
    CloseEncoder();
    m_sideInfo = nullptr;
    std::lock_guard lock(m_mutex);
    m_params.rateControl = RateControl::kAverageBitrate;
    m_type = VideoEncoder::kX264;
    return 0;
}

int CVideoEncProxy::SetBitrate(int bitrate) {
    std::lock_guard lock(m_mutex);
    // A request for 20000 becomes 48000 and still returns 0.
    m_params.bitrate = std::clamp(bitrate, kMinBitrate, kMaxBitrate);
    return 0;
}

int CVideoEncProxy::SetFps(int fps) {
    std::lock_guard lock(m_mutex);
    m_params.fps = std::max(fps, 1);
    return 0;
}

int CVideoEncProxy::SetKeyFrameInterval(int seconds) {
    if (seconds != 1 && seconds != 2) return -1;
    std::lock_guard lock(m_mutex);
    m_params.keyFrameSeconds = seconds;
    return 0;
}

int CVideoEncProxy::SetRateControl(RateControl mode, int quality) {
    std::lock_guard lock(m_mutex);
    m_params.rateControl = mode;
    m_params.quality = quality;
    return 0;
}

int CVideoEncProxy::SetEncoderType(int type) {
    std::lock_guard lock(m_mutex);
    // The type can't change from the moment OnFormat takes it until the encoder is closed.
    if (m_running || type < VideoEncoder::kX264 || type > VideoEncoder::kVp8) return -1;
    m_type = type;
    return 0;
}

void CVideoEncProxy::CloseEncoder() {
    // The encoder goes first and the flag after it, so SetEncoderType refuses until it is really
    // gone.
    m_encoder.reset();
    std::lock_guard lock(m_mutex);
    m_running = false;
}

int CVideoEncProxy::OnFormat(const MediaFormat& format) {
    if (format.kind != MediaFormat::kVideo) return 0;
    m_inputCodec = format.codec;
    MediaFormat output;
    if (format.codec != kPictureI420) {
        output.SetVideo(kCodecH264Length, format.width, format.height);
        return m_output.Send(output);
    }
    VideoEncodeParams params;
    {
        std::lock_guard lock(m_mutex);
        params = m_params;
        m_encoderType = m_type;
        // Set under the same lock that reads the type, so no setter can slip in between and change
        // a type already taken.
        m_running = true;
    }
    m_encoder = VideoEncoder::Create(m_encoderType);
    Log("[INFO] venc -- create encoder:%d\n", m_encoderType);
    if (m_encoder->Open(format, params) != 0) {
        CloseEncoder();
        return -1;
    }
    // The encoder's own size, not the input's: it rounds odd sides down, so 641x481 is announced
    // as 640x480.
    output.SetVideo(OutputCodec(m_encoderType), m_encoder->Width(), m_encoder->Height());
    return m_output.Send(output);
}

int CVideoEncProxy::OnFrame(MediaFrame& frame) {
    if (frame.planes[0].length < 1) return 0;
    if (m_inputCodec == kPictureI420) return Encode(frame);
    if (m_inputCodec == kCodecH264) PassOn(frame);
    return 0;
}

int CVideoEncProxy::Encode(const MediaFrame& picture) {
    if (!m_encoder) return -1;
    VideoEncodeParams params;
    {
        std::lock_guard lock(m_mutex);
        params = m_params;
    }
    // The running encoder's interval replaces the one set meanwhile, which has to wait for the
    // next format.
    params.keyFrameSeconds = m_encoder->Params().keyFrameSeconds;
    // If the encoder refuses the new values it keeps the old ones, and the picture is encoded with
    // those.
    m_encoder->SetEncodeParams(params);
    return m_encoder->Encode(picture, false, [this](const EncodedFrame& encoded) {
        // Both times: recorders stamp by dts.
        Send({.dts = encoded.time,
              .pts = encoded.time,
              .flags = kFrameTimed | (encoded.isKey ? kFrameKey : 0u)},
             encoded.payload);
    });
}

// Puts lengths in the place of the start codes.
void CVideoEncProxy::PassOn(const MediaFrame& frame) {
    CStartCodeUnits units(frame.Payload());
    std::span<const uint8_t> unit;
    std::vector<uint8_t> payload;
    // A start code of 3 bytes grows by one when a length of 4 takes its place, so the spare 64
    // bytes cover 64 such units without a new allocation.
    payload.reserve(frame.Payload().size() + 64);
    while (units.Next(&unit)) {
        if (unit.empty()) continue;
        if (unit[0] & 0x80) return;  // no NAL unit: the frame is damaged
        // An index rather than a pointer, since resize may move the bytes. A unit of 5 bytes
        // becomes 00 00 00 05 and then the unit.
        const size_t begin = payload.size();
        payload.resize(begin + 4);
        WriteU32(&payload[begin], static_cast<uint32_t>(unit.size()));
        payload.insert(payload.end(), unit.begin(), unit.end());
    }
    if (!payload.empty()) Send(frame, payload);
}

void CVideoEncProxy::Send(MediaFrameHeader header, std::span<const uint8_t> payload) {
    if (m_sideInfo && (header.flags & kFrameKey) && m_encoderType != VideoEncoder::kVp8)
        payload = InsertSideInfo(payload);
    MediaFrame frame;
    static_cast<MediaFrameHeader&>(frame) = header;
    // A passed-on header may bring these flags along, but the format goes out by itself, from
    // OnFormat.
    frame.flags &= ~uint32_t{kFrameFormat | kFrameSideTable};
    // Receivers don't write into a payload that isn't the frame's own.
    frame.planes[0] = {.data = const_cast<uint8_t*>(payload.data()),
                       .length = static_cast<int32_t>(payload.size())};
    m_output.Send(frame);
}

std::span<const uint8_t> CVideoEncProxy::InsertSideInfo(std::span<const uint8_t> payload) {
    const std::span<const uint8_t> info = m_sideInfo();
    // The first byte is skipped, so a single byte leaves no value to insert.
    if (info.size() < 2) return payload;
    const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::system_clock::now().time_since_epoch());
    std::string text = R"({"ts":")" + std::to_string(now.count()) + R"(","source":"vumo","info":)";
    // The value goes in unquoted and unchecked: behind its skipped byte, a 5 ends the text with
    // "info":5}.
    text.append(info.begin() + 1, info.end()).append("}");
    // The limit counts the wrapping too. Text beyond it is left out whole, as cut JSON couldn't be
    // read, and the key frame goes out without it.
    if (text.size() > kMaxSideInfoText) return payload;

    const bool h265 = m_encoderType == VideoEncoder::kX265;
    const int size = static_cast<int>(payload.size());
    const int sets = h265 ? GetH265ParamSetsLength(payload.data(), size)
                          : GetH264ParamSetsLength(payload.data(), size);
    // An SEI message states its size with one byte for each full 255, and the rest is room for
    // headers. 600 bytes of text get 600 + 2 + 16 = 618.
    std::vector<uint8_t> nalu(text.size() + text.size() / 255 + 16);
    int naluSize = static_cast<int>(nalu.size());
    if (CMediaSideInfo::BuildSeiNalu(reinterpret_cast<const uint8_t*>(text.data()),
                                     static_cast<int>(text.size()), kSeiEncoder, h265, nalu.data(),
                                     &naluSize) != 0)
        return payload;
    // The unit goes behind the leading parameter sets and in front of all else. The result is a
    // member because the returned span must outlive this call; the next insertion overwrites it.
    m_payload.assign(payload.begin(), payload.begin() + sets);
    m_payload.insert(m_payload.end(), nalu.begin(), nalu.begin() + naluSize);
    m_payload.insert(m_payload.end(), payload.begin() + sets, payload.end());
    return m_payload;
}

int CVideoEncProxy::OnCommand(const ModuleCommand& command) {
    // From here on pictures are refused with -1 until a new format opens another encoder.
    if (command.code == ModuleCommand::kEndOfStream) CloseEncoder();
    return m_output.Send(command);
}

}  // namespace AVE
