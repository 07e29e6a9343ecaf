/*
 * Hands notices from the AV layers to the application's interfaces and to the upper layers'
 * delegates. An interface sits in a CallbackSlot and is called through that slot's Run(). A
 * delegate sits beside its own recursive mutex, which stays locked while the delegate runs. Live
 * notices choose between the two live interfaces when they are delivered, record notices know only
 * the newer one, and media goes straight through on the engine's thread. Init() arms the single
 * delivery of the initialisation result; after Uninit() the interfaces have to be set again, while
 * the delegates still work.
 */
#include "av/settings/av_callback_center.h"

#include "av/settings/av_context.h"
#include "av/settings/engine_setting.h"
#include "av/settings/task_runner.h"
#include "base/log.h"
#include "base/names.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "CallbackCenter";

// Null must not reach %s or the std::string constructor. This serves logs and copies only:
// callbacks that run directly get the caller's pointer as it is, null included.
const char* Text(const char* text) {
    return text ? text : "";
}

}  // namespace

// Leaves the slots alone, so interfaces that were set before Init() still hear the result.
bool CallbackCenter::Init() {
    m_initResultDelivered = false;
    return true;
}

// A new interface slot has to be added here and in WaitForFormer(), which list the slots by hand.
void CallbackCenter::Uninit() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_COMMON [CallbackCenter::Uninit] clean all callback");
    m_live.Withdraw();
    m_live2.Withdraw();
    m_audioRecord.Withdraw();
    m_videoRender.Withdraw();
    m_liveEvent.Withdraw();
    m_deviceState.Withdraw();
}

// Once the former one is no longer called. "mt" doesn't wait: that call may itself wait for it.
template <typename Interface>
void CallbackCenter::SetInterface(BASE::CallbackSlot<Interface>& slot, Interface* callback,
                                  uint32_t seq) {
    // The slot is changed before the wait, so that no new call can pick up the old interface while
    // this thread waits for the running ones. Only clearing waits; putting another interface in
    // its place returns at once.
    slot.Set(callback, seq);
    if (!callback && !IsOnTask(GetMainTask())) slot.WaitForFormer();
}

void CallbackCenter::SetCallbackInner(IVumoLiveCallback* callback, uint32_t seq) {
    SetInterface(m_live, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoLiveCallback2* callback, uint32_t seq) {
    SetInterface(m_live2, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoAudioRecordCallback* callback, uint32_t seq) {
    SetInterface(m_audioRecord, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoVideoRenderCallback* callback, uint32_t seq) {
    SetInterface(m_videoRender, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoLiveEventCallback* callback, uint32_t seq) {
    SetInterface(m_liveEvent, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoDeviceStateCallback* callback, uint32_t seq) {
    SetInterface(m_deviceState, callback, seq);
}

// For a caller that has replaced one interface by another and wants to destroy the old one:
// SetInterface() doesn't wait in that case.
void CallbackCenter::WaitForFormer() {
    m_live.WaitForFormer();
    m_live2.WaitForFormer();
    m_audioRecord.WaitForFormer();
    m_videoRender.WaitForFormer();
    m_liveEvent.WaitForFormer();
    m_deviceState.WaitForFormer();
}

// CallDelegate() keeps the same lock during the call, so from another thread this waits until a
// running delegate has returned. Afterwards the former one is neither running nor called again.
template <typename T>
void CallbackCenter::SetDelegate(Delegate<T>& slot, T delegate, uint32_t seq) {
    std::lock_guard lock(slot.mutex);
    // An equal number still replaces. With stamp 5, a request numbered 4 is dropped, while 5 and 6
    // are taken. Clearing with an empty function also moves the stamp on, so a late older
    // registration can't bring a delegate back.
    if (seq < slot.stamp) {
        TV_LOG(ESYSLOG_WARNING, "[CallbackCenter::SetCallbackInner], old req, abandon!");
        return;
    }
    slot.function = std::move(delegate);
    slot.stamp = seq;
}

void CallbackCenter::SetInitDoneDelegate(InitDoneDelegate delegate, uint32_t seq) {
    SetDelegate(m_initDone, std::move(delegate), seq);
}
void CallbackCenter::SetDomainNameDelegate(DomainNameDelegate delegate, uint32_t seq) {
    SetDelegate(m_domainName, std::move(delegate), seq);
}
void CallbackCenter::SetCACertDelegate(CACertDelegate delegate, uint32_t seq) {
    SetDelegate(m_caCert, std::move(delegate), seq);
}
void CallbackCenter::SetNetTypeDelegate(NetTypeDelegate delegate, uint32_t seq) {
    SetDelegate(m_netType, std::move(delegate), seq);
}

// Runs the delegate on the caller's thread. Without one the notice is dropped, not kept for a
// delegate that is set later. The lock is held throughout, so a delegate must not wait for a
// thread that is itself setting or calling the same slot.
template <typename T, typename... Args>
void CallbackCenter::CallDelegate(Delegate<T>& slot, Args&&... args) {
    std::lock_guard lock(slot.mutex);
    // The copy survives a delegate that replaces itself.
    if (const T delegate = slot.function) delegate(std::forward<Args>(args)...);
}

// The call is written against the older interface and serves both, since the newer one converts to
// it.
template <typename Call>
void CallbackCenter::CallLive(Call&& call) {
    // Set from inside Run(), not asked beforehand with Get(): the slot may change on another
    // thread between the two, and the notice would then reach nobody or both interfaces.
    bool isHeard = false;
    m_live2.Run([&](IVumoLiveCallback2& callback) {
        isHeard = true;
        call(callback);
    });
    if (!isHeard) m_live.Run(call);
}

void CallbackCenter::OnPlayStateUpdate(const char* userID, const char* channelID,
                                       VumoAVAPIState state, const char* streamID) {
    // The job runs after this function has returned, when the caller's buffers may be gone, so it
    // owns copies of the strings. A null pointer therefore arrives at the application as an empty
    // string here, unlike in the notices that run directly.
    PostToMainTask([this, user = std::string(Text(userID)), channel = std::string(Text(channelID)),
                    state, stream = std::string(Text(streamID))] {
        TV_LOG(ESYSLOG_NOTICE,
               "[CallbackCenter::OnPlayStateUpdate], pszUserID = %s, pszChannelID = %s, "
               "eState = %s, pszStreamID = %s",
               user.c_str(), channel.c_str(), LiveStateName(state), stream.c_str());
        // The interface is chosen when the job runs, so one that was replaced after posting isn't
        // called.
        CallLive([&](IVumoLiveCallback& callback) {
            callback.OnPlayStateUpdate(user.c_str(), channel.c_str(), state, stream.c_str());
        });
    });
}

// Runs before the caller goes on, so the pointer is passed without a copy. An application that
// needs the text later has to copy it; the same holds for the other direct notices.
void CallbackCenter::OnVideoSizeChanged(const char* streamID, int width, int height) {
    CallLive(
        [&](IVumoLiveCallback& callback) { callback.OnVideoSizeChanged(streamID, width, height); });
}

void CallbackCenter::OnLoginChannel(const char* userID, const char* channelID, unsigned error) {
    CallLive(
        [&](IVumoLiveCallback& callback) { callback.OnLoginChannel(userID, channelID, error); });
}

void CallbackCenter::OnLogoutChannel(const char* userID, const char* channelID, unsigned error) {
    CallLive(
        [&](IVumoLiveCallback& callback) { callback.OnLogoutChannel(userID, channelID, error); });
}

void CallbackCenter::OnDisconnected(const char* userID, const char* channelID, unsigned error) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnDisconnected], pszUserID = %s, pszChannelID=%s, uiErr=%d",
           Text(userID), Text(channelID), static_cast<int>(error));
    CallLive(
        [&](IVumoLiveCallback& callback) { callback.OnDisconnected(userID, channelID, error); });
}

// Doesn't use CallLive(), because the two interfaces take different arguments: the newer one gets
// the sequence number, stream info and channel index but no user or channel ID, the older one the
// reverse.
void CallbackCenter::OnPublishStateUpdate(const char* userID, const char* channelID,
                                          VumoAVAPIState state, const char* streamID,
                                          const VumoStreamInfo& info, int seq,
                                          PublishChannelIndex index) {
    if (m_live2.Get())
        m_live2.Run([&](IVumoLiveCallback2& callback) {
            callback.OnPublishStateUpdate(state, streamID, seq, info, index);
        });
    else
        m_live.Run([&](IVumoLiveCallback& callback) {
            callback.OnPublishStateUpdate(userID, channelID, state, streamID);
        });
}

// The older interface gets two calls for one report, first the whole structure and then the legacy
// form with three of its values. The newer one gets only the first.
void CallbackCenter::OnPlayQulityUpdate(const char* streamID, const PlayQuality& quality) {
    // Read before the first call, since the application may change its interfaces from inside it.
    const bool isNewer = m_live2.Get() != nullptr;
    CallLive([&](IVumoLiveCallback& callback) { callback.OnPlayQulityUpdate(streamID, quality); });
    if (isNewer) return;
    m_live.Run([&](IVumoLiveCallback& callback) {
        callback.OnPlayQualityLegacy(streamID, quality.quality, quality.fps, quality.videoKbps);
    });
}

void CallbackCenter::OnAVEngineStop() {
    CallLive([](IVumoLiveCallback& callback) { callback.OnAVEngineStop(); });
}

void CallbackCenter::OnRecordBegin(const char* streamID, const char* path) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordBegin], pszStreamID = %s, pszPath = %s, "
           "m_pCallback2 = %p",
           Text(streamID), Text(path), m_live2.Get());
    // Run() looks the interface up again; the pointer in the log line above is only for reading
    // and may already differ.
    m_live2.Run([&](auto& callback) { callback.OnRecordBegin(streamID, path); });
}

void CallbackCenter::OnRecordEnd(const char* streamID, const char* path, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordEnd], pszStreamID = %s, pszPath = %s, reason = %d, "
           "m_pCallback2 = %p",
           Text(streamID), Text(path), reason, m_live2.Get());
    m_live2.Run([&](auto& callback) { callback.OnRecordEnd(streamID, path, reason); });
}

void CallbackCenter::OnRecordVideoSizeChanged(const char* streamID, int width, int height) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordVideoSizeChanged], pszStreamID = %s, wdith = %d, "
           "height = %d, m_pCallback2 = %p",
           Text(streamID), width, height, m_live2.Get());
    m_live2.Run(
        [&](auto& callback) { callback.OnRecordVideoSizeChanged(streamID, width, height); });
}

void CallbackCenter::OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordRemoteMicOperation], pszStreamID = %s, operation = %d, "
           "reason = %d, m_pCallback2 = %p",
           Text(streamID), operation, reason, m_live2.Get());
    m_live2.Run(
        [&](auto& callback) { callback.OnRecordRemoteMicOperation(streamID, operation, reason); });
}

void CallbackCenter::OnRecordFilePath(const char* streamID, const char* path, int kind,
                                      unsigned first, unsigned second) {
    m_live2.Run(
        [&](auto& callback) { callback.OnRecordFilePath(streamID, path, kind, first, second); });
}

// The engine numbers external recordings after its own channels, while the application counts them
// from 0. If the engine has 12 channels, its channel 13 is reported as 1.
void CallbackCenter::OnExternalRecordEnd(int engineChannel, const char* path, int reason) {
    const int channel = engineChannel - GetEngineMaxChannels();
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnExternalRecordEnd], channel = %d, pszPath = %s, reason = %d, "
           "m_pCallback2 = %p",
           channel, Text(path), reason, m_live2.Get());
    m_live2.Run([&](auto& callback) { callback.OnExternalRecordEnd(channel, path, reason); });
}

// The same source is announced through both methods, in this order, so an application that
// implements both sees it twice. Each Run() takes the interface anew.
void CallbackCenter::OnExternalVideoSource(int channel, AVE::CExternalDataSource* source) {
    m_live2.Run([&](auto& callback) { callback.OnExternalVideoSource(channel, source); });
    m_live2.Run([&](auto& callback) { callback.OnExternalMediaDataSource(channel, source); });
}

void CallbackCenter::OnRecordData(const char* streamID, const void* data, unsigned length) {
    // Lives until the callback has returned, so the whole time in the application's code lies
    // within the scope. The other media notices do the same.
    MediaThreadScope onMediaThread;
    m_live2.Run([&](auto& callback) { callback.OnRecordData(streamID, data, length); });
}

void CallbackCenter::OnRecordSeek(const char* streamID, long long offset, int whence) {
    MediaThreadScope onMediaThread;
    m_live2.Run([&](auto& callback) { callback.OnRecordSeek(streamID, offset, whence); });
}

void CallbackCenter::OnVideoDataCallback(const uint8_t* data, int length, int channel, int width,
                                         int height, int format) {
    // The frame isn't copied or queued: a slow callback holds up the engine thread that brought
    // it.
    MediaThreadScope onMediaThread;
    m_videoRender.Run([&](auto& callback) {
        callback.OnVideoDataCallback(data, length, channel, width, height, format);
    });
}

void CallbackCenter::OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width,
                                          int height, int* strides, int format) {
    MediaThreadScope onMediaThread;
    m_videoRender.Run([&](auto& callback) {
        callback.OnVideoDataCallback2(planes, lengths, channel, width, height, strides, format);
    });
}

void CallbackCenter::OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame) {
    MediaThreadScope onMediaThread;
    m_audioRecord.Run([&](auto& callback) { callback.OnChannelAudioData(channel, frame); });
}

void CallbackCenter::OnOrbexEvent(int event, EventInfo* info) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnOrbexEvent] event: %d", event);
    m_liveEvent.Run([&](auto& callback) { callback.OnOrbexEvent(event, info); });
}

// May be called several times for one Init(). The delegate comes first and hears each answer, also
// those that the application no longer gets.
void CallbackCenter::OnInitDone(int error) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnInitDone] error: %d", error);
    CallDelegate(m_initDone, error);
    // The exchange tests and sets in one step, so of two answers arriving together only one goes
    // on. The first answer uses up the delivery even when no interface is set; one that is set
    // later hears nothing until Init() has run again and another answer comes.
    if (m_initResultDelivered.exchange(true)) return;
    if (m_live2.Get())
        TV_LOG(ESYSLOG_NOTICE, "KEY_COMMON [CallbackCenter::OnInitDone] callback2 OnInitSDK %d",
               error);
    else if (m_live.Get())
        TV_LOG(ESYSLOG_NOTICE, "KEY_COMMON [CallbackCenter::OnInitDone] callback OnInitSDK %d",
               error);
    else
        TV_LOG(ESYSLOG_WARNING, "[CallbackCenter::OnInitDone] NO CALLBACK");
    // The checks above only choose the log text. CallLive() decides for itself who gets the
    // result.
    CallLive([&](IVumoLiveCallback& callback) { callback.OnInitSDK(error); });
}

void CallbackCenter::OnDomainNameUpdated(const std::string& main, const std::string& backup,
                                         bool useHttps) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnDomainNameUpdated] main: %s, backup: %s",
           main.c_str(), backup.c_str());
    CallDelegate(m_domainName, main, backup, useHttps);
}

// Only the length is logged, not the text. The delegate gets a reference to the caller's string
// and has to copy what it wants to keep.
void CallbackCenter::OnCACertUpdated(const std::string& certificate) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnCACertUpdated] cert lenth: %u",
           static_cast<unsigned>(certificate.size()));
    CallDelegate(m_caCert, certificate);
}

void CallbackCenter::OnNetTypeChanged(int netType) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnNetTypeChanged] nt: %d", netType);
    CallDelegate(m_netType, netType);
}

}  // namespace VUMO::AV
