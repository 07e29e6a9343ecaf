/*
 * Turns the application's requests into jobs on the main task, where each stream is tied to a
 * channel and started, changed or stopped. A play goes from Requested to Started when the AV layer
 * reports its begin, and all endings run through End(), which tells the registered users before
 * the channel is given back. What a channel receives is worked out anew by Activate() from its
 * records, its snapshot and the application's switches. Whoever changes one of these has to call
 * it afterwards.
 */
#include "facade/plays.h"

#include "av/settings/task_runner.h"
#include "facade/log.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

Plays::Plays(MainTask& main, CallbackCenter& callbacks)
    : m_main(main),
      m_callbacks(callbacks),
      m_table(AV::GetMaxPlayChannelCount()),
      m_views(main.GetTask(), [&main] { return main.NextSeq(); }) {}

bool Plays::IsTooLate(const char* function) const {
    // The thread is checked first, so m_isOpen is read only on the main task. Other callers get
    // false here, and Begin() refuses their play later if the SDK is closed.
    if (!m_main.IsCurrent() || m_isOpen) return false;
    TV_LOG(ESYSLOG_ERROR, "[%s] refused in a callback: call InitSDK first", function);
    return true;
}

bool Plays::Start(const char* streamID, void* view, VumoStreamExtraPlayInfo* extra) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] empty streamID");
        return false;
    }
    if (IsTooLate("StartPlayingStream")) return false;
    VumoStreamExtraPlayInfo taken;
    // The swap leaves the caller's struct with default contents; the job owns the rest, since it
    // may run after the caller has returned.
    if (extra) std::swap(taken, *extra);
    m_main.Post([this, streamID = std::string(streamID), view, taken = std::move(taken)] {
        DoStart(streamID, view, taken);
    });
    // True only means that the request was queued. A refusal in Begin() reaches the application as
    // kErrorNotStarted.
    return true;
}

void Plays::DoStart(const std::string& streamID, void* view, VumoStreamExtraPlayInfo extra) {
    if (PlayState* const play = Find(streamID)) {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] Repeated Play Requeset, "
               "streamID: %s",
               ShownStream(streamID.c_str()).c_str());
        // The application wants the play itself now, so it no longer exists for a snapshot alone.
        play->isForSnapshot = false;
        if (play->phase == PlayState::Phase::Requested) return;  // its outcome is still to come
        // While a record or a mix uses the stream, its view and parameters stay as they are.
        if (!play->IsRecorded() && !play->IsMixed()) {
            play->params = extra.params;
            SetView(view, play->channel);
        }
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, notify av state "
               "begin",
               ShownStream(streamID.c_str()).c_str());
        // The stream runs already and nothing is started anew, so success is reported from here.
        return m_callbacks.OnPlayStateUpdate(0, streamID.c_str());
    }
    if (PlayState* const play = Begin(streamID, std::move(extra))) {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStream] stream: %s, channel: %d, view: %p",
               ShownStream(streamID.c_str()).c_str(), play->channel, view);
        return SetView(view, play->channel);
    }
    m_callbacks.OnPlayStateUpdate(kErrorNotStarted, streamID.c_str());
}

PlayState* Plays::Begin(const std::string& streamID, VumoStreamExtraPlayInfo extra) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, params: %s",
           ShownStream(streamID.c_str()).c_str(), Hidden(extra.params.c_str()));
    // Checked on the main task, so it sees the state that holds when the job runs, not when the
    // application called.
    if (!m_isOpen) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s: call InitSDK first",
               ShownStream(streamID.c_str()).c_str());
        return nullptr;
    }
    PlayState* const play = m_table.Assign(streamID, extra.params);
    if (!play) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, NO FREE CHANNEL: "
               "%zu streams play already",
               ShownStream(streamID.c_str()).c_str(), m_table.All().size());
        return nullptr;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::AssignPlayChn] found available channel %d for %s",
           play->channel, ShownStream(streamID.c_str()).c_str());
    // Reports of a former play of the stream may still be queued. This comes behind them.
    AV::PostToMainTask([play, request = play->request] {
        // The channel may have been freed and taken again before this runs. If request 7 has given
        // way to 8, the numbers differ and the newer play isn't marked by the older job.
        if (play->request == request) play->isHeard = true;
    });
    // The AV layer gets the parameters with the name: "s" and "a=1" become "s?a=1".
    const std::string name = extra.params.empty() ? streamID : streamID + "?" + extra.params;
    if (!AV::PlayStream(name.c_str(), unsigned(play->channel), &extra)) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PLAY [VumoTivoraImpl::StartPlayingStreamInner] stream: %s, play refused",
               ShownStream(streamID.c_str()).c_str());
        // Gives the channel back at once, or it would stay Requested with no report to end it.
        m_table.Free(*play);
        return nullptr;
    }
    // Nothing records the new play yet, so this asks for both audio and video.
    Activate(*play);
    return play;
}

bool Plays::Stop(const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] stream: %s",
           ShownStream(streamID).c_str());
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] refused: no stream ID");
        return false;
    }
    // The stream is looked up when the job runs, so a Start() queued earlier has taken effect by
    // then. A stream that isn't found is only logged; the caller has got true already.
    m_main.Post([this, streamID = std::string(streamID)] {
        if (PlayState* const play = Find(streamID)) return Stop(*play);
        TV_LOG(ESYSLOG_WARNING, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] stream: %s NOT FOUND",
               ShownStream(streamID.c_str()).c_str());
    });
    TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] stream: %s ret",
           ShownStream(streamID).c_str());
    return true;
}

// Its users first: what they end still needs to know the stream.
void Plays::End(PlayState& play, int error) {
    // A copy, because the users get the play itself and may change it.
    const std::string streamID = play.streamID;
    for (IPlayUser* const user : m_users) user->OnPlayEnding(play, error);
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::ResetPlayView] channel: %d", play.channel);
    SetView(nullptr, play.channel);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PLAY [VumoTivoraImpl::StopPlayingStream] Orbex StopPlayStream %s, channel: %d",
           ShownStream(streamID.c_str()).c_str(), play.channel);
    AV::StopPlayStream(streamID.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::FreePlayChnInner] found channel %d", play.channel);
    // Comes last: it clears the stream ID and lets Assign() hand the channel out again. No state
    // update is sent from here.
    m_table.Free(play);
}

void Plays::Release(PlayState& play) {
    if (!play.IsRecorded() && !play.IsMixed()) return Stop(play);
    // Something still needs the stream, so it runs on with only the media for that.
    Activate(play);
}

void Plays::Activate(const PlayState& play) {
    // recordType can be left over from a finished record, so it counts only while there is a path;
    // mixType is 0 outside a mix and needs no such check. A stream recorded for audio and mixed
    // for video needs both.
    const int recorded = (play.IsRecorded() ? play.recordType : 0) | play.mixType;
    const int types = recorded ? recorded : int{kMuxerBoth};
    const PlayState::Switches& wanted = play.switches;
    // A snapshot's pictures would get into a record as well.
    const bool forSnapshot = play.hasSnapshot && !(recorded & kMuxerVideo);
    // A switch set by the application beats what the records need. A pending snapshot still turns
    // video on against a switch, unless the record takes video too.
    AV::ActivateAudioPlayStream(play.channel, wanted.audio.value_or(types & kMuxerAudio));
    AV::ActivateVideoPlayStream(play.channel,
                                wanted.video.value_or(types & kMuxerVideo) || forSnapshot,
                                AV::VideoStreamLayer(wanted.videoLayer.value_or(play.videoLayer)));
}

void Plays::StopAll() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::StopAllPlayRecord]");
    // The users hear of it before the first play stops, so they can tell this from single endings.
    // The phase is then looked at play by play, which skips those that ended meanwhile.
    for (IPlayUser* const user : m_users) user->OnStoppingAll();
    for (PlayState& play : m_table.All())
        if (play.phase != PlayState::Phase::Free) Stop(play);
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::ResetPlayChn] done");
}

// --- What the AV layer reports ---

void Plays::OnState(AV::VumoAVAPIState state, const std::string& streamID) {
    PlayState* const play = Find(streamID);
    TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::OnPlayStateUpdate] stream: %s, state: %d",
           ShownStream(streamID.c_str()).c_str(), state);
    // After a quick stop and start of one stream, a late report of the first play finds the second
    // by name. isHeard is still false then, so the report is dropped.
    if (!play || !play->isHeard) {  // of a former play
        TV_LOG(ESYSLOG_ERROR,
               "[VumoTivoraImpl::OnPlayStateUpdate] stream: %s, state: %d, CHANNEL NOT FOUND",
               ShownStream(streamID.c_str()).c_str(), state);
        return;
    }
    if (state == AV::kStateBegin) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::SetPlayStateInner] channel %d, state %d",
               play->channel, int(PlayState::Phase::Started));
        play->phase = PlayState::Phase::Started;
        for (IPlayUser* const user : m_users) user->OnPlayStarted(*play);
        return;
    }
    if (state == AV::kStateEnd) {
        // An end that comes while the play is only Requested is ignored; it goes on waiting for a
        // begin or an error.
        if (play->phase == PlayState::Phase::Started) Stop(*play);
        return;
    }
    // Every other state counts as a failure and is handed to the users as the error.
    End(*play, state);
}

// --- Operations on a channel ---

void Plays::SetView(void* view, int channel) {
    m_views.SetResource(view, channel,
                        [channel](void* shown) { AV::SetView(shown, unsigned(channel)); });
}

bool Plays::UpdateView(void* view, const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_PLAY [VumoTivoraImpl::UpdatePlayingView] stream: %s, view: %p",
           ShownStream(streamID).c_str(), view);
    return WithChannel("UpdatePlayingView", streamID,
                       [this, view](int channel) { SetView(view, channel); });
}

bool Plays::SetVolume(int volume, const char* streamID) {
    // Without a stream ID there is nothing to look up, and the AV layer gets channel -1.
    if (streamID && *streamID)
        return WithChannel("SetPlayVolume", streamID,
                           [volume](int channel) { AV::SetPlayVolume(volume, channel); });
    m_main.Post([volume] { AV::SetPlayVolume(volume, -1); });
    return true;
}

bool Plays::SwitchAudio(const char* streamID, bool active) {
    return WithChannel("ActivateAudioPlayStream", streamID, [this, active](int channel) {
        PlayState& play = All()[size_t(channel)];
        // Kept in the play rather than passed on directly, so that a later Activate() for another
        // reason doesn't undo it.
        play.switches.audio = active;
        Activate(play);
    });
}

bool Plays::SwitchVideo(const char* streamID, bool active, int layer) {
    return WithChannel("ActivateVideoPlayStream", streamID, [this, active, layer](int channel) {
        PlayState& play = All()[size_t(channel)];
        play.switches.video = active;
        play.switches.videoLayer = layer;
        Activate(play);
    });
}

bool Plays::WithChannel(const char* function, const char* streamID,
                        std::function<void(int channel)> job) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "[%s] refused: no stream ID", function);
        return false;
    }
    // Only the pointer `function` is kept, so it has to outlive the job, as a string literal does.
    // The stream ID is copied.
    m_main.Post([this, function, streamID = std::string(streamID), job = std::move(job)] {
        if (const PlayState* const play = Find(streamID)) return job(play->channel);
        TV_LOG(ESYSLOG_WARNING, "[VumoTivoraImpl::%s] invalid streamID: %s", function,
               ShownStream(streamID.c_str()).c_str());
    });
    return true;
}

}  // namespace VUMO::TIVORA
