// One played stream, from the request to its end: finds its addresses, makes the engine pull it
// from one after another, watches what arrives, and starts again when nothing does.
//
// Everything runs on "mt" except GetStreamID(). What comes back later (answers, engine reports,
// delayed retries) carries the numbers of its moment and is dropped when they no longer hold. The
// application is never called from inside an operation: reports are posted.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "av/dispatch/stream_info.h"
#include "av/dispatch/vumo_dns.h"
#include "av/live/engine_owner.h"
#include "av/live/play_quality.h"
#include "base/signal.h"
#include "base/timer.h"
#include "kernel/module/datacollector/task_info.h"

namespace VUMO::AV {

enum class PlayChannelState : int {
    Ended = 0,
    WaitingNetworkRecover = 1,
    WaitingDnsQuery = 2,
    StartingEngine = 3,
    Started = 4,
};

class PlayChannel : public std::enable_shared_from_this<PlayChannel>,
                    public has_slots,
                    private CVUMOTimer {
public:
    // Addresses of the nearest low-latency servers, the best one apart.
    struct SpeedUpAddresses {
        std::string ultraIp, ultraPort;
        std::vector<std::string> ips, ports;
    };
    using SpeedUpSource = std::function<SpeedUpAddresses()>;

    // Steady seconds. Tests pass their own time.
    using Clock = std::function<int64_t()>;

    PlayChannel(int channelIndex, EngineOwner& engine, Clock clock = {});
    ~PlayChannel() override;

    void SetSpeedUpIPCallback(SpeedUpSource source) { m_speedUp = std::move(source); }

    // A request for what already plays is answered with another BEGIN.
    void PlayStream(const std::vector<ResourceType>& resourceTypes, const VumoLiveStream& stream,
                    const std::string& params, const std::string& channelID,
                    bool shouldNotifyStart);
    // Remembers what to play once the stream list has come.
    void InitPlayInfo(const std::string& streamID, const std::string& params);
    bool PlayLocalFile(const std::string& uri);
    // Without stopReceive only the statistics end; Reset() follows.
    void StopPlayStream(const std::string& reason, bool stopReceive);
    // Forgets the play without a report, and ends it in the engine.
    void Reset();

    // Reports of the engine. A play end comes only with an error.
    void HandlePlaySuccess(const std::string& url, uint32_t veSeq);
    void HandlePlayError(const std::string& url, uint32_t veSeq, int disconnectDetail,
                         const std::string& detail);
    void OnTraceEvent(int tag, int event);
    // If it plays, the engine has forgotten it by a stop.
    void HandleEngineStart();

    void NotifyPlayState(VumoAVAPIState state);
    std::string GetStreamID() const;  // any thread
    const std::string& GetParams() const { return m_info.params; }
    int GetChannelIndex() const { return m_index; }
    PlayChannelState GetState() const { return m_state; }
    bool IsPlaying() const { return m_state != PlayChannelState::Ended; }

    // A monitor cycle has passed.
    void OnTimer(unsigned id) override;

private:
    struct Moment {
        uint32_t eventSeq;
        uint32_t veSeq;
    };

    // play_channel.cpp
    bool IsSameStreamStarting(const std::string& streamID, const std::string& params) const;
    void SetPlayStreamInfo(const std::vector<ResourceType>& resourceTypes,
                           const VumoLiveStream& stream, uint32_t eventSeq,
                           const std::string& params, bool shouldNotifyStart);
    void GiveWay();
    int StartEnginePlay(const char* caller, const char* ip);
    void StopEnginePlay(const char* caller);
    void SetPlayState(PlayChannelState state);
    void ForceToPlayStop(VumoAVAPIState state);
    void EndWithError(VumoAVAPIState state, const char* message);
    void HandleNetTypeDidChange(int netType);
    void PublishStreamID();
    void NotifyLiveEvent(int event);
    void PostReport(std::function<void(const std::string& streamID)> report);
    void AddEvent(const char* name, std::vector<TaskMsg> msgs = {});
    bool IsState(PlayChannelState state) const { return m_state == state; }

    // play_addresses.cpp
    void StartRecv();
    void FailStart(VumoAVAPIState state, const char* message);
    int StartLine(const IPInfo& line, std::string url);
    bool LaunchDeprecatedDnsQuery();
    bool LaunchDispatchDnsQuery(bool mayUseCache);
    bool LaunchCdnHttpDnsQuery();
    void LaunchHostLookups();
    void HandleDispatchDnsRsp(int code, const std::vector<std::string>& ips,
                              const std::vector<std::string>& ports, uint32_t eventSeq,
                              const std::string& sourceUrl);
    void HandleHttpDnsRsp(bool success, const std::vector<std::string>& ips, uint32_t eventSeq,
                          const HttpDnsQueryInfo& query);

    // play_retry.cpp
    bool RetryRecv(bool currentLine);
    void RetryRecvWithDelay(bool currentLine, uint32_t delayMs);
    void RetryAfterDelay(bool currentLine, Moment moment);
    uint32_t CountLines() const;
    bool HandlePlayDenied(const std::string& detail);
    void HandleDeniedStop(int error);
    bool HandlePlayDenyRedirect(const CVumoJson& detail);
    bool Redispatch();

    // play_monitor.cpp
    void StartMonitorPlay();
    void StopMonitorPlay();
    void CheckPlayState();
    void OnPlayQualityUpdate(PlayQuality quality);
    void RetryBadLine(LineRetry retry);
    void CollectPlayState();

    const int m_index;
    EngineOwner& m_engine;
    const Clock m_clock;
    SpeedUpSource m_speedUp;

    PlayStreamInfo m_info;
    PlayChannelState m_state = PlayChannelState::Ended;
    bool m_hostLookupRuns = false;
    bool m_enginePlays = false;   // also after the state forgot it
    uint32_t m_failedStarts = 0;  // since the last play begin
    std::string m_channelID;      // of the login

    AVE::PlayOutStatus m_playOut;
    BreakRate m_breakRate;

    // The engine's threads ask for it while "mt" changes streams. Held for a copy only.
    mutable std::mutex m_streamIDMutex;
    std::string m_streamID;
};

}  // namespace VUMO::AV
