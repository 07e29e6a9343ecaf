// A feature of a room: its requests, their answers, and what is pushed about it.
//
// The session owns one object of each feature and tells it what happens. A new feature is a class
// of its own, and a member of VumoRoomShow. Only on the room task.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/time_util.h"
#include "room/push_commands.h"
#include "room/room_callback_center.h"
#include "room/room_request.h"

namespace VUMO::ROOM {

class RoomFeature;

enum class RoomState { LoggingIn = 1, LoggedIn = 2, LoggedOut = 3 };

// What the session shares with its features.
struct RoomContext {
    const Setting& setting;
    CallbackCenter& callbacks;
    IRoomRequests& requests;
    std::function<uint32_t()> nextSendSeq;           // numbers that the application learns
    std::function<void()> onIllegalSession = [] {};  // the service no longer knows the session
    std::function<uint64_t()> nowMs = GetCurrentTimeMs;

    RoomInfo info;
    RoomState state = RoomState::LoggedOut;
    bool isLeaving = false;  // a logout was sent, and its answer is still to come
    // Rises when the room ends: what was asked before is nobody's any more. A login again, or a
    // lost connection, doesn't end it.
    uint64_t stay = 0;
    std::vector<RoomFeature*> features;

    bool IsLoggedIn() const { return state == RoomState::LoggedIn; }
    // The handler is called once, later, unless the room has ended by then.
    void Ask(RoomRequest request, AnswerHandler handler);
};

class RoomFeature {
public:
    explicit RoomFeature(RoomContext& room) : m_room(room) { room.features.push_back(this); }
    RoomFeature(const RoomFeature&) = delete;
    RoomFeature& operator=(const RoomFeature&) = delete;
    virtual ~RoomFeature() = default;

    // The session logs in, for the first time or again.
    virtual void OnLoginSent() {}
    virtual void OnLoginAnswer(const AV::CVumoJson& /*data*/) {}
    // Requests pass, after a login and after a connection that was lost.
    virtual void OnReady() {}
    virtual void OnHeartBeat(const AV::CVumoJson& /*data*/) {}
    // False: not this feature's.
    virtual bool OnPush(uint32_t /*command*/, const AV::CVumoJson& /*push*/) { return false; }
    // The room ended: forget everything, tell nobody.
    virtual void Reset() {}

protected:
    // A text of the application's that is to be sent.
    struct Sent {
        std::string_view text;
        size_t max = std::string_view::npos;
        bool mayBeEmpty = false;
        const char* what = "content";  // in the log
    };
    // Why this can't be sent now: kRoomNotLoggedIn or kRoomBadArgument, which is logged. 0: it can.
    int Refuse(const char* operation, std::initializer_list<Sent> texts = {}) const;

    RoomContext& m_room;
};

// What users say to each other isn't the log's business: a line only tells whether they did.
inline const char* Hidden(const std::string& text) {
    return text.empty() ? "" : "***";
}

// What room requests for streams, messages and signals say: a number for what is asked, and the
// contents as a JSON text of their own. Answers carry their contents the same way.
JsonObject RequestMembers(int command, const JsonObject& contents);
// Not valid after a refusal.
AV::CVumoJson AnswerContents(const RoomAnswer& answer);

}  // namespace VUMO::ROOM
