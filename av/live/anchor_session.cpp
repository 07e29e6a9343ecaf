#include "av/live/anchor_session.h"

#include <utility>

#include "av/dispatch/known_hosts.h"
#include "av/dispatch/url_template.h"
#include "av/live/live_log.h"
#include "av/live/stream_records.h"
#include "av/net/http_center.h"
#include "av/net/log_url.h"
#include "av/settings/task_runner.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "StreamMgr";

}  // namespace

AnchorSession::AnchorSession(LiveSession& session, LiveRequests& requests, Events events)
    : m_session(session), m_requests(requests), m_events(std::move(events)) {}

void AnchorSession::Reset() {
    GiveUpLogin(0, "");
    m_logoutSeq = m_cleanStateSeq = 0;
    m_pretended.clear();
}

// --- Login ---

bool AnchorSession::AnchorLogin(const std::string& title, const std::string& streamID,
                                uint32_t flag, const std::vector<PingServerResult>& speedTest) {
    const Setting& setting = GetSetting();
    const std::string userID = setting.GetUserID(), userName = setting.GetUserName();
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::AnchorLogin], userID: %s, userName: %s, stream: %s, flag: %x",
           userID.c_str(), userName.c_str(), LogUrl(streamID).c_str(), flag);
    ForgetLogin(0);
    if (userID.empty() || userName.empty() || m_session.channelID.empty()) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoLiveStreamMgr::AnchorLogin], userID: %s, userName: %s, channel: %s empty",
               userID.c_str(), userName.c_str(), m_session.channelID.c_str());
        return false;
    }
    if (setting.GetEffectivePublishInfoStrategy() == kStrategyTemplate) {
        if (PretendToAnchorLogin(streamID, 0)) return true;
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::AnchorLogin], Cannot PretendToAnchorLogin.");
    }
    return DoAnchorLogin(title, streamID, flag, speedTest);
}

bool AnchorSession::DoAnchorLogin(const std::string& title, const std::string& streamID,
                                  uint32_t flag, const std::vector<PingServerResult>& speedTest) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::DoAnchorLogin]");
    const Setting& setting = GetSetting();
    const std::string serviceName =
        streamID.empty() ? ""
                         : ServiceStreamName(streamID, setting.GetAppID(), setting.GetUseTestEnv());
    const LoginPtr login = std::make_shared<Login>(
        Login{.userID = setting.GetUserID(), .channelID = m_session.channelID});
    const int seq = m_requests.Start(
        "/anchor/login",
        {{"id_name", login->userID},
         {"nick_name", setting.GetUserName()},
         {"net_type", setting.netType.Get()},
         {"term_type", setting.GetPublishDeviceDesc()},
         {"live_type", Setting::GetBizType()},
         {"flag", flag},
         {"title", title.empty() ? std::string(".") : title},
         {"stream_id", serviceName},
         {"live_channel", login->channelID},
         {"speed_detail", speedTest},
         {"region_id", setting.GetRegionID()}},
        "/anchor/login", {{"stream", streamID}, {"client", 2}},
        [this, streamID, login](int, const LiveAnswer& answer) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::DoAnchorLogin] RSP, error: %u.",
                   answer.transferError);
            const bool isClientError = BASE::IsHttpClientError(int(answer.transferError));
            if (answer.transferError != uint32_t(BASE::kHttpFrequencyLimited))
                GetSetting().AddServerCmdResult(kCmdWrite, !isClientError);
            if (isClientError && m_login == login && PretendToAnchorLogin(streamID, 0)) {
                m_login.reset();
                return;
            }
            const auto handle = [this, alive = std::weak_ptr(m_alive), answer, login] {
                if (!alive.expired()) HandleAnchorLoginRsp(login, answer);
            };
            if (ResolveHosts(PublishHosts(answer.data), handle)) handle();
        });
    if (seq == 0) return false;
    login->seq = seq;
    m_login = login;
    m_logoutSeq = 0;
    return true;
}

void AnchorSession::HandleAnchorLoginRsp(const LoginPtr& login, const LiveAnswer& answer) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::HandleAnchorLoginRsp], error: %u", answer.error);
    const uint32_t liveID = answer.data["live_id"].GetUInt();
    const std::string serviceStreamID = answer.data["stream_id"].GetStdString();
    if (!login->isWanted) {
        if (answer.error == 0 && liveID != 0)
            SendLogout(liveID, serviceStreamID, login->stopFlag, login->stopMessage);
        return;
    }
    if (m_login != login) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoLiveStreamMgr::HandleAnchorLoginRsp], rsp seq: %u, expecting: %u",
               unsigned(login->seq), m_login ? unsigned(m_login->seq) : 0);
        return;
    }
    m_login.reset();
    // Only code and message: the answer holds the keys to the publish.
    TV_LOG(ESYSLOG_NOTICE, "[[CVumoLiveStreamMgr::HandleAnchorLoginRsp]], %d, %s",
           int(answer.error), answer.message.c_str());
    std::string userID = login->userID, channelID = login->channelID;
    PublishAnswer result;
    if (const CVumoJson& data = answer.data; data.IsValid()) {
        if (const auto name = data["id_name"].GetStdString(); !name.empty()) userID = name;
        if (const auto name = data["live_channel"].GetStdString(); !name.empty()) channelID = name;
        result = ParsePublishAnswer(data, userID);
        if (data.HasMember("play")) m_session.streams = result.streams;
        for (const VumoLiveStream& stream : m_session.streams) PreResolveStream(stream);
        if (data["hb_type"]["type"].GetInt() == 1)
            m_events.heartbeat(data["hb_type"]["interval"].GetUInt());
    }
    if (answer.error == 0) {
        m_session.loginType |= LiveSession::kAnchor;
        m_session.liveID = m_session.anchorLiveID = liveID;
        m_session.publishStreamID = result.publish.streamId;
        m_session.serviceStreamID = serviceStreamID;
    }
    m_events.loggedIn(answer.error, userID, channelID, result.publish, 0);
}

bool AnchorSession::PretendToAnchorLogin(const std::string& streamID, int channelIndex) {
    AnchorPublishInfo publish{.streamId = streamID};
    const Setting& setting = GetSetting();
    const bool hasCdn =
        ExpandUrlTemplates(setting.GetPublishCdnServerInfo(), streamID, false, publish.cdnServers);
    const bool hasUltra = ExpandUrlTemplates(setting.GetPublishUltraServerInfo(), streamID, false,
                                             publish.ultraServers);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::PretendToAnchorLogin] CONSTRUCT %s publish info cdn:%s, ultra:%s",
           LogUrl(streamID).c_str(), BoolToString(hasCdn), BoolToString(hasUltra));
    if (!hasCdn && !hasUltra) return false;
    m_session.loginType |= LiveSession::kAnchor;
    m_session.publishStreamID = streamID;
    if (!ConstructStreamInfo(streamID, publish.play, true))
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveStreamMgr::PretendToAnchorLogin] ConstructStreamInfo fail");
    const auto pretended = m_pretended[channelIndex] = std::make_shared<char>();
    PostToMainTask([this, weak = std::weak_ptr(pretended), publish, channelIndex] {
        if (weak.expired()) return;
        m_pretended.erase(channelIndex);
        m_events.loggedIn(0, GetSetting().GetUserID(), m_session.channelID, publish, channelIndex);
    });
    return true;
}

// --- Logout ---

void AnchorSession::GiveUpLogin(int stopFlag, const std::string& stopMessage) {
    if (!m_login) return;
    m_login->isWanted = false;
    m_login->stopFlag = stopFlag;
    m_login->stopMessage = stopMessage;
    m_login.reset();
}

bool AnchorSession::AnchorLogout(int stopFlag, const std::string& stopMessage) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::AnchorLogout], liveID: %u, oldLiveID: %u, login type: %d",
           m_session.liveID, m_session.anchorLiveID, m_session.loginType);
    ForgetLogin(0);
    GiveUpLogin(stopFlag, stopMessage);
    if (!(m_session.loginType & LiveSession::kAnchor)) return true;
    m_session.loginType &= ~LiveSession::kAnchor;
    m_events.heartbeat(0);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::AnchorLogout] kill Timer");
    const uint32_t liveID = std::exchange(m_session.anchorLiveID, 0);
    if (liveID == 0) return true;  // the service knows of no login
    m_logoutSeq = SendLogout(liveID, m_session.serviceStreamID, stopFlag, stopMessage);
    return m_logoutSeq != 0;
}

int AnchorSession::SendLogout(uint32_t liveID, const std::string& serviceStreamID, int stopFlag,
                              const std::string& stopMessage) {
    std::vector<LiveRequests::Member> members{{"stream_id", serviceStreamID}, {"live_id", liveID}};
    if (stopFlag != 0) members.push_back({"stop_flag", stopFlag});
    members.push_back({"third_define_data", stopMessage});
    return m_requests.Start(
        "/anchor/logout", std::move(members), "/anchor/logout", {{"client", 2}},
        [this](int seq, const LiveAnswer& answer) { HandleAnchorLogoutRsp(seq, answer.error); });
}

void AnchorSession::HandleAnchorLogoutRsp(int seq, uint32_t error) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::HandleAnchorLogoutRsp], error: %u", error);
    if (seq != m_logoutSeq) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveStreamMgr::HandleAnchorLogoutRsp], rsp seq: %u, expecting: %u",
               unsigned(seq), unsigned(m_logoutSeq));
        return;
    }
    m_logoutSeq = 0;
    const auto& streams = m_session.streams;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::OnStopPublishResult], err: %d, stream count: %d",
           int(error), int(streams.size()));
    if (streams.size() == 1 && streams.front().streamAlias == m_session.publishStreamID)
        m_session.liveID = 0;
}

// --- A media server that still knows the stream ---

bool AnchorSession::CleanPublishState(const std::string& ip, uint32_t publishSeq) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::CleanPublishState] login type: %x",
           unsigned(m_session.loginType));
    if (!(m_session.loginType & LiveSession::kAnchor)) return false;
    const std::string& streamID = m_session.serviceStreamID;
    m_cleanStateSeq = m_requests.Start(
        "/stream/stop",
        {{"id_name", GetSetting().GetUserID()},
         {"live_channel", m_session.channelID},
         {"ip", ip},
         {"stream_id", streamID}},
        "_stream_stop", {{"stream_id", streamID}, {"ip", ip}},
        [this, publishSeq](int seq, const LiveAnswer& answer) {
            HandleCleanStateRsp(seq, publishSeq, answer.error);
        },
        LiveAnswer::kNoResponse);
    return m_cleanStateSeq != 0;
}

void AnchorSession::HandleCleanStateRsp(int seq, uint32_t publishSeq, uint32_t error) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::CleanPublishState] RSP err: %u", error);
    if (seq != m_cleanStateSeq) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::CleanPublishState] RSP SEQ MISMATCHED");
        return;
    }
    m_cleanStateSeq = 0;
    m_events.cleaned(publishSeq, error);
}

}  // namespace VUMO::AV
