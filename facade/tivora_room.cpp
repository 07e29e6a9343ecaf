// The room: its login, which waits for the service's initialisation data, and what it reports.
//
// Reports are copied and posted: the application hears of them in their order, after the room has
// finished its own work, and may end the room from inside.

#include <unistd.h>

#include <random>

#include "base/ids.h"
#include "base/time_util.h"
#include "facade/tivora_impl.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
constexpr int kNotForApplications = 104;  // a connection error that is left out

// Null records give an empty vector whatever the count says. Otherwise the posted job owns its
// copy, since the room's array need not outlive the report.
template <typename T>
std::vector<T> Copy(const T* records, unsigned count) {
    return records ? std::vector<T>(records, records + count) : std::vector<T>();
}

// Reason 2 and a rejected session have codes of their own; every other value, also one not known
// here, becomes kErrorKickedOut.
int KickOutCode(unsigned reason) {
    if (reason == 2) return kErrorKickedOut2;
    return reason == ROOM::kKickoutSessionRejected ? kErrorSessionRejected : kErrorKickedOut;
}

}  // namespace

bool VumoTivoraImpl::CheckRoomExist() const {
    if (m_room) return true;
    TV_LOG(ESYSLOG_ERROR, "[CheckRoomExist] object not alloc: InitSDK was not called");
    return false;
}

void VumoTivoraImpl::SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) {
    Post([=, this] {
        if (!CheckRoomExist()) return;
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetRoomConfig]");
        m_room->SetRoomConfig(audienceCreateRoom, userStateUpdate);
        // Kept here too, because OnLoginRoom() reads it to decide whether to ask for the user
        // list. Without a room neither the room nor this field is set.
        m_userStateUpdate = userStateUpdate;
    });
}

// Null is passed on as an empty token. The log gets the length and not the token itself.
void VumoTivoraImpl::SetCustomToken(const char* token) {
    RunOnMain([this, token = std::string(token ? token : "")] {
        if (!CheckRoomExist()) return;
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetCustomToken] %zu", token.size());
        m_room->SetCustomToken(token.c_str());
        ROOM::SetToken(token.c_str());
    });
}

// --- Login ---

bool VumoTivoraImpl::LoginRoom(const char* roomID, ROOM::VumoRoomRole role, const char* roomName) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] room: %s, role: %d",
           Shown(roomID), role);
    if (!roomID) {
        TV_LOG(ESYSLOG_ERROR, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] refused: no room ID");
        return false;
    }
    // Just a warning: the login is queued all the same, and DoLoginRoom() holds it until the
    // initialisation data are there. The true returned below says no more than that; the outcome
    // comes through OnLoginRoom.
    if (!m_inited)
        TV_LOG(ESYSLOG_WARNING,
               "KEY_LOGIN [VumoTivoraImpl::LoginRoom] waits for InitSDK, which was not called");
    RunOnMain([this, roomID = std::string(roomID), role,
               roomName = std::string(roomName ? roomName : "")] {
        DoLoginRoom(roomID, role, roomName);
    });
    return true;
}

// Returned by value, as m_user may change once the lock is released. A made-up user is stored, so
// later calls get the same one. If just the ID or just the name is missing, both are replaced.
VumoTivoraImpl::User VumoTivoraImpl::UserOrMadeUp() {
    std::lock_guard lock(m_userMutex);
    if (m_user.id.empty() || m_user.name.empty()) {
        std::random_device random;
        // The mask keeps 31 bits: 0xffffffff becomes 2147483647. With app ID 7 the user ID would
        // then begin "7_2147483647_", followed by time, process ID and sequence number.
        const auto number = [&] { return std::to_string(random() & 0x7fffffff); };
        m_user.id = std::to_string(m_appID) + "_" + number() + "_" +
                    std::to_string(GetCurrentTimeMs()) + "_" + std::to_string(getpid()) + "_" +
                    std::to_string(NextGlobalSeq());
        m_user.name = m_user.id;
    }
    return m_user;
}

// The AV channel is logged in first, then the login is stored, and the room is asked only if the
// data are there. When the channel refuses, m_login keeps what it held before.
void VumoTivoraImpl::DoLoginRoom(const std::string& roomID, ROOM::VumoRoomRole role,
                                 const std::string& roomName) {
    const User user = UserOrMadeUp();
    if (!AV::LoginChannel(user.id.c_str(), user.name.c_str(), roomID.c_str(), AV::kNetUnknown)) {
        TV_LOG(ESYSLOG_ERROR, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] login channel failed");
        // Posted, so the application hears of the failure after this job and not from inside it.
        Post([this, roomID] {
            m_callbacks.OnLoginRoom(kErrorChannelRefused, roomID.c_str(), nullptr, 0);
        });
        return;
    }
    if (m_login.state != Login::State::None)
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] is already login to %s",
               m_login.roomID.c_str());
    // Stored before the data are looked at: OnInitConfigDone() finds a waiting login here, and
    // LoginRoomInner() takes its arguments from here. A former login is overwritten.
    m_login = {Login::State::LoggingIn, roomID, roomName, role};

    if (!m_initConfig.isDone) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] waiting init finished");
    } else if (const int error = m_initConfig.error) {
        // The login stays held: the data are fetched again.
        TV_LOG(ESYSLOG_ERROR, "KEY_LOGIN [VumoTivoraImpl::LoginRoom] init finished, but failed");
        Post([this, roomID, error] { m_callbacks.OnLoginRoom(error, roomID.c_str(), nullptr, 0); });
    } else {
        LoginRoomInner();
    }
}

// Needs the data fetched and m_login filled. A true from the room says only that the login was
// taken; its result comes through OnLoginRoom().
void VumoTivoraImpl::LoginRoomInner() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoomInner] loginRoom %s, roomName %s",
           m_login.roomID.c_str(), m_login.roomName.c_str());
    if (!m_room) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LoginRoomInner] room is uninited");
        return;
    }
    const User user = UserOrMadeUp();
    const std::string roomID = m_login.roomID;
    if (m_room->LoginRoom(user.id.c_str(), user.name.c_str(), m_login.role, roomID.c_str(),
                          m_login.roomName.c_str()))
        return;
    // Cleared before the callback, so that a login begun from inside it is not wiped out. That
    // empties m_login.roomID, which is why the callback uses a copy.
    m_login = {};
    m_callbacks.OnLoginRoom(kErrorNotStarted, roomID.c_str(), nullptr, 0);
}

// Comes after every fetch of the data; the first success counts.
void VumoTivoraImpl::OnInitConfigDone(int error) {
    if (!m_room) {
        TV_LOG(ESYSLOG_NOTICE, "[OnInitConfigDone] already uninited");
        return;
    }
    // With the results 5, 0, 5 in a row the first two are taken and the third is ignored: a
    // success replaces an error, but not the reverse.
    if (m_initConfig.isDone && m_initConfig.error == 0) return;
    m_initConfig = {.isDone = true, .error = error};
    if (m_login.roomID.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::LoginRoomAfterInit] loginRoom %d", error);
    if (error == 0) return LoginRoomInner();
    // A login that was waiting is dropped when the fetch fails, whereas DoLoginRoom() holds one
    // that is asked for after the failure.
    const std::string roomID = std::exchange(m_login, {}).roomID;
    m_callbacks.OnLoginRoom(error, roomID.c_str(), nullptr, 0);
}

bool VumoTivoraImpl::LogoutRoom() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LogoutRoom]");
    RunOnMain([this] { DoLogoutRoom(); });
    return true;
}

// Plays and records are stopped first, while the channel is still logged in. The channel is logged
// out in either case; only the room's own logout depends on a former login.
void VumoTivoraImpl::DoLogoutRoom() {
    StopAllPlayRecord();
    // Read before ResetAllStates(), so the test below does not depend on what that leaves. A login
    // still waiting for the data counts as well.
    const bool wasInRoom = !m_login.roomID.empty();
    ResetAllStates();
    AV::LogoutChannel();
    if (!wasInRoom) {
        TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LogoutRoom] haven't call loginRoom");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LogoutRoom] called loginRoom before");
    if (CheckRoomExist()) m_room->LogoutRoom();
}

// --- What the room reports ---

void VumoTivoraImpl::OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                                 unsigned count) {
    if (!roomID) return;
    Post([this, error, roomID = std::string(roomID), streams = Copy(streams, count)] {
        // Checked when the job runs, since the login may have changed after the report. After a
        // login to A and then one to B, the answer for A meets B's ID and is dropped.
        if (m_login.state != Login::State::LoggingIn || m_login.roomID != roomID) {
            TV_LOG(ESYSLOG_WARNING, "[VumoTivoraImpl::OnLoginRoom] NOT WAITING THIS CALLBACK");
            return;
        }
        // After a failure only the state changes. The room ID stays, so a later LogoutRoom() still
        // reaches the room.
        m_login.state = error == 0 ? Login::State::LoggedIn : Login::State::None;
        if (error == 0 && m_userStateUpdate && m_room) m_room->GetUserList();
        m_callbacks.OnLoginRoom(error, roomID.c_str(), streams.empty() ? nullptr : streams.data(),
                                unsigned(streams.size()));
    });
}

void VumoTivoraImpl::OnLogoutRoom(int error, const char* roomID) {
    if (!roomID) return;
    Post([this, error, roomID = std::string(roomID)] {
        m_callbacks.OnLogoutRoom(error, roomID.c_str());
    });
}

void VumoTivoraImpl::OnKickOut(const char* roomID, unsigned reason) {
    if (!roomID) return;
    Post([this, reason, roomID = std::string(roomID)] {
        // A login in progress can be kicked out too; a report for another room is dropped.
        if (m_login.state == Login::State::None || m_login.roomID != roomID) return;
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnKickout]");
        m_login = {};
        m_callbacks.OnKickOut(KickOutCode(reason), roomID.c_str());
    });
}

void VumoTivoraImpl::OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) {
    if (!roomID || error == kNotForApplications) return;
    Post([this, state, error, roomID = std::string(roomID)] {
        switch (state) {
            case ROOM::kConnectDisconnected:
                // Of these states only the disconnect ends the login, so only this one is matched
                // against it. The application gets kErrorDisconnected in place of the room's own
                // error, while the other states pass theirs on.
                if (m_login.state == Login::State::None || m_login.roomID != roomID) return;
                TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnConnectState] disconnected");
                m_login = {};
                return m_callbacks.OnDisconnect(kErrorDisconnected, roomID.c_str());
            case ROOM::kConnectReconnected:
                return m_callbacks.OnReconnect(error, roomID.c_str());
            case ROOM::kConnectNetworkLost:
            case ROOM::kConnectReconnecting:
                return m_callbacks.OnTempBroken(error, roomID.c_str());
        }
    });
}

void VumoTivoraImpl::OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count,
                                  const char* roomID, ROOM::VumoUserUpdateType type) {
    if (!users || !roomID || count == 0) return;
    Post([this, users = Copy(users, count), roomID = std::string(roomID), type] {
        if (m_login.roomID != roomID)
            TV_LOG(ESYSLOG_WARNING, "[VumoTivoraImpl::OnUserUpdate] NOT FOR THIS ROOM");
        m_callbacks.OnUserUpdate(users.data(), unsigned(users.size()), type);
    });
}

void VumoTivoraImpl::OnUpdateOnlineCount(int count, const char* roomID) {
    // A string cannot hold null, so hasRoom keeps a null room apart from one with an empty ID.
    Post([this, count, hasRoom = roomID != nullptr, roomID = std::string(roomID ? roomID : "")] {
        m_callbacks.OnUpdateOnlineCount(count, hasRoom ? roomID.c_str() : nullptr);
    });
}

// Posted too: it must not overtake the list that came with the login. Records of deleted streams go
// on until their media end.
void VumoTivoraImpl::OnRecvStreamUpdated(ROOM::VumoStreamUpdateType type,
                                         const ROOM::VumoStreamInfo* streams, unsigned count,
                                         const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamUpdated] type: %d, count: %u, room: %s",
           type, count, Shown(roomID));
    Post([this, type, streams = Copy(streams, count), roomID = std::string(roomID ? roomID : "")] {
        m_callbacks.OnStreamUpdate(type, streams.data(), unsigned(streams.size()), roomID.c_str());
    });
}

void VumoTivoraImpl::OnRecvStreamInfoUpdated(const ROOM::VumoStreamInfo*, unsigned count,
                                             const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamInfoUpdated] count: %u, room: %s", count,
           Shown(roomID));
    // Told at once and not posted: just the count goes on, so there is nothing to copy.
    m_callbacks.OnStreamExtraInfoUpdated(count);
}

}  // namespace VUMO::TIVORA
