/*
 * Records single streams to files and tells the application how each record ended. Start() and
 * Stop() check their arguments and post a job; the job finds or begins a play or an external
 * stream, notes the path in it and lets the AV layer write from its channel. A stop moves the
 * stream ID and path into m_ending, where the later report from the AV layer finds them. A record
 * that ends without a stop is found by the path that its play or external stream still holds.
 * Refusals reach the application through the same end callback.
 */
#include "facade/records.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "facade/log.h"
#include "facade/output_folder.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

// Keeps the conversion to int from turning negative: 3000000000 becomes 2147483647, while 5000
// stays 5000.
int Clamped(uint32_t value) {
    return int(std::min<uint32_t>(value, INT_MAX));
}

}  // namespace

Records::Records(MainTask& main, CallbackCenter& callbacks, Plays& plays, ExternalStreams& external,
                 MixedRecord& mix)
    : m_main(main), m_callbacks(callbacks), m_plays(plays), m_external(external), m_mix(mix) {
    // Through this registration m_plays reaches OnPlayEnding() and OnStoppingAll().
    plays.AddUser(this);
}

// True means only that the job was posted. What fails later, such as a missing folder or a stream
// that is recorded already, comes as OnRecordEnd with a reason.
bool Records::Start(const char* streamID, const char* path, int type, int fragmentSeconds,
                    const VumoRecordSingleStreamConfig* config) {
    if (!streamID || !path || !*path) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoTivoraImpl::StartRecordSingleStream] streamID %s, pszPath %s is null",
               ShownStream(streamID).c_str(), Shown(path));
        return false;
    }
    if (m_plays.IsTooLate("StartRecordSingleStream")) return false;
    // Texts and config are copied into the request, since the caller's pointers may be gone when
    // the job runs. A null config becomes a default one.
    m_main.Post([this, request = Request{streamID, path, type, fragmentSeconds,
                                         config ? *config : VumoRecordSingleStreamConfig()}] {
        DoStart(request);
    });
    return true;
}

// The first three checks come before a play or an external stream is begun, so a refusal there
// leaves nothing to release. External requests branch off before the plays are searched; the
// others join an existing play or begin a new one.
void Records::DoStart(const Request& request) {
    if (!m_plays.IsOpen()) {
        TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [StartRecordSingleStream] stream %s: call InitSDK first",
               ShownStream(request.streamID.c_str()).c_str());
        return Refuse(request, kErrorNotStarted);
    }
    if (!CreateFolderOf(request.path)) return Refuse(request, kRecordNoFolder);
    if (const int reason = m_mix.PrepareSingle(); reason != kRecordEndedWell) {
        TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [StartRecordSingleStream] stream %s refused: %s",
               ShownStream(request.streamID.c_str()).c_str(),
               reason == kRecordMixRuns
                   ? "a mixed record runs that allows no others beside it"
                   : "in single and mix record mode a mixed record has to run first");
        return Refuse(request, reason);
    }
    if (request.config.isExternal) return RecordExternal(request);

    if (PlayState* const play = m_plays.Find(request.streamID)) {
        // Read before RecordPlay() works on the play. A play that had started already gets a state
        // update of 0 below, whether its record was begun or refused.
        const bool isStarted = play->phase == PlayState::Phase::Started;
        if (play->IsRecorded()) {
            TV_LOG(ESYSLOG_ERROR,
                   "KEY_RECORD [StartRecordSingleStream] stream %s is recorded already, into %s",
                   ShownStream(request.streamID.c_str()).c_str(), play->recordPath.c_str());
            // The running record goes on with its own path; the refusal carries the path of the
            // new request.
            Refuse(request, kErrorNotStarted);
        } else {
            RecordPlay(*play, request);
        }
        if (isStarted) m_callbacks.OnPlayStateUpdate(0, request.streamID.c_str());
        return;
    }
    if (PlayState* const play = m_plays.Begin(request.streamID, {}))
        return RecordPlay(*play, request);
    // Two reports, because the request needed a new play as well: first the end of the record,
    // then the failure of the play.
    Refuse(request, kErrorNotStarted);
    m_callbacks.OnPlayStateUpdate(kErrorNotStarted, request.streamID.c_str());
}

// Reports the end at once and without an entry in m_ending, because AV::StartRecord() was not
// called for this request.
void Records::Refuse(const Request& request, int reason) {
    m_callbacks.OnRecordEnd(request.streamID.c_str(), request.path.c_str(), reason);
}

void Records::RecordPlay(PlayState& play, const Request& request) {
    const int channel = play.channel;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::StartRecordSingleStream] stream: %s, channel: %d, path: %s",
           ShownStream(request.streamID.c_str()).c_str(), channel, request.path.c_str());
    // First, since a refusal may be reported from inside StartRecord().
    play.recordPath = request.path;
    m_plays.Rename(play, request.streamID);
    // A mixed play keeps its switches. Any other goes back to the defaults, so that settings from
    // an earlier use don't carry over.
    if (!play.IsMixed()) play.switches = {};
    play.recordType = request.type;
    play.videoLayer = request.config.videoLayer;
    play.isForSnapshot = false;
    m_plays.Activate(play);
    // The false marks the number as the channel of a play; RecordExternal() passes true with the
    // index of an external stream. The matching StopRecord() has to give the same flag.
    AV::StartRecord(request.path.c_str(), channel, request.type, request.fragmentSeconds, false, 0,
                    {.separate = request.config.separate,
                     .externalVideoBitrate = request.config.externalVideoBitrate});
}

bool Records::Stop(const char* streamID) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "[StopRecordSingleStream] refused: no stream ID");
        return false;
    }
    // One ID may name both a play and an external stream, so both are looked up and both records
    // are stopped. Stop() returns true whatever is found here.
    m_main.Post([this, streamID = std::string(streamID)] {
        PlayState* const play = m_plays.Find(streamID);
        if (play) {
            TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::StopRecordSingleStream] stream: %s",
                   ShownStream(streamID.c_str()).c_str());
            // Must come before the release below, since StopRecord() takes the stream ID and the
            // channel from the play.
            if (play->IsRecorded()) StopRecord(*play, 0);
            if (play->IsMixed())
                TV_LOG(ESYSLOG_NOTICE,
                       "KEY_RECORD [VumoTivoraImpl::StopRecordSingleStream] is mix recording "
                       "stream: %s",
                       ShownStream(streamID.c_str()).c_str());
            m_plays.Release(*play);
        }
        ExternalStream* const external = m_external.Find(streamID);
        if (external && external->IsRecorded()) {
            TV_LOG(ESYSLOG_NOTICE,
                   "KEY_RECORD [VumoTivoraImpl::StopRecordSingleStream] external stream %s",
                   ShownStream(streamID.c_str()).c_str());
            // Read before StopRecord(), which releases the stream.
            if (external->isMixed)
                TV_LOG(ESYSLOG_NOTICE,
                       "KEY_RECORD [VumoTivoraImpl::StopRecordSingleStream] is mix recording "
                       "external stream: %s",
                       ShownStream(streamID.c_str()).c_str());
            StopRecord(*external);
        }
        // Tests for null only: both may have been released above, so their fields must not be read
        // here.
        if (!play && !external)
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::GetPlayChn] NOT FOUND, stream: %s",
                   ShownStream(streamID.c_str()).c_str());
    });
    return true;
}

// The file closes in its own time; its end is reported after the current job.
void Records::StopRecord(PlayState& play, int reason) {
    // Moving the path out of the play leaves it free for a new record while the old file still
    // closes. The entry keeps externalIndex at -1, by which OnEnd() tells it from those of
    // external streams.
    m_ending.push_back({play.streamID, std::exchange(play.recordPath, {})});
    AV::StopRecord(play.channel, false, reason);
}

// The error of a failed play is added to a base: error 3 gives the reason kRecordPlayFailed + 3,
// while 0 is an ordinary stop.
void Records::OnPlayEnding(PlayState& play, int error) {
    if (play.IsRecorded()) StopRecord(play, error ? kRecordPlayFailed + error : 0);
}

// --- What the AV layer reports ---

void Records::OnEnd(const char* avStreamID, const char* path, int reason) {
    // Null stands for the mixed record, but an empty name for a single stream, so the two must be
    // kept apart.
    if (!avStreamID) return m_mix.OnEnd(path, reason);
    const std::string_view endedPath = path ? path : "";
    // Used when neither search below finds the record; otherwise the ID noted with the record
    // replaces it.
    std::string streamID = m_plays.GivenID(avStreamID);
    // The AV layer has no name for a stream that it refused to play.
    const auto hasEnded = [&](const std::string& recordedID, const std::string& recordPath) {
        // With an empty name the path alone decides. Otherwise the recorded ID is first turned
        // into the AV layer's form, because the report uses that form.
        return recordPath == endedPath && (!*avStreamID || AVStreamID(recordedID) == avStreamID);
    };
    // Of two records of the same stream and path the stopped one ends first.
    const auto stopped = std::ranges::find_if(m_ending, [&](const RecordID& record) {
        return record.externalIndex < 0 && hasEnded(record.streamID, record.path);
    });
    const auto play = std::ranges::find_if(m_plays.All(), [&](const PlayState& play) {
        return hasEnded(play.streamID, play.recordPath);
    });
    // Say stream "a" is recorded into x.flv, stopped, and started again into x.flv. The first
    // report takes the entry from m_ending and leaves the play alone. If the new record then ends
    // by itself, the second report finds no entry and clears the play's path.
    if (stopped != m_ending.end()) {
        streamID = stopped->streamID;
        m_ending.erase(stopped);
    } else if (play != m_plays.All().end()) {
        // It ended by itself, and the play served it.
        streamID = play->streamID;
        // Cleared before the release, so that the play no longer holds a finished record when
        // m_plays gets it back.
        play->recordPath.clear();
        m_plays.Release(*play);
    }
    m_callbacks.OnRecordEnd(streamID.c_str(), path, reason);
}

void Records::OnPlayEvent(int event, const std::string& streamID) {
    // Other events don't concern records. Of these two, the application gets true when the play
    // came back and false when it broke off.
    if (event != AV::kPlayCameBack && event != AV::kPlayBrokeOff) return;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnOrbexEvent], pszStreamID = %s, event = %d",
           ShownStream(streamID.c_str()).c_str(), event);
    const PlayState* const play = m_plays.Find(streamID);
    if (!play) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnOrbexEvent] stream: %s, CHANNEL NOT FOUND",
               ShownStream(streamID.c_str()).c_str());
    } else if (play->IsRecorded()) {
        m_callbacks.OnRecordEvent(play->streamID.c_str(), event == AV::kPlayCameBack);
    }
}

// --- Streams that the application feeds ---

void Records::RecordExternal(const Request& request) {
    ExternalStream* const stream = m_external.Begin(request.streamID);
    // Begin() may return a stream whose record is running. That record goes on, and only the new
    // request is refused.
    if (!stream || stream->IsRecorded()) return Refuse(request, kErrorNotStarted);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::StartRecordSingleStream] external stream: %s, channel: %d, "
           "path: %s",
           ShownStream(request.streamID.c_str()).c_str(), stream->index, request.path.c_str());
    // Set before the start, as in RecordPlay(), because OnExternalEnd() finds a record that was
    // not stopped by this path.
    stream->recordPath = request.path;
    AV::StartRecord(request.path.c_str(), stream->index, request.type, request.fragmentSeconds,
                    true, 0,
                    {.separate = request.config.separate,
                     .externalVideoBitrate = request.config.externalVideoBitrate});
}

void Records::StopRecord(ExternalStream& stream) {
    // The index is noted too, since OnExternalEnd() is given an index and no stream ID. This comes
    // before the release, while the fields can still be read.
    m_ending.push_back({stream.streamID, std::exchange(stream.recordPath, {}), stream.index});
    AV::StopRecord(stream.index, true, 0);
    m_external.Release(stream);
}

void Records::OnStoppingAll() {
    for (ExternalStream& stream : m_external.All())
        if (stream.IsRecorded()) StopRecord(stream);
}

// Works like OnEnd(), with the index in place of the name: a stopped record goes first, then a
// stream that still holds the path. Without a match the end is reported with an empty stream ID.
void Records::OnExternalEnd(int index, const char* path, int reason) {
    const std::string_view endedPath = path ? path : "";
    std::string streamID;
    const auto stopped = std::ranges::find_if(m_ending, [&](const RecordID& record) {
        return record.externalIndex == index && record.path == endedPath;
    });
    const auto stream = std::ranges::find_if(m_external.All(), [&](const ExternalStream& stream) {
        return stream.index == index && stream.recordPath == endedPath;
    });
    if (stopped != m_ending.end()) {
        streamID = stopped->streamID;
        m_ending.erase(stopped);
    } else if (stream != m_external.All().end()) {
        // It ended by itself.
        streamID = stream->streamID;
        stream->recordPath.clear();
        m_external.Release(*stream);
    }
    m_callbacks.OnRecordEnd(streamID.c_str(), path, reason);
}

// --- Queries ---

bool Records::GetStatus(const char* streamID, VumoRecordStatus& status) {
    bool isFound = false;
    m_main.RunAsked();
    // The job may write through references to the caller's variables, because this call waits
    // until it has run.
    m_main.RunAndWait([&] { isFound = DoGetStatus(streamID, status); });
    return isFound;
}

bool Records::DoGetStatus(const char* streamID, VumoRecordStatus& status) {
    // Stays -1 for the mixed record, which a null stream ID asks for.
    int channel = -1;
    if (streamID) {
        const PlayState* const play = m_plays.Find(streamID);
        // Without a record the channel would tell of its former one.
        if (!play || !play->IsRecorded()) {
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoTivoraImpl::GetRecordStatus] cannot find channel %s: not %s", streamID,
                   play ? "recorded" : "played");
            return false;
        }
        channel = play->channel;
    } else if (!m_mix.IsRunning()) {
        return false;
    }
    AV::MuxerStatus muxer;
    // The caller's status is written only after this succeeds, so it is unchanged whenever false
    // is returned.
    if (!AV::GetMuxerStatus(channel, muxer)) return false;
    // A path too long for the field is cut but still terminated, and a null path becomes empty
    // text.
    snprintf(status.path, sizeof status.path, "%s", muxer.path ? muxer.path : "");
    status.timeMs = Clamped(muxer.timeMs);
    status.fileSize = Clamped(muxer.fileSize);
    return true;
}

unsigned Records::GetLastMediaSideTime(const char* streamID) {
    // A result of 0 also stands for a null ID and for a stream that has no play.
    if (!streamID) return 0;
    unsigned timeMs = 0;
    m_main.RunAndWait([&] {
        if (const PlayState* const play = m_plays.Find(streamID))
            timeMs = AV::GetMuxerLastSideInfoTime(play->channel);
        else
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoTivoraImpl::GetRecordLastMediaSideTime] cannot find channel %s", streamID);
    });
    return timeMs;
}

}  // namespace VUMO::TIVORA
