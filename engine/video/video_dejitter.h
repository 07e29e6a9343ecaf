#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "engine/framework/event_tracer.h"
#include "engine/framework/module_base.h"
#include "engine/video/frame_assembler.h"
#include "engine/video/frame_duration_estimator.h"
#include "engine/video/picture_flow.h"
#include "engine/video/video_delay_estimator.h"
#include "engine/video/video_timeline.h"

namespace AVE {

// Turns the received video of one play channel into a steady flow of frames for its decoder, in
// step with the channel's sound. Takes whole frames, or the own transport's packets, as the
// source's start signal says.
//
// The input runs on the source's thread, the output on the clock centre's: each tick hands over
// all frames that are due. A frame that the decoder refuses is offered again.
class CVideoDeJitter : public CModuleBase {
public:
    CVideoDeJitter();

    int SetContext(CEngineContext* context) override;
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start() override;
    int Uninit() override;

    // Before Start:
    void SetChannelIndex(int index);
    // What the channel's sound does; none: it is silent. On the clock's thread.
    void SetAudioQuery(MemberDelegate<std::optional<CVideoTimeline::Audio>()> query) {
        m_audioQuery = std::move(query);
    }

    // The channel's sound found out how long the network delays. Any thread.
    void PresetDelay(int delayMs);
    // The pictures of the stream that were handed over. Any thread reads it.
    const CPictureFlow& Flow() const { return m_flow; }

private:
    int OnData(MediaFrame& frame);
    int OnPacket(const MediaFrame& packet);
    int OnFormat(const MediaFormat& format);
    int OnCommand(const ModuleCommand& command);
    void Learn(int64_t time, bool peakFades);
    void Reset();

    // Of the tick:
    int OnTick(double seconds);
    void TakePending(int64_t now);
    void WatchBreak(int64_t now);
    void SetBreak(bool broken);
    void ReleaseDue(int64_t now);
    bool ReleasePicture(const CEncodedFrameAssembler::Waiting& waiting, int64_t now);
    bool ReleaseSideInfo(int64_t time, int64_t now);
    CEncodedFrameAssembler::Release Release(int64_t lateBy, int64_t limit, int64_t now);

    CEngineContext* m_context = nullptr;
    ModulePin m_output;
    MemberDelegate<std::optional<CVideoTimeline::Audio>()> m_audioQuery;
    int m_channel = -1;
    const int64_t m_breakThreshold;
    CEncodedFrameAssembler m_frames;
    CPictureFlow m_flow;

    // Of the source's thread:
    bool m_packetMode = false;

    std::mutex m_mutex;  // guards these
    CVideoDelayEstimator m_delay;
    CFrameDurationEstimator m_frameDuration;
    std::optional<int64_t> m_clock;  // of the last tick, units of 100 ns
    bool m_takesPosters = true;      // until the stream itself comes
    bool m_restart = true;           // the tick has to begin anew
    bool m_endPending = false;
    bool m_cameraOff = false;    // the decoder hears of it when no frame comes any more
    bool m_beganSilent = false;  // the stream began, and no frame came since

    // Of the clock's thread:
    CVideoTimeline m_timeline;
    int64_t m_waitLimit = 0;               // how late a piece may come
    std::optional<int64_t> m_lastRelease;  // of any frame
    std::optional<int64_t> m_lastPicture;
    struct SideInfo {
        int64_t time;
        int64_t clock;
    };
    std::optional<SideInfo> m_lastSideInfo;
    bool m_inBreak = false;
};

}  // namespace AVE
