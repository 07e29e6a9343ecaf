// Follows the users of the room, and who its anchor is. With the user-state flag the service tells
// every change and counts them, as it does for streams; without it a fetch gives one page, and
// changes are not reported.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/timer.h"
#include "room/room_feature.h"

namespace VUMO::ROOM {

constexpr int32_t kUserAdded = 1;
constexpr int32_t kUserDeleted = 2;

struct RoomUser {
    std::string userID;
    std::string userName;
    int32_t updateFlag = 0;  // kUserAdded or kUserDeleted
    int32_t role = 0;        // VumoRoomRole
};
using UserList = std::vector<RoomUser>;

struct UserPage {
    UserList users;
    uint32_t lastIndex = 0;    // of the last user in this page
    uint32_t serverIndex = 0;  // of the last user that the service holds
    uint32_t userSeq = 0;
};
// False: there is no list in it, which is not the same as an empty one.
bool ReadUserPage(const AV::CVumoJson& data, const std::string& anchorUserID, UserPage& out);

class RoomUsers final : public RoomFeature, private CVUMOTimer {
public:
    using RoomFeature::RoomFeature;

    void GetServerUserList();
    void GetServerLatestUserList();

    void OnLoginSent() override;
    void OnHeartBeat(const AV::CVumoJson& data) override;
    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;
    void Reset() override;

private:
    // A service that lists more users than this is not believed; the fetch fails.
    static constexpr size_t kMaxUsers = 200000;
    // A path takes some 30 requests a minute. What is refused then is asked for again.
    static constexpr unsigned kPageWaitMs = 5000;
    static constexpr unsigned kMaxPageWaits = 24;

    void Fetch(const char* operation, bool timeAscending);
    void GetServerUserListWithPage(uint32_t index);
    void OnTimer(unsigned /*id*/) override { GetServerUserListWithPage(m_index); }
    void OnGetCurrentUserList(uint32_t index, RoomAnswer& answer);
    void Finish();
    void Abandon();
    void MergePendingUpdates();
    void UpdateAnchorInfo(const UserList& users);
    void Report(const UserList& users, VumoUserUpdateType type);

    int m_seq = 0;  // the service's count of user changes
    int m_seqBeforeQuery = 0;
    bool m_isQuerying = false;
    uint32_t m_query = 0;        // number of the latest fetch; answers to others are late
    uint32_t m_index = 0;        // where the page asked for begins
    unsigned m_waits = 0;        // in a row
    UserList m_fetched;          // pages of the running fetch
    UserList m_pending;          // pushed meanwhile
    bool m_isAscending = false;  // the order of the running fetch, the same for all its pages
    bool m_isWanted = false;     // the application has asked for a list
    bool m_isMissing = false;    // and the latest fetch failed: each heartbeat tries again
};

}  // namespace VUMO::ROOM
