#include "service/room_service.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace standin {

namespace {

void AddStreams(JsonWriter& json, const std::vector<RoomStream>& streams) {
    AddArray(json, "stream_info", streams, [&](const RoomStream& stream) {
        Add(json, "id_name", stream.userId);
        Add(json, "nick_name", "name of " + stream.userId);
        Add(json, "stream_id", stream.streamId);
        Add(json, "stream_sid", "sid-" + stream.streamId);
        Add(json, "extra_info", stream.extraInfo);
        Add(json, "title", "");
        Add(json, "stream_ver", stream.version);
        Add(json, "create_time", 1600000000000);
    });
}

int64_t NowMs() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

}  // namespace

std::string RoomCall::Text(const char* key) const {
    const auto found = json.FindMember(key);
    return found != json.MemberEnd() && found->value.IsString() ? found->value.GetString() : "";
}

int64_t RoomCall::Number(const char* key) const {
    const auto found = json.FindMember(key);
    return found != json.MemberEnd() && found->value.IsInt64() ? found->value.GetInt64() : 0;
}

rapidjson::Document RoomCall::Contents() const {
    rapidjson::Document contents;
    if (contents.Parse(Text("push_message").c_str()).HasParseError() || !contents.IsObject())
        contents.SetObject();
    return contents;
}

Answer RoomCall::Reply(int code, const std::string& data) {
    return {.body =
                "{\"code\":" + std::to_string(code) + ",\"message\":\"\",\"data\":" + data + "}"};
}

Answer RoomCall::ReplyContents(const std::string& contents) const {
    return Reply(0, Json([&](JsonWriter& answer) {
                     Add(answer, "room_id", roomId);
                     Add(answer, "push_message", contents);
                 }));
}

RoomService::RoomService(HttpTable& http, const Secrets& secrets, PushServer& push)
    : m_secrets(secrets), m_http(http), m_push(push) {
    const std::pair<const char*, Answer (RoomService::*)(const RoomCall&)> operations[] = {
        {kLogin, &RoomService::Login},         {kLogout, &RoomService::Logout},
        {kHeartbeat, &RoomService::Heartbeat}, {kStreams, &RoomService::StreamRequest},
        {kUsers, &RoomService::UserList},
    };
    for (const auto& [path, operation] : operations)
        On(path, [this, operation = operation](const RoomCall& call) {
            return (this->*operation)(call);
        });
}

void RoomService::On(const std::string& path, Operation operation) {
    m_http.On("POST", path, [this, path, operation = std::move(operation)](const Request& request) {
        return Serve(path, request.body, operation);
    });
}

Answer RoomService::Serve(const std::string& path, const std::string& body,
                          const Operation& operation) {
    const auto text = DecipherBody(body, m_secrets);
    if (!text) return RoomCall::Reply(kBadRequest);

    std::unique_lock lock(m_mutex);
    m_requests[path].push_back(*text);
    if (const int ms = std::exchange(m_delays[path], 0)) {
        lock.unlock();
        std::this_thread::sleep_for(std::chrono::milliseconds(ms));
        lock.lock();
    }
    const auto replaced = m_replacements.find(path);
    if (replaced != m_replacements.end() && replaced->second.count != 0) {
        if (replaced->second.count > 0) --replaced->second.count;
        return replaced->second.answer;
    }
    // A client that missed the answer repeats the same bytes.
    if (const auto known = m_answers.find(*text); known != m_answers.end()) return known->second;
    RoomCall call;
    if (call.json.Parse(text->c_str()).HasParseError() || !call.json.IsObject() || !IsSigned(call))
        return RoomCall::Reply(kBadRequest);
    call.roomId = call.Text("room_id");
    call.userId = call.Text("id_name");

    if (path != kLogin) {
        const auto& sessions = m_rooms[call.roomId].sessions;
        const auto session = sessions.find(call.userId);
        if (session == sessions.end() || int64_t(session->second.id) != call.Number("session_id"))
            return RoomCall::Reply(kIllegalSession);
    }
    return m_answers[*text] = operation(call);
}

bool RoomService::IsSigned(const RoomCall& call) const {
    if (call.Number("appid") != m_secrets.appId) return false;
    if (m_secrets.appSign.empty()) return true;
    const std::string text = std::to_string(m_secrets.appId) +
                             std::to_string(call.Number("timestamp")) +
                             Hex(m_secrets.appSign.substr(0, 16));
    return call.Text("signature") == Hex(Md5(text));
}

Answer RoomService::Login(const RoomCall& call) {
    if (call.roomId.empty() || call.userId.empty()) return RoomCall::Reply(kBadRequest);
    Room& room = m_rooms[call.roomId];
    const uint64_t uid = m_uids.try_emplace(call.userId, 1001 + m_uids.size()).first->second;
    const Session session{++m_lastSession, uid};
    ChangeUser(call.roomId, room, {call.userId, call.Text("nick_name"), int(call.Number("role"))},
               true);
    room.sessions[call.userId] = session;

    const std::string token = "vp-" + std::to_string(session.id);
    const std::string key = Hex(Md5("key of " + token));
    m_push.Allow(token, key, uid);
    const auto anchor = std::find_if(room.users.begin(), room.users.end(),
                                     [](const User& user) { return user.role == 1; });

    return RoomCall::Reply(0, Json([&](JsonWriter& json) {
                               Add(json, "id", int64_t(uid));
                               AddArray(json, "push_servers", std::vector{m_push.Port()},
                                        [&](int port) {
                                            Add(json, "push_ip", "127.0.0.1");
                                            Add(json, "push_port", port);
                                        });
                               Add(json, "token_key", key);
                               Add(json, "vp_key", token);
                               Add(json, "tv_key", "tv-" + std::to_string(session.id));
                               Add(json, "hb_interval", m_intervalMs);
                               Add(json, "hb_timeout", m_timeoutMs);
                               AddStreams(json, room.streams);
                               Add(json, "stream_seq", room.streamSeq);
                               Add(json, "session_id", int64_t(session.id));
                               Add(json, "room_id", call.roomId);
                               Add(json, "online_count", int64_t(room.users.size()));
                               Add(json, "ret_timestamp", NowMs());
                               AddWindows(json);
                               if (anchor == room.users.end()) return;
                               json.Key("anchor_info");
                               json.StartObject();
                               Add(json, "anchor_id_name", anchor->id);
                               Add(json, "anchor_nick_name", anchor->name);
                               json.EndObject();
                           }));
}

Answer RoomService::Logout(const RoomCall& call) {
    Room& room = m_rooms[call.roomId];
    room.sessions.erase(call.userId);
    ChangeUser(call.roomId, room, {call.userId}, false);
    return RoomCall::Reply(0, Json([&](JsonWriter& json) { Add(json, "room_id", call.roomId); }));
}

Answer RoomService::Heartbeat(const RoomCall& call) {
    const Room& room = m_rooms[call.roomId];
    return RoomCall::Reply(0, Json([&](JsonWriter& json) {
                               Add(json, "room_id", call.roomId);
                               Add(json, "stream_seq", room.streamSeq);
                               Add(json, "user_seq", room.userSeq);
                               Add(json, "online_count", int64_t(room.users.size()));
                               Add(json, "hb_interval", m_intervalMs);
                               Add(json, "hb_timeout", m_timeoutMs);
                               AddWindows(json);
                               if (AddToHeartbeat) AddToHeartbeat(call.roomId, json);
                           }));
}

void RoomService::AddWindows(JsonWriter& json) const {
    Add(json, "bigim_time_window", m_bigRoomWindowMs);
    Add(json, "dati_time_window", m_relayWindowMs);
}

Answer RoomService::StreamRequest(const RoomCall& call) {
    Room& room = m_rooms[call.roomId];
    const auto contents = call.Contents();
    const auto text = [&](const char* key) {
        return contents.HasMember(key) ? std::string(contents[key].GetString()) : "";
    };
    const std::string streamId = text("stream_id");
    switch (call.Number("push_subcmd")) {
        case 2001:
        case 2003:
            ChangeStream(call.roomId, {call.userId, streamId, text("extra_info")}, call.userId);
            break;
        case 2002:
            EndStream(call.roomId, streamId, call.userId);
            break;
        case 2004:
            return call.ReplyContents(Json([&](JsonWriter& json) {
                Add(json, "stream_seq", room.streamSeq);
                AddStreams(json, room.streams);
            }));
        default:
            return RoomCall::Reply(kBadRequest);
    }
    const auto known = std::find_if(room.streams.begin(), room.streams.end(),
                                    [&](const RoomStream& s) { return s.streamId == streamId; });
    return call.ReplyContents(Json([&](JsonWriter& json) {
        Add(json, "stream_sid", "sid-" + streamId);
        Add(json, "stream_ver", known == room.streams.end() ? 0 : known->version);
    }));
}

Answer RoomService::UserList(const RoomCall& call) {
    const Room& room = m_rooms[call.roomId];
    std::vector<User> users = room.users;
    if (call.Number("sort_type") == 1) std::reverse(users.begin(), users.end());
    const size_t first = std::min(size_t(call.Number("user_index")), users.size());
    const size_t end = std::min(first + m_pageSize, users.size());
    return RoomCall::Reply(
        0, Json([&](JsonWriter& json) {
            Add(json, "room_id", call.roomId);
            Add(json, "server_user_index", users.empty() ? 0 : int64_t(users.size()) - 1);
            Add(json, "ret_user_index", end == 0 ? 0 : int64_t(end) - 1);
            Add(json, "server_user_seq", room.userSeq);
            AddArray(json, "user_list",
                     std::vector<User>(users.begin() + long(first), users.begin() + long(end)),
                     [&](const User& user) {
                         Add(json, "id_name", user.id);
                         Add(json, "nick_name", user.name);
                         Add(json, "role", user.role);
                     });
        }));
}

void RoomService::PushToRoom(const Room& room, int subCommand, const std::string& payload,
                             const std::string& exceptUserId) {
    if (!m_isPushing) return;
    for (const auto& [userId, session] : room.sessions)
        if (userId != exceptUserId) PushTo(session, subCommand, payload);
}

void RoomService::PushTo(const Session& session, int subCommand, const std::string& payload) {
    // Those of big rooms come together with others.
    if (subCommand == 14001) {
        m_push.PushMerged(session.uid, {{uint32_t(subCommand), payload}});
    } else {
        m_push.Push(session.uid, uint32_t(subCommand), payload);
    }
}

void RoomService::PushToOthers(const RoomCall& call, int subCommand, const std::string& payload) {
    PushToRoom(m_rooms[call.roomId], subCommand, payload, call.userId);
}

void RoomService::PushToUser(const std::string& roomId, const std::string& userId, int subCommand,
                             const std::string& payload) {
    const auto& sessions = m_rooms[roomId].sessions;
    const auto session = sessions.find(userId);
    if (m_isPushing && session != sessions.end()) PushTo(session->second, subCommand, payload);
}

void RoomService::PushStream(const std::string& roomId, Room& room, int subCommand,
                             const RoomStream& stream, const std::string& exceptUserId) {
    ++room.streamSeq;
    PushToRoom(room, subCommand, Json([&](JsonWriter& json) {
                   Add(json, "room_id", roomId);
                   Add(json, "stream_seq", room.streamSeq);
                   AddStreams(json, {stream});
               }),
               exceptUserId);
}

void RoomService::ChangeUser(const std::string& roomId, Room& room, const User& user,
                             bool isThere) {
    const auto known = std::find_if(room.users.begin(), room.users.end(),
                                    [&](const User& other) { return other.id == user.id; });
    if (isThere == (known != room.users.end())) return;
    const User changed = isThere ? user : *known;
    if (isThere) {
        room.users.push_back(user);
    } else {
        room.users.erase(known);
    }
    ++room.userSeq;
    PushToRoom(room, 10001, Json([&](JsonWriter& json) {
                   Add(json, "room_id", roomId);
                   Add(json, "server_user_seq", room.userSeq);
                   AddArray(json, "user_list", std::vector{changed}, [&](const User&) {
                       Add(json, "action", isThere ? 1 : 2);
                       Add(json, "id_name", changed.id);
                       Add(json, "nick_name", changed.name);
                       Add(json, "role", changed.role);
                   });
               }));
}

void RoomService::AddStream(const std::string& roomId, const RoomStream& stream) {
    std::lock_guard lock(m_mutex);
    ChangeStream(roomId, stream, "");
}

void RoomService::ChangeStream(const std::string& roomId, const RoomStream& stream,
                               const std::string& exceptUserId) {
    Room& room = m_rooms[roomId];
    for (RoomStream& known : room.streams) {
        if (known.streamId != stream.streamId) continue;
        known.extraInfo = stream.extraInfo;
        ++known.version;
        return PushStream(roomId, room, 12003, known, exceptUserId);
    }
    room.streams.push_back(stream);
    PushStream(roomId, room, 12001, stream, exceptUserId);
}

void RoomService::RemoveStream(const std::string& roomId, const std::string& streamId) {
    std::lock_guard lock(m_mutex);
    EndStream(roomId, streamId, "");
}

void RoomService::EndStream(const std::string& roomId, const std::string& streamId,
                            const std::string& exceptUserId) {
    Room& room = m_rooms[roomId];
    const auto known =
        std::find_if(room.streams.begin(), room.streams.end(),
                     [&](const RoomStream& stream) { return stream.streamId == streamId; });
    if (known == room.streams.end()) return;
    RoomStream removed = *known;
    ++removed.version;  // clients ignore what is no newer than they know
    room.streams.erase(known);
    PushStream(roomId, room, 12002, removed, exceptUserId);
}

std::vector<RoomStream> RoomService::Streams(const std::string& roomId) const {
    std::lock_guard lock(m_mutex);
    const auto room = m_rooms.find(roomId);
    return room == m_rooms.end() ? std::vector<RoomStream>{} : room->second.streams;
}

void RoomService::AddUser(const std::string& roomId, const std::string& userId, int role) {
    std::lock_guard lock(m_mutex);
    ChangeUser(roomId, m_rooms[roomId], {userId, "name of " + userId, role}, true);
}

void RoomService::RemoveUser(const std::string& roomId, const std::string& userId) {
    std::lock_guard lock(m_mutex);
    ChangeUser(roomId, m_rooms[roomId], {userId}, false);
}

std::vector<std::string> RoomService::Users(const std::string& roomId) const {
    std::lock_guard lock(m_mutex);
    std::vector<std::string> ids;
    const auto room = m_rooms.find(roomId);
    if (room != m_rooms.end())
        for (const User& user : room->second.users) ids.push_back(user.id);
    return ids;
}

void RoomService::KickOut(const std::string& roomId, const std::string& userId, int reason) {
    std::lock_guard lock(m_mutex);
    Room& room = m_rooms[roomId];
    const auto session = room.sessions.find(userId);
    if (session == room.sessions.end()) return;
    m_push.Push(session->second.uid, 10002, Json([&](JsonWriter& json) {
                    Add(json, "id_name", userId);
                    Add(json, "room_id", roomId);
                    Add(json, "session_id", int64_t(session->second.id));
                    Add(json, "kickout_reason", reason);
                }));
    room.sessions.erase(session);
    ChangeUser(roomId, room, {userId}, false);
}

void RoomService::ForgetSession(const std::string& roomId, const std::string& userId) {
    std::lock_guard lock(m_mutex);
    m_rooms[roomId].sessions.erase(userId);
}

void RoomService::SetPushing(bool on) {
    std::lock_guard lock(m_mutex);
    m_isPushing = on;
}

void RoomService::SetHeartbeat(int intervalMs, int timeoutMs) {
    std::lock_guard lock(m_mutex);
    m_intervalMs = intervalMs;
    m_timeoutMs = timeoutMs;
}

void RoomService::SetWindows(int bigRoomMs, int relayMs) {
    std::lock_guard lock(m_mutex);
    m_bigRoomWindowMs = bigRoomMs;
    m_relayWindowMs = relayMs;
}

void RoomService::SetUserPageSize(unsigned size) {
    std::lock_guard lock(m_mutex);
    m_pageSize = size;
}

void RoomService::Override(const std::string& path, const Answer& answer, int count) {
    std::lock_guard lock(m_mutex);
    m_replacements[path] = {answer, count};
}

void RoomService::OverrideCode(const std::string& path, int code, int count) {
    Override(path, RoomCall::Reply(code), count);
}

void RoomService::EndOverride(const std::string& path) {
    std::lock_guard lock(m_mutex);
    m_replacements.erase(path);
}

void RoomService::DelayNext(const std::string& path, int ms) {
    std::lock_guard lock(m_mutex);
    m_delays[path] = ms;
}

std::vector<std::string> RoomService::Requests(const std::string& path) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_requests.find(path);
    return found == m_requests.end() ? std::vector<std::string>{} : found->second;
}

}  // namespace standin
