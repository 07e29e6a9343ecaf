// The room service's HTTP side: logins, heartbeats, streams and users of any number of rooms.
// Rooms come into being when they are first named. What changes in a room is pushed to those of its
// users who have a push connection.
//
// Any thread may call.
#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "service/cipher.h"
#include "service/http_table.h"
#include "service/json_text.h"
#include "service/push_server.h"

namespace standin {

struct RoomStream {
    std::string userId;
    std::string streamId;
    std::string extraInfo;
    int version = 1;
};

// One request, read.
struct RoomCall {
    rapidjson::Document json;
    std::string roomId;
    std::string userId;

    std::string Text(const char* key) const;
    int64_t Number(const char* key) const;
    // The JSON text inside the request; an empty object without one.
    rapidjson::Document Contents() const;

    static Answer Reply(int code, const std::string& data = "{}");
    // A success, with a JSON text inside.
    Answer ReplyContents(const std::string& contents) const;
};

class RoomService {
public:
    static constexpr const char* kLogin = "/tivora/login";
    static constexpr const char* kLogout = "/tivora/logout";
    static constexpr const char* kHeartbeat = "/tivora/hb";
    static constexpr const char* kStreams = "/tivora/stream";
    static constexpr const char* kUsers = "/tivora/userlist";

    // Codes of its answers.
    static constexpr int kBadRequest = 100;      // not deciphered, or wrongly signed
    static constexpr int kNotLoggedIn = 105;     // 0x100069 at the client
    static constexpr int kIllegalSession = 141;  // 0x10008D
    static constexpr int kLoginAgain = 2001;     // 0x1007D1

    RoomService(HttpTable& http, const Secrets& secrets, PushServer& push);

    // For services that add to the rooms: what they do with requests of logged-in users, and what
    // they tell in heartbeats. Both are called under the rooms' lock, and may push.
    using Operation = std::function<Answer(const RoomCall&)>;
    void On(const std::string& path, Operation operation);
    std::function<void(const std::string& roomId, JsonWriter&)> AddToHeartbeat;
    void PushToOthers(const RoomCall& call, int subCommand, const std::string& payload);
    void PushToUser(const std::string& roomId, const std::string& userId, int subCommand,
                    const std::string& payload);

    // The room's streams. A stream that is there already changes its extra information.
    void AddStream(const std::string& room, const RoomStream& stream);
    void RemoveStream(const std::string& room, const std::string& streamId);
    std::vector<RoomStream> Streams(const std::string& room) const;
    // Users who log in and out count by themselves.
    void AddUser(const std::string& room, const std::string& userId, int role = 2);
    void RemoveUser(const std::string& room, const std::string& userId);
    std::vector<std::string> Users(const std::string& room) const;

    // Ends the user's session and tells him so.
    void KickOut(const std::string& room, const std::string& userId, int reason = 1);
    // Ends it without a word: his next request is refused as an illegal session.
    void ForgetSession(const std::string& room, const std::string& userId);

    // Changes without a push, as if it had been lost: only the numbers in the heartbeat tell.
    void SetPushing(bool on);

    // Intervals that logins and heartbeats announce. The client lets 31 requests a minute pass to
    // each path: at least 2000 ms.
    void SetHeartbeat(int intervalMs, int timeoutMs);
    // In which clients are to spread big-room messages and relays.
    void SetWindows(int bigRoomMs, int relayMs);
    void SetUserPageSize(unsigned size);

    // Gives the next requests to the path this answer instead; a negative count: all of them.
    void Override(const std::string& path, const Answer& answer, int count = -1);
    void OverrideCode(const std::string& path, int code, int count = -1);
    void EndOverride(const std::string& path);

    // The next request to the path is on its way for that long: later ones overtake it.
    void DelayNext(const std::string& path, int ms);

    // The deciphered JSON texts of the requests to a path, in order of arrival.
    std::vector<std::string> Requests(const std::string& path) const;

private:
    struct User {
        std::string id;
        std::string name;
        int role = 2;
    };
    struct Session {
        uint64_t id = 0;
        uint64_t uid = 0;
    };
    struct Room {
        std::vector<RoomStream> streams;
        int streamSeq = 1;
        std::vector<User> users;
        int userSeq = 1;
        std::map<std::string, Session> sessions;  // by user ID
    };

    Answer Serve(const std::string& path, const std::string& body, const Operation& operation);
    Answer Login(const RoomCall& call);
    Answer Logout(const RoomCall& call);
    Answer Heartbeat(const RoomCall& call);
    Answer StreamRequest(const RoomCall& call);
    Answer UserList(const RoomCall& call);
    void AddWindows(JsonWriter& json) const;

    // With the lock held. A user who changes something himself isn't told of it.
    bool IsSigned(const RoomCall& call) const;
    void PushToRoom(const Room& room, int subCommand, const std::string& payload,
                    const std::string& exceptUserId = "");
    void PushTo(const Session& session, int subCommand, const std::string& payload);
    void PushStream(const std::string& roomId, Room& room, int subCommand, const RoomStream& stream,
                    const std::string& exceptUserId);
    void ChangeStream(const std::string& roomId, const RoomStream& stream,
                      const std::string& exceptUserId);
    void EndStream(const std::string& roomId, const std::string& streamId,
                   const std::string& exceptUserId);
    void ChangeUser(const std::string& roomId, Room& room, const User& user, bool isThere);

    const Secrets m_secrets;
    HttpTable& m_http;
    PushServer& m_push;

    mutable std::mutex m_mutex;
    std::map<std::string, Room> m_rooms;
    std::map<std::string, uint64_t> m_uids;  // by user ID
    std::map<std::string, std::vector<std::string>> m_requests;
    std::map<std::string, Answer> m_answers;  // by request
    struct Replacement {
        Answer answer;
        int count = 0;
    };
    std::map<std::string, Replacement> m_replacements;
    std::map<std::string, int> m_delays;  // in ms, by path
    uint64_t m_lastSession = 0;
    int m_intervalMs = 2000;
    int m_timeoutMs = 10000;
    int m_bigRoomWindowMs = 0;
    int m_relayWindowMs = 0;
    unsigned m_pageSize = 100;
    bool m_isPushing = true;
};

}  // namespace standin
