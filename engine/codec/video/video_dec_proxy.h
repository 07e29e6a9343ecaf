#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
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
//
// Ending never waits for the decoder, which may take a second for one huge frame: the thread
// finishes that frame for nobody.
class CVideoDecProxy : public CModuleBase {
public:
    // What may wait for the thread, in frames and bytes.
    static constexpr int kMaxQueued = 16;
    static constexpr int64_t kMaxQueuedBytes = 8 << 20;
    // Larger frames are left out: no encoder of live streams makes them, and they decode for long.
    static constexpr int32_t kMaxFrameBytes = 4 << 20;

    // Side information that the stream carries: one SEI unit, or an H.264 unit of type 24 and
    // above, behind 4 bytes of start code.
    using SideInfoHook = MemberDelegate<void(int channel, const MediaFrame& nalu)>;
    using PictureHook = MemberDelegate<void(int channel, const MediaFrame& picture)>;
    using SizeHook = MemberDelegate<void(int width, int height)>;

    CVideoDecProxy() : CModuleBase("vdec") {}
    ~CVideoDecProxy() override;

    // All four before Init.
    void SetChannelIndex(int index) { m_channel = index; }
    void SetSideInfoCallback(SideInfoHook hook) { m_onSideInfo = std::move(hook); }
    void SetDecodedFrameCallback(PictureHook hook) { m_onPicture = std::move(hook); }
    void SetVideoSizeCallback(SizeHook hook) { m_onSize = std::move(hook); }

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Init() override;
    int Start() override;
    // What is queued is left out. Nobody is called any more when it returns.
    int Uninit() override;

    // Any thread. -1 x -1 while there was no picture.
    void GetVideoSize(int32_t* width, int32_t* height) const;
    int GetDecodeStats(VideoDecodeStats* stats);

private:
    using FrameId = std::pair<int64_t, uint16_t>;

    // From Init() to Uninit(). The thread's tasks hold it, and may outlive the module.
    struct Run {
        // Held while the module works for a task, its receivers included. Only Uninit() waits for
        // it.
        std::mutex mutex;
        std::atomic<CVideoDecProxy*> owner = nullptr;  // null after Uninit()
        std::atomic<int> queued{0};
        std::atomic<int64_t> queuedBytes{0};
    };

    // On the thread that feeds the input.
    int OnFrame(MediaFrame& frame);
    int OnCommand(const ModuleCommand& command);
    int Queue(MediaFrame& frame);
    bool Post(std::function<void(Run&)> task);

    // On "vdec".
    static void Decode(Run& run, const MediaFrame& frame);
    // Null: there is nothing to decode.
    std::shared_ptr<VideoDecoder> TakeFrame(const MediaFrame& frame);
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
    bool m_toldSize = false;

    CDataBufferPool m_pool;
    std::shared_ptr<Run> m_run = std::make_shared<Run>();
    // Bounded by what is queued. The next run takes the same thread, so there is only ever one.
    std::shared_ptr<CQueueThread> m_thread =
        std::make_shared<CQueueThread>(CQueueThread::kUnbounded);

    // Of "vdec", under the run's mutex.
    int32_t m_codec = 0;
    std::shared_ptr<VideoDecoder> m_decoder;  // a task holds it while it decodes
    ParameterSetGuard m_parameterSets;        // of that decoder
    bool m_toldRefusal = false;

    mutable std::mutex m_statsMutex;  // guards what follows
    MediaFormat m_pictureFormat;      // kNone: no picture yet
    VideoDecodeStats m_stats;
    int32_t m_countedPictures = 0;  // at the time of the last measurement
    uint32_t m_countedAt = 0;
};

}  // namespace AVE
