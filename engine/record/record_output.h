#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "engine/record/container.h"
#include "engine/record/hls_playlist.h"
#include "engine/record/record_file.h"
#include "engine/record/record_settings.h"
#include "engine/record/record_types.h"

namespace AVE {

// The files that one part of a record fills one after the other: the whole record, or its video
// or audio alone. There is more than one file when the record is segmented, or when a stream
// changes so that its container can't go on. Muxer's thread only. Times are stream times.
class CRecordOutput {
public:
    enum class Part { Whole, Video, Audio };

    // The references outlive the output.
    CRecordOutput(const RecordSettings& settings, const RecordSinks& sinks, Part part,
                  std::atomic<uint64_t>& bytes);

    // Takes the record's own path for its first file or its playlist. False: can't be opened.
    bool OpenGivenPath();

    // A file for the next container: one with a name of its own, unless the given one is unused.
    bool OpenFileFor(MuxType type);
    // Begins the container in that file. Null tracks are left out.
    bool Begin(MuxType type, int64_t ts, int64_t recordBegin, const VideoTrack* video,
               const AudioTrack* audio);
    // After a false of these, Failure() tells why.

    // Null between two files.
    CContainer* Container() { return m_container.get(); }
    // A segment is as long as it should be, give or take `slackSeconds`.
    bool IsSegmentFull(int64_t ts, float slackSeconds) const;
    // FLV counts milliseconds in 31 bits, MPEG-TS 90000ths of a second in 33: after 24 days, or 26
    // hours, a record has to go on in another file.
    bool IsTimeSpent(int64_t ts) const;
    // Ends the file; the next frame begins another.
    void Rotate(int64_t ts) { CloseFile(ts, true); }
    // Ends the last file and the playlist. What was opened and never used is removed.
    void End(int64_t ts);

    // The path of the newest file.
    const std::string& LastPath() const { return m_lastPath; }
    std::optional<RecordEnd> Failure() const;

private:
    bool OpenFile(const std::string& path);
    bool OpenPlaylist(const std::string& path);
    void CloseFile(int64_t ts, bool announce);
    void RemoveUnused() const;
    // Times since the record's begin.
    void Announce(const std::string& path, int64_t begin, int64_t end) const;
    void Fail(RecordEnd reason);
    std::string NextName(const std::string& extension);

    const RecordSettings& m_settings;
    const RecordSinks& m_sinks;
    const Part m_part;
    std::atomic<uint64_t>& m_bytes;
    std::unique_ptr<CRecordFile> m_file;
    std::unique_ptr<CContainer> m_container;  // writes into m_file
    CHlsPlaylist m_playlist;
    std::string m_playlistPath;
    CMpegTsCounter m_packetCounter;
    int64_t m_sinkEnd = 0;  // behind the containers that the application holds already
    std::string m_playlistTime;
    std::string m_lastPath;
    int m_segments = 0;
    bool m_isFirst = true;
    int64_t m_recordBegin = 0;
    int64_t m_fileBegin = 0;
    bool m_announceEnd = false;
    std::optional<RecordEnd> m_failure;
};

}  // namespace AVE
