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
#include "av/live/extra_play_info.h"
#include "av/live/stream_records.h"
#include "av/settings/media_server.h"
#include "base/queue_runner.h"
#include "base/timer.h"

namespace VUMO::AV {

class IVumoLiveStreamMgrCallback {
public:
    virtual void OnLoginToPublishResult(uint32_t error, const std::string& userID,
                                        const std::string& channelID,
                                        const std::string& mixStreamAlias,
                                        const AnchorPublishInfo& publish, int channelIndex) = 0;
    // Ten heartbeats in a row have failed, and each further one.
    virtual void OnChannelDisconnected(uint32_t error, const std::string& userID,
                                       const std::string& channelID) = 0;
    // The stream list is as new as it gets, also after an error.
    virtual void OnSyncDataComplete(uint32_t error, const std::string& userID,
                                    const std::string& channelID) = 0;
    virtual void OnCleanPublishState(uint32_t publishSeq, int error) = 0;

protected:
    ~IVumoLiveStreamMgrCallback() = default;
};

class CVumoLiveStreamMgr : private CVUMOTimer {
public:
    // An answer that isn't JSON, as from a proxy.
    static constexpr uint32_t kBadAnswer = 0x100001;

    void Init();
    void Uninit() { Reset(); }
    void SetCallback(IVumoLiveStreamMgrCallback* callback) { m_callback = callback; }

    // No request. False without a user or a channel.
    bool AudienceLogin(const std::string& userID, const std::string& userName,
                       const std::string& channelID);
    // Also ends a login as anchor.
    bool AudienceLogout(const std::string& userID);

    // These answer whether a request is under way.
    bool AnchorLogin(const std::string& title, const std::string& streamID, uint32_t flag,
                     const std::vector<PingServerResult>& speedTest);
    bool AnchorLogout(int stopFlag,
                      const std::string& stopMessage);  // true also with nothing to end
    bool CleanPublishState(const std::string& serverIp, uint32_t publishSeq);
    // Forced: the whole list anew. Joins a forced request that is under way.
    bool SyncData(bool force);
    // For a stream that a new list lacks. True: a newer list is on its way, since the request that
    // brought this one was older than a call which joined it.
    bool AwaitsNewerList();

    // A login as anchor made of URL templates, without the service. False: there are none.
    bool PretendToAnchorLogin(const std::string& title, const std::string& streamID, uint32_t flag,
                              int channelIndex);

    // From the list, else from templates if the configuration or `acceptConstruct` allows them.
    bool FindStreamInfo(const std::string& streamID, VumoLiveStream& out, bool acceptConstruct);
    // From the application's own URLs, if the service allows them.
    static bool MakeStreamInfo(const std::string& streamID, const VumoStreamExtraPlayInfo& extra,
                               VumoLiveStream& out);

    void SetHeartBeatInterval(uint32_t seconds);  // 0: none
    void OnTimer(unsigned id) override;

private:
    struct Member;
    struct Answer {
        uint32_t error = 0;  // of the transfer, or the service's code
        std::string message;
        CVumoJson data;  // only of an answer with a body
    };
    using AnswerHandler = std::function<void(int seq, const std::string& body, uint32_t error)>;

    void Reset();
    // The answer is dropped when `epoch` has changed.
    int StartRequest(const char* path, std::vector<Member> members, const uint32_t& epoch,
                     AnswerHandler handler);
    static Answer ReadAnswer(const char* name, const std::string& body, uint32_t error);

    bool DoAnchorLogin(const std::string& title, const std::string& streamID, uint32_t flag,
                       const std::vector<PingServerResult>& speedTest);
    void HandleAnchorLoginRsp(int seq, const Answer& answer, std::string userID,
                              std::string channelID);
    void HandleAnchorLogoutRsp(int seq, const Answer& answer);
    void HandleSyncDataRsp(const Answer& answer, std::string userID, bool forced);
    void TakeSyncData(const CVumoJson& data);
    void CountSyncFailure(uint32_t error, const std::string& userID);

    static constexpr int kAudience = 1, kAnchor = 2;  // bits of a login type
    static constexpr unsigned kHeartbeatTimer = 1;

    IVumoLiveStreamMgrCallback* m_callback = nullptr;
    uint32_t m_epoch = 0;      // raised by every reset
    uint32_t m_listEpoch = 0;  // also by every login: it asks for another channel's list
    int m_loginType = 0;
    std::string m_channelID;
    std::string m_session;  // of the requests since the last reset
    std::vector<VumoLiveStream> m_streams;

    uint32_t m_liveID = 0;     // 0: none known
    uint32_t m_oldLiveID = 0;  // set aside by a forced request, until its answer
    uint32_t m_listVersion = 0;
    uint32_t m_playListVersion = 0;
    uint32_t m_syncFailures = 0;
    bool m_forcedSyncRuns = false;
    bool m_forcedSyncJoined = false;  // since it was sent

    std::string m_publishStreamID;
    std::string m_serviceStreamID;  // survives a reset
    uint32_t m_heartbeatMs = 0;
    int m_heartbeatLoginTypes = 0;
    int m_loginSeq = 0;  // of the requests whose answers are awaited; 0: none
    int m_logoutSeq = 0;
    int m_cleanSeq = 0;

    BASE::CVumoQueueRunner m_runner;
};

}  // namespace VUMO::AV
