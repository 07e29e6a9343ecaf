// The exported functions for devices, views, preview and capture. A server has none of these: the
// functions log their call and answer what lets a program written for other platforms go on.

#include "av/live/live_log.h"
#include "base/names.h"
#include "tivora/av.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "API";

// Accepts exactly 0, 90, 180 and 270. The lower bound is needed because -90 % 90 is 0 in C++ too,
// and 360 passes the remainder test but not the upper bound.
bool IsRightAngle(int rotation) {
    return rotation >= 0 && rotation < 360 && rotation % 90 == 0;
}

}  // namespace

// Logs the call and leaves the calling function with the answer. It has to be a macro: __func__
// then names the function that uses it, and the return ends that function. The do-while makes it
// one statement that takes a semicolon. The log line is written before the answer is evaluated, so
// a refused value is logged too. An empty first argument leaves a bare return, for the void
// functions.
#define NO_DEVICE(answer, ...)               \
    do {                                     \
        TV_LOG(ESYSLOG_NOTICE, __VA_ARGS__); \
        return answer;                       \
    } while (false)

// This function and the next three answer true without a log line.
bool SetView(void*, unsigned int) {
    return true;
}
bool EnableAux(bool) {
    return true;
}
bool EnableAudioRecord(bool, int) {
    return true;
}
bool EnableSelectedAudioRecord(unsigned int, int, int) {
    return true;
}

// The view is printed as an address and not kept, so nothing here depends on how long it lives.
bool SetPreviewView(void* view, PublishChannelIndex) {
    NO_DEVICE(true, "%s, view: %p", __func__, view);
}
bool SetViewMode(VumoVideoViewMode mode, unsigned int channel) {
    NO_DEVICE(true, "%s, mode: %d, channel: %u", __func__, mode, channel);
}
bool SetPreviewViewMode(VumoVideoViewMode mode, PublishChannelIndex) {
    NO_DEVICE(true, "%s, mode: %d", __func__, mode);
}
bool SetAppOrientation(int orientation, PublishChannelIndex) {
    NO_DEVICE(true, "%s, %d", __func__, orientation);
}
// True says that the call was taken, not that the size is in use: nothing is stored that a later
// call could read back.
bool SetVideoResolution(int width, int height, PublishChannelIndex) {
    NO_DEVICE(true, "%s, width: %d, height: %d", __func__, width, height);
}
bool SetVideoEncodeResolution(int width, int height, PublishChannelIndex) {
    NO_DEVICE(true, "%s, width: %d, height: %d", __func__, width, height);
}
bool SetVideoCaptureResolution(int width, int height, PublishChannelIndex) {
    NO_DEVICE(true, "%s, width: %d, height: %d", __func__, width, height);
}
bool SetFrontCam(bool front, PublishChannelIndex) {
    NO_DEVICE(true, "%s, front: %d", __func__, front);
}
// A null ID is logged as an empty string, since %s must not be given a null pointer.
bool SetVideoDevice(const char* id, PublishChannelIndex) {
    NO_DEVICE(true, "%s, ID: %s", __func__, id ? id : "");
}
bool EnableMic(bool enable) {
    NO_DEVICE(true, "%s, enable: %d", __func__, enable);
}
bool EnableCamera(bool enable, PublishChannelIndex) {
    NO_DEVICE(true, "%s, enable: %d", __func__, enable);
}
bool SetSpeakerPhoneOn(bool enable) {
    NO_DEVICE(true, "%s, enable: %d", __func__, enable);
}
bool EnableSpk(bool enable) {
    NO_DEVICE(true, "%s, enable: %d", __func__, enable);
}
bool EnableTorch(bool enable, PublishChannelIndex) {
    NO_DEVICE(true, "%s, enable: %d", __func__, enable);
}
bool EnableNoiseSuppress(bool enable) {
    NO_DEVICE(true, "[EnableNoiseSuppress] %s", BoolToString(enable));
}
bool EnableAGC(bool enable) {
    NO_DEVICE(true, "[EnableAGC] %s", BoolToString(enable));
}
bool EnableAEC(bool enable) {
    NO_DEVICE(true, "[EnableAEC] %s", BoolToString(enable));
}
bool EnableLoopback(bool enable) {
    NO_DEVICE(true, "[EnableLoopback], enable: %s", BoolToString(enable));
}
bool SetVideoCodecId(VumoVideoCodecAvc id, PublishChannelIndex) {
    NO_DEVICE(true, "[SetVideoCodecId], ID: %d", id);
}
bool TakeSnapshotPreview(PublishChannelIndex) {
    NO_DEVICE(true, "%s", __func__);
}
bool TakeSnapshotRender(int) {
    NO_DEVICE(true, "%s", __func__);
}
bool MuteLocalBackground(bool mute) {
    NO_DEVICE(true, "%s, mute: %d", __func__, mute);
}
bool RequireHardwareAccelerated(bool require) {
    NO_DEVICE(true, "[RequireHardwareAccelerated], require: %d", require);
}
bool EnablePreviewMirror(bool enable, PublishChannelIndex) {
    NO_DEVICE(true, "%s, %s", __func__, BoolToString(enable));
}
// The answer depends on the argument here and in the next three functions: 270 gives true, 45
// gives false. A caller with an unusable angle hears of it although nothing is rotated.
bool SetDisplayRotation(int rotation) {
    NO_DEVICE(IsRightAngle(rotation), "%s, rotation: %d", __func__, rotation);
}
bool SetViewRotation(int rotation, int) {
    NO_DEVICE(IsRightAngle(rotation), "%s, rotation: %d", __func__, rotation);
}
bool SetPreviewRotation(int rotation, PublishChannelIndex) {
    NO_DEVICE(IsRightAngle(rotation), "%s, rotation: %d", __func__, rotation);
}
bool SetCaptureRotation(int rotation, PublishChannelIndex) {
    NO_DEVICE(IsRightAngle(rotation), "%s, rotation: %d", __func__, rotation);
}
// The one bool function here with a fixed false: no device gets selected, and the caller is told
// so.
bool SetAudioDevice(AudioDeviceType type, const char* id) {
    NO_DEVICE(false, "%s, type: %d, ID: %s", __func__, type, id ? id : "");
}
// Null stands for "no devices". The count reference is not written, so the pointer is what tells
// the caller the result.
DeviceInfo* GetAudioDeviceList(AudioDeviceType type, int&) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::GetAudioDeviceList] deviceType %d", int(type));
    NO_DEVICE(nullptr, "%s, type: %d", __func__, type);
}
DeviceInfo* GetVideoDeviceList(int&) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::GetVideoDeviceList]");
    NO_DEVICE(nullptr, "%s", __func__);
}
// Both list functions answer null, so there is nothing to free and the pointer is ignored.
void FreeDeviceList(DeviceInfo*) {
    NO_DEVICE(, "%s", __func__);
}
void EnableCheckPoc(bool enable) {
    NO_DEVICE(, "%s, enalbe: %d", __func__, enable);
}
void SetMediaSideFlags(bool start, bool onlyAudioPublish, PublishChannelIndex) {
    NO_DEVICE(, "%s, bStart: %d, bOnlyAudioPublish:%d", __func__, start, onlyAudioPublish);
}
void SetAuxVolume(int volume) {
    NO_DEVICE(, "[SetAuxVolume], volume:%d", volume);
}
void EnableDTX(bool enable) {
    NO_DEVICE(, "[EnableDTX] %s", BoolToString(enable));
}
void EnableTrafficControl(int properties, bool enable) {
    NO_DEVICE(, "[EnableTrafficControl] properties %d, enable %s", properties,
              BoolToString(enable));
}
void SetLoopbackVolume(int volume) {
    NO_DEVICE(, "%s, volume: %d", __func__, volume);
}
void SetCaptureVolume(int volume) {
    NO_DEVICE(, "%s, volume: %d", __func__, volume);
}
// %p takes an object pointer, hence the cast of the function pointer. The callback is logged but
// not stored, so nothing here calls it.
void SetAudioPrep(void (*prep)(const short*, int, int, short*)) {
    NO_DEVICE(, "[SetAudioPrep], prep: %p", reinterpret_cast<void*>(prep));
}
void SetVideoEncoderRateControlConfig(int strategy, int crf, PublishChannelIndex) {
    NO_DEVICE(, "[SetVideoEncoderRateControlConfig] %d, %d", strategy, crf);
}
void SetPublishWaterMarkRect(int left, int top, int right, int bottom, PublishChannelIndex) {
    NO_DEVICE(, "[SetCaptureWaterMarkRect] left %d, top %d, right %d, bottom %d", left, top, right,
              bottom);
}
void SetPreviewWaterMarkRect(int left, int top, int right, int bottom, PublishChannelIndex) {
    NO_DEVICE(, "[SetPreviewWaterMarkRect] left %d, top %d, right %d, bottom %d", left, top, right,
              bottom);
}
// Written without the macro because a null path is passed over silently; %s is reached only with a
// real string.
void SetWaterMarkImagePath(const char* path, PublishChannelIndex) {
    if (path) TV_LOG(ESYSLOG_NOTICE, "[SetWaterMarkImagePath] %s", path);
}
void SetCapturePipelineScaleMode(VumoCapturePipelineScaleMode) {}
// The level is constant, so a program that polls it sees silence and not an error.
float GetCaptureSoundLevel() {
    return 0;
}
float GetRemoteSoundLevel(int) {
    return 0;
}

}  // namespace VUMO::AV
