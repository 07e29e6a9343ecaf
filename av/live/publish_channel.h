// One published stream, from the request to its end: finds its servers and reports every stage to
// the statistics and every outcome to the application.
//
// The engine can't publish: once its servers are found, a publish stays in the state StartingEngine
// until it is stopped, and the application never hears that it has begun. An engine that can would
// tell HandlePublishSuccess() and HandlePublishError(). On "mt".
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "av/dispatch/stream_info.h"
#include "av/live/publish_retry.h"
#include "av/live/stream_addresses.h"
#include "base/names.h"
#include "tivora/av_types.h"

namespace VUMO::AV {

enum class PublishChannelState : int {
    Ended = 0,
    WaitingCleanState = 1,  // a media server still knows the stream of another session
    WaitingNetworkRecover = 2,
    WaitingDnsQuery = 3,
    StartingEngine = 4,
    Started = 5,
};

class PublishChannel : private CPublishRetryStrategy::IPublishDelegate {
public:
    struct Request {
        std::string streamID;
        std::string title;
        int flag = 0;  // 4: only the content network, 2: only low-latency servers
        int seq = 0;   // the application's, returned with every report
    };
    struct Callbacks {
        // A publish has ended. Told before the application hears of it.
        std::function<void(int channelIndex, int flag, const std::string& message, bool isLoggedIn)>
            stopped;
        // Asks the service to make a media server forget the stream; HandleCleanPublishState()
        // brings the answer. False: it isn't asked.
        std::function<bool(const std::string& ip, uint32_t eventSeq)> cleanPublishState;
        std::function<bool()> canSwitchPublishLine;
    };

    PublishChannel(int channelIndex, Callbacks callbacks);

    // Opens a publish, in place of one that waits for its login; its servers come with
    // PublishStream().
    void InitPublishInfo(const Request& request, const std::string& channelID);
    // The answer to its login. False: that was no success, and the publish has ended.
    bool PublishStream(const AnchorPublishInfo& publish, uint32_t loginError);
    // Whether the stream is the one that is being published. Without an ID any is, on channel 0.
    bool IsSameStream(const std::string& streamID) const;
    // For another request of the same stream, if it has begun.
    void RepeatBegin(int seq) const;

    // Reports of the engine.
    void HandlePublishSuccess();
    void HandlePublishError() { m_retry.HandlePublishError(); }
    void HandleCleanPublishState(uint32_t eventSeq, uint32_t error);

    // Ends the publish and tells the application, also when there was none.
    void StopPublish(int flag, const std::string& message, VumoAVAPIState state);
    // Ends it without a word to the application.
    void Cancel(int error, const std::string& reason);
    void Logout();  // the same, since the user leaves
    void NotifyPublishState(VumoAVAPIState state, const std::string& streamID, int seq) const;

    void SetCustomPublishTarget(const std::string& url);  // for the next publish
    void AddPublishTaskEvent(const char* name) const;

    int GetChannelIndex() const override { return m_index; }
    const char* GetStateName() const override { return PublishStateName(int(m_state)); }
    bool IsOpen() const { return m_isOpen; }
    const Request& GetRequest() const { return m_request; }
    uint32_t GetEventSeq() const { return m_info.eventSeq; }
    StreamAddresses::Servers GetKnownServers() const;

private:
    bool IsSending() const override;
    void HandleNetworkLost() override;
    void HandleNetworkRecovered() override { AddPublishTaskEvent("NetworkRecovered"); }
    bool CleanPublishState() override;
    void Resend(bool currentLine) override;

    bool LaunchLocalDnsQuery();  // false: no host is known
    void DoPublish();
    void End(int error, const std::string& reason);
    void SetPublishState(PublishChannelState state);
    void NotifyLiveEvent(LiveEvent event) const;  // none before the publish has begun
    void Reset();

    const int m_index;
    const Callbacks m_callbacks;
    PublishStreamInfo m_info;
    StreamAddresses m_addresses;
    CPublishRetryStrategy m_retry;

    bool m_isOpen = false;
    PublishChannelState m_state = PublishChannelState::Ended;
    Request m_request;
    std::string m_channelID;  // of the login
    std::string m_statisticsID;
    std::string m_customTarget;
};

}  // namespace VUMO::AV
