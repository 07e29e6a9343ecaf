// The application's AV callbacks and the upper layers' delegates, and the only road to them.
//
// Registrations carry growing numbers: one that was overtaken by a newer one is dropped. No lock is
// held while the application runs. Taking an interface back waits until it is no longer called,
// except from inside a callback and on "mt".
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <utility>

#include "base/callback_slot.h"
#include "tivora/av_callbacks.h"

namespace VUMO::AV {

class CallbackCenter {
public:
    using InitDoneDelegate = std::function<void(int error)>;
    using DomainNameDelegate =
        std::function<void(const std::string& main, const std::string& backup, bool useHttps)>;
    using CACertDelegate = std::function<void(const std::string& certificate)>;
    using NetTypeDelegate = std::function<void(int netType)>;

    bool Init();    // the next OnInitDone reaches the application again
    void Uninit();  // drops the interfaces, keeps the delegates

    // Null clears a slot.
    void SetCallbackInner(IVumoLiveCallback* callback, uint32_t seq);
    void SetCallbackInner(IVumoLiveCallback2* callback, uint32_t seq);
    void SetCallbackInner(IVumoAudioRecordCallback* callback, uint32_t seq);
    void SetCallbackInner(IVumoVideoRenderCallback* callback, uint32_t seq);
    void SetCallbackInner(IVumoLiveEventCallback* callback, uint32_t seq);
    void SetCallbackInner(IVumoDeviceStateCallback* callback, uint32_t seq);
    // Until no interface is called any more that another one has replaced; at once inside a
    // callback.
    void WaitForFormer();
    void SetInitDoneDelegate(InitDoneDelegate delegate, uint32_t seq);
    void SetDomainNameDelegate(DomainNameDelegate delegate, uint32_t seq);
    void SetCACertDelegate(CACertDelegate delegate, uint32_t seq);
    void SetNetTypeDelegate(NetTypeDelegate delegate, uint32_t seq);

    // Live notices: to the newer interface when one is set, else to the older one.
    // OnPlayStateUpdate is always posted to "mt"; the others run on the caller's thread, "mt".
    void OnPlayStateUpdate(const char* userID, const char* channelID, VumoAVAPIState state,
                           const char* streamID);
    void OnVideoSizeChanged(const char* streamID, int width, int height);
    void OnLoginChannel(const char* userID, const char* channelID, unsigned error);
    void OnLogoutChannel(const char* userID, const char* channelID, unsigned error);
    void OnDisconnected(const char* userID, const char* channelID, unsigned error);
    void OnPublishStateUpdate(const char* userID, const char* channelID, VumoAVAPIState state,
                              const char* streamID, const VumoStreamInfo& info, int seq,
                              PublishChannelIndex index);
    void OnPlayQulityUpdate(const char* streamID, const PlayQuality& quality);
    void OnAVEngineStop();

    // Record notices: only to the newer interface.
    void OnRecordBegin(const char* streamID, const char* path);
    void OnRecordEnd(const char* streamID, const char* path, int reason);
    void OnRecordVideoSizeChanged(const char* streamID, int width, int height);
    void OnRecordRemoteMicOperation(const char* streamID, int operation, int reason);
    void OnRecordFilePath(const char* streamID, const char* path, int kind, unsigned first,
                          unsigned second);
    void OnExternalRecordEnd(int engineChannel, const char* path, int reason);
    void OnExternalVideoSource(int channel, AVE::CExternalDataSource* source);
    // On the engine's muxer thread.
    void OnRecordData(const char* streamID, const void* data, unsigned length);
    void OnRecordSeek(const char* streamID, long long offset, int whence);

    // Decoded media, on the engine's threads.
    void OnVideoDataCallback(const uint8_t* data, int length, int channel, int width, int height,
                             int format);
    void OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width, int height,
                              int* strides, int format);
    void OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame);

    void OnOrbexEvent(int event, EventInfo* info);

    // The delegate hears every initialisation answer, the application only the first after Init().
    void OnInitDone(int error);
    void OnDomainNameUpdated(const std::string& main, const std::string& backup, bool useHttps);
    void OnCACertUpdated(const std::string& certificate);
    void OnNetTypeChanged(int netType);

private:
    template <typename Interface>
    static void SetInterface(BASE::CallbackSlot<Interface>& slot, Interface* callback,
                             uint32_t seq);

    // Recursive, so that a delegate may come back into the centre.
    template <typename T>
    struct Delegate {
        std::recursive_mutex mutex;
        uint32_t stamp = 0;
        T function;
    };
    template <typename T>
    static void SetDelegate(Delegate<T>& slot, T delegate, uint32_t seq);
    template <typename T, typename... Args>
    static void CallDelegate(Delegate<T>& slot, Args&&... args);
    template <typename Call>
    void CallLive(Call&& call);

    std::atomic<bool> m_initResultDelivered{false};
    BASE::CallbackSlot<IVumoLiveCallback> m_live{"CallbackCenter"};
    BASE::CallbackSlot<IVumoLiveCallback2> m_live2{"CallbackCenter"};
    BASE::CallbackSlot<IVumoAudioRecordCallback> m_audioRecord{"CallbackCenter"};
    BASE::CallbackSlot<IVumoVideoRenderCallback> m_videoRender{"CallbackCenter"};
    BASE::CallbackSlot<IVumoLiveEventCallback> m_liveEvent{"CallbackCenter"};
    BASE::CallbackSlot<IVumoDeviceStateCallback> m_deviceState{"CallbackCenter"};
    Delegate<InitDoneDelegate> m_initDone;
    Delegate<DomainNameDelegate> m_domainName;
    Delegate<CACertDelegate> m_caCert;
    Delegate<NetTypeDelegate> m_netType;
};

}  // namespace VUMO::AV
