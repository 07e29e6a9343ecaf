/*
 * Writes one picture of a stream to a JPEG file and tells the application how it went. Take()
 * moves to the main task, where DoTake() finds or begins a play, queues a request and switches
 * decoding on. OnPicture() claims the request, writes the file on the thread that brought the
 * picture and posts the rest back. A request without a picture ends in GiveUp(), reached from the
 * timer, a deleted stream or an ending play. m_mutex guards m_requests, and m_count follows its
 * size.
 */
#include "facade/snapshots.h"

#include <algorithm>

#include "facade/log.h"
#include "facade/output_folder.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

using Clock = std::chrono::steady_clock;

constexpr char kTag[] = "TVImpl";
// With a sweep every 500 ms, a request that is 4.9 seconds old at one sweep stays, and goes at the
// next, at about 5.4 seconds.
constexpr auto kLongestWait = std::chrono::seconds(5);
constexpr unsigned kSweepEveryMs = 500;

}  // namespace

Snapshots::Snapshots(MainTask& main, CallbackCenter& callbacks, Plays& plays, MixedRecord& mix)
    : CVUMOTimer(false, main.GetTask()),
      m_main(main),
      m_callbacks(callbacks),
      m_plays(plays),
      m_mix(mix) {
    plays.AddUser(this);
}

// True means that the request is queued, not that a file exists: the outcome comes later through
// Report().
bool Snapshots::Take(const char* streamID, const char* path) {
    if (!streamID || !path || !*path) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoTivoraImpl::TakeStreamSnapshot] streamID %s, pszPathAndName %s is null",
               ShownStream(streamID).c_str(), Shown(path));
        return false;
    }
    bool isTaken = false;
    m_main.RunAsked();
    m_main.RunAndWait([&] { isTaken = DoTake(streamID, path); });
    return isTaken;
}

bool Snapshots::DoTake(const std::string& streamID, const std::string& path) {
    PlayState* play = m_plays.Find(streamID);
    if (play && play->hasSnapshot) {
        TV_LOG(ESYSLOG_WARNING, "[TakeStreamSnapshot] refused: one of %s is to come",
               ShownStream(streamID.c_str()).c_str());
        return false;
    }
    // Done before a play is begun, so a failure here leaves nothing to undo.
    if (!CreateFolderOf(path)) return false;
    if (!play) {
        if (m_mix.PrepareSingle() != 0) return false;
        play = m_plays.Begin(streamID, {});
        if (!play) return false;
        play->isForSnapshot = true;
    }
    play->hasSnapshot = true;
    m_plays.Activate(*play);
    {
        std::lock_guard lock(m_mutex);
        // Queued before decoding is switched on, as OnPicture() drops a picture that no request
        // waits for.
        m_requests.push_back({play->channel, play->request, streamID, path, Clock::now()});
        ++m_count;
    }
    if (m_count == 1) SetTimer(kSweepEveryMs, 0, false);  // one that runs would begin anew
    if (AV::EnableStreamVideoDecode(play->channel, true)) return true;
    // The application learns of this by the false alone; no report follows.
    Remove(play->request);
    StopDecoding(*play);
    return false;
}

void Snapshots::OnPicture(int channel, const I420View& picture) {
    if (m_count == 0) return;
    Request request;
    {
        std::lock_guard lock(m_mutex);
        const auto found = std::ranges::find_if(
            m_requests, [&](const Request& r) { return r.channel == channel && !r.isWriting; });
        if (found == m_requests.end()) return;
        // Claims the request: later pictures of the channel pass it by, and GiveUp() leaves it
        // alone. The copy is needed because the file is written without the lock.
        found->isWriting = true;
        request = *found;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnVideoDataCallback2], create snapshot, path:%s",
           request.path.c_str());
    const bool isWritten = WriteJpegFile(request.path.c_str(), picture);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnVideoDataCallback2], create snapshot, ret:%d",
           isWritten ? kSnapshotTaken : kSnapshotNotWritten);
    // Decoding can't be switched off here: that waits for this thread.
    m_main.Post([this, request, isWritten] {
        Remove(request.play);
        // The channel may carry another stream by now, which may have a snapshot to come itself.
        PlayState& play = m_plays.All()[size_t(request.channel)];
        // If request 7 was written but the channel now carries play 8 with a snapshot to come,
        // decoding stays on for 8.
        if (play.request == request.play || !play.hasSnapshot) StopDecoding(play);
        Report(request, isWritten ? kSnapshotTaken : kSnapshotNotWritten);
    });
}

void Snapshots::Remove(unsigned play) {
    std::lock_guard lock(m_mutex);
    // Subtracts what was really erased, so removing a play without a request leaves m_count right.
    m_count -= int(std::erase_if(m_requests, [&](const Request& r) { return r.play == play; }));
}

void Snapshots::Report(const Request& request, int code) {
    m_callbacks.OnStreamSnapshotFilePath(code, request.streamID.c_str(), request.path.c_str());
}

void Snapshots::StopDecoding(PlayState& play) {
    play.hasSnapshot = false;
    AV::EnableStreamVideoDecode(play.channel, false);
    // A play begun only for the snapshot has no other use and stops; one that the application
    // started goes on.
    if (play.isForSnapshot) return m_plays.Stop(play);
    m_plays.Activate(play);
}

// --- Those that get no picture ---

void Snapshots::GiveUp(PlayState& play) {
    Request request;
    {
        std::lock_guard lock(m_mutex);
        const auto found = std::ranges::find(m_requests, play.request, &Request::play);
        // A request being written is finished and reported by OnPicture(), so each gets one
        // report.
        if (found == m_requests.end() || found->isWriting) return;
        request = *found;
    }
    Remove(play.request);
    StopDecoding(play);
    Report(request, kSnapshotNoPicture);
}

void Snapshots::OnPlayEnding(PlayState& play, int) {
    play.isForSnapshot = false;  // it stops anyway
    GiveUp(play);
}

void Snapshots::OnStreamDeleted(const std::string& streamID) {
    PlayState* const play = m_plays.Find(streamID);
    if (!play) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamUpdated] stream:%s not found",
               ShownStream(streamID.c_str()).c_str());
        return;
    }
    if (!play->hasSnapshot) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamUpdated] stream:%s not take snapshot",
               ShownStream(streamID.c_str()).c_str());
        return;
    }
    // 1 is recorded, 2 mixed, 3 both; only 0 gives the snapshot up at once.
    const int recordFlag = (play->IsRecorded() ? 1 : 0) | (play->IsMixed() ? 2 : 0);
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamUpdated] stream:%s record flag:%d",
           ShownStream(streamID.c_str()).c_str(), recordFlag);
    if (!recordFlag) GiveUp(*play);  // records end with their media
}

void Snapshots::OnTimer(unsigned) {
    // Collected first, since GiveUp() takes m_mutex itself.
    std::vector<unsigned> expired;
    {
        std::lock_guard lock(m_mutex);
        if (m_requests.empty()) KillTimer(0);
        for (const Request& request : m_requests)
            if (Clock::now() - request.time >= kLongestWait) expired.push_back(request.play);
    }
    for (PlayState& play : m_plays.All()) {
        if (std::ranges::count(expired, play.request) == 0) continue;
        TV_LOG(ESYSLOG_WARNING,
               "KEY_RECORD [VumoTivoraImpl::OnTimer], expired snapshot found streamID:%s",
               ShownStream(play.streamID.c_str()).c_str());
        GiveUp(play);
    }
}

}  // namespace VUMO::TIVORA
