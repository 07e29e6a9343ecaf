// The client of the live-stream service: knows which channel the user has joined, as audience or as
// anchor, and which streams the service announces there.
//
// Lives on "mt"; answers, heartbeats and callbacks come there too. Answers that belong to an
// earlier login are dropped.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "av/dispatch/live_stream.h"
#include "av/live/anchor_session.h"
#include "av/live/extra_play_info.h"
#include "av/live/live_requests.h"
#include "av/live/live_session.h"
#include "av/live/stream_records.h"
#include "base/timer.h"

namespace VUMO::AV {

class IVumoLiveStreamMgrCallback {
public:
    virtual void OnLoginToPublishResult(uint32_t error, const std::string& userID,
                                        const std::string& channelID,
                                        const AnchorPublishInfo& publish, int channelIndex) = 0;
    // Ten heartbeats in a row have failed, and each further one.
    virtual void OnChannelDisconnected(uint32_t error, const std::string& userID,
                                       const std::string& channelID) = 0;
    // The stream list is as new as it gets, also after an error.
    virtual void OnSyncDataComplete(uint32_t error, const std::string& userID,
                                    const std::string& channelID) = 0;
    // The service's answer to a publish that a media server refused.
    virtual void OnCleanPublishState(uint32_t publishSeq, uint32_t error) = 0;

protected:
    ~IVumoLiveStreamMgrCallback() = default;
};

class CVumoLiveStreamMgr : private CVUMOTimer {
public:
    CVumoLiveStreamMgr();

    void Init();
    void Uninit() { Reset(); }
    void SetCallback(IVumoLiveStreamMgrCallback* callback) { m_callback = callback; }

    // No request. False without a user or a channel.
    bool AudienceLogin(const std::string& userID, const std::string& userName,
                       const std::string& channelID);
    // Also ends a login as anchor.
    bool AudienceLogout(const std::string& userID);

    AnchorSession& Anchor() { return m_anchor; }

    // False: no request is under way. Forced: the whole list anew. Joins a forced request that is
    // under way.
    bool SyncData(bool force);
    // For a stream that a new list lacks. True: a newer list is on its way, since the request that
    // brought this one was older than a call which joined it.
    bool AwaitsNewerList();

    // The stream's addresses in the list have failed: it may have moved, which only a newer list
    // tells.
    void Doubt(const std::string& streamID);
    // From the list, else from templates if the configuration or `acceptConstruct` allows them.
    // With that, no newer list is to be had: doubted addresses are better than none.
    bool FindStreamInfo(const std::string& streamID, VumoLiveStream& out, bool acceptConstruct);
    // From the application's own URLs, if the service allows them.
    static bool MakeStreamInfo(const std::string& streamID, const VumoStreamExtraPlayInfo& extra,
                               VumoLiveStream& out);

    void SetHeartBeatInterval(uint32_t seconds);  // 0: none
    void OnTimer(unsigned id) override;

private:
    void Reset();
    VumoLiveStream* FindListed(const std::string& streamID);
    void ForgetSync();
    void HandleSyncDataRsp(const LiveAnswer& answer, std::string userID, bool forced);
    void TakeSyncData(const CVumoJson& data);
    void CountSyncFailure(uint32_t error, const std::string& userID);

    static constexpr unsigned kHeartbeatTimer = 1;

    IVumoLiveStreamMgrCallback* m_callback = nullptr;
    LiveSession m_session;
    LiveRequests m_requests;
    AnchorSession m_anchor;

    uint32_t m_listVersion = 0;
    uint32_t m_playListVersion = 0;
    uint32_t m_syncFailures = 0;
    bool m_forcedSyncRuns = false;
    bool m_forcedSyncJoined = false;                           // since it was sent
    std::shared_ptr<char> m_syncs = std::make_shared<char>();  // answers hold it weakly
};

}  // namespace VUMO::AV
