/*
 * Holds the audience login to a channel and the stream list that the service announces there, and
 * finds addresses for a stream ID in that list, from templates or from the application's URLs.
 * SyncData() asks for the list; a good answer passes through HandleSyncDataRsp() and
 * TakeSyncData() into m_session.streams, and good or bad it ends in OnSyncDataComplete(). The
 * anchor's half is given the same session and requests, and reports through three handlers.
 * ForgetSync() cuts off answers that are still on their way, and Reset() clears the login as a
 * whole.
 */
#include "av/live/live_stream_mgr.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "av/dispatch/known_hosts.h"
#include "av/live/live_log.h"
#include "av/net/http_center.h"
#include "av/net/log_url.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/names.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "StreamMgr";
constexpr uint32_t kMaxSyncFailures = 9;

}  // namespace

// The handlers read m_callback when they run, so SetCallback() may come after construction, and a
// result without a callback is dropped. The session and the requests are declared before m_anchor,
// so they exist when it is built.
CVumoLiveStreamMgr::CVumoLiveStreamMgr()
    : m_anchor(m_session, m_requests,
               {.loggedIn =
                    [this](auto&&... outcome) {
                        if (m_callback) m_callback->OnLoginToPublishResult(outcome...);
                    },
                .heartbeat = [this](uint32_t seconds) { SetHeartBeatInterval(seconds); },
                .cleaned =
                    [this](uint32_t publishSeq, uint32_t error) {
                        if (m_callback) m_callback->OnCleanPublishState(publishSeq, error);
                    }}) {}

void CVumoLiveStreamMgr::Init() {
    SetTask(GetMainTask());
}

void CVumoLiveStreamMgr::Reset() {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::Reset] enter");
    KillTimer(kHeartbeatTimer);
    m_anchor.Reset();
    // Only serviceStreamID outlives the login. The new session is complete before it is assigned,
    // so moving the text out of the old one loses nothing.
    m_session = {.serviceStreamID = std::move(m_session.serviceStreamID)};
    m_requests.NewSession();
    m_listVersion = m_playListVersion = m_syncFailures = 0;
    ForgetSync();
}

// --- Audience ---

bool CVumoLiveStreamMgr::AudienceLogin(const std::string& userID, const std::string& userName,
                                       const std::string& channelID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::AudienceLogin], useID: %s, userName: %s, chn: %s",
           userID.c_str(), userName.c_str(), channelID.c_str());
    if (channelID.empty() || userID.empty()) {
        VerboseLog("userID(%s) is empty or ChannelID(%s) is empty", userID.c_str(),
                   channelID.c_str());
        return false;
    }
    // What the former channel was still asked for says nothing about this one.
    ForgetSync();
    // Sets one bit and leaves the others, so a login as anchor stays in force beside this one.
    m_session.loginType |= LiveSession::kAudience;
    m_session.channelID = channelID;
    return true;
}

bool CVumoLiveStreamMgr::AudienceLogout(const std::string& userID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::AudienceLogout], userID: %s, liveID: %u, login type: %d",
           userID.c_str(), m_session.liveID, m_session.loginType);
    if (!(m_session.loginType & LiveSession::kAudience)) return false;
    Reset();
    return true;
}

// A listed alias may carry parameters: "abc?k=1" is compared as "abc", and an alias without '?' is
// compared whole. The pointer leads into the session's list and dies when TakeSyncData() rebuilds
// it.
VumoLiveStream* CVumoLiveStreamMgr::FindListed(const std::string& streamID) {
    const auto found = std::ranges::find_if(m_session.streams, [&](const VumoLiveStream& stream) {
        return stream.streamAlias.substr(0, stream.streamAlias.find('?')) == streamID;
    });
    return found == m_session.streams.end() ? nullptr : &*found;
}

void CVumoLiveStreamMgr::Doubt(const std::string& streamID) {
    // The mark stays on the entry until the list is rebuilt. An answer with an unchanged play_tid
    // keeps the entries, and with them their doubts. A stream that is not listed has nothing to
    // mark.
    if (VumoLiveStream* const stream = FindListed(streamID)) stream->isDoubted = true;
}

bool CVumoLiveStreamMgr::FindStreamInfo(const std::string& streamID, VumoLiveStream& out,
                                        bool acceptConstruct) {
    if (streamID.empty()) return false;
    const VumoLiveStream* const found = FindListed(streamID);
    if (found && (acceptConstruct || !found->isDoubted)) {
        out = *found;
        // The caller's plain ID replaces the listed alias, which may have parameters behind its
        // '?'.
        out.streamAlias = streamID;
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveStreamMgr::FindStreamInfo], FOUND %s stream info IN CACHE",
               streamID.c_str());
        return true;
    }
    const int strategy = GetSetting().GetEffectivePlayInfoStrategy();
    // A doubted entry also comes here, so under the template strategy it gets constructed
    // addresses without waiting for a newer list.
    if ((strategy == kStrategyTemplate || acceptConstruct) &&
        ConstructStreamInfo(streamID, out, false)) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveStreamMgr::FindStreamInfo], CONSTRUCT %s stream info, strategy: %s, "
               "accept construct: %d",
               streamID.c_str(), InfoStrategyName(strategy), acceptConstruct);
        return true;
    }
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::FindStreamInfo], stream %s NOT FOUND",
           streamID.c_str());
    return false;
}

bool CVumoLiveStreamMgr::MakeStreamInfo(const std::string& streamID,
                                        const VumoStreamExtraPlayInfo& extra, VumoLiveStream& out) {
    if (!GetSetting().allowPlayingSpecificUrl.Get()) {
        // Having no URLs is the ordinary case and stays silent; only URLs that were given and may
        // not be used are logged. `out` is untouched either way.
        if (!extra.rtmpUrls.empty() || !extra.flvUrls.empty()) {
            VerboseLog("NOT ALLOW PLAYING SPECIFIC URL");
            TV_LOG(ESYSLOG_ERROR,
                   "[CVumoLiveStreamMgr::MakeStreamInfo] NOT ALLOW PLAYING SPECIFIC URL");
        }
        return false;
    }
    const auto take = [](const std::vector<std::string>& urls, const std::string& scheme,
                         std::vector<std::string>& into) {
        for (const std::string& url : urls) {
            const std::string shown = LogUrl(url);
            const bool fits = url.size() >= scheme.size() &&
                              strncasecmp(url.c_str(), scheme.c_str(), scheme.size()) == 0;
            if (!fits) {
                VerboseLog("BAD SCHEMA: %s", shown.c_str());
                TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::MakeStreamInfo] BAD SCHEMA: %s",
                       shown.c_str());
                continue;
            }
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::MakeStreamInfo] using extra: %s",
                   shown.c_str());
            into.push_back(url);
        }
    };
    // URLs are appended to what `out` already holds, so the caller should pass an empty one.
    take(extra.rtmpUrls, "rtmp", out.rtmpUrls);
    take(extra.flvUrls, "http", out.flvUrls);
    out.streamAlias = streamID;
    out.kind = kStreamExtra;
    BuildServerInfoLists(out);
    return !out.rtmpUrls.empty() || !out.flvUrls.empty();
}

// --- The stream list ---

void CVumoLiveStreamMgr::ForgetSync() {
    // Only m_syncs owns the old object, so replacing it expires the weak pointer in each answer
    // still under way. Such an answer changes no list and reaches no callback. It would also have
    // cleared the flags, so they are cleared here; otherwise later forced calls would join a
    // request that never reports.
    m_syncs = std::make_shared<char>();
    m_forcedSyncRuns = m_forcedSyncJoined = false;
}

bool CVumoLiveStreamMgr::SyncData(bool force) {
    if (m_session.loginType == 0) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::SyncData] current is Logout, Stop");
        return false;
    }
    if (force) {
        // Many plays may start at once, and the service takes few requests a minute.
        if (m_forcedSyncRuns) return m_forcedSyncJoined = true;
        m_forcedSyncJoined = false;
        // With live ID 0 TakeSyncData() accepts whichever live the answer names, and with list
        // version 0 any other play_tid rebuilds the list.
        m_session.liveID = m_listVersion = m_playListVersion = 0;
    }
    // Keeps our own live alive, whatever the list says.
    const bool isAnchor = !force && m_session.anchorLiveID != 0;
    const char* path = isAnchor ? "/anchor/hb" : "/hb/get";
    const std::string userID = GetSetting().GetUserID();
    const int seq = m_requests.Start(
        path,
        {{"tid", m_listVersion},
         {"live_id", isAnchor ? m_session.anchorLiveID : m_session.liveID},
         {"id_name", userID},
         {"live_channel", m_session.channelID},
         {"stream_id", m_session.serviceStreamID}},
        path, {{"userID", force ? "force" : ""}, {"client", 2}},
        [this, userID, force, weak = std::weak_ptr(m_syncs)](int, const LiveAnswer& answer) {
            const uint32_t error = answer.transferError;
            // A request refused for its frequency tells nothing about the server's health, so it
            // is not recorded. Any other outcome is, even when the answer itself belongs to a
            // former login.
            if (error != uint32_t(BASE::kHttpFrequencyLimited))
                GetSetting().AddServerCmdResult(kCmdRead, !BASE::IsHttpClientError(int(error)));
            if (!weak.expired()) HandleSyncDataRsp(answer, userID, force);
        });
    if (seq == 0) return false;
    // A heartbeat sent while a forced request runs must not clear the flag, hence the "or".
    m_forcedSyncRuns = m_forcedSyncRuns || force;
    return true;
}

void CVumoLiveStreamMgr::HandleSyncDataRsp(const LiveAnswer& answer, std::string userID,
                                           bool forced) {
    std::string channelID = m_session.channelID;
    // Cleared before the callback, which may call AwaitsNewerList() and send the next forced
    // request.
    if (forced) m_forcedSyncRuns = false;
    if (answer.error != 0) {
        // Nothing is known about the list, so it stays as it is.
        if (!forced && answer.error != uint32_t(BASE::kHttpFrequencyLimited))
            CountSyncFailure(answer.error, userID);
    } else {
        if (const auto name = answer.data["id_name"].GetStdString(); !name.empty()) userID = name;
        if (const auto name = answer.data["live_channel"].GetStdString(); !name.empty())
            channelID = name;
        m_syncFailures = 0;
        // A successful answer without data leaves the list as it is, but still ends the wait in
        // the callback.
        if (answer.data.IsValid()) TakeSyncData(answer.data);
    }
    if (m_callback) m_callback->OnSyncDataComplete(answer.error, userID, channelID);
}

bool CVumoLiveStreamMgr::AwaitsNewerList() {
    // Play A sends a forced request and play B joins it. If the answer lacks B's stream, this call
    // sends a second request, because the first may be older than B's wish. A further play that
    // asks now finds that request running and sends none. False if nobody joined or the request
    // could not start.
    return m_forcedSyncRuns || (m_forcedSyncJoined && SyncData(true));
}

void CVumoLiveStreamMgr::CountSyncFailure(uint32_t error, const std::string& userID) {
    ++m_syncFailures;
    TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::OnSyncData], err: %u, count: %u", error,
           m_syncFailures);
    // Failures 1 to 9 are only logged; the 10th gives 10 > 9 and is reported. The count goes on,
    // so the 11th is reported too, until a good answer or Reset() sets it to 0.
    if (m_session.loginType != 0 && m_syncFailures > kMaxSyncFailures && m_callback)
        m_callback->OnChannelDisconnected(error, userID, m_session.channelID);
}

void CVumoLiveStreamMgr::TakeSyncData(const CVumoJson& data) {
    const uint32_t liveID = data["live_id"].GetUInt();
    // With live 7 known, an answer for live 9, or for none, is dropped whole. Otherwise its
    // versions would be mixed with the list of another live.
    if (m_session.liveID != 0 && m_session.liveID != liveID) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::OnSyncData], liveID expect %u, but receive %u",
               m_session.liveID, liveID);
        return;
    }
    if (m_session.liveID == 0 && liveID != 0) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::OnSyncData], get new live id: %u", liveID);
        m_session.liveID = liveID;
        m_listVersion = m_playListVersion = 0;
    }
    m_listVersion = data["tid"].GetUInt();
    const uint32_t playListVersion = data["play_tid"].GetUInt();
    // The same version means the same streams, so the list and the doubts in it are kept.
    if (playListVersion == m_playListVersion) return;

    m_playListVersion = playListVersion;
    m_session.streams.clear();
    const CVumoJson play = data["play"];
    for (unsigned i = 0; i < play.GetArraySize(); ++i)
        PreResolveStream(m_session.streams.emplace_back(ParseLiveStream(play[i])));
    if (!m_session.streams.empty()) return;
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveStreamMgr::OnStreamListUpdate], all stream remove, reset live id");
    // With no stream left the live counts as over. If its ID stayed, the next live would come with
    // another one and fail the comparison above.
    m_session.liveID = m_listVersion = m_playListVersion = 0;
}

// --- Heartbeat ---

void CVumoLiveStreamMgr::SetHeartBeatInterval(uint32_t seconds) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::SetHeartBeatInterval], %u", seconds);
    KillTimer(kHeartbeatTimer);
    // The limit keeps the milliseconds within 32 bits: at most 4294967 seconds, which gives
    // 4294967000. An interval of 5000000 seconds is cut to that.
    if (seconds != 0) SetTimer(std::min(seconds, UINT32_MAX / 1000) * 1000, kHeartbeatTimer, false);
}

void CVumoLiveStreamMgr::OnTimer(unsigned id) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::OnTimer], login type: %u, timer: %u",
           unsigned(m_session.loginType), id);
    if (id != kHeartbeatTimer) return;
    // Only an anchor sends heartbeats. Once the anchor bit is gone, the timer ends itself at its
    // next tick.
    if (m_session.loginType & LiveSession::kAnchor) {
        SyncData(false);
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::OnTimer], kill timer");
    KillTimer(kHeartbeatTimer);
}

}  // namespace VUMO::AV
