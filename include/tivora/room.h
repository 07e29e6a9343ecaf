// Rooms: log a user in, learn which streams and users a room carries, exchange messages.
//
// Usual order: InitPlatform, InitSDK, the setters, CreateInstance for each room, ReleaseInstance,
// UninitSDK, DestroyPlatform. InitPlatform and DestroyPlatform are called while no other room call
// runs; everything else may be called from any thread. The work runs on one task thread, in the
// order of the calls: a result of true says that it was queued, the outcome comes by callback.
#pragma once

#include "tivora/export.h"
#include "tivora/room_callback.h"
#include "tivora/room_types.h"

namespace VUMO::ROOM {

// One room at a time. Made by CreateInstance and ended by ReleaseInstance only.
//
// Texts and lists are copied during the call. An operation that answers false, or -1, did nothing.
// Every other request is answered by its callback exactly once while the room lasts, also when it
// can't be sent: with kRoomNotLoggedIn, or with kRoomBadArgument for a missing, empty or too long
// text and for one that is no UTF-8. Logging out ends the room: what is unanswered then stays so.
// A request ID is written into the caller's buffer when it fits there with its end; the request
// goes out anyway.
//
// The order of the virtual functions is the binary interface: append, never insert.
class IVumoRoom {
public:
    // Null takes effect at once: no callback comes after the call.
    virtual bool SetCallback(IVumoRoomCallback* callback) = 0;
    // For the next login: may an audience create the room, does the service report users coming and
    // going.
    virtual void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) = 0;
    virtual void SetCustomToken(const char* token) = 0;
    virtual bool LoginRoom(const char* userID, const char* userName, VumoRoomRole role,
                           const char* roomID, const char* roomName) = 0;
    // UninitSDK waits up to a second for it to be sent. Without a login no callback comes.
    virtual bool LogoutRoom() = 0;

    virtual bool RequestJoinLive(char* requestID, unsigned size) = 0;
    virtual bool JoinLiveResult(const char* requestID, const char* toUserID, bool accept) = 0;
    virtual bool InviteJoinLive(const char* toUserID, char* requestID, unsigned size) = 0;
    virtual bool EndJoinLive(const char* toUserID, char* requestID, unsigned size) = 0;
    virtual bool RequestVideoTalk(const char** userIDs, unsigned count, const char* content,
                                  char* requestID, unsigned size) = 0;
    virtual bool CancelVideoTalk(const char* requestID, const char** userIDs, unsigned count) = 0;
    virtual bool RespondVideoTalk(const char* requestID, const char* userID, bool accept) = 0;
    virtual bool SendCustomCommand(const char** userIDs, unsigned count, const char* content,
                                   char* requestID, unsigned size) = 0;

    virtual bool GetCurrentStreamList() = 0;
    // Both: the number that the answer carries, -1 when refused.
    virtual int UpdateStreamInfo(VumoStreamUpdateType type, const char* streamID,
                                 const char* extraInfo, const char* title) = 0;
    virtual int UpdateStreamExtraInfo(const char* streamID, const char* extraInfo) = 0;

    // Both: lists come by OnUserUpdate, and none when the service gives none.
    virtual bool GetUserList() = 0;
    virtual bool GetLatestUserList() = 0;

    // Contents have at most 512 bytes, those of conversation messages 511. The service takes about
    // 30 requests a minute for all messages of a kind; see kRoomTooManyRequests. While the
    // connection for pushes is down, none is sent: kRoomNotLoggedIn. One that failed on its way may
    // have been delivered.
    virtual bool SendRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                                 VumoMessagePriority priority, const char* content) = 0;
    virtual bool GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID,
                                int count) = 0;
    virtual bool CreateConversation(int seq, const char* name, const VumoUser* members,
                                    unsigned count) = 0;
    virtual bool GetConversationInfo(const char* conversationID) = 0;
    virtual bool SendConversationMessage(int seq, const char* conversationID, VumoMessageType type,
                                         const char* content) = 0;
    virtual bool SendBigRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                                    const char* content) = 0;
    virtual bool Relay(int seq, VumoRelayType type, const char* data) = 0;
    // At most 128 bytes of type and 10240 of content. Empty content is answered by
    // kRoomNotLoggedIn.
    virtual bool SendReliableMessage(int seq, const char* type, const char* content) = 0;
    virtual bool GetReliableMessage(int seq, const char* type, unsigned latestSeq) = 0;

protected:
    ~IVumoRoom() = default;
};

// The task is the CVUMOTaskIO to work on; null makes an own thread "rmt". Ignored when initialised.
TIVORA_API bool InitPlatform(void* task);
// Waits until the room's work has ended. Rooms that were not released end too.
TIVORA_API void DestroyPlatform();

TIVORA_API bool SetLogLevel(VumoLogLevel level, const char* folder, unsigned long long maxSize);
// A null signature or a length below 1 means none.
TIVORA_API bool InitSDK(unsigned appID, unsigned char* sign, int signLength);
TIVORA_API bool UninitSDK();

TIVORA_API int SetToken(const char* token);
TIVORA_API void SetRoomScene(VumoRoomScene scene);
TIVORA_API void SetNetType(VUMONetType type);
TIVORA_API void SetUseTestEnv(bool test);
TIVORA_API void SetUseAlphaEnv(bool alpha);
TIVORA_API void UpdateDomainName(const char* mainDomain, const char* backupDomain, bool https);
TIVORA_API void UpdateRootCert(const char* cert);

// Null before InitPlatform.
TIVORA_API IVumoRoom* CreateInstance();
// The room is not to be used afterwards. It ends later, on its task: clear its callback first when
// that is to be destroyed.
TIVORA_API void ReleaseInstance(IVumoRoom* room);

}  // namespace VUMO::ROOM
