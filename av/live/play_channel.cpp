/*
 * Takes one channel's play from request to end. PlayStream fills m_info and looks for addresses,
 * StartRecv then starts the first line, and a timer watches the data from there on. Engine
 * callbacks count only if their sequence number and URL match m_info; errors lead to a delayed
 * retry on the same line, the next one, or newly searched servers, and when none is left, to
 * EndWithError. Addresses, reports, engine play and watch all work on the one m_info, so reports
 * must be made before the Ended state, which resets it.
 */
#include "av/live/play_channel.h"

#include <cstring>

#include "av/dispatch/vumo_dns.h"
#include "av/live/live_log.h"
#include "av/live/play_retry.h"
#include "av/net/log_url.h"
#include "av/settings/av_signals.h"
#include "base/ids.h"
#include "base/names.h"
#include "base/system.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";
// HandlePlayError takes this detail for a denial with instructions and any other for a plain
// break.
constexpr int kDeniedByServer = 105;

const char* Name(PlayChannelState state) {
    return PlayStateName(int(state));
}

}  // namespace

PlayChannel::PlayChannel(int channelIndex, EngineOwner& engine, Clock clock)
    : m_index(channelIndex),
      m_engine(engine),
      m_clock(clock ? std::move(clock) : [] { return vumo_steady_ms() / 1000; }),
      m_info(channelIndex),
      m_addresses(m_info),
      m_reports(m_info),
      m_enginePlay(engine, m_info, m_reports),
      m_watch(engine, m_info, m_reports, [this] { return Name(m_state); }) {
    m_info.resolver = [](auto& url) { return GetVumoDNS().GetLocalDnsIPInfoOfUrl(url); };
    GetAVSignals().NetTypeDidChange.connect(this, &PlayChannel::HandleNetTypeDidChange);
    SetTask(GetMainTask());
}

PlayChannel::~PlayChannel() = default;

// --- What it plays ---

void PlayChannel::PublishStreamID() {
    // m_info itself has no lock. This copy is what GetStreamID may read from other threads, so it
    // must be renewed after each change of the stream's name.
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
    // Timer and engine are stopped while m_info still describes the play; only then is the record
    // emptied.
    StopMonitorPlay();
    m_enginePlay.StopIfRunning("PlayChannel::Reset");
    m_info.Reset();
    m_state = PlayChannelState::Ended;
    m_addresses.Stop();
    m_enginePlay.Forget();
    m_reports.SetLogin("");
    // Follows the reset, so that other threads don't go on seeing the ended stream.
    PublishStreamID();
}

// True means that the same stream with the same parameters is already starting or running, so
// there is nothing to play anew. A play that still waits for its addresses isn't taken for a
// repetition.
bool PlayChannel::RepeatPlay(const std::string& streamID, const std::string& params,
                             const std::string& channelID) {
    const bool hasStarted = IsState(PlayChannelState::Started);
    if (streamID != m_info.streamId || params != m_info.params ||
        (!hasStarted && !IsState(PlayChannelState::StartingEngine)))
        return false;
    m_reports.SetLogin(channelID);
    // A play that is still starting has its success yet to come.
    if (hasStarted) m_reports.RepeatBegin();
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::PlayStream] duplicated play request, current streamID: %s, old streamID: "
           "%s",
           streamID.c_str(), m_info.streamId.c_str());
    VerboseLog("duplicated play request, waiting sdk callback!");
    return true;
}

void PlayChannel::PlayStream(const std::vector<ResourceType>& resourceTypes,
                             const VumoLiveStream& stream, const std::string& params,
                             const std::string& channelID, bool shouldNotifyStart) {
    const uint32_t eventSeq = NextGlobalSeq();
    m_reports.SetLogin(channelID);
    const std::string& streamID = stream.streamAlias;
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::PlayStream], chnIdx: %d, streamID: %s, params:%s, eventSeq: %u, "
           "playState: %s, channelID: %s, shouldNotifyStart: %s",
           m_index, streamID.c_str(), LogParams(params), eventSeq, Name(m_state), channelID.c_str(),
           BoolToString(shouldNotifyStart));
    // Ends the former play's task while m_info still holds it; SetPlayStreamInfo below overwrites
    // the record.
    GiveWay();
    const Setting& setting = GetSetting();
    GetDataCollector().SetTaskStarted(eventSeq, "PlayStream",
                                      {{"stream", streamID},
                                       {"hwa", setting.hardwareDecode.Get()},
                                       {"net_type", int(setting.netType.Get())},
                                       {"s_stream_type", StreamTypeName(stream.kind)}});
    SetPlayStreamInfo(resourceTypes, stream, eventSeq, params, shouldNotifyStart);
    // Kept for later searches and for PlayAnew, which need the whole stream and not just its URLs.
    m_source = stream;
    // The first search for other servers is due kSearchAgainSec after this.
    m_searchedSec = m_clock();
    // Set before the search begins, so that an answer finds the play waiting for it, however soon
    // it comes.
    SetPlayState(PlayChannelState::WaitingDnsQuery);
    m_addresses.Find({.eventSeq = eventSeq,
                      .prefersDispatch = setting.playDispatchMode.Get() == 1,
                      .known = m_knownServers ? m_knownServers() : StreamAddresses::Servers{},
                      .stateName = [this] { return Name(m_state); }},
                     [this] { StartRecv(); });
}

// Another play takes the channel over. The engine goes on with the old one until it gets the new.
void PlayChannel::GiveWay() {
    if (!IsPlaying()) return;
    TV_LOG(ESYSLOG_WARNING, "[PlayChannel::PlayStream] PLAYING %s CURRENTLY",
           m_info.streamId.c_str());
    m_reports.FinishTask(0, "StopByUsingSameChannel");
    StopMonitorPlay();
    // Set directly: SetPlayState would reset the channel on Ended and stop the engine, which is to
    // go on until the new play takes over.
    m_state = PlayChannelState::Ended;
    m_addresses.Stop();
    m_enginePlay.Forget();
}

void PlayChannel::SetPlayStreamInfo(const std::vector<ResourceType>& resourceTypes,
                                    const VumoLiveStream& stream, uint32_t eventSeq,
                                    const std::string& params, bool shouldNotifyStart) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::SetPlayStreamInfo], chnIdx: %d, streamID: %s, params:%s, eventSeq: %u, "
           "shouldNotifyStart: %s",
           m_index, stream.streamAlias.c_str(), LogParams(params), eventSeq,
           BoolToString(shouldNotifyStart));
    m_info.Reset();
    m_info.streamId = stream.streamAlias;
    m_info.eventSeq = eventSeq;
    // Leaves the lower 16 bits for counting within one play: event number 3 gives 0x30000, and a
    // stop by Redispatch or a lost network makes it 0x30001. Callbacks that carry the older number
    // are then ignored.
    m_info.veSeq = eventSeq << 16;
    m_info.params = params;
    // A play that needs no start notice counts as one that has already given it. FailStart reads
    // the flag in this sense too.
    m_info.bHasNotifyStarted = !shouldNotifyStart;
    m_info.sourceKind = stream.kind;
    m_info.resourceTypes = resourceTypes;
    // Isn't passed the resource types, so they must be in the record by now.
    m_info.AddUrlsByResourceType(stream);
    PublishStreamID();
}

void PlayChannel::InitPlayInfo(const std::string& streamID, const std::string& params) {
    TV_LOG(
        ESYSLOG_NOTICE,
        "[PlayChannel::InitPlayInfo] chnIdx: %d, switch to stream: %s, old stream: %s, state: %s",
        m_index, streamID.c_str(), m_info.streamId.c_str(), Name(m_state));
    // Takes the channel for a stream whose URLs aren't known yet. Nothing is searched or started
    // here; the state says that the list is awaited.
    GiveWay();
    m_info.Reset();
    m_info.streamId = streamID;
    m_info.params = params;
    m_state = PlayChannelState::WaitingStreamList;
    PublishStreamID();
}

bool PlayChannel::PlayLocalFile(const std::string& uri) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::PlayLocalFile] chnIdx: %d, uri: %s", m_index,
           uri.c_str());
    GiveWay();
    m_info.Reset();
    // The URI serves as both name and engine URL, so the URL checks in the engine callbacks work
    // for files as well.
    m_info.streamId = m_info.engineUrl = uri;
    m_info.sourceKind = kStreamLocalFile;
    // Set directly, since SetPlayState would also start the quality timer, which judges the lines
    // of a stream.
    m_state = PlayChannelState::StartingEngine;
    PublishStreamID();
    if (m_enginePlay.StartFile("PlayChannel::PlayLocalFile")) return true;
    m_reports.NotifyPlayState(kStateFatalError);
    if (!m_engine.Exists()) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::PlayLocalFile] error, pVE is NULL");
        VerboseLog("Fatal error, vumo engine has not been created");
    }
    return false;
}

// --- How it fares ---

void PlayChannel::SetPlayState(PlayChannelState state) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::SetPlayState], chnIdx: %d, state: %s", m_index,
           Name(state));
    // The state changes first, so that the steps below and what they call already see the new one.
    m_state = state;
    if (state == PlayChannelState::StartingEngine) {
        // Every start through here, first or repeated, gives the watch a fresh beginning.
        StartMonitorPlay();
    } else if (state == PlayChannelState::Started) {
        // Only failures in a row count: a success sets them back.
        m_enginePlay.ForgetFailedStarts();
    } else if (state == PlayChannelState::Ended) {
        // Before Reset, which empties the record that the reports work on.
        m_reports.Upload();
        Reset();
    }
}

void PlayChannel::HandlePlaySuccess(const std::string& url, uint32_t veSeq) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlaySuccess] chnIdx: %d, streamUrl: %s, veSeq: %u",
           m_index, LogUrl(url).c_str(), veSeq);
    // Belongs to a start that has been replaced or stopped since.
    if (veSeq != m_info.veSeq) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::HandlePlaySuccess], seq (%x, %x) not matched!",
               m_info.veSeq, veSeq);
        return;
    }
    // A success counts once, for the URL the engine was last given, and only while the play is
    // starting.
    if (url != m_info.engineUrl || !IsState(PlayChannelState::StartingEngine)) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::HandlePlaySuccess], url(%s) or state(%s) not match.",
               LogUrl(m_info.engineUrl).c_str(), Name(m_state));
        return;
    }
    // HandlePlayDenied measures from here how long ago the last success was.
    m_info.lastPlaySuccessTime = uint32_t(m_clock());
    m_reports.AddEvent("PlayBegin");
    SetPlayState(PlayChannelState::Started);
}

void PlayChannel::StopPlayStream(const std::string& reason, bool stopReceive) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::StopPlayStream] chnIdx: %d, streamID: %s, playState: %s, stopRecv: %s",
           m_index, m_info.streamId.c_str(), Name(m_state), BoolToString(stopReceive));
    // Totals and task are closed only for a running play, and before the reset below takes their
    // numbers away.
    if (IsPlaying()) {
        m_watch.ReportTotals();
        m_reports.AddEvent("StopPlayStream", {{"state", Name(m_state)}, {"ReasonDesc", reason}});
        m_reports.FinishTask(0, "");
    }
    // Without stopReceive just the reports are closed; the engine goes on and the state stays.
    if (!stopReceive) return;
    m_enginePlay.Stop("PlayChannel::StopPlayStream");
    // Told before the state ends, since the reset forgets which stream it was.
    m_reports.NotifyPlayState(kStateEnd);
    SetPlayState(PlayChannelState::Ended);
}

void PlayChannel::ForceToPlayStop(VumoAVAPIState state) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::ForceToPlayStop], chnIdx: %d, state: %s", m_index,
           LiveStateName(state));
    // EndWithError finishes the task, so the totals have to be reported before it.
    m_watch.ReportTotals();
    EndWithError(state, LiveStateName(state));
}

// The task ends before the state does: the state's end forgets the task's number.
void PlayChannel::EndWithError(VumoAVAPIState state, const char* message) {
    m_reports.FinishTask(state, message);
    // Needs the stream's name, which is gone once the state has ended.
    ReportFailure(state);
    m_enginePlay.Stop("PlayChannel::ForceToPlayStop");
    SetPlayState(PlayChannelState::Ended);
}

void PlayChannel::ReportFailure(VumoAVAPIState state) {
    m_reports.NotifyPlayState(state);
    m_onFailed(m_info.streamId);
}

void PlayChannel::HandleNetTypeDidChange(int netType) {
    // A play that waits for addresses has no start of its own to stop or repeat.
    if (!IsPlaying() || IsState(PlayChannelState::WaitingDnsQuery)) return;
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandleNetTypeDidChange], chnIdx %d, play state: %s, streamID: %s, "
           "current type: %s",
           m_index, Name(m_state), m_info.streamId.c_str(), NetTypeName(netType));
    // Holds for any change to a usable network, also from one kind to another without a gap. The
    // line stays the same, because it wasn't the line that failed.
    if (netType != kNetNone) {
        TV_LOG(ESYSLOG_NOTICE,
               "[PlayChannel::HandleNetTypeDidChange] network is recovered , retry recv");
        m_reports.AddEvent("NetworkRecovered");
        RetryRecv(true);
        return;
    }
    TV_LOG(ESYSLOG_WARNING, "[PlayChannel::HandleNetTypeDidChange] network is down, stop ve recv");
    // Raised before the stop, so that a late callback of the stopped start no longer matches.
    ++m_info.veSeq;
    m_enginePlay.Stop("PlayChannel::HandleNetTypeDidChange");
    // In this state OnTimer asks for no retry; the next usable network brings it.
    SetPlayState(PlayChannelState::WaitingNetworkRecover);
    m_reports.AddEvent("WaitingNetworkRecover");
    m_reports.NotifyLiveEvent(kPlayBrokeOff);
}

void PlayChannel::HandleEngineStart() {
    // A restarted engine has to be given its plays again. Those in other states aren't in the
    // engine and go on by themselves.
    const bool wasPlaying =
        IsState(PlayChannelState::StartingEngine) || IsState(PlayChannelState::Started);
    if (!wasPlaying) return;
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandleEngineStart] chnIdx: %d, streamID: %s", m_index,
           m_info.streamId.c_str());
    m_reports.AddEvent("EngineRestarted");
    // A file has no lines to choose from and is simply opened again.
    if (m_info.sourceKind == kStreamLocalFile) {
        m_enginePlay.StartFile("PlayChannel::HandleEngineStart");
    } else if (!RetryRecv(true)) {
        EndWithError(kStateMediaServerNetworkError, "engine restarted");
    }
}

void PlayChannel::OnTraceEvent(int tag, int event) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::::OnTraceEvent] tag: %d, event: %d", tag, event);
}

bool PlayChannel::IsPlayingOverAvertp() const {
    // Looks for the word anywhere in the URL and in any case, but only while the engine is meant
    // to be playing it.
    return (IsState(PlayChannelState::StartingEngine) || IsState(PlayChannelState::Started)) &&
           strcasestr(m_info.engineUrl.c_str(), "avertp") != nullptr;
}

// --- Its start in the engine ---

void PlayChannel::StartRecv() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::StartRecv], chnIdx:%d, url count: %u, params: %s",
           m_index, unsigned(m_info.lstUrlInfo.size()), LogParams(m_info.params));
    if (m_info.lstUrlInfo.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::StartRecv], url count < 1.");
        VerboseLog("Start Receive Stream Error. Contact Vumo Support");
        return FailStart(kStateNoStreamError, "no stream url");
    }
    for (const UrlInfo& url : m_info.lstUrlInfo)
        TV_LOG(ESYSLOG_NOTICE, "\tultra src: %s, %s", BoolToString(url.isUltra),
               LogUrl(url.url).c_str());
    // Only a successful start returns from the switch. Both failures go on to the message below
    // it.
    switch (m_enginePlay.StartFirstLine()) {
        case EnginePlay::Outcome::Started:
            return SetPlayState(PlayChannelState::StartingEngine);
        case EnginePlay::Outcome::NoLine:
            FailStart(kStateNoStreamError, "stream not exist");
            break;
        case EnginePlay::Outcome::Refused:
            FailStart(kStateFatalError, "engine failed");
            break;
    }
    VerboseLog("Internal Error! Please contact VUMO for help.");
}

// The state stays until the play is stopped or replaced. One that has begun may be never given up.
void PlayChannel::FailStart(VumoAVAPIState state, const char* message) {
    TV_LOG(ESYSLOG_ERROR, "[PlayChannel::StartRecv], VE StartRecv failed, msg: %s.", message);
    // A play whose start was already told, or needn't be, is begun anew after a pause if endless
    // retries are set. Others report the failure and finish their task.
    if (m_info.bHasNotifyStarted && GetSetting().playLoopRetry.Get())
        return m_enginePlay.RunLater(kNoAddressDelayMs, [this] { PlayAnew(m_source); });
    ReportFailure(state);
    m_reports.FinishTask(state, message);
    m_enginePlay.StopIfRunning("PlayChannel::StartRecv");  // what the channel played before
}

// --- Another try ---

bool PlayChannel::RetryRecv(bool currentLine) {
    // A search is considered only when the play would leave its line anyway. If one gets under way
    // it counts as a successful retry, and the line isn't touched here.
    if (!currentLine && IsSearchDue() && SearchAgain()) return true;
    // False tells the caller that there is nothing left to try; most callers then end the play.
    if (!m_enginePlay.StartAgain(currentLine)) return false;
    // Restarts the watch and its timer as well.
    SetPlayState(PlayChannelState::StartingEngine);
    return true;
}

// A play that goes round for as long as its servers are away would never learn of those that took
// their place.
bool PlayChannel::IsSearchDue() const {
    // Both are needed: the setting for endless retries and enough seconds since the last search or
    // the beginning of the play.
    return GetSetting().playLoopRetry.Get() && m_clock() - m_searchedSec >= kSearchAgainSec;
}

bool PlayChannel::SearchAgain() {
    // Noted before the outcome is known, so that a fruitless search isn't repeated at the very
    // next retry.
    m_searchedSec = m_clock();
    const auto moved = m_findMoved(m_source);
    // The stream hasn't moved, so dispatch is asked again for the servers of the same one.
    if (!moved) return Redispatch();
    // Behind the reports of the break, which end with the number of this play.
    m_enginePlay.RunLater(0, [this, stream = *moved] { PlayAnew(stream); });
    return true;
}

// By value: it may be the record of the former play.
void PlayChannel::PlayAnew(VumoLiveStream stream) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::PlayAnew] chnIdx: %d, streamID: %s", m_index,
           stream.streamAlias.c_str());
    // A copy, because PlayStream resets m_info and would otherwise lose the resource types and
    // parameters that it is being handed from there.
    const PlayStreamInfo former = m_info;
    GiveWay();
    // If the start was already told, the new play is asked not to tell it again: the application
    // sees one play going on.
    PlayStream(former.resourceTypes, stream, former.params, m_reports.GetLogin(),
               !former.bHasNotifyStarted);
}

void PlayChannel::RetryRecvWithDelay(bool currentLine, uint32_t delayMs) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::RetryRecvWithDelay] scheduled to retry recv in %u ms, chnIdx: %d, "
           "current line: %s, eventSeq: %u, veSeq: %u",
           delayMs, m_index, BoolToString(currentLine), m_info.eventSeq, m_info.veSeq);
    m_enginePlay.RunLater(delayMs, [this, currentLine] {
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::RetryRecvWithDelay] enter, chnIdx: %d", m_index);
        // Without a network the retry is dropped, not put off: HandleNetTypeDidChange starts the
        // line again when a network is back.
        if (!GetSetting().IsNetworkConnected())
            TV_LOG(ESYSLOG_ERROR,
                   "[PlayChannel::RetryRecvWithDelay] network has been down, waiting network "
                   "recover");
        else if (!RetryRecv(currentLine))
            EndWithError(kStateMediaServerNetworkError, "MEDIA_SERVER_NETWORK_ERROR");
    });
}

void PlayChannel::HandlePlayError(const std::string& url, uint32_t veSeq, int disconnectDetail,
                                  const std::string& detail) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandlePlayError] chnIdx: %d, streamUrl: %s, veSeq: %u, disconnectDetail: "
           "%d",
           m_index, LogUrl(url).c_str(), veSeq, disconnectDetail);
    // An error from an earlier start must not disturb the present one.
    if (veSeq != m_info.veSeq) {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::HandlePlayError], seq (%x, %x) not matched!",
               m_info.veSeq, veSeq);
        return;
    }
    const bool hasStarted = IsState(PlayChannelState::Started);
    // While the play waits for addresses or for the network, an error has nothing to retry.
    if ((!hasStarted && !IsState(PlayChannelState::StartingEngine)) || url != m_info.engineUrl) {
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayError], url(%s) or state(%s) not match.",
               LogUrl(m_info.engineUrl).c_str(), Name(m_state));
        return;
    }
    disconnectDetail == kDeniedByServer ? HandlePlayDenied(detail) : HandlePlayBreak();
}

void PlayChannel::HandlePlayBreak() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayError], chnIdx: %d, streamID: %s, state: %s",
           m_index, m_info.streamId.c_str(), Name(m_state));
    // Decides between the same line and the next one. It also runs for a denial that gave no
    // usable instruction.
    bool currentLine = false;
    uint32_t delayMs = kBrokenPlayDelayMs;
    if (IsState(PlayChannelState::Started)) {
        m_watch.ReportTotals();
        // The timer must not judge the line during the pause before the retry, which sets it going
        // again.
        StopMonitorPlay();
        const LineInfo* line = m_info.GetCurrentLine();
        // A line that has once worked gets another chance after a break; one that never did is
        // left for the next.
        currentLine = line && line->hasBeenViable;
    } else {
        // A failed start takes its delay from the count of failures instead of the fixed one.
        delayMs = m_enginePlay.CountFailedStart();
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayError], ve failed count: %u",
               m_info.engineFailCount);
    }
    // Without a network no line could work, so the failure says nothing against this one.
    if (!currentLine && !GetSetting().IsNetworkConnected()) {
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::HandlePlayError] network down, force retry current line");
        currentLine = true;
    }
    m_reports.NotifyLiveEvent(kPlayBrokeOff);
    RetryRecvWithDelay(currentLine, delayMs);
}

// --- Turned away by the media server ---

void PlayChannel::HandlePlayDenied(const std::string& detail) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenied], chnIdx: %d, deniedInfo: %s", m_index,
           detail.c_str());
    m_reports.AddEvent("PlayDenied", {{"denied_info", detail}});
    const int64_t now = m_clock();
    // Counted before the limit is looked at, so the first denial already stands at 1.
    ++m_info.PlayDenyRetryCount;
    // A denial long after the last success begins a new count. With a duration of 60, a success at
    // 1000 and a denial at 1061, the count goes back to 1; at 1060 it still goes on.
    if (m_info.lastPlaySuccessTime != 0 &&
        now - m_info.lastPlaySuccessTime > GetSetting().playSuccessDuration.Get()) {
        TV_LOG(ESYSLOG_NOTICE,
               "[PlayChannel::HandlePlayDenied], currentTime(%us), lastPlaySuccessTime(%us), "
               "Exceed PlaySuccessDuration(%ds), Clear PlayDenyRetryCount",
               unsigned(now), m_info.lastPlaySuccessTime,
               int(GetSetting().playSuccessDuration.Get()));
        // Zero stands for no success, so the next denials add up until the play succeeds again.
        m_info.lastPlaySuccessTime = 0;
        m_info.PlayDenyRetryCount = 1;
    }
    const PlayDenial denial = ReadPlayDenial(detail);
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenied] PlayDenyRetryCount: %u",
           m_info.PlayDenyRetryCount);
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenied] action: %s",
           PlayDenyActionName(denial.action));
    // Holds the denial by value, since it may run when this method has long returned. What can't
    // be obeyed is treated as an ordinary break.
    const auto obey = [this, denial] {
        if (Obey(denial)) return;
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::HandlePlayError], Didn't Handle Play Deny, Continue The Origin "
               "Process");
        HandlePlayBreak();
    };
    const uint32_t delayMs =
        DelayAfterDenial(m_info.PlayDenyRetryCount, GetSetting().playDenyMaxRetries.Get());
    // An order to stop is carried out at once. The others wait if there is a delay, so that
    // repeated denials don't make the channel hurry from server to server.
    const bool leadsElsewhere = denial.action != PlayDenial::Action::StopPlay;
    if (leadsElsewhere && delayMs > 0) return m_enginePlay.RunLater(delayMs, obey);
    obey();
}

// False: it says nothing that can be done.
bool PlayChannel::Obey(const PlayDenial& denial) {
    switch (denial.action) {
        case PlayDenial::Action::StopPlay:
            HandleDeniedStop(denial.error);
            return true;
        case PlayDenial::Action::TryNextIP: {
            const UrlInfo* url = m_info.GetCurrentUrlInfo();
            // Only if the next line also comes from dispatch is there another address to try;
            // otherwise dispatch is asked for new ones.
            if (!url || url->GetNextLine().type != "ultra_src") return Redispatch();
            TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenied], chnIdx: %d, try next play ip",
                   m_index);
            // May turn into a search for moved servers if one is due.
            return RetryRecv(false);
        }
        case PlayDenial::Action::Redirect:
            return HandlePlayDenyRedirect(denial);
        case PlayDenial::Action::Redispatch:
            return Redispatch();
        case PlayDenial::Action::None:
            TV_LOG(ESYSLOG_ERROR,
                   "[PlayChannel::HandlePlayDenied], chnIdx: %d, Invalid Denied Info", m_index);
            break;
    }
    // Makes the caller go on with HandlePlayBreak.
    return false;
}

void PlayChannel::HandleDeniedStop(int error) {
    if (error == PlayDenial::kForbidden) return ForceToPlayStop(kStatePlayForbidError);
    if (error != PlayDenial::kStreamMissing) return ForceToPlayStop(kStatePlayDeniedError);
    // A missing stream is final only without endless retries; with them it may appear yet.
    if (!GetSetting().playLoopRetry.Get()) return ForceToPlayStop(kStatePlayStreamNotExistError);
    m_reports.NotifyLiveEvent(kPlayBrokeOff);
    // When a search is due, the retry leaves the current line, which lets RetryRecv search. Until
    // then the same line is asked again.
    RetryRecvWithDelay(!IsSearchDue(), kStreamMissingDelayMs);
}

// Dispatch answers only a play that waits for it. False: nothing was asked, the play goes on as
// after any other error.
bool PlayChannel::Redispatch() {
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandlePlayDenied], chnIdx: %d, launch play dispatch again", m_index);
    // Asked before anything is stopped, so that a refusal leaves the play untouched.
    if (!m_addresses.AskDispatchAgain([this] { StartRecv(); })) return false;
    // Callbacks of the start that is being stopped no longer match.
    ++m_info.veSeq;
    m_enginePlay.Stop("PlayChannel::Redispatch");
    StopMonitorPlay();
    SetPlayState(PlayChannelState::WaitingDnsQuery);
    return true;
}

bool PlayChannel::HandlePlayDenyRedirect(const PlayDenial& denial) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::HandlePlayDenyRedirect] enter");
    if (denial.ips.empty()) {
        TV_LOG(ESYSLOG_ERROR,
               "[PlayChannel::HandlePlayDenyRedirect], chnIdx: %d, No Available Redirect IPs or "
               "Ports",
               m_index);
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::HandlePlayDenyRedirect], chnIdx: %d, sizeOfIP: %u, sizeOfPort: %u",
           m_index, unsigned(denial.ips.size()), unsigned(denial.ports.size()));
    const UrlInfo* url = m_info.GetCurrentUrlInfo();
    // If the record takes none of the addresses, the redirect counts as not obeyed.
    if (!url || m_info.UpdateLine(url->url, "ultra_src", denial.ips, denial.ports) == 0)
        return false;
    // Goes through the lines from the first one, now with the new addresses. If the start fails,
    // StartRecv deals with it itself, so the denial counts as obeyed either way.
    StartRecv();
    return true;
}

// --- Watched while it runs ---

void PlayChannel::StartMonitorPlay() {
    const uint32_t cycleMs = GetSetting().playQualityMonitorCycleMs.Get();
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::StartMonitorPlay] chnIdx: %d, cycle: %u", m_index,
           cycleMs);
    m_watch.Restart(m_clock());
    // The channel's index is the timer's number; StopMonitorPlay and OnTimer rely on the same.
    SetTimer(cycleMs, unsigned(m_index), false);
}

void PlayChannel::StopMonitorPlay() {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel:StopMonitorPlay] chnIdx: %d", m_index);
    KillTimer(unsigned(m_index));
}

void PlayChannel::OnTimer(unsigned id) {
    if (id != unsigned(m_index)) {
        TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::OnTimer] chnIdx: %d, uId: %u, mismatching", m_index,
               id);
        return;
    }
    // A timer that outlives its play ends itself here.
    if (!IsPlaying()) {
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::OnPlayQualityUpdate], but current state is %s, STOP MONITER",
               Name(m_state));
        return StopMonitorPlay();
    }
    const bool hasStarted = IsState(PlayChannelState::Started);
    if (!hasStarted)
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::CheckPlayState], chnIdx: %d, state: %s, skip play state check, take "
               "it a Die",
               m_index, Name(m_state));
    // Also asked while the play is still starting, so that a start that brings no data is noticed
    // and retried.
    const LineRetry retry = m_watch.Check(hasStarted, m_clock());
    if (retry == LineRetry::None) return;
    // The retry is left to the return of the network.
    if (IsState(PlayChannelState::WaitingNetworkRecover)) {
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::OnPlayQualityUpdate], chnIdx: %d, current sate is %s, skip RetryRecv",
               m_index, Name(m_state));
        return;
    }

    const Setting& setting = GetSetting();
    const LineInfo line = *m_info.GetCurrentLine();
    // A line that never worked has no totals worth telling.
    if (line.hasBeenViable) m_watch.ReportTotals();
    const bool hasNetwork = setting.IsNetworkConnected();
    // The next line is taken only if the watch wants it and there is a network: without one,
    // leaving the line would gain nothing.
    const bool currentLine = retry == LineRetry::SameLine || !hasNetwork;
    if (retry != LineRetry::SameLine && !hasNetwork)
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::OnPlayQualityUpdate] network down, force retry current line");
    // Recorded before the retry, which may move on to another line.
    m_reports.AddEvent("BadPlayStat", {{"MoniterCycle", setting.playQualityMonitorCycleMs.Get()},
                                       {"HasBeenViable", BoolToString(line.hasBeenViable)},
                                       {"NoDataCount", line.failCount},
                                       {"HasNetwork", BoolToString(hasNetwork)},
                                       {"TryNewLine", BoolToString(!currentLine)}});
    m_reports.NotifyLiveEvent(kPlayBrokeOff);
    // No line could be started, so the play ends with an error instead of waiting for data that
    // won't come.
    if (!RetryRecv(currentLine)) EndWithError(kStateMediaServerNetworkError, "PlayQualityError");
}

}  // namespace VUMO::AV
