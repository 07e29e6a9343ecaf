// The library's top-level interface, and the one header to include: log a user into a room, learn
// its streams, play and record them.
//
// Usual order: SetLogDir, SetCallback, SetUser, InitSDK, LoginRoom; StartRecordSingleStream for
// each stream that OnStreamUpdate names; LogoutRoom, UnInitSDK. After fork() the child must not use
// the library.
//
// Any thread may call, also from inside callbacks. Arguments are copied. The work runs on one task
// thread in the order of the calls: true says that a request was accepted, its outcome comes by the
// callbacks of tivora/tivora_callbacks.h. A null stream ID, room ID or path is refused with false;
// the log tells why. Functions that "wait" return when the task thread has done their work: never
// hold a lock meanwhile that one of your callbacks takes.
#pragma once

#include "tivora/av_callbacks.h"
#include "tivora/av_control_types.h"
#include "tivora/export.h"
#include "tivora/stream_extra_info.h"
#include "tivora/tivora_callbacks.h"
#include "tivora/tivora_types.h"

namespace VUMO::TIVORA {

using VUMO::AV::AudioDeviceType;
using VUMO::AV::DeviceInfo;
using VUMO::AV::PublishChannelIndex;
using VUMO::AV::VumoAVAPIAudioDeviceMode;
using VUMO::AV::VumoAVAPILatencyMode;
using VUMO::AV::VumoCapturePipelineScaleMode;
using VUMO::AV::VumoVideoCodecAvc;
using VUMO::AV::VumoVideoViewMode;
using VUMO::ROOM::VumoMessageCategory;
using VUMO::ROOM::VumoMessagePriority;
using VUMO::ROOM::VumoMessageType;
using VUMO::ROOM::VumoRelayType;
using VUMO::ROOM::VumoUser;

// --- Set-up ---

// `sign` is the signature that the service issued for the application. Always true: the outcome
// comes by OnInitSDK, except for an application ID of 0, which only the log tells of. Ignored while
// the SDK is initialised.
TIVORA_API bool InitSDK(unsigned int appID, unsigned char* sign, int signSize);
TIVORA_API bool InitSDK(unsigned int appID);
// Ends all records and waits. No callback comes afterwards, so that plays and records that are
// asked for inside its last ones are refused with false. Inside a callback it returns at once, and
// the rest ends behind it. Call LogoutRoom first: otherwise the service lists the user until it
// misses him. Here such a logout gets up to 2 s to be sent; inside a callback there is no time for
// it.
TIVORA_API bool UnInitSDK();
// For the next login. False, and the former user stays, for a user ID with a blank or of more than
// 63 bytes, or a name of more than 255. True for an empty ID or name, but LoginRoom then makes up a
// user, as it does without any.
TIVORA_API bool SetUser(const char* userID, const char* userName);
TIVORA_API const char* GetUserID();  // null: none yet. Valid until the thread asks again.

// Call one of these before everything else: until then nothing is logged.
// Three log files take turns in the folder, each up to `size` bytes (5 to 100 MiB). They are
// scrambled: the sources' scripts/read-log prints them. Each process needs a folder of its own.
TIVORA_API bool SetLogDir(const char* folder);
TIVORA_API bool SetLogDirAndSize(const char* folder, unsigned long long size);
// Tells the developer on the console. FFmpeg's libraries, which read media, may write to stderr
// too: av_log_set_level() sets how much.
TIVORA_API void SetVerbose(bool verbose);
// Sends the log files to the service, with all that was logged before. After InitSDK; only the log
// tells how it went.
TIVORA_API bool UploadLog();
TIVORA_API const char* GetSDKVersion();
TIVORA_API const char* GetSDKVersion2();  // the media engine's

// "key=value". Before InitSDK, "init_domain_name=host:port" names another service. Its
// configuration is asked for over HTTPS first. Once that was answered, it isn't taken in the clear
// any more: should the service give HTTPS up, delete "host:port_https.db" in the log folder.
// "play_loop_retry=true" has records wait for a media server that is away, until they are stopped:
// also those of streams that have left the room. Without it they end with kRecordPlayFailed once
// every address has failed, which takes seconds.
TIVORA_API void SetConfig(const char* config);
TIVORA_API void SetMuxerCacheSize(int size);  // bytes collected before a write: 65408 to 1048576
TIVORA_API void SetUseTestEnv(bool test);
TIVORA_API void SetUseAlphaEnv(bool alpha);
TIVORA_API bool SetBusinessType(int type);  // 2: real-time service. For the next InitSDK.
TIVORA_API bool SetUseChatRoom(bool use);   // for the next InitSDK
TIVORA_API void SetPlatformInfo(const char* info);
TIVORA_API bool InitPlatform(void* jvm, void* context);
TIVORA_API bool SetNetType(int type);  // false: the library sees the network itself

// --- Callbacks. Null takes one back. These wait, also for a call of the former callback that still
// runs on another thread: afterwards it may be destroyed. Inside a callback they don't. ---

TIVORA_API bool SetCallback(ICallback* callback);
TIVORA_API bool SetLivePlayerCallback(ILivePlayerCallback* callback);
TIVORA_API bool SetLivePublisherCallback(ILivePublisherCallback* callback);
TIVORA_API bool SetIMCallback(IIMCallback* callback);
TIVORA_API bool SetRelayCallback(IRelayCallback* callback);
TIVORA_API bool SetExternalRenderCallback(IVumoVideoRenderCallback* callback);
TIVORA_API bool SetChatRoomCallback(IChatRoomCallback* callback);  // false without SetUseChatRoom
TIVORA_API bool SetAVEngineCallback(IAVEngineCallback* callback);
TIVORA_API bool SetMediaSideCallback(IMediaSideCallback* callback);
TIVORA_API bool SetReliableMessageCallback(IReliableMessageCallback* callback);
// These take the place of the library's own receiver, which InitSDK sets: OnRecordEvent and
// OnPlayAudioData no longer come.
TIVORA_API void SetLiveEventCallback(VUMO::AV::IVumoLiveEventCallback* callback);
TIVORA_API bool SetAudioRecordCallback(VUMO::AV::IVumoAudioRecordCallback* callback);
TIVORA_API void SetDeviceStateCallback(VUMO::AV::IVumoDeviceStateCallback* callback);

// --- Room ---

// May a login create the room, and does OnUserUpdate report who comes and goes: it comes only after
// `userStateUpdate` was set here. Needs InitSDK; for the next login.
TIVORA_API void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate);
TIVORA_API void SetCustomToken(const char* token);
// One room at a time. The library stays in it through short breaks of the network.
TIVORA_API bool LoginRoom(const char* roomID);
// Ends all records and plays too.
TIVORA_API bool LogoutRoom();

// --- Records ---

TIVORA_API int GetMaxRecordCount();  // at a time
// Plays the stream if need be and records it: one that OnStreamUpdate has named, since others end
// at once. The path needs a folder, as in "./a.flv", which is made where it is missing, and
// replaces a file of that name: give each new record a new path. Its extension chooses the
// container: flv, mp4, mkv, ts, m3u8, mp3, aac. `fragmentSeconds` is the length of a segment, where
// the container has any. An mp4 without fragments (0) can't be read until its record has ended, and
// till then its index takes some 17 MB of memory an hour; with fragments it survives a crash.
// `config` may be null.
TIVORA_API bool StartRecordSingleStream(const char* streamID, const char* path,
                                        MuxerStreamType type, int fragmentSeconds,
                                        VumoRecordSingleStreamConfig* config);
TIVORA_API bool StopRecordSingleStream(const char* streamID);  // and its play
// Waits. False, and `status` stays as it is, when the stream has no record or is fed by the
// application. Null: the mixed record.
TIVORA_API bool GetRecordStatus(const char* streamID, VumoRecordStatus& status);
// Waits. The time in the record of the last data that came beside the media, in ms.
TIVORA_API unsigned int GetRecordLastMediaSideTime(const char* streamID);
TIVORA_API void SetMuxerOutType(MuxerOutType type);  // for records started afterwards

// --- The mixed record: one file of several streams, their pictures on one canvas, their sound in
// one track. There is one at a time. Its callbacks come without a stream; OnMixStreamRecordUpdate
// names the streams that are in it. ---

// Streams are decoded for it, up to 4096x2304 and 4 MB a picture. 4096x2160 in 4:2:0 of 8 or 10
// bits fits with the 5 reference pictures of its usual levels, and takes 310 to 400 MB of memory.
// 4K with many more of them, or with more than 3 in 4:2:2 of 10 bits, or in 4:4:4 of 10 bits, may
// lose pictures: the log tells of it. Single records decode no pictures, and take all of these.

// Usually streams are recorded either singly or mixed: a mixed record ends the others, and refuses
// new ones with kRecordMixRuns while it runs. On: both kinds run side by side. The single ones need
// a mixed record that was started first, or end with kRecordEngineNotRunning. While a mixed
// record runs, a change counts from the next one on.
TIVORA_API void EnableSingleAndMixRecordMode(bool enable);
// Ends all plays and other records first. `config` and what it points to may go after the call.
// Containers: flv, mp4, m3u8, ts, mp3, aac.
TIVORA_API bool StartRecordMixStream(VumoMixStreamRecordConfig* config);
// All inputs that there are from now on: new ones are played, the others leave the record. What is
// beyond GetMaxRecordCount() streams stays out, here as at the start. An input whose play has
// failed is out too, also with "play_loop_retry": this call brings it in again.
TIVORA_API bool UpdateInputStreamConfig(VumoStreamConfig* inputs, int count);
TIVORA_API bool UpdateImageWaterMarkConfig(VumoImageWaterMarkConfig* config);  // null: none
TIVORA_API bool StopRecordMixStream();  // and all plays and other records
// What comes during the pause is left out. Both wait. False: no mixed record runs.
TIVORA_API bool PauseRecordMixStream();
TIVORA_API bool ResumeRecordMixStream();
TIVORA_API bool SetFontFile(const char* path);  // labels and the time code need one

// --- Plays ---

// Views are accepted and ignored: a server shows nothing.
TIVORA_API bool StartPlayingStream(const char* streamID, void* view, const char* params);
// Empties `info`, which may be null.
TIVORA_API bool StartPlayingStream2(const char* streamID, void* view,
                                    VumoStreamExtraPlayInfo* info);
TIVORA_API bool StopPlayingStream(const char* streamID);
TIVORA_API bool UpdatePlayView(void* view, const char* streamID);
// 0 to 200, where 100 leaves the sound as it is. Changes the mixed record, not the single ones.
// Null or empty: all streams.
TIVORA_API bool SetPlayVolume(int volume, const char* streamID);
TIVORA_API float GetSoundLevel(const char* streamID);  // 0
TIVORA_API bool SetViewMode(VumoVideoViewMode mode, const char* streamID);
TIVORA_API bool SetViewRotation(int rotation, const char* streamID);
// What is received of the stream, also for its records: both hold until they are called again or
// the play ends. A record that begins while nothing else records the stream, singly or mixed, gets
// all that it asks for. Pictures that are off stay out of a record also when a snapshot is asked
// for, which then gets none.
TIVORA_API bool ActivateAudioPlayStream(const char* streamID, bool active);
TIVORA_API bool ActivateVideoPlayStream(const char* streamID, bool active,
                                        VUMO::AV::VideoStreamLayer layer);
TIVORA_API bool TakeSnapshot(const char* streamID);  // of a view: without effect
// How often the quality is reported.
TIVORA_API bool SetPlayQualityMonitorCycle(unsigned int cycleMs);     // 500 to 60000 take effect
TIVORA_API bool SetPublishQualityMonitorCycle(unsigned int cycleMs);  // 500 to 60000, else false
// The stream's next picture as a JPEG file; plays the stream if need be, for as long as that takes.
// OnStreamSnapshotFilePath tells what came of it, within 5 seconds. Waits. False: refused; one of a
// stream at a time, and none beside a mixed record that allows no single ones.
TIVORA_API bool TakeStreamSnapshot(const char* streamID, const char* path);
// The pictures and the sound of all streams that are mixed, to OnPlayVideoData and OnPlayAudioData.
// A rate or channel count of 0 leaves the stream's own.
TIVORA_API void EnableExternalRender(bool enable);
TIVORA_API void EnableExternalAudioData(bool enable, int sampleRate, int channels);

// The stream IDs under which published pictures come back.
TIVORA_API extern const char* const kVumoVideoDataMainPublishingStream;  // ""
TIVORA_API extern const char* const kVumoVideoDataAuxPublishingStream;   // " "

// --- Room messages. An int result is the number that the answer carries, -1 when the request was
// refused: the log tells why. Every other one is answered by IIMCallback, IReliableMessageCallback
// or IRelayCallback while the login lasts; see VumoRoomError for what can go wrong. Requests travel
// side by side: where the order of two messages matters, wait for the first one's answer. Types and
// categories are numbers that the service and the application agree on, as in VumoMessageType(1).
// Texts are UTF-8.
//
// A request that failed on its way may have reached the service all the same: sent once more, the
// others may hear it twice. Each kind of request may go out about 30 times a minute, what is beyond
// is answered with kRoomTooManyRequests. While the connection on which the service pushes is made
// anew, all are answered with kRoomNotLoggedIn. ---

// Contents have at most 512 bytes. One message in 500 ms; the others are refused.
TIVORA_API int SendRoomMessage(VumoMessageType type, VumoMessageCategory category,
                               VumoMessagePriority priority, const char* content);
TIVORA_API int SendRoomMessageEx(VumoMessageType type, VumoMessageCategory category,
                                 const char* content);
// `messageID` is where to begin, 0 at either end.
TIVORA_API bool GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID,
                               int count);
// Each member needs a user ID and a name. The user himself is one without being listed.
TIVORA_API int CreateConversation(const char* name, VumoUser* members, unsigned int count);
TIVORA_API bool GetConversationInfo(const char* conversationID);
// Members whose connection for pushes is down or refused miss it for good.
TIVORA_API int SendConversationMessage(const char* conversationID, VumoMessageType type,
                                       const char* content);
// For rooms with many users: messages of a few seconds are sent together. A member whose connection
// is down misses them; he gets the room messages of that time later.
TIVORA_API int SendBigRoomMessage(VumoMessageType type, VumoMessageCategory category,
                                  const char* content);
// Only the newest message of a type counts: who missed it gets it later. At most 128 bytes of type
// and 10240 of data.
TIVORA_API int SendReliableMessage(const char* type, const char* data);
TIVORA_API int GetReliableMessage(const char* type, unsigned int localSeq);
// To the service itself, which answers.
TIVORA_API int Relay(VumoRelayType type, const char* data);
// The application has no callback for commands, sent or received: only the log tells of them.
TIVORA_API int SendCustomCommand(VumoUser* members, unsigned int count, const char* content);

// --- Chat room, a second room for group chats and video talk. It exists when SetUseChatRoom came
// before InitSDK; else its functions refuse. None of them brings it into a room, so that its
// requests are answered with VUMO::ROOM::kRoomNotLoggedIn by IChatRoomCallback. ---

TIVORA_API bool LoginChatRoom();   // true, without effect
TIVORA_API bool LogoutChatRoom();  // true, without effect
TIVORA_API int SendBroadMessage(VumoMessageType type, VumoMessageCategory category,
                                VumoMessagePriority priority, const char* content);
TIVORA_API int CreateGroupChat(const char* name, VumoUser* members, unsigned int count);
TIVORA_API bool GetGroupChatInfo(const char* groupID);
TIVORA_API int SendGroupChatMessage(const char* groupID, VumoMessageType type, const char* content);
TIVORA_API int RequestVideoTalk(VumoUser* members, unsigned int count, const char* content);
TIVORA_API bool CancelVideoTalk(int requestSeq);
TIVORA_API bool RespondVideoTalk(int respondSeq, bool accept);

// --- Publishing, for a logged-in user. The engine can't send yet: a publish finds its servers and
// then waits until it is stopped. OnPublishStateUpdate would tell that it has begun, and tells of
// failures. A stream ID has no blank. ---

TIVORA_API bool SetPreviewView(void* view, PublishChannelIndex index);
TIVORA_API bool StartPreview(PublishChannelIndex index);
TIVORA_API bool StopPreview(PublishChannelIndex index);
TIVORA_API bool SetPublishStreamExtraInfo(const char* info, PublishChannelIndex index);
TIVORA_API void SetCustomPublishTarget(const char* url, PublishChannelIndex index);
TIVORA_API bool StartPublishing(const char* title, const char* streamID, int flag,
                                const char* params);
TIVORA_API bool StartPublishing2(const char* title, const char* streamID, int flag,
                                 const char* params, PublishChannelIndex index);
TIVORA_API bool StopPublishing(int flag, const char* msg, PublishChannelIndex index);
TIVORA_API bool SetMixStreamConfig(const char* mixStreamID, int width, int height);
TIVORA_API bool UpdateMixInputStreams(VUMO::AV::VumoMixStreamConfig* inputs, int count);
TIVORA_API bool SetVideoCodecId(VumoVideoCodecAvc id, PublishChannelIndex index);

// --- Join-live: users ask the anchor, or invite each other, to join the live show. The signals
// only tell: nothing is published by them. An int result is the signal's number, -1 without a user
// ID. ---

TIVORA_API int RequestJoinLive();                               // its answer is only logged
TIVORA_API bool RespondJoinLiveReq(int seq, int result);        // 0 accepts
TIVORA_API int InviteJoinLive(const char* userID);              // OnInviteJoinLiveResponse answers
TIVORA_API bool RespondInviteJoinLiveReq(int seq, int result);  // `seq` stands only in the log
TIVORA_API int EndJoinLive(const char* userID);                 // OnEndJoinLive: it was sent

// --- Settings of publishing and devices. A server has no devices: most of these only answer. ---

TIVORA_API bool EnableSpeaker(bool enable);
TIVORA_API bool setBuiltInSpeakerOn(bool on);
TIVORA_API bool EnableAudioRecord(bool enable, int sampleRate);
TIVORA_API bool EnableSelectedAudioRecord(unsigned int mask, int sampleRate, int channels);
TIVORA_API bool SetVideoBitrate(int bitrate, PublishChannelIndex index);
TIVORA_API bool SetVideoFPS(int fps, PublishChannelIndex index);
TIVORA_API bool SetVideoEncodeResolution(int width, int height, PublishChannelIndex index);
TIVORA_API bool SetVideoCaptureResolution(int width, int height, PublishChannelIndex index);
TIVORA_API bool SetPreviewViewMode(VumoVideoViewMode mode, PublishChannelIndex index);
TIVORA_API bool SetPreviewRotation(int rotation, PublishChannelIndex index);
TIVORA_API bool EnableMic(bool enable);
TIVORA_API bool EnableAEC(bool enable);
TIVORA_API bool SetAudioBitrate(int bitrate);
TIVORA_API bool EnableAGC(bool enable);
TIVORA_API bool EnableCamera(bool enable, PublishChannelIndex index);
TIVORA_API bool TakeSnapshotPreview(PublishChannelIndex index);
TIVORA_API bool EnableLoopback(bool enable);
TIVORA_API void SetLoopbackVolume(int volume);
TIVORA_API void SetCaptureVolume(int volume);
TIVORA_API bool MuteAux(bool mute);
TIVORA_API void SetWaterMarkImagePath(const char* path, PublishChannelIndex index);
TIVORA_API void SetPublishWaterMarkRect(int left, int top, int right, int bottom,
                                        PublishChannelIndex index);
TIVORA_API void SetPreviewWaterMarkRect(int left, int top, int right, int bottom,
                                        PublishChannelIndex index);
TIVORA_API void SetVideoEncoderRateControlConfig(int strategy, int crf, PublishChannelIndex index);
TIVORA_API void SetMediaSideFlags(bool start, bool onlyAudioPublish, PublishChannelIndex index);
TIVORA_API void SendMediaSideInfo(const unsigned char* data, int length, bool packed,
                                  PublishChannelIndex index);
TIVORA_API void EnableCheckPoc(bool enable);
TIVORA_API void SetCapturePipelineScaleMode(VumoCapturePipelineScaleMode mode);
TIVORA_API void SetLatencyMode(VumoAVAPILatencyMode mode);
TIVORA_API void SetAudioChannelCount(int count);
TIVORA_API void SetAuxVolume(int volume);
TIVORA_API void EnableDTX(bool enable);
TIVORA_API void EnableTrafficControl(int properties, bool enable);
TIVORA_API bool EnableNoiseSuppress(bool enable);
TIVORA_API bool EnablePreviewMirror(bool enable, PublishChannelIndex index);
TIVORA_API void SetAudioDeviceMode(VumoAVAPIAudioDeviceMode mode);
TIVORA_API float GetCaptureSoundLevel();
TIVORA_API DeviceInfo* GetAudioDeviceList(AudioDeviceType type, int& count);
TIVORA_API bool SetAudioDevice(AudioDeviceType type, const char* id);
TIVORA_API DeviceInfo* GetVideoDeviceList(int& count);
TIVORA_API void FreeDeviceList(DeviceInfo* list);
TIVORA_API bool SetVideoDevice(const char* id, PublishChannelIndex index);
TIVORA_API void SetAudioPrep(void (*prep)(const short*, int, int, short*));

// False, without effect.
TIVORA_API bool RequireHardwareDecoder(bool require);
TIVORA_API bool RequireHardwareEncoder(bool require);
TIVORA_API bool EnableBeautifying(int features, PublishChannelIndex index);
TIVORA_API bool SetPolishStep(float step, PublishChannelIndex index);
TIVORA_API bool SetPolishFactor(float factor, PublishChannelIndex index);
TIVORA_API bool SetWhitenFactor(float factor, PublishChannelIndex index);
TIVORA_API bool SetSharpenFactor(float factor, PublishChannelIndex index);
TIVORA_API bool SetFilter(int filter, PublishChannelIndex index);

}  // namespace VUMO::TIVORA
