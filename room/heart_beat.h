// The heartbeat that keeps a session. Its answers tell what has changed in the room, and whether
// there still is one.
#pragma once

#include <cstdint>
#include <functional>

#include "base/timer.h"
#include "room/room_feature.h"

namespace VUMO::ROOM {

class HeartBeat final : public RoomFeature, public CVUMOTimer {
public:
    struct Events {
        std::function<void()> loginAgain;  // the service wants it
        // The room is lost: why, and the code for the application.
        std::function<void(int error, int reported)> lost;
    };
    HeartBeat(RoomContext& room, Events events) : RoomFeature(room), m_events(std::move(events)) {}

    // The first one of a login comes soon.
    void Start();
    void Stop();
    void BeginAnew() { m_isFirst = true; }
    void Send();
    // Out of turn, but not so often that the service takes no more.
    void SendSoon();

    // Nothing is pushed until the login is complete: what changes meanwhile is soon asked for.
    void OnLoginSent() override { BeginAnew(); }
    void Reset() override;
    void OnTimer(unsigned /*id*/) override {
        if (m_room.IsLoggedIn()) Send();
    }

private:
    void OnAnswer(const RoomAnswer& answer);
    void Repeat();
    void HandleError(int code);
    void Apply(const AV::CVumoJson& data);

    const Events m_events;
    bool m_isFirst = true;  // until one was answered
    bool m_isTaken = true;  // one, since the service last wanted a new login, or it never did
    int m_failCount = 0;
};

}  // namespace VUMO::ROOM
