/*
 * Opens, fills and closes the files of one part of a record, and tells the application their
 * paths. A file and the container in it are made in two steps: OpenFileFor() provides the file,
 * Begin() puts a container into it, and CloseFile() undoes both in reverse. For HLS a playlist
 * stays open across the files and gets an entry as each segment with a container closes. Failures
 * are kept rather than thrown: the first one stays, and Failure() hands it out.
 */
#include "engine/record/record_output.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/record/record_names.h"

namespace AVE {
namespace {

// Stream times count in units of 100 ns.
constexpr int64_t kSecond = 10000000;
// 576 hours: 31 bits of milliseconds last about 596, so the switch comes with some 20 hours to
// spare.
constexpr int64_t kFlvHours = 24 * 24;
constexpr int64_t kMpegTsHours = 26;
constexpr int kSeparateAudioCache = CRecordFile::kMinCache;

// Makes an empty file and returns the time in its name: now, or the next that is free. A clock that
// was set back must not cost an older file, nor a record that begins at the same time its own.
std::string MakeNewFile(const std::string& begin, const std::string& end) {
    for (auto time = std::chrono::system_clock::now();; time += std::chrono::milliseconds(1)) {
        const std::string text = FileTimeText(time);
        const std::string path = begin + text + end;
        // O_EXCL makes the check and the creation one step, so two records can't both get the same
        // name. The empty file holds the name until it is opened for writing.
        const int fd = open(path.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
        if (fd >= 0) close(fd);
        if (fd >= 0 || errno != EEXIST) return text;  // whoever opens it tells what is wrong
    }
}

}  // namespace

CRecordOutput::CRecordOutput(const RecordSettings& settings, const RecordSinks& sinks, Part part,
                             std::atomic<uint64_t>& bytes)
    : m_settings(settings), m_sinks(sinks), m_part(part), m_bytes(bytes) {}

bool CRecordOutput::OpenGivenPath() {
    return m_settings.type == MuxType::Hls ? OpenPlaylist(m_settings.path)
                                           : OpenFile(m_settings.path);
}

bool CRecordOutput::OpenFile(const std::string& path) {
    const int cache = m_part == Part::Audio ? kSeparateAudioCache : m_settings.cacheLimit;
    // Becomes m_file only once it is open, so a non-null m_file has been opened successfully.
    auto file = std::make_unique<CRecordFile>(m_settings.instance, cache, m_bytes);
    if (m_settings.toSink) {
        if (!file->OpenSink(m_sinks, m_settings, m_sinkEnd)) {
            Fail(kRecordWriteFailed);
            return false;
        }
    } else if (!file->Open(path)) {
        LogError("[ERROR] Muxer -- %d open file failed:%s, reason:%d\n", m_settings.instance,
                 path.c_str(), errno);
        Fail(kRecordFileNotOpened);
        return false;
    }
    m_file = std::move(file);
    m_lastPath = path;
    return true;
}

bool CRecordOutput::OpenPlaylist(const std::string& path) {
    if (m_playlist.Open(path, m_settings.seconds)) {
        m_playlistPath = path;
        return true;
    }
    LogError("[ERROR] Muxer -- %d open file failed:%s, reason:%d\n", m_settings.instance,
             path.c_str(), errno);
    Fail(kRecordFileNotOpened);
    return false;
}

// Of the segment or file to be opened now:
//     whole record         /rec/live_TIME.mp4      /rec/live_TIME_N.ts
//     video alone          /rec/live_V_TIME.mp4    /rec/live_V_PLAYLISTTIME_TIME_N.ts
std::string CRecordOutput::NextName(const std::string& extension) {
    const RecordName name = SplitRecordPath(m_settings.path);
    std::string begin = name.directory + name.stem + "_";
    if (m_part != Part::Whole) begin += m_part == Part::Video ? "V_" : "A_";
    std::string end = "." + extension;
    if (m_settings.type == MuxType::Hls) {
        if (m_part != Part::Whole) begin += m_playlistTime + "_";
        // Counts up over the whole record, from 0, so segments keep their order in the name even
        // if the clock is set back.
        end = "_" + std::to_string(m_segments++) + ".ts";
    }
    return begin + MakeNewFile(begin, end) + end;
}

bool CRecordOutput::OpenFileFor(MuxType type) {
    // The file from OpenGivenPath() is still waiting for its first container.
    if (m_file) return true;
    // The playlist wasn't opened from the given path, so it gets a name of its own here, before
    // the first segment, whose name contains the playlist's time when audio and video are
    // separate.
    if (m_settings.type == MuxType::Hls && !m_playlist.IsOpen()) {
        const RecordName name = SplitRecordPath(m_settings.path);
        const std::string begin =
            name.directory + name.stem + (m_part == Part::Video ? "_V_" : "_A_");
        m_playlistTime = MakeNewFile(begin, ".m3u8");
        const std::string path = begin + m_playlistTime + ".m3u8";
        if (!OpenPlaylist(path)) return false;
        Announce(path, 0, 0);
    }
    // The container type can differ from the one in the settings, and the extension follows the
    // container.
    const char* extension = FileExtension(type == MuxType::Hls ? MuxType::MpegTs : type);
    if (!OpenFile(m_settings.toSink ? m_settings.path : NextName(extension))) return false;
    if (m_settings.type != MuxType::Hls && m_part != Part::Whole) {
        Log("[INFO] Muxer -- %d create file %s\n", m_settings.instance, m_lastPath.c_str());
        Announce(m_lastPath, 0, 0);
    } else {
        // These files are announced when they close, with their times. Separate files outside HLS
        // were announced just now with 0 and 0, and End() doesn't repeat it; Rotate() announces in
        // either case.
        m_announceEnd = true;
    }
    return true;
}

bool CRecordOutput::Begin(MuxType type, int64_t ts, int64_t recordBegin, const VideoTrack* video,
                          const AudioTrack* audio) {
    // Sound may begin a little before the record's first picture, and moves to its time.
    m_fileBegin = std::max(ts, recordBegin);
    m_recordBegin = recordBegin;
    Log("[Info] Muxer -- %d open segment [%s], ts %lld\n", m_settings.instance, m_lastPath.c_str(),
        static_cast<long long>(ts));
    // The segments of a playlist, and separate audio and video, share one time line. A file that
    // goes on after another begins at 0.
    const int64_t origin = m_isFirst || m_settings.type == MuxType::Hls ? recordBegin : ts;
    // Cleared before the container opens: from here on End() no longer regards the files as
    // unused, even if the header fails.
    m_isFirst = false;
    auto container = std::make_unique<CContainer>(m_settings.instance, type, origin, *m_file);
    // The counter belongs to the output and outlives the segment's container, so the next segment
    // goes on with the same one.
    if (m_settings.type == MuxType::Hls) container->CountPacketsWith(&m_packetCounter);
    switch (container->Open(video, audio, m_settings.seconds)) {
        case CContainer::OpenResult::Ok:
            m_container = std::move(container);
            return true;
        case CContainer::OpenResult::ContainerFailed:
            Fail(kRecordContainerFailed);
            return false;
        case CContainer::OpenResult::HeaderFailed:
            break;
    }
    // A full disk shows here, too.
    Fail(m_file->Failure().value_or(kRecordHeaderFailed));
    return false;
}

bool CRecordOutput::IsSegmentFull(int64_t ts, float slackSeconds) const {
    // With 10 s wanted and a slack of 0.5 s, a segment is full once it is longer than 9.5 s, or
    // 95,000,000 units.
    return m_settings.type == MuxType::Hls && m_container &&
           float(ts - m_fileBegin) > (float(m_settings.seconds) - slackSeconds) * float(kSecond);
}

bool CRecordOutput::IsTimeSpent(int64_t ts) const {
    if (!m_container) return false;
    const MuxType type = m_container->Type();
    const int64_t hours = type == MuxType::Flv      ? kFlvHours
                          : type == MuxType::MpegTs ? kMpegTsHours
                                                    : 0;
    // 0 hours stand for no limit. The product is computed in 64 bits: 576 hours are about 2.07e13
    // units, far beyond 32 bits.
    return hours != 0 && ts - m_fileBegin > hours * 3600 * kSecond;
}

void CRecordOutput::CloseFile(int64_t ts, bool announce) {
    const bool hasContent = m_container != nullptr;
    // Has to come before the file is measured and closed, because the container still writes into
    // it.
    m_container.reset();  // writes its end
    if (m_file) {
        // After containers of 1000 and 500 bytes, the next one in the sink starts at 1500.
        m_sinkEnd += m_file->Size();
        m_file->Close();
        // Asked after Close(), so that an error in the last writes is noticed as well.
        if (const auto failure = m_file->Failure()) Fail(*failure);
        m_file.reset();
    }
    // A file without a container is neither listed nor announced.
    if (!hasContent) return;
    // Only now: whoever follows the playlist reads whole segments.
    if (!m_playlist.AddSegment(m_lastPath, double(ts - m_fileBegin) / kSecond))
        Fail(errno == ENOSPC ? kRecordDiskFull : kRecordWriteFailed);
    Log("[Info] Muxer -- %d close segment [%s], [%d, %d]\n", m_settings.instance,
        m_lastPath.c_str(), int(m_fileBegin / kMs), int(ts / kMs));
    if (announce) Announce(m_lastPath, m_fileBegin - m_recordBegin, ts - m_recordBegin);
    m_announceEnd = false;
}

void CRecordOutput::End(int64_t ts) {
    // Before the playlist closes, since this may still add the last segment to it.
    CloseFile(ts, m_announceEnd);
    if (!m_playlist.Close()) Fail(errno == ENOSPC ? kRecordDiskFull : kRecordWriteFailed);
    // Still set when no container was ever begun, so whatever was opened is empty of media.
    if (m_isFirst) RemoveUnused();
}

// Only files that the record made: the application may have named a device or a link.
void CRecordOutput::RemoveUnused() const {
    for (const std::string& path : {m_lastPath, m_playlistPath}) {
        struct stat info;
        // lstat() looks at a link itself, not at its target, so a link isn't a regular file here
        // and stays.
        if (!path.empty() && !m_settings.toSink && lstat(path.c_str(), &info) == 0 &&
            S_ISREG(info.st_mode))
            unlink(path.c_str());
    }
}

void CRecordOutput::Announce(const std::string& path, int64_t begin, int64_t end) const {
    if (!m_sinks.path) return;
    // The kind is 1 for audio and 2 for video; a whole record passes on the streams of its
    // settings.
    const int kind = m_part == Part::Whole ? m_settings.streams : m_part == Part::Video ? 2 : 1;
    m_sinks.path(m_settings, path, kind, uint32_t(begin / kMs), uint32_t(end / kMs));
}

std::optional<RecordEnd> CRecordOutput::Failure() const {
    if (m_failure || !m_file) return m_failure;
    return m_file->Failure();
}

void CRecordOutput::Fail(RecordEnd reason) {
    // Later failures often follow from the first, so they don't replace it.
    if (!m_failure) m_failure = reason;
}

}  // namespace AVE
