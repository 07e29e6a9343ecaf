// Exported functions whose work this build doesn't do. Each says so in the log and answers as for a
// refused request. Whoever builds one moves it out of here.

#include "facade/log.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVAPI";

// False for functions that answer bool, -1 for those that answer a sequence number.
struct Refusal {
    operator bool() const { return false; }
    operator int() const { return -1; }
};

Refusal Refuse(const char* function, const char* what) {
    TV_LOG(ESYSLOG_ERROR, "[%s] refused: this build has no %s", function, what);
    return {};
}

}  // namespace

#define MISSING(Result, function, parameters, what) \
    Result function parameters {                    \
        return Refuse(#function, what);             \
    }

MISSING(bool, StartRecordMixStream, (VumoMixStreamRecordConfig*), "mixed records")
MISSING(bool, UpdateInputStreamConfig, (VumoStreamConfig*, int), "mixed records")
MISSING(bool, UpdateImageWaterMarkConfig, (VumoImageWaterMarkConfig*), "mixed records")
MISSING(bool, StopRecordMixStream, (), "mixed records")
MISSING(bool, PauseRecordMixStream, (), "mixed records")
MISSING(bool, ResumeRecordMixStream, (), "mixed records")
MISSING(bool, SetFontFile, (const char*), "mixed records")

MISSING(bool, TakeStreamSnapshot, (const char*, const char*), "snapshots")

MISSING(bool, SetPreviewView, (void*, PublishChannelIndex), "publishing")
MISSING(bool, StartPreview, (PublishChannelIndex), "publishing")
MISSING(bool, StopPreview, (PublishChannelIndex), "publishing")
MISSING(bool, SetPublishStreamExtraInfo, (const char*, PublishChannelIndex), "publishing")
MISSING(bool, StartPublishing, (const char*, const char*, int, const char*), "publishing")
MISSING(bool, StartPublishing2, (const char*, const char*, int, const char*, PublishChannelIndex),
        "publishing")
MISSING(bool, StopPublishing, (int, const char*, PublishChannelIndex), "publishing")
MISSING(bool, SetMixStreamConfig, (const char*, int, int), "publishing")
void SetCustomPublishTarget(const char*, PublishChannelIndex) {
    Refuse("SetCustomPublishTarget", "publishing");
}

MISSING(int, RequestJoinLive, (), "join-live")
MISSING(bool, RespondJoinLiveReq, (int, int), "join-live")
MISSING(int, InviteJoinLive, (const char*), "join-live")
MISSING(bool, RespondInviteJoinLiveReq, (int, int), "join-live")
MISSING(int, EndJoinLive, (const char*), "join-live")

MISSING(int, SendRoomMessage,
        (VumoMessageType, VumoMessageCategory, VumoMessagePriority, const char*), "room messages")
MISSING(int, SendRoomMessageEx, (VumoMessageType, VumoMessageCategory, const char*),
        "room messages")
MISSING(bool, GetRoomMessage, (VumoMessagePriority, bool, int, int), "room messages")
MISSING(int, CreateConversation, (const char*, VumoUser*, unsigned), "room messages")
MISSING(bool, GetConversationInfo, (const char*), "room messages")
MISSING(int, SendConversationMessage, (const char*, VumoMessageType, const char*), "room messages")
MISSING(int, SendBigRoomMessage, (VumoMessageType, VumoMessageCategory, const char*),
        "room messages")
MISSING(int, SendReliableMessage, (const char*, const char*), "room messages")
MISSING(int, GetReliableMessage, (const char*, unsigned), "room messages")
MISSING(int, Relay, (VumoRelayType, const char*), "room messages")
MISSING(int, SendCustomCommand, (VumoUser*, unsigned, const char*), "room messages")

MISSING(int, SendBroadMessage,
        (VumoMessageType, VumoMessageCategory, VumoMessagePriority, const char*), "chat room")
MISSING(int, CreateGroupChat, (const char*, VumoUser*, unsigned), "chat room")
MISSING(bool, GetGroupChatInfo, (const char*), "chat room")
MISSING(int, SendGroupChatMessage, (const char*, VumoMessageType, const char*), "chat room")
MISSING(int, RequestVideoTalk, (VumoUser*, unsigned, const char*), "video talk")
MISSING(bool, CancelVideoTalk, (int), "video talk")
MISSING(bool, RespondVideoTalk, (int, bool), "video talk")

}  // namespace VUMO::TIVORA
