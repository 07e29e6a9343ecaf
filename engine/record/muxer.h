#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "engine/framework/data_buffer_pool.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/queue_thread.h"
#include "engine/framework/timer_thread.h"
#include "engine/record/record.h"
#include "engine/record/record_types.h"
#include "engine/record/timestamp_repair.h"

namespace AVE {

// Writes the frames of one stream into files, one record after the other.
//
// Video and audio may come from two threads. Push copies a frame, gives it a sound time stamp and
// queues it; files are only touched on the muxer's own thread, so a slow disk never holds up a
// producer. More than 10 MB waiting for the disk end the record with WriteFailed.
//
// Each record that was accepted ends with exactly one event after its files are closed, except
// one that a new Start replaces: that one ends without an event.
class CMuxer {
public:
    CMuxer();
    ~CMuxer();

    // The instance stands in every log line and sink call. Both are set before the first Start;
    // single sinks may be replaced while nothing is recorded.
    void SetInstance(int instance);
    RecordSinks& Sinks() { return m_sinks; }

    // These take effect with the next record.
    void SetOutType(int type);       // 2: bytes go to the data sink; else to files
    void SetBufferLimit(int bytes);  // collected before a write, 65408 to 1048576
    void SetMediaSide(bool on);      // write frames that carry side information only
    void EnableMetadataFile(bool on) { m_writeMetadata = on; }
    void SetAudioBitrate(uint32_t bitsPerSecond) { m_audioBitrate = bitsPerSecond; }
    void SetSilenceFilling(bool on) { m_fillSilence = on; }    // in place of missing audio
    void SetSilencePeriod(int ms) { m_silencePeriodMs = ms; }  // how long audio may be missing

    // Streams: kStreamAudio, kStreamVideo or both. Type: a MuxType. Seconds of a segment or
    // fragment. Separate audio: a SeparateAudio. Values out of range become sensible ones; -1
    // only for a path that is too long. Replaces a running record.
    int Start(int streams, int muxType, const char* path, int seconds, int separateAudio);
    // Ends the record without waiting for it; its thread stays until Stop().
    void Finish();
    // Returns when the record's files are closed and its end was reported. Not from a sink.
    int Stop();

    // Formats and frames of a medium come on one thread. Frames are dropped, uncopied, while
    // nothing is recorded. Push always answers 0.
    int OnVideoFormat(const MediaFormat& format);
    int OnAudioFormat(const MediaFormat& format);
    int PushVideoFrame(const MediaFrame& frame);
    int PushAudioFrame(const MediaFrame& frame);

    // Any thread.
    bool IsRecording() const { return m_streams != 0; }  // takes frames
    RecordProgress GetStatus() const;
    uint32_t GetLastSideInfoTime() const { return m_sideInfoMs; }  // ms from the record's begin

    // For whoever delivers audio: the format to go on with. Kind: 1 AAC-LC, 0 HE-AAC, 5 MP3.
    // -1 before the record's first audio.
    int GetAacFormat(int* kind, int* sampleRate, int* channels) const;
    // 0 when frames with this AudioSpecificConfig can go into the record as they are.
    int CheckAacConfig(const uint8_t* config, int size);

private:
    Ref<CRefDataBuffer> Copy(CDataBufferPool& pool, const MediaFrame& frame,
                             const MediaFormat& format, bool isNewFormat) const;
    bool HasRoom();
    void Post(const Ref<CRefDataBuffer>& frame, void (CRecord::*write)(Ref<CRefDataBuffer>));
    void Run(const std::function<void(CRecord&)>& job);
    void BeginRecord(const RecordSettings& settings);
    void EndRecord(bool report);
    void StartSilenceTimer(double audioFrameMs);
    void OnSilenceTimer();
    void Report(RecordEvent event, const std::string& path) const;

    int m_instance = -2;
    RecordSinks m_sinks;
    bool m_toSink = false;
    int m_cacheLimit = CRecordFile::kMaxCache;
    bool m_writeSideInfo = true;
    bool m_writeMetadata = false;
    uint32_t m_audioBitrate = 0;
    bool m_fillSilence = true;
    int m_silencePeriodMs = 10000;

    // Shared by the threads.
    std::atomic<uint8_t> m_streams{0};  // 0: nothing is recorded
    std::atomic<int64_t> m_queuedBytes{0};
    std::atomic<bool> m_overrun{false};
    std::atomic<uint32_t> m_sideInfoMs{0};
    CStreamFormats m_formats;
    RecordClock m_clock;
    RecordCounters m_counters;
    mutable std::mutex m_pathMutex;
    std::string m_path;

    // The video producer's.
    CDataBufferPool m_keyFrames;
    CDataBufferPool m_videoFrames;
    std::unique_ptr<CVideoTimeRepair> m_videoRepair;
    MediaFormat m_videoFormat;
    bool m_newVideoFormat = false;

    // The audio producer's.
    CDataBufferPool m_audioFrames;
    std::unique_ptr<CAudioTimeRepair> m_audioRepair;
    MediaFormat m_audioFormat;
    bool m_newAudioFormat = false;
    std::atomic<double> m_audioFrameMs{0};
    uint32_t m_otherConfigs = 0;

    // The worker's.
    CAvcConfig m_avc;
    std::unique_ptr<CRecord> m_record;

    std::mutex m_timerMutex;
    bool m_timerAllowed = false;
    bool m_timerRuns = false;
    CTimerThread m_timer;
    CQueueThread m_worker{CQueueThread::kUnbounded};
};

}  // namespace AVE
