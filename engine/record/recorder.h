#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "engine/framework/module_base.h"
#include "engine/record/muxer.h"
#include "engine/video/media_side_info_sender.h"

namespace AVE {

// The module at the end of every record path: input 0 audio, input 1 video, no outputs.
// Hands frames to its muxer, and puts side information into them: into the next video frame, or
// into frames of its own while the record has had no video.
//
// Audio and video may come on two threads. A record lasts from StartRecord to StopRecord or to its
// own end; Start and Stop of the module don't touch it, Uninit ends it.
class CRecorder : public CModuleBase {
public:
    CRecorder();

    // The channel: -1 for the mixed record. Before anything else.
    void SetIndex(int index);
    // For its sinks, its status and the AAC questions of the stream's parser.
    CMuxer& Muxer() { return m_muxer; }
    const CMuxer& Muxer() const { return m_muxer; }

    // 0, or -1 for a path that is too long. The muxer's sinks hear of every failure.
    int StartRecord(RecordSettings settings);
    // Ends the record without waiting for it.
    void FinishRecord();
    // Blocks until the files are closed and the end was told.
    int StopRecord();
    bool IsRecording() const { return m_recording; }

    // Side information for the record, as one NAL unit behind 4 free bytes. Any thread.
    // Dropped while nothing is recorded.
    void PushSideInfo(const MediaFrame& frame);

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int /*index*/, const ModulePin& /*pin*/) override { return 0; }
    int Uninit() override;

private:
    int OnAudio(MediaFrame& frame);
    int OnVideo(MediaFrame& frame);
    int OnVideoFormat(const MediaFormat& format);
    int OnCommand(const ModuleCommand& command);
    void SendSideInfoAlone(int64_t audioTs);

    CMuxer m_muxer;
    int m_index = -2;
    std::atomic<bool> m_recording{false};
    std::atomic<bool> m_muted{false};
    std::atomic<bool> m_dropMuted{false};

    std::mutex m_mutex;  // guards all below, and every video call of the muxer
    CMediaSideInfoSender m_sideInfo;
    MediaFormat m_videoFormat;
    bool m_carrierFormat = false;  // the muxer was last told the format of a side-info frame
    bool m_hadVideo = false;       // in this record
    bool m_videoAbsent = false;
    std::optional<int64_t> m_sideInfoSince;  // sound's time when it found no picture to go with
    uint32_t m_inserted = 0;
    uint32_t m_sentAlone = 0;
};

}  // namespace AVE
