// Callback interfaces of the AV layer. An application implements those it wants and registers them;
// the library never owns them. Calls come on the library's main task thread unless a line says
// otherwise.
//
// The order of the virtual functions is the binary interface: append, never insert.
#pragma once

#include <cstdint>

#include "tivora/av_types.h"
#include "tivora/external_media.h"

namespace VUMO::AV {

class IVumoLiveCallback {
public:
    virtual void OnDisconnected(const char* /*userID*/, const char* /*channelID*/,
                                unsigned /*error*/) {}
    // Heard only by applications that register this older interface alone.
    virtual void OnPublishStateUpdate(const char* /*userID*/, const char* /*channelID*/,
                                      VumoAVAPIState /*state*/, const char* /*streamID*/) {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void OnMixStream(const VumoMixStreamResult& /*result*/, const char* /*mixStreamID*/,
                             int /*seq*/) {}
    virtual void OnPlayStateUpdate(const char* /*userID*/, const char* /*channelID*/,
                                   VumoAVAPIState /*state*/, const char* /*streamID*/) {}
    virtual void OnPlayQulityUpdate(const char* /*streamID*/, PlayQuality /*quality*/) {}
    virtual void OnVideoSizeChanged(const char* /*streamID*/, int /*width*/, int /*height*/) {}
    virtual void OnPlayChannelNotify(int /*channel*/) {}

    virtual void OnRecordBegin(const char* /*streamID*/, const char* /*path*/) {}
    virtual void OnRecordEnd(const char* /*streamID*/, const char* /*path*/, int /*reason*/) {}
    virtual void OnRecordVideoSizeChanged(const char* /*streamID*/, int /*width*/, int /*height*/) {
    }
    virtual void OnRecordRemoteMicOperation(const char* /*streamID*/, int /*operation*/,
                                            int /*reason*/) {}
    // A record's bytes and its repositionings, on the engine's muxer thread, which waits for the
    // call. The stream is null for the mixed record.
    virtual void OnRecordData(const char* /*streamID*/, const void* /*data*/, unsigned /*length*/) {
    }
    virtual void OnRecordSeek(const char* /*streamID*/, long long /*offset*/, int /*whence*/) {}
    virtual void OnRecordFilePath(const char* /*streamID*/, const char* /*path*/, int /*kind*/,
                                  unsigned /*first*/, unsigned /*second*/) {}

    // An external channel was opened (source to push into) or closed (null).
    virtual void OnExternalVideoSource(int /*channel*/, AVE::CExternalDataSource* /*source*/) {}
    virtual void OnExternalMediaDataSource(int /*channel*/, AVE::CExternalDataSource* /*source*/) {}
    virtual void OnExternalRecordEnd(int /*channel*/, const char* /*path*/, int /*reason*/) {}

    virtual void OnPassThroughNotify(void*, void*, void*, void*) {}
    virtual void OnAVEngineStop() {}
    virtual void OnInitSDK(int /*error*/) {}  // once after each initialisation
    virtual void OnLoginChannel(const char* /*userID*/, const char* /*channelID*/,
                                unsigned /*error*/) {}
    virtual void OnLogoutChannel(const char* /*userID*/, const char* /*channelID*/,
                                 unsigned /*error*/) {}
    virtual void OnPlayQualityLegacy(const char* /*streamID*/, int /*quality*/, double /*fps*/,
                                     double /*kbps*/) {}
    virtual void OnPublishQualityLegacy(const char* /*streamID*/, int /*quality*/, double /*fps*/,
                                        double /*kbps*/) {}
    virtual void Reserved27() {}
    virtual void Reserved28() {}
    virtual void Reserved29() {}
    virtual void Reserved30() {}
    virtual void Reserved31() {}

protected:
    ~IVumoLiveCallback() = default;
};

class IVumoLiveCallback2 : public IVumoLiveCallback {
public:
    using IVumoLiveCallback::OnPublishStateUpdate;
    virtual void OnPublishStateUpdate(VumoAVAPIState /*state*/, const char* /*streamID*/,
                                      int /*seq*/, const VumoStreamInfo& /*info*/,
                                      PublishChannelIndex /*index*/) {}
    virtual void OnPublishQualityUpdate(const char* /*streamID*/, PublishQuality /*quality*/,
                                        int /*seq*/, PublishChannelIndex /*index*/) {}
    virtual void OnCaptureVideoSizeChanged(int /*width*/, int /*height*/,
                                           PublishChannelIndex /*index*/) {}
    virtual void OnChannelNotify(void* /*value*/, PublishChannelIndex /*index*/) {}
    virtual ~IVumoLiveCallback2() = default;
};

class IVumoLiveEventCallback {
public:
    // Event: a LiveEvent.
    virtual void OnOrbexEvent(int event, EventInfo* info) = 0;

protected:
    ~IVumoLiveEventCallback() = default;
};

// Decoded pictures, on the engine's decoding thread, which waits for the call.
class IVumoVideoRenderCallback {
public:
    virtual void OnVideoDataCallback(const uint8_t* /*data*/, int /*length*/, int /*channel*/,
                                     int /*width*/, int /*height*/, int /*format*/) {}
    // planes, lengths and strides have four entries; format 1 is I420, BT.601 in limited range.
    virtual void OnVideoDataCallback2(uint8_t** /*planes*/, int* /*lengths*/, int /*channel*/,
                                      int /*width*/, int /*height*/, int* /*strides*/,
                                      int /*format*/) {}

protected:
    ~IVumoVideoRenderCallback() = default;
};

// Decoded sound, on the engine's audio thread, which waits for the call.
class IVumoAudioRecordCallback {
public:
    virtual void Reserved0() {}
    virtual void Reserved1() {}
    virtual void OnChannelAudioData(int /*channel*/, const AVE::ChannelAudioFrame* /*frame*/) {}

protected:
    ~IVumoAudioRecordCallback() = default;
};

class IVumoDeviceStateCallback {
public:
    virtual void OnDeviceError(const char* device, int error) = 0;

protected:
    ~IVumoDeviceStateCallback() = default;
};

}  // namespace VUMO::AV
