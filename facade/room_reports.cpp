#include "facade/room_reports.h"

#include "facade/log.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

void RoomReports::OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                              unsigned count) {
    m_main.PostCall(m_login, &RoomLogin::OnLogin, error, roomID, List(streams, count));
}

void RoomReports::OnLogoutRoom(int error, const char* roomID) {
    m_main.PostCall(m_login, &RoomLogin::OnLogout, error, roomID);
}

void RoomReports::OnKickOut(const char* roomID, unsigned reason) {
    m_main.PostCall(m_login, &RoomLogin::OnKickOut, roomID, reason);
}

void RoomReports::OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) {
    m_main.PostCall(m_login, &RoomLogin::OnConnectState, state, error, roomID);
}

void RoomReports::OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                               ROOM::VumoUserUpdateType type) {
    m_main.PostCall(m_login, &RoomLogin::OnUsers, List(users, count), roomID, type);
}

void RoomReports::OnUpdateOnlineCount(int count, const char* roomID) {
    m_main.PostCall(m_login, &RoomLogin::OnOnlineCount, count, roomID);
}

void RoomReports::OnRecvStreamUpdated(ROOM::VumoStreamUpdateType type,
                                      const ROOM::VumoStreamInfo* streams, unsigned count,
                                      const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamUpdated] type: %d, count: %u, room: %s",
           type, count, Shown(roomID));
    m_main.PostCall(m_login, &RoomLogin::OnStreams, type, List(streams, count), roomID);
}

void RoomReports::OnRecvStreamInfoUpdated(const ROOM::VumoStreamInfo*, unsigned count,
                                          const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamInfoUpdated] count: %u, room: %s", count,
           Shown(roomID));
    m_callbacks.OnStreamExtraInfoUpdated(count);
}

}  // namespace VUMO::TIVORA
