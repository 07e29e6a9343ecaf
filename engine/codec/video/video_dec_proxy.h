#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>

#include "engine/codec/video/parameter_set_guard.h"
#include "engine/codec/video/video_decoder.h"
#include "engine/framework/data_buffer_pool.h"
#include "engine/framework/module_base.h"
#include "engine/framework/queue_thread.h"

namespace AVE {

struct VideoDecodeStats {
    int32_t pictures = 0;  // since the stream began
    double frameRate = 0;  // pictures a second, measured over a second or more
    int32_t width = 0;
    int32_t height = 0;
};

// Turns one stream's video into pictures. Input 0 takes frames with start codes, or VP8, each with
// its format; output 0 gives I420 pictures, and their format when their size changes.
//
// The input never waits. Frames and commands queue, and the module's own thread "vdec" decodes
// them, calls the hooks and sends pictures and commands on, all in the order of their arrival.
// A frame that finds the queue full is refused with -1; it may be offered again. If it isn't, the
// stream goes on with its next key frame.
class CVideoDecProxy : public CModuleBase {
public:
    // What may wait for the thread, in frames.
    static constexpr int kMaxQueued = 16;
    static constexpr int32_t kMaxDrainMs = 300;

    // Side information that the stream carries: one SEI unit, or an H.264 unit of type 24 and
    // above, behind 4 bytes of start code.
    using SideInfoHook = MemberDelegate<void(int channel, const MediaFrame& nalu)>;
    using PictureHook = MemberDelegate<void(int channel, const MediaFrame& picture)>;
    using SizeHook = MemberDelegate<void(int width, int height)>;

    CVideoDecProxy() : CModuleBase("vdec") {}
    ~CVideoDecProxy() override { Uninit(); }

    // All four before Init.
    void SetChannelIndex(int index) { m_channel = index; }
    void SetSideInfoCallback(SideInfoHook hook) { m_onSideInfo = std::move(hook); }
    void SetDecodedFrameCallback(PictureHook hook) { m_onPicture = std::move(hook); }
    void SetVideoSizeCallback(SizeHook hook) { m_onSize = std::move(hook); }

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Init() override;
    int Start() override;
    // Returns when what was queued is decoded and delivered. What takes longer than kMaxDrainMs,
    // as only huge frames do, is left out.
    int Uninit() override;

    // Any thread. -1 x -1 while there was no picture.
    void GetVideoSize(int32_t* width, int32_t* height) const;
    int GetDecodeStats(VideoDecodeStats* stats);

private:
    using FrameId = std::pair<int64_t, uint16_t>;

    // On the thread that feeds the input.
    int OnFrame(MediaFrame& frame);
    int OnCommand(const ModuleCommand& command);
    int Queue(MediaFrame& frame);

    // On "vdec".
    void Decode(MediaFrame& frame);
    bool TakeSideInfo(const MediaFrame& frame);
    bool TakeNalUnits(const MediaFrame& frame, bool h265);
    void SendSideInfo(const MediaFrame& frame, std::span<const uint8_t> nalu);
    void OnDecodedFrame(MediaFrame& picture);
    void OnNewSize(const MediaFormat& format);
    void HandleCommand(const ModuleCommand& command);

    int m_channel = 0;
    SideInfoHook m_onSideInfo;
    PictureHook m_onPicture;
    SizeHook m_onSize;
    ModulePin m_output;

    // Of the thread that feeds the input.
    std::optional<FrameId> m_refused;  // the last frame offered, when it was refused
    bool m_waitForKeyFrame = false;    // a frame is missing

    // In GetTickMs(), while Uninit() waits.
    std::atomic<std::optional<uint32_t>> m_drainsSince{std::nullopt};

    CDataBufferPool m_pool;
    std::atomic<int> m_queued{0};
    CQueueThread m_thread{CQueueThread::kUnbounded};  // bounded by m_queued

    // Of "vdec".
    int32_t m_codec = 0;
    std::unique_ptr<VideoDecoder> m_decoder;
    ParameterSetGuard m_parameterSets;
    bool m_toldRefusal = false;

    mutable std::mutex m_statsMutex;  // guards what follows
    MediaFormat m_pictureFormat;      // kNone: no picture yet
    VideoDecodeStats m_stats;
    int32_t m_countedPictures = 0;  // at the time of the last measurement
    uint32_t m_countedAt = 0;
};

}  // namespace AVE
