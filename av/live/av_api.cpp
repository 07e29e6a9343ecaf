// The exported AV functions: each logs its call, checks its arguments and hands them to the AV
// object. Without that object they refuse.

#include <cstring>

#include "av/live/callback_registration.h"
#include "av/live/live_log.h"
#include "av/live/log_files.h"
#include "av/net/log_url.h"
#include "av/settings/version.h"
#include "base/names.h"
#include "tivora/av.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "API";
#define API_LOG(...) AV_LOG(ESYSLOG_NOTICE, __VA_ARGS__)

constexpr unsigned kMinCycleMs = 500, kMaxCycleMs = 60000;

std::string Text(const char* text) {
    return text ? text : "";
}

// The object, for a call that was logged with the function's name.
VumoAVApiImpl* Impl(const char* function) {
    VumoAVApiImpl* impl = GetAVApiImpl();
    if (!impl) AV_LOG(ESYSLOG_ERROR, "[AV::%s] NO IMPL", function);
    return impl;
}

template <typename Callback>
bool SetInterface(const char* name, Callback* callback) {
    return Register(kTag, name, callback, callback,
                    [](CallbackCenter& center, Callback* value, uint32_t seq) {
                        center.SetCallbackInner(value, seq);
                    });
}

}  // namespace

// --- Set-up ---

bool InitSDK(unsigned int appID, unsigned char* sign, int signLength) {
    API_LOG("InitSDK enter, appID: %u", appID);
    VumoAVApiImpl* impl = Impl("InitSDK");
    if (appID == 0) VerboseLog("AppID or AppSignature is Empty");
    if (!impl || appID == 0) return false;
    AppSignature signature;
    if (sign && signLength > 0) signature.assign(sign, sign + signLength);
    return impl->InitSDK(appID, std::move(signature));
}

bool UninitSDK() {
    API_LOG("UninitSDK enter");
    if (VumoAVApiImpl* impl = GetAVApiImpl()) impl->UninitSDK();
    return true;
}

bool InitPlatform(void* jvm, void* context) {
    API_LOG("[InitPlatform], jvm: %p, ctx: %p", jvm, context);
    const std::string platform = GetOSInfoText();
    if (!platform.empty()) SetPlatformInfo(platform.c_str());
    return true;
}

void SetPlatformInfo(const char* platform) {
    API_LOG("%s, platform: %s", __func__, Text(platform).c_str());
    if (auto* impl = Impl(__func__)) impl->SetPlatformInfo(Text(platform));
}

bool SetBusinessType(int type) {
    API_LOG("[SetBusinessType], biz type: %d", type);
    auto* impl = Impl(__func__);
    return impl && impl->SetBusinessType(type);
}

void SetUseTestEnv(bool test) {
    API_LOG("%s, test: %d", __func__, test);
    if (auto* impl = Impl(__func__)) impl->SetUseTestEnv(test);
}

void SetUseAlphaEnv(bool alpha) {
    API_LOG("%s, test: %d", __func__, alpha);
    if (auto* impl = Impl(__func__)) impl->SetUseAlphaEnv(alpha);
}

void SetConfig(const char* config) {
    API_LOG("[SetConfig], config: %s", Text(config).c_str());
    if (!config || !*config) {
        AV_LOG(ESYSLOG_ERROR, "[SetConfig] error, config is empty");
        return;
    }
    if (auto* impl = Impl(__func__)) impl->SetConfig(config);
}

void SetNetworkConnected(bool connected) {
    API_LOG("[SetNetworkConnected] %s, ignore", BoolToString(connected));
}

int GetMaxPlayChannelCount() {
    const auto* impl = Impl(__func__);
    return impl ? impl->GetMaxPlayChannelCount() : 0;
}

int GetMaxExternalVideoSourceCount() {
    return AVE::GetExternalChannelCount();
}

bool SetCallback(IVumoLiveCallback* callback) {
    return SetInterface("[AV::SetCallback]", callback);
}
void SetCallback2(IVumoLiveCallback2* callback) {
    SetInterface("[AV::SetCallback2]", callback);
}
void SetDeviceStateCallback(IVumoDeviceStateCallback* callback) {
    SetInterface("[AV::SetDeviceStateCallback]", callback);
}
bool SetAudioRecordCallback(IVumoAudioRecordCallback* callback) {
    return SetInterface("[AV::SetAudioRecordCallback]", callback);
}
void SetExternalRenderCallback(IVumoVideoRenderCallback* callback) {
    SetInterface("[AV::SetExternalRenderCallback]", callback);
}
void SetLiveEventCallback(IVumoLiveEventCallback* callback) {
    SetInterface("[AV::SetLiveEventCallback]", callback);
}

// --- Channel and play ---

bool LoginChannel(const char* userID, const char* userName, const char* channelID, int netType) {
    API_LOG("%s, userID: %s, userName: %s, channel: %s, nettype: %d", __func__,
            Text(userID).c_str(), Text(userName).c_str(), Text(channelID).c_str(), netType);
    if (!userID || !userName || !channelID) {
        AV_LOG(ESYSLOG_ERROR,
               "userID(%s) is empty or userName(%s) is empty or channelID(%s) is empty",
               Text(userID).c_str(), Text(userName).c_str(), Text(channelID).c_str());
        return false;
    }
    auto* impl = Impl(__func__);
    return impl && impl->LoginChannel(userID, userName, channelID);
}

bool LogoutChannel() {
    API_LOG("%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->LogoutChannel();
}

bool PlayStream(const char* streamID, unsigned int channel, VumoStreamExtraPlayInfo* info) {
    API_LOG("[PlayStream], stream: %s, channel: %u, extra info: %p", LogUrl(Text(streamID)).c_str(),
            channel, static_cast<void*>(info));
    auto* impl = Impl(__func__);
    return streamID && impl && impl->PlayStream(streamID, channel, info);
}

bool StopPlayStream(const char* streamID) {
    API_LOG("%s, stream: %s", __func__, LogUrl(Text(streamID)).c_str());
    auto* impl = Impl(__func__);
    return streamID && impl && impl->StopPlayStream(streamID);
}

int ActivateAudioPlayStream(int channel, bool active) {
    API_LOG("[ActivateAudioPlayStream] channel: %d, active: %d", channel, active);
    if (auto* impl = Impl(__func__)) impl->ActivateAudioPlayStream(channel, active);
    return 0;
}

int ActivateVideoPlayStream(int channel, bool active, VideoStreamLayer layer) {
    API_LOG("[ActivateVideoPlayStream] channel: %d, active: %d, videoLayer : %d", channel, active,
            layer);
    const bool known = layer == kVideoLayerBase || layer == kVideoLayerExtended;
    if (auto* impl = Impl(__func__))
        impl->ActivateVideoPlayStream(channel, active, known ? layer : kVideoLayerAuto);
    return 0;
}

void SetPlayVolume(int volume, int channel) {
    API_LOG("[SetPlayVolume], volume: %d, chnIdx: %d", volume, channel);
    if (auto* impl = Impl(__func__)) impl->SetPlayVolume(volume, channel);
}

bool EnableStreamVideoDecode(int channel, bool enable) {
    API_LOG("%s, channel: %d, %s", __func__, channel, BoolToString(enable));
    auto* impl = Impl(__func__);
    return impl && impl->EnableStreamVideoDecode(channel, enable);
}

void SetExternalRender(bool enable, int type) {
    API_LOG("[SetExternalRender], %d, type: %d", enable, type);
    if (auto* impl = Impl(__func__)) impl->SetExternalRender(enable, type, true);
}

bool SetPlayQualityMoniterCycle(unsigned int cycleMs) {
    if (cycleMs < kMinCycleMs || cycleMs > kMaxCycleMs) return false;
    API_LOG("[SetPlayQualityMoniterCycle] %u", cycleMs);
    auto* impl = Impl(__func__);
    if (impl) impl->SetPlayQualityMoniterCycleInMS(cycleMs);
    return impl != nullptr;
}

// --- Records ---

bool StartRecord(const char* path, int channel, int muxerStreamType, int fragmentSeconds,
                 bool isExternal, int mixAttachMp3, RecordConfig config) {
    API_LOG(
        "%s, path: %s, channel: %d, muxer stream type: %u, nFragmentSeconds: %d, "
        "isExternal:%d, nMixAttachMp3: %d, seperate: %d",
        __func__, Text(path).c_str(), channel, unsigned(muxerStreamType), fragmentSeconds,
        isExternal, mixAttachMp3, config.separate);
    auto* impl = Impl(__func__);
    if (!path || !*path || !impl) return false;
    return impl->StartRecord(path, channel, muxerStreamType, fragmentSeconds, isExternal,
                             mixAttachMp3, config);
}

bool StopRecord(int channel, bool isExternal, int reason) {
    API_LOG("%s, channel: %d", __func__, channel);
    auto* impl = Impl(__func__);
    return impl && impl->StopRecord(channel, isExternal, reason);
}

bool PauseRecord() {
    API_LOG("%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->PauseRecord();
}

bool ResumeRecord() {
    API_LOG("%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->ResumeRecord();
}

bool GetMuxerStatus(int channel, MuxerStatus& status) {
    API_LOG("%s, channel: %d", __func__, channel);
    auto* impl = Impl(__func__);
    AVE::MuxerStatus found;
    if (!impl || !impl->GetMuxerStatus(channel, found)) return false;
    // The muxer may free its own text at any time.
    thread_local std::string path;
    path = std::move(found.path);
    status = {.path = path.c_str(), .timeMs = found.timeMs, .fileSize = found.fileBytes};
    return true;
}

unsigned int GetMuxerLastSideInfoTime(int channel) {
    API_LOG("%s, channel: %d", __func__, channel);
    auto* impl = Impl(__func__);
    return impl ? impl->GetMuxerLastSideInfoTime(channel) : 0;
}

bool UpdateMixStreamConfig(VumoMixStreamConfig* inputs, int count) {
    API_LOG("%s, size: %d", __func__, count);
    std::vector<MixInputStreamConfig> list;
    for (int i = 0; inputs && i < count; ++i) {
        const VumoMixStreamConfig& input = inputs[i];
        list.push_back({.streamId{input.streamID, strnlen(input.streamID, sizeof input.streamID)},
                        .top = input.top,
                        .left = input.left,
                        .bottom = input.bottom,
                        .right = input.right});
    }
    auto* impl = Impl(__func__);
    return impl && impl->UpdateStreamMixConfig(list);
}

void SetMixStreamOutputAudioConfig(int config) {
    API_LOG("[SetMixStreamOutputAudioConfig] %d", config);
    if (auto* impl = Impl(__func__)) impl->SetMixStreamOutputAudioConfig(config == 1);
}

bool MixStream(const VumoCompleteMixStreamConfig&, int) {
    return true;
}

bool StartExternalVideoPlay(int index, const char* streamID) {
    API_LOG("%s, channel: %d, stream: %s", __func__, index, Text(streamID).c_str());
    auto* impl = Impl(__func__);
    return impl && impl->StartExternalVideoPlay(index, Text(streamID));
}

bool StopExternalVideoPlay(int index) {
    API_LOG("%s, channel: %d", __func__, index);
    auto* impl = Impl(__func__);
    return impl && impl->StopExternalVideoPlay(index);
}

// --- Publishing ---

bool StartPublish(const char* title, const char* streamID, const char* mixStreamID, int width,
                  int height, int flag) {
    API_LOG("[StartPublish], streamID: %s, mixStreamID: %s, flag: %x", Text(streamID).c_str(),
            Text(mixStreamID).c_str(), unsigned(flag));
    auto* impl = Impl(__func__);
    return impl && impl->StartPublish(Text(title), Text(streamID), Text(mixStreamID), width, height,
                                      flag, 0, kPublishMain);
}

bool StartPublish2(const char* title, const char* streamID, int flag, int seq,
                   PublishChannelIndex index) {
    API_LOG("[StartPublish2], streamID: %s, flag: %x, seq: %d, chnIdx: %d", Text(streamID).c_str(),
            unsigned(flag), seq, index);
    auto* impl = Impl(__func__);
    return impl && impl->StartPublish(Text(title), Text(streamID), "", 0, 0, flag, seq, index);
}

bool StopPublish(int flag, const char* msg, PublishChannelIndex index) {
    API_LOG("[StopPublish], flag: %d, msg: %s, chnIdx: %d", flag, Text(msg).c_str(), index);
    auto* impl = Impl(__func__);
    return impl && impl->StopPublish(flag, Text(msg), index);
}

void SetCustomPublishTarget(const char* url, PublishChannelIndex index) {
    API_LOG("[SetCustomPublishTarget] idx: %d", index);
    if (auto* impl = Impl(__func__)) impl->SetCustomPublishTarget(index, Text(url));
}

bool SetVideoBitrate(int bitrate, PublishChannelIndex) {
    API_LOG("%s, bitrate: %d", __func__, bitrate);
    auto* impl = Impl(__func__);
    return impl && impl->SetVideoBitrate(bitrate);
}

bool SetVideoFPS(int fps, PublishChannelIndex) {
    API_LOG("%s, fps: %d", __func__, fps);
    auto* impl = Impl(__func__);
    return impl && impl->SetVideoFPS(fps);
}

bool StartPreview(PublishChannelIndex index) {
    API_LOG("%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->StartPreview(index);
}

bool StopPreview(PublishChannelIndex index) {
    API_LOG("%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->StopPreview(index);
}

bool SetPublishQualityMoniterCycle(unsigned int cycleMs) {
    API_LOG("[SetPublishQualityMoniterCycle] %u", cycleMs);
    if (cycleMs < kMinCycleMs || cycleMs > kMaxCycleMs) {
        API_LOG("[SetPublishQualityMoniterCycle] Error, cycle must be in [500, 60000]");
        return false;
    }
    auto* impl = Impl(__func__);
    if (impl) impl->SetPublishQualityMoniterCycleInMS(cycleMs);
    return impl != nullptr;
}

// --- Sound and side information ---

void SetAudioDeviceMode(VumoAVAPIAudioDeviceMode mode) {
    API_LOG("[SetAudioDeviceMode] %d", mode);
    if (auto* impl = Impl(__func__)) impl->SetAudioDeviceMode(mode);
}

bool SetAudioBitrate(int bitrate) {
    API_LOG("[SetAudioBitrate] %d", bitrate);
    auto* impl = Impl(__func__);
    return impl && impl->SetAudioBitrate(bitrate);
}

void SetLatencyMode(VumoAVAPILatencyMode mode) {
    API_LOG("[SetLatencyMode], mode: %d", mode);
    if (auto* impl = Impl(__func__)) impl->SetLatencyMode(mode);
}

void SetAudioChannelCount(int count) {
    API_LOG("[SetAudioChannelCount], count: %d", count);
    if (auto* impl = Impl(__func__)) impl->SetAudioChannelCount(count);
}

void SetMediaSideCallback(void* userData, void (*callback)(void*, int, const unsigned char*, int)) {
    API_LOG("%s, callback: %p", __func__, reinterpret_cast<void*>(callback));
    if (auto* impl = Impl(__func__)) impl->SetMediaSideCallback(userData, callback);
}

void SendMediaSideInfo(const unsigned char* data, int length, bool, PublishChannelIndex) {
    if (!data || length == 0) API_LOG("%s, no inData", __func__);
}

// --- Versions and logs ---

const char* GetSDKVersion() {
    return GetSDKBuildTag();
}
const char* GetSDKVersion2() {
    return AVE::GetEngineVersion();
}

bool SetLogLevel(VumoLogLevel, const char* folder, unsigned long long maxSize) {
    StartLogFiles(Text(folder), maxSize);
    return true;
}

void SetVerbose(bool verbose) {
    API_LOG("[SetVerbose], %s", BoolToString(verbose));
    if (auto* impl = Impl(__func__)) impl->SetVerbose(verbose);
}

bool UploadLog() {
    API_LOG("%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->UploadLog();
}

}  // namespace VUMO::AV
