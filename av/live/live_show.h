// Leads the plays: keeps the login to a live channel, finds out where a stream is, and gives it to
// the play channel that the application chose.
//
// On "mt", except GetPlayStreamID(). Results go to the application through the callback centre.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "av/live/charge_sampler.h"
#include "av/live/engine_owner.h"
#include "av/live/extra_play_info.h"
#include "av/live/live_stream_mgr.h"
#include "av/live/log_uploader.h"
#include "av/live/play_channel.h"
#include "av/live/publish_flow.h"
#include "kernel/module/datacollector/live_state.h"

namespace VUMO::AV {

class CVumoLiveShow : private IVumoLiveStreamMgrCallback, private IVumoLiveState {
public:
    CVumoLiveShow(EngineOwner& engine, Pinger& pinger, LogUploader& logUploader);

    void Init(int playChannelCount);
    void Uninit();  // ends all plays without a report

    bool LoginChannel(const std::string& userID, const std::string& userName,
                      const std::string& channelID);
    void LogoutChannel();

    // True: the play channel took the stream, or waits for the stream list.
    bool PlayStream(const std::string& streamText, unsigned index, VumoStreamExtraPlayInfo extra);
    bool StopPlayStream(const std::string& streamText);

    // Plays that the engine's last stop had ended in it go on.
    void HandleEngineStart();

    bool StartPublishing(const PublishChannel::Request& request, int index);
    PublishFlow& Publishes() { return m_publishes; }

    // Null, and a log line, for an index without a channel.
    std::shared_ptr<PlayChannel> GetPlayChannel(int index) const;
    // Empty when the channel plays nothing. Any thread.
    std::string GetPlayStreamID(int index) const;

private:
    // Of the search for a stream, as the log tells it. Which plays wait, their channels know.
    enum class Stage : int { Ended = 0, StartingConnection = 1, Started = 2 };

    std::shared_ptr<PlayChannel> FindPlayChannelOfStream(const std::string& streamID) const;
    bool PlayStreamInner(const std::string& streamID, PlayChannel& channel,
                         const VumoStreamExtraPlayInfo& extra);
    void StartPlay(PlayChannel& channel, VumoLiveStream stream, const std::string& params);
    // For plays that go on until they are stopped.
    std::optional<VumoLiveStream> FindMoved(const VumoLiveStream& former);
    // Plays that wait for the stream list.
    void LimitWait(const PlayChannel& channel);
    bool PlayWaiting(PlayChannel& channel);  // false: nobody knows the stream
    void FailWaitingPlay(PlayChannel& channel, VumoAVAPIState state);
    void FailWaitingPlays(VumoAVAPIState state);
    void LogStage(const PlayChannel& channel, Stage stage) const;
    void NotifyPlayEvent(const std::string& streamID, VumoAVAPIState state);
    void ResetChannels();
    ChargeSampler::Moment LookAtCharges() const;
    bool CanSwitchPublishLine() const;
    bool IsCurrentLogin(const std::string& userID, const std::string& channelID) const;

    // Of the stream manager.
    void OnLoginToPublishResult(uint32_t error, const std::string& userID,
                                const std::string& channelID, const AnchorPublishInfo& publish,
                                int channelIndex) override;
    void OnChannelDisconnected(uint32_t error, const std::string& userID,
                               const std::string& channelID) override;
    void OnSyncDataComplete(uint32_t error, const std::string& userID,
                            const std::string& channelID) override;
    void OnCleanPublishState(uint32_t publishSeq, uint32_t error) override;

    // For the speed logger. The channels are there for as long as it may ask.
    bool IsPublishing() const override { return m_publishes.IsPublishing(); }
    uint32_t GetPlayingChannelCount() const override;
    uint32_t GetUserCount() const override { return 0; }  // nobody counts them
    uint32_t GetStreamCount() const override { return 0; }

    EngineOwner& m_engine;
    CVumoLiveStreamMgr m_streamMgr;
    PublishFlow m_publishes;
    ChargeSampler m_charges;
    LogUploader& m_logUploader;
    bool m_isLoggedIn = false;
    std::string m_channelID;  // of the login; empty while logged out

    // The list changes under the mutex, since the engine's threads look stream IDs up.
    mutable std::mutex m_playChannelsMutex;
    std::vector<std::shared_ptr<PlayChannel>> m_playChannels;
};

}  // namespace VUMO::AV
