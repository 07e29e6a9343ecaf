/*
 * Leads one outgoing stream from request to end. InitPublishInfo opens it, PublishStream checks
 * the login's answer and starts the address search, and DoPublish picks a line and moves to
 * StartingEngine. From then on the handlers for success, network loss, resending and state
 * cleaning move m_state and tell the application. Ends that close an open publish go through End,
 * which files the statistics and then clears the record. Callbacks to the application may start or
 * end a publish, so they come last or work on copies.
 */
#include "av/live/publish_channel.h"

#include <cstdio>
#include <utility>

#include "av/dispatch/url_template.h"
#include "av/dispatch/vumo_dns.h"
#include "av/live/live_log.h"
#include "av/net/log_url.h"
#include "av/settings/av_callback_center.h"
#include "base/ids.h"
#include "base/names.h"
#include "base/redact.h"
#include "base/time_util.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PublishChannel";

const char* Name(PublishChannelState state) {
    return PublishStateName(int(state));
}

const std::vector<ResourceType>& ResourceTypesOf(int flag) {
    // A flag other than 4 or 2 gets kRtcPrefer.
    return GetStrategyResourceTypes(flag == 4 ? kCdnOnly : flag == 2 ? kRtcOnly : kRtcPrefer);
}

std::string MakeStatisticsID(const std::string& streamID) {
    const uint64_t now = GetCurrentTimeMs();
    char time[32];
    // The time in ms, as its upper and lower 32 bits in hex: "s1?k=2" at 1700000000000 becomes
    // "s1-18bcfe56800". An ID without '?' is taken whole, since find then returns npos.
    snprintf(time, sizeof time, "-%x%x", unsigned(now >> 32), unsigned(now));
    return streamID.substr(0, streamID.find('?')) + time;
}

// Where others can play the published stream. The texts belong to the record.
VumoStreamInfo Describe(const VumoLiveStream& stream) {
    VumoStreamInfo info;
    // copy() writes no terminating zero, so the alias must be shorter than the array. A longer one
    // is left out whole rather than cut.
    if (stream.streamAlias.size() < sizeof info.streamID)
        stream.streamAlias.copy(info.streamID, sizeof info.streamID);
    for (const ServerInfo& server : stream.cdnServers) {
        VumoUrlList* const list = server.protocol == kProtocolRtmp  ? &info.rtmp
                                  : server.protocol == kProtocolFlv ? &info.flv
                                  : server.protocol == kProtocolHls ? &info.hls
                                                                    : nullptr;
        // Servers with another protocol, without a URL or beyond the array's size are skipped. The
        // list holds pointers into `stream`, which has to outlive the result.
        if (list && !server.url.empty() && list->count < std::size(list->urls))
            list->urls[list->count++] = server.url.c_str();
    }
    return info;
}

std::vector<TaskMsg> PublishSettings() {
    // Read anew on each call: the values filed when the publish opens can differ from those filed
    // when the engine is about to start.
    const Setting& setting = GetSetting();
    return {{"hwa", setting.hardwareEncode.Get()},
            {"net_type", int(setting.netType.Get())},
            {"rate_control", setting.rateControl.Get()},
            {"fps", int(setting.videoFps.Get())},
            {"bitrate", int(setting.videoBitrate.Get())},
            {"width", int(setting.publishEncodeWidth.Get())},
            {"height", int(setting.publishEncodeHeight.Get())}};
}

}  // namespace

// m_retry is built from m_callbacks, not from the parameter, which has been moved from. Members
// are initialised in the order of their declaration, so m_callbacks has to be declared before
// m_retry.
PublishChannel::PublishChannel(int channelIndex, Callbacks callbacks)
    : m_index(channelIndex),
      m_callbacks(std::move(callbacks)),
      m_info(channelIndex),
      m_addresses(m_info),
      m_retry(*this, m_callbacks.canSwitchPublishLine) {
    m_info.resolver = [](auto& url) { return GetVumoDNS().GetLocalDnsIPInfoOfUrl(url); };
}

StreamAddresses::Servers PublishChannel::GetKnownServers() const {
    return {m_info.publishInfo.serverIps, m_info.publishInfo.serverPorts};
}

// --- Begin ---

void PublishChannel::InitPublishInfo(const Request& request, const std::string& channelID) {
    // A publish still open is replaced quietly: its statistics task is closed, but neither
    // `stopped` nor the application is called. This needs the old eventSeq, so it comes before the
    // record's Reset.
    if (m_isOpen) GetDataCollector().SetTaskFinished(m_info.eventSeq, 0, "replaced");
    m_addresses.Stop();
    m_info.Reset();
    m_isOpen = true;
    // Open, but Ended until PublishStream gets the login's answer. Meanwhile IsSending is false
    // and Resend refuses to act.
    m_state = PublishChannelState::Ended;
    m_request = request;
    m_channelID = channelID;
    m_info.eventSeq = NextGlobalSeq();
    // Leaves the low 16 bits for counting within one publish: eventSeq 5 gives 327680, and the
    // first network loss makes it 327681.
    m_info.veSeq = m_info.eventSeq << 16;
    m_info.streamId = request.streamID;
    m_info.resourceTypes = ResourceTypesOf(request.flag);
    TV_LOG(ESYSLOG_NOTICE,
           "[PublishChannel::InitPublishInfo], chnIdx: %d, streamID: %s, title: %s, flag: %d, "
           "eventSeq: %u, channelID: %s, publishSeq: %d",
           m_index, LogUrl(request.streamID).c_str(), request.title.c_str(), request.flag,
           m_info.eventSeq, channelID.c_str(), request.seq);
    GetDataCollector().SetTaskStarted(
        m_info.eventSeq, "Publish",
        {{"channel", channelID}, {"stream", request.streamID}, {"title", request.title}});
    GetDataCollector().AddTaskMsgs(m_info.eventSeq, PublishSettings());
}

bool PublishChannel::IsSameStream(const std::string& streamID) const {
    // An empty ID stands for whatever channel 0 sends. On another channel it matches only while
    // the request has no ID either.
    return streamID == m_request.streamID || (streamID.empty() && m_index == 0);
}

bool PublishChannel::PublishStream(const AnchorPublishInfo& publish, uint32_t loginError) {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::PublishStream] chnIdx: %d, streamID: %s, err: %x",
           m_index, LogUrl(publish.streamId).c_str(), loginError);
    // A request may come without an ID; it then takes the one from the login, and the comparison
    // below passes. After a failed login nothing is taken over.
    if (loginError == 0 && m_request.streamID.empty())
        m_request.streamID = m_info.streamId = publish.streamId;
    if (loginError != 0 || publish.streamId != m_request.streamID) {
        const std::string reason = "anchor login error: " + std::to_string(loginError) +
                                   ", streamID: " + m_request.streamID +
                                   ", new streamID: " + publish.streamId + ".";
        TV_LOG(ESYSLOG_ERROR, "[PublishChannel::PublishStream], %s", RedactSecrets(reason).c_str());
        // End clears m_request, but the application still has to be told which stream and seq
        // failed.
        const Request request = m_request;
        End(kStateCreateStreamError, reason);
        m_callbacks.stopped(m_index, 0, "", false);
        NotifyPublishState(kStateCreateStreamError, request.streamID, request.seq);
        return false;
    }
    m_statisticsID = MakeStatisticsID(m_request.streamID);
    m_info.SetPublishUrls(publish);
    // Set before the search begins, so that it can't overwrite the StartingEngine that DoPublish
    // sets when the search is done.
    SetPublishState(PublishChannelState::WaitingDnsQuery);
    // A custom target goes into the search as the push URL and also rules out cached addresses.
    m_addresses.Find({.eventSeq = m_info.eventSeq,
                      .isPull = false,
                      .prefersDispatch = GetSetting().publishDispatchMode.Get() == 1,
                      .known = GetKnownServers(),
                      .customPushUrl = m_customTarget,
                      .mayUseCache = m_customTarget.empty(),
                      .stateName = [this] { return Name(m_state); }},
                     [this] { DoPublish(); });
    // Only says that the search has begun. Whether the stream is really sent shows later, in
    // HandlePublishSuccess.
    return true;
}

bool PublishChannel::LaunchLocalDnsQuery() {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::LaunchLocalDnsQuery], chnIdx: %d", m_index);
    for (UrlInfo& url : m_info.lstUrlInfo) {
        if (url.resolveType != kResolveLocalDns) continue;
        const std::vector<IPInfo> lines = GetVumoDNS().GetLocalDnsIPInfoOfUrl(url.url);
        // A URL that resolves to nothing doesn't stop the search; the next one of this type is
        // tried.
        if (lines.empty()) continue;
        url.AddLines(lines);
        return true;  // the others are for when this one fails
    }
    TV_LOG(ESYSLOG_WARNING, "[PublishChannel::LaunchLocalDnsQuery], No LocalDns Query!");
    // Not fatal: DoPublish ignores the result and goes on with the lines the record already has.
    return false;
}

void PublishChannel::DoPublish() {
    // Comes first, so that the line counts filed below include what it finds and MoveToNextLine
    // can choose from it.
    LaunchLocalDnsQuery();
    const std::string url = m_info.GetFirstUrl(), ultraUrl = m_info.GetFirstUltraUrl();
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::DoPublish] enter publishUrl: %s, ultraPublishUrl: %s",
           LogUrl(url).c_str(), LogUrl(ultraUrl).c_str());
    DataCollector& collector = GetDataCollector();
    collector.AddTaskMsg(m_info.eventSeq, "StreamStatID", m_statisticsID);
    collector.SetTaskEvent(m_info.eventSeq, "GotPublishInfo",
                           {{"publishUrl", url},
                            {"LocalDNSIPCount", m_info.GetLineCountOfUrl(url)},
                            {"UltraPublishUrl", ultraUrl},
                            {"UltraSrcIPCount", m_info.GetLineCountOfUrl(ultraUrl)},
                            {"UltraSrcPortCount", m_info.GetPortCountOfUrl(ultraUrl)}});
    m_info.MoveToNextLine();
    collector.SetTaskEvent(m_info.eventSeq, "StartingEngine");
    // The engine isn't called here. The new state makes IsSending true, and HandlePublishSuccess
    // accepts a success only in this state.
    SetPublishState(PublishChannelState::StartingEngine);

    // A task of its own, opened and finished at once, that keeps the settings and capture size.
    // Only StreamStatID ties it to the publish, whose own task stays open.
    const uint32_t seq = NextGlobalSeq();
    collector.SetTaskStarted(seq, "PublishConfig", {{"StreamStatID", m_statisticsID}});
    collector.AddTaskMsgs(seq, PublishSettings());
    collector.AddTaskMsgs(seq, {{"cap_width", int(GetSetting().GetVideoWidth())},
                                {"cap_height", int(GetSetting().GetVideoHeight())}});
    collector.SetTaskFinished(seq, 0, "");
}

void PublishChannel::SetPublishState(PublishChannelState state) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PUBLISH [PublishChannel::SetPublishState], chnIdx: %d, state: %s, old state: %s",
           m_index, Name(state), Name(m_state));
    // Any change is accepted; the callers have to check that it fits the present state.
    m_state = state;
}

void PublishChannel::SetCustomPublishTarget(const std::string& url) {
    // Only the host: the path may be the key to the target.
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::SetCustomPublishTarget], chnIdx: %d, url: %s", m_index,
           GetBaseUrl(url).c_str());
    // Read by PublishStream, so it must be set before that. InitPublishInfo leaves it alone, while
    // Reset clears it: a target holds until the publish ends and has to be set again for the next.
    m_customTarget = url;
}

// --- While it is sent ---

bool PublishChannel::IsSending() const {
    // Waiting for the network still counts as sending; waiting for addresses or for the state
    // cleaning doesn't.
    return m_state == PublishChannelState::StartingEngine ||
           m_state == PublishChannelState::Started ||
           m_state == PublishChannelState::WaitingNetworkRecover;
}

void PublishChannel::HandlePublishSuccess() {
    // A success that is repeated, or comes after the publish has ended, changes nothing.
    if (m_state != PublishChannelState::StartingEngine) return;
    SetPublishState(PublishChannelState::Started);
    // The first success is the begin; each later one, after a break, is only an event. The flag is
    // set in the same step, before the application is called and may end the publish.
    if (std::exchange(m_info.bHasNotifyStarted, true)) return NotifyLiveEvent(kPublishCameBack);
    AddPublishTaskEvent("PublishBegin");
    NotifyPublishState(kStateBegin, m_request.streamID, m_request.seq);
}

void PublishChannel::RepeatBegin(int seq) const {
    // Answers another request for the running stream with that request's own seq; m_request keeps
    // the first one. Before Started nothing is sent.
    if (m_state == PublishChannelState::Started)
        NotifyPublishState(kStateBegin, m_request.streamID, seq);
}

void PublishChannel::HandleNetworkLost() {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::StopPublish], chnIdx: %d, state: %s", m_index,
           LiveStateName(kStateTempBroken));
    AddPublishTaskEvent("WaitingNetworkRecover");
    // Only veSeq moves on. eventSeq stays, so the statistics before and after the break belong to
    // the same task.
    ++m_info.veSeq;
    SetPublishState(PublishChannelState::WaitingNetworkRecover);
    NotifyLiveEvent(kPublishBrokeOff);
}

void PublishChannel::Resend(bool currentLine) {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::RetrySend], chnIdx: %d, current line: %s", m_index,
           BoolToString(currentLine));
    // A retry may come due after the publish has ended; it must not bring the channel back to
    // life. The choice of line is up to the caller, as currentLine is only logged here.
    if (m_state == PublishChannelState::Ended) {
        TV_LOG(ESYSLOG_ERROR, "[PublishChannel::RetrySend], PUBLISH STATE: %s", Name(m_state));
        return;
    }
    SetPublishState(PublishChannelState::StartingEngine);
    NotifyLiveEvent(kPublishTriedAgain);
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::RetrySend] retry started");
}

bool PublishChannel::CleanPublishState() {
    const UrlInfo* const url = m_info.GetCurrentUrlInfo();
    // Only an ultra line can be cleaned. The callback is asked last because it makes the request;
    // if it refuses, false is returned with the state unchanged, and the caller has to deal with
    // the error in another way.
    if (!url || !url->isUltra ||
        !m_callbacks.cleanPublishState(m_info.GetCurrentIPInfo().ip, m_info.eventSeq))
        return false;
    // Set once the callback has returned, so the answer has to come later: HandleCleanPublishState
    // drops it in any other state.
    SetPublishState(PublishChannelState::WaitingCleanState);
    AddPublishTaskEvent("CleanPublishState");
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::HandlePublishError] waiting clean publish state");
    NotifyLiveEvent(kPublishBrokeOff);
    return true;
}

void PublishChannel::HandleCleanPublishState(uint32_t eventSeq, uint32_t error) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PublishChannel::HandleCleanPublishState] err: %u, pulish state: %s, publish seq: %u, "
           "callback seq: %u",
           error, Name(m_state), m_info.eventSeq, eventSeq);
    // The answer must belong to this publish: eventSeq went out with the request, and one from
    // before a stop or replacement no longer matches.
    if (m_state != PublishChannelState::WaitingCleanState || eventSeq != m_info.eventSeq) return;
    GetDataCollector().SetTaskEvent(eventSeq, "OnCleanPublishState", {{"error", error}});
    if (error == 0) {
        AddPublishTaskEvent("StartingEngine");
        // Tries again on the same line, since the record isn't moved to the next one.
        SetPublishState(PublishChannelState::StartingEngine);
        return NotifyLiveEvent(kPublishTriedAgain);
    }
    // Copied because Cancel clears m_request. Cancel doesn't tell the application either, so that
    // is done here afterwards.
    const Request request = m_request;
    VerboseLog("PublishStream BadName. Check streamID(%s) whether is Publishing",
               request.streamID.c_str());
    Cancel(kStatePublishBadNameError, "PUBLISH_BAD_NAME_ERROR");
    NotifyPublishState(kStatePublishBadNameError, request.streamID, request.seq);
}

void PublishChannel::NotifyLiveEvent(LiveEvent event) const {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::NotifyLiveEvent], chnIdx: %d, streamID: %s, type: %s",
           m_index, LogUrl(m_request.streamID).c_str(), LiveEventName(event));
    if (!m_info.bHasNotifyStarted) {
        TV_LOG(ESYSLOG_WARNING,
               "[PublishChannel::NotifyLiveEvent] Has Not Notify Started, Will Not Notify Publish "
               "Live Event");
        // Breaks before the first begin are kept from the application, which hasn't been told yet
        // that the stream runs.
        return;
    }
    const std::string streamID = m_request.streamID;  // the callback may end the publish
    EventInfo info{.count = 1, .keys = {"StreamID"}, .values = {streamID.c_str()}};
    GetCallbackCenter().OnOrbexEvent(event, &info);
}

// --- End ---

void PublishChannel::StopPublish(int flag, const std::string& message, VumoAVAPIState state) {
    TV_LOG(ESYSLOG_NOTICE,
           "[PublishChannel::StopPublish], chnIdx: %d, flag: %d, msg: %s, publishState: %s, error: "
           "%s",
           m_index, flag, message.c_str(), Name(m_state), LiveStateName(state));
    const Request request = m_request;
    // With nothing open, the statistics and `stopped` are skipped, but the application still gets
    // its answer.
    if (m_isOpen) {
        // Must come before End, which changes m_state and clears the eventSeq that this event is
        // filed under.
        GetDataCollector().SetTaskEvent(m_info.eventSeq, "StopPublish",
                                        {{"state", Name(m_state)},
                                         {"reason", flag},
                                         {"error", unsigned(state)},
                                         {"result", LiveStateName(state)}});
        // A normal end counts as error 0 in the statistics; other states are filed with their own
        // value.
        End(state == kStateEnd ? 0 : state, "");
        m_callbacks.stopped(m_index, flag, message, true);
    }
    // Last: the application may start another publish inside.
    NotifyPublishState(state, request.streamID, request.seq);
}

void PublishChannel::Cancel(int error, const std::string& reason) {
    // Makes a second call harmless: the task isn't finished twice and the owner isn't told twice.
    // The application isn't told here at all.
    if (!m_isOpen) return;
    End(error, reason);
    m_callbacks.stopped(m_index, 0, "", true);
}

void PublishChannel::Logout() {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::Logout], chnIdx: %d, streamID: %s, publish state: %s",
           m_index, LogUrl(m_request.streamID).c_str(), Name(m_state));
    if (!m_isOpen) return;
    // Filed apart from Cancel, while the state before the end can still be read.
    GetDataCollector().SetTaskEvent(m_info.eventSeq, "StopPublish",
                                    {{"ReasonDesc", "LogoutChannel"}, {"state", Name(m_state)}});
    Cancel(0, "");
}

void PublishChannel::End(int error, const std::string& reason) {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::StopVESendData], chnIdx: %d, state: %s, des: %s",
           m_index, Name(m_state), RedactSecrets(reason).c_str());
    // The task is finished before the upload, so that its result can go along, and both come
    // before Reset, which clears the record with its eventSeq.
    GetDataCollector().SetTaskFinished(m_info.eventSeq, error, reason);
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::ReportPublishData], chnIdx: %d, state: %s", m_index,
           Name(m_state));
    GetDataCollector().Upload(GetSetting().GetUserID(), m_channelID);
    SetPublishState(PublishChannelState::Ended);
    Reset();
}

void PublishChannel::Reset() {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::Reset] chnIdx: %d, publish state: %s", m_index,
           Name(m_state));
    // m_channelID isn't cleared: NotifyPublishState still needs it after End.
    m_isOpen = false;
    m_addresses.Stop();
    m_info.Reset();
    m_request = {};
    m_customTarget.clear();
}

void PublishChannel::NotifyPublishState(VumoAVAPIState state, const std::string& streamID,
                                        int seq) const {
    TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::NotifyPublishEvent] %s, %s", LogUrl(streamID).c_str(),
           LiveStateName(state));
    // Copies: the application may end the publish inside.
    const VumoLiveStream play = state == kStateBegin ? m_info.publishInfo.play : VumoLiveStream{};
    // streamID may refer to m_request, which an end inside the callback would clear.
    const std::string name = streamID;
    // Describe points into the local `play`, so the application may use these texts only during
    // the call. For states other than kStateBegin, `play` is empty and no URLs are passed.
    GetCallbackCenter().OnPublishStateUpdate(GetSetting().GetUserID().c_str(), m_channelID.c_str(),
                                             state, name.c_str(), Describe(play), seq,
                                             PublishChannelIndex(m_index));
}

void PublishChannel::AddPublishTaskEvent(const char* name) const {
    // Takes the eventSeq of the moment, so it belongs before any callback that may end the
    // publish.
    GetDataCollector().SetTaskEvent(m_info.eventSeq, name);
}

}  // namespace VUMO::AV
