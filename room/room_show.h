// The session of one room: login over HTTP, then over the push connection, the heartbeat that keeps
// it, and its end. What else a room can do are features, each a class of its own. Every outcome
// goes to the application through the callback centre.
//
// Only on the room task, callbacks included. These may end the session, so that its values are not
// to be relied on after one.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "base/timer.h"
#include "room/big_room.h"
#include "room/conversations.h"
#include "room/heart_beat.h"
#include "room/own_streams.h"
#include "room/relay.h"
#include "room/reliable_messages.h"
#include "room/room_feature.h"
#include "room/room_messages.h"
#include "room/room_setting.h"
#include "room/room_show_callback.h"
#include "room/room_signals.h"
#include "room/room_streams.h"
#include "room/room_users.h"
#include "room/session_requests.h"

namespace VUMO::ROOM {

class VumoRoomShow : public CVUMOTimer {
public:
    static constexpr unsigned kNetworkLostTimer = 10002;

    VumoRoomShow(Setting& setting, std::shared_ptr<IRoomRequests> requests,
                 std::function<uint32_t()> nextSendSeq);
    ~VumoRoomShow() override;

    bool Init();
    bool Uninit();
    void SetCallback(IVumoRoomShowCallback* callback) { m_showCallback = callback; }
    CallbackCenter& GetCallbackCenter() { return *m_callbackCenter; }

    // Milliseconds since 1970, in place of the system's clock.
    void SetClock(std::function<uint64_t()> nowMs) { m_room.nowMs = std::move(nowMs); }

    // For the next login.
    void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate);
    void SetCustomToken(const std::string& token) { m_room.info.customToken = token; }

    bool LoginRoom(const std::string& userID, VumoRoomRole role, const std::string& roomID,
                   const std::string& roomName);
    // The token is held until the logout is answered.
    bool LogoutRoom(std::shared_ptr<void> token = nullptr);
    bool IsLoggedIn() const { return m_room.IsLoggedIn(); }
    // Logged in, but without pushes until their connection is back.
    bool IsReconnecting() const {
        return m_room.state == RoomState::LoggingIn && m_loginStep == LoginStep::None;
    }

    void HandleNetTypeDidChange(int type);
    void OnPushLogin(bool ok);
    void OnPushReconnecting();
    void OnPushReloginSuccess();
    void OnPushDisconnect();
    void OnDoPushInnerHandShake(bool ok);
    void OnDoPushInnerLogin(int error);
    void OnDoPushInnerConnect(bool ok, const std::string& address);
    // Something may have been pushed that nobody read.
    void OnPushMissed();
    // Something about this room, for one of the features.
    void OnPush(uint32_t command, const AV::CVumoJson& push);
    // True: it was meant for this user and session, which is over.
    bool OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID, int reason);

    void OnTimer(unsigned id) override;

private:
    // Which answer a login waits for.
    enum class LoginStep { None, Http, Push };

    const std::shared_ptr<CallbackCenter> m_callbackCenter;
    const std::shared_ptr<IRoomRequests> m_requests;
    RoomContext m_room;
    SessionRequests m_sessionRequests{m_room};

public:
    // The features. Adding one here is all that it takes.
    HeartBeat heartBeat{m_room,
                        {.loginAgain = [this] { SendLogin(); },
                         .lost = [this](int error, int reported) { OnRoomLost(error, reported); }}};
    RoomStreams streams{m_room};
    OwnStreams ownStreams{m_room, streams};
    RoomUsers users{m_room};
    RoomMessages messages{m_room};
    Conversations conversations{m_room};
    BigRoom bigRoom{m_room};
    ReliableMessages reliableMessages{m_room};
    Relay relay{m_room};
    RoomSignals signals{m_room};

private:
    void Reset();
    // The same for a session that its room object and the service still believe alive.
    void EndSession();

    void SendLogin();
    void OnLoginRoomResult(RoomAnswer& answer);
    void StoreLogin(const RoomLoginRsp& rsp);
    void ReportLoginFailure(int reloginCode, int loginCode);
    void ProcessLoginSuccess(const StreamList& own);
    void ProcessReloginSuccess();
    void SetLoginEvent(const char* name, std::vector<AV::TaskMsg> msgs);
    void FinishLoginTask(int code, const char* text);

    void OnRoomLost(int error, int reported);
    void OnIllegalSession();

    Setting& m_setting;
    IVumoRoomShowCallback* m_showCallback = nullptr;
    LoginStep m_loginStep = LoginStep::None;
    bool m_isRelogin = false;   // a login has completed before
    bool m_loginAsked = false;  // the application waits for OnLoginRoom
    uint32_t m_loginTask = 0;   // open statistics task of the login
};

}  // namespace VUMO::ROOM
