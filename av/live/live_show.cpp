/*
 * Runs the login to a channel, the plays on numbered play channels and the publishes, and reports
 * results through the callback center. A play from the network needs a login. It starts at once
 * when its servers are known; otherwise its play channel waits for a stream list, and
 * OnSyncDataComplete or a time limit starts it, or a failure ends it with an event. Init must come
 * first, since it makes the play channels and connects them with the stream manager and the
 * publishes.
 */
#include "av/live/live_show.h"

#include <algorithm>

#include "av/dispatch/url_template.h"
#include "av/live/live_log.h"
#include "av/net/log_url.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LiveShow";
constexpr uint32_t kMaxListWaitMs = 3000;

// An address that the engine refuses would end the play in which its turn comes.
void DropUnplayable(VumoLiveStream& stream) {
    // Both lists are filtered in place and keep their order; either may end up empty.
    for (auto* const servers : {&stream.ultraServers, &stream.cdnServers})
        std::erase_if(*servers, [](const ServerInfo& server) {
            if (AVE::CanPlay(server.url.c_str())) return false;
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::StartPlay], no source for url: %s",
                   LogUrl(server.url).c_str());
            return true;
        });
}

}  // namespace

// The publishes take a part of m_streamMgr here, so the class must declare m_streamMgr before
// m_publishes. Through the lambdas the publishes and the charge sampler ask back about the plays
// without knowing the play channels.
CVumoLiveShow::CVumoLiveShow(EngineOwner& engine, Pinger& pinger, LogUploader& logUploader)
    : m_engine(engine),
      m_publishes(m_streamMgr.Anchor(), pinger, [this] { return CanSwitchPublishLine(); }),
      m_charges([this] { return LookAtCharges(); }),
      m_logUploader(logUploader) {}

void CVumoLiveShow::Init(int playChannelCount) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::Init], enter.");
    {
        // Only the changes of the vector and GetPlayStreamID take this lock. The other methods
        // read the vector without it, so they must stay on the thread that runs Init and Uninit.
        std::lock_guard lock(m_playChannelsMutex);
        // Counting starts at the present size: Init(4) after Init(2) adds the indexes 2 and 3, and
        // a smaller count removes nothing.
        for (int i = int(m_playChannels.size()); i < playChannelCount; ++i) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::Init], PlayChannel idx: %d", i);
            const auto& channel =
                m_playChannels.emplace_back(std::make_shared<PlayChannel>(i, m_engine));
            // These hooks hold a bare `this`, so a play channel that someone still shares must not
            // call them after this object's end.
            channel->SetSpeedUpIPCallback([this] { return m_publishes.GetKnownServers(); });
            channel->SetFindMoved([this](auto& former) { return FindMoved(former); });
            channel->SetOnFailed([this](auto& streamID) { m_streamMgr.Doubt(streamID); });
        }
    }
    m_publishes.Init();
    m_charges.Init();
    m_streamMgr.Init();
    m_streamMgr.SetCallback(this);
    GetDataCollector().GetSpeedLogger().SetLiveState(this);
}

void CVumoLiveShow::Uninit() {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::Uninit], enter.");
    // The speed logger was given a pointer to this object, so it is cut off before anything is
    // taken down.
    GetDataCollector().GetSpeedLogger().SetLiveState(nullptr);
    m_channelID.clear();
    m_isLoggedIn = false;
    ResetChannels();
    std::vector<std::shared_ptr<PlayChannel>> channels;  // end outside the lock
    {
        std::lock_guard lock(m_playChannelsMutex);
        // The vector is empty for everyone from here on, but the local one lives until the
        // function returns. Play channels that nobody else holds therefore end after the stream
        // manager's Uninit below.
        channels.swap(m_playChannels);
    }
    m_publishes.Uninit();
    m_charges.Uninit();
    // Removed before the manager's own Uninit, so that nothing this sets off comes back here.
    m_streamMgr.SetCallback(nullptr);
    m_streamMgr.Uninit();
}

// --- Login ---

bool CVumoLiveShow::LoginChannel(const std::string& userID, const std::string& userName,
                                 const std::string& channelID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::LoginChannel], enter.");
    // The result replaces an earlier login: after a failure the channel ID is empty and plays are
    // refused, even if another channel was joined before.
    m_isLoggedIn = m_streamMgr.AudienceLogin(userID, userName, channelID);
    m_channelID = m_isLoggedIn ? channelID : "";
    if (m_isLoggedIn) {
        m_logUploader.UploadLogFile(false);
        GetSetting().SetUserID(userID);
        GetSetting().SetUserName(userName);
    } else {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::LoginChannel], AudienceLogin failed.");
    }
    // What waits for a stream list waits for this channel's now.
    const bool hasWaiting = std::ranges::any_of(
        m_playChannels, [](const auto& channel) { return channel->IsWaitingForList(); });
    // Without a login, or when no list can be asked for, the waiting plays end now with an event.
    // Otherwise they go on waiting for OnSyncDataComplete.
    if (!m_isLoggedIn)
        FailWaitingPlays(kStateNotLoginError);
    else if (hasWaiting && !m_streamMgr.SyncData(true))
        FailWaitingPlays(kStateFetchStreamError);

    const bool result = m_isLoggedIn;  // the callback may log out again
    // The application gets 0 for success and 0xFFFFFFFF for failure.
    GetCallbackCenter().OnLoginChannel(userID.c_str(), channelID.c_str(),
                                       result ? 0 : unsigned(-1));
    return result;
}

void CVumoLiveShow::LogoutChannel() {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::LogoutChannel], enter.");
    // Publishes and plays end while the login and the channel ID still stand; both are cleared
    // further down.
    m_publishes.Logout();
    for (const auto& channel : m_playChannels) {
        channel->StopPlayStream("LogoutChannel", false);
        LogStage(*channel, Stage::Ended);
    }
    ResetChannels();
    const std::string userID = GetSetting().GetUserID();
    // Without a login the service is told nothing, yet the application still gets its
    // OnLogoutChannel with 0.
    if (m_isLoggedIn) m_streamMgr.AudienceLogout(userID);
    // The upload and the callback still need the ID of the channel that was left, while a late
    // answer for it must no longer pass IsCurrentLogin.
    const std::string channelID = std::exchange(m_channelID, "");
    m_isLoggedIn = false;
    PostToMainTask([userID, channelID] { GetDataCollector().Upload(userID, channelID); });
    GetCallbackCenter().OnLogoutChannel(userID.c_str(), channelID.c_str(), 0);
}

bool CVumoLiveShow::IsCurrentLogin(const std::string& userID, const std::string& channelID) const {
    // Answers name the user and channel that they were asked for. One for room "a" that arrives
    // after a switch to room "b" is thereby known as outdated.
    return userID == GetSetting().GetUserID() && channelID == m_channelID;
}

void CVumoLiveShow::OnChannelDisconnected(uint32_t error, const std::string& userID,
                                          const std::string& channelID) {
    if (!IsCurrentLogin(userID, channelID)) {
        TV_LOG(ESYSLOG_WARNING,
               "[CVumoLiveShow::OnChannelDisconnected], userid or channel not matched");
        return;
    }
    m_publishes.HandleDisconnected([&](const char* state) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoLiveShow::OnChannelDisconnected], enter. err: %u, user: %s, channel: %s, "
               "publish state: %s",
               error, userID.c_str(), channelID.c_str(), state);
    });
    GetCallbackCenter().OnDisconnected(userID.c_str(), channelID.c_str(), error);
}

// --- Play ---

bool CVumoLiveShow::PlayStream(const std::string& streamText, unsigned index,
                               VumoStreamExtraPlayInfo extra) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::PlayStream] stream: %s, chn: %u",
           LogUrl(streamText).c_str(), index);
    std::string streamID, params;
    SplitStreamParams(streamText, streamID, params);
    const auto channel = GetPlayChannel(int(index));
    if (!channel) {
        NotifyPlayEvent(streamText, kStateFatalError);
        return false;
    }
    // A local file is played without a login, since the check for that is in PlayStreamInner, and
    // gets the whole text without the parameters split off.
    if (streamText.starts_with("file://")) return channel->PlayLocalFile(streamText);
    // Parameters in the stream text win over those in `extra`, which stay when the text has none.
    if (!params.empty()) extra.params = params;
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::PlayStream], enter. stream: %s (real stream: %s, params: %s), chn: %u, "
           "biz type: %d",
           LogUrl(streamText).c_str(), streamID.c_str(), LogParams(extra.params), index,
           int(Setting::GetBizType()));
    return PlayStreamInner(streamID, *channel, extra);
}

// Tries in turn the play that the channel already has, the servers from `extra` or the known list,
// and a new list. True means that the play goes on, was started or waits; before each false the
// application has got an event with the reason.
bool CVumoLiveShow::PlayStreamInner(const std::string& streamID, PlayChannel& channel,
                                    const VumoStreamExtraPlayInfo& extra) {
    if (!m_isLoggedIn) {
        VerboseLog("Audience is not Login, You Must Call LoginChannel First!");
        NotifyPlayEvent(streamID, kStateNotLoginError);
        return false;
    }
    // Before the list is asked, which may have lost what still arrives.
    if (channel.RepeatPlay(streamID, extra.params, m_channelID)) return true;
    VumoLiveStream stream;
    // When `extra` yields a stream, the list isn't searched at all.
    if (CVumoLiveStreamMgr::MakeStreamInfo(streamID, extra, stream) ||
        m_streamMgr.FindStreamInfo(streamID, stream, false)) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::PlayStreamInner], stream found.");
        StartPlay(channel, stream, extra.params);
        return true;
    }
    if (!m_streamMgr.SyncData(true)) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::PlayStreamInner], SyncData failed.");
        VerboseLog("fetch stream error");
        NotifyPlayEvent(streamID, kStateFetchStreamError);
        return false;
    }
    // Reached only when a list was asked for, so no channel waits for one that can't come.
    // PlayWaiting later takes the stream ID and the parameters from the channel.
    channel.InitPlayInfo(streamID, extra.params);
    LogStage(channel, Stage::StartingConnection);
    LimitWait(channel);
    return true;
}

// The list may be a minute late, and media are lost meanwhile.
void CVumoLiveShow::LimitWait(const PlayChannel& channel) {
    BASE::CVumoQueueRunner::PostDelayedTask(
        GetAVScope(),
        [this, weak = std::weak_ptr(GetPlayChannel(channel.GetChannelIndex())),
         streamID = channel.GetStreamID()] {
            // In 3000 ms the play may have been stopped, started or replaced by another stream,
            // hence the three checks. If the stream still isn't found, the channel goes on
            // waiting, and a later list can serve it.
            const auto channel = weak.lock();
            if (channel && channel->GetStreamID() == streamID && channel->IsWaitingForList())
                PlayWaiting(*channel);
        },
        GetMainTask(), kMaxListWaitMs);
}

// False leaves the channel as it was, and the caller decides whether it waits on or fails.
bool CVumoLiveShow::PlayWaiting(PlayChannel& channel) {
    VumoLiveStream stream;
    if (!m_streamMgr.FindStreamInfo(channel.GetStreamID(), stream, true)) return false;
    // StartPlay gets a string of its own, not a reference into the channel that it is about to
    // start.
    StartPlay(channel, stream, std::string(channel.GetParams()));
    return true;
}

// From low-latency servers where the stream has any that answer, else from those of the content
// network.
void CVumoLiveShow::StartPlay(PlayChannel& channel, VumoLiveStream stream,
                              const std::string& params) {
    // The stream came by value, so the caller's lists stay whole.
    DropUnplayable(stream);
    const auto& types = GetStrategyResourceTypes(kRtcPrefer);
    LogStage(channel, Stage::Started);
    channel.PlayStream(types, stream, params, m_channelID, true);
}

// No value means that there is nothing to move to: the stream is of the extra kind, isn't in the
// list, or has the same servers as before.
std::optional<VumoLiveStream> CVumoLiveShow::FindMoved(const VumoLiveStream& former) {
    if (former.kind == kStreamExtra) return std::nullopt;
    VumoLiveStream stream;
    const bool isFound = m_streamMgr.FindStreamInfo(former.streamAlias, stream, false);
    // For the next search: nobody waits for this list.
    if (GetSetting().GetEffectivePlayInfoStrategy() == kStrategyLogin) m_streamMgr.SyncData(true);
    // The former stream went through the same filter in StartPlay, so like is compared with like.
    // If the list holds A and an unplayable B, and the play began with A alone, an unfiltered B
    // would look like a move.
    DropUnplayable(stream);
    const bool hasMoved = isFound && (stream.ultraServers != former.ultraServers ||
                                      stream.cdnServers != former.cdnServers);
    return hasMoved ? std::optional(stream) : std::nullopt;
}

void CVumoLiveShow::OnSyncDataComplete(uint32_t, const std::string& userID,
                                       const std::string& channelID) {
    if (!IsCurrentLogin(userID, channelID)) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::OnSyncDataComplete], user: %s, chn: %s mismatched!",
               userID.c_str(), channelID.c_str());
        return FailWaitingPlays(kStateFetchStreamError);
    }
    for (const auto& waiting : m_playChannels) {
        PlayChannel& channel = *waiting;
        // A channel is left alone if it doesn't wait, if its play starts now, or if a newer list
        // is still to come. PlayWaiting acts as well as tests, so it must stay behind the first
        // check.
        if (!channel.IsWaitingForList() || PlayWaiting(channel) || m_streamMgr.AwaitsNewerList())
            continue;
        const std::string streamID = channel.GetStreamID();
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::OnSyncDataComplete], find no stream info: %s",
               streamID.c_str());
        VerboseLog(
            "Play Stream Error, Check 1)StreamID: %s whether exist. 2)AppID: %u. "
            "3)TestEnvironment: %d",
            streamID.c_str(), GetSetting().GetAppID(), GetSetting().GetUseTestEnv());
        FailWaitingPlay(channel, kStateNoStreamError);
    }
}

// Reset comes last, because the event takes the stream ID from the channel.
void CVumoLiveShow::FailWaitingPlay(PlayChannel& channel, VumoAVAPIState state) {
    LogStage(channel, Stage::Ended);
    NotifyPlayEvent(channel.GetStreamID(), state);
    channel.Reset();
}

void CVumoLiveShow::FailWaitingPlays(VumoAVAPIState state) {
    for (const auto& channel : m_playChannels)
        if (channel->IsWaitingForList()) FailWaitingPlay(*channel, state);
}

bool CVumoLiveShow::StopPlayStream(const std::string& streamText) {
    std::string streamID, params;
    SplitStreamParams(streamText, streamID, params);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::StopPlayStream], streamID: %s(%s)",
           LogUrl(streamText).c_str(), streamID.c_str());
    auto channel = FindPlayChannelOfStream(streamID);
    // The name of a local file may hold a "?".
    if (!channel && !params.empty()) channel = FindPlayChannelOfStream(streamText);
    if (!channel) return false;
    channel->StopPlayStream("", true);
    LogStage(*channel, Stage::Ended);
    return true;
}

void CVumoLiveShow::HandleEngineStart() {
    for (const auto& channel : m_playChannels) channel->HandleEngineStart();
}

// --- Channels ---

std::shared_ptr<PlayChannel> CVumoLiveShow::GetPlayChannel(int index) const {
    // An unsigned index beyond the range of int is refused as well: 4294967295 comes from
    // PlayStream as -1. Callers must check for null, which is also the answer for every index
    // before Init.
    if (index >= 0 && size_t(index) < m_playChannels.size()) return m_playChannels[size_t(index)];
    TV_LOG(ESYSLOG_ERROR,
           "[CVumoLiveShow::GetPlayChannel] error, chnIdx overflow! chnIdx: %d, chnSize: %d", index,
           int(m_playChannels.size()));
    VerboseLog("Didn't find PlayChannel of chnIdx: %d", index);
    return nullptr;
}

std::string CVumoLiveShow::GetPlayStreamID(int index) const {
    // With the lock held, Uninit can't swap the vector away between the check of the index and the
    // access. An index out of range gives an empty text.
    std::lock_guard lock(m_playChannelsMutex);
    const bool exists = index >= 0 && size_t(index) < m_playChannels.size();
    return exists ? m_playChannels[size_t(index)]->GetStreamID() : "";
}

std::shared_ptr<PlayChannel> CVumoLiveShow::FindPlayChannelOfStream(
    const std::string& streamID) const {
    const auto found =
        std::find_if(m_playChannels.begin(), m_playChannels.end(), [&](const auto& channel) {
            // Without the first test, an empty ID would match a channel whose own ID is empty. If
            // two channels have the same stream, the lower index wins.
            return !streamID.empty() && channel->GetStreamID() == streamID;
        });
    if (found != m_playChannels.end()) return *found;
    TV_LOG(
        ESYSLOG_ERROR,
        "[CVumoLiveShow::FindPlayChannelOfStream] error, didn't find PlayChannel of streamID: %s",
        streamID.c_str());
    VerboseLog("Didn't find PlayChannel of streamID: %s", streamID.c_str());
    return nullptr;
}

// The stage goes to the log and is stored nowhere; decisions rest on what the channel itself says,
// such as IsWaitingForList.
void CVumoLiveShow::LogStage(const PlayChannel& channel, Stage stage) const {
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::SetPrePlayState], chnIdx: %d, state: %s, stateCount: %d",
           channel.GetChannelIndex(), PrePlayStateName(int(stage)), int(m_playChannels.size()));
}

void CVumoLiveShow::NotifyPlayEvent(const std::string& streamID, VumoAVAPIState state) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::NotifyPlayEvent] %s, %s", LogUrl(streamID).c_str(),
           LiveStateName(state));
    GetCallbackCenter().OnPlayStateUpdate(GetSetting().GetUserID().c_str(), m_channelID.c_str(),
                                          state, streamID.c_str());
}

void CVumoLiveShow::ResetChannels() {
    for (const auto& channel : m_playChannels) channel->Reset();
}

// The charge sampler gets this through the lambda in the constructor. Plays that don't run over
// AVERTP are left out, so the list may be empty while something plays.
ChargeSampler::Moment CVumoLiveShow::LookAtCharges() const {
    ChargeSampler::Moment moment{.roomID = m_channelID};
    for (const auto& channel : m_playChannels)
        if (channel->IsPlayingOverAvertp()) moment.plays.push_back(channel->GetPlayOutStatus());
    return moment;
}

uint32_t CVumoLiveShow::GetPlayingChannelCount() const {
    return uint32_t(std::ranges::count_if(
        m_playChannels, [](const auto& channel) { return channel->IsPlaying(); }));
}

// --- Publish ---

bool CVumoLiveShow::StartPublishing(const PublishChannel::Request& request, int index) {
    // The engine's picture has no size, and the service mixes nothing.
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::StartPublishing], title: %s, streamID: %s, flag: %d, seq:%d, index: %d",
           request.title.c_str(), LogUrl(request.streamID).c_str(), request.flag, request.seq,
           index);
    if (m_isLoggedIn) return m_publishes.StartPublishing(request, index, m_channelID);
    // The request never reaches the publishes in this case, so the event is sent from here. The
    // channel ID in it is empty, and the request's own seq goes back with it.
    TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::StartPublishing], not logined.");
    VerboseLog("Anchor is not Login, You Must Call LoginChannel First!");
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::NotifyPublishEvent] %s, %s",
           LogUrl(request.streamID).c_str(), LiveStateName(kStateNotLoginError));
    GetCallbackCenter().OnPublishStateUpdate(GetSetting().GetUserID().c_str(), "",
                                             kStateNotLoginError, request.streamID.c_str(), {},
                                             request.seq, PublishChannelIndex(index));
    return false;
}

void CVumoLiveShow::OnLoginToPublishResult(uint32_t error, const std::string& userID,
                                           const std::string& channelID,
                                           const AnchorPublishInfo& publish, int channelIndex) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::OnLoginToPublishResult], err %u", error);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::OnLoginToPublishResult] strUserID = %s, strChannelID = %s",
           userID.c_str(), channelID.c_str());
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::OnLoginToPublishResult] cur login info: strUserID = %s, strChannelID = "
           "%s, state = %s",
           GetSetting().GetUserID().c_str(), m_channelID.c_str(),
           LoginStateName(m_isLoggedIn ? 0 : 1));
    if (IsCurrentLogin(userID, channelID))
        return m_publishes.HandleLogin(error, publish, channelIndex);
    TV_LOG(ESYSLOG_ERROR,
           "[CVumoLiveShow::OnLoginToPublishResult], id(%s) or channel(%s) not match.",
           userID.c_str(), channelID.c_str());
    // The publish channel must hear of an outdated answer too, as a failure with empty publish
    // data; otherwise it wouldn't learn that its login has ended.
    m_publishes.HandleLogin(kStateNotLoginError, {}, channelIndex);
}

void CVumoLiveShow::OnCleanPublishState(uint32_t publishSeq, uint32_t error) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::OnCleanPublishState] err: %u, publish seq: %u", error,
           publishSeq);
    m_publishes.HandleCleanPublishState(publishSeq, error);
}

// Plays were led to servers near those of the publish.
bool CVumoLiveShow::CanSwitchPublishLine() const {
    // One playing channel is enough to refuse. The publishes ask this through the lambda that they
    // got in the constructor.
    for (const auto& channel : m_playChannels) {
        if (!channel->IsPlaying()) continue;
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoLiveShow::CanSwitchPublishLineCallback], is playing stream: %s",
               channel->GetStreamID().c_str());
        return false;
    }
    return true;
}

}  // namespace VUMO::AV
