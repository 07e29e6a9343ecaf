// Records of single streams. Each that was asked for ends with one OnRecordEnd.

#include <algorithm>
#include <climits>

#include "av/live/av_api_impl.h"
#include "av/settings/av_context.h"
#include "av/settings/setting.h"
#include "base/file.h"
#include "facade/tivora_impl.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

// Takes all up to the last slash as the folder: "/a/b/c.flv" gives "/a/b/", "/c.flv" gives "/". A
// bare "c.flv" gives an empty folder and is refused without asking vumofolder_ensure().
bool CreateFolderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    const std::string folder = path.substr(0, slash == std::string::npos ? 0 : slash + 1);
    if (!folder.empty() && vumofolder_ensure(folder.c_str())) return true;
    TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [VumoTivoraImpl::CreateDir] fail to create dir:%s of path %s",
           folder.c_str(), path.c_str());
    return false;
}

// The limit is applied while the value is still unsigned: 3000000000 becomes 2147483647 and not a
// negative int.
int Clamped(uint32_t value) {
    return int(std::min<uint32_t>(value, INT_MAX));
}

}  // namespace

// True says only that the start was queued; DoStartRecord() does the work and tells of a refusal
// through OnRecordEnd. A null stream ID or a null or empty path is refused right here, with false
// and no callback.
bool VumoTivoraImpl::StartRecordSingleStream(const char* streamID, const char* path, int type,
                                             int fragmentSeconds,
                                             const VumoRecordSingleStreamConfig* config) {
    if (!streamID || !path || !*path) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoTivoraImpl::StartRecordSingleStream] streamID %s, pszPath %s is null",
               Shown(streamID), Shown(path));
        return false;
    }
    // Posted also from "mt": a callback finishes first.
    ++m_queuedStarts;
    // The request owns copies of the strings and the config, because the caller's pointers need
    // not outlive this call. A null config becomes a default one.
    Post([this, request = RecordRequest{streamID, path, type, fragmentSeconds,
                                        config ? *config : VumoRecordSingleStreamConfig()}] {
        --m_queuedStarts;
        DoStartRecord(request);
    });
    return true;
}

// Room, folder, engine and source are checked in this order, and the first failure ends the
// request through RefuseRecord(). After that the record joins the play its stream already has, or
// BeginPlay() makes one for it.
void VumoTivoraImpl::DoStartRecord(const RecordRequest& request) {
    AV::VumoAVApiImpl& av = *AV::GetAVApiImpl();
    if (!m_room || m_isEnding) {
        TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [StartRecordSingleStream] stream %s: call InitSDK first",
               request.streamID.c_str());
        return RefuseRecord(request, kErrorNotStarted);
    }
    if (!CreateFolderOf(request.path)) return RefuseRecord(request, kRecordNoFolder);
    // Outside single and mix record mode the engine is started here for recording alone. In that
    // mode it is left as it is and has to be running already.
    if (!AV::GetSetting().singleAndMixRecordMode.Get()) {
        av.StartEngine(AVE::EngineMode::RecordOnly);
    } else if (!av.IsEngineStarted()) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_RECORD [StartRecordSingleStream] stream %s: in single and mix record mode a "
               "mixed record has to run first",
               request.streamID.c_str());
        return RefuseRecord(request, kRecordEngineNotRunning);
    }
    if (request.config.isExternal) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_RECORD [StartRecordSingleStream] stream %s: this build has no external sources",
               request.streamID.c_str());
        return RefuseRecord(request, kErrorNotStarted);
    }

    if (PlayState* const play = m_plays.Find(request.streamID)) {
        // Read before RecordPlay(): a refusal reported from inside it reaches OnRecordEnd(), which
        // stops the play, so the pointer may be stale afterwards.
        const bool isStarted = play->phase == PlayState::Phase::Started;
        if (play->IsRecorded()) {
            TV_LOG(ESYSLOG_ERROR,
                   "KEY_RECORD [StartRecordSingleStream] stream %s is recorded already, into %s",
                   request.streamID.c_str(), play->recordPath.c_str());
            RefuseRecord(request, kErrorNotStarted);
        } else {
            RecordPlay(*play, request);
        }
        if (isStarted) m_callbacks.OnPlayStateUpdate(0, request.streamID.c_str());
        return;
    }
    if (PlayState* const play = BeginPlay(request.streamID, {})) return RecordPlay(*play, request);
    RefuseRecord(request, kErrorNotStarted);
    m_callbacks.OnPlayStateUpdate(kErrorNotStarted, request.streamID.c_str());
}

// Goes to m_callbacks directly and not through OnRecordEnd() of this class, which looks for a play
// with that stream and path. A second request for the same stream and path would match the running
// record there and stop it.
void VumoTivoraImpl::RefuseRecord(const RecordRequest& request, int reason) {
    m_callbacks.OnRecordEnd(request.streamID.c_str(), request.path.c_str(), reason);
}

// Needs a play without a record, since recordPath is overwritten. The play is not touched after
// AV::StartRecord(), which may already have ended it.
void VumoTivoraImpl::RecordPlay(PlayState& play, const RecordRequest& request) {
    const int channel = play.channel;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::StartRecordSingleStream] stream: %s, channel: %d, path: %s",
           request.streamID.c_str(), channel, request.path.c_str());
    // First, since a refusal may be reported from inside StartRecord().
    play.recordPath = request.path;
    // kMuxerAudio gives audio on and video off, kMuxerVideo the reverse, kMuxerBoth both on, and a
    // type outside these three both off. The switches act on the channel, so they also reach a
    // play that was running before the record.
    const bool hasAudio = request.type == kMuxerAudio || request.type == kMuxerBoth;
    const bool hasVideo = request.type == kMuxerVideo || request.type == kMuxerBoth;
    AV::ActivateAudioPlayStream(channel, hasAudio);
    AV::ActivateVideoPlayStream(channel, hasVideo, AV::VideoStreamLayer(request.config.videoLayer));
    AV::StartRecord(request.path.c_str(), channel, request.type, request.fragmentSeconds, false, 0,
                    {.separate = request.config.separate,
                     .externalVideoBitrate = request.config.externalVideoBitrate});
}

// Ends the whole play and not just its record. True comes back also for a stream that is not
// played; that case is only logged.
bool VumoTivoraImpl::StopRecordSingleStream(const char* streamID) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "[StopRecordSingleStream] refused: no stream ID");
        return false;
    }
    RunOnMain([this, streamID = std::string(streamID)] {
        PlayState* const play = m_plays.Find(streamID);
        TV_LOG(play ? ESYSLOG_NOTICE : ESYSLOG_WARNING,
               "KEY_RECORD [VumoTivoraImpl::StopRecordSingleStream] stream: %s%s", streamID.c_str(),
               play ? "" : " is not played");
        if (play) StopPlay(*play);
    });
    return true;
}

// The file closes in its own time; its end is reported after the current job.
void VumoTivoraImpl::StopRecord(PlayState& play, int reason) {
    if (!play.IsRecorded()) return;
    // Listed before AV::StopRecord(), so the end is found even if it is reported at once. The
    // exchange empties recordPath, and OnRecordEnd() then no longer takes this end for one the
    // play has to be stopped for.
    m_endingRecords.push_back({play.streamID, std::exchange(play.recordPath, {})});
    AV::StopRecord(play.channel, false, reason);
}

// --- What the AV layer reports ---

void VumoTivoraImpl::OnRecordBegin(const char* streamID, const char* path) {
    m_callbacks.OnRecordBegin(streamID, path);
}

void VumoTivoraImpl::OnRecordEnd(const char* streamID, const char* path, int reason) {
    const RecordID record{streamID ? streamID : "", path ? path : ""};
    // Of two records of the same stream and path the stopped one ends first.
    const auto stopped = std::find(m_endingRecords.begin(), m_endingRecords.end(), record);
    // Say stream s records into a.flv, is stopped, and is started into a.flv again. The first end
    // erases the listed entry and leaves the new record alone; the second finds no entry, matches
    // the play and stops it.
    if (stopped != m_endingRecords.end()) {
        m_endingRecords.erase(stopped);
    } else if (PlayState* const play = m_plays.Find(record.streamID);
               play && play->recordPath == record.path) {
        // It ended by itself, and the play served it.
        play->recordPath.clear();
        StopPlay(*play);
    }
    // Told last, when the list and the play are up to date. An end that matched neither is passed
    // on as well.
    m_callbacks.OnRecordEnd(streamID, path, reason);
}

void VumoTivoraImpl::OnRecordVideoSizeChanged(const char* streamID, int width, int height) {
    m_callbacks.OnRecordVideoSizeChanged(streamID, width, height);
}

void VumoTivoraImpl::OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) {
    m_callbacks.OnRecordRemoteMicOperation(streamID, operation, reason);
}

void VumoTivoraImpl::OnRecordFilePath(const char* streamID, const char* path, int kind,
                                      unsigned first, unsigned second) {
    // A kind other than plain audio or plain video is told as kMuxerBoth.
    const int type = kind == kMuxerAudio || kind == kMuxerVideo ? kind : kMuxerBoth;
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordFilePath(streamID, path, type, first, second); });
}

void VumoTivoraImpl::OnAVEngineStop() {
    m_callbacks.OnAVEngineStop();
}

// --- Queries ---

bool VumoTivoraImpl::GetRecordStatus(const char* streamID, VumoRecordStatus& status) {
    // While this stays false, status is left as it was: its fields are written only after
    // GetMuxerStatus() has succeeded.
    bool found = false;
    RunOnMainAndWait([&] {
        int channel = -1;
        if (streamID) {
            const PlayState* const play = m_plays.Find(streamID);
            // Without a record the channel would tell of its former one.
            if (!play || !play->IsRecorded()) {
                TV_LOG(ESYSLOG_NOTICE,
                       "[VumoTivoraImpl::GetRecordStatus] cannot find channel %s: not %s", streamID,
                       play ? "recorded" : "played");
                return;
            }
            channel = play->channel;
        }
        AV::MuxerStatus muxer;
        if (!AV::GetMuxerStatus(channel, muxer)) return;
        // A path longer than the field is cut, and snprintf still terminates it.
        snprintf(status.path, sizeof status.path, "%s", muxer.path ? muxer.path : "");
        status.timeMs = Clamped(muxer.timeMs);
        status.fileSize = Clamped(muxer.fileSize);
        found = true;
    });
    return found;
}

// Zero is the answer for a null ID and for a stream without a play.
unsigned VumoTivoraImpl::GetRecordLastMediaSideTime(const char* streamID) {
    if (!streamID) return 0;
    unsigned timeMs = 0;
    RunOnMainAndWait([&] {
        if (const PlayState* const play = m_plays.Find(streamID))
            timeMs = AV::GetMuxerLastSideInfoTime(play->channel);
        else
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoTivoraImpl::GetRecordLastMediaSideTime] cannot find channel %s", streamID);
    });
    return timeMs;
}

}  // namespace VUMO::TIVORA
