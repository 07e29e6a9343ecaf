// The requests that begin and end a session.
//
// Only the answer to a login names the session that it opens. So the logout of a login under way
// waits for it, and a login that nobody wants any more is followed by a logout too: else the
// service would list the user until it gives him up.
//
// Requests may overtake each other on their way, and the service keeps the session of the login
// that came last. So a login waits until an earlier one to the same room is answered or has failed,
// or has been on its way for so long that it must have arrived: its service may never answer. Only
// on the room task.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/timer.h"
#include "room/room_feature.h"

namespace VUMO::ROOM {

class SessionRequests : public CVUMOTimer {
public:
    explicit SessionRequests(RoomContext& room) : m_room(room) {}

    // Hears only of the latest login, and not of one that is logged out or given up.
    void Login(AnswerHandler onAnswer);
    void Logout(AnswerHandler onLeft = nullptr);
    // Nobody wants the login under way any more. False: there is none.
    bool GiveUpLogin();

    void OnTimer(unsigned /*id*/) override { SendWaitingLogin(); }

private:
    struct OpenLogin {
        std::shared_ptr<RoomInfo> room;  // with the session before, if there is one
        AnswerHandler onAnswer;
        AnswerHandler onLeft;  // given: nobody wants it any more
        int64_t sentMs = 0;
        // A later one is on its way: another try would take its place.
        std::shared_ptr<std::atomic<bool>> isOvertaken = std::make_shared<std::atomic<bool>>(false);
    };

    // Sends the latest login, unless it has to wait for another one.
    void SendLogin();
    void SendWaitingLogin() {
        if (m_login && !IsSent(m_login)) SendLogin();
    }
    void OnLoginAnswer(const std::shared_ptr<OpenLogin>& login, RoomAnswer& answer);
    // The room as it is now, with its session.
    std::shared_ptr<RoomInfo> CopyRoom() const;
    bool IsSent(const std::shared_ptr<OpenLogin>& login) const {
        return std::ranges::find(m_sent, login) != m_sent.end();
    }
    // Ends what is left of a login that nobody wants.
    void Leave(const OpenLogin& login);
    // The same for one that still waits, and for what it waits for.
    void LeaveUnsent(const OpenLogin& login);
    void SendLogout(AnswerHandler onLeft, std::shared_ptr<const RoomInfo> room);

    RoomContext& m_room;
    std::shared_ptr<OpenLogin> m_login;              // the latest one
    std::vector<std::shared_ptr<OpenLogin>> m_sent;  // without an answer yet
};

}  // namespace VUMO::ROOM
