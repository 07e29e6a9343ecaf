// What users of a room say to each other: messages, conversations, reliable messages, relays and
// signals. It reaches the others over the push server, with numbers that grow.
#pragma once

#include <atomic>
#include <map>
#include <string>
#include <vector>

#include "service/room_service.h"

namespace standin {

class TalkService {
public:
    static constexpr const char* kMessages = "/tivora/im";
    static constexpr const char* kBigRoom = "/tivora/bigim";
    static constexpr const char* kReliable = "/tivora/trans";
    static constexpr const char* kRelay = "/tivora/relay";
    static constexpr const char* kSignals = "/tivora/signal";

    explicit TalkService(RoomService& service);

    // Pushes say only up to where there are room messages, for clients to fetch them.
    void SetPushesNumbersOnly(bool on) { m_pushesNumbersOnly = on; }

private:
    struct Message {
        int id = 0;
        std::string userId;
        std::string userName;
        std::string content;
        int type = 0;
        int category = 0;
        int priority = 0;
    };
    struct Conversation {
        std::string name;
        std::string creator;
        std::vector<std::pair<std::string, std::string>> members;
        int lastMessage = 0;
    };
    struct Reliable {
        int seq = 0;
        std::string userId;
        std::string userName;
        std::string data;
    };
    struct Room {
        std::vector<Message> messages;  // their numbers begin at 1
        std::map<std::string, Conversation> conversations;
        std::map<std::string, Reliable> reliable;  // by type
        int lastBigMessage = 0;
    };

    Answer OnMessages(const RoomCall& call);
    Answer SendMessage(const RoomCall& call);
    Answer PullMessages(const RoomCall& call);
    Answer CreateConversation(const RoomCall& call);
    Answer TellConversation(const RoomCall& call);
    Answer SendToConversation(const RoomCall& call);
    Answer OnBigRoom(const RoomCall& call);
    Answer OnReliable(const RoomCall& call);
    Answer OnRelay(const RoomCall& call);
    Answer OnSignal(const RoomCall& call);

    RoomService& m_service;
    // Under the rooms' lock.
    std::map<std::string, Room> m_rooms;
    std::atomic<bool> m_pushesNumbersOnly{false};
};

}  // namespace standin
