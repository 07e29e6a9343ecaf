// The exported functions that hand a setting or a query of publishing and devices to the AV layer.

#include "facade/tivora_impl.h"
#include "tivora/av.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVAPI";

// Calls made through this reach the Publisher directly on the caller's thread, and the Publisher's
// own answer can be returned. Post below can't do that.
Publisher& Publishing() {
    return VumoTivoraImpl::Get().GetPublisher();
}

// Calls the AV function on "mt"; its answer is not heard of.
template <typename Result, typename... Parameters>
bool Post(Result (*function)(Parameters...), Parameters... arguments) {
    // The argument types are deduced from both the AV function and the values, so they must match
    // exactly: an int given where AV takes an unsigned doesn't compile. The task copies each
    // value, but for a pointer that is the address and not the text behind it. Functions that take
    // text or bytes therefore make their own copy and post their own lambda.
    VumoTivoraImpl::Get().GetMain().Post([=] { function(arguments...); });
    // True means that the task was posted. Whether AV accepts the values can't be known at this
    // point.
    return true;
}

}  // namespace

// --- Publishing ---

bool StartPublishing(const char* title, const char* streamID, int flag, const char* params) {
    TV_LOG(ESYSLOG_NOTICE, "[StartPublishing] stream: %s, flag: %d, param: %s",
           ShownStream(streamID).c_str(), flag, Hidden(params));
    // No channel index is given, so the choice is left to Start. StartPublishing2 names one.
    return Publishing().Start(title, streamID, flag, params);
}
bool StartPublishing2(const char* title, const char* streamID, int flag, const char* params,
                      PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[StartPublishing2] stream: %s, falg: %d, param: %s, index %d",
           ShownStream(streamID).c_str(), flag, Hidden(params), index);
    return Publishing().Start(title, streamID, flag, params, index);
}
// The answer is true even if nothing was being published, as Stop's outcome isn't looked at.
bool StopPublishing(int flag, const char* msg, PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[StopPublishing] flag: %d, msg: %s, chnIdx: %d", flag, Shown(msg),
           index);
    Publishing().Stop(flag, msg, index);
    return true;
}
bool SetPublishStreamExtraInfo(const char* info, PublishChannelIndex index) {
    Publishing().SetExtraInfo(info, index);
    return true;
}
void SetCustomPublishTarget(const char* url, PublishChannelIndex index) {
    Publishing().SetCustomTarget(url, index);
}
bool SetMixStreamConfig(const char* mixStreamID, int width, int height) {
    return Publishing().SetMixStreamConfig(mixStreamID, width, height);
}
// The view goes through the Publisher and gets its answer, while StartPreview and StopPreview are
// only posted.
bool SetPreviewView(void* view, PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[SetPreviewView] %p", view);
    return Publishing().SetPreviewView(view, index);
}
bool StartPreview(PublishChannelIndex index) {
    return Post(AV::StartPreview, index);
}
bool StopPreview(PublishChannelIndex index) {
    return Post(AV::StopPreview, index);
}

// --- On "mt" ---

bool SetPublishQualityMonitorCycle(unsigned int cycleMs) {
    TV_LOG(ESYSLOG_NOTICE, "[SetPublishQualityMonitorCycle] %u", cycleMs);
    // Both ends are allowed: 500 and 60000 pass, 499 and 60001 are refused. A negative number
    // turns into a huge unsigned one, -1 into 4294967295, and fails the upper test. The check is
    // made before posting because Post's answer couldn't report a refusal.
    if (cycleMs < 500 || cycleMs > 60000) {
        TV_LOG(ESYSLOG_ERROR,
               "[SetPublishQualityMonitorCycle] Error, cycle must be in [500, 60000]");
        return false;
    }
    return Post(AV::SetPublishQualityMoniterCycle, cycleMs);
}

bool EnableSelectedAudioRecord(unsigned int mask, int sampleRate, int channels) {
    TV_LOG(ESYSLOG_NOTICE, "[EnableSelectedAudioRecord] mask: %x, sampleRate: %d, channels: %d",
           mask, sampleRate, channels);
    return Post(AV::EnableSelectedAudioRecord, mask, sampleRate, channels);
}

// Null is ignored and leaves the present image as it is; an empty path is posted like the others.
// The text is copied, since the caller may free it before "mt" gets to the task.
void SetWaterMarkImagePath(const char* path, PublishChannelIndex index) {
    if (!path) return;
    VumoTivoraImpl::Get().GetMain().Post(
        [path = std::string(path), index] { AV::SetWaterMarkImagePath(path.c_str(), index); });
}

void SendMediaSideInfo(const unsigned char* data, int length, bool packed,
                       PublishChannelIndex index) {
    std::vector<unsigned char> copy;
    // The bytes are copied while the caller's buffer is still valid. Null data or a length of 0 or
    // less leaves the copy empty, and AV is then still called, with size 0.
    if (data && length > 0) copy.assign(data, data + length);
    // The vector is moved into the task, so the bytes are copied just once. The size came from an
    // int, so turning it back into one can't overflow.
    VumoTivoraImpl::Get().GetMain().Post([copy = std::move(copy), packed, index] {
        AV::SendMediaSideInfo(copy.data(), int(copy.size()), packed, index);
    });
}

bool SetPlayQualityMonitorCycle(unsigned int cycleMs) {
    return Post(AV::SetPlayQualityMoniterCycle, cycleMs);
}
bool EnableSpeaker(bool enable) {
    return Post(AV::EnableSpk, enable);
}
bool setBuiltInSpeakerOn(bool on) {
    return Post(AV::SetSpeakerPhoneOn, on);
}
bool EnableAudioRecord(bool enable, int sampleRate) {
    return Post(AV::EnableAudioRecord, enable, sampleRate);
}
bool SetVideoBitrate(int bitrate, PublishChannelIndex index) {
    return Post(AV::SetVideoBitrate, bitrate, index);
}
bool SetVideoFPS(int fps, PublishChannelIndex index) {
    return Post(AV::SetVideoFPS, fps, index);
}
// Width and height travel in one task and one AV call, so AV never sees a new width with an old
// height.
bool SetVideoEncodeResolution(int width, int height, PublishChannelIndex index) {
    return Post(AV::SetVideoEncodeResolution, width, height, index);
}
bool SetVideoCaptureResolution(int width, int height, PublishChannelIndex index) {
    return Post(AV::SetVideoCaptureResolution, width, height, index);
}
bool SetPreviewViewMode(VumoVideoViewMode mode, PublishChannelIndex index) {
    return Post(AV::SetPreviewViewMode, mode, index);
}
bool SetPreviewRotation(int rotation, PublishChannelIndex index) {
    return Post(AV::SetPreviewRotation, rotation, index);
}
bool EnableMic(bool enable) {
    return Post(AV::EnableMic, enable);
}
bool EnableAEC(bool enable) {
    return Post(AV::EnableAEC, enable);
}
bool SetAudioBitrate(int bitrate) {
    return Post(AV::SetAudioBitrate, bitrate);
}
bool EnableAGC(bool enable) {
    return Post(AV::EnableAGC, enable);
}
bool EnableCamera(bool enable, PublishChannelIndex index) {
    return Post(AV::EnableCamera, enable, index);
}
bool TakeSnapshotPreview(PublishChannelIndex index) {
    return Post(AV::TakeSnapshotPreview, index);
}
bool EnableLoopback(bool enable) {
    return Post(AV::EnableLoopback, enable);
}
// Post's answer is always true and says nothing about the volume, so the functions that return
// void drop it.
void SetLoopbackVolume(int volume) {
    Post(AV::SetLoopbackVolume, volume);
}
void SetCaptureVolume(int volume) {
    Post(AV::SetCaptureVolume, volume);
}
// AV's name for this is MuteLocalBackground, so look for that one when following the call.
bool MuteAux(bool mute) {
    return Post(AV::MuteLocalBackground, mute);
}
// The rectangle is given by its edges and not by a size: left 10, top 20, right 110, bottom 70 is
// 100 wide and 50 high.
void SetPublishWaterMarkRect(int left, int top, int right, int bottom, PublishChannelIndex index) {
    Post(AV::SetPublishWaterMarkRect, left, top, right, bottom, index);
}
void SetPreviewWaterMarkRect(int left, int top, int right, int bottom, PublishChannelIndex index) {
    Post(AV::SetPreviewWaterMarkRect, left, top, right, bottom, index);
}
void SetVideoEncoderRateControlConfig(int strategy, int crf, PublishChannelIndex index) {
    Post(AV::SetVideoEncoderRateControlConfig, strategy, crf, index);
}
void SetMediaSideFlags(bool start, bool onlyAudioPublish, PublishChannelIndex index) {
    Post(AV::SetMediaSideFlags, start, onlyAudioPublish, index);
}
void EnableCheckPoc(bool enable) {
    Post(AV::EnableCheckPoc, enable);
}
void SetCapturePipelineScaleMode(VumoCapturePipelineScaleMode mode) {
    Post(AV::SetCapturePipelineScaleMode, mode);
}
void SetLatencyMode(VumoAVAPILatencyMode mode) {
    Post(AV::SetLatencyMode, mode);
}
void SetAudioChannelCount(int count) {
    Post(AV::SetAudioChannelCount, count);
}
void SetAuxVolume(int volume) {
    Post(AV::SetAuxVolume, volume);
}
void EnableDTX(bool enable) {
    Post(AV::EnableDTX, enable);
}
void EnableTrafficControl(int properties, bool enable) {
    Post(AV::EnableTrafficControl, properties, enable);
}
bool EnableNoiseSuppress(bool enable) {
    return Post(AV::EnableNoiseSuppress, enable);
}
bool EnablePreviewMirror(bool enable, PublishChannelIndex index) {
    return Post(AV::EnablePreviewMirror, enable, index);
}

// --- At once ---

void SetAudioDeviceMode(VumoAVAPIAudioDeviceMode mode) {
    AV::SetAudioDeviceMode(mode);
}
// The value is needed as the answer of this very call, so it can't go through Post, which throws
// AV's result away. The other queries of this section are direct for the same reason.
float GetCaptureSoundLevel() {
    return AV::GetCaptureSoundLevel();
}
// The list comes back as a pointer and its length through count. It belongs to AV's allocator:
// give it back with FreeDeviceList, not with delete or free. The same goes for GetVideoDeviceList.
DeviceInfo* GetAudioDeviceList(AudioDeviceType type, int& count) {
    return AV::GetAudioDeviceList(type, count);
}
bool SetAudioDevice(AudioDeviceType type, const char* id) {
    return AV::SetAudioDevice(type, id);
}
DeviceInfo* GetVideoDeviceList(int& count) {
    return AV::GetVideoDeviceList(count);
}
void FreeDeviceList(DeviceInfo* list) {
    AV::FreeDeviceList(list);
}
bool SetVideoDevice(const char* id, PublishChannelIndex index) {
    return AV::SetVideoDevice(id, index);
}
// A plain function pointer has no room for an object of the caller's, so the function must find
// its state by itself. The cast for the log is a reinterpret_cast because static_cast can't turn a
// function pointer into a void pointer.
void SetAudioPrep(void (*prep)(const short*, int, int, short*)) {
    TV_LOG(ESYSLOG_NOTICE, "[SetAudioPrep] %p", reinterpret_cast<void*>(prep));
    AV::SetAudioPrep(prep);
}
// Called directly, so the inputs can be handed on without a copy. This is AV's mixing of streams;
// UpdateInputStreamConfig is the one that serves mixed records.
bool UpdateMixInputStreams(AV::VumoMixStreamConfig* inputs, int count) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateMixInputStreams] size: %d", count);
    return AV::UpdateMixStreamConfig(inputs, count);
}
bool SetVideoCodecId(VumoVideoCodecAvc id, PublishChannelIndex index) {
    TV_LOG(ESYSLOG_NOTICE, "[SetVideoCodecId] codecId: %d", id);
    return AV::SetVideoCodecId(id, index);
}

// --- Without effect ---

bool RequireHardwareDecoder(bool) {
    // The functions from here on leave their arguments unnamed and keep nothing of them. False
    // tells the caller that the request has no effect.
    return false;
}
bool RequireHardwareEncoder(bool) {
    return false;
}
bool EnableBeautifying(int, PublishChannelIndex) {
    return false;
}
bool SetPolishStep(float, PublishChannelIndex) {
    return false;
}
bool SetPolishFactor(float, PublishChannelIndex) {
    return false;
}
bool SetWhitenFactor(float, PublishChannelIndex) {
    return false;
}
bool SetSharpenFactor(float, PublishChannelIndex) {
    return false;
}
bool SetFilter(int, PublishChannelIndex) {
    return false;
}

}  // namespace VUMO::TIVORA
