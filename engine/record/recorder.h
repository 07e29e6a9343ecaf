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
// into frames of its own while the record has no video.
//
// Audio and video may come on two threads. A record lasts from StartRecord to StopRecord or to its
// own end; Start and Stop of the module don't touch it, Uninit ends it.
class CRecorder : public CModuleBase {
public:
    CRecorder();
    ~CRecorder() override;

    // The channel: -1 for the mixed record. Before anything else.
    void SetIndex(int index);
    // For its other sinks, its status and the AAC questions of the stream's parser.
    CMuxer& Muxer() { return m_muxer; }
    const CMuxer& Muxer() const { return m_muxer; }

    // Called on the muxer's thread, with the path of StartRecord. Neither may call StartRecord,
    // StopRecord or Uninit, nor wait for a thread that does. Each record ends once, after its
    // files are closed, with 0 or the RecordEvent that ended it. Set before the first record.
    std::function<void(const std::string& path)> onBegin;
    std::function<void(const std::string& path, int code)> onEnd;

    // 0, or -1 for a path that is too long. All other failures come through onEnd.
    int StartRecord(RecordSettings settings);
    // Ends the record without waiting for it.
    void FinishRecord();
    // Blocks until the files are closed and onEnd has returned.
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
    void OnMuxerEvent(RecordEvent event, const std::string& path);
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
