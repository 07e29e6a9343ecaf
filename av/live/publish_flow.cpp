/*
 * Takes a publish from the request to the answer of its login, in slots that join a channel to a
 * state. StartPublishing() opens the channel, then StartLogin() either measures the speed first or
 * logs in at once. Both ways meet in Continue(), which waits for the answer or reports that
 * nothing was sent. HandleLogin() accepts the answer only in StartingConnection and hands it to
 * the channel. When a publish ends, the channel calls back, and the slot returns to Ended. Init()
 * has to run first, since it makes the slots.
 */
#include "av/live/publish_flow.h"

#include <algorithm>

#include "av/dispatch/vumo_dns.h"
#include "av/live/live_log.h"
#include "av/net/log_url.h"
#include "av/settings/av_signals.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/redact.h"
#include "base/task_io.h"
#include "base/url.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LiveShow";
constexpr int kChannelCount = 2;
constexpr int kMainChannel = 0;  // the one whose login the service knows of
// How long a publish waits for the speed test before it logs in without results.
constexpr uint32_t kSpeedTestMs = 800;
constexpr int kDuplicated = 2;

}  // namespace

PublishFlow::PublishFlow(AnchorSession& anchor, Pinger& pinger, std::function<bool()> canSwitchLine)
    : m_anchor(anchor), m_pinger(pinger), m_canSwitchLine(std::move(canSwitchLine)) {}

void PublishFlow::Init() {
    // A second call changes nothing: new slots would double the channels, and the signal would be
    // connected again.
    if (!m_slots.empty()) return;
    const auto stopped = [this](int index, int flag, const std::string& message, bool isLoggedIn) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveShow::OnPublishStopCallback], chnIdx: %d, flag: %d, msg: %s, "
               "needToLogout: %s",
               index, flag, message.c_str(), BoolToString(isLoggedIn && index == kMainChannel));
        // The index needs no check here: slot i was made with channel index i, and Uninit() clears
        // the slots only after Logout().
        SetState(*m_slots[size_t(index)], PrePublishState::Ended);
        m_anchor.ForgetLogin(index);
        // Only channel 0 has a real login to give back. The others got theirs from
        // PretendToAnchorLogin(), so forgetting it is enough.
        if (isLoggedIn && index == kMainChannel) m_anchor.AnchorLogout(flag, message);
    };
    const PublishChannel::Callbacks callbacks{
        .stopped = stopped,
        .cleanPublishState = [this](auto& ip,
                                    uint32_t seq) { return m_anchor.CleanPublishState(ip, seq); },
        .canSwitchPublishLine = m_canSwitchLine};
    for (int i = 0; i < kChannelCount; ++i) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::Init], PublishChannel idx: %d", i);
        m_slots.push_back(std::make_unique<Slot>(i, callbacks));
    }
    GetAVSignals().SpeedTestDidComplete.connect(this, &PublishFlow::HandleSpeedTestDidComplete);
}

void PublishFlow::Uninit() {
    // Comes first, because a channel that ends calls `stopped`, which still reaches into m_slots.
    Logout();
    GetAVSignals().SpeedTestDidComplete.disconnect(this);
    m_slots.clear();
}

PublishFlow::Slot* PublishFlow::Find(int index) {
    // The sign is tested before the cast, which would turn -1 into a huge number. With two
    // channels 0 and 1 are found, and 2 gives null.
    if (index >= 0 && size_t(index) < m_slots.size()) return m_slots[size_t(index)].get();
    TV_LOG(ESYSLOG_ERROR,
           "[CVumoLiveShow::GetPublishChannel] error, chnIdx overflow! chnIdx: %d, chnSize: %d",
           index, int(m_slots.size()));
    VerboseLog("Didn't find PublishChannel of chnIdx: %d", index);
    return nullptr;
}

void PublishFlow::SetState(Slot& slot, PrePublishState state) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PUBLISH [CVumoLiveShow::SetPrePublishState], chnIdx: %d, state: %s, stateCount: %d",
           slot.channel.GetChannelIndex(), PrePublishStateName(int(state)), int(m_slots.size()));
    slot.state = state;
    if (state == PrePublishState::WaitingSpeedTest)
        slot.channel.AddPublishTaskEvent("SpeedTestBegin");
    if (state == PrePublishState::StartingConnection)
        slot.channel.AddPublishTaskEvent("AnchorLoginBegin");
}

bool PublishFlow::IsPublishing() const {
    // Reads just the atomic states, which is why other threads may ask. The vector itself has no
    // lock and must not change meanwhile.
    return std::ranges::any_of(
        m_slots, [](const auto& slot) { return slot->state == PrePublishState::Started; });
}

StreamAddresses::Servers PublishFlow::GetKnownServers() const {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::GetSpeedUpIPCallback] enter");
    for (const auto& slot : m_slots) {
        auto servers = slot->channel.GetKnownServers();
        // The first channel that knows an address wins, so channel 0 goes before channel 1. Ports
        // may be missing even then.
        if (servers.ips.empty()) continue;
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveShow::GetSpeedUpIPCallback] got ultraIP, publishChnIdx: %d, ultraIP: %s, "
               "ultraPort: %s, sizeOfServerIP: %d, sizeOfServerPort: %d",
               slot->channel.GetChannelIndex(), servers.ips[0].c_str(),
               servers.ports.empty() ? "" : servers.ports[0].c_str(), int(servers.ips.size()),
               int(servers.ports.size()));
        return servers;
    }
    TV_LOG(ESYSLOG_WARNING, "[CVumoLiveShow::GetSpeedUpIPCallback] No Available ultraIP");
    return {};
}

// --- Begin ---

bool PublishFlow::StartPublishing(const PublishChannel::Request& request, int index,
                                  const std::string& channelID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::StartPublishInner], enter.");
    Slot* const slot = Find(index);
    if (!slot) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::StartPublishInner], No Available PublishChannel");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "[PublishChannel::CheckIfNeedToPublish], chnIdx: %d, streamID: %s, force: %s, "
           "publihsState: %s, publishSeq: %d",
           index, LogUrl(request.streamID).c_str(),
           BoolToString(slot->state == PrePublishState::StartingConnection),
           slot->channel.GetStateName(), request.seq);
    // While the speed is measured the service knows nothing yet: the newer request counts.
    if (slot->channel.IsOpen() && slot->state != PrePublishState::WaitingSpeedTest) {
        const std::string reason =
            "duplicated publish request, current streamID: " + slot->channel.GetRequest().streamID +
            ", new streamID: " + request.streamID;
        TV_LOG(ESYSLOG_NOTICE, "[PublishChannel::CheckIfNeedToPublish], %s",
               RedactSecrets(reason).c_str());
        // The same stream isn't sent again: the new request only gets its own begin report, and
        // the running publish goes on. Another stream takes the channel over, after the old one
        // was cancelled.
        if (slot->channel.IsSameStream(request.streamID)) {
            slot->channel.RepeatBegin(request.seq);
            return true;
        }
        slot->channel.Cancel(kDuplicated, reason);
    }
    // Also reached with a publish that still waits for its speed test; the new request then simply
    // takes its place.
    slot->channel.InitPublishInfo(request, channelID);
    return StartLogin(*slot, index);
}

bool PublishFlow::StartLogin(Slot& slot, int index) {
    if (index != kMainChannel)
        return Continue(slot,
                        m_anchor.PretendToAnchorLogin(slot.channel.GetRequest().streamID, index));
    // A speed test holds up the login only if the strategy is kStrategyLogin and the pinger has no
    // report yet.
    const bool isKnown =
        m_pinger.HasReported() || GetSetting().GetEffectivePublishInfoStrategy() != kStrategyLogin;
    if (!isKnown) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::StartPublishing] start ping");
        // If no test can be started, the login goes out at once with an empty list.
        return StartSpeedTest(slot) || LogInAsAnchor(slot, {});
    }

    // The next login learns of today's speed.
    std::vector<PingServerResult> results;
    // Taken before the new ping starts, so this login carries the earlier results and doesn't
    // wait.
    m_pinger.GetPingedIps(results);
    Pinger::Servers ips, domains;
    // Asked in a statement of its own: behind the || below, a success with the domains would skip
    // the call and leave `ips` empty.
    const bool hasIps = GetVumoDNS().GetSpeedTestIps(ips);
    if (GetVumoDNS().GetSpeedTestDomains(domains) || hasIps) m_pinger.PingServers(ips, domains);
    return LogInAsAnchor(slot, results);
}

bool PublishFlow::StartSpeedTest(Slot& slot) {
    Pinger::Servers ips;
    // On false the state is untouched, and the caller logs in without a test.
    if (!GetVumoDNS().GetSpeedTestIps(ips) || !m_pinger.PingServers(ips, {})) return false;
    SetState(slot, PrePublishState::WaitingSpeedTest);
    BASE::CVumoQueueRunner::PostDelayedTask(
        GetAVScope(),
        [this, alive = std::weak_ptr(m_alive), eventSeq = slot.channel.GetEventSeq()] {
            // `alive` is checked before any member is touched, as the flow may be gone when the
            // timer fires. The slots may be gone too, after Uninit().
            if (alive.expired() || m_slots.empty()) return;
            const Slot& slot = *m_slots[kMainChannel];
            // The timer can't be called back, so it checks that it still belongs to the waiting
            // publish. If the test ends after 300 ms, the state has moved on, and at 800 ms
            // nothing happens. A timer whose event seq no longer matches leaves the newer publish
            // to its own timer.
            if (slot.channel.GetEventSeq() != eventSeq ||
                slot.state != PrePublishState::WaitingSpeedTest) {
                TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::StartPublishing] speed test done");
                return;
            }
            TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::StartPublishing] SPEED TEST TIMEOUT");
            // Takes the same way as a finished test, but with no results: slow servers delay the
            // login, they don't prevent it.
            HandleSpeedTestDidComplete(false, {});
        },
        GetMainTask(), kSpeedTestMs);
    return true;
}

void PublishFlow::HandleSpeedTestDidComplete(bool success,
                                             const std::vector<PingServerResult>& results) {
    if (m_slots.empty()) return;
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::HandleSpeedTestDidComplete] success: %s, publish state: %s",
           BoolToString(success), PrePublishStateName(int(m_slots[kMainChannel]->state.load())));
    // Test result and timeout both come here, and the first one moves the state on, so the login
    // isn't sent twice. Results of a ping that no publish waits for end here as well.
    if (m_slots[kMainChannel]->state != PrePublishState::WaitingSpeedTest) return;
    Slot& slot = *m_slots[kMainChannel];
    slot.channel.AddPublishTaskEvent(success ? "SpeetTestEnd" : "Timeout");
    LogInAsAnchor(slot, results);
}

bool PublishFlow::LogInAsAnchor(Slot& slot, const std::vector<PingServerResult>& speedTest) {
    const PublishChannel::Request& request = slot.channel.GetRequest();
    return Continue(slot, m_anchor.AnchorLogin(request.title, request.streamID,
                                               uint32_t(request.flag), speedTest));
}

bool PublishFlow::Continue(Slot& slot, bool isSent) {
    if (isSent) {
        SetState(slot, PrePublishState::StartingConnection);
        return true;
    }
    // Read before Cancel(), which ends the publish; it only picks the name for the log.
    const bool wasTested = slot.state == PrePublishState::WaitingSpeedTest;
    TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::%s], start AnchorLogin failed.",
           wasTested ? "HandleSpeedTestDidComplete" : "StartPublishing");
    // A copy, not a reference: the stream ID and seq are needed for the report after Cancel() has
    // ended the publish.
    const PublishChannel::Request request = slot.channel.GetRequest();
    slot.channel.Cancel(kStateCreateStreamError, "anchor login failed");
    // Cancel() tells the application nothing, so the failure is reported here.
    slot.channel.NotifyPublishState(kStateCreateStreamError, request.streamID, request.seq);
    return false;
}

void PublishFlow::HandleLogin(uint32_t error, const AnchorPublishInfo& publish, int index) {
    Slot* const slot = Find(index);
    // An answer may come after its publish was stopped or replaced by one that still measures the
    // speed. It must not start anything then.
    if (!slot || slot->state != PrePublishState::StartingConnection) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::OnLoginToPublishResult], state(%s) not match.",
               slot ? PrePublishStateName(int(slot->state.load())) : "Error");
        return;
    }
    // Set before PublishStream(), which ends the publish if the login failed. In the other order
    // Started would overwrite Ended, and IsPublishing() would stay true for a publish that is
    // over.
    SetState(*slot, PrePublishState::Started);
    slot->channel.PublishStream(publish, error);
}

// Each channel knows whether it has asked.
void PublishFlow::HandleCleanPublishState(uint32_t publishSeq, uint32_t error) {
    for (size_t i = 0; i < m_slots.size(); ++i)
        m_slots[i]->channel.HandleCleanPublishState(publishSeq, error);
}

void PublishFlow::SetCustomPublishTarget(int index, const std::string& url) {
    // Only the host: the path may be the key to the target.
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::SetCustomPublishTarget] idx: %d, url: %s", index,
           GetBaseUrl(url).c_str());
    if (Slot* const slot = Find(index)) slot->channel.SetCustomPublishTarget(url);
}

// --- End ---

bool PublishFlow::StopPublishing(int flag, const std::string& message, int index) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::StopPublishing], flag: %d, msg: %s, chnIdx: %d", flag,
           message.c_str(), index);
    Slot* const slot = Find(index);
    // Called for a closed channel too, since the application waits for the end in any case.
    if (slot) slot->channel.StopPublish(flag, message, kStateEnd);
    return slot != nullptr;
}

void PublishFlow::Logout() {
    for (const auto& slot : m_slots) slot->channel.Logout();
}

// The application may end everything when it hears of the first.
void PublishFlow::HandleDisconnected(const std::function<void(const char* state)>& tell) {
    // The size is read anew in each round: if the slots are cleared during StopPublish(), the loop
    // ends, where an iterator would dangle.
    for (size_t i = 0; i < m_slots.size(); ++i) {
        PublishChannel& channel = m_slots[i]->channel;
        tell(channel.GetStateName());
        // Without IsOpen() the application would hear of an end on channels that published
        // nothing.
        if (channel.IsOpen()) channel.StopPublish(0, "", kStateLogicServerNetworkError);
    }
}

}  // namespace VUMO::AV
