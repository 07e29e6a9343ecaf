#include "room/session_requests.h"

#include <utility>

#include "base/log.h"
#include "room/pending_logouts.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";

JsonMember ConfigList(const RoomInfo& info) {
    return {"config_list", JsonObject{{"room_create_flag", info.roomCreateFlag ? 1 : 0},
                                      {"user_state_flag", info.userStateFlag ? 1 : 0}}};
}

// For logouts that nobody hears of. They are waited for like the others.
AnswerHandler Silent() {
    return [token = GetPendingLogouts().Begin()](const RoomAnswer&) {};
}

}  // namespace

std::shared_ptr<RoomInfo> SessionRequests::CopyRoom() const {
    auto room = std::make_shared<RoomInfo>(m_room.info);
    room->customToken = m_room.info.customToken;
    room->session.sessionID = m_room.info.session.sessionID;
    room->session.uid = m_room.info.session.uid;
    return room;
}

void SessionRequests::Login(AnswerHandler onAnswer) {
    const RoomInfo& info = m_room.info;
    const auto login = m_login = std::make_shared<OpenLogin>();
    login->onAnswer = std::move(onAnswer);
    login->room = CopyRoom();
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
                          .wantsStale = true},
                         [this, login](RoomAnswer& answer) { OnLoginAnswer(login, answer); });
}

void SessionRequests::OnLoginAnswer(const std::shared_ptr<OpenLogin>& login, RoomAnswer& answer) {
    const bool isLatest = login == m_login;
    if (isLatest) m_login = nullptr;
    if (!login->onLeft) {
        if (isLatest) login->onAnswer(answer);
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnLoginRoomResult] Already logout");
    RoomSession& session = login->room->session;
    if (answer.result == 0) {
        const RoomLoginRsp rsp = ReadLogin(answer.data, m_room.nowMs());
        if (rsp.sessionID) session.sessionID = rsp.sessionID;
        session.uid = rsp.uid;
    }
    if (session.sessionID) return SendLogout(login->onLeft, login->room);
    RoomAnswer left;  // he never was in
    login->onLeft(left);
}

void SessionRequests::Logout(AnswerHandler onLeft) {
    if (!onLeft) onLeft = Silent();
    if (m_login) {
        m_login->onLeft = std::move(onLeft);
    } else {
        SendLogout(std::move(onLeft), CopyRoom());
    }
}

bool SessionRequests::GiveUpLogin() {
    const auto login = std::exchange(m_login, nullptr);
    if (!login) return false;
    if (!login->onLeft) login->onLeft = Silent();
    return true;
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
