// The requests that begin and end a session.
//
// Only the answer to a login names the session that it opens. So the logout of a login under way
// waits for it, and a login that nobody wants any more is followed by a logout too: else the
// service would list the user until it gives him up. Only on the room task.
#pragma once

#include <memory>

#include "room/room_feature.h"

namespace VUMO::ROOM {

class SessionRequests {
public:
    explicit SessionRequests(RoomContext& room) : m_room(room) {}

    // Hears only of the latest login, and not of one that is logged out or given up.
    void Login(AnswerHandler onAnswer);
    void Logout(AnswerHandler onLeft = nullptr);
    // Nobody wants the login under way any more. False: there is none.
    bool GiveUpLogin();

private:
    struct OpenLogin {
        std::shared_ptr<RoomInfo> room;  // with the session before, if there is one
        AnswerHandler onAnswer;
        AnswerHandler onLeft;  // given: nobody wants it any more
    };

    void OnLoginAnswer(const std::shared_ptr<OpenLogin>& login, RoomAnswer& answer);
    // The room as it is now, with its session.
    std::shared_ptr<RoomInfo> CopyRoom() const;
    void SendLogout(AnswerHandler onLeft, std::shared_ptr<const RoomInfo> room);

    RoomContext& m_room;
    std::shared_ptr<OpenLogin> m_login;
};

}  // namespace VUMO::ROOM
