// The sessions of the module and the push connection that they share.
#include <algorithm>

#include "base/log.h"
#include "room/room_impl.h"
#include "room/room_show.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomImpl";

bool VumoRoomImpl::CheckThread() const {
    if (m_task->IsCurrent() || !m_task->IsRunning()) return true;
    TV_LOG(ESYSLOG_ERROR, "[UpdateRoomInfo] update are not in same thread");
    return false;
}

VumoRoomShow* VumoRoomImpl::Find(const std::string& roomID) const {
    const auto found = m_sessions.find(roomID);
    return found == m_sessions.end() ? nullptr : found->second;
}

VumoRoomShow* VumoRoomImpl::GetVumoRoomShow(const std::string& roomID) const {
    VumoRoomShow* const show = Find(roomID);
    if (!show) TV_LOG(ESYSLOG_ERROR, "[GetVumoRoomShow] cannot find roomId %s", roomID.c_str());
    return show;
}

void VumoRoomImpl::ForEachSession(
    const std::function<void(const std::string&, VumoRoomShow&)>& call) {
    std::vector<std::string> roomIDs;
    for (const auto& session : m_sessions) roomIDs.push_back(session.first);
    for (const std::string& roomID : roomIDs)
        if (VumoRoomShow* const show = Find(roomID)) call(roomID, *show);
}

void VumoRoomImpl::UpdateRoomInfo(const std::string& roomID, VumoRoomShow* show) {
    if (!CheckThread()) return;
    TV_LOG(ESYSLOG_NOTICE, "[UpdateRoomInfo] update roomId %s, add new room", roomID.c_str());
    m_sessions[roomID] = show;
}

void VumoRoomImpl::RemoveRoom(const std::string& roomID, const VumoRoomShow* show, bool logout) {
    if (!CheckThread()) return;
    TV_LOG(ESYSLOG_NOTICE, "[UpdateRoomInfo] update roomId %s, remove room", roomID.c_str());
    const auto found = m_sessions.find(roomID);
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
    if (m_sessions.empty()) m_pushClient.PushLogout(logout);
}

void VumoRoomImpl::RemoveSession(const VumoRoomShow* show) {
    ForEachSession([&](const std::string& roomID, VumoRoomShow& session) {
        if (&session == show) RemoveRoom(roomID, show, true);
    });
}

bool VumoRoomImpl::PushClientLogin(uint64_t uid, const std::vector<PushServer>& servers,
                                   const std::string& key, const std::string& roomID,
                                   const std::string& token) {
    m_waiting.push_back(roomID);
    if (m_pushClient.IsLoggedIn()) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::PushClientLogin] already connect");
        const auto current = m_pushClient.GetConnectedServer();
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

void VumoRoomImpl::OnPushLogin(bool ok) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushLogin]");
    // Rooms may leave the list or join it while they are told.
    while (!m_waiting.empty()) {
        const std::string roomID = m_waiting.front();
        m_waiting.erase(m_waiting.begin());
        if (VumoRoomShow* const show = GetVumoRoomShow(roomID)) show->OnPushLogin(ok);
    }
    // The connection served others before, and may have broken during this login. Rooms that are
    // logging in over HTTP ask for a push login themselves.
    ForEachSession([this, ok](const std::string& roomID, VumoRoomShow& show) {
        if (ok && show.IsReconnecting()) show.OnPushReloginSuccess();
        if (ok || (!show.IsLoggedIn() && !show.IsReconnecting())) return;
        show.OnPushDisconnect();
        RemoveRoom(roomID, &show, false);
    });
}

void VumoRoomImpl::OnPushReconnecting() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushReconnecting]");
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushReconnecting(); });
}

void VumoRoomImpl::OnPushReloginSuccess() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushReloginSuccess]");
    m_waiting.clear();  // among all rooms are those that joined the reconnection
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushReloginSuccess(); });
}

void VumoRoomImpl::OnPushDisconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushDisconnect] run");
    m_netState = NetState::PushLost;
    m_waiting.clear();
    ForEachSession([](const std::string&, VumoRoomShow& show) { show.OnPushDisconnect(); });
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnPushDisconnect], remove Room Info");
    ForEachSession([this](const std::string& roomID, VumoRoomShow& show) {
        RemoveRoom(roomID, &show, false);
    });
}

void VumoRoomImpl::OnDoPushInnerHandShake(bool ok) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnDoPushInnerHandShake]");
    ForEachSession(
        [=](const std::string&, VumoRoomShow& show) { show.OnDoPushInnerHandShake(ok); });
}

void VumoRoomImpl::OnDoPushInnerLogin(int error) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnDoPushInnerLogin]");
    ForEachSession([=](const std::string&, VumoRoomShow& show) { show.OnDoPushInnerLogin(error); });
}

void VumoRoomImpl::OnDoPushInnerConnect(bool ok, const std::string& address) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnDoPushInnerConnect]");
    ForEachSession(
        [&](const std::string&, VumoRoomShow& show) { show.OnDoPushInnerConnect(ok, address); });
}

void VumoRoomImpl::HandleNetTypeDidChange(int type) {
    if (m_sessions.empty()) return;
    ForEachSession(
        [=](const std::string&, VumoRoomShow& show) { show.HandleNetTypeDidChange(type); });
    const bool loggedIn = m_pushClient.IsLoggedIn();
    if (type == kNetTypeUnknown) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::HandleNetTypeDidChange] logout Room, login: %d",
               loggedIn);
        return;
    }
    const int before = static_cast<int>(m_netState);
    if (type == kNetTypeNone) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoRoomImpl::HandleNetTypeDidChange] logout Room, state: %d, netState %d",
               loggedIn, before);
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[HandleNetTypeDidChange] relogin Room, state: %d, netState %d",
               loggedIn, before);
    }
    m_netState = NetState::NetChanged;
    // Made again by the next login, which every room has begun or begins when the network is back.
    m_waiting.clear();
    if (!m_pushClient.IsDisconnected()) m_pushClient.Disconnect();
}

void VumoRoomImpl::OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID,
                                    const std::string& roomID, int reason) {
    if (VumoRoomShow* const show = GetVumoRoomShow(roomID))
        KickOut(*show, userID, sessionID, roomID, reason);
}

void VumoRoomImpl::KickOut(VumoRoomShow& show, const std::string& userID, uint64_t sessionID,
                           const std::string& roomID, int reason) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnRecvKickoutMsg] roomId %s, sessionId %llu, reason: %d",
           roomID.c_str(), static_cast<unsigned long long>(sessionID), reason);
    if (!show.OnRecvKickoutMsg(userID, sessionID, reason)) return;
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::OnRecvKickoutMsg] remove TCP connect");
    RemoveRoom(roomID, &show, false);
}

template <typename... Params, typename... Args>
void VumoRoomImpl::Route(const char* name, const std::string& roomID,
                         void (VumoRoomShow::*method)(Params...), const Args&... args) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::%s] roomId %s", name, roomID.c_str());
    if (VumoRoomShow* const show = GetVumoRoomShow(roomID)) (show->*method)(args...);
}

void VumoRoomImpl::OnRecvRequestJoinMsg(const std::string& requestID, const std::string& fromUserID,
                                        const std::string& fromUserName,
                                        const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvRequestJoinLive, requestID, fromUserID,
          fromUserName, roomID);
}

void VumoRoomImpl::OnRecvJoinLiveResultMsg(const std::string& requestID,
                                           const std::string& fromUserID,
                                           const std::string& fromUserName, bool accepted,
                                           const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvJoinLiveResultMsg, requestID, fromUserID,
          fromUserName, accepted, roomID);
}

void VumoRoomImpl::OnRecvEndJoinLiveMsg(const std::string& requestID, const std::string& fromUserID,
                                        const std::string& fromUserName,
                                        const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvEndJoinLiveMsg, requestID, fromUserID,
          fromUserName, roomID);
}

void VumoRoomImpl::OnRecvInviteJoinMsg(const std::string& requestID, const std::string& fromUserID,
                                       const std::string& fromUserName, const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvInviteJoinMsg, requestID, fromUserID, fromUserName,
          roomID);
}

void VumoRoomImpl::OnRecvCustomCommandMsg(const std::string& requestID,
                                          const std::string& fromUserID,
                                          const std::string& fromUserName,
                                          const std::string& roomID, const std::string& content) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvCustomCommandMsg, requestID, fromUserID,
          fromUserName, roomID, content);
}

void VumoRoomImpl::OnRecvStreamAddedMsg(const std::vector<StreamInfo>& streams,
                                        const std::string& roomID, int streamSeq) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvStreamAddedMsg, streams, roomID, streamSeq);
}

void VumoRoomImpl::OnRecvStreamDeletedMsg(const std::vector<StreamInfo>& streams,
                                          const std::string& roomID, int streamSeq) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvStreamDeletedMsg, streams, roomID, streamSeq);
}

void VumoRoomImpl::OnRecvStreamUpdateMsg(const std::vector<StreamInfo>& streams,
                                         const std::string& roomID, int streamSeq) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvStreamUpdateMsg, streams, roomID, streamSeq);
}

void VumoRoomImpl::OnRecvUserInfoUpdateMsg(const std::vector<RoomUser>& users,
                                           const std::string& roomID, int userSeq) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvUserInfoUpdateMsg, users, roomID, userSeq);
}

void VumoRoomImpl::OnRecvRoomMsg(const std::vector<RoomMessage>& messages, int lastMessageID,
                                 int serverMessageID, const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvRoomMsg, messages, lastMessageID, serverMessageID,
          roomID);
}

void VumoRoomImpl::OnRecvConversationMsg(const ConversationMessage& message,
                                         const std::string& roomID,
                                         const std::string& conversationID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvConversationMsg, message, roomID, conversationID);
}

void VumoRoomImpl::OnRecvBigRoomMsg(const std::vector<BigRoomMessage>& messages,
                                    const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvBigRoomMsg, messages, roomID);
}

void VumoRoomImpl::OnRecvReliableMsg(const ReliableMessage& message, const std::string& roomID) {
    Route(__func__, roomID, &VumoRoomShow::OnRecvReliableMsg, message, roomID);
}

}  // namespace VUMO::ROOM
