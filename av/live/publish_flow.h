// Leads the publishes: measures the speed of the servers where the service wants to know it, logs
// the user in as anchor, and gives what that brings to the publish channel. On "mt".
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "av/dispatch/pinger.h"
#include "av/live/anchor_session.h"
#include "av/live/publish_channel.h"
#include "base/signal.h"

namespace VUMO::AV {

class PublishFlow : public has_slots {
public:
    PublishFlow(AnchorSession& anchor, Pinger& pinger, std::function<bool()> canSwitchLine);

    void Init();
    void Uninit();

    // True: on its way, or the stream is being published already.
    bool StartPublishing(const PublishChannel::Request& request, int index,
                         const std::string& channelID);
    // False: no such channel. The application hears of the end, also when nothing was published.
    bool StopPublishing(int flag, const std::string& message, int index);
    void SetCustomPublishTarget(int index, const std::string& url);

    void Logout();  // ends all, silently
    // The service has lost the user. `tell` gets the state of each publish before it ends.
    void HandleDisconnected(const std::function<void(const char* state)>& tell);
    void HandleLogin(uint32_t error, const AnchorPublishInfo& publish, int index);

    void HandleCleanPublishState(uint32_t publishSeq, uint32_t error);

    bool IsPublishing() const;  // any thread, between Init() and Uninit()

    // Servers that publishes were led to, as a hint for plays.
    StreamAddresses::Servers GetKnownServers() const;

private:
    enum class PrePublishState : int {
        Ended = 0,
        WaitingSpeedTest = 1,
        StartingConnection = 2,
        Started = 3,
    };
    struct Slot {
        Slot(int index, PublishChannel::Callbacks callbacks)
            : channel(index, std::move(callbacks)) {}
        PublishChannel channel;
        std::atomic<PrePublishState> state{PrePublishState::Ended};
    };

    Slot* Find(int index);
    void SetState(Slot& slot, PrePublishState state);
    bool StartLogin(Slot& slot, int index);
    bool StartSpeedTest(Slot& slot);
    bool LogInAsAnchor(Slot& slot, const std::vector<PingServerResult>& speedTest);
    bool Continue(Slot& slot, bool isSent);
    void HandleSpeedTestDidComplete(bool success, const std::vector<PingServerResult>& results);

    AnchorSession& m_anchor;
    Pinger& m_pinger;
    const std::function<bool()> m_canSwitchLine;
    std::vector<std::unique_ptr<Slot>> m_slots;  // by publish channel
    const std::shared_ptr<char> m_alive = std::make_shared<char>();
};

}  // namespace VUMO::AV
