/*
 * Keeps what is said in rooms in memory, by room ID, and answers the requests about it. The
 * constructor registers handlers with the room service, which calls them under the rooms' lock;
 * that lock is what guards m_rooms, so nothing here may touch it from elsewhere. Room,
 * conversation, big-room and reliable messages each take the next number of their own count, go
 * out as a push, and return that number or ID to the sender. A client that lost a push of a room
 * message or a reliable one can fetch it afterwards, as these two are stored.
 */
#include "service/talk_service.h"

#include <algorithm>
#include <ctime>

namespace standin {
namespace {

// Small, so that a client has to ask several times even for a short history.
constexpr int kPageSize = 3;  // however many are asked for

using Value = rapidjson::Value;

// A missing key and a value of another type both read as empty. The JSON must be an object, as
// FindMember requires.
std::string Text(const Value& json, const char* key) {
    const auto found = json.FindMember(key);
    return found != json.MemberEnd() && found->value.IsString() ? found->value.GetString() : "";
}

// Like Text, with 0 as the fallback; a number that doesn't fit into 32 bits also reads as 0.
int Number(const Value& json, const char* key) {
    const auto found = json.FindMember(key);
    return found != json.MemberEnd() && found->value.IsInt() ? found->value.GetInt() : 0;
}

// Counts in whole seconds, so the result ends in 000 and messages of the same second share a time.
int64_t NowMs() {
    return int64_t(time(nullptr)) * 1000;
}

}  // namespace

// The handlers keep a pointer to this object, so it has to outlive the serving of requests.
TalkService::TalkService(RoomService& service) : m_service(service) {
    const std::pair<const char*, Answer (TalkService::*)(const RoomCall&)> operations[] = {
        {kMessages, &TalkService::OnMessages}, {kBigRoom, &TalkService::OnBigRoom},
        {kReliable, &TalkService::OnReliable}, {kRelay, &TalkService::OnRelay},
        {kSignals, &TalkService::OnSignal},
    };
    // The init capture copies the member pointer into the handler, which outlives this loop and
    // its array.
    for (const auto& [path, operation] : operations)
        service.On(path, [this, operation = operation](const RoomCall& call) {
            return (this->*operation)(call);
        });
    // Tells the newest number of each type of reliable message, by which a client can notice that
    // it missed a push. An unknown room gets an empty entry in m_rooms and so an empty array.
    service.AddToHeartbeat = [this](const std::string& roomId, JsonWriter& json) {
        AddArray(json, "trans_seqs", m_rooms[roomId].reliable, [&](const auto& entry) {
            Add(json, "trans_type", entry.first);
            Add(json, "trnas_seq", entry.second.seq);
        });
    };
}

// One path carries five operations, told apart by the subcommand. A missing or unknown one is
// refused.
Answer TalkService::OnMessages(const RoomCall& call) {
    switch (call.Number("push_subcmd")) {
        case 3001:
            return SendMessage(call);
        case 3002:
            return PullMessages(call);
        case 3101:
            return CreateConversation(call);
        case 3102:
            return TellConversation(call);
        case 3105:
            return SendToConversation(call);
        default:
            return RoomCall::Reply(RoomService::kBadRequest);
    }
}

// --- Room messages ---

static void AddMessage(JsonWriter& json, const auto& message) {
    Add(json, "id_name", message.userId);
    Add(json, "nick_name", message.userName);
    Add(json, "role", 2);
    Add(json, "msg_id", message.id);
    Add(json, "msg_category", message.category);
    Add(json, "msg_type", message.type);
    Add(json, "msg_priority", message.priority);
    Add(json, "msg_content", message.content);
    // Taken when the message is written out, since none is stored: a pull gives the time of the
    // pull.
    Add(json, "send_time", NowMs());
}

// Stores the message and pushes it to the others in the room; the sender learns its number from
// the answer.
Answer TalkService::SendMessage(const RoomCall& call) {
    Room& room = m_rooms[call.roomId];
    const auto contents = call.Contents();
    // Numbers have no gaps because messages are only appended: message n stands at index n - 1, on
    // which PullMessages relies.
    const int id = int(room.messages.size()) + 1;
    room.messages.push_back({.id = id,
                             .userId = call.userId,
                             .userName = call.Text("nick_name"),
                             .content = Text(contents, "msg_content"),
                             .type = Number(contents, "msg_type"),
                             .category = Number(contents, "msg_category"),
                             .priority = Number(contents, "msg_priority")});
    std::vector<Message> pushed = {room.messages.back()};
    if (m_pushesNumbersOnly) pushed.clear();
    m_service.PushToOthers(call, 13001, Json([&](JsonWriter& json) {
                               Add(json, "room_id", call.roomId);
                               // The last message that the push brings, beside the last one that
                               // exists. With numbers only, the third message is announced as 2
                               // and 3, which shows the client that one is left to fetch.
                               Add(json, "ret_msg_id", pushed.empty() ? id - 1 : id);
                               Add(json, "server_msg_id", id);
                               AddArray(json, "msg_data", pushed,
                                        [&](const Message& m) { AddMessage(json, m); });
                           }));
    return call.ReplyContents(Json([&](JsonWriter& json) { Add(json, "msg_id", id); }));
}

// Gives a page from the asked number on, upwards for sort type 0 and downwards otherwise.
Answer TalkService::PullMessages(const RoomCall& call) {
    const std::vector<Message>& all = m_rooms[call.roomId].messages;
    const auto contents = call.Contents();
    const int from = Number(contents, "msg_id");
    const int count = std::min(Number(contents, "msg_count"), kPageSize);
    const bool isAscending = Number(contents, "sort_type") == 0;
    std::vector<Message> page;
    const int size = int(all.size());
    // Upwards, a start below 1 becomes 1; downwards, 0 means the newest and a start past the end
    // is cut to it. With five messages and ten asked for, from 0 gives 1, 2, 3 upwards and 5, 4, 3
    // downwards. An upward start past the end gives an empty page.
    for (int id = isAscending ? std::max(from, 1)
                  : from == 0 ? size
                              : std::min(from, size);
         id >= 1 && id <= size && int(page.size()) < count; id += isAscending ? 1 : -1)
        page.push_back(all[size_t(id) - 1]);
    return call.ReplyContents(Json([&](JsonWriter& json) {
        // Where the page ended, from which the client can go on; an empty page reports the newest
        // number instead.
        Add(json, "ret_msg_id", page.empty() ? size : page.back().id);
        Add(json, "server_msg_id", size);
        AddArray(json, "msg_data", page, [&](const Message& m) { AddMessage(json, m); });
    }));
}

// --- Conversations ---

Answer TalkService::CreateConversation(const RoomCall& call) {
    Room& room = m_rooms[call.roomId];
    const auto contents = call.Contents();
    // Conversations are never removed, so the count plus one is a free ID: the first is
    // conversation-1.
    const std::string id = "conversation-" + std::to_string(room.conversations.size() + 1);
    Conversation& conversation = room.conversations[id];
    conversation.name = Text(contents, "cvst_name");
    conversation.creator = call.userId;
    // The members are those listed in the request; the creator isn't added to them by himself.
    if (contents.HasMember("user_ids"))
        for (const Value& user : contents["user_ids"].GetArray())
            conversation.members.emplace_back(Text(user, "id_name"), Text(user, "nick_name"));
    return call.ReplyContents(Json([&](JsonWriter& json) { Add(json, "cvst_id", id); }));
}

Answer TalkService::TellConversation(const RoomCall& call) {
    const auto& conversations = m_rooms[call.roomId].conversations;
    // Looks up with find, so that asking for an unknown ID doesn't create a conversation.
    const auto found = conversations.find(Text(call.Contents(), "cvst_id"));
    if (found == conversations.end()) return RoomCall::Reply(RoomService::kBadRequest);
    return call.ReplyContents(Json([&](JsonWriter& json) {
        Add(json, "cvst_name", found->second.name);
        Add(json, "cvst_creator", found->second.creator);
        Add(json, "create_time", 1600000000);
        AddArray(json, "user_ids", found->second.members, [&](const auto& member) {
            Add(json, "id_name", member.first);
            Add(json, "nick_name", member.second);
        });
    }));
}

Answer TalkService::SendToConversation(const RoomCall& call) {
    auto& conversations = m_rooms[call.roomId].conversations;
    const auto contents = call.Contents();
    const auto found = conversations.find(Text(contents, "cvst_id"));
    if (found == conversations.end()) return RoomCall::Reply(RoomService::kBadRequest);
    // Each conversation counts for itself, from 1. Only the number is kept, so the text reaches
    // members by push alone.
    const int id = ++found->second.lastMessage;
    const std::string push = Json([&](JsonWriter& json) {
        Add(json, "room_id", call.roomId);
        Add(json, "cvst_id", found->first);
        Add(json, "id_name", call.userId);
        Add(json, "nick_name", call.Text("nick_name"));
        Add(json, "msg_id", id);
        Add(json, "msg_type", Number(contents, "msg_type"));
        Add(json, "msg_content", Text(contents, "msg_content"));
        Add(json, "send_time", NowMs());
    });
    // One text serves all receivers. The sender is skipped, as he has the number from the answer.
    for (const auto& [userId, name] : found->second.members)
        if (userId != call.userId) m_service.PushToUser(call.roomId, userId, 13105, push);
    return call.ReplyContents(Json([&](JsonWriter& json) { Add(json, "msg_id", id); }));
}

// --- The others ---

Answer TalkService::OnBigRoom(const RoomCall& call) {
    Room& room = m_rooms[call.roomId];
    const auto contents = call.Contents();
    // Checked first, because reading a missing member of a constant rapidjson value is an error.
    if (!contents.HasMember("msgs")) return RoomCall::Reply(RoomService::kBadRequest);
    const auto messages = contents["msgs"].GetArray();
    // Reserves a run of numbers for the whole batch: after 4, three messages become big-5 to big-7
    // and the count stands at 7.
    const int first = room.lastBigMessage + 1;
    room.lastBigMessage += int(messages.Size());
    // The position comes from the element's address, so the argument must be a reference into the
    // array and not a copy. Push and answer thereby give a message the same ID.
    const auto idOf = [&](const Value& message) {
        return "big-" + std::to_string(first + int(&message - messages.begin()));
    };
    m_service.PushToOthers(call, 14001, Json([&](JsonWriter& json) {
                               Add(json, "room_id", call.roomId);
                               AddArray(json, "msg_data", messages, [&](const Value& message) {
                                   Add(json, "id_name", call.userId);
                                   Add(json, "nick_name", call.Text("nick_name"));
                                   Add(json, "msg_id", idOf(message));
                                   Add(json, "msg_type", Number(message, "msg_type"));
                                   Add(json, "msg_category", Number(message, "msg_category"));
                                   Add(json, "msg_content", Text(message, "msg_content"));
                                   Add(json, "msg_timestamp", NowMs());
                               });
                           }));
    return call.ReplyContents(Json([&](JsonWriter& json) {
        AddArray(json, "result", messages, [&](const Value& message) {
            // The client's own ID goes back beside the new one, to let it match the results with
            // what it sent.
            Add(json, "bigmsg_client_id", std::stoll(Text(message, "bigmsg_client_id")));
            Add(json, "bigmsg_id", idOf(message));
        });
    }));
}

// Keeps only the newest message of each type. Subcommand 5001 replaces it; any other subcommand
// just reads it.
Answer TalkService::OnReliable(const RoomCall& call) {
    auto& messages = m_rooms[call.roomId].reliable;
    const std::string type = call.Text("trans_type");
    const bool isNew = call.Number("trans_subcmd") == 5001;
    // A type seen for the first time starts from a default entry with 0, so its first number is 1.
    if (isNew)
        messages[type] = {messages[type].seq + 1, call.userId, call.Text("nick_name"),
                          call.Text("trans_data")};
    // A read of a type that was never sent ends here. Since find adds nothing, such a type doesn't
    // turn up in heartbeats either.
    const auto found = messages.find(type);
    if (found == messages.end()) return RoomCall::Reply(RoomService::kBadRequest);
    const Reliable& newest = found->second;
    const std::string text = Json([&](JsonWriter& json) {
        Add(json, "room_id", call.roomId);
        Add(json, "trans_type", type);
        Add(json, "trans_data", newest.data);
        Add(json, "trans_seq", newest.seq);
        Add(json, "trans_idname", newest.userId);
        Add(json, "trans_nickname", newest.userName);
        Add(json, "trans_send_time", NowMs());
        Add(json, "trans_role", 2);
    });
    // The others get the same text that the answer carries; a mere read pushes nothing.
    if (isNew) m_service.PushToOthers(call, 15001, text);
    return RoomCall::Reply(0, text);
}

// Nobody else is told: the sender gets his data back as a result, "ping" as "result of ping".
Answer TalkService::OnRelay(const RoomCall& call) {
    return RoomCall::Reply(0, Json([&](JsonWriter& json) {
                               Add(json, "relay_type", call.Text("relay_type"));
                               Add(json, "relay_data", "result of " + call.Text("relay_data"));
                           }));
}

Answer TalkService::OnSignal(const RoomCall& call) {
    if (!call.json.HasMember("dst_ids")) return RoomCall::Reply(RoomService::kBadRequest);
    // Pushes carry the request's subcommand plus 10000, as with 3105 and 13105 for conversations.
    const int subCommand = int(call.Number("push_subcmd")) + 10000;
    // The message is passed on unread to each receiver listed, the sender too if he is among them.
    for (const Value& receiver : call.json["dst_ids"].GetArray())
        m_service.PushToUser(call.roomId, Text(receiver, "id_name"), subCommand,
                             call.Text("push_message"));
    return RoomCall::Reply(0);
}

}  // namespace standin
