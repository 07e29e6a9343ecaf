// The only road from a room to its application's callback.
//
// Registrations carry growing numbers: one that was overtaken by a newer one is dropped. After a
// registration returned the former callback is no longer called, unless it registers from inside
// one of its own calls. Any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/callback_slot.h"
#include "tivora/room_callback.h"

namespace VUMO::ROOM {

class CallbackCenter : public std::enable_shared_from_this<CallbackCenter> {
public:
    // Drops the callback. Every later registration is taken, whatever its number.
    bool Uninit();

    // Null clears.
    void SetCallbackInner(IVumoRoomCallback* callback, uint32_t seq);

    // Posted to "mt", also from there, and dropped when the centre is gone by then. Without an "mt"
    // it is posted to the calling task.
    void OnLogoutRoom(int error, const char* roomID);

    // The other reports run at once; without a callback they are dropped.
#define TIVORA_RELAY(name)                                                        \
    template <typename... Args>                                                   \
    void name(const Args&... args) {                                              \
        m_slot.Run([&](IVumoRoomCallback& callback) { callback.name(args...); }); \
    }
    TIVORA_RELAY(OnLoginRoom)
    TIVORA_RELAY(OnKickOut)
    TIVORA_RELAY(OnRecvSelfStreams)
    TIVORA_RELAY(OnUserUpdate)
    TIVORA_RELAY(OnConnectState)
    TIVORA_RELAY(OnUpdateOnlineCount)
    TIVORA_RELAY(OnSendRequestJoinLive)
    TIVORA_RELAY(OnSendInviteJoinLive)
    TIVORA_RELAY(OnSendJoinLiveResult)
    TIVORA_RELAY(OnSendEndJoinLive)
    TIVORA_RELAY(OnSendRequestVideoTalk)
    TIVORA_RELAY(OnSendCancelVideoTalk)
    TIVORA_RELAY(OnSendRespondVideoTalk)
    TIVORA_RELAY(OnSendCustomCommand)
    TIVORA_RELAY(OnSendStreamUpdateInfo)
    TIVORA_RELAY(OnSendStreamExtraInfo)
    TIVORA_RELAY(OnGetCurrentStreamList)
    TIVORA_RELAY(OnRecvStreamUpdated)
    TIVORA_RELAY(OnRecvStreamInfoUpdated)
    TIVORA_RELAY(OnSendRoomMessage)
    TIVORA_RELAY(OnCreateConversation)
    TIVORA_RELAY(OnGetConversationInfo)
    TIVORA_RELAY(OnSendConversationMessage)
    TIVORA_RELAY(OnSendBigRoomMessage)
    TIVORA_RELAY(OnSendReliableMessage)
    TIVORA_RELAY(OnGetReliableMessage)
    TIVORA_RELAY(OnRecvRequestJoinLive)
    TIVORA_RELAY(OnRecvInviteJoinLive)
    TIVORA_RELAY(OnRecvJoinLiveResult)
    TIVORA_RELAY(OnRecvEndJoinLive)
    TIVORA_RELAY(OnRecvCustomCommand)
    TIVORA_RELAY(OnRecvRequestVideoTalk)
    TIVORA_RELAY(OnRecvCancelVideoTalk)
    TIVORA_RELAY(OnRecvRespondVideoTalk)
    TIVORA_RELAY(OnRecvRoomMessage)
    TIVORA_RELAY(OnGetRoomMessage)
    TIVORA_RELAY(OnRecvConversationMessage)
    TIVORA_RELAY(OnRecvBigRoomMessage)
    TIVORA_RELAY(OnRecvReliableMessage)
    TIVORA_RELAY(OnRelay)
#undef TIVORA_RELAY

private:
    BASE::CallbackSlot<IVumoRoomCallback> m_slot{"CallbackCenter"};
};

}  // namespace VUMO::ROOM
