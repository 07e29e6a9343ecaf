// The exported functions of set-up, callbacks, plays and records. They log
// their call and hand it to the implementation object.

#include "av/live/av_api_impl.h"
#include "facade/tivora_impl.h"
#include "tivora/av.h"
#include "tivora/room.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVAPI";
constexpr unsigned long long kDefaultLogSize = 0x500000;

// Hands out the one implementation object that the exported functions below share. Some of them
// call it as a bare statement and drop the reference: they then talk to AV or ROOM directly, but
// only after VumoTivoraImpl::Get() has run.
VumoTivoraImpl& Impl() {
    return VumoTivoraImpl::Get();
}

}  // namespace

// --- Set-up ---

bool InitSDK(unsigned int appID, unsigned char* sign, int signSize) {
    TV_LOG(ESYSLOG_NOTICE, "[InitSDK] appid: %u, sign size: %d", appID, signSize);
    return Impl().InitSDK(appID, sign, signSize);
}

// The form for callers without a signature: it passes a null pointer with size 0, and the log line
// of the other overload serves for both.
bool InitSDK(unsigned int appID) {
    return InitSDK(appID, nullptr, 0);
}

bool UnInitSDK() {
    TV_LOG(ESYSLOG_NOTICE, "[UnInitSDK]");
    return Impl().UnInitSDK();
}

bool SetUser(const char* userID, const char* userName) {
    TV_LOG(ESYSLOG_NOTICE, "[SetUser] userID: %s, userName: %s", Shown(userID), Shown(userName));
    return Impl().SetUser(userID, userName);
}

// The application gets a bare pointer, so the text has to outlive the call. It is kept per thread:
// the pointer holds until the same thread asks again or ends, and a call on another thread doesn't
// disturb it. An empty ID is answered with null, so callers must test the result before they read
// it.
const char* GetUserID() {
    static thread_local std::string userID;
    userID = Impl().GetUserID();
    return userID.empty() ? nullptr : userID.c_str();
}

// The size defaults to 0x500000, which is 5 * 1024 * 1024 = 5242880.
bool SetLogDir(const char* folder) {
    return SetLogDirAndSize(folder, kDefaultLogSize);
}

bool SetLogDirAndSize(const char* folder, unsigned long long size) {
    return Impl().SetLogDirAndSize(folder, size);
}

// Runs on the caller's thread and not through the main task, so the setting has reached AV when
// the call returns.
void SetVerbose(bool verbose) {
    TV_LOG(ESYSLOG_NOTICE, "[SetVerbose] %d", verbose);
    Impl();
    AV::SetVerbose(verbose);
}

bool UploadLog() {
    TV_LOG(ESYSLOG_NOTICE, "[UploadLog]");
    Impl();
    return AV::UploadLog();
}

// Goes straight to AV without Impl(), so asking for the version doesn't need the implementation
// object.
const char* GetSDKVersion() {
    return AV::GetSDKVersion();
}
const char* GetSDKVersion2() {
    return AV::GetSDKVersion2();
}

// The text is copied because the task may run on "mt" after this call has returned, when the
// caller's buffer may be gone. Null becomes an empty string, since a std::string can't be built
// from a null pointer; AV then still gets a call, with empty text.
void SetConfig(const char* config) {
    Impl().GetMain().Post(
        [config = std::string(config ? config : "")] { AV::SetConfig(config.c_str()); });
}

// A size of 1000 is sent as the text "muxer_write_limit=1000". The temporary string lives to the
// end of the statement, and SetConfig has made its own copy by then.
void SetMuxerCacheSize(int size) {
    SetConfig(("muxer_write_limit=" + std::to_string(size)).c_str());
}

// AV and ROOM each keep this switch, so both must be told, or media and room would work in
// different environments. The same holds for SetUseAlphaEnv.
void SetUseTestEnv(bool test) {
    TV_LOG(ESYSLOG_NOTICE, "[SetUseTestEnv] %d", test);
    Impl();
    AV::SetUseTestEnv(test);
    ROOM::SetUseTestEnv(test);
}

void SetUseAlphaEnv(bool alpha) {
    TV_LOG(ESYSLOG_NOTICE, "[SetUseAlphaEnv] %d", alpha);
    Impl();
    AV::SetUseAlphaEnv(alpha);
    ROOM::SetUseAlphaEnv(alpha);
}

// The answer is true whatever the type; a value that isn't known is not reported here.
bool SetBusinessType(int type) {
    TV_LOG(ESYSLOG_NOTICE, "[SetBusinessType] %d", type);
    Impl().SetBusinessType(type);
    return true;
}

bool SetUseChatRoom(bool use) {
    TV_LOG(ESYSLOG_NOTICE, "[SetUseChatRoom] %d", use);
    Impl().GetChatRoom().SetUsed(use);
    return true;
}

void SetPlatformInfo(const char* info) {
    TV_LOG(ESYSLOG_NOTICE, "[SetPlatformInfo] %s", Shown(info));
    Impl();
    AV::SetPlatformInfo(info);
}

bool InitPlatform(void* jvm, void* context) {
    Impl();
    return AV::InitPlatform(jvm, context);
}

// Only logs the type. False tells the caller that nothing was set.
bool SetNetType(int type) {
    TV_LOG(ESYSLOG_NOTICE, "[SetNetType] %d, ignore", type);
    return false;
}

// --- Callbacks ---

#define SETTER(function, interface)                                                 \
    bool function(interface* callback) {                                            \
        TV_LOG(ESYSLOG_NOTICE, "[" #function "] %p", static_cast<void*>(callback)); \
        return Impl().SetCallback(callback);                                        \
    }
// The interface type given to the macro decides which SetCallback of the implementation is called,
// so a new callback needs a matching one there. The name goes into the log through #function, and
// the cast is there because %p expects a void pointer.
SETTER(SetCallback, ICallback)
SETTER(SetLivePlayerCallback, ILivePlayerCallback)
SETTER(SetLivePublisherCallback, ILivePublisherCallback)
SETTER(SetIMCallback, IIMCallback)
SETTER(SetRelayCallback, IRelayCallback)
SETTER(SetExternalRenderCallback, IVumoVideoRenderCallback)
SETTER(SetAVEngineCallback, IAVEngineCallback)
SETTER(SetReliableMessageCallback, IReliableMessageCallback)
#undef SETTER

bool SetChatRoomCallback(IChatRoomCallback* callback) {
    return Impl().SetChatRoomCallback(callback);
}

bool SetMediaSideCallback(IMediaSideCallback* callback) {
    TV_LOG(ESYSLOG_NOTICE, "[SetMediaSideCallback] %p", static_cast<void*>(callback));
    return Impl().SetMediaSideCallback(callback);
}

// For callbacks that AV itself takes. The AV function of the same name is passed along with the
// callback, which leaves it to the implementation to make the registration. The outer result(...)
// converts the answer: for bool it is kept, for void it is dropped, and returning a void
// expression from a void function is allowed.
#define AV_SETTER(result, function, interface)                                      \
    result function(AV::interface* callback) {                                      \
        TV_LOG(ESYSLOG_NOTICE, "[" #function "] %p", static_cast<void*>(callback)); \
        return result(Impl().SetCallback(AV::function, callback));                  \
    }
AV_SETTER(void, SetLiveEventCallback, IVumoLiveEventCallback)
AV_SETTER(bool, SetAudioRecordCallback, IVumoAudioRecordCallback)
AV_SETTER(void, SetDeviceStateCallback, IVumoDeviceStateCallback)
#undef AV_SETTER

// --- Records ---

int GetMaxRecordCount() {
    // A record is counted against the play channels, so their number is the limit.
    Impl();
    return AV::GetMaxPlayChannelCount();
}

bool StartRecordSingleStream(const char* streamID, const char* path, MuxerStreamType type,
                             int fragmentSeconds, VumoRecordSingleStreamConfig* config) {
    TV_LOG(ESYSLOG_NOTICE,
           "[StartRecordSingleStream] stream: %s, path: %s, muxer stream type: %u, "
           "nFragmentSeconds: %d",
           ShownStream(streamID).c_str(), Shown(path), type, fragmentSeconds);
    return Impl().GetRecords().Start(streamID, path, type, fragmentSeconds, config);
}

bool StopRecordSingleStream(const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "[StopRecordSingleStream] stream: %s", ShownStream(streamID).c_str());
    return Impl().GetRecords().Stop(streamID);
}

bool GetRecordStatus(const char* streamID, VumoRecordStatus& status) {
    TV_LOG(ESYSLOG_NOTICE, "[GetRecordStatus] streamID %s", ShownStream(streamID).c_str());
    return Impl().GetRecords().GetStatus(streamID, status);
}

unsigned int GetRecordLastMediaSideTime(const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "[GetRecordLastMediaSideTime] streamID %s",
           ShownStream(streamID).c_str());
    return Impl().GetRecords().GetLastMediaSideTime(streamID);
}

// Returns before the setting is made. The AV object is looked up inside the task, on "mt", and not
// on the caller's thread.
void SetMuxerOutType(MuxerOutType type) {
    TV_LOG(ESYSLOG_NOTICE, "[SetMuxerOutType] type: %d", type);
    Impl().GetMain().Post([type] { AV::GetAVApiImpl()->Records().SetMuxerOutType(type); });
}

void EnableSingleAndMixRecordMode(bool enable) {
    TV_LOG(ESYSLOG_NOTICE, "[EnableSingleAndMixRecordMode] enable: %d", enable);
    Impl().GetMain().Post(
        [enable] { AV::GetAVApiImpl()->Records().EnableSingleAndMixRecordMode(enable); });
}

// --- Plays ---

const char* const kVumoVideoDataMainPublishingStream = "";
const char* const kVumoVideoDataAuxPublishingStream = " ";

// Wraps the parameters in an info object so that both ways of starting a play end in the same
// Plays::Start. Null parameters become empty text. The info is a local that ends with this call,
// so Start has to take what it needs before it returns.
bool StartPlayingStream(const char* streamID, void* view, const char* params) {
    TV_LOG(ESYSLOG_NOTICE, "[StartPlayingStream] stream: %s, param: %s",
           ShownStream(streamID).c_str(), Hidden(params));
    VumoStreamExtraPlayInfo info{.params = params ? params : ""};
    return Impl().GetPlays().Start(streamID, view, &info);
}

// The caller's info is handed on as it came, null included, and its contents stay out of the log
// line.
bool StartPlayingStream2(const char* streamID, void* view, VumoStreamExtraPlayInfo* info) {
    TV_LOG(ESYSLOG_NOTICE, "[StartPlayingStream2] stream: %s", ShownStream(streamID).c_str());
    return Impl().GetPlays().Start(streamID, view, info);
}

bool StopPlayingStream(const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "[StopPlayingStream] stream: %s", ShownStream(streamID).c_str());
    return Impl().GetPlays().Stop(streamID);
}

// The view comes first and the stream second, the reverse of StartPlayingStream.
bool UpdatePlayView(void* view, const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdatePlayView] view: %p, stream: %s", view,
           ShownStream(streamID).c_str());
    return Impl().GetPlays().UpdateView(view, streamID);
}

bool SetPlayVolume(int volume, const char* streamID) {
    TV_LOG(ESYSLOG_NOTICE, "[SetPlayVolume], volume: %d, streamID: %s", volume,
           ShownStream(streamID).c_str());
    return Impl().GetPlays().SetVolume(volume, streamID);
}

// Answers 0 for each stream without looking at the argument.
float GetSoundLevel(const char*) {
    return 0;
}

// The application names a play by its stream, AV by a channel number. WithChannel goes from one to
// the other and gives the number to the lambda; the text is the name of the calling function. The
// mode is captured by value, so the lambda doesn't depend on this call's variables. The result is
// WithChannel's, as AV's own answer isn't passed back.
bool SetViewMode(VumoVideoViewMode mode, const char* streamID) {
    return Impl().GetPlays().WithChannel(
        "SetViewMode", streamID, [mode](int channel) { AV::SetViewMode(mode, unsigned(channel)); });
}

bool SetViewRotation(int rotation, const char* streamID) {
    return Impl().GetPlays().WithChannel("SetViewRotation", streamID, [rotation](int channel) {
        AV::SetViewRotation(rotation, channel);
    });
}

// Works on the channel of a play and takes no path. TakeStreamSnapshot is the one that writes a
// picture to a file.
bool TakeSnapshot(const char* streamID) {
    return Impl().GetPlays().WithChannel("TakeSnapshot", streamID,
                                         [](int channel) { AV::TakeSnapshotRender(channel); });
}

bool ActivateAudioPlayStream(const char* streamID, bool active) {
    TV_LOG(ESYSLOG_NOTICE, "[ActivateAudioPlayStream] stream: %s, active: %d",
           ShownStream(streamID).c_str(), active);
    return Impl().GetPlays().SwitchAudio(streamID, active);
}

// The layer matters to the video switch only, which is why the audio counterpart has no such
// argument.
bool ActivateVideoPlayStream(const char* streamID, bool active, AV::VideoStreamLayer layer) {
    TV_LOG(ESYSLOG_NOTICE, "[ActivateVideoPlayStream] stream: %s, active: %d, videoLayer: %d",
           ShownStream(streamID).c_str(), active, layer);
    return Impl().GetPlays().SwitchVideo(streamID, active, layer);
}

void EnableExternalRender(bool enable) {
    Impl();
    AV::SetExternalRender(enable, 1);
}

// The three values are captured by copy and applied together in one task, so the switch never
// reaches AV without its sample rate and channel count.
void EnableExternalAudioData(bool enable, int sampleRate, int channels) {
    TV_LOG(ESYSLOG_NOTICE, "[EnableExternalAudioData] %d", enable);
    Impl().GetMain().Post(
        [=] { AV::GetAVApiImpl()->Media().EnableExternalAudioData(enable, sampleRate, channels); });
}

}  // namespace VUMO::TIVORA
