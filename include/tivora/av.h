// Live streams: log into a channel, play its streams, record them.
//
// Any thread may call these functions. Texts and lists are copied during the call; the work runs on
// the library's main task thread in the order of the calls. A result of true says that the work was
// handed over: how it went comes by the callbacks of tivora/av_callbacks.h. Null texts count as
// empty, unless a line says that they are refused.
#pragma once

#include "tivora/av_callbacks.h"
#include "tivora/av_control_types.h"
#include "tivora/av_types.h"
#include "tivora/export.h"
#include "tivora/stream_extra_info.h"

namespace VUMO::AV {

// The layer itself. Made by itself when the first thing is set up or InitSDK() is called; programs
// that use the TIVORA facade leave its end to it too. Destroying ends a running SDK and waits for
// the library's threads, except from inside a callback: then it returns, and the rest ends behind
// it. No other thread may be in a function of this header meanwhile.
TIVORA_API void CreateAVApiImpl();
TIVORA_API void DestroyAVApiImpl();

// Set-up. False for an application ID of 0.
TIVORA_API bool InitSDK(unsigned int appID, unsigned char* sign, int signLength);
TIVORA_API bool UninitSDK();
TIVORA_API bool InitPlatform(void* jvm, void* context);
TIVORA_API void SetPlatformInfo(const char* platform);
// 2: real-time service, any other value: live service.
TIVORA_API bool SetBusinessType(int type);
TIVORA_API void SetUseTestEnv(bool test);
TIVORA_API void SetUseAlphaEnv(bool alpha);
// "key=value". Values may be given before InitSDK().
TIVORA_API void SetConfig(const char* config);
TIVORA_API void SetNetworkConnected(bool connected);  // no effect: the library sees it itself
TIVORA_API int GetMaxPlayChannelCount();
TIVORA_API int GetMaxExternalVideoSourceCount();

// Callbacks. Null takes one back: it is not called any more once the setter has returned.
TIVORA_API bool SetCallback(IVumoLiveCallback* callback);
TIVORA_API void SetCallback2(IVumoLiveCallback2* callback);
TIVORA_API void SetDeviceStateCallback(IVumoDeviceStateCallback* callback);
TIVORA_API bool SetAudioRecordCallback(IVumoAudioRecordCallback* callback);
TIVORA_API void SetExternalRenderCallback(IVumoVideoRenderCallback* callback);
TIVORA_API void SetLiveEventCallback(IVumoLiveEventCallback* callback);

// Channel. False for a null text or a blank in the user ID.
TIVORA_API bool LoginChannel(const char* userID, const char* userName, const char* channelID,
                             int netType);
TIVORA_API bool LogoutChannel();

// Play. The stream ID may carry parameters after "?". Null is refused.
// `info` is emptied during the call and may be filled again for another play.
TIVORA_API bool PlayStream(const char* streamID, unsigned int channel,
                           VumoStreamExtraPlayInfo* info);
TIVORA_API bool StopPlayStream(const char* streamID);
TIVORA_API int ActivateAudioPlayStream(int channel, bool active);
TIVORA_API int ActivateVideoPlayStream(int channel, bool active, VideoStreamLayer layer);
TIVORA_API void SetPlayVolume(int volume, int channel);
TIVORA_API bool EnableStreamVideoDecode(int channel, bool enable);
TIVORA_API void SetExternalRender(bool enable, int type);
// How often a play reports its quality, 500 to 60000 ms; other values are refused.
TIVORA_API bool SetPlayQualityMoniterCycle(unsigned int cycleMs);

// Records. Channel -1 is the mixed record. The path's extension chooses the container.
TIVORA_API bool StartRecord(const char* path, int channel, int muxerStreamType, int fragmentSeconds,
                            bool isExternal, int mixAttachMp3, RecordConfig config);
// `reason` comes back in OnRecordEnd when the record ended well.
TIVORA_API bool StopRecord(int channel, bool isExternal, int reason);
// These two wait for the main task thread.
TIVORA_API bool PauseRecord();
TIVORA_API bool ResumeRecord();
// The status' path stays valid until the calling thread asks again.
TIVORA_API bool GetMuxerStatus(int channel, MuxerStatus& status);
TIVORA_API unsigned int GetMuxerLastSideInfoTime(int channel);
TIVORA_API bool UpdateMixStreamConfig(VumoMixStreamConfig* inputs, int count);
TIVORA_API void SetMixStreamOutputAudioConfig(int config);
TIVORA_API bool MixStream(const VumoCompleteMixStreamConfig& config, int seq);  // no effect

// Channels that the application feeds. False for an index out of range.
TIVORA_API bool StartExternalVideoPlay(int index, const char* streamID);
TIVORA_API bool StopExternalVideoPlay(int index);

// Publishing. The engine can't send: a publish logs in with the service, finds its servers and
// then waits until it is stopped; kStateBegin is never reported. False for a blank in a stream ID.
TIVORA_API bool StartPublish(const char* title, const char* streamID, const char* mixStreamID,
                             int width, int height, int flag);
TIVORA_API bool StartPublish2(const char* title, const char* streamID, int flag, int seq,
                              PublishChannelIndex index);
TIVORA_API bool StopPublish(int flag, const char* msg, PublishChannelIndex index);
TIVORA_API void SetCustomPublishTarget(const char* url, PublishChannelIndex index);
TIVORA_API bool SetVideoBitrate(int bitrate, PublishChannelIndex index);
TIVORA_API bool SetVideoFPS(int fps, PublishChannelIndex index);
TIVORA_API bool StartPreview(PublishChannelIndex index);
TIVORA_API bool StopPreview(PublishChannelIndex index);
TIVORA_API bool SetPublishQualityMoniterCycle(unsigned int cycleMs);  // 500 to 60000

// Sound.
TIVORA_API void SetAudioDeviceMode(VumoAVAPIAudioDeviceMode mode);
TIVORA_API bool SetAudioBitrate(int bitrate);
TIVORA_API void SetLatencyMode(VumoAVAPILatencyMode mode);
TIVORA_API void SetAudioChannelCount(int count);

// Data that a stream carries beside its media. The function runs on the engine's threads.
TIVORA_API void SetMediaSideCallback(void* userData,
                                     void (*callback)(void* userData, int channel,
                                                      const unsigned char* data, int length));
TIVORA_API void SendMediaSideInfo(const unsigned char* data, int length, bool packed,
                                  PublishChannelIndex index);

// Versions and logs.
TIVORA_API const char* GetSDKVersion();
TIVORA_API const char* GetSDKVersion2();  // the engine's
// Three log files take turns in `folder`, each up to maxSize bytes (5 to 100 MiB). An empty folder
// means "vumolog" in the user's home. Every line is written, whatever the level.
TIVORA_API bool SetLogLevel(VumoLogLevel level, const char* folder, unsigned long long maxSize);
TIVORA_API void SetVerbose(bool verbose);
TIVORA_API bool UploadLog();

// Devices, views and capture. A server has none of them: these only answer.
TIVORA_API bool SetView(void* view, unsigned int channel);
TIVORA_API bool EnableAux(bool enable);
TIVORA_API bool EnableAudioRecord(bool enable, int sampleRate);
TIVORA_API bool EnableSelectedAudioRecord(unsigned int mask, int sampleRate, int channels);
TIVORA_API bool SetPreviewView(void* view, PublishChannelIndex index);
TIVORA_API bool SetViewMode(VumoVideoViewMode mode, unsigned int channel);
TIVORA_API bool SetPreviewViewMode(VumoVideoViewMode mode, PublishChannelIndex index);
TIVORA_API bool SetAppOrientation(int orientation, PublishChannelIndex index);
TIVORA_API bool SetVideoResolution(int width, int height, PublishChannelIndex index);
TIVORA_API bool SetVideoEncodeResolution(int width, int height, PublishChannelIndex index);
TIVORA_API bool SetVideoCaptureResolution(int width, int height, PublishChannelIndex index);
TIVORA_API bool SetFrontCam(bool front, PublishChannelIndex index);
TIVORA_API bool SetVideoDevice(const char* id, PublishChannelIndex index);
TIVORA_API bool EnableMic(bool enable);
TIVORA_API bool EnableCamera(bool enable, PublishChannelIndex index);
TIVORA_API bool SetSpeakerPhoneOn(bool enable);
TIVORA_API bool EnableSpk(bool enable);
TIVORA_API bool EnableTorch(bool enable, PublishChannelIndex index);
TIVORA_API bool EnableNoiseSuppress(bool enable);
TIVORA_API bool EnableAGC(bool enable);
TIVORA_API bool EnableAEC(bool enable);
TIVORA_API bool EnableLoopback(bool enable);
TIVORA_API bool SetVideoCodecId(VumoVideoCodecAvc id, PublishChannelIndex index);
TIVORA_API bool TakeSnapshotPreview(PublishChannelIndex index);
TIVORA_API bool TakeSnapshotRender(int channel);
TIVORA_API bool MuteLocalBackground(bool mute);
TIVORA_API bool RequireHardwareAccelerated(bool require);
TIVORA_API bool EnablePreviewMirror(bool enable, PublishChannelIndex index);
// False unless the rotation is 0, 90, 180 or 270.
TIVORA_API bool SetDisplayRotation(int rotation);
TIVORA_API bool SetViewRotation(int rotation, int channel);
TIVORA_API bool SetPreviewRotation(int rotation, PublishChannelIndex index);
TIVORA_API bool SetCaptureRotation(int rotation, PublishChannelIndex index);
TIVORA_API bool SetAudioDevice(AudioDeviceType type, const char* id);         // false
TIVORA_API DeviceInfo* GetAudioDeviceList(AudioDeviceType type, int& count);  // null
TIVORA_API DeviceInfo* GetVideoDeviceList(int& count);                        // null
TIVORA_API void FreeDeviceList(DeviceInfo* list);
TIVORA_API float GetCaptureSoundLevel();
TIVORA_API float GetRemoteSoundLevel(int channel);
TIVORA_API void SetCapturePipelineScaleMode(VumoCapturePipelineScaleMode mode);
TIVORA_API void EnableCheckPoc(bool enable);
TIVORA_API void SetMediaSideFlags(bool start, bool onlyAudioPublish, PublishChannelIndex index);
TIVORA_API void SetAuxVolume(int volume);
TIVORA_API void EnableDTX(bool enable);
TIVORA_API void EnableTrafficControl(int properties, bool enable);
TIVORA_API void SetLoopbackVolume(int volume);
TIVORA_API void SetCaptureVolume(int volume);
TIVORA_API void SetAudioPrep(void (*prep)(const short*, int, int, short*));
TIVORA_API void SetVideoEncoderRateControlConfig(int strategy, int crf, PublishChannelIndex index);
TIVORA_API void SetWaterMarkImagePath(const char* path, PublishChannelIndex index);
TIVORA_API void SetPublishWaterMarkRect(int left, int top, int right, int bottom,
                                        PublishChannelIndex index);
TIVORA_API void SetPreviewWaterMarkRect(int left, int top, int right, int bottom,
                                        PublishChannelIndex index);

}  // namespace VUMO::AV

// Writes a line of the application's into the library's log.
TIVORA_API void VumoExternalLogWithNotice(const char* text);
