/*
 * Checks and copies what the application wants to say on the caller's thread, then leaves the call
 * on the room to "mt". Most operations go through Send(), which takes a number, posts the job and
 * returns the number without waiting. The two that only answer true or false post their job
 * themselves. Whether there is a room is found out when the job runs, so a number or true means
 * accepted, not sent. Only SendRoomMessage() is limited in time, by a clock value with a mutex of
 * its own.
 */
#include "facade/messages.h"

#include "facade/kept.h"
#include "facade/log.h"
#include "facade/open_requests.h"
#include "facade/room_texts.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
// Counted from the last room message that was let through: after one at 0 ms, another at 499 ms is
// refused and one at 500 ms passes.
constexpr std::chrono::milliseconds kMessagePause(500);

// The numbers handed out start from 1, so -1 can stand for a refusal. Callers that answer with a
// bool use it for the log and drop the result.
int Refuse(const char* function, const char* reason) {
    TV_LOG(ESYSLOG_ERROR, "[%s] %s", function, reason);
    return -1;
}

}  // namespace

// The job gets the room and the number, so that the room can name the number in its answer. If
// there is no room by the time the job runs, it is skipped silently, though the caller already
// holds a number.
template <class Job>
int Messages::Send(Job job) {
    // Taking the number and posting are two steps. When two threads send at once, number 8 may
    // therefore reach the room before number 7.
    const int seq = int(m_main.NextSeq());
    m_main.Post([this, seq, job = std::move(job)] {
        if (ROOM::IVumoRoom* const room = m_room.Get()) job(*room, seq);
    });
    return seq;
}

// --- Room messages ---

bool Messages::MaySendRoomMessage() {
    const auto now = std::chrono::steady_clock::now();
    std::lock_guard lock(m_timeMutex);
    // A refusal leaves the time as it was, so trying again and again doesn't prolong the pause.
    // With messages at 0, 300 and 500 ms the second is refused and the third passes. Test and
    // update share one lock, so two threads can't both pass in the same pause.
    if (m_lastRoomMessage && now - *m_lastRoomMessage < kMessagePause) return false;
    m_lastRoomMessage = now;
    return true;
}

void Messages::ForgetTime() {
    std::lock_guard lock(m_timeMutex);
    m_lastRoomMessage.reset();
}

int Messages::SendRoomMessage(ROOM::VumoMessageType type, ROOM::VumoMessageCategory category,
                              ROOM::VumoMessagePriority priority, const char* content) {
    if (!content) return Refuse("SendRoomMessage", "content is NULL");
    if (strlen(content) > kMaxMessageLength)
        return Refuse("SendRoomMessage", "content is too large");
    // Comes last, because passing it starts the pause: content that is refused above costs the
    // application no waiting time.
    if (!MaySendRoomMessage()) return Refuse("SendRoomMessage", "too frequent");
    // The job outlives this call, so it keeps its own copy of the text instead of the caller's
    // pointer.
    return Send([=, content = std::string(content)](ROOM::IVumoRoom& room, int seq) {
        room.SendRoomMessage(seq, type, category, priority, content.c_str());
    });
}

bool Messages::GetRoomMessage(ROOM::VumoMessagePriority priority, bool ascending, int messageID,
                              int count) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::GetRoomMessage]");
    // Takes no number, since the room's method has no parameter for one. The result is true even
    // if no room is found later.
    m_main.Post([=, this] {
        if (ROOM::IVumoRoom* const room = m_room.Get())
            room->GetRoomMessage(priority, ascending, messageID, count);
    });
    return true;
}

int Messages::SendBigRoomMessage(ROOM::VumoMessageType type, ROOM::VumoMessageCategory category,
                                 const char* content) {
    if (!content) return Refuse("SendBigRoomMessage", "content is NULL");
    if (strlen(content) > kMaxMessageLength)
        return Refuse("SendBigRoomMessage", "content is too large");
    // Has the same length limit as a room message, but neither obeys nor starts the pause.
    return Send([=, content = std::string(content)](ROOM::IVumoRoom& room, int seq) {
        room.SendBigRoomMessage(seq, type, category, content.c_str());
    });
}

// --- Conversations ---

int Messages::CreateConversation(const char* name, const ROOM::VumoUser* members, unsigned count) {
    if (!members || count == 0) return Refuse("CreateConversation", "member is NULL");
    // All members are checked before a number is taken, so one bad entry refuses the whole
    // conversation and nothing is posted.
    for (unsigned i = 0; i < count; ++i) {
        if (!IsGiven(members[i].userID)) return Refuse("CreateConversation", "userId is too long");
        if (!IsGiven(members[i].userName))
            return Refuse("CreateConversation", "userName is too long");
    }
    // A missing name isn't refused but becomes an empty one, unlike missing members.
    return Send([name = std::string(name ? name : ""), members = List(members, count)](
                    ROOM::IVumoRoom& room, int seq) {
        room.CreateConversation(seq, name.c_str(), members.data(), unsigned(members.size()));
    });
}

bool Messages::GetConversationInfo(const char* conversationID) {
    if (!conversationID) {
        Refuse("GetConversationInfo", "id is NULL");
        return false;
    }
    m_main.Post([this, id = std::string(conversationID)] {
        if (ROOM::IVumoRoom* const room = m_room.Get()) room->GetConversationInfo(id.c_str());
    });
    return true;
}

int Messages::SendConversationMessage(const char* conversationID, ROOM::VumoMessageType type,
                                      const char* content) {
    if (!conversationID) return Refuse("SendConversationMessage", "conversationId is NULL");
    if (!content) return Refuse("SendConversationMessage", "messageContent is NULL");
    return Send([id = std::string(conversationID), type, content = std::string(content)](
                    ROOM::IVumoRoom& room, int seq) {
        room.SendConversationMessage(seq, id.c_str(), type, content.c_str());
    });
}

// --- The others ---

int Messages::SendReliableMessage(const char* type, const char* data) {
    if (!type) return Refuse("SendReliableMessage", "msg type is NULL");
    if (!data) return Refuse("SendReliableMessage", "msg data is NULL");
    return Send(
        [type = std::string(type), data = std::string(data)](ROOM::IVumoRoom& room, int seq) {
            room.SendReliableMessage(seq, type.c_str(), data.c_str());
        });
}

int Messages::GetReliableMessage(const char* type, unsigned localSeq) {
    if (!type) return Refuse("GetReliableMessage", "msg type is NULL");
    // Two different numbers go to the room: `seq` is this request's own, `localSeq` is the
    // caller's and passes through unchanged.
    return Send([type = std::string(type), localSeq](ROOM::IVumoRoom& room, int seq) {
        room.GetReliableMessage(seq, type.c_str(), localSeq);
    });
}

int Messages::Relay(ROOM::VumoRelayType type, const char* data) {
    if (!data) return Refuse("Relay", "content is NULL");
    return Send([type, data = std::string(data)](ROOM::IVumoRoom& room, int seq) {
        room.Relay(seq, type, data.c_str());
    });
}

// How it went is only logged: the application has no callback for custom commands.
int Messages::SendCustomCommand(const ROOM::VumoUser* members, unsigned count,
                                const char* content) {
    // Empty text is refused here too, while the other operations refuse only a null pointer.
    if (!content || !*content)
        return Refuse("VumoTivoraImpl::SendCustomCommand", "content is null");
    auto ids = UserIDs(members, count);
    if (!ids) return Refuse("VumoTivoraImpl::SendCustomCommand", "member userId is too long");
    return Send([ids = std::move(*ids), content = std::string(content)](ROOM::IVumoRoom& room,
                                                                        int seq) {
        // Zeroed, so that the log line below prints an empty ID if the room writes none.
        char id[kRequestIDSize] = {};
        // The pointers made from `ids` are a temporary that lasts until this call returns, and the
        // strings belong to the job. The room's verdict comes too late for the caller, who already
        // has the number.
        const bool isTaken = room.SendCustomCommand(Pointers(ids).data(), unsigned(ids.size()),
                                                    content.c_str(), id, sizeof id);
        if (isTaken)
            TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SendCustomCommand] seq %d, reqID %s", seq, id);
        else
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SendCustomCommand] send cmd error");
    });
}

}  // namespace VUMO::TIVORA
