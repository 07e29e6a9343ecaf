// One played stream, from the request to its end: finds its addresses, makes the engine pull it
// from one after another, watches what arrives, and starts again when nothing does.
//
// Everything runs on "mt" except GetStreamID() and IsPlaying(). What comes back later (answers,
// engine reports, delayed retries) carries the numbers of its moment and is dropped when they no
// longer hold. The application is never called from inside an operation: reports are posted.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "av/dispatch/stream_info.h"
#include "av/live/engine_owner.h"
#include "av/live/engine_play.h"
#include "av/live/play_denial.h"
#include "av/live/play_reports.h"
#include "av/live/play_watch.h"
#include "av/live/stream_addresses.h"
#include "base/signal.h"
#include "base/timer.h"

namespace VUMO::AV {

enum class PlayChannelState : int {
    Ended = 0,
    WaitingNetworkRecover = 1,
    WaitingDnsQuery = 2,
    StartingEngine = 3,
    Started = 4,
    WaitingStreamList = 5,  // nobody knows yet where the stream is
};

class PlayChannel : public has_slots, private CVUMOTimer {
public:
    using KnownServers = std::function<StreamAddresses::Servers()>;

    // Steady seconds. Tests pass their own time.
    using Clock = std::function<int64_t()>;

    PlayChannel(int channelIndex, EngineOwner& engine, Clock clock = {});
    ~PlayChannel() override;

    // Tells the nearest low-latency servers, the best one first.
    void SetSpeedUpIPCallback(KnownServers source) { m_knownServers = std::move(source); }
    // Where the stream is by now, for a play that is never given up. Nothing: where it was, as far
    // as is known.
    using MovedStream = std::function<std::optional<VumoLiveStream>(const VumoLiveStream& former)>;
    void SetFindMoved(MovedStream findMoved) { m_findMoved = std::move(findMoved); }
    // Hears which stream was given up.
    void SetOnFailed(std::function<void(const std::string& streamID)> onFailed) {
        m_onFailed = std::move(onFailed);
    }

    // Another request for what plays already, which is answered with another BEGIN. False: it asks
    // for something else.
    bool RepeatPlay(const std::string& streamID, const std::string& params,
                    const std::string& channelID);
    // In place of what the channel plays.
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

    std::string GetStreamID() const;  // any thread
    const std::string& GetParams() const { return m_info.params; }
    int GetChannelIndex() const { return m_index; }
    PlayChannelState GetState() const { return m_state; }
    bool IsPlaying() const {  // any thread
        const PlayChannelState state = m_state;
        return state != PlayChannelState::Ended && state != PlayChannelState::WaitingStreamList;
    }
    bool IsWaitingForList() const { return m_state == PlayChannelState::WaitingStreamList; }
    bool IsPlayingOverAvertp() const;  // the own transport, which the service charges for
    const AVE::PlayOutStatus& GetPlayOutStatus() const { return m_watch.Last(); }

    // A monitor cycle has passed.
    void OnTimer(unsigned id) override;

private:
    void SetPlayStreamInfo(const std::vector<ResourceType>& resourceTypes,
                           const VumoLiveStream& stream, uint32_t eventSeq,
                           const std::string& params, bool shouldNotifyStart);
    void GiveWay();
    void PublishStreamID();

    void StartRecv();
    void FailStart(VumoAVAPIState state, const char* message);
    void ReportFailure(VumoAVAPIState state);

    bool IsState(PlayChannelState state) const { return m_state == state; }
    void SetPlayState(PlayChannelState state);
    void ForceToPlayStop(VumoAVAPIState state);
    void EndWithError(VumoAVAPIState state, const char* message);
    void HandleNetTypeDidChange(int netType);

    bool RetryRecv(bool currentLine);
    bool IsSearchDue() const;
    bool SearchAgain();
    void PlayAnew(VumoLiveStream stream);
    void RetryRecvWithDelay(bool currentLine, uint32_t delayMs);

    void HandlePlayBreak();
    void HandlePlayDenied(const std::string& detail);
    bool Obey(const PlayDenial& denial);
    void HandleDeniedStop(int error);
    bool HandlePlayDenyRedirect(const PlayDenial& denial);
    bool Redispatch();

    void StartMonitorPlay();
    void StopMonitorPlay();

    const int m_index;
    EngineOwner& m_engine;
    const Clock m_clock;
    KnownServers m_knownServers;
    std::function<void(const std::string& streamID)> m_onFailed = [](auto&) {};
    MovedStream m_findMoved = [](auto&) { return std::nullopt; };

    PlayStreamInfo m_info;
    StreamAddresses m_addresses;
    PlayReports m_reports;
    EnginePlay m_enginePlay;
    PlayWatch m_watch;
    std::atomic<PlayChannelState> m_state{PlayChannelState::Ended};
    VumoLiveStream m_source;    // what is played, as it was described
    int64_t m_searchedSec = 0;  // when its addresses were looked for

    // The engine's threads ask for it while "mt" changes streams. Held for a copy only.
    mutable std::mutex m_streamIDMutex;
    std::string m_streamID;
};

}  // namespace VUMO::AV
