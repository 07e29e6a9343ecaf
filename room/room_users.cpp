/*
 * Fetches the room's user list page by page, follows pushed changes to it and keeps the session's
 * anchor current. Fetch asks for page 0, OnGetCurrentUserList gathers users in m_fetched until the
 * last page, and Finish merges the pushes held in m_pending and reports. With userStateFlag the
 * list is complete, numbered by m_seq and continued by pushes; without it one page is reported as
 * an increment, and pushes serve just to update the anchor. Abandon gives up a fetch and restores
 * m_seq.
 */
#include "room/room_users.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr size_t kMaxListedUserID = 512;

}  // namespace

bool ReadUserPage(const AV::CVumoJson& data, const std::string& anchorUserID, UserPage& out) {
    AV::CVumoJson list;
    // Nothing has been written to the page at this point, so a failed read leaves it as it was.
    if (!ReadList(data, "user_list", "server_user_seq", list)) return false;
    out.lastIndex = data["ret_user_index"].GetUInt();
    out.serverIndex = data["server_user_index"].GetUInt();
    out.userSeq = data["server_user_seq"].GetUInt();
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const AV::CVumoJson item = list[i];
        // Listed users all start as added; MergePendingUpdates later uses the flag to mark those
        // who have left.
        RoomUser user{.userID = ReadText(item["id_name"]),
                      .userName = ReadText(item["nick_name"]),
                      .updateFlag = kUserAdded};
        // Skipping a user doesn't disturb the paging, which goes by the service's indexes and not
        // by the number of users kept.
        if (user.userID.empty() || user.userID.size() > kMaxListedUserID) continue;
        if (item.HasMember("role")) {
            user.role = item["role"].GetInt();
        } else {
            // Without a role in the answer, the session's anchor ID decides.
            user.role = user.userID == anchorUserID ? kRoleAnchor : kRoleAudience;
        }
        out.users.push_back(std::move(user));
    }
    return true;
}

void RoomUsers::Reset() {
    // Must come first: it may call Abandon, which writes the old number back into m_seq, and that
    // has to be zeroed afterwards.
    OnLoginSent();
    m_seq = 0;
    m_seqBeforeQuery = 0;
    m_isWanted = m_isMissing = false;
}

// Pages of two sessions don't make one list.
void RoomUsers::OnLoginSent() {
    if (m_isQuerying) Abandon();
    m_pending.clear();
}

void RoomUsers::GetServerUserList() {
    TV_LOG(ESYSLOG_NOTICE, "[GetUserList]");
    // The two public fetches ask for opposite orders under the same flag: with userStateFlag set
    // this one is descending, the other ascending.
    Fetch("GetServerUserList", !m_room.info.userStateFlag);
}

void RoomUsers::GetServerLatestUserList() {
    TV_LOG(ESYSLOG_NOTICE, "[GetLatestUserList");
    Fetch("GetServerLatestUserList", m_room.info.userStateFlag);
}

void RoomUsers::Fetch(const char* operation, bool timeAscending) {
    // Set even if the fetch is refused below, so that a request made before the login is caught up
    // by a heartbeat.
    m_isWanted = m_isMissing = true;
    if (!m_room.IsLoggedIn() || m_isQuerying) {
        TV_LOG(ESYSLOG_ERROR, "[%s] is %s", operation, m_isQuerying ? "querying" : "not login");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[%s]", operation);
    m_fetched.clear();
    m_pending.clear();
    // Page 0 overwrites m_seq, so the old number is kept for Abandon.
    m_seqBeforeQuery = m_seq;
    m_isAscending = timeAscending;
    m_isQuerying = true;
    m_waits = 0;
    // The pages of one fetch share this number; answers to an earlier fetch no longer match it.
    ++m_query;
    GetServerUserListWithPage(0);
}

void RoomUsers::GetServerUserListWithPage(uint32_t index) {
    TV_LOG(ESYSLOG_NOTICE, "[GetServerUserListWithPage] page %u", index);
    m_index = index;
    // The answer is checked against m_isQuerying as well as m_query, because Abandon clears the
    // first but leaves the number alone.
    m_room.Ask({.path = "/tivora/userlist",
                .name = "GetCurrentUserList",
                .answerText = "[GetCurrentUserList] error: %u, rsp: %s",
                .members = {{"user_index", index}, {"sort_type", m_isAscending ? 1 : 0}},
                .msgs = {{"CurrentIndex", index}, {"TimeAscend", m_isAscending}},
                .staleText = "Error on User seq"},
               [this, index, query = m_query](RoomAnswer& answer) {
                   if (query == m_query && m_isQuerying) OnGetCurrentUserList(index, answer);
               });
}

// The application still has the list before: its number makes the next push or heartbeat fetch
// anew.
void RoomUsers::Abandon() {
    KillTimer(kAllTimers);
    m_isQuerying = false;
    // If m_seq was 20 and page 0 made it 25, it returns to 20. A push of one user numbered 26 then
    // doesn't fit 21 and starts a new fetch. m_isMissing stays set too, which lets a heartbeat do
    // the same.
    m_seq = m_seqBeforeQuery;
    m_fetched.clear();
    m_pending.clear();
}

void RoomUsers::OnGetCurrentUserList(uint32_t index, RoomAnswer& answer) {
    // Being asked to slow down is no failure at first: the page is put off, up to kMaxPageWaits
    // times in a row, and m_isQuerying stays set so that no other fetch starts meanwhile. One
    // refusal more falls through and abandons the fetch.
    if (answer.result == kRoomTooManyRequests && ++m_waits <= kMaxPageWaits)
        return SetTimer(kPageWaitMs, 1, true);
    m_waits = 0;
    UserPage page;
    if (answer.result == 0 && !ReadUserPage(answer.data, m_room.info.session.anchorUserID, page))
        answer.result = kUnreadableAnswer;
    const std::string roomID = answer.data["room_id"].GetStdString();
    if (answer.result != 0 || (!roomID.empty() && roomID != m_room.info.session.roomID)) {
        TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] errorCode %d", answer.result);
        return Abandon();
    }
    TV_LOG(ESYSLOG_NOTICE,
           "[OnGetCurrentUserList] vecUserList %zu, before %u current %u, server %u userSeq %u",
           page.users.size(), index, page.lastIndex, page.serverIndex, page.userSeq);
    const std::string self = m_room.setting.GetUserID();
    for (RoomUser& user : page.users) {
        // This user is left out of the fetched list.
        if (user.userID != self) {
            m_fetched.push_back(std::move(user));
        } else {
            TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] is self userId");
        }
    }
    if (!m_room.info.userStateFlag) return Finish();

    // Taken from the first page alone. If page 0 says 40, a push of two users numbered 42 still
    // fits and is held for the merge; a number from a later page could already include it and
    // break the count.
    if (index == 0) m_seq = int(page.userSeq);
    if (page.serverIndex == page.lastIndex) return Finish();
    // Pages that don't advance would go on for ever.
    if (page.lastIndex < index || m_fetched.size() > kMaxUsers) {
        // An answer that ends at the index asked for still advances: 100 leads to 101. With 99 the
        // same users would be asked for again.
        TV_LOG(ESYSLOG_ERROR, "[OnGetCurrentUserList] no end in sight: asked %u, got %u of %u",
               index, page.lastIndex, page.serverIndex);
        return Abandon();
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] fetch next page %d", int(page.lastIndex) + 1);
    // Indexes are inclusive: after a page that ends at 99, the next begins at 100.
    GetServerUserListWithPage(page.lastIndex + 1);
}

void RoomUsers::Finish() {
    // Cleared before the report, so that the application can start a new fetch from the callback.
    m_isQuerying = m_isMissing = false;
    // Merged before the anchor is updated, so that users who left during the fetch aren't
    // considered and those who came are.
    MergePendingUpdates();
    const UserList users = std::exchange(m_fetched, {});
    UpdateAnchorInfo(users);
    // A full list is reported even when empty, since it replaces what the application has; an
    // empty increment would tell it nothing.
    if (m_room.info.userStateFlag) {
        TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] total, user number: %d", int(users.size()));
        return Report(users, kUserListFull);
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnGetCurrentUserList] increase, user number: %d", int(users.size()));
    if (!users.empty()) Report(users, kUserListIncrement);
}

void RoomUsers::OnHeartBeat(const AV::CVumoJson& data) {
    // A list that was asked for but never completed is fetched whatever the numbers say.
    if (m_isMissing && !m_isQuerying) return Fetch("GetServerUserList", m_isAscending);
    const int seq = int(data["user_seq"].GetUInt());
    if (!m_isWanted || !m_room.info.userStateFlag || m_seq == 0 || m_seq == seq || m_isQuerying)
        return;
    TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] user seq %d, current seq %d", m_seq, seq);
    GetServerUserList();
}

bool RoomUsers::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command != kPushUserInfo) return false;
    UserList users;
    const AV::CVumoJson list = push["user_list"];
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const AV::CVumoJson item = list[i];
        // Entries are kept even without an ID, unlike in ReadUserPage, because the check below
        // needs the number of changes the service counted.
        users.push_back({.userID = ReadText(item["id_name"]),
                         .userName = ReadText(item["nick_name"]),
                         .updateFlag = item["action"].GetInt(),
                         .role = item["role"].GetInt()});
    }
    const int seq = push["server_user_seq"].GetInt();
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvUserInfoUpdateMsg] userInfo %zu, userSeq %d, m_userSeq %d",
           users.size(), seq, m_seq);
    if (!m_room.info.userStateFlag) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvUserInfoUpdateMsg] don't need user update");
        UpdateAnchorInfo(users);
        return true;
    }
    // With m_seq 30, a push of three users must be numbered 33. The 64-bit sum can't overflow.
    if (int64_t{m_seq} + int64_t(users.size()) != seq) {
        TV_LOG(ESYSLOG_ERROR,
               "[OnRecvUserInfoUpdateMsg] seq is not same, current is %d, server is %d", m_seq,
               seq);
        GetServerUserList();
        return true;
    }
    m_seq = seq;
    if (m_isQuerying) {
        TV_LOG(ESYSLOG_NOTICE, "[OnRecvUserInfoUpdateMsg] get push while querying");
        // The list being fetched may or may not include these changes, so they wait for Finish.
        // m_seq has already moved on, which lets the next push fit.
        m_pending.insert(m_pending.end(), users.begin(), users.end());
        if (m_pending.size() > kMaxUsers) Abandon();
    } else if (!users.empty()) {
        UpdateAnchorInfo(users);
        Report(users, kUserListIncrement);
    }
    return true;
}

void RoomUsers::Report(const UserList& users, VumoUserUpdateType type) {
    const std::string roomID = m_room.info.session.roomID;
    const auto array = MakeArray<VumoUserInfo>(users, [](VumoUserInfo& to, const RoomUser& from) {
        to.updateFlag = from.updateFlag;
        to.role = from.role;
    });
    m_room.callbacks.OnUserUpdate(array.data(), unsigned(array.size()), roomID.c_str(), type);
}

void RoomUsers::MergePendingUpdates() {
    const UserList updates = std::exchange(m_pending, {});
    if (updates.empty()) return;
    std::unordered_map<std::string, size_t> present;
    // Maps each user to a position in m_fetched. The positions stay valid because users who leave
    // are first marked and are erased together at the end.
    for (size_t i = 0; i < m_fetched.size(); ++i) present.emplace(m_fetched[i].userID, i);
    for (const RoomUser& update : updates) {
        const auto known = present.find(update.userID);
        // Updates that the pages already include have no effect: adding a present user or deleting
        // an absent one is skipped. With A and B fetched, a pending delete and add of B marks the
        // old entry and appends a new one, leaving A and the new B.
        if (update.updateFlag == kUserDeleted && known != present.end()) {
            m_fetched[known->second].updateFlag = kUserDeleted;
            present.erase(known);
        } else if (update.updateFlag == kUserAdded && known == present.end()) {
            present.emplace(update.userID, m_fetched.size());
            m_fetched.push_back(update);
        }
    }
    std::erase_if(m_fetched, [](const RoomUser& u) { return u.updateFlag == kUserDeleted; });
}

void RoomUsers::UpdateAnchorInfo(const UserList& users) {
    RoomSession& session = m_room.info.session;
    for (const RoomUser& user : users) {
        // Whoever is present with a role other than audience becomes the anchor. If several
        // qualify, each replaces the one before, so the last in the list stays.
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
