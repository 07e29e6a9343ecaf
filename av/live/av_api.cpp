// The exported AV functions: each logs its call, checks its arguments and hands them to a part of
// the AV object. Without that object those that set things up make it, and the others refuse.

#include <cstring>

#include "av/live/callback_registration.h"
#include "av/live/live_log.h"
#include "av/live/log_files.h"
#include "av/net/log_url.h"
#include "av/settings/task_runner.h"
#include "av/settings/version.h"
#include "base/names.h"
#include "base/url.h"
#include "tivora/av.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "API";

constexpr unsigned kMinCycleMs = 500, kMaxCycleMs = 60000;

std::string Text(const char* text) {
    return text ? text : "";
}

// The object, for a call that was logged with the function's name.
VumoAVApiImpl* Impl(const char* function) {
    VumoAVApiImpl* impl = GetAVApiImpl();
    if (!impl) TV_LOG(ESYSLOG_ERROR, "[AV::%s] NO IMPL", function);
    return impl;
}

// For what programs call first.
VumoAVApiImpl* MakeImpl(const char* function) {
    CreateAVApiImpl();
    return Impl(function);
}

template <typename Callback>
bool SetInterface(const char* name, Callback* callback, const char* label = "") {
    TV_LOG(ESYSLOG_NOTICE, "%s%s %p", name, label, static_cast<void*>(callback));
    return Register({kTag, name, callback, "func ptr"}, callback,
                    [](CallbackCenter& center, Callback* value, uint32_t seq) {
                        center.SetCallbackInner(value, seq);
                    });
}

}  // namespace

// --- Set-up ---

bool InitSDK(unsigned int appID, unsigned char* sign, int signLength) {
    TV_LOG(ESYSLOG_NOTICE, "InitSDK enter, appID: %u", appID);
    if (appID == 0) VerboseLog("AppID or AppSignature is Empty");
    VumoAVApiImpl* impl = appID == 0 ? nullptr : MakeImpl("InitSDK");
    if (!impl) return false;
    AppSignature signature;
    if (sign && signLength > 0) signature.assign(sign, sign + signLength);
    return impl->InitSDK(appID, std::move(signature));
}

bool UninitSDK() {
    TV_LOG(ESYSLOG_NOTICE, "UninitSDK enter");
    if (VumoAVApiImpl* impl = GetAVApiImpl()) impl->UninitSDK();
    return true;
}

bool InitPlatform(void* jvm, void* context) {
    TV_LOG(ESYSLOG_NOTICE, "[InitPlatform], jvm: %p, ctx: %p", jvm, context);
    const std::string platform = GetOSInfoText();
    if (!platform.empty()) SetPlatformInfo(platform.c_str());
    return true;
}

void SetPlatformInfo(const char* platform) {
    TV_LOG(ESYSLOG_NOTICE, "%s, platform: %s", __func__, Text(platform).c_str());
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetPlatformInfo(Text(platform));
}

bool SetBusinessType(int type) {
    TV_LOG(ESYSLOG_NOTICE, "[SetBusinessType], biz type: %d", type);
    auto* impl = MakeImpl(__func__);
    if (impl) impl->Config().SetBusinessType(type);
    return impl != nullptr;
}

void SetUseTestEnv(bool test) {
    TV_LOG(ESYSLOG_NOTICE, "%s, test: %d", __func__, test);
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetUseTestEnv(test);
}

void SetUseAlphaEnv(bool alpha) {
    TV_LOG(ESYSLOG_NOTICE, "%s, test: %d", __func__, alpha);
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetUseAlphaEnv(alpha);
}

void SetConfig(const char* config) {
    TV_LOG(ESYSLOG_NOTICE, "[SetConfig], config: %s", Text(config).c_str());
    if (!config || !*config) {
        TV_LOG(ESYSLOG_ERROR, "[SetConfig] error, config is empty");
        return;
    }
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetConfig(config);
}

void SetNetworkConnected(bool connected) {
    TV_LOG(ESYSLOG_NOTICE, "[SetNetworkConnected] %s, ignore", BoolToString(connected));
}

int GetMaxPlayChannelCount() {
    const auto* impl = Impl(__func__);
    return impl ? impl->GetMaxPlayChannelCount() : 0;
}

int GetMaxExternalVideoSourceCount() {
    return AVE::GetExternalChannelCount();
}

bool SetCallback(IVumoLiveCallback* callback) {
    return SetInterface("[AV::SetCallback]", callback, ", pCB:");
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
    TV_LOG(ESYSLOG_NOTICE, "%s, userID: %s, userName: %s, channel: %s, nettype: %d", __func__,
           Text(userID).c_str(), Text(userName).c_str(), Text(channelID).c_str(), netType);
    if (!userID || !userName || !channelID) {
        TV_LOG(ESYSLOG_ERROR,
               "userID(%s) is empty or userName(%s) is empty or channelID(%s) is empty",
               Text(userID).c_str(), Text(userName).c_str(), Text(channelID).c_str());
        return false;
    }
    auto* impl = Impl(__func__);
    return impl && impl->Streams().LoginChannel(userID, userName, channelID);
}

bool LogoutChannel() {
    TV_LOG(ESYSLOG_NOTICE, "%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->Streams().LogoutChannel();
}

bool PlayStream(const char* streamID, unsigned int channel, VumoStreamExtraPlayInfo* info) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayStream], stream: %s, channel: %u, extra info: %p",
           LogUrl(Text(streamID)).c_str(), channel, static_cast<void*>(info));
    auto* impl = Impl(__func__);
    return streamID && impl && impl->Streams().PlayStream(streamID, channel, info);
}

bool StopPlayStream(const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "%s, stream: %s", __func__, LogUrl(Text(streamID)).c_str());
    auto* impl = Impl(__func__);
    return streamID && impl && impl->Streams().StopPlayStream(streamID);
}

int ActivateAudioPlayStream(int channel, bool active) {
    TV_LOG(ESYSLOG_NOTICE, "[ActivateAudioPlayStream] channel: %d, active: %d", channel, active);
    if (auto* impl = Impl(__func__)) impl->Streams().ActivateAudioPlayStream(channel, active);
    return 0;
}

int ActivateVideoPlayStream(int channel, bool active, VideoStreamLayer layer) {
    TV_LOG(ESYSLOG_NOTICE, "[ActivateVideoPlayStream] channel: %d, active: %d, videoLayer : %d",
           channel, active, layer);
    const bool known = layer == kVideoLayerBase || layer == kVideoLayerExtended;
    if (auto* impl = Impl(__func__))
        impl->Streams().ActivateVideoPlayStream(channel, active, known ? layer : kVideoLayerAuto);
    return 0;
}

void SetPlayVolume(int volume, int channel) {
    TV_LOG(ESYSLOG_NOTICE, "[SetPlayVolume], volume: %d, chnIdx: %d", volume, channel);
    if (auto* impl = Impl(__func__)) impl->Mix().SetPlayVolume(volume, channel);
}

bool EnableStreamVideoDecode(int channel, bool enable) {
    TV_LOG(ESYSLOG_NOTICE, "%s, channel: %d, %s", __func__, channel, BoolToString(enable));
    auto* impl = Impl(__func__);
    return impl && impl->Media().EnableStreamVideoDecode(channel, enable);
}

void SetExternalRender(bool enable, int type) {
    TV_LOG(ESYSLOG_NOTICE, "[SetExternalRender], %d, type: %d", enable, type);
    if (auto* impl = Impl(__func__)) impl->Media().SetExternalRender(enable, type);
}

bool SetPlayQualityMoniterCycle(unsigned int cycleMs) {
    if (cycleMs < kMinCycleMs || cycleMs > kMaxCycleMs) return false;
    TV_LOG(ESYSLOG_NOTICE, "[SetPlayQualityMoniterCycle] %u", cycleMs);
    auto* impl = MakeImpl(__func__);
    if (impl) impl->Config().SetPlayQualityMoniterCycleInMS(cycleMs);
    return impl != nullptr;
}

// --- Records ---

bool StartRecord(const char* path, int channel, int muxerStreamType, int fragmentSeconds,
                 bool isExternal, int mixAttachMp3, RecordConfig config) {
    TV_LOG(ESYSLOG_NOTICE,
           "%s, path: %s, channel: %d, muxer stream type: %u, nFragmentSeconds: %d, "
           "isExternal:%d, nMixAttachMp3: %d, seperate: %d",
           __func__, Text(path).c_str(), channel, unsigned(muxerStreamType), fragmentSeconds,
           isExternal, mixAttachMp3, config.separate);
    auto* impl = Impl(__func__);
    if (!path || !*path || !impl) return false;
    impl->Records().StartRecord(path, channel, muxerStreamType, fragmentSeconds, isExternal,
                                mixAttachMp3, config);
    return true;
}

bool StopRecord(int channel, bool isExternal, int reason) {
    TV_LOG(ESYSLOG_NOTICE, "%s, channel: %d", __func__, channel);
    auto* impl = Impl(__func__);
    if (impl) impl->Records().StopRecord(channel, isExternal, reason);
    return impl != nullptr;
}

bool PauseRecord() {
    TV_LOG(ESYSLOG_NOTICE, "%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->Mix().PauseRecord();
}

bool ResumeRecord() {
    TV_LOG(ESYSLOG_NOTICE, "%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->Mix().ResumeRecord();
}

bool GetMuxerStatus(int channel, MuxerStatus& status) {
    TV_LOG(ESYSLOG_NOTICE, "%s, channel: %d", __func__, channel);
    auto* impl = Impl(__func__);
    AVE::MuxerStatus found;
    if (!impl || !impl->Records().GetMuxerStatus(channel, found)) return false;
    // The muxer may free its own text at any time.
    thread_local std::string path;
    path = std::move(found.path);
    status = {.path = path.c_str(), .timeMs = found.timeMs, .fileSize = found.fileBytes};
    return true;
}

unsigned int GetMuxerLastSideInfoTime(int channel) {
    TV_LOG(ESYSLOG_NOTICE, "%s, channel: %d", __func__, channel);
    auto* impl = Impl(__func__);
    return impl ? impl->Records().GetMuxerLastSideInfoTime(channel) : 0;
}

bool UpdateMixStreamConfig(VumoMixStreamConfig* inputs, int count) {
    TV_LOG(ESYSLOG_NOTICE, "%s, size: %d", __func__, count);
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
    return impl && impl->Streams().UpdateStreamMixConfig(list);
}

void SetMixStreamOutputAudioConfig(int config) {
    TV_LOG(ESYSLOG_NOTICE, "[SetMixStreamOutputAudioConfig] %d", config);
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetMixStreamOutputAudioConfig(config == 1);
}

bool MixStream(const VumoCompleteMixStreamConfig&, int) {
    return true;
}

bool StartExternalVideoPlay(int index, const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "%s, channel: %d, stream: %s", __func__, index, Text(streamID).c_str());
    auto* impl = Impl(__func__);
    return impl && impl->External().StartExternalVideoPlay(index, Text(streamID));
}

bool StopExternalVideoPlay(int index) {
    TV_LOG(ESYSLOG_NOTICE, "%s, channel: %d", __func__, index);
    auto* impl = Impl(__func__);
    return impl && impl->External().StopExternalVideoPlay(index);
}

// --- Publishing ---

bool StartPublish(const char* title, const char* streamID, const char* mixStreamID, int, int,
                  int flag) {
    TV_LOG(ESYSLOG_NOTICE, "[StartPublish], streamID: %s, mixStreamID: %s, flag: %x",
           LogUrl(Text(streamID)).c_str(), LogUrl(Text(mixStreamID)).c_str(), unsigned(flag));
    auto* impl = Impl(__func__);
    return impl && impl->Streams().StartPublish(Text(title), Text(streamID), Text(mixStreamID),
                                                flag, 0, kPublishMain);
}

bool StartPublish2(const char* title, const char* streamID, int flag, int seq,
                   PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[StartPublish2], streamID: %s, flag: %x, seq: %d, chnIdx: %d",
           LogUrl(Text(streamID)).c_str(), unsigned(flag), seq, index);
    auto* impl = Impl(__func__);
    return impl && impl->Streams().StartPublish(Text(title), Text(streamID), "", flag, seq, index);
}

bool StopPublish(int flag, const char* msg, PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[StopPublish], flag: %d, msg: %s, chnIdx: %d", flag, Text(msg).c_str(),
           index);
    auto* impl = Impl(__func__);
    return impl && impl->Streams().StopPublish(flag, Text(msg), index);
}

void SetCustomPublishTarget(const char* url, PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[SetCustomPublishTarget] idx: %d, url: %s", index,
           GetBaseUrl(Text(url)).c_str());  // the path may be the key to the target
    if (auto* impl = Impl(__func__)) impl->Streams().SetCustomPublishTarget(index, Text(url));
}

bool SetVideoBitrate(int bitrate, PublishChannelIndex) {
    TV_LOG(ESYSLOG_NOTICE, "%s, bitrate: %d", __func__, bitrate);
    auto* impl = MakeImpl(__func__);
    if (impl) impl->Config().SetVideoBitrate(bitrate);
    return impl != nullptr;
}

bool SetVideoFPS(int fps, PublishChannelIndex) {
    TV_LOG(ESYSLOG_NOTICE, "%s, fps: %d", __func__, fps);
    auto* impl = MakeImpl(__func__);
    if (impl) impl->Config().SetVideoFPS(fps);
    return impl != nullptr;
}

bool StartPreview(PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->Streams().StartPreview(index);
}

bool StopPreview(PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "%s", __func__);
    auto* impl = Impl(__func__);
    return impl && impl->Streams().StopPreview(index);
}

bool SetPublishQualityMoniterCycle(unsigned int cycleMs) {
    TV_LOG(ESYSLOG_NOTICE, "[SetPublishQualityMoniterCycle] %u", cycleMs);
    if (cycleMs < kMinCycleMs || cycleMs > kMaxCycleMs) {
        TV_LOG(ESYSLOG_NOTICE,
               "[SetPublishQualityMoniterCycle] Error, cycle must be in [500, 60000]");
        return false;
    }
    auto* impl = MakeImpl(__func__);
    if (impl) impl->Config().SetPublishQualityMoniterCycleInMS(cycleMs);
    return impl != nullptr;
}

// --- Sound and side information ---

void SetAudioDeviceMode(VumoAVAPIAudioDeviceMode mode) {
    TV_LOG(ESYSLOG_NOTICE, "[SetAudioDeviceMode] %d", mode);
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetAudioDeviceMode(mode);
}

bool SetAudioBitrate(int bitrate) {
    TV_LOG(ESYSLOG_NOTICE, "[SetAudioBitrate] %d", bitrate);
    auto* impl = MakeImpl(__func__);
    return impl && impl->Mix().SetAudioBitrate(bitrate);
}

void SetLatencyMode(VumoAVAPILatencyMode mode) {
    TV_LOG(ESYSLOG_NOTICE, "[SetLatencyMode], mode: %d", mode);
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetLatencyMode(mode);
}

void SetAudioChannelCount(int count) {
    TV_LOG(ESYSLOG_NOTICE, "[SetAudioChannelCount], count: %d", count);
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetAudioChannelCount(count);
}

void SetMediaSideCallback(void* userData, void (*callback)(void*, int, const unsigned char*, int)) {
    TV_LOG(ESYSLOG_NOTICE, "%s, callback: %p", __func__, reinterpret_cast<void*>(callback));
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetMediaSideCallback(userData, callback);
}

void SendMediaSideInfo(const unsigned char* data, int length, bool, PublishChannelIndex) {
    if (!data || length == 0) TV_LOG(ESYSLOG_NOTICE, "%s, no inData", __func__);
}

// --- Versions and logs ---

const char* GetSDKVersion() {
    return GetSDKBuildTag();
}
const char* GetSDKVersion2() {
    return AVE::GetEngineVersion();
}

bool SetLogLevel(VumoLogLevel, const char* folder, unsigned long long maxSize) {
    CreateAVApiImpl();  // its thread "log" writes
    StartLogFiles(Text(folder), maxSize);
    return true;
}

void SetVerbose(bool verbose) {
    TV_LOG(ESYSLOG_NOTICE, "[SetVerbose], %s", BoolToString(verbose));
    if (auto* impl = MakeImpl(__func__)) impl->Config().SetVerbose(verbose);
}

bool UploadLog() {
    TV_LOG(ESYSLOG_NOTICE, "%s", __func__);
    auto* impl = Impl(__func__);
    if (impl)
        RunOnMainTask([impl] {
            TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::UploadLog]");
            impl->Logs().UploadLogFile(true);
        });
    return impl != nullptr;
}

}  // namespace VUMO::AV
