// The room service's HTTP side: logins, heartbeats, stream and user lists of any number of rooms.
// Rooms come into being when they are first named. What changes in a room is pushed to those of its
// users who have a push connection.
//
// Any thread may call.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "service/cipher.h"
#include "service/http_table.h"
#include "service/push_server.h"

namespace standin {

struct RoomStream {
    std::string userId;
    std::string streamId;
    std::string extraInfo;
    int version = 1;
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
    void SetUserPageSize(unsigned size);

    // Gives the next requests to the path this answer instead; a negative count: all of them.
    void Override(const std::string& path, const Answer& answer, int count = -1);
    void OverrideCode(const std::string& path, int code, int count = -1);
    void EndOverride(const std::string& path);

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
    struct Call;  // one request, read
    using Operation = Answer (RoomService::*)(const Call&);

    Answer Serve(const std::string& path, const std::string& body, Operation operation);
    Answer Login(const Call& call);
    Answer Logout(const Call& call);
    Answer Heartbeat(const Call& call);
    Answer StreamList(const Call& call);
    Answer UserList(const Call& call);

    // With the lock held.
    bool IsSigned(const Call& call) const;
    void PushToRoom(const Room& room, int subCommand, const std::string& payload);
    void PushStream(const std::string& roomId, Room& room, int subCommand,
                    const RoomStream& stream);
    void ChangeUser(const std::string& roomId, Room& room, const User& user, bool isThere);

    const Secrets m_secrets;
    PushServer& m_push;

    mutable std::mutex m_mutex;
    std::map<std::string, Room> m_rooms;
    std::map<std::string, uint64_t> m_uids;  // by user ID
    std::map<std::string, std::vector<std::string>> m_requests;
    struct Replacement {
        Answer answer;
        int count = 0;
    };
    std::map<std::string, Replacement> m_replacements;
    uint64_t m_lastSession = 0;
    int m_intervalMs = 2000;
    int m_timeoutMs = 10000;
    unsigned m_pageSize = 100;
    bool m_isPushing = true;
};

}  // namespace standin
