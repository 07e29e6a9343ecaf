// The rooms that passed their HTTP login, and the one push connection that they share: it lives as
// long as there is such a room. Only on the room task.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "kernel/module/push/push_client.h"
#include "room/room_setting.h"

namespace VUMO::ROOM {

class VumoRoomShow;

class RoomSessions : private IVumoPushClientCallback {
public:
    explicit RoomSessions(const Setting& setting);

    void Init();
    // Ends the push connection.
    void Uninit();
    // The same, and forgets the rooms.
    void Clear();

    void UpdateRoomInfo(const std::string& roomID, VumoRoomShow* show);
    // Only the session that stands under the room's ID is removed.
    void RemoveRoom(const std::string& roomID, const VumoRoomShow* show, bool logout);
    // Whatever ID it stands under.
    void RemoveSession(const VumoRoomShow* show);

    // Starts or joins the push login; the session hears its end. False: there will be none.
    bool PushClientLogin(uint64_t uid, const std::vector<PushServer>& servers,
                         const std::string& key, const std::string& roomID,
                         const std::string& token);
    // The session's end if the kick-out is meant for it.
    void KickOut(VumoRoomShow& show, const std::string& userID, uint64_t sessionID,
                 const std::string& roomID, int reason);
    void HandleNetTypeDidChange(int type);

private:
    void OnPushLogin(bool ok) override;
    void OnPushLogout(bool) override {}
    void OnPushReconnecting() override;
    void OnPushReloginSuccess() override;
    void OnPushDisconnect() override;
    void OnPushMissed() override;
    void OnPushed(uint32_t command, const std::string& json, bool isMerged) override;
    void OnDoPushInnerHandShake(bool ok) override;
    void OnDoPushInnerLogin(int error) override;
    void OnDoPushInnerConnect(bool ok, const std::string& address) override;

    VumoRoomShow* Find(const std::string& roomID) const;
    // Calls every session, also when one of them removes others meanwhile.
    void ForEachSession(const std::function<void(const std::string&, VumoRoomShow&)>& call);

    VumoPushClient m_pushClient;
    std::map<std::string, VumoRoomShow*> m_sessions;  // by room ID
    std::vector<std::string> m_waiting;               // room IDs, for the end of the push login

    // What stands between the network and the log reader.
    enum class NetState { Fresh = 3, PushLost = 1, NetChanged = 2 };
    NetState m_netState = NetState::Fresh;
};

}  // namespace VUMO::ROOM
