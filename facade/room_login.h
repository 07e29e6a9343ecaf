// The application's login to a room, which waits for the service's initialisation data, and what
// the room reports of its state, its streams and its users.
// On "mt", but for the operations of the application.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "facade/current_user.h"
#include "facade/main_task.h"
#include "facade/room_object.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class RoomLogin {
public:
    RoomLogin(MainTask& main, CallbackCenter& callbacks, CurrentUser& user, RoomObject& room)
        : m_main(main), m_callbacks(callbacks), m_user(user), m_room(room) {}

    // What the application asks for, from any thread. False: no room ID.
    bool Login(const char* roomID, ROOM::VumoRoomRole role, const char* roomName);
    void SetConfig(bool audienceCreateRoom, bool userStateUpdate);
    void SetToken(const char* token);

    // A login was asked for; it has succeeded.
    bool IsAsked() const { return m_login.state != Record::State::None; }
    bool IsLoggedIn() const { return m_login.state == Record::State::LoggedIn; }
    // Called before the application hears of its login.
    void SetOnLoggedIn(std::function<void()> onLoggedIn) { m_onLoggedIn = std::move(onLoggedIn); }

    // A new session of the SDK: its initialisation data are still to come.
    void Begin(unsigned appID);
    // The service's data came, or failed to. They may come again; the first success counts.
    void OnInitConfigDone(int error);
    void Logout();
    // The session ends: nothing is known any more.
    void End();
    // What the room reports.
    void OnLogin(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                 unsigned count);
    void OnLogout(int error, const char* roomID);
    void OnKickOut(const char* roomID, unsigned reason);
    void OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID);
    void OnStreams(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                   unsigned count, const char* roomID);
    void OnUsers(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                 ROOM::VumoUserUpdateType type);
    void OnOnlineCount(int count, const char* roomID);

private:
    struct Record {
        enum class State { None, LoggingIn, LoggedIn };
        State state = State::None;
        std::string roomID;  // also set while the login is held
        std::string roomName;
        ROOM::VumoRoomRole role{};
    };
    // What the service's initialisation data said last.
    struct InitConfig {
        bool isDone = false;
        int error = 0;
    };

    void DoLogin(const std::string& roomID, ROOM::VumoRoomRole role, const std::string& roomName);
    void LoginNow();
    bool IsOf(const char* roomID) const;

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    CurrentUser& m_user;
    RoomObject& m_room;

    std::function<void()> m_onLoggedIn = [] {};
    unsigned m_appID = 0;
    bool m_userStateUpdate = false;
    InitConfig m_initConfig;
    Record m_login;
};

}  // namespace VUMO::TIVORA
