#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "engine/framework/data_buffer_pool.h"
#include "engine/framework/media_frame.h"
#include "engine/record/record_session.h"
#include "engine/record/record_types.h"
#include "engine/record/stream_formats.h"

namespace AVE {

// Writes the frames of one stream into files, one record after the other.
//
// Video and audio may come from two threads. Push copies a frame, gives it a sound time stamp and
// queues it; files are only touched on the record's own thread, so a slow disk never holds up a
// producer, nor the next record. More than 10 MB waiting for the disk end the record with a write
// error.
//
// Each record is told to have ended once, after its files are closed, except one that a new Start
// replaces: that one ends in silence. The last one may outlive the muxer.
class CMuxer {
public:
    ~CMuxer();

    // The instance stands in every log line. Both are set before the first Start;
    // single sinks may be replaced while nothing is recorded.
    void SetInstance(int instance) { m_instance = instance; }
    RecordSinks& Sinks() { return m_sinks; }

    // These take effect with the next record.
    void SetBufferLimit(int bytes);  // collected before a write, 65408 to 1048576
    void SetMediaSide(bool on);      // write frames that carry side information only
    void SetSilencePeriod(int ms) { m_silencePeriodMs = ms; }  // how long audio may be missing

    // Settings out of range become sensible ones; -1 only for a path that is too long. Replaces a
    // running record. Frames pushed from now on are the new record's, however long the disk takes
    // to begin it.
    int Start(RecordSettings settings);
    // Whether Start() would take them.
    static bool Accepts(const RecordSettings& settings);
    // Ends the record without waiting for it.
    void Finish();
    // Returns when the record's files are closed and its end was reported. Not from a sink.
    int Stop();
    // The record started last; null before the first.
    std::shared_ptr<CRecordSession> Newest() const;

    // Formats and frames of a medium come on one thread. Frames are dropped, uncopied, while
    // nothing is recorded. Push always answers 0.
    int OnVideoFormat(const MediaFormat& format);
    int OnAudioFormat(const MediaFormat& format);
    int PushVideoFrame(const MediaFrame& frame);
    int PushAudioFrame(const MediaFrame& frame);
    // The stream begins anew: its times have nothing to do with those before.
    void OnStreamBegins();

    // Any thread.
    bool IsRecording() const;  // takes frames
    bool HasBegun() const;     // and has something in its file
    RecordProgress GetStatus() const;
    uint32_t GetLastSideInfoTime() const;  // ms from the record's begin

    // For whoever delivers audio: the format to go on with. Kind: 1 AAC-LC, 0 HE-AAC, 5 MP3.
    // -1 before the record's first audio.
    int GetAacFormat(int* kind, int* sampleRate, int* channels) const;
    // 0 when frames with this AudioSpecificConfig can go into the record as they are.
    int CheckAacConfig(const uint8_t* config, int size);

private:
    using SessionPtr = std::shared_ptr<CRecordSession>;

    // Null when nothing is recorded.
    SessionPtr Current() const;
    // The current session when it takes frames of the stream.
    SessionPtr Taking(uint8_t stream) const;
    Ref<CRefDataBuffer> Copy(const MediaFrame& frame, std::span<const uint8_t> payload,
                             const MediaFormat& format, bool isNewFormat) const;
    void ReportEnd(const RecordSettings& record, RecordEnd reason) const;

    int m_instance = -2;
    RecordSinks m_sinks;
    int m_cacheLimit = CRecordFile::kMaxCache;
    bool m_writeSideInfo = true;
    int m_silencePeriodMs = 10000;

    // Shared by the threads.
    mutable std::mutex m_newestMutex;
    SessionPtr m_newest;  // also when it has ended
    CStreamFormats m_formats;

    // The video producer's.
    MediaFormat m_videoFormat;
    bool m_newVideoFormat = false;

    // The audio producer's.
    MediaFormat m_audioFormat;
    bool m_newAudioFormat = false;
    std::atomic<double> m_audioFrameMs{0};
    uint32_t m_otherConfigs = 0;
    uint32_t m_refusedSound = 0;
};

}  // namespace AVE
