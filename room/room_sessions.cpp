/*
 * Keeps the table of logged-in rooms and passes the events of their single push connection on to
 * them. PushClientLogin() puts a room on the waiting list and starts, repeats or joins a login,
 * and OnPushLogin() works that list off. Pushed messages go to one session by the room ID in their
 * JSON, while connection events go to all of them. Sessions may log out or in while they are being
 * called, so the loops here work on copies of the IDs. When the last room is removed, the push
 * connection is logged out too.
 */
#include "room/room_sessions.h"

#include <algorithm>
#include <iterator>

#include "base/log.h"
#include "base/redact.h"
#include "room/push_commands.h"
#include "room/room_show.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomImpl";

namespace {

// What the log says of each push: its payload, and for which room it is.
struct PushTexts {
    uint32_t command;
    const char* payload;
    // Null where no second line is wanted; LogPush() then stops after the payload.
    const char* room;
};
// The texts are used as printf formats with exactly one string argument, so a new entry needs one
// %s in each text and no other placeholder.
constexpr PushTexts kPushTexts[] = {
    {kPushUserInfo, "[HandleRecvUserInfoMsg] receive %s",
     "[VumoRoomImpl::OnRecvUserInfoUpdateMsg] roomId %s"},
    {kPushKickOut, "[HandleRecvKickoutMsg] receive %s", nullptr},
    {kPushRequestJoin, "[HandleRecvRequestJoinMsg] receive %s",
     "[VumoRoomImpl::OnRecvRequestJoinMsg] roomId %s"},
    {kPushJoinResult, "[HandleRecvJoinLiveResult] recevie %s",
     "[VumoRoomImpl::OnRecvJoinLiveResultMsg] roomId %s"},
    {kPushInviteJoin, "[HandleRecvInviteJoinMsg] receive %s",
     "[VumoRoomImpl::OnRecvInviteJoinMsg] roomId %s"},
    {kPushEndJoin, "[HandleRecvEndJoinMsg] receive %s",
     "[VumoRoomImpl::OnRecvEndJoinLiveMsg] roomId %s"},
    {kPushCustomCommand, "[HandleRecvCustomMsg] recevie %s",
     "[VumoRoomImpl::OnRecvCustomCommandMsg] roomId %s"},
    {kPushStreamAdded, "[HandleRecvStreamAdded] %s",
     "[VumoRoomImpl::OnRecvStreamAddedMsg] roomId %s"},
    {kPushStreamDeleted, "[HandleRecvStreamDeleted] %s",
     "[VumoRoomImpl::OnRecvStreamDeletedMsg] roomId %s"},
    {kPushStreamUpdated, "[HandleRecvStreamUpdated] %s",
     "[VumoRoomImpl::OnRecvStreamUpdateMsg] roomId %s"},
    {kPushRoomMessage, "[HandleRecvRoomMsg] %s", "[VumoRoomImpl::OnRecvRoomMsg] roomId %s"},
    {kPushConversationMessage, "[HandleRecvConversationMsg] %s",
     "[VumoRoomImpl::OnRecvConversationMsg] roomId %s"},
    {kPushBigRoomMessage, "[HandleRecvBigRoomMessage] %s",
     "[VumoRoomImpl::OnRecvBigRoomMsg] roomId %s"},
    {kPushReliableMessage, "[HandleRecvReliableMessage] %s",
     "[VumoRoomImpl::OnRecvReliableMsg] roomId %s"},
};

void LogPush(uint32_t command, const std::string& json, const std::string& roomID) {
    const auto texts = std::ranges::find(kPushTexts, command, &PushTexts::command);
    // A command without an entry is merely not logged; OnPushed() still delivers it.
    if (texts == std::end(kPushTexts)) return;
    // What users say to each other isn't the log's business.
    vumolog_print(1, ESYSLOG_DEBUG, "VumoPush", __LINE__, texts->payload,
                  RedactSecrets(json, {"msg_content", "trans_data", "custom_content"}).c_str());
    if (texts->room) TV_LOG(ESYSLOG_NOTICE, texts->room, roomID.c_str());
}

}  // namespace

// The lambda holds a reference and reads the settings whenever it is called, so it sees a user
// number that a later login stores. The settings must therefore outlive this object.
RoomSessions::RoomSessions(const Setting& setting)
    : m_pushClient([&setting] {
          return PushUser{.appID = setting.GetAppID(),
                          .uid = setting.GetUID(),
                          .userID = setting.GetUserID(),
                          .userName = setting.GetUserName()};
      }) {}

void RoomSessions::Init() {
    m_pushClient.Init();
}

void RoomSessions::Uninit() {
    // Rooms and waiting list stay as they are; Clear() is the one that empties them.
    m_pushClient.Uninit();
    m_netState = NetState::Fresh;
}

void RoomSessions::Clear() {
    // The table is emptied before the connection ends, so an event raised while it closes finds no
    // session to call.
    m_sessions.clear();
    m_waiting.clear();
    m_pushClient.Uninit();
}

VumoRoomShow* RoomSessions::Find(const std::string& roomID) const {
    const auto found = m_sessions.find(roomID);
    return found == m_sessions.end() ? nullptr : found->second;
}

void RoomSessions::ForEachSession(
    const std::function<void(const std::string&, VumoRoomShow&)>& call) {
    // A call may erase entries, which would break an iterator over the map. So the IDs are copied
    // and looked up again one by one: with rooms a, b and c, if the call for a removes b, Find()
    // returns null for b and c is still called.
    std::vector<std::string> roomIDs;
    for (const auto& session : m_sessions) roomIDs.push_back(session.first);
    for (const std::string& roomID : roomIDs)
        if (VumoRoomShow* const show = Find(roomID)) call(roomID, *show);
}

void RoomSessions::UpdateRoomInfo(const std::string& roomID, VumoRoomShow* show) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateRoomInfo] update roomId %s, add new room", roomID.c_str());
    // Stores a plain pointer and replaces one already there. The session isn't owned here, so it
    // has to be removed before it is destroyed.
    m_sessions[roomID] = show;
}

void RoomSessions::RemoveRoom(const std::string& roomID, const VumoRoomShow* show, bool logout) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateRoomInfo] update roomId %s, remove room", roomID.c_str());
    const auto found = m_sessions.find(roomID);
    // The ID may stand for a newer session by now. If B has replaced A under the same ID, a late
    // removal of A must leave B in place.
    if (found == m_sessions.end() || found->second != show) {
        TV_LOG(ESYSLOG_WARNING, "[UpdateRoomInfo] can not find key");
        return;
    }
    m_sessions.erase(found);
    if (const auto waiting = std::find(m_waiting.begin(), m_waiting.end(), roomID);
        waiting != m_waiting.end()) {
        TV_LOG(ESYSLOG_NOTICE, "[UpdateRoomInfo] find in waint list %s", roomID.c_str());
        m_waiting.erase(waiting);
    }
    // The shared connection is given up with its last room, and the flag is just handed through.
    // Leaving one of two rooms keeps it open.
    if (m_sessions.empty()) m_pushClient.PushLogout(logout);
}

void RoomSessions::RemoveSession(const VumoRoomShow* show) {
    // The ID passed on belongs to the copied list in ForEachSession(), not to the map entry, so
    // RemoveRoom() can erase that entry and still use the ID.
    ForEachSession([&](const std::string& roomID, VumoRoomShow& session) {
        if (&session == show) RemoveRoom(roomID, show, true);
    });
}

bool RoomSessions::PushClientLogin(uint64_t uid, const std::vector<PushServer>& servers,
                                   const std::string& key, const std::string& roomID,
                                   const std::string& token) {
    // Entered before any login starts, since OnPushLogin() may come before the call below returns
    // and tells the rooms on this list.
    m_waiting.push_back(roomID);
    if (m_pushClient.IsLoggedIn()) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::PushClientLogin] already connect");
        const auto current = m_pushClient.GetConnectedServer();
        // An open connection is kept if its server is among those offered. Connected to A, the
        // list {A, B} leads to a relogin on it, while {C} falls through to a new login below.
        if (current && std::find(servers.begin(), servers.end(), *current) != servers.end())
            return m_pushClient.PushRelogin(key, token, servers);
    } else if (m_pushClient.IsConnecting()) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::PushClientLogin] connecting, roomId %s waits",
               roomID.c_str());
        return true;  // the login under way reports for this room too
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::PushClientLogin] disconnected, try connect %s",
               roomID.c_str());
    }
    // Replaces an open connection, but not when the login cannot work.
    return m_pushClient.PushLogin(uid, servers, key, token, this);
}

void RoomSessions::OnPushLogin(bool ok) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushLogin]");
    // Rooms may leave the list or join it while they are told.
    while (!m_waiting.empty()) {
        const std::string roomID = m_waiting.front();
        // Taken off before the call, so a session that changes the list from inside its handler
        // neither upsets the loop nor is told twice. An ID whose room has left meanwhile finds no
        // session and is skipped.
        m_waiting.erase(m_waiting.begin());
        if (VumoRoomShow* const show = Find(roomID)) show->OnPushLogin(ok);
    }
    // The connection served others before, and may have broken during this login. Rooms that are
    // logging in over HTTP ask for a push login themselves.
    ForEachSession([this, ok](const std::string& roomID, VumoRoomShow& show) {
        if (ok && show.IsReconnecting()) show.OnPushReloginSuccess();
        // Past this line the login has failed. Sessions that were logged in or reconnecting lose
        // the connection they relied on and are removed; the others stay in the table.
        if (ok || (!show.IsLoggedIn() && !show.IsReconnecting())) return;
        show.OnPushDisconnect();
        RemoveRoom(roomID, &show, false);
    });
}

void RoomSessions::OnPushReconnecting() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushReconnecting]");
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushReconnecting(); });
}

void RoomSessions::OnPushReloginSuccess() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushReloginSuccess]");
    // Left on the list, they would be told a second time at the end of the next push login.
    m_waiting.clear();  // among all rooms are those that joined the reconnection
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushReloginSuccess(); });
}

void RoomSessions::OnPushDisconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushDisconnect] run");
    m_netState = NetState::PushLost;
    m_waiting.clear();
    // Two passes: the sessions are told while the table is still whole, and removed afterwards.
    // The last removal also logs the push client out.
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushDisconnect(); });
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushDisconnect], remove Room Info");
    ForEachSession([this](const std::string& roomID, VumoRoomShow& show) {
        RemoveRoom(roomID, &show, false);
    });
}

void RoomSessions::OnDoPushInnerHandShake(bool ok) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnDoPushInnerHandShake]");
    ForEachSession(
        [=](const std::string&, VumoRoomShow& show) { show.OnDoPushInnerHandShake(ok); });
}

void RoomSessions::OnDoPushInnerLogin(int error) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnDoPushInnerLogin]");
    ForEachSession([=](const std::string&, VumoRoomShow& show) { show.OnDoPushInnerLogin(error); });
}

void RoomSessions::OnDoPushInnerConnect(bool ok, const std::string& address) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnDoPushInnerConnect]");
    ForEachSession(
        [&](const std::string&, VumoRoomShow& show) { show.OnDoPushInnerConnect(ok, address); });
}

void RoomSessions::OnPushMissed() {
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushMissed(); });
}

void RoomSessions::OnPushed(uint32_t command, const std::string& json, bool isMerged) {
    // Big room messages count only in merged form, and other commands only unmerged. A merged
    // kPushRoomMessage or an unmerged kPushBigRoomMessage is dropped before it is parsed.
    if (isMerged != (command == kPushBigRoomMessage)) return;
    const AV::CVumoJson push(json.c_str());
    const std::string roomID = push["room_id"].GetStdString();
    LogPush(command, json, roomID);
    VumoRoomShow* const show = Find(roomID);
    if (!show) {
        TV_LOG(ESYSLOG_ERROR, "[GetVumoRoomShow] cannot find roomId %s", roomID.c_str());
        return;
    }
    // A kick-out is handled here and not in the session alone, because the room must also leave
    // the table.
    if (command != kPushKickOut) return show->OnPush(command, push);
    // The reason is narrowed to two values: 2 stays 2, while 0 or 7 becomes 1.
    KickOut(*show, push["id_name"].GetStdString(), push["session_id"].GetUInt64(), roomID,
            push["kickout_reason"].GetInt() == 2 ? 2 : 1);
}

void RoomSessions::KickOut(VumoRoomShow& show, const std::string& userID, uint64_t sessionID,
                           const std::string& roomID, int reason) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnRecvKickoutMsg] roomId %s, sessionId %llu, reason: %d",
           roomID.c_str(), static_cast<unsigned long long>(sessionID), reason);
    // False means that the kick-out was for another user or session, and the room stays. On true
    // the session has already been reset, so the ID passed in must not refer to the session's own
    // string.
    if (!show.OnRecvKickoutMsg(userID, sessionID, reason)) return;
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnRecvKickoutMsg] remove TCP connect");
    RemoveRoom(roomID, &show, false);
}

void RoomSessions::HandleNetTypeDidChange(int type) {
    if (m_sessions.empty()) return;
    // The sessions change their own state first, so they no longer count as logged in when the
    // connection is cut below.
    ForEachSession(
        [=](const std::string&, VumoRoomShow& show) { show.HandleNetTypeDidChange(type); });
    const bool isLoggedIn = m_pushClient.IsLoggedIn();
    const int netState = static_cast<int>(m_netState);
    // Nothing is known about the network, so the connection is left alone. The sessions ignore
    // this type as well.
    if (type == kNetTypeUnknown) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::HandleNetTypeDidChange] logout Room, login: %d",
               isLoggedIn);
        return;
    }
    if (type == kNetTypeNone) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoRoomImpl::HandleNetTypeDidChange] logout Room, state: %d, netState %d",
               isLoggedIn, netState);
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] relogin Room, state: %d, netState %d",
               isLoggedIn, netState);
    }
    m_netState = NetState::NetChanged;
    // Made again by the next login, which every room has begun or begins when the network is back.
    m_waiting.clear();
    // Applies also to a change from one network to another, and to a login still under way: a
    // connection made over the old network isn't kept.
    if (!m_pushClient.IsDisconnected()) m_pushClient.Disconnect();
}

}  // namespace VUMO::ROOM
