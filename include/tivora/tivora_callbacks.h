// What the library tells the application. Implement the interfaces you want and register them with
// the setters of tivora/tivora.h; the library never owns them.
//
// Calls come on the library's main task thread, one at a time, unless a line says otherwise: return
// soon. Every function of the library may be called from inside. Texts and records are valid only
// during the call.
//
// Calls marked "engine thread" come while a media thread waits. Inside them, functions that wait
// for the main task thread refuse: they return false (0) and change nothing.
//
// The order of the virtual functions is the binary interface: append, never insert.
#pragma once

#include <cstdint>

#include "tivora/av_types.h"
#include "tivora/external_media.h"
#include "tivora/room_types.h"
#include "tivora/tivora_types.h"

namespace VUMO::TIVORA {

class ICallback {
public:
    virtual void OnInitSDK(int /*error*/) {}
    // The streams that the room already has follow by OnStreamUpdate. After an error log in again.
    // Where the service's initialisation data were missing, the login may yet succeed by itself:
    // then this comes a second time.
    virtual void OnLoginRoom(int /*error*/, const char* /*roomID*/) {}
    virtual void OnLogoutRoom(int /*error*/, const char* /*roomID*/) {}
    // The room is lost for good: log in again. Records go on as long as their media arrive. Nobody
    // tells of streams that leave until then: the next login's list lacks them.
    virtual void OnDisconnect(int /*error*/, const char* /*roomID*/) {}
    virtual void OnStreamUpdate(VUMO::ROOM::VumoStreamUpdateType /*type*/,
                                const VUMO::ROOM::VumoStreamInfo* /*streams*/, unsigned /*count*/,
                                const char* /*roomID*/) {}

    // Both forms come for every report: the one with akbps first. Quality: 0 best to 3 worst.
    virtual void OnPlayQualityUpdate(const char* /*streamID*/, int /*quality*/, double /*fps*/,
                                     double /*kbps*/) {}
    virtual void OnPlayQualityUpdate(const char* /*streamID*/, int /*quality*/, double /*fps*/,
                                     double /*kbps*/, double /*akbps*/) {}

    virtual void OnRecordBegin(const char* /*streamID*/, const char* /*path*/) {}
    // Once for every record that was asked for, after its file is closed.
    // Reason: VumoRecordEndReason or kErrorNotStarted. With any but 0 the library has given up:
    // while the stream is in the room, start a new record after a pause.
    virtual void OnRecordEnd(const char* /*streamID*/, const char* /*path*/, int /*reason*/) {}
    virtual void OnRecordVideoSizeChanged(const char* /*streamID*/, int /*width*/, int /*height*/) {
    }
    virtual void OnRecordRemoteMicOperation(const char* /*streamID*/, int /*operation*/,
                                            int /*reason*/) {}
    // 0: the recorded stream broke off and is tried again, 1: it is back.
    virtual void OnRecordEvent(const char* /*streamID*/, int /*event*/) {}
    // Engine thread. The record's bytes, and where the next ones go (whence as for fseek).
    // The stream is null for the mixed record.
    virtual void OnRecordData(const char* /*streamID*/, const void* /*data*/, unsigned /*length*/) {
    }
    virtual void OnRecordSeek(const char* /*streamID*/, long long /*offset*/, int /*whence*/) {}

    // Engine thread. Decoded pictures and sound. Planes, lengths and strides have four entries.
    virtual void OnPlayVideoData(uint8_t** /*planes*/, int* /*lengths*/, const char* /*streamID*/,
                                 int /*width*/, int /*height*/, int* /*strides*/, int /*format*/) {}
    virtual void OnPlayAudioData(const char* /*streamID*/, AVE::ChannelAudioFrame /*frame*/) {}

    // The streams in the mixed record, once each input plays or has failed. Comes when they change,
    // and, maybe with the same ones, when the play of an input has failed: that input is out. While
    // it is in the room, name it to UpdateInputStreamConfig again.
    virtual void OnMixStreamRecordUpdate(const char** /*streamIDs*/, int /*count*/) {}
    // For files that the library named itself. One with sound or pictures alone, or its playlist,
    // was opened: both times are 0. A segment was closed, or a file of a record that has to go on
    // in another (the codec changed, or its container can't tell times or pauses of many hours):
    // its first and last time stamp. Type: 1 sound, 2 pictures, 3 both.
    virtual void OnRecordFilePath(const char* /*streamID*/, const char* /*path*/, int /*type*/,
                                  unsigned /*beginMs*/, unsigned /*endMs*/) {}
    // An external stream takes media from now on, or no longer (null). Both calls come.
    virtual void OnExternalMediaDataSource(const char* /*streamID*/,
                                           AVE::CExternalDataSource* /*source*/) {}
    virtual void OnExternalMediaDataSource2(const char* /*streamID*/,
                                            AVE::CExternalDataSource* /*source*/) {}
    virtual void OnStreamSnapshotFilePath(int /*code*/, const char* /*streamID*/,
                                          const char* /*path*/) {}
    // The service ended the login. Records go on as after OnDisconnect.
    virtual void OnKickOut(int /*reason*/, const char* /*roomID*/) {}

protected:
    ~ICallback() = default;
};

class ILivePlayerCallback {
public:
    // Not every request to play or record is answered here. 0: the stream played already.
    // kErrorNotStarted: it won't play, as too many others do. A new play tells nothing.
    virtual void OnPlayStateUpdate(int /*state*/, const char* /*streamID*/) {}

protected:
    ~ILivePlayerCallback() = default;
};

class ILivePublisherCallback {
public:
    virtual void OnPublishStateUpdate(int /*state*/, const char* /*streamID*/,
                                      const VumoPublishStreamInfo& /*info*/) {}
    // To be answered with RespondJoinLiveReq.
    virtual void OnJoinLiveRequest(int /*seq*/, const char* /*fromUserID*/,
                                   const char* /*fromUserName*/, const char* /*roomID*/) {}
    // 0 accepted, 1 refused, -1 not sent: then without a user.
    virtual void OnInviteJoinLiveResponse(int /*result*/, const char* /*fromUserID*/,
                                          const char* /*fromUserName*/, int /*seq*/) {}
    // How sending went: 0, -1 or a VumoRoomError.
    virtual void OnEndJoinLive(int /*result*/, int /*seq*/, const char* /*roomID*/) {}
    // Both forms come for every report: the one with the whole record first.
    virtual void OnPublishQualityUpdate(const char* /*streamID*/, int /*quality*/, double /*fps*/,
                                        double /*kbps*/) {}
    virtual void OnPublishQualityUpdate(const char* /*streamID*/,
                                        VUMO::AV::PublishQuality /*quality*/) {}
    virtual void OnCaptureVideoSizeChanged(int /*width*/, int /*height*/) {}
    virtual void OnCaptureVideoSizeChanged(VUMO::AV::PublishChannelIndex /*index*/, int /*width*/,
                                           int /*height*/) {}
    virtual void OnChannelNotify(void* /*value*/) {}
    virtual void OnChannelNotify(VUMO::AV::PublishChannelIndex /*index*/, void* /*value*/) {}
    virtual void OnPassThroughNotify(void*, void*, void*, void*) {}
    virtual void OnMixStream(const VUMO::AV::VumoMixStreamResult& /*result*/,
                             const char* /*mixStreamID*/, int /*seq*/) {}
    virtual void Reserved12() {}
    virtual void Reserved13() {}
    virtual void OnMixStreamResult(int /*error*/, const char* /*mixStreamID*/,
                                   const VumoPublishStreamInfo& /*info*/) {}

protected:
    ~ILivePublisherCallback() = default;
};

// Answers carry the number of their request. One that was refused before it was sent has no room
// ID.
class IIMCallback {
public:
    virtual void OnUserUpdate(const VUMO::ROOM::VumoUserInfo* /*users*/, unsigned /*count*/,
                              VUMO::ROOM::VumoUserUpdateType /*type*/) {}
    virtual void OnUpdateOnlineCount(int /*count*/, const char* /*roomID*/) {}
    virtual void OnSendRoomMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                   unsigned long long /*messageID*/) {}
    virtual void OnCreateConversation(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                      const char* /*conversationID*/) {}
    virtual void OnGetConversationInfo(int /*error*/, const char* /*roomID*/,
                                       const char* /*conversationID*/,
                                       const VUMO::ROOM::VumoConversationInfo* /*info*/,
                                       const VUMO::ROOM::VumoUser* /*members*/,
                                       unsigned /*memberCount*/) {}
    virtual void OnSendConversationMessage(int /*error*/, const char* /*roomID*/,
                                           const char* /*conversationID*/, int /*seq*/,
                                           unsigned long long /*messageID*/) {}
    virtual void OnRecvRoomMessage(const VUMO::ROOM::VumoRoomMessage* /*messages*/,
                                   unsigned /*count*/, const char* /*roomID*/) {}
    virtual void OnGetRoomMessage(int /*error*/, const VUMO::ROOM::VumoRoomMessage* /*messages*/,
                                  unsigned /*count*/, const char* /*roomID*/, bool /*hasMore*/) {}
    virtual void OnRecvConversationMessage(const VUMO::ROOM::VumoConversationMessage* /*message*/,
                                           const char* /*conversationID*/, const char* /*roomID*/) {
    }
    virtual void OnSendBigRoomMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                      const char* /*messageID*/) {}
    virtual void OnRecvBigRoomMessage(const VUMO::ROOM::VumoBigRoomMessage* /*messages*/,
                                      unsigned /*count*/, const char* /*roomID*/) {}

protected:
    ~IIMCallback() = default;
};

class IRelayCallback {
public:
    virtual void OnRelay(int /*error*/, const char* /*roomID*/, int /*seq*/, int /*relayType*/,
                         const char* /*result*/) {}

protected:
    ~IRelayCallback() = default;
};

// Engine thread.
class IVumoVideoRenderCallback {
public:
    virtual void OnVideoDataCallback(const uint8_t* /*data*/, int /*length*/,
                                     const char* /*streamID*/, int /*width*/, int /*height*/,
                                     int /*format*/) {}

protected:
    ~IVumoVideoRenderCallback() = default;
};

class IChatRoomCallback {
public:
    virtual void OnLoginChatRoom(int /*error*/) {}
    virtual void OnLogoutChatRoom(int /*error*/) {}
    virtual void OnKickOutChatRoom(int /*reason*/) {}
    virtual void OnChatRoomConnectState(int /*state*/, int /*error*/) {}
    virtual void OnSendBroadMessage(int /*error*/, int /*seq*/, unsigned long long /*messageID*/) {}
    virtual void OnRecvBroadMessage(const VUMO::ROOM::VumoRoomMessage* /*messages*/,
                                    unsigned /*count*/) {}
    virtual void OnCreateGroupChat(int /*error*/, int /*seq*/, const char* /*groupID*/) {}
    virtual void OnGetGroupChatInfo(int /*error*/, const char* /*groupID*/,
                                    const VUMO::ROOM::VumoConversationInfo* /*info*/,
                                    const VUMO::ROOM::VumoUser* /*members*/,
                                    unsigned /*memberCount*/) {}
    virtual void OnSendGroupChatMessage(int /*error*/, const char* /*groupID*/, int /*seq*/,
                                        unsigned long long /*messageID*/) {}
    virtual void OnRecvGroupChatMessage(const VUMO::ROOM::VumoConversationMessage* /*message*/,
                                        const char* /*groupID*/) {}
    virtual void OnSendRequestVideoTalk(int /*error*/, int /*requestSeq*/) {}
    virtual void OnRecvRequestVideoTalk(int /*respondSeq*/, const char* /*fromUserID*/,
                                        const char* /*fromUserName*/, const char* /*content*/) {}
    virtual void OnSendCancelVideoTalk(int /*error*/, int /*requestSeq*/) {}
    virtual void OnRecvCancelVideoTalk(int /*respondSeq*/, const char* /*fromUserID*/,
                                       const char* /*fromUserName*/) {}
    virtual void OnSendRespondVideoTalk(int /*error*/, int /*respondSeq*/) {}
    virtual void OnRecvRespondVideoTalk(int /*requestSeq*/, const char* /*fromUserID*/,
                                        const char* /*fromUserName*/, bool /*accept*/) {}
    virtual void OnChatRoomUserUpdate(const VUMO::ROOM::VumoUserInfo* /*users*/, unsigned /*count*/,
                                      VUMO::ROOM::VumoUserUpdateType /*type*/) {}

protected:
    ~IChatRoomCallback() = default;
};

class IAVEngineCallback {
public:
    virtual void OnAVEngineStop() {}

protected:
    ~IAVEngineCallback() = default;
};

// Engine thread.
class IMediaSideCallback {
public:
    virtual void OnRecvMediaSideInfo(const char* /*streamID*/, const unsigned char* /*data*/,
                                     int /*length*/) {}

protected:
    ~IMediaSideCallback() = default;
};

class IReliableMessageCallback {
public:
    virtual void OnSendReliableMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                       const char* /*type*/, unsigned /*latestSeq*/) {}
    virtual void OnGetReliableMessage(int /*error*/, const char* /*roomID*/, int /*seq*/,
                                      const char* /*type*/, const char* /*data*/,
                                      unsigned /*latestSeq*/, const char* /*fromUserID*/,
                                      const char* /*fromUserName*/,
                                      unsigned long long /*sendTime*/) {}
    virtual void OnRecvReliableMessage(const char* /*roomID*/, const char* /*type*/,
                                       const char* /*data*/, unsigned /*latestSeq*/,
                                       const char* /*fromUserID*/, const char* /*fromUserName*/,
                                       unsigned long long /*sendTime*/) {}

protected:
    ~IReliableMessageCallback() = default;
};

}  // namespace VUMO::TIVORA
