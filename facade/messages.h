// What the application says to the users of its room: messages, conversations, reliable messages,
// relays and custom commands. The room answers each by the callbacks.
//
// Any thread may call. The number of what was sent, true where the answer carries none, or -1 and
// false when it was refused; the log tells why.
#pragma once

#include <chrono>
#include <mutex>
#include <optional>

#include "facade/main_task.h"
#include "facade/room_object.h"

namespace VUMO::TIVORA {

class Messages {
public:
    Messages(MainTask& main, RoomObject& room) : m_main(main), m_room(room) {}

    // At most one in 500 ms.
    int SendRoomMessage(ROOM::VumoMessageType type, ROOM::VumoMessageCategory category,
                        ROOM::VumoMessagePriority priority, const char* content);
    bool GetRoomMessage(ROOM::VumoMessagePriority priority, bool ascending, int messageID,
                        int count);
    int CreateConversation(const char* name, const ROOM::VumoUser* members, unsigned count);
    bool GetConversationInfo(const char* conversationID);
    int SendConversationMessage(const char* conversationID, ROOM::VumoMessageType type,
                                const char* content);
    int SendBigRoomMessage(ROOM::VumoMessageType type, ROOM::VumoMessageCategory category,
                           const char* content);
    int SendReliableMessage(const char* type, const char* data);
    int GetReliableMessage(const char* type, unsigned localSeq);
    int Relay(ROOM::VumoRelayType type, const char* data);
    int SendCustomCommand(const ROOM::VumoUser* members, unsigned count, const char* content);

    // The next room message may come at once.
    void ForgetTime();

private:
    // Takes a number and has the room do it on "mt".
    template <class Job>
    int Send(Job job);
    bool MaySendRoomMessage();

    MainTask& m_main;
    RoomObject& m_room;
    std::mutex m_timeMutex;
    std::optional<std::chrono::steady_clock::time_point> m_lastRoomMessage;
};

}  // namespace VUMO::TIVORA
