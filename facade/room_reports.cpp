/*
 * Passes the room's reports on to m_login, m_snapshots, m_publisher or m_joinLive, to the
 * application through m_callbacks, or only to the log. Nothing is kept between two reports, so no
 * method here depends on an earlier one; the state that matters is in the parts. Null strings go
 * on as they came unless a method checks for them, and Shown() serves the log lines alone. A
 * stream update is the one report that two parts hear of, first m_snapshots and then m_login.
 */
#include "facade/room_reports.h"

#include "facade/log.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

// The streams that come with the login go to m_login alone. They don't pass through
// OnRecvStreamUpdated, so m_snapshots isn't told of them.
void RoomReports::OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                              unsigned count) {
    m_login.OnLogin(error, roomID, streams, count);
}

void RoomReports::OnLogoutRoom(int error, const char* roomID) {
    m_login.OnLogout(error, roomID);
}

void RoomReports::OnKickOut(const char* roomID, unsigned reason) {
    m_login.OnKickOut(roomID, reason);
}

// Both the state and the error go on untouched; what a lost or regained connection means for the
// login is decided in m_login, not here.
void RoomReports::OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) {
    m_login.OnConnectState(state, error, roomID);
}

void RoomReports::OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                               ROOM::VumoUserUpdateType type) {
    m_login.OnUsers(users, count, roomID, type);
}

void RoomReports::OnUpdateOnlineCount(int count, const char* roomID) {
    m_login.OnOnlineCount(count, roomID);
}

void RoomReports::OnRecvStreamUpdated(ROOM::VumoStreamUpdateType type,
                                      const ROOM::VumoStreamInfo* streams, unsigned count,
                                      const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamUpdated] type: %d, count: %u, room: %s",
           type, count, Shown(roomID));
    // The type is part of the loop's condition: three deleted streams give three calls, three
    // streams of another type give none. Snapshots come before the login, so a snapshot that can
    // get no picture any more is given up before m_login handles the deletion.
    for (unsigned i = 0; type == ROOM::kStreamDeleted && i < count; ++i)
        m_snapshots.OnStreamDeleted(streams[i].streamID);
    m_login.OnStreams(type, streams, count, roomID);
}

void RoomReports::OnRecvStreamInfoUpdated(const ROOM::VumoStreamInfo*, unsigned count,
                                          const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvStreamInfoUpdated] count: %u, room: %s", count,
           Shown(roomID));
    // Only the number of streams goes on, so the list itself is left unnamed in the parameters.
    m_callbacks.OnStreamExtraInfoUpdated(count);
}

// --- Own streams ---

void RoomReports::OnSendStreamUpdateInfo(int error, const char* roomID, unsigned sendSeq,
                                         const char* streamID) {
    // sendSeq is cast to int for the %d of the log line alone: 4294967295 is logged as -1, but
    // m_publisher gets the unsigned value.
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnSendStreamUpdateInfo], error: %d, room: %s, seq: %d",
           error, Shown(roomID), int(sendSeq));
    // m_publisher needs the stream ID to know which stream the answer is for, so a report without
    // one ends here. An error doesn't end it: failed announcements are passed on too.
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnSendStreamUpdateInfo], streamId is nullptr");
        return;
    }
    m_publisher.OnAnnounced(error, sendSeq, streamID);
}

// Ends in the log, at error level if it failed. Neither m_publisher nor the application hears of
// it, which is why both IDs are unnamed.
void RoomReports::OnSendStreamExtraInfo(int error, const char*, unsigned sendSeq, const char*) {
    TV_LOG(error ? ESYSLOG_ERROR : ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendStreamExtraInfo], error: %d, seq: %u", error, sendSeq);
}

// --- Join-live ---

void RoomReports::OnSendRequestJoinLive(int error, const char* requestID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendRequestJoinLive], error: %d, reqID: %s, roomID: %s", error,
           Shown(requestID), Shown(roomID));
    // The three answers to a request, an invitation and an end share OnSent(), so the first
    // argument must name the report that it came from. The request ID ties the answer to what was
    // sent.
    m_joinLive.OnSent("OnSendRequestJoinLive", error, requestID, roomID);
}

void RoomReports::OnSendInviteJoinLive(int error, const char* requestID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendInviteJoinLive], error: %d, reqID: %s, roomID: %s", error,
           Shown(requestID), Shown(roomID));
    m_joinLive.OnSent("OnSendInviteJoinLive", error, requestID, roomID);
}

void RoomReports::OnSendEndJoinLive(int error, const char* requestID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnSendEndJoinLive], error: %d, reqID: %s", error,
           Shown(requestID));
    // The room ID isn't in the log line above, but OnSent() gets it as for the other two.
    m_joinLive.OnSent("OnSendEndJoinLive", error, requestID, roomID);
}

// Has its own method in m_joinLive, since it answers the sending of an answer and not of a
// request. The room ID isn't needed there, and nothing is logged here.
void RoomReports::OnSendJoinLiveResult(int error, const char* requestID, const char*) {
    m_joinLive.OnAnswerSent(error, requestID);
}

void RoomReports::OnRecvRequestJoinLive(const char* requestID, const char* userID,
                                        const char* userName, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnRecvRequestJoinLive] reqID: %s, userID: %s, userName: %s, roomID: "
           "%s",
           Shown(requestID), Shown(userID), Shown(userName), Shown(roomID));
    // A request is passed on with its room ID; an invitation and an answer, below, are passed on
    // without it.
    m_joinLive.OnRequest(requestID, userID, userName, roomID);
}

void RoomReports::OnRecvInviteJoinLive(const char* requestID, const char* userID,
                                       const char* userName, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnRecvInviteJoinLive] reqID: %s, userID: %s, userName: %s, roomID: %s",
           Shown(requestID), Shown(userID), Shown(userName), Shown(roomID));
    m_joinLive.OnInvite(requestID, userID, userName);
}

void RoomReports::OnRecvJoinLiveResult(const char* requestID, const char* userID,
                                       const char* userName, bool isAccepted, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnRecvJoinLiveResult] reqID: %s, userID: %s, userName: %s, roomID: %s",
           Shown(requestID), Shown(userID), Shown(userName), Shown(roomID));
    // isAccepted is handed on but isn't in the log line, so the log alone doesn't tell an accepted
    // request from a refused one.
    m_joinLive.OnAnswer(requestID, userID, userName, isAccepted);
}

// --- Messages. The answers that the application has no callback for are only logged. ---

#define LOG_ANSWER(name)                                                                    \
    TV_LOG(error ? ESYSLOG_ERROR : ESYSLOG_NOTICE,                                          \
           "[VumoTivoraImpl::" name "] sendSeq: %d, errorCode: %d, roomID: %s", seq, error, \
           Shown(roomID))

// The message ID is cast for the log because uint64_t is unsigned long on some platforms, and %llu
// needs unsigned long long. The application gets the uint64_t itself.
void RoomReports::OnSendRoomMessage(int error, const char* roomID, int seq, uint64_t messageID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendRoomMessage] sendSeq: %d, errorCode: %d, roomID: %s, messageId: "
           "%llu",
           seq, error, Shown(roomID), static_cast<unsigned long long>(messageID));
    // The member pointer chooses both the callback interface and its method. The arguments after
    // it must stand in the order of that method's parameters.
    m_callbacks.Tell(&IIMCallback::OnSendRoomMessage, error, roomID, seq, messageID);
}

void RoomReports::OnGetRoomMessage(int error, const ROOM::VumoRoomMessage* messages, unsigned count,
                                   const char* roomID, bool hasMore) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnGetRoomMessage] messageCount: %u, roomID: %s haveMore %d", count,
           Shown(roomID), hasMore);
    // List() joins pointer and count into one argument, so five parameters become four. The error
    // goes to the application only; the log line shows the count and hasMore.
    m_callbacks.Tell(&IIMCallback::OnGetRoomMessage, error, List(messages, count), roomID, hasMore);
}

void RoomReports::OnRecvRoomMessage(const ROOM::VumoRoomMessage* messages, unsigned count,
                                    const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvRoomMessage] messageCount: %u, roomID: %s",
           count, Shown(roomID));
    // Messages that arrive by themselves answer no call, so there is no error and no sequence
    // number to pass on.
    m_callbacks.Tell(&IIMCallback::OnRecvRoomMessage, List(messages, count), roomID);
}

void RoomReports::OnCreateConversation(int error, const char* roomID, int seq,
                                       const char* conversationID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnCreateConversation] errorCode: %d, roomID: %s, conversationID: %s, "
           "sendSeq %d",
           error, Shown(roomID), Shown(conversationID), seq);
    // seq lets the application match the new conversation ID with its own call; on an error it is
    // still passed on, with whatever ID the room gave.
    m_callbacks.Tell(&IIMCallback::OnCreateConversation, error, roomID, seq, conversationID);
}

void RoomReports::OnGetConversationInfo(int error, const char* roomID, const char* conversationID,
                                        const ROOM::VumoConversationInfo* info,
                                        const ROOM::VumoUser* members, unsigned memberCount) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnGetConversationInfo] errorCode: %d, roomID: %s, conversationID: %s",
           error, Shown(roomID), Shown(conversationID));
    // The info is a single object and goes on as a pointer, while the members are an array and go
    // through List() with their count.
    m_callbacks.Tell(&IIMCallback::OnGetConversationInfo, error, roomID, conversationID, info,
                     List(members, memberCount));
}

void RoomReports::OnSendConversationMessage(int error, const char* roomID,
                                            const char* conversationID, int seq,
                                            uint64_t messageID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendConversationMessage] errorCode: %d, roomID: %s, conversationID: "
           "%s, sendSeq: %d, messageID: %llu",
           error, Shown(roomID), Shown(conversationID), seq,
           static_cast<unsigned long long>(messageID));
    // Two IDs stand before seq here, room and then conversation. Both are const char*, so the
    // compiler wouldn't notice if they were swapped.
    m_callbacks.Tell(&IIMCallback::OnSendConversationMessage, error, roomID, conversationID, seq,
                     messageID);
}

void RoomReports::OnRecvConversationMessage(const ROOM::VumoConversationMessage* message,
                                            const char* conversationID, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnRecvConversationMessage] conversationID: %s, roomID: %s",
           Shown(conversationID), Shown(roomID));
    // One message for each report, so unlike room messages it needs no List(). Here the
    // conversation ID stands before the room ID, the other way round than in
    // OnSendConversationMessage.
    m_callbacks.Tell(&IIMCallback::OnRecvConversationMessage, message, conversationID, roomID);
}

// The message ID is a string here, not a uint64_t as in OnSendRoomMessage, so it is logged with %s
// and needs no cast.
void RoomReports::OnSendBigRoomMessage(int error, const char* roomID, int seq,
                                       const char* messageID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendBigRoomMessage] sendSeq: %d, errorCode: %d, roomID: %s, "
           "messageId: %s",
           seq, error, Shown(roomID), Shown(messageID));
    m_callbacks.Tell(&IIMCallback::OnSendBigRoomMessage, error, roomID, seq, messageID);
}

void RoomReports::OnRecvBigRoomMessage(const ROOM::VumoBigRoomMessage* messages, unsigned count,
                                       const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvBigRoomMessage] messageCount: %u, roomID: %s",
           count, Shown(roomID));
    m_callbacks.Tell(&IIMCallback::OnRecvBigRoomMessage, List(messages, count), roomID);
}

void RoomReports::OnSendReliableMessage(int error, const char* roomID, int seq, const char* type,
                                        unsigned messageSeq) {
    // LOG_ANSWER takes error, seq and roomID by name from the method around it, so these
    // parameters must keep their names. Its argument must be a string literal, as it is joined
    // with the literals beside it.
    LOG_ANSWER("OnSendReliableMessage");
    // seq belongs to the call that is answered and messageSeq to the message; only seq is in the
    // log line.
    m_callbacks.Tell(&IReliableMessageCallback::OnSendReliableMessage, error, roomID, seq, type,
                     messageSeq);
}

void RoomReports::OnGetReliableMessage(int error, const char* roomID, int seq, const char* type,
                                       const char* data, unsigned messageSeq,
                                       const char* fromUserID, const char* fromUserName,
                                       uint64_t sendTime) {
    LOG_ANSWER("OnGetReliableMessage");
    // Goes to the application on an error too. The data and the sender are then whatever the room
    // gave, as nothing is checked here.
    m_callbacks.Tell(&IReliableMessageCallback::OnGetReliableMessage, error, roomID, seq, type,
                     data, messageSeq, fromUserID, fromUserName, sendTime);
}

void RoomReports::OnRecvReliableMessage(const char* roomID, const char* type, const char* data,
                                        unsigned messageSeq, const char* fromUserID,
                                        const char* fromUserName, uint64_t sendTime) {
    // LOG_ANSWER can't be used here: a message that arrives by itself has neither error nor seq.
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvReliableMessage], seq: %u", messageSeq);
    m_callbacks.Tell(&IReliableMessageCallback::OnRecvReliableMessage, roomID, type, data,
                     messageSeq, fromUserID, fromUserName, sendTime);
}

void RoomReports::OnRelay(int error, const char* roomID, int seq, ROOM::VumoRelayType type,
                          const char* result) {
    LOG_ANSWER("OnRelay");
    // The application's callback gets the type as a plain number, so renumbering
    // ROOM::VumoRelayType would change what the application sees.
    m_callbacks.Tell(&IRelayCallback::OnRelay, error, roomID, seq, int(type), result);
}

void RoomReports::OnSendCustomCommand(int error, const char* requestID, const char* roomID) {
    TV_LOG(error ? ESYSLOG_ERROR : ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnSendCustomCommand], error: %d, reqID: %s, room: %s", error,
           Shown(requestID), Shown(roomID));
}

// Logged and not passed on. A null request ID or user ID adds a second line at error level and
// changes nothing else.
void RoomReports::OnRecvCustomCommand(const char* requestID, const char* userID, const char*,
                                      const char*, const char*) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvCustomCommand] reqID: %s, userID: %s",
           Shown(requestID), Shown(userID));
    if (!requestID || !userID)
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnRecvCustomCommand] INVALID");
}

// Ends in the log like a custom command, but a null user name counts as invalid here as well.
// m_joinLive isn't told.
void RoomReports::OnRecvEndJoinLive(const char* requestID, const char* userID, const char* userName,
                                    const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::OnRecvEndJoinLive] reqID: %s, userID: %s, userName: %s, roomID: %s",
           Shown(requestID), Shown(userID), Shown(userName), Shown(roomID));
    if (!requestID || !userID || !userName)
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnRecvEndJoinLive] INVALID");
}

}  // namespace VUMO::TIVORA
