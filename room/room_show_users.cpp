// Follows the users of the room. With the user-state flag the service tells every change and counts
// them, as it does for streams; without it a fetch gives one page, and changes are not reported.
#include <algorithm>
#include <unordered_map>

#include "base/log.h"
#include "room/public_records.h"
#include "room/room_show.h"

namespace VUMO::ROOM {

// Collects the users of the room in m_fetchedUsers and hands them to the application through
// ReportUsers. m_roomInfo.userStateFlag picks the way: with it, OnGetCurrentUserList asks for
// further pages until the last, merges the pushes that came meanwhile and reports a full list, and
// later pushes are checked against m_userSeq and reported as increments. The collected users are
// let go with the report, so the application has to apply increments to a list of its own. Both
// ways feed UpdateAnchorInfo, which keeps the session's anchor current.
static constexpr char kTag[] = "RoomShow";

void VumoRoomShow::GetServerUserList() {
    // The wish is noted before the checks, so it outlasts a call that is refused.
    m_userListWanted = true;
    if (m_state != State::LoggedIn || m_isQueryingUserList) {
        TV_LOG(ESYSLOG_ERROR, "[GetServerStreamList] is %s",
               m_isQueryingUserList ? "querying" : "not login");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[GetServerStreamList]");
    m_fetchedUsers.clear();
    m_pendingUserUpdates.clear();
    m_userSeqBeforeQuery = m_userSeq;
    // GetServerLatestUserList sets the opposite, so in either mode the two fetch in different
    // orders. Later pages reuse the member and keep the order.
    m_userListAscending = !m_roomInfo.userStateFlag;
    GetServerUserListWithPage(0);
}

void VumoRoomShow::GetServerLatestUserList() {
    m_userListWanted = true;
    if (m_state != State::LoggedIn || m_isQueryingUserList) {
        TV_LOG(ESYSLOG_NOTICE, "[GetServerLatestUserList] is %s",
               m_isQueryingUserList ? "querying" : "not login");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[GetServerLatestUserList]");
    m_fetchedUsers.clear();
    m_userSeqBeforeQuery = m_userSeq;
    m_userListAscending = m_roomInfo.userStateFlag;
    GetServerUserListWithPage(0);
}

void VumoRoomShow::GetServerUserListWithPage(uint32_t index) {
    TV_LOG(ESYSLOG_NOTICE, "GetServerUserListWithPage] page %u", index);
    m_isQueryingUserList = m_roomClient->GetCurrentUserList(index, m_userListAscending);
}

// The application still has the list before: its number makes the next push or heartbeat fetch
// anew.
void VumoRoomShow::AbandonUserList() {
    m_isQueryingUserList = false;
    // Example: the number was 20 and page 0 made it 25. Back at 20, a push of one user numbered 26
    // doesn't fit 21 and starts a new fetch.
    m_userSeq = m_userSeqBeforeQuery;
    m_fetchedUsers.clear();
    m_pendingUserUpdates.clear();
}

void VumoRoomShow::OnGetCurrentUserList(int code, uint32_t index, const UserListRsp& rsp) {
    if (!CheckSafeCallback(rsp.roomID, code)) return AbandonUserList();
    if (code != 0) {
        TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] errorCode %d", code);
        return AbandonUserList();
    }
    if (!m_isQueryingUserList) return;  // a page of a fetch that was given up
    TV_LOG(ESYSLOG_NOTICE,
           "[OnGetCurrentUserList] vecUserList %zu, before %u current %u, server %u "
           "userSeq %u",
           rsp.users.size(), index, rsp.lastIndex, rsp.serverIndex, rsp.userSeq);
    const std::string self = m_setting.GetUserID();
    for (const RoomUser& user : rsp.users) {
        if (user.userID == self) {
            TV_LOG(ESYSLOG_WARNING, "[OnGetCurrentUserList] is self userId");
        } else {
            m_fetchedUsers.push_back(user);
        }
    }
    // Without the flag this page is the whole result. An empty one isn't reported, whereas an
    // empty full list is, since that tells the application that nobody else is there.
    if (!m_roomInfo.userStateFlag) {
        m_isQueryingUserList = false;
        if (m_fetchedUsers.empty()) return;
        // The member is emptied before the callback and the application gets a local copy, so a
        // fetch started from the callback can't disturb it.
        const auto users = std::exchange(m_fetchedUsers, {});
        UpdateAnchorInfo(users);
        TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] increase, user number: %zu", users.size());
        return ReportUsers(users, kUserListIncrement);
    }

    // Page 0 sets the number from which pushes during the fetch go on: if it says 30, a push of
    // one user with 31 fits. Taking the number from later pages too could overtake a push that is
    // still on its way.
    if (index == 0) m_userSeq = static_cast<int>(rsp.userSeq);
    if (rsp.serverIndex != rsp.lastIndex) {
        // Pages that don't advance would go on for ever.
        if (rsp.lastIndex < index || m_fetchedUsers.size() > kMaxUsers) {
            TV_LOG(ESYSLOG_ERROR, "[OnGetCurrentUserList] no end in sight: asked %u, got %u of %u",
                   index, rsp.lastIndex, rsp.serverIndex);
            return AbandonUserList();
        }
        TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] fetch next page %u", rsp.lastIndex + 1);
        // Example: page 0 was asked for and the answer has lastIndex 99 and serverIndex 250, so
        // the next request starts at 100.
        return GetServerUserListWithPage(rsp.lastIndex + 1);
    }
    m_isQueryingUserList = false;
    MergePendingUserUpdates();
    const auto users = std::exchange(m_fetchedUsers, {});
    UpdateAnchorInfo(users);
    TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] total, user number: %zu", users.size());
    ReportUsers(users, kUserListFull);
}

void VumoRoomShow::OnRecvUserInfoUpdateMsg(const std::vector<RoomUser>& users,
                                           const std::string& roomID, int userSeq) {
    if (!CheckSafeCallback(roomID)) return;
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvUserInfoUpdateMsg] userInfo %zu, userSeq %d, m_userSeq %d",
           users.size(), userSeq, m_userSeq);
    if (!m_roomInfo.userStateFlag) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvUserInfoUpdateMsg] don't need user update");
        return UpdateAnchorInfo(users);
    }
    if (int64_t{m_userSeq} + static_cast<int64_t>(users.size()) != userSeq) {
        TV_LOG(ESYSLOG_ERROR,
               "[OnRecvUserInfoUpdateMsg] seq is not same, current is %d, server is %d", m_userSeq,
               userSeq);
        return GetServerUserList();
    }
    // Moves on for updates that are queued below as well; otherwise the next push during the fetch
    // wouldn't fit.
    m_userSeq = userSeq;
    if (m_isQueryingUserList) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvUserInfoUpdateMsg] get push while querying");
        m_pendingUserUpdates.insert(m_pendingUserUpdates.end(), users.begin(), users.end());
        return;
    }
    if (users.empty()) return;
    UpdateAnchorInfo(users);
    ReportUsers(users, kUserListIncrement);
}

void VumoRoomShow::ReportUsers(const std::vector<RoomUser>& users, VumoUserUpdateType type) {
    const std::string roomID = m_roomInfo.session.roomID;
    const auto array = MakeUserInfoArray(users);
    m_callbackCenter->OnUserUpdate(array.data(), array.size(), roomID.c_str(), type);
}

// Replays the queued pushes in their order on the fetched users. A change that the pages already
// contain has no effect: deleting someone absent or adding someone present is passed over.
void VumoRoomShow::MergePendingUserUpdates() {
    const auto updates = std::exchange(m_pendingUserUpdates, {});
    if (updates.empty()) return;
    std::unordered_map<std::string, size_t> present;
    for (size_t i = 0; i < m_fetchedUsers.size(); ++i) present.emplace(m_fetchedUsers[i].userID, i);
    for (const RoomUser& update : updates) {
        const auto known = present.find(update.userID);
        if (update.updateFlag == kUserDeleted && known != present.end()) {
            // Marked, not erased, to keep the positions in present valid. With A and B fetched,
            // deleting and adding A again marks the first A and appends another, which leaves B
            // and A.
            m_fetchedUsers[known->second].updateFlag = kUserDeleted;
            present.erase(known);
        } else if (update.updateFlag == kUserAdded && known == present.end()) {
            present.emplace(update.userID, m_fetchedUsers.size());
            m_fetchedUsers.push_back(update);
        }
    }
    std::erase_if(m_fetchedUsers, [](const RoomUser& u) { return u.updateFlag == kUserDeleted; });
}

// A user who isn't audience and isn't deleted becomes the anchor. If there are several, the last
// one in the list wins.
void VumoRoomShow::UpdateAnchorInfo(const std::vector<RoomUser>& users) {
    RoomSession& session = m_roomInfo.session;
    for (const RoomUser& user : users) {
        if (user.role == kRoleAudience || user.updateFlag == kUserDeleted ||
            user.userID == session.anchorUserID)
            continue;
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::UpdateAnchorInfo] anchor updateed %s",
               user.userID.c_str());
        session.anchorUserID = user.userID;
        session.anchorUserName = user.userName;
    }
}

}  // namespace VUMO::ROOM
