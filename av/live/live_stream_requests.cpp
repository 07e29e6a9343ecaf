// The stream manager's requests: what each sends, and the answers to those of an anchor.

#include <rapidjson/document.h>

#include <optional>

#include "av/dispatch/host_lookup.h"
#include "av/dispatch/http_request.h"
#include "av/dispatch/speed_report.h"
#include "av/dispatch/url_template.h"
#include "av/live/live_log.h"
#include "av/live/live_stream_mgr.h"
#include "av/live/service_error_name.h"
#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "base/names.h"
#include "base/task_io.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "StreamMgr";

// These paths go to the heartbeat base URLs in StartRequest(), all others to the general ones.
bool IsHeartbeat(std::string_view path) {
    return path == "/hb/get" || path == "/anchor/hb";
}

}  // namespace

// A member of a request, beside the common ones. Empty texts and lists are left out.
struct CVumoLiveStreamMgr::Member {
    Member(const char* name, int64_t number) : name(name), number(number) {}
    Member(const char* name, std::string text) : name(name), text(std::move(text)) {}
    Member(const char* name, std::vector<PingServerResult> speedTest)
        : name(name), speedTest(std::move(speedTest)) {}

    void AddTo(rapidjson::Document& document) const {
        auto& allocator = document.GetAllocator();
        // StringRef() copies nothing: the document points to the name itself, which must therefore
        // outlive it. The callers pass literals.
        const auto key = rapidjson::StringRef(name);
        // Tests whether there is a number, not its value, so {"tid", 0} is sent as 0. A member
        // that shall be absent at 0 has to be left out by the caller, as AnchorLogout() does with
        // its stop_flag.
        if (number) document.AddMember(key, *number, allocator);
        if (!text.empty())
            document.AddMember(key, rapidjson::Value(text.c_str(), allocator), allocator);
        rapidjson::Value array(rapidjson::kArrayType);
        // The array goes into the document only if SpeedDetailToJson() answers true, so other
        // members do not send an empty list under their name.
        if (SpeedDetailToJson(array, speedTest, allocator))
            document.AddMember(key, array, allocator);
    }

    const char* name;
    std::optional<int64_t> number;
    std::string text;
    std::vector<PingServerResult> speedTest;
};

// The members are fixed here, on "mt"; the builder runs on "hc", once for each try.
int CVumoLiveStreamMgr::StartRequest(const char* path, std::vector<Member> members,
                                     const uint32_t& epoch, AnswerHandler handler) {
    // 0 means that no request was started, and each caller turns it into false.
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return 0;
    // Made from the current second at the first request and used again for as long as it is not
    // empty, so the requests of one session carry the same text.
    if (m_session.empty()) m_session = std::to_string(GetCurrentTimeSec());

    // Everything the builder needs from this object is copied into it, so it reads no member from
    // the other thread. The path is kept as a bare pointer and must stay valid for the last try;
    // literals do.
    const auto build = [path, members = std::move(members), session = m_session](
                           int seq, const BASE::HttpClientPtr& client) {
        const Setting& setting = GetSetting();
        // Looked up when a try is built, not when the request is made, since the setting may
        // differ by then. False gives up this try.
        if (setting.GetAppID() == 0) {
            TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::%s] appID is 0", path);
            return false;
        }
        rapidjson::Document document(rapidjson::kObjectType);
        AddReqCommonFields(document, session.c_str(), uint32_t(seq));
        for (const Member& member : members) member.AddTo(document);
        const bool heartbeat = IsHeartbeat(path);
        bool isFromCache = false;
        const bool ok = HttpUploadWithBackupUrl(
            client, heartbeat ? setting.GetHbBaseUrl() : setting.GetBaseUrl(),
            heartbeat ? setting.GetBackupHbBaseUrl() : setting.GetBackupBaseUrl(), path,
            BuildReqFromJson(document, false, path), &isFromCache);
        GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache", BoolToString(isFromCache));
        return ok;
    };
    // The holder dies with this object, and answers come on the thread that ends it.
    const CRefPtr<CRefCount> alive(m_runner.GetHolder());
    // `asked` is the counter's value at the time of the request, while `epoch` refers to the
    // counter itself. If 3 was asked and the counter now stands at 4, the login has changed and
    // the answer is dropped. The counter must be a member of this object, or the reference could
    // outlive it without the holder telling.
    const auto answer = [this, alive, &epoch, asked = epoch, handler = std::move(handler)](
                            int seq, const std::shared_ptr<std::string>& body, int error,
                            int retryCount) {
        DataCollector& collector = GetDataCollector();
        collector.AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
        // Must come before the comparison and the handler, since both reach into this object. The
        // collector before it does not belong to the object.
        if (!alive->IsValid()) return;
        if (asked != epoch || GetSetting().GetAppID() == 0) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr] answer %d of an earlier login dropped",
                   seq);
            // The handlers finish the task of an answer they get; a dropped one gets none, so its
            // task is finished here.
            collector.SetTaskFinished(uint32_t(seq), error, "");
            return;
        }
        handler(seq, body ? *body : "", uint32_t(error));
    };
    return http->StartRequest(build, answer);
}

CVumoLiveStreamMgr::Answer CVumoLiveStreamMgr::ReadAnswer(const char* name, const std::string& body,
                                                          uint32_t error) {
    // An error can come from two places: the transfer, as passed in, or the service's own code,
    // which is read only when the transfer went well. Callers see both in the same field.
    Answer answer{.error = error};
    if (error != 0) {
        VerboseLog("%s Error[%u]. Check Your Network!", name, error);
        return answer;
    }
    // A transfer that went well but brought no text counts as success without data, so callers
    // have to test the data before they rely on it.
    if (body.empty()) return answer;
    const CVumoJson json(body.c_str());
    // Text that is not JSON, or JSON without a code, must not pass for code 0, so it gets an error
    // of its own.
    if (!json.IsValid() || !json.HasMember("code")) {
        answer.error = kBadAnswer;
        answer.message = "not an answer of the service";
        return answer;
    }
    answer.error = json["code"].GetUInt();
    answer.message = json["message"].GetStdString();
    answer.data = json["data"];
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr] %s, code: %u, %s", name, answer.error,
           answer.message.c_str());
    if (answer.error != 0)
        VerboseLog("%s Error. Error[%u]: %s", name, answer.error, ServiceErrorName(answer.error));
    return answer;
}

// --- The stream list ---

bool CVumoLiveStreamMgr::SyncData(bool force) {
    if (m_loginType == 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::SyncData] current is Logout, Stop");
        return false;
    }
    if (force) {
        // Many plays may start at once, and the service takes few requests a minute.
        if (m_forcedSyncRuns) return m_forcedSyncJoined = true;
        m_forcedSyncJoined = false;
        // A forced request zeroes the live ID, but AnchorLogout() still has to name the live it
        // ends. With live 7, m_oldLiveID becomes 7 and m_liveID 0. A second forced request finds 0
        // and leaves the 7 alone.
        if (m_liveID != 0) m_oldLiveID = m_liveID;
        m_liveID = m_listVersion = m_playListVersion = 0;
    }
    // A forced request has just zeroed the live ID, so it takes "/hb/get" even for an anchor. An
    // anchor's ordinary heartbeat needs a known live.
    const char* path = m_loginType & kAnchor && m_liveID != 0 ? "/anchor/hb" : "/hb/get";
    const std::string userID = GetSetting().GetUserID();
    const int seq = StartRequest(
        path,
        {{"tid", m_listVersion},
         {"live_id", m_liveID},
         {"id_name", userID},
         {"live_channel", m_channelID},
         {"stream_id", m_serviceStreamID}},
        m_listEpoch, [this, userID, force](int seq, const std::string& body, uint32_t error) {
            // A refusal for frequency is no sign of a failing server and stays out of the read
            // statistics.
            if (error != uint32_t(BASE::kHttpFrequencyLimited))
                GetSetting().AddServerCmdResult(kCmdRead, !BASE::IsHttpClientError(int(error)));
            const Answer answer = ReadAnswer("Sync Data", body, error);
            GetDataCollector().SetTaskFinished(uint32_t(seq), int(answer.error), answer.message);
            HandleSyncDataRsp(answer, userID, force);
        });
    if (seq == 0) return false;
    // Set only after the request has started. If it had failed with the flag set, later forced
    // calls would join a request that does not exist.
    m_forcedSyncRuns = m_forcedSyncRuns || force;
    GetDataCollector().SetTaskStarted(uint32_t(seq), path,
                                      {{"userID", force ? "force" : ""}, {"client", 2}});
    return true;
}

// --- Anchor ---

bool CVumoLiveStreamMgr::AnchorLogin(const std::string& title, const std::string& streamID,
                                     uint32_t flag,
                                     const std::vector<PingServerResult>& speedTest) {
    const Setting& setting = GetSetting();
    const std::string userID = setting.GetUserID(), userName = setting.GetUserName();
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::AnchorLogin], userID: %s, userName: %s, stream: %s, flag: %x",
           userID.c_str(), userName.c_str(), streamID.c_str(), flag);
    // All three texts are needed, also for the path through templates, which sends nothing.
    if (userID.empty() || userName.empty() || m_channelID.empty()) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoLiveStreamMgr::AnchorLogin], userID: %s, userName: %s, channel: %s empty",
               userID.c_str(), userName.c_str(), m_channelID.c_str());
        return false;
    }
    // With this strategy the addresses come from the configuration and the service is not asked.
    // If no template yields an address, the ordinary login follows.
    if (setting.GetEffectivePublishInfoStrategy() == kStrategyTemplate) {
        if (PretendToAnchorLogin(title, streamID, flag, 0)) return true;
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::AnchorLogin], Cannot PretendToAnchorLogin.");
    }
    return DoAnchorLogin(title, streamID, flag, speedTest);
}

bool CVumoLiveStreamMgr::DoAnchorLogin(const std::string& title, const std::string& streamID,
                                       uint32_t flag,
                                       const std::vector<PingServerResult>& speedTest) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::DoAnchorLogin]");
    const Setting& setting = GetSetting();
    const std::string userID = setting.GetUserID();
    // Without a stream ID the name stays empty, and Member leaves it out of the request.
    const std::string serviceName =
        streamID.empty() ? ""
                         : ServiceStreamName(streamID, setting.GetAppID(), setting.GetUseTestEnv());
    // The number is kept to recognise the answer: a second login overwrites it, and the answer to
    // the first then no longer matches. An empty title is sent as ".", because an empty text would
    // be left out.
    m_loginSeq = StartRequest(
        "/anchor/login",
        {{"id_name", userID},
         {"nick_name", setting.GetUserName()},
         {"net_type", setting.netType.Get()},
         {"term_type", setting.GetPublishDeviceDesc()},
         {"live_type", Setting::GetBizType()},
         {"flag", flag},
         {"title", title.empty() ? std::string(".") : title},
         {"stream_id", serviceName},
         {"live_channel", m_channelID},
         {"speed_detail", speedTest},
         {"region_id", setting.GetRegionID()}},
        m_epoch,
        [this, title, streamID, flag, userID, channelID = m_channelID](
            int seq, const std::string& body, uint32_t error) {
            const bool isClientError = BASE::IsHttpClientError(int(error));
            if (error != uint32_t(BASE::kHttpFrequencyLimited))
                GetSetting().AddServerCmdResult(kCmdWrite, !isClientError);
            // When the service could not be reached, templates can still let the user publish.
            // That path reports its own success, so the handler ends here. If it fails too, the
            // transfer error goes on to the application in the usual way.
            if (isClientError && PretendToAnchorLogin(title, streamID, flag, 0)) {
                GetDataCollector().SetTaskFinished(uint32_t(seq), int(error), "");
                return;
            }
            const Answer answer = ReadAnswer("Anchor Start Publish", body, error);
            // May run after a host lookup, when the checks made for the answer are out of date. So
            // it holds the object's holder and the epoch itself and tests both again.
            const auto handle = [this, alive = CRefPtr<CRefCount>(m_runner.GetHolder()), seq,
                                 answer, userID, channelID, epoch = m_epoch] {
                if (alive->IsValid() && epoch == m_epoch)
                    HandleAnchorLoginRsp(seq, answer, userID, channelID);
            };
            // True means that there is nothing to wait for, and the answer is handled at once.
            // Otherwise the lookup has `handle` to call.
            if (ResolveHosts(PublishHosts(answer.data), handle)) handle();
        });
    if (m_loginSeq == 0) return false;
    GetDataCollector().SetTaskStarted(uint32_t(m_loginSeq), "/anchor/login",
                                      {{"stream", streamID}, {"client", 2}});
    // An answer to an earlier logout may still be on its way. With 0 here it no longer matches, so
    // it cannot take the anchor bit from the new login.
    m_logoutSeq = 0;
    return true;
}

void CVumoLiveStreamMgr::HandleAnchorLoginRsp(int seq, const Answer& answer, std::string userID,
                                              std::string channelID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::HandleAnchorLoginRsp], error: %u", answer.error);
    // Belongs to a login that a later one has replaced. Its task is finished, but it changes no
    // state and is not told to the callback.
    if (seq != m_loginSeq) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoLiveStreamMgr::HandleAnchorLoginRsp], rsp seq: %u, expecting: %u",
               unsigned(seq), unsigned(m_loginSeq));
        GetDataCollector().SetTaskFinished(uint32_t(seq), int(answer.error), "seq mismatched");
        return;
    }
    m_loginSeq = 0;
    PublishAnswer result;
    // The data is read before the error is looked at, since an answer with an error may carry some
    // too. Names in it take precedence over those of the request.
    if (const CVumoJson& data = answer.data; data.IsValid()) {
        if (const auto name = data["id_name"].GetStdString(); !name.empty()) userID = name;
        if (const auto name = data["live_channel"].GetStdString(); !name.empty()) channelID = name;
        result = ParsePublishAnswer(data, userID);
        // An answer without "play" says nothing about the streams, so the known list stays. An
        // empty "play" does replace it.
        if (data.HasMember("play")) m_streams = result.streams;
        for (const VumoLiveStream& stream : m_streams) PreResolveStream(stream);
        // Of the types only 1 starts the timer here. The interval is in seconds, and 0 leaves the
        // timer off.
        if (data["hb_type"]["type"].GetInt() == 1) {
            m_heartbeatLoginTypes |= kAnchor;
            SetHeartBeatInterval(data["hb_type"]["interval"].GetUInt());
        }
    }
    // Only success makes the user an anchor. These fields feed later requests: the live ID goes
    // into heartbeats and the logout, the service's stream ID also into "/stream/stop". They are
    // set before the callback, which may already start such requests.
    if (answer.error == 0) {
        m_loginType |= kAnchor;
        m_liveID = answer.data["live_id"].GetUInt();
        m_publishStreamID = result.publish.streamId;
        m_serviceStreamID = answer.data["stream_id"].GetStdString();
    }
    GetDataCollector().SetTaskFinished(uint32_t(seq), int(answer.error), answer.message);
    if (m_callback)
        m_callback->OnLoginToPublishResult(answer.error, userID, channelID, result.mixStreamAlias,
                                           result.publish, 0);
}

// A login without the service: the publish addresses are made from the configured templates, and
// the result is reported as a success with error 0. False, with no state changed, if neither kind
// of server has a usable template.
bool CVumoLiveStreamMgr::PretendToAnchorLogin(const std::string&, const std::string& streamID,
                                              uint32_t, int channelIndex) {
    AnchorPublishInfo publish{.streamId = streamID};
    const Setting& setting = GetSetting();
    const bool hasCdn =
        ExpandUrlTemplates(setting.GetPublishCdnServerInfo(), streamID, false, publish.cdnServers);
    const bool hasUltra = ExpandUrlTemplates(setting.GetPublishUltraServerInfo(), streamID, false,
                                             publish.ultraServers);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::PretendToAnchorLogin] CONSTRUCT %s publish info cdn:%s, ultra:%s",
           streamID.c_str(), BoolToString(hasCdn), BoolToString(hasUltra));
    // Both kinds were tried, and one is enough: with CDN addresses alone, publishing goes ahead.
    if (!hasCdn && !hasUltra) return false;
    // No live ID is set, as no service gave one. If none was known before, AnchorLogout() later
    // finds 0 and sends nothing.
    m_loginType |= kAnchor;
    m_publishStreamID = streamID;
    // Play addresses are an extra here. Without them the publish still goes on.
    if (!ConstructStreamInfo(streamID, publish.play, true))
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveStreamMgr::PretendToAnchorLogin] ConstructStreamInfo fail");
    // Posted rather than called, so the caller of AnchorLogin() has its return value before the
    // result arrives, as with a real request. A change of login before the task runs alters the
    // epoch, and the result is dropped.
    BASE::CVumoQueueRunner::PostTask(
        &m_runner,
        [this, publish, channelIndex, epoch = m_epoch] {
            if (epoch == m_epoch && m_callback)
                m_callback->OnLoginToPublishResult(0, GetSetting().GetUserID(), m_channelID, "",
                                                   publish, channelIndex);
        },
        GetMainTask());
    return true;
}

bool CVumoLiveStreamMgr::AnchorLogout(int stopFlag, const std::string& stopMessage) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::AnchorLogout], liveID: %u, oldLiveID: %u, login type: %d",
           m_liveID, m_oldLiveID, m_loginType);
    // After a forced list request m_liveID may be 0 while the live goes on. With m_liveID 0 and
    // m_oldLiveID 7, the logout is sent for 7.
    const uint32_t liveID = m_liveID != 0 ? m_liveID : m_oldLiveID;
    // No live is known, so there is nothing to end at the service. This counts as done, and the
    // login bits and the timer stay as they are.
    if (liveID == 0) return true;
    // Stopped when the logout is sent, not when it is answered, so the timer sends no heartbeat
    // for a live that is being ended.
    KillTimer(kHeartbeatTimer);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::AnchorLogout] kill Timer");
    std::vector<Member> members{{"stream_id", m_serviceStreamID}, {"live_id", liveID}};
    // A number is sent even when it is 0, so an absent flag has to be kept out of the list here.
    // An empty stop message needs no such test.
    if (stopFlag != 0) members.push_back({"stop_flag", stopFlag});
    members.push_back({"third_define_data", stopMessage});
    m_logoutSeq =
        StartRequest("/anchor/logout", std::move(members), m_epoch,
                     [this](int seq, const std::string& body, uint32_t error) {
                         HandleAnchorLogoutRsp(seq, ReadAnswer("Anchor Logout", body, error));
                     });
    if (m_logoutSeq == 0) return false;
    GetDataCollector().SetTaskStarted(uint32_t(m_logoutSeq), "/anchor/logout", {{"client", 2}});
    return true;
}

void CVumoLiveStreamMgr::HandleAnchorLogoutRsp(int seq, const Answer& answer) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::HandleAnchorLogoutRsp], error: %u", answer.error);
    // Before the comparison, so the task of an outdated answer is finished as well.
    GetDataCollector().SetTaskFinished(uint32_t(seq), int(answer.error), answer.message);
    // The expected number is 0 after a new login and after an answer already handled, and a later
    // logout replaces it. In each case the answer must not touch the login.
    if (seq != m_logoutSeq) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveStreamMgr::HandleAnchorLogoutRsp], rsp seq: %u, expecting: %u",
               unsigned(seq), unsigned(m_logoutSeq));
        return;
    }
    m_logoutSeq = 0;
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::OnStopPublishResult], err: %d, stream count: %d",
           int(answer.error), int(m_streams.size()));
    // Done whatever the error says: once the logout is answered, the user is no longer an anchor
    // on this side.
    m_loginType &= ~kAnchor;
    m_heartbeatLoginTypes &= ~kAnchor;
    // If the only stream in the list is our own, the live ends with it, and its ID is forgotten.
    // With a second stream listed, the live goes on for the others and the ID stays.
    if (m_streams.size() == 1 && m_streams.front().streamAlias == m_publishStreamID) m_liveID = 0;
}

bool CVumoLiveStreamMgr::CleanPublishState(const std::string& serverIp, uint32_t publishSeq) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::CleanPublishState] login type: %x",
           unsigned(m_loginType));
    // Only an anchor has a publish that the service could stop. No request is sent for anyone
    // else.
    if (!(m_loginType & kAnchor)) return false;
    // `publishSeq` travels with the handler, so the callback can tell which publish the answer is
    // about. A second call replaces m_cleanSeq; the answer to the first then finishes its task but
    // is not reported.
    m_cleanSeq = StartRequest(
        "/stream/stop",
        {{"id_name", GetSetting().GetUserID()},
         {"live_channel", m_channelID},
         {"ip", serverIp},
         {"stream_id", m_serviceStreamID}},
        m_epoch, [this, publishSeq](int seq, const std::string& body, uint32_t error) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::CleanPublishState] RSP err: %u", error);
            const Answer answer = ReadAnswer("Stop Publish Stream", body, error);
            GetDataCollector().SetTaskFinished(uint32_t(seq), int(answer.error), answer.message);
            if (seq != m_cleanSeq) {
                TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::CleanPublishState] RSP SEQ MISMATCHED");
                return;
            }
            // Cleared before the callback, so a new request made from there keeps its own number.
            m_cleanSeq = 0;
            if (m_callback) m_callback->OnCleanPublishState(publishSeq, int(answer.error));
        });
    if (m_cleanSeq == 0) return false;
    GetDataCollector().SetTaskStarted(uint32_t(m_cleanSeq), "_stream_stop",
                                      {{"stream_id", m_serviceStreamID}, {"ip", serverIp}});
    return true;
}

}  // namespace VUMO::AV
