/*
 * Logs the user in to a room and keeps the current login in m_login, against which the room's
 * reports are checked. A login passes the AV layer's channel, then the initial configuration, then
 * the room itself. The configuration may come later than the application's request, so m_login
 * holds the login until OnInitConfigDone() sends it on or drops it with an error. Logout, kick-out
 * and disconnection empty m_login, so that late reports about the old login no longer match.
 */
#include "facade/room_login.h"

#include <utility>

#include "facade/log.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
constexpr int kNotForApplications = 104;  // a connection error that is left out

// Two reasons have codes of their own; whatever else the room sends, known or not, becomes
// kErrorKickedOut.
int KickOutCode(unsigned reason) {
    if (reason == 2) return kErrorKickedOut2;
    return reason == ROOM::kKickoutSessionRejected ? kErrorSessionRejected : kErrorKickedOut;
}

}  // namespace

void RoomLogin::Begin(unsigned appID) {
    m_appID = appID;
    // m_login is left alone here: a login may have been asked for before the SDK was started, and
    // OnInitConfigDone() then carries it out.
    m_initConfig = {};
    m_userStateUpdate = false;
}

void RoomLogin::End() {
    m_initConfig = {};
    // A login that is still held goes too, or the next session would carry it out.
    m_login = {};
}

void RoomLogin::SetConfig(bool audienceCreateRoom, bool userStateUpdate) {
    m_main.Post([=, this] {
        ROOM::IVumoRoom* const room = m_room.Get();
        // Without a room the settings are dropped and not kept for later.
        if (!room) return;
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetRoomConfig]");
        room->SetRoomConfig(audienceCreateRoom, userStateUpdate);
        // Read in OnLogin(), so a change made after the login asks for no user list until the next
        // one.
        m_userStateUpdate = userStateUpdate;
    });
}

void RoomLogin::SetToken(const char* token) {
    // A null token is passed on as empty text.
    m_main.Post([this, token = std::string(token ? token : "")] {
        ROOM::IVumoRoom* const room = m_room.Get();
        if (!room) return;
        // The log gets the length of the token and not its text.
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetCustomToken] %zu", token.size());
        room->SetCustomToken(token.c_str());
        ROOM::SetToken(token.c_str());
    });
}

// --- Login ---

bool RoomLogin::Login(const char* roomID, ROOM::VumoRoomRole role, const char* roomName) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] room: %s, role: %d",
           Shown(roomID), role);
    if (!roomID) {
        TV_LOG(ESYSLOG_ERROR, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] refused: no room ID");
        return false;
    }
    // The texts are copied because the caller's pointers may not last until the job runs. The true
    // below tells only that the login was posted; its outcome comes through OnLoginRoom.
    m_main.Post(
        [this, roomID = std::string(roomID), role,
         roomName = std::string(roomName ? roomName : "")] { DoLogin(roomID, role, roomName); });
    return true;
}

void RoomLogin::DoLogin(const std::string& roomID, ROOM::VumoRoomRole role,
                        const std::string& roomName) {
    if (!m_room)
        TV_LOG(ESYSLOG_WARNING,
               "KEY_LOGIN [VumoTivoraImpl::LoginRoom] waits for InitSDK, which was not called");
    const CurrentUser::Names user = m_user.GetOrMakeUp(m_appID);
    // Comes before m_login is touched, so a refused channel leaves an earlier login as it was.
    if (!AV::LoginChannel(user.id.c_str(), user.name.c_str(), roomID.c_str(), AV::kNetUnknown)) {
        TV_LOG(ESYSLOG_ERROR, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] login channel failed");
        return m_callbacks.OnLoginRoom(kErrorChannelRefused, roomID.c_str(), nullptr, 0);
    }
    if (m_login.state != Record::State::None)
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoomInner] is already login");
    // From here on the login is held. OnLogin() takes an answer only for this room, so a late one
    // for a different room is ignored.
    m_login = {Record::State::LoggingIn, roomID, roomName, role};

    // An unfinished configuration leaves the login to OnInitConfigDone(), a failed one is reported
    // at once, and a good one lets the login go on directly.
    if (!m_initConfig.isDone) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] waiting init finished");
    } else if (const int error = m_initConfig.error) {
        // The login stays held: the data are fetched again.
        TV_LOG(ESYSLOG_ERROR, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] init finished, but failed");
        m_callbacks.OnLoginRoom(error, roomID.c_str(), nullptr, 0);
    } else {
        LoginNow();
    }
}

void RoomLogin::LoginNow() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoomInner] loginRoom %s, roomName %s",
           m_login.roomID.c_str(), m_login.roomName.c_str());
    ROOM::IVumoRoom* const room = m_room.Get();
    if (!room) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoomInner] room is uninited");
        return;
    }
    const CurrentUser::Names user = m_user.GetOrMakeUp(m_appID);
    // After true the outcome comes through OnLogin(). After false the login is given up and
    // reported here.
    if (room->LoginRoom(user.id.c_str(), user.name.c_str(), m_login.role, m_login.roomID.c_str(),
                        m_login.roomName.c_str()))
        return;
    // The room ID is moved out first, so that m_login is already empty when the application hears
    // of the failure.
    const std::string roomID = std::exchange(m_login, {}).roomID;
    m_callbacks.OnLoginRoom(kErrorNotStarted, roomID.c_str(), nullptr, 0);
}

void RoomLogin::OnInitConfigDone(int error) {
    if (!m_room) {
        TV_LOG(ESYSLOG_NOTICE, "[OnInitConfigDone] already uninited");
        return;
    }
    // Success is final for the session, but a failure can be replaced. If error 7 comes first and
    // then 0, a login held in between goes ahead; a further report after the 0 is ignored.
    if (m_initConfig.isDone && m_initConfig.error == 0) return;
    m_initConfig = {.isDone = true, .error = error};
    // Nobody has asked for a login yet; DoLogin() will read the outcome stored above.
    if (m_login.roomID.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::LoginRoomAfterInit] loginRoom %d", error);
    if (error == 0) return LoginNow();
    const std::string roomID = std::exchange(m_login, {}).roomID;
    m_callbacks.OnLoginRoom(error, roomID.c_str(), nullptr, 0);
}

void RoomLogin::Logout() {
    // Emptied before anything is logged out, so that reports arriving meanwhile no longer match a
    // login.
    const Record login = std::exchange(m_login, {});
    AV::LogoutChannel();
    // The room ID decides here and not the state: a login that the room refused leaves its ID
    // behind, and the room is then logged out all the same.
    if (login.roomID.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LogoutRoom] haven't call loginRoom");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LogoutRoom] called loginRoom before");
    if (ROOM::IVumoRoom* const room = m_room.Get()) room->LogoutRoom();
}

// --- What the room reports ---

bool RoomLogin::IsOf(const char* roomID) const {
    return roomID && m_login.roomID == roomID;
}

void RoomLogin::OnLogin(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                        unsigned count) {
    // The state is checked besides the room, so a second answer to the same login is ignored: the
    // first has already set LoggedIn or None.
    if (m_login.state != Record::State::LoggingIn || !IsOf(roomID)) {
        TV_LOG(ESYSLOG_WARNING, "[VumoTivoraImpl::OnLoginRoom] NOT WAITING THIS CALLBACK");
        return;
    }
    m_login.state = error == 0 ? Record::State::LoggedIn : Record::State::None;
    if (error == 0 && m_userStateUpdate && m_room) m_room.Get()->GetUserList();
    // Runs after the state is set and before the application is told, so what depends on the login
    // is under way by then.
    if (error == 0) m_onLoggedIn();
    m_callbacks.OnLoginRoom(error, roomID, streams, count);
}

void RoomLogin::OnLogout(int error, const char* roomID) {
    // m_login is not touched: Logout() has emptied it already, and by now it may hold a newer
    // login.
    if (roomID) m_callbacks.OnLogoutRoom(error, roomID);
}

void RoomLogin::OnKickOut(const char* roomID, unsigned reason) {
    // Kick-out and disconnection both empty m_login, so for one login the first of them is
    // reported and the other is dropped here or in OnConnectState().
    if (m_login.state == Record::State::None || !IsOf(roomID)) return;
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnKickout]");
    m_login = {};
    m_callbacks.OnKickOut(KickOutCode(reason), roomID);
}

void RoomLogin::OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) {
    if (!roomID || error == kNotForApplications) return;
    switch (state) {
        case ROOM::kConnectDisconnected:
            if (m_login.state == Record::State::None || !IsOf(roomID)) return;
            TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnConnectState] disconnected");
            m_login = {};
            return m_callbacks.OnDisconnect(kErrorDisconnected, roomID);
        // This state and those below leave m_login as it is, since the login outlasts a passing
        // loss of the connection.
        case ROOM::kConnectReconnected:
            return m_callbacks.OnReconnect(error, roomID);
        case ROOM::kConnectNetworkLost:
        case ROOM::kConnectReconnecting:
            return m_callbacks.OnTempBroken(error, roomID);
    }
}

// Records of deleted streams go on until their media end.
void RoomLogin::OnStreams(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                          unsigned count, const char* roomID) {
    // A missing room ID becomes empty text here, while OnUsers() drops such a report.
    m_callbacks.OnStreamUpdate(type, streams, count, roomID ? roomID : "");
}

void RoomLogin::OnUsers(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                        ROOM::VumoUserUpdateType type) {
    // An empty list tells that all the others have left.
    if (!roomID || (count == 0 && type != ROOM::kUserListFull)) return;
    if (!IsOf(roomID)) TV_LOG(ESYSLOG_WARNING, "[VumoTivoraImpl::OnUserUpdate] NOT FOR THIS ROOM");
    m_callbacks.OnUserUpdate(users, count, type);
}

void RoomLogin::OnOnlineCount(int count, const char* roomID) {
    m_callbacks.OnUpdateOnlineCount(count, roomID);
}

}  // namespace VUMO::TIVORA
