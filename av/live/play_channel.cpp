#include "av/live/play_channel.h"

#include "av/dispatch/host_lookup.h"
#include "av/live/live_log.h"
#include "av/net/log_url.h"
#include "av/settings/av_signals.h"
#include "av/settings/callback_center.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/names.h"
#include "base/system.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";
constexpr int kPlayTempDisconnected = 5;
constexpr int kPlayVideoBreak = 7;

const char* Name(PlayChannelState state) {
    return PlayStateName(int(state));
}

}  // namespace

PlayChannel::PlayChannel(int channelIndex, EngineOwner& engine, Clock clock)
    : m_index(channelIndex),
      m_engine(engine),
      m_clock(clock ? std::move(clock) : [] { return vumo_steady_ms() / 1000; }),
      m_info(channelIndex) {
    m_info.resolver = GetKnownLines;
    GetAVSignals().NetTypeDidChange.connect(this, &PlayChannel::HandleNetTypeDidChange);
    SetTask(GetMainTask());
}

PlayChannel::~PlayChannel() = default;

// --- What it plays ---

void PlayChannel::PublishStreamID() {
    std::lock_guard lock(m_streamIDMutex);
    m_streamID = m_info.streamId;
}

std::string PlayChannel::GetStreamID() const {
    std::lock_guard lock(m_streamIDMutex);
    return m_streamID;
}

void PlayChannel::Reset() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::Reset] chnIdx: %d, play state: %s", m_index,
           Name(m_state));
    StopMonitorPlay();
    if (m_enginePlays) StopEnginePlay("PlayChannel::Reset");
    m_info.Reset();
    m_state = PlayChannelState::Ended;
    m_hostLookupRuns = false;
    m_failedStarts = 0;
    m_breakRate.Clear();
    m_channelID.clear();
    PublishStreamID();
}

bool PlayChannel::IsSameStreamStarting(const std::string& streamID,
                                       const std::string& params) const {
    return streamID == m_info.streamId && params == m_info.params &&
           (IsState(PlayChannelState::StartingEngine) || IsState(PlayChannelState::Started));
}

void PlayChannel::PlayStream(const std::vector<ResourceType>& resourceTypes,
                             const VumoLiveStream& stream, const std::string& params,
                             const std::string& channelID, bool shouldNotifyStart) {
    const uint32_t eventSeq = NextGlobalSeq();
    m_channelID = channelID;
    const std::string& streamID = stream.streamAlias;
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::PlayStream], chnIdx: %d, streamID: %s, eventSeq: %u, playState: %s, "
           "channelID: %s, shouldNotifyStart: %s",
           m_index, streamID.c_str(), eventSeq, Name(m_state), channelID.c_str(),
           BoolToString(shouldNotifyStart));
    if (IsSameStreamStarting(streamID, params)) {
        if (IsState(PlayChannelState::Started)) {
            PostToMainTask([weak = weak_from_this(), eventSeq = m_info.eventSeq] {
                const auto self = weak.lock();
                if (self && self->m_info.eventSeq == eventSeq) self->NotifyPlayState(kStateBegin);
            });
        }
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::PlayStream] duplicated play request, streamID: %s",
               streamID.c_str());
        VerboseLog("duplicated play request, waiting sdk callback!");
        return;
    }

    GiveWay();
    const Setting& setting = GetSetting();
    GetDataCollector().SetTaskStarted(eventSeq, "PlayStream",
                                      {{"stream", streamID},
                                       {"hwa", setting.hardwareDecode.Get()},
                                       {"net_type", int(setting.netType.Get())},
                                       {"s_stream_type", StreamTypeName(stream.kind)}});
    SetPlayStreamInfo(resourceTypes, stream, eventSeq, params, shouldNotifyStart);
    StartRecv();
}

// Another play takes the channel over. The engine goes on with the old one until it gets the new.
void PlayChannel::GiveWay() {
    if (!IsPlaying()) return;
    TV_LOG(ESYSLOG_WARNING, "[PlayChannel::PlayStream] PLAYING %s CURRENTLY",
           m_info.streamId.c_str());
    GetDataCollector().SetTaskFinished(m_info.eventSeq, 0, "StopByUsingSameChannel");
    StopMonitorPlay();
    m_state = PlayChannelState::Ended;
    m_hostLookupRuns = false;
    m_failedStarts = 0;
}

void PlayChannel::SetPlayStreamInfo(const std::vector<ResourceType>& resourceTypes,
                                    const VumoLiveStream& stream, uint32_t eventSeq,
                                    const std::string& params, bool shouldNotifyStart) {
    m_info.Reset();
    m_info.streamId = stream.streamAlias;
    m_info.eventSeq = eventSeq;
    m_info.veSeq = eventSeq << 16;
    m_info.params = params;
    m_info.bHasNotifyStarted = !shouldNotifyStart;
    m_info.sourceKind = stream.kind;
    m_info.resourceTypes = resourceTypes;
    m_info.AddUrlsByResourceType(stream);
    PublishStreamID();
    if (stream.kind == kStreamLocalFile) return;

    SetPlayState(PlayChannelState::WaitingDnsQuery);
    LaunchDeprecatedDnsQuery();
    LaunchDispatchDnsQuery(true);
    LaunchCdnHttpDnsQuery();
    LaunchHostLookups();
}

void PlayChannel::InitPlayInfo(const std::string& streamID, const std::string& params) {
    if (streamID == m_info.streamId && params == m_info.params) return;
    TV_LOG(
        ESYSLOG_NOTICE,
        "[PlayChannel::InitPlayInfo] chnIdx: %d, switch to stream: %s, old stream: %s, state: %s",
        m_index, streamID.c_str(), m_info.streamId.c_str(), Name(m_state));
    GiveWay();
    m_info.streamId = streamID;
    m_info.params = params;
    PublishStreamID();
}

bool PlayChannel::PlayLocalFile(const std::string& uri) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::PlayLocalFile] chnIdx: %d, uri: %s", m_index,
           uri.c_str());
    GiveWay();
    m_info.Reset();
    m_info.streamId = m_info.engineUrl = uri;
    m_info.sourceKind = kStreamLocalFile;
    m_state = PlayChannelState::StartingEngine;
    PublishStreamID();
    if (StartEnginePlay("PlayChannel::PlayLocalFile", nullptr) == 0) return true;
    NotifyPlayState(kStateFatalError);
    if (!m_engine.Exists()) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::PlayLocalFile] error, pVE is NULL");
        VerboseLog("Fatal error, vumo engine has not been created");
    }
    return false;
}

int PlayChannel::StartEnginePlay(const char* caller, const char* ip) {
    const int result = m_engine.Use(caller, [&](auto& engine) {
        return engine.StartPlay(m_info.engineUrl.c_str(), m_index, ip, m_info.veSeq,
                                m_info.streamId.c_str());
    });
    m_enginePlays = result == 0;
    return result;
}

void PlayChannel::StopEnginePlay(const char* caller) {
    m_enginePlays = false;
    m_engine.Use(caller, [&](auto& engine) { return engine.StopPlay(m_index); });
}

// --- How it fares ---

void PlayChannel::SetPlayState(PlayChannelState state) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::SetPlayState], chnIdx: %d, state: %s", m_index,
           Name(state));
    m_state = state;
    m_info.playState = int(state);
    if (state == PlayChannelState::StartingEngine) {
        StartMonitorPlay();
        m_breakRate.Clear();
        if (LineInfo* line = m_info.GetCurrentLine()) {
            line->hasBeenViable = false;
            line->aliveTimeSec = m_clock();
            line->pickTimeSec = 0;
            line->failCount = 0;
        }
    } else if (state == PlayChannelState::Started) {
        m_info.engineFailCount = m_failedStarts = 0;
    } else if (state == PlayChannelState::Ended) {
        GetDataCollector().Upload(GetSetting().GetUserID(), m_channelID);
        Reset();
    }
}

void PlayChannel::HandlePlaySuccess(const std::string& url, uint32_t veSeq) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlaySuccess] chnIdx: %d, streamUrl: %s, veSeq: %u",
           m_index, LogUrl(url).c_str(), veSeq);
    if (veSeq != m_info.veSeq) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::HandlePlaySuccess], seq (%x, %x) not matched!",
               m_info.veSeq, veSeq);
        return;
    }
    if (url != m_info.engineUrl || !IsState(PlayChannelState::StartingEngine)) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::HandlePlaySuccess], url(%s) or state(%s) not match.",
               LogUrl(m_info.engineUrl).c_str(), Name(m_state));
        return;
    }
    m_info.lastPlaySuccessTime = uint32_t(m_clock());
    AddEvent("PlayBegin");
    SetPlayState(PlayChannelState::Started);
}

void PlayChannel::StopPlayStream(const std::string& reason, bool stopReceive) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::StopPlayStream] chnIdx: %d, streamID: %s, playState: %s, stopRecv: %s",
           m_index, m_info.streamId.c_str(), Name(m_state), BoolToString(stopReceive));
    if (IsPlaying()) {
        CollectPlayState();
        AddEvent("StopPlayStream", {{"state", Name(m_state)}, {"ReasonDesc", reason}});
        GetDataCollector().SetTaskFinished(m_info.eventSeq, 0, "");
    }
    if (!stopReceive) return;
    StopEnginePlay("PlayChannel::StopPlayStream");
    NotifyPlayState(kStateEnd);
    SetPlayState(PlayChannelState::Ended);
}

void PlayChannel::ForceToPlayStop(VumoAVAPIState state) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::ForceToPlayStop], chnIdx: %d, state: %s", m_index,
           LiveStateName(state));
    CollectPlayState();
    EndWithError(state, LiveStateName(state));
}

// The task ends before the state does: the state's end forgets the task's number.
void PlayChannel::EndWithError(VumoAVAPIState state, const char* message) {
    GetDataCollector().SetTaskFinished(m_info.eventSeq, state, message);
    NotifyPlayState(state);
    StopEnginePlay("PlayChannel::ForceToPlayStop");
    SetPlayState(PlayChannelState::Ended);
}

void PlayChannel::HandleNetTypeDidChange(int netType) {
    if (!IsPlaying() || IsState(PlayChannelState::WaitingDnsQuery)) return;
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandleNetTypeDidChange], chnIdx %d, play state: %s, streamID: %s, "
           "current type: %s",
           m_index, Name(m_state), m_info.streamId.c_str(), NetTypeName(netType));
    if (netType != kNetNone) {
        TV_LOG(ESYSLOG_NOTICE,
               "[PlayChannel::HandleNetTypeDidChange] network is recovered , retry recv");
        AddEvent("NetworkRecovered");
        RetryRecv(true);
        return;
    }
    TV_LOG(ESYSLOG_WARNING, "[PlayChannel::HandleNetTypeDidChange] network is down, stop ve recv");
    ++m_info.veSeq;
    StopEnginePlay("PlayChannel::HandleNetTypeDidChange");
    SetPlayState(PlayChannelState::WaitingNetworkRecover);
    AddEvent("WaitingNetworkRecover");
    NotifyLiveEvent(kPlayTempDisconnected);
}

void PlayChannel::HandleEngineStart() {
    const bool wasPlaying =
        IsState(PlayChannelState::StartingEngine) || IsState(PlayChannelState::Started);
    if (!wasPlaying) return;
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandleEngineStart] chnIdx: %d, streamID: %s", m_index,
           m_info.streamId.c_str());
    AddEvent("EngineRestarted");
    if (m_info.sourceKind == kStreamLocalFile) {
        StartEnginePlay("PlayChannel::HandleEngineStart", nullptr);
    } else if (!RetryRecv(true)) {
        EndWithError(kStateMediaServerNetworkError, "engine restarted");
    }
}

void PlayChannel::OnTraceEvent(int tag, int event) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::::OnTraceEvent] tag: %d, event: %d", tag, event);
}

// --- Reports ---

void PlayChannel::AddEvent(const char* name, std::vector<TaskMsg> msgs) {
    GetDataCollector().SetTaskEvent(m_info.eventSeq, name, std::move(msgs));
}

void PlayChannel::NotifyPlayState(VumoAVAPIState state) {
    GetCallbackCenter().OnPlayStateUpdate(GetSetting().GetUserID().c_str(), m_channelID.c_str(),
                                          state, m_info.streamId.c_str());
}

// The application may do anything in a callback, also end this play. So it is called with no
// operation of the channel under way, and not about a play that has ended meanwhile.
void PlayChannel::PostReport(std::function<void(const std::string& streamID)> report) {
    PostToMainTask([weak = weak_from_this(), eventSeq = m_info.eventSeq, streamID = m_info.streamId,
                    report = std::move(report)] {
        const auto self = weak.lock();
        if (self && self->m_info.eventSeq == eventSeq && self->m_info.streamId == streamID)
            report(streamID);
    });
}

void PlayChannel::NotifyLiveEvent(int event) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::NotifyLiveEvent], chnIdx: %d, streamID: %s, type: %s",
           m_index, m_info.streamId.c_str(), LiveEventName(event));
    if (!m_info.bHasNotifyStarted && event != kPlayVideoBreak) {
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::NotifyLiveEvent] Has Not Notify Started, Will Not Notify Play Live "
               "Event");
        return;
    }
    PostReport([event](const std::string& streamID) {
        EventInfo info{.count = 1, .keys = {"StreamID"}, .values = {streamID.c_str()}};
        GetCallbackCenter().OnOrbexEvent(event, &info);
    });
}

}  // namespace VUMO::AV
