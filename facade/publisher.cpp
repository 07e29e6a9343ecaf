/*
 * Takes each publish channel from the application's request to a stream that the room knows. A
 * publish is Requested until the AV layer reports its begin, then Adding while the room is told,
 * and Published once the room agrees; if the login is still under way, it stays in WaitingLogin in
 * between. The application hears of success only after the room's answer. Failures go through
 * End(), which reports and resets, while Stop() resets without a report. The operations and
 * OnState() post their work to the main task, so the channels are changed in order.
 */
#include "facade/publisher.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "facade/log.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
constexpr int kMixFlag = 2;  // the service mixes the stream

// Building a std::string from null is undefined, and the jobs need texts of their own.
std::string OrEmpty(const char* text) {
    return text ? text : "";
}

}  // namespace

void Publisher::Channel::Reset() {
    TV_LOG(ESYSLOG_NOTICE, "[PublishState::Reset] enter");
    // Idle makes Stop() and IsOfPublish() treat the channel as unused. The index stays, since it
    // says which channel this is.
    phase = Phase::Idle;
    streamID.clear();
    name.clear();
    title.clear();
    // Extra info doesn't carry over: it has to be set again for the next publish.
    extraInfo.clear();
    addresses = {};
    seq = 0;
    roomSeq = 0;
}

Publisher::Publisher(MainTask& main, CallbackCenter& callbacks, RoomObject& room,
                     const RoomLogin& login)
    : m_main(main),
      m_callbacks(callbacks),
      m_room(room),
      m_login(login),
      m_previews(main.GetTask(), [&main] { return main.NextSeq(); }) {}

Publisher::Channel* Publisher::Find(const char* function, AV::PublishChannelIndex index) {
    for (Channel& channel : m_channels)
        if (channel.index == index) return &channel;
    // Callers only have to check for null, as the failure is logged here.
    TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::%s] cannot find index %d", function, index);
    return nullptr;
}

// --- Start and stop ---

template <class Publish>
bool Publisher::DoStart(const char* function, const char* title, const char* streamID, int flag,
                        const char* params, AV::PublishChannelIndex index, Publish publish) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PUBLISH [VumoTivoraImpl::%s] stream: %s, flag: %d, params: %s, "
           "chnIdx: %d",
           function, ShownStream(streamID).c_str(), flag, Hidden(params), index);
    // The stream ID and the name start out equal, and only the name gets the parameters. "s" with
    // "a=1" is "s" for the room and "s?a=1" for the AV layer.
    Request request{OrEmpty(title), OrEmpty(streamID), OrEmpty(streamID), flag};
    // The one failure that the caller learns from the return value; those in the job are only
    // logged.
    if (request.streamID.find(' ') != std::string::npos) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::StartPublishing] streamID illegal");
        return false;
    }
    if (params && *params) request.name += "?" + std::string(params);
    m_main.Post([this, function, request = std::move(request), index, publish] {
        // Looked at in the job, so a login queued before this call counts.
        if (!m_login.IsAsked()) {
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::%s] room is not login", function);
            return;
        }
        Channel* const channel = Find(function, index);
        if (!channel) return;
        // Has to come before the new ID is stored, because Withdraw() takes the ID from the
        // channel. The same stream started again stays in the room.
        if (channel->IsInRoom() && channel->streamID != request.streamID) Withdraw(*channel);
        channel->streamID = request.streamID;
        channel->title = request.title;
        if (!publish(*channel, request)) {
            TV_LOG(ESYSLOG_ERROR, "KEY_PUBLISH [VumoTivoraImpl::%s] ORBEX START PUBLISH FAILED",
                   function);
            return;
        }
        // Set only after publish(), which may compare the request with the former name. Reports
        // are then matched against this name.
        channel->name = request.name;
        channel->phase = Phase::Requested;
    });
    return true;
}

bool Publisher::Start(const char* title, const char* streamID, int flag, const char* params) {
    return DoStart("StartPublishing", title, streamID, flag, params, AV::kPublishMain,
                   [this](Channel& channel, const Request& request) {
                       channel.seq = 0;  // that of the AV layer's simple form
                       // Read when the job runs, so a SetMixStreamConfig() called before is in
                       // effect. The bit is tested on its own: a flag of 3 asks for the mix as
                       // well as 2 does. Otherwise an empty configuration goes along.
                       const MixConfig mix = request.flag & kMixFlag ? m_mix : MixConfig();
                       return AV::StartPublish(request.title.c_str(), request.name.c_str(),
                                               mix.streamID.c_str(), mix.width, mix.height,
                                               request.flag);
                   });
}

bool Publisher::Start(const char* title, const char* streamID, int flag, const char* params,
                      AV::PublishChannelIndex index) {
    return DoStart("StartPublishing2", title, streamID, flag, params, index,
                   [this, index](Channel& channel, const Request& request) {
                       // Reports of the former publish don't count for another one.
                       if (request.name != channel.name) channel.seq = int(m_main.NextSeq());
                       // The number comes back with the reports, and IsOfPublish() compares it. A
                       // publish restarted under the same name keeps its number, so reports of
                       // either start count.
                       return AV::StartPublish2(request.title.c_str(), request.name.c_str(),
                                                request.flag, channel.seq, index);
                   });
}

void Publisher::Stop(int flag, const char* msg, AV::PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PUBLISH [VumoTivoraImpl::StopPublishing] flag: %d, msg: %s, chnIdx: %d", flag,
           Shown(msg), index);
    m_main.Post([this, flag, msg = OrEmpty(msg), index] {
        Channel* const channel = Find("StopPublishing", index);
        if (!channel) return;
        // Nothing was started, or it has ended already, so neither the AV layer nor the room is
        // bothered.
        if (channel->phase == Phase::Idle) {
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::StopPublishing] streamID is empty");
            return;
        }
        AV::StopPublish(flag, msg.c_str(), index);
        // Before Reset(), which clears the stream ID that the room needs.
        Withdraw(*channel);
        channel->Reset();
    });
}

void Publisher::Forget() {
    // Only forgets: neither the AV layer nor the room is told, and the application gets no report.
    for (Channel& channel : m_channels) channel.Reset();
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::ResetPublishStates] done");
}

// --- In the room ---

bool Publisher::Announce(Channel& channel) {
    // Set before the room is asked, so that the channel already waits for the answer. On false it
    // stays so, and the caller has to call End().
    channel.phase = Phase::Adding;
    ROOM::IVumoRoom* const room = m_room.Get();
    // No room counts like a refused request: both give a negative number.
    const int seq = room ? room->UpdateStreamInfo(ROOM::kStreamAdded, channel.streamID.c_str(),
                                                  channel.extraInfo.c_str(), channel.title.c_str())
                         : -1;
    if (seq < 0) return false;
    // The answer carries this number, and OnAnnounced() finds the channel by it.
    channel.roomSeq = unsigned(seq);
    return true;
}

void Publisher::Withdraw(const Channel& channel) {
    // A stream that the service has yet to name was never announced.
    if (channel.streamID.empty()) return;
    if (ROOM::IVumoRoom* const room = m_room.Get())
        room->UpdateStreamInfo(ROOM::kStreamDeleted, channel.streamID.c_str(), nullptr, nullptr);
}

void Publisher::OnRoomLoggedIn() {
    for (Channel& channel : m_channels) {
        // Only publishes that began during the login wait for this; one still Requested is
        // announced by Begin() when its own report comes.
        if (channel.phase != Phase::WaitingLogin) continue;
        TV_LOG(ESYSLOG_NOTICE, "KEY_PUBLISH [VumoTivoraImpl::OnLoginRoom] send stream added");
        if (Announce(channel)) continue;
        TV_LOG(ESYSLOG_ERROR, "KEY_PUBLISH [VumoTivoraImpl::OnLoginRoom] UPDATE STREAM INFO ERROR");
        // The stream already runs in the AV layer, so it has to be stopped there before the
        // channel is forgotten.
        AV::StopPublish(0, nullptr, channel.index);
        End(channel, kErrorNotAnnounced);
    }
}

void Publisher::OnAnnounced(int error, unsigned roomSeq, const char* streamID) {
    const auto isOfStream = [&](const Channel& channel) {
        return streamID && channel.streamID == streamID;
    };
    // All three have to match. If a stream was announced as 5, withdrawn and announced again as 6,
    // the late answer to 5 finds no channel and can't publish it too early.
    const auto channel = std::ranges::find_if(m_channels, [&](const Channel& channel) {
        return isOfStream(channel) && channel.phase == Phase::Adding && channel.roomSeq == roomSeq;
    });
    if (channel == std::end(m_channels)) {  // of a stream that was withdrawn
        // Only chooses what to log; the answer is dropped either way.
        const auto other = std::ranges::find_if(m_channels, isOfStream);
        if (other == std::end(m_channels))
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoTivoraImpl::OnSendStreamUpdateInfo] cannot find publishState %s",
                   ShownStream(streamID).c_str());
        else
            TV_LOG(ESYSLOG_NOTICE,
                   "[VumoTivoraImpl::OnSendStreamUpdateInfo] state mismatched: %d, expecting seq: "
                   "%d",
                   int(other->phase), int(other->roomSeq));
        return;
    }
    if (error != 0) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PUBLISH [VumoTivoraImpl::OnSendStreamUpdateInfo] update error, Orbex "
               "StopPublish");
        // The room didn't take the stream, so there is nothing to withdraw, only the AV layer to
        // stop.
        AV::StopPublish(0, nullptr, channel->index);
        return End(*channel, kErrorNotAnnounced);
    }
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PUBLISH [VumoTivoraImpl::OnSendStreamUpdateInfo] add stream success, publish "
           "begin");
    channel->phase = Phase::Published;
    channel->roomSeq = 0;
    // This is where the application learns that its publish succeeded, with the addresses from the
    // latest begin.
    m_callbacks.OnPublishStateUpdate(0, channel->streamID, channel->addresses);
}

// --- What the AV layer reports ---

void Publisher::OnState(AV::VumoAVAPIState state, const char* name, int seq,
                        const AV::VumoStreamInfo& info, AV::PublishChannelIndex index) {
    if (state == AV::kStateEnd) {  // somebody asked for it
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnPublishStateUpdate] AVStateEnd, ignored.");
        return;
    }
    // `info` only points to its texts, and the job runs later, so they are copied here.
    const PublishAddresses addresses(info.rtmp, info.flv, info.hls);
    m_main.Post([this, state, name = OrEmpty(name), seq, addresses, index] {
        HandleState(state, name, seq, addresses, index);
    });
}

// Its channel may have begun another one meanwhile.
bool Publisher::IsOfPublish(const Channel& channel, const std::string& name, int seq) {
    // The number is checked first, but a reset channel has 0, the same as the simple form of
    // Start(). The phase check below therefore catches late reports that the number lets through.
    if (channel.seq != seq) {
        TV_LOG(ESYSLOG_WARNING,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] seq mismatch %d, %d",
               channel.seq, seq);
        return false;
    }
    if (channel.phase == Phase::Idle) {
        TV_LOG(ESYSLOG_WARNING,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] PUBLISH STATE MISMATCH: %d",
               int(channel.phase));
        return false;
    }
    // An empty name means that the service picks one, so any name fits.
    if (!channel.name.empty() && channel.name != name) {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] streamID mismatched: %s, but "
               "waiting: %s",
               ShownStream(name.c_str()).c_str(), ShownStream(channel.name.c_str()).c_str());
        return false;
    }
    return true;
}

void Publisher::HandleState(AV::VumoAVAPIState state, const std::string& name, int seq,
                            const PublishAddresses& addresses, AV::PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] stream: %s, state: %d, seq: %d",
           ShownStream(name.c_str()).c_str(), state, seq);
    Channel* const channel = Find("OnPublishStateUpdate", index);
    // Find() has logged an unknown index already; such a report is handled like one of a former
    // publish.
    const bool isKnown = channel && IsOfPublish(*channel, name, seq);
    if (state != AV::kStateBegin) {
        // A failure of a former publish needs nothing more; it mustn't end the one that runs now.
        if (!isKnown) return;
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] current state %d, "
               "m_oPublishState %d",
               state, int(channel->phase));
        // The room is told first, since End() clears the stream ID.
        if (channel->IsInRoom()) Withdraw(*channel);
        return End(*channel, state);
    }
    if (isKnown) {
        // The service names a stream that the application left without a name.
        if (channel->name.empty()) {
            TV_LOG(ESYSLOG_NOTICE,
                   "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] server created streamID: %s",
                   ShownStream(name.c_str()).c_str());
            // Both are set: the ID for the room and the application, the name so that later
            // reports match.
            channel->name = channel->streamID = name;
        }
        // False means that the publish couldn't be announced and has been ended, so the AV layer
        // still has to be stopped below.
        if (Begin(*channel, addresses)) return;
    }
    TV_LOG(ESYSLOG_NOTICE, "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] Orbex StopPublish");
    // Reached by a begin that no publish here waits for, such as one arriving after Stop(), and by
    // one that couldn't be announced.
    AV::StopPublish(0, nullptr, index);
}

bool Publisher::Begin(Channel& channel, const PublishAddresses& addresses) {
    // Stored even while an answer is awaited, so that the application gets the newest addresses
    // with it.
    channel.addresses = addresses;
    if (channel.phase == Phase::Adding) return true;  // begun anew: the answer is still to come
    if (m_login.IsAsked() && !m_login.IsLoggedIn()) {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] room is logining");
        // OnRoomLoggedIn() goes on from here, and until then the stream runs unannounced.
        channel.phase = Phase::WaitingLogin;
        return true;
    }
    if (m_login.IsLoggedIn()) {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] begin add stream info");
        // A publish that begins again while Published is announced once more, and the application
        // gets another success after the answer.
        if (Announce(channel)) return true;
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] UPDATE STREAM INFO ERROR");
    } else {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_PUBLISH [VumoTivoraImpl::OnPublishStateUpdate] room is not login");
    }
    // Reports and resets only; by returning false it leaves stopping the AV layer to
    // HandleState().
    End(channel, kErrorNotAnnounced);
    return false;
}

void Publisher::End(Channel& channel, int state) {
    // Before the reset, which would clear the stream ID and the addresses that the report needs.
    m_callbacks.OnPublishStateUpdate(state, channel.streamID, channel.addresses);
    channel.Reset();
}

void Publisher::OnQuality(const char* streamID, const AV::PublishQuality& quality) {
    // Passed on without a look at the channels, so a report may come for a stream that has just
    // been stopped.
    if (streamID) m_callbacks.OnPublishQualityUpdate(streamID, quality);
}

void Publisher::OnCaptureSize(AV::PublishChannelIndex index, int width, int height) {
    m_callbacks.OnCaptureVideoSizeChanged(index, width, height);
}

void Publisher::OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID,
                            int seq) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_MIX [VumoTivoraImpl::OnMixStream] err: %u, stream: %s",
           result.errorCode, Shown(mixStreamID));
    if (!mixStreamID) return;
    // The application is told in two ways: here with the AV layer's own result and number, below
    // with the error code and copied addresses.
    m_callbacks.Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnMixStream(result, mixStreamID, seq); });
    m_callbacks.Tell(&ILivePublisherCallback::OnMixStreamResult, int(result.errorCode), mixStreamID,
                     PublishAddresses(result.rtmp, result.flv, result.hls));
}

void Publisher::OnChannelNotify(void* value, AV::PublishChannelIndex index) {
    auto& slot = m_callbacks.Slot<ILivePublisherCallback>();
    // Both overloads are called for one notice, first the one without the index. A callback that
    // implements both gets it twice.
    slot.Run([&](auto& callback) { callback.OnChannelNotify(value); });
    slot.Run([&](auto& callback) { callback.OnChannelNotify(index, value); });
}

void Publisher::OnPassThroughNotify(void* a, void* b, void* c, void* d) {
    m_callbacks.Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnPassThroughNotify(a, b, c, d); });
}

// --- Settings ---

void Publisher::SetExtraInfo(const char* info, AV::PublishChannelIndex index) {
    m_main.Post([this, info = OrEmpty(info), index] {
        ROOM::IVumoRoom* const room = m_room.Get();
        // Without a room the info isn't kept either, so it has to be set again once there is one.
        Channel* const channel = room ? Find("SetPublishStreamExtarInfo", index) : nullptr;
        if (!channel) return;
        channel->extraInfo = info;  // the next announcement carries it
        // A stream that the room knows already is updated at once. For another, Announce() sends
        // the stored text.
        if (channel->IsInRoom())
            room->UpdateStreamExtraInfo(channel->streamID.c_str(), info.c_str());
    });
}

void Publisher::SetCustomTarget(const char* url, AV::PublishChannelIndex index) {
    m_main.Post([this, url = OrEmpty(url), index] {
        // Find() serves only as a check of the index; nothing is stored in the channel.
        if (Find("SetCustomPublishTarget", index)) AV::SetCustomPublishTarget(url.c_str(), index);
    });
}

bool Publisher::SetMixStreamConfig(const char* mixStreamID, int width, int height) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetMixStreamConfig] %s - (%d, %d)", Shown(mixStreamID),
           width, height);
    if (!mixStreamID || width == 0 || height == 0) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetMixStreamConfig] invalid params");
        return false;
    }
    // Changes no running publish: the simple form of Start() reads it the next time it is called
    // with the mix flag.
    m_main.Post([this, mix = MixConfig{mixStreamID, width, height}] { m_mix = mix; });
    return true;
}

bool Publisher::SetPreviewView(void* view, AV::PublishChannelIndex index) {
    // The index picks the slot in the setter and is captured too, so each channel's view is set
    // apart from the others.
    return m_previews.SetResource(view, index,
                                  [index](void* shown) { AV::SetPreviewView(shown, index); });
}

}  // namespace VUMO::TIVORA
