#include "av/settings/callback_center.h"

#include "av/settings/engine_setting.h"
#include "av/settings/task_runner.h"
#include "base/log.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "CallbackCenter";

const char* Text(const char* text) {
    return text ? text : "";
}

}  // namespace

bool CallbackCenter::Init() {
    m_initResultDelivered = false;
    return true;
}

void CallbackCenter::Uninit() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_COMMON [CallbackCenter::Uninit] clean all callback");
    // One above the stamp beats a registration that is still on its way.
    const auto clear = [](auto& slot, std::recursive_mutex& mutex) {
        std::lock_guard lock(mutex);
        SetSlot(slot, mutex, nullptr, slot.stamp + 1);
    };
    clear(m_live, m_liveMutex);
    clear(m_live2, m_liveMutex);
    clear(m_audioRecord, m_audioRecord.mutex);
    clear(m_videoRender, m_videoRender.mutex);
    clear(m_liveEvent, m_liveEvent.mutex);
    clear(m_deviceState, m_deviceState.mutex);
}

template <typename T, typename Value>
void CallbackCenter::SetSlot(Slot<T>& slot, std::recursive_mutex& mutex, Value value,
                             uint32_t seq) {
    std::lock_guard lock(mutex);
    if (seq < slot.stamp) {
        TV_LOG(ESYSLOG_WARNING, "[CallbackCenter::SetCallbackInner], old req, abandon!");
        return;
    }
    slot.value = std::move(value);
    slot.stamp = seq;
}

void CallbackCenter::SetCallbackInner(IVumoLiveCallback* callback, uint32_t seq) {
    SetSlot(m_live, m_liveMutex, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoLiveCallback2* callback, uint32_t seq) {
    SetSlot(m_live2, m_liveMutex, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoAudioRecordCallback* callback, uint32_t seq) {
    SetSlot(m_audioRecord, m_audioRecord.mutex, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoVideoRenderCallback* callback, uint32_t seq) {
    SetSlot(m_videoRender, m_videoRender.mutex, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoLiveEventCallback* callback, uint32_t seq) {
    SetSlot(m_liveEvent, m_liveEvent.mutex, callback, seq);
}
void CallbackCenter::SetCallbackInner(IVumoDeviceStateCallback* callback, uint32_t seq) {
    SetSlot(m_deviceState, m_deviceState.mutex, callback, seq);
}
void CallbackCenter::SetInitDoneDelegate(InitDoneDelegate delegate, uint32_t seq) {
    SetSlot(m_initDone, m_initDone.mutex, std::move(delegate), seq);
}
void CallbackCenter::SetDomainNameDelegate(DomainNameDelegate delegate, uint32_t seq) {
    SetSlot(m_domainName, m_domainName.mutex, std::move(delegate), seq);
}
void CallbackCenter::SetCACertDelegate(CACertDelegate delegate, uint32_t seq) {
    SetSlot(m_caCert, m_caCert.mutex, std::move(delegate), seq);
}
void CallbackCenter::SetNetTypeDelegate(NetTypeDelegate delegate, uint32_t seq) {
    SetSlot(m_netType, m_netType.mutex, std::move(delegate), seq);
}

template <typename T, typename... Args>
void CallbackCenter::CallDelegate(Slot<T>& slot, Args&&... args) {
    std::lock_guard lock(slot.mutex);
    // The copy survives a delegate that replaces itself.
    if (const T delegate = slot.value) delegate(std::forward<Args>(args)...);
}

template <typename Call>
void CallbackCenter::CallLive(Call&& call) {
    std::lock_guard lock(m_liveMutex);
    if (IVumoLiveCallback* callback = m_live2.value)
        call(*callback);
    else if (IVumoLiveCallback* older = m_live.value)
        call(*older);
}

void CallbackCenter::OnPlayStateUpdate(const char* userID, const char* channelID,
                                       VumoAVAPIState state, const char* streamID) {
    PostToMainTask([this, user = std::string(Text(userID)), channel = std::string(Text(channelID)),
                    state, stream = std::string(Text(streamID))] {
        TV_LOG(ESYSLOG_NOTICE,
               "[CallbackCenter::OnPlayStateUpdate], pszUserID = %s, pszChannelID = %s, "
               "eState = %s, pszStreamID = %s",
               user.c_str(), channel.c_str(), LiveStateName(state), stream.c_str());
        CallLive([&](IVumoLiveCallback& callback) {
            callback.OnPlayStateUpdate(user.c_str(), channel.c_str(), state, stream.c_str());
        });
    });
}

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

void CallbackCenter::OnPublishStateUpdate(const char* userID, const char* channelID,
                                          VumoAVAPIState state, const char* streamID,
                                          const VumoStreamInfo& info, int seq,
                                          PublishChannelIndex index) {
    std::lock_guard lock(m_liveMutex);
    if (IVumoLiveCallback2* callback = m_live2.value)
        callback->OnPublishStateUpdate(state, streamID, seq, info, index);
    else if (IVumoLiveCallback* older = m_live.value)
        older->OnPublishStateUpdate(userID, channelID, state, streamID);
}

void CallbackCenter::OnPlayQulityUpdate(const char* streamID, const PlayQuality& quality) {
    std::lock_guard lock(m_liveMutex);
    if (IVumoLiveCallback2* callback = m_live2.value)
        return callback->OnPlayQulityUpdate(streamID, quality);
    if (IVumoLiveCallback* older = m_live.value) older->OnPlayQulityUpdate(streamID, quality);
    if (IVumoLiveCallback* older = m_live.value)
        older->OnPlayQualityLegacy(streamID, quality.quality, quality.fps, quality.videoKbps);
}

void CallbackCenter::OnAVEngineStop() {
    CallLive([](IVumoLiveCallback& callback) { callback.OnAVEngineStop(); });
}

void CallbackCenter::OnRecordBegin(const char* streamID, const char* path) {
    IVumoLiveCallback2* callback = m_live2.value;
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordBegin], pszStreamID = %s, pszPath = %s, "
           "m_pCallback2 = %p",
           Text(streamID), Text(path), static_cast<void*>(callback));
    if (callback) callback->OnRecordBegin(streamID, path);
}

void CallbackCenter::OnRecordEnd(const char* streamID, const char* path, int reason) {
    IVumoLiveCallback2* callback = m_live2.value;
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordEnd], pszStreamID = %s, pszPath = %s, reason = %d, "
           "m_pCallback2 = %p",
           Text(streamID), Text(path), reason, static_cast<void*>(callback));
    if (callback) callback->OnRecordEnd(streamID, path, reason);
}

void CallbackCenter::OnRecordVideoSizeChanged(const char* streamID, int width, int height) {
    IVumoLiveCallback2* callback = m_live2.value;
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordVideoSizeChanged], pszStreamID = %s, wdith = %d, "
           "height = %d, m_pCallback2 = %p",
           Text(streamID), width, height, static_cast<void*>(callback));
    if (callback) callback->OnRecordVideoSizeChanged(streamID, width, height);
}

void CallbackCenter::OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) {
    IVumoLiveCallback2* callback = m_live2.value;
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordRemoteMicOperation], pszStreamID = %s, operation = %d, "
           "reason = %d, m_pCallback2 = %p",
           Text(streamID), operation, reason, static_cast<void*>(callback));
    if (callback) callback->OnRecordRemoteMicOperation(streamID, operation, reason);
}

void CallbackCenter::OnRecordFilePath(const char* streamID, const char* path, int kind,
                                      unsigned first, unsigned second) {
    if (IVumoLiveCallback2* callback = m_live2.value)
        callback->OnRecordFilePath(streamID, path, kind, first, second);
}

void CallbackCenter::OnExternalRecordEnd(int engineChannel, const char* path, int reason) {
    IVumoLiveCallback2* callback = m_live2.value;
    const int channel = engineChannel - GetEngineMaxChannels();
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnExternalRecordEnd], channel = %d, pszPath = %s, reason = %d, "
           "m_pCallback2 = %p",
           channel, Text(path), reason, static_cast<void*>(callback));
    if (callback) callback->OnExternalRecordEnd(channel, path, reason);
}

void CallbackCenter::OnExternalVideoSource(int channel, AVE::CExternalDataSource* source) {
    if (IVumoLiveCallback2* callback = m_live2.value)
        callback->OnExternalVideoSource(channel, source);
    if (IVumoLiveCallback2* callback = m_live2.value)
        callback->OnExternalMediaDataSource(channel, source);
}

void CallbackCenter::OnRecordData(const char* streamID, const void* data, unsigned length) {
    MediaThreadScope onMediaThread;
    if (IVumoLiveCallback2* callback = m_live2.value)
        callback->OnRecordData(streamID, data, length);
}

void CallbackCenter::OnRecordSeek(const char* streamID, long long offset, int whence) {
    MediaThreadScope onMediaThread;
    if (IVumoLiveCallback2* callback = m_live2.value)
        callback->OnRecordSeek(streamID, offset, whence);
}

void CallbackCenter::OnVideoDataCallback(const uint8_t* data, int length, int channel, int width,
                                         int height, int format) {
    MediaThreadScope onMediaThread;
    std::lock_guard lock(m_videoRender.mutex);
    if (IVumoVideoRenderCallback* callback = m_videoRender.value)
        callback->OnVideoDataCallback(data, length, channel, width, height, format);
}

void CallbackCenter::OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width,
                                          int height, int* strides, int format) {
    MediaThreadScope onMediaThread;
    std::lock_guard lock(m_videoRender.mutex);
    if (IVumoVideoRenderCallback* callback = m_videoRender.value)
        callback->OnVideoDataCallback2(planes, lengths, channel, width, height, strides, format);
}

void CallbackCenter::OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame) {
    MediaThreadScope onMediaThread;
    std::lock_guard lock(m_audioRecord.mutex);
    if (IVumoAudioRecordCallback* callback = m_audioRecord.value)
        callback->OnChannelAudioData(channel, frame);
}

void CallbackCenter::OnOrbexEvent(int event, EventInfo* info) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnOrbexEvent] event: %d", event);
    std::lock_guard lock(m_liveEvent.mutex);
    if (IVumoLiveEventCallback* callback = m_liveEvent.value) callback->OnOrbexEvent(event, info);
}

void CallbackCenter::OnInitDone(int error) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnInitDone] error: %d", error);
    CallDelegate(m_initDone, error);
    if (m_initResultDelivered.exchange(true)) return;
    std::lock_guard lock(m_liveMutex);
    if (IVumoLiveCallback2* callback = m_live2.value) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_COMMON [CallbackCenter::OnInitDone] callback2 OnInitSDK %d",
               error);
        callback->OnInitSDK(error);
    } else if (IVumoLiveCallback* older = m_live.value) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_COMMON [CallbackCenter::OnInitDone] callback OnInitSDK %d",
               error);
        older->OnInitSDK(error);
    } else {
        TV_LOG(ESYSLOG_WARNING, "[CallbackCenter::OnInitDone] NO CALLBACK");
    }
}

void CallbackCenter::OnDomainNameUpdated(const std::string& main, const std::string& backup,
                                         bool useHttps) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnDomainNameUpdated] main: %s, backup: %s",
           main.c_str(), backup.c_str());
    CallDelegate(m_domainName, main, backup, useHttps);
}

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
