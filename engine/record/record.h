#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>

#include "engine/framework/timed_limit.h"
#include "engine/record/record_clock.h"
#include "engine/record/record_output.h"
#include "engine/record/stream_formats.h"
#include "engine/record/video_gate.h"

namespace AVE {

// What other threads may know of a running record.
struct RecordCounters {
    std::atomic<uint64_t> bytes{0};
    std::atomic<uint32_t> timeMs{0};
};

// One running record: puts the frames of a stream, in the order in which they come, into its
// files. Muxer's thread only, but for what the shared parts say.
class CRecord {
public:
    // What the record shares with the producers' side; outlives it.
    struct Shared {
        const RecordSinks& sinks;
        const CStreamFormats& formats;
        RecordClock& clock;
        RecordCounters& counters;
        CAvcConfig& avc;  // of the stream's newest key frame, across records
    };

    // How often a stream that changes may need another file at once.
    static constexpr int kFileChangesAtOnce = 50;

    CRecord(RecordSettings settings, const Shared& shared);

    // Makes sure that the files can be written. False: see Failure().
    bool Open();
    // Each frame lies in memory of its own, which the record may write, with room for an ADTS
    // header in front of audio. Its format field is valid.
    void WriteVideo(Ref<CRefDataBuffer> frame);
    void WriteAudio(Ref<CRefDataBuffer> frame);
    // Silence in place of audio that has not come for a while, up to the clock's time. What the
    // record is ahead of it, because a server sent much at once, belongs to the sound to come.
    // While pictures are missing as well, the connection may only have stalled: the last minute
    // then stays free for what it brings, until the record ends.
    void FillPause(int64_t gapMs, int64_t nowMs);
    // Completes and closes the files.
    void Close();

    const std::string& Path() const { return m_settings.path; }
    // After a failure the record takes nothing more and has to be closed.
    std::optional<RecordEnd> Failure() const;

private:
    bool HasSeparateAudio() const { return m_settings.separateAudio != SeparateAudio::No; }
    CRecordOutput& AudioOutput() { return HasSeparateAudio() ? m_separateAudio : m_main; }

    bool CheckDirectory();
    void Begin(int64_t ts);
    void BeginVideo(const MediaFrame& firstFrame);
    void BeginAudio(const MediaFrame& frame);
    bool HoldsAudio() const;
    void WriteHeldAudio();
    bool KeepsTime(int64_t ts);
    // Of a gap that would make silence longer than the time that has passed only the begin.
    void FillSilence(int64_t gapMs);
    // False for files of sound in which only the number of frames tells the time.
    bool HasSoundTimes() const;
    bool SoundFillsFile(int64_t ts);
    // The stream has changed, and needs another file. False: once too often, the record ends.
    bool MayChangeFile();
    // Libavformat keeps some 70 bytes of each frame in an MP4 until its end, and of each key frame
    // in Matroska. False: more came than any camera makes, the record ends.
    bool MayWriteFrame();
    // Ends the record. Always false.
    bool EndFor(const char* reason);
    bool WriteAudioPacket(std::span<uint8_t> raw, int64_t ts);
    bool OpenMain(int64_t ts);
    bool OpenSeparateAudio(int64_t ts);
    AudioTrack AudioForHeader() const;
    void ReportBegin();
    void LogStatus();
    void WriteMetadata() const;

    const RecordSettings m_settings;
    const Shared m_shared;
    CRecordOutput m_main;
    CRecordOutput m_separateAudio;
    CVideoGate m_gate;
    std::optional<RecordEnd> m_failure;
    bool m_isOpen = false;
    bool m_begun = false;

    // Audio that came before the first picture, so that both begin together: at most some three
    // seconds, and 1.3 MB.
    std::deque<Ref<CRefDataBuffer>> m_heldAudio;
    AudioTrack m_audio;
    double m_audioFrameMs = 0;
    std::optional<int64_t> m_audioTs;  // of the last frame, as if all followed without a gap
    int64_t m_silenceEnd = 0;          // frames of before it are too late
    int64_t m_pauseMs = 0;             // not filled yet
    int64_t m_silenceMs = 0;           // made so far
    double m_owedSilenceMs = 0;        // less than a frame, to a file without times

    int64_t m_firstVideoTs = -1;
    int64_t m_lastVideoTs = -1;
    int64_t m_firstAudioTs = -1;
    int64_t m_lastAudioTs = -1;
    uint32_t m_videoFrames = 0;
    uint32_t m_audioFrames = 0;
    MuxType m_mainType;
    CTimedLimit m_changes{kFileChangesAtOnce, std::chrono::minutes(10)};
    // What comes at once beyond these, as files do, is taken from what all records share.
    CTimedLimit m_frames{100000, std::chrono::microseconds(3333)};
    bool m_fileNeedsKey = false;  // audio began the file in the middle of a picture group

    uint32_t m_statusMs;
    uint32_t m_statusVideoFrames = 0;
    uint32_t m_statusAudioFrames = 0;
};

}  // namespace AVE
