// Hands what the room reports to the part of the top-level interface that it concerns: one line for
// each report.
//
// Reports are copied and posted: the application hears of them in their order, after the room has
// finished its own work, and may end the room from inside.
#pragma once

#include "facade/main_task.h"
#include "facade/room_login.h"
#include "tivora/room_callback.h"

namespace VUMO::TIVORA {

class RoomReports final : public ROOM::IVumoRoomCallback {
public:
    RoomReports(MainTask& main, CallbackCenter& callbacks, RoomLogin& login)
        : m_main(main), m_callbacks(callbacks), m_login(login) {}

private:
    void OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                     unsigned count) override;
    void OnLogoutRoom(int error, const char* roomID) override;
    void OnKickOut(const char* roomID, unsigned reason) override;
    void OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) override;
    void OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                      ROOM::VumoUserUpdateType type) override;
    void OnUpdateOnlineCount(int count, const char* roomID) override;
    void OnRecvStreamUpdated(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                             unsigned count, const char* roomID) override;
    void OnRecvStreamInfoUpdated(const ROOM::VumoStreamInfo* streams, unsigned count,
                                 const char* roomID) override;

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    RoomLogin& m_login;
};

}  // namespace VUMO::TIVORA
