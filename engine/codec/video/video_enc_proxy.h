#pragma once

#include <memory>
#include <mutex>

#include "engine/codec/video/video_encoder.h"
#include "engine/framework/module_base.h"

namespace AVE {

// Encodes pictures for a recorder. Input 0 takes I420 pictures with their format, or H.264 with
// start codes, which is passed on behind lengths; output 0 gives frames with the time of their
// picture.
//
// Everything happens on the thread that feeds the input. The setters may be called on any thread
// and hold from the next picture on, the key-frame interval and the type from the next format on.
class CVideoEncProxy : public CModuleBase {
public:
    static constexpr int kMinBitrate = 48000;
    static constexpr int kMaxBitrate = 10000000;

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

private:
    int OnFormat(const MediaFormat& format);
    int OnFrame(MediaFrame& frame);
    int OnCommand(const ModuleCommand& command);
    int Encode(const MediaFrame& picture);
    void OnEncodedFrame(const EncodedFrame& frame);
    void CloseEncoder();

    ModulePin m_output;

    // Of the thread that feeds the input.
    int32_t m_inputCodec = kPictureI420;
    std::unique_ptr<VideoEncoder> m_encoder;
    VideoEncodeParams m_applied;

    std::mutex m_mutex;  // guards what follows
    VideoEncodeParams m_params;
    int m_type = VideoEncoder::kX264;
    bool m_running = false;  // an encoder exists
};

}  // namespace AVE
