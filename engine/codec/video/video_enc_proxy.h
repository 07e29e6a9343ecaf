#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/codec/video/video_encoder.h"
#include "engine/framework/module_base.h"

namespace AVE {

// Encodes pictures for a recorder. Input 0 takes I420 pictures behind their format, or H.264 with
// start codes, which is passed on behind lengths; output 0 gives frames with the time of their
// picture.
//
// Everything happens on the thread that feeds the input. The setters may be called on any thread.
// What they set holds from the next picture on; key-frame interval and type from the next format.
class CVideoEncProxy : public CModuleBase {
public:
    static constexpr int kMinBitrate = 48000;
    static constexpr int kMaxBitrate = 10000000;
    // A JSON value, behind one byte that is skipped.
    using SideInfoSource = MemberDelegate<std::span<const uint8_t>()>;

    CVideoEncProxy() : CModuleBase("venc") {}

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    // While nothing feeds the input.
    int Uninit() override;

    // Bit/s, clamped to the range above.
    int SetBitrate(int bitrate);
    // At least 1.
    int SetFps(int fps);
    // 1 or 2 seconds; -1 for anything else.
    int SetKeyFrameInterval(int seconds);
    int SetRateControl(RateControl mode, int quality);
    // A VideoEncoder::Type. -1 for another value, and while an encoder runs.
    int SetEncoderType(int type);
    // What every H.264 and H.265 key frame carries as side information, with the time of day.
    // While nothing feeds the input; Uninit forgets it.
    void SetSideInfoSource(SideInfoSource source) { m_sideInfo = std::move(source); }

private:
    int OnFormat(const MediaFormat& format);
    int OnFrame(MediaFrame& frame);
    int OnCommand(const ModuleCommand& command);
    int Encode(const MediaFrame& picture);
    void PassOn(const MediaFrame& frame);
    void Send(MediaFrameHeader header, std::span<const uint8_t> payload);
    // In front of the key frame's first slice. The payload itself when there is nothing to insert.
    std::span<const uint8_t> InsertSideInfo(std::span<const uint8_t> payload);
    void CloseEncoder();

    ModulePin m_output;

    // Of the thread that feeds the input.
    int32_t m_inputCodec = kPictureI420;
    int m_encoderType = VideoEncoder::kX264;
    std::unique_ptr<VideoEncoder> m_encoder;
    SideInfoSource m_sideInfo;
    std::vector<uint8_t> m_payload;

    std::mutex m_mutex;  // guards what follows
    VideoEncodeParams m_params;
    int m_type = VideoEncoder::kX264;
    bool m_running = false;  // there is an encoder
};

}  // namespace AVE
