/*
 * Turns logins and logouts into requests to /tivora/login and /tivora/logout. m_login is the
 * latest login, sent or still waiting; m_sent holds those that have left and have no answer yet.
 * SendLogin puts a login into m_sent at once, or leaves it to the timer or to the answer of an
 * earlier one. OnLoginAnswer takes it out again, then hands the answer on, drops it or logs the
 * session out, depending on whether the login is still the latest and whether onLeft is set.
 */
#include "room/session_requests.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/log.h"
#include "base/system.h"
#include "room/pending_logouts.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
// Counted from the sending of the earlier login: one sent at 10000 ms holds a later one back until
// 12000 ms at most.
constexpr int64_t kMostWaitMs = 2000;

JsonMember ConfigList(const RoomInfo& info) {
    return {"config_list", JsonObject{{"room_create_flag", info.roomCreateFlag ? 1 : 0},
                                      {"user_state_flag", info.userStateFlag ? 1 : 0}}};
}

// For logouts that nobody hears of. They are waited for like the others.
AnswerHandler Silent() {
    // The body has nothing to do; what counts is the token, held for as long as a copy of the
    // handler exists.
    return [token = GetPendingLogouts().Begin()](const RoomAnswer&) {};
}

}  // namespace

// A login's answer may come when m_room has changed. OnLoginAnswer writes the new session into
// this copy, and the logout reads it from there.
std::shared_ptr<RoomInfo> SessionRequests::CopyRoom() const {
    auto room = std::make_shared<RoomInfo>(m_room.info);
    room->customToken = m_room.info.customToken;
    room->session.sessionID = m_room.info.session.sessionID;
    room->session.uid = m_room.info.session.uid;
    return room;
}

// A login that this replaces is not logged out. If it was sent, it stays in m_sent, and its answer
// is dropped unless onLeft was set before.
void SessionRequests::Login(AnswerHandler onAnswer) {
    m_login = std::make_shared<OpenLogin>();
    m_login->onAnswer = std::move(onAnswer);
    m_login->room = CopyRoom();
    SendLogin();
}

void SessionRequests::SendLogin() {
    const auto login = m_login;
    const RoomSession& session = login->room->session;
    const int64_t nowMs = vumo_steady_ms();
    std::vector<std::shared_ptr<OpenLogin>> earlier;
    std::ranges::copy_if(m_sent, std::back_inserter(earlier), [&](const auto& sent) {
        return sent->room->session.roomID == session.roomID &&
               sent->room->session.userID == session.userID;
    });
    // m_sent is in the order of sending, so the last match is the newest. Sent at 5000 ms and
    // looked at again at 5600 ms, it sets the timer to 1400 ms.
    if (!earlier.empty() && nowMs < earlier.back()->sentMs + kMostWaitMs) {
        TV_LOG(ESYSLOG_NOTICE, "[SendLogin] waits for the answer to an earlier login");
        return SetTimer(unsigned(earlier.back()->sentMs + kMostWaitMs - nowMs), 1, true);
    }
    // The requests share these flags through isWithdrawn.
    for (const auto& sent : earlier) *sent->isOvertaken = true;
    login->sentMs = nowMs;
    // Entered before Send, so that an answer finds it here however early it comes.
    m_sent.push_back(login);
    const RoomInfo& info = m_room.info;
    m_room.requests.Send({.path = "/tivora/login",
                          .name = "LoginRoomHttp",
                          .answerText = "[LoginRoom] error: %u, rsp: %s",
                          // The service expects the key in every login, an empty one in the first.
                          .members = {{"room_name", info.roomName},
                                      ConfigList(info),
                                      {"tv_key", info.session.tvKey, JsonEmpty::kWritten}},
                          .msgs = {{"RoomId", info.session.roomID}},
                          .uploadStatistics = true,
                          .staleText = "Error on Login seq",
                          .wantsStale = true,
                          .isWithdrawn = login->isOvertaken},
                         [this, login](RoomAnswer& answer) { OnLoginAnswer(login, answer); });
}

void SessionRequests::OnLoginAnswer(const std::shared_ptr<OpenLogin>& login, RoomAnswer& answer) {
    // Must come before SendWaitingLogin, which would otherwise count this login among the earlier
    // ones and wait on.
    std::erase(m_sent, login);
    const bool isLatest = login == m_login;
    if (isLatest) m_login = nullptr;
    if (!login->onLeft) {
        // m_login is cleared by now, so the handler may start another login. None can be waiting
        // here, as this was the latest.
        if (isLatest) return login->onAnswer(answer);
    } else {
        TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] Already logout");
        RoomSession& session = login->room->session;
        // After a failure the copy keeps the session from before, if there was one, and Leave logs
        // that one out.
        if (answer.result == 0) {
            const RoomLoginRsp rsp = ReadLogin(answer.data, m_room.nowMs());
            if (rsp.sessionID) session.sessionID = rsp.sessionID;
            session.uid = rsp.uid;
        }
        Leave(*login);
    }
    SendWaitingLogin();
}

void SessionRequests::Logout(AnswerHandler onLeft) {
    if (!onLeft) onLeft = Silent();
    if (!m_login) return SendLogout(std::move(onLeft), CopyRoom());
    m_login->onLeft = std::move(onLeft);
    // A login that never left gets no answer to act on, so it ends here; with m_login empty the
    // timer finds nothing to send.
    if (!IsSent(m_login)) LeaveUnsent(*std::exchange(m_login, nullptr));
}

// Unlike Logout it forgets m_login even when it was sent: the request's own handler keeps the
// login alive until its answer. An onLeft given before stays.
bool SessionRequests::GiveUpLogin() {
    const auto login = std::exchange(m_login, nullptr);
    if (!login) return false;
    if (!login->onLeft) login->onLeft = Silent();
    if (!IsSent(login)) LeaveUnsent(*login);
    return true;
}

void SessionRequests::LeaveUnsent(const OpenLogin& login) {
    // The logins in m_sent can still open sessions, so the answer to each must lead to a logout.
    for (const auto& sent : m_sent)
        if (!sent->onLeft) sent->onLeft = Silent();
    Leave(login);
}

void SessionRequests::Leave(const OpenLogin& login) {
    // Without a session ID no request is made, and onLeft hears a default answer at once.
    if (login.room->session.sessionID) return SendLogout(login.onLeft, login.room);
    RoomAnswer left;  // he never was in
    login.onLeft(left);
}

void SessionRequests::SendLogout(AnswerHandler onLeft, std::shared_ptr<const RoomInfo> room) {
    const RoomSession& session = room->session;
    m_room.requests.Send(
        {.path = "/tivora/logout",
         .name = "RoomLogout",
         .answerText = "[Logout] error: %u, rsp: %s",
         .members = {ConfigList(*room)},
         .msgs = {{"RoomId", session.roomID}, {"RoomRole", uint32_t(session.role)}},
         .uploadStatistics = true,
         .ignoresLimit = true,
         .room = room},
        std::move(onLeft));
}

}  // namespace VUMO::ROOM
