// Records and codes of the room interface. Every text ends with a zero; one that is longer than its
// field is left empty. Records handed to a callback are valid only during the call.
#pragma once

#include <cstdint>

namespace VUMO::ROOM {

enum VumoRoomRole : int32_t {
    kRoleAnchor = 1,
    kRoleAudience = 2,
};

enum VumoRoomScene : int32_t {
    kSceneDefault = 0,
    kSceneRtv = 2,
};

enum VUMONetType : int32_t {
    kNetNone = 0,
    kNetLine = 1,
    kNetWifi = 2,
    kNet2G = 3,
    kNet3G = 4,
    kNet4G = 5,
    kNetUnknown = 32,
};

enum VumoLogLevel : int32_t {
    kLogImportant = 0,
    kLogError = 1,
    kLogWarning = 2,
    kLogNotice = 3,
    kLogDebug = 4,
};

enum VumoConnectState : int32_t {
    kConnectDisconnected = 1,  // over: only a new login brings the room back
    kConnectNetworkLost = 2,
    kConnectReconnecting = 3,
    kConnectReconnected = 4,
};

enum VumoKickoutReason : uint32_t {
    kKickoutByService = 1,  // so is 2
    kKickoutSessionRejected = 3,
};

enum VumoStreamUpdateType : int32_t {
    kStreamAdded = 2001,
    kStreamDeleted = 2002,
};

enum VumoUserUpdateType : int32_t {
    kUserListFull = 1,
    kUserListIncrement = 2,
};

// The service's values; the library hands any of them on.
enum VumoMessageType : int32_t {};
enum VumoMessageCategory : int32_t {};
enum VumoMessagePriority : int32_t {
    kPriorityDefault = 2,
};

enum VumoRelayType : int32_t {
    kRelayNone = 1,
    kRelayDati = 2,
};

// Results of requests and callbacks. Others are composed: a failed transfer has the bit 0x1000, an
// HTTP status s is 1000000000 + s, and a refusal by the service has the bit 0x100000.
enum VumoRoomError : int32_t {
    kRoomNotSent = -1,          // no address of the service could be used
    kRoomTooManyRequests = -2,  // within the last minute; not sent
    kRoomPushRefused = 101,     // also: four heartbeats in a row failed
    kRoomPushFailed = 102,
    kRoomNoPushServer = 103,
    kRoomNotLoggedIn = 105,
    kRoomBadArgument = 106,
};

struct VumoStreamInfo {
    char userID[64] = {};
    char userName[256] = {};
    char streamID[512] = {};
    char extraInfo[512] = {};
    uint64_t createTime = 0;
};

struct VumoUserInfo {
    char userID[64] = {};
    char userName[256] = {};
    int32_t updateFlag = 0;  // 1 joined, 2 left
    int32_t role = 0;        // VumoRoomRole
};

struct VumoUser {
    char userID[64] = {};
    char userName[256] = {};
};

struct VumoRoomMessage {
    char userID[64] = {};
    char userName[256] = {};
    int32_t role = 0;
    char content[513] = {};  // 512 bytes and the end
    uint64_t messageID = 0;
    int32_t type = 0;
    int32_t priority = 0;
    int32_t category = 0;
    uint64_t sendTime = 0;
};

struct VumoBigRoomMessage {
    char userID[64] = {};
    char userName[256] = {};
    int32_t role = 0;
    char content[513] = {};  // 512 bytes and the end
    char messageID[64] = {};
    int32_t type = 0;
    int32_t category = 0;
    uint64_t sendTime = 0;
};

struct VumoConversationInfo {
    char name[512] = {};
    char creator[512] = {};
    int32_t createTime = 0;
};

struct VumoConversationMessage {
    char userID[64] = {};
    char userName[256] = {};
    char content[512] = {};
    uint64_t messageID = 0;
    int32_t type = 0;
    uint64_t sendTime = 0;
};

}  // namespace VUMO::ROOM
