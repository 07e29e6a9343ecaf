// Plays: which stream runs on which channel of the AV layer, and what that layer says of them.

#include "av/live/av_api_impl.h"
#include "facade/tivora_impl.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

}  // namespace

// Returning true means that the request is queued. A play that can't start is reported later,
// through OnPlayStateUpdate().
bool VumoTivoraImpl::StartPlayingStream(const char* streamID, void* view,
                                        VumoStreamExtraPlayInfo* extra) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] empty streamID");
        return false;
    }
    VumoStreamExtraPlayInfo taken;
    // Takes the contents over instead of copying them: the caller's structure is left with the
    // values of a new one. Without extra, the play gets those defaults itself.
    if (extra) std::swap(taken, *extra);
    RunOnMain([this, streamID = std::string(streamID), view, taken = std::move(taken)] {
        DoStartPlaying(streamID, view, taken);
    });
    return true;
}

void VumoTivoraImpl::DoStartPlaying(const std::string& streamID, void* view,
                                    VumoStreamExtraPlayInfo extra) {
    // A stream has one play at most, so a repeated request never takes a second channel.
    if (PlayState* const play = m_plays.Find(streamID)) {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] Repeated Play Requeset, "
               "streamID: %s",
               streamID.c_str());
        if (play->phase == PlayState::Phase::Requested) return;  // its outcome is still to come
        // A recorded play keeps its parameters and its view. Either way the application is told 0,
        // as the stream is already running.
        if (!play->IsRecorded()) {
            play->params = extra.params;
            SetView(view, play->channel);
        }
        return m_callbacks.OnPlayStateUpdate(0, streamID.c_str());
    }
    // The view is attached only once the AV layer has accepted the play, so a refused one leaves
    // no view behind on its channel.
    if (PlayState* const play = BeginPlay(streamID, std::move(extra)))
        return SetView(view, play->channel);
    // Reached when no channel was free and when the AV layer refused; the application gets the
    // same code for both.
    m_callbacks.OnPlayStateUpdate(kErrorNotStarted, streamID.c_str());
}

// Takes a channel and starts the stream on it. Returns null with no channel held when either step
// fails, and leaves telling the application to the caller.
PlayState* VumoTivoraImpl::BeginPlay(const std::string& streamID, VumoStreamExtraPlayInfo extra) {
    PlayState* const play = m_plays.Assign(streamID, extra.params);
    if (!play) {
        TV_LOG(
            ESYSLOG_ERROR,
            "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, NO FREE CHANNEL: %zu "
            "streams play already",
            streamID.c_str(), m_plays.All().size());
        return nullptr;
    }
    // Reports of a former play of the stream may still be queued. This comes behind them.
    Post([play, request = play->request] {
        // The entry may have been freed and given to another play before this job runs. If it was
        // queued for request 7 and the entry now holds 8, isHeard is left for the job of request
        // 8.
        if (play->request == request) play->isHeard = true;
    });
    // The parameters travel behind the ID: stream "abc" with "k=1" is requested as "abc?k=1". In
    // m_plays it stays "abc", which later calls and reports look for.
    const std::string name = extra.params.empty() ? streamID : streamID + "?" + extra.params;
    if (!AV::PlayStream(name.c_str(), unsigned(play->channel), &extra)) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, play refused",
               streamID.c_str());
        // Gives the channel back, or refused requests would use them up one by one.
        m_plays.Free(*play);
        return nullptr;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, channel: %d",
           streamID.c_str(), play->channel);
    return play;
}

bool VumoTivoraImpl::StopPlayingStream(const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] stream: %s",
           Shown(streamID));
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] refused: no stream ID");
        return false;
    }
    // A stream that isn't played is noticed only here, in the job, and is just logged; the caller
    // has already been given true.
    RunOnMain([this, streamID = std::string(streamID)] {
        if (PlayState* const play = m_plays.Find(streamID)) return StopPlay(*play);
        TV_LOG(ESYSLOG_WARNING, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] stream: %s NOT FOUND",
               streamID.c_str());
    });
    return true;
}

// The record first: its end still needs to know the stream.
void VumoTivoraImpl::StopPlay(PlayState& play, int recordReason) {
    const std::string streamID = play.streamID;
    StopRecord(play, recordReason);
    // Detached while the channel still belongs to this play, so the next stream on it doesn't show
    // up in the old view.
    SetView(nullptr, play.channel);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] Orbex StopPlayStream %s, channel: %d",
           streamID.c_str(), play.channel);
    AV::StopPlayStream(streamID.c_str());
    // Last, because the steps above need the play's channel, and it must not be assigned again
    // before the AV layer has stopped the stream. The entry no longer describes this play
    // afterwards.
    m_plays.Free(play);
}

// Stops every play, recorded or not, and with it the record. It works on m_plays directly instead
// of posting, so it has to be called on "mt".
void VumoTivoraImpl::StopAllPlayRecord() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::StopAllPlayRecord]");
    // StopPlay() frees entries during the loop, which therefore relies on Free() leaving them in
    // their place. Free entries have no stream to stop.
    for (PlayState& play : m_plays.All())
        if (play.phase != PlayState::Phase::Free) StopPlay(play);
}

// --- What the AV layer reports ---

void VumoTivoraImpl::OnPlayStateUpdate(const char*, const char*, AV::VumoAVAPIState state,
                                       const char* streamID) {
    // Handled within the call, not posted again as the quality reports are.
    if (streamID) HandlePlayState(streamID, state);
}

void VumoTivoraImpl::HandlePlayState(const std::string& streamID, AV::VumoAVAPIState state) {
    PlayState* const play = m_plays.Find(streamID);
    TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::OnPlayStateUpdate] stream: %s, state: %d%s",
           streamID.c_str(), state, play && play->isHeard ? "" : ", of a former play");
    // Drops reports that come before the job queued by BeginPlay() has set isHeard: they belong to
    // an earlier play of the same stream and would otherwise end the new one.
    if (!play || !play->isHeard) return;
    if (state == AV::kStateBegin) {
        play->phase = PlayState::Phase::Started;
        return;
    }
    if (state == AV::kStateEnd) {
        // Only a play that had begun is ended by this. One still in Requested stays, waiting for
        // its own outcome.
        if (play->phase == PlayState::Phase::Started) StopPlay(*play);
        return;
    }

    // States other than begin and end are failures. What the report below needs is copied first,
    // because StopPlay() frees the entry.
    const int channel = play->channel;
    const std::string path = play->recordPath;
    // The state is added to a base, so the reason also tells which failure it was: state 3 gives
    // kRecordPlayFailed + 3.
    const int reason = kRecordPlayFailed + int(state);
    StopPlay(*play, reason);
    // An empty path means that there was no record, so there is no end to report.
    if (!path.empty()) AV::GetAVApiImpl()->NotifyRecordEnd(channel, streamID, reason, path);
}

void VumoTivoraImpl::OnPlayQulityUpdate(const char* streamID, AV::PlayQuality quality) {
    if (!streamID) return;
    // Posted with copies and without a look at m_plays, so a last report may still arrive after
    // the stream was stopped.
    Post([this, streamID = std::string(streamID), quality] {
        m_callbacks.OnPlayQualityUpdate(streamID.c_str(), quality);
    });
}

// --- Operations on a channel ---

void VumoTivoraImpl::SetView(void* view, int channel) {
    // The call to the AV layer is handed to m_views as a function, which receives the view to
    // show. A null view detaches, as StopPlay() does.
    m_views.SetResource(view, channel,
                        [channel](void* shown) { AV::SetView(shown, unsigned(channel)); });
}

bool VumoTivoraImpl::UpdatePlayingView(void* view, const char* streamID) {
    return DoWithChannel("UpdatePlayView", streamID,
                         [this, view](int channel) { SetView(view, channel); });
}

bool VumoTivoraImpl::SetPlayVolume(int volume, const char* streamID) {
    // Null and empty IDs both skip the lookup and set the volume with channel -1, so this also
    // works when nothing is played.
    if (streamID && *streamID)
        return DoWithChannel("SetPlayVolume", streamID,
                             [volume](int channel) { AV::SetPlayVolume(volume, channel); });
    RunOnMain([volume] { AV::SetPlayVolume(volume, -1); });
    return true;
}

// Runs a job with the channel of a stream. The channel is looked up on "mt" just before the job,
// so it can't be one that has passed to another stream meanwhile. Returning true means queued; a
// stream that isn't played is only logged.
bool VumoTivoraImpl::DoWithChannel(const char* function, const char* streamID,
                                   std::function<void(int)> job) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "[%s] refused: no stream ID", function);
        return false;
    }
    // function is kept as a bare pointer and read when the job runs, so callers must pass a
    // literal or other text that lasts; streamID is copied.
    RunOnMain([this, function, streamID = std::string(streamID), job = std::move(job)] {
        if (const PlayState* const play = m_plays.Find(streamID)) return job(play->channel);
        TV_LOG(ESYSLOG_WARNING, "[%s] stream %s is not played", function, streamID.c_str());
    });
    return true;
}

}  // namespace VUMO::TIVORA
