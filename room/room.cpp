/*
 * Forms the outer face of a room: it takes the application's C arguments, checks and copies them,
 * and passes them on to the session in m_show. Login, logout and settings are posted as jobs to
 * the module's task, while most other operations name a feature of the session and one of its
 * methods to Do. A result of true therefore speaks for the handing over, not for the outcome,
 * which comes through the callback. In the other direction the session reports logins, errors and
 * logouts, and these keep the module's registry of sessions up to date.
 */
#include "room/room.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/log.h"
#include "room/pending_logouts.h"
#include "room/room_client.h"
#include "room/room_impl.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomImpl";

namespace {

// A std::string must not be built from a null pointer, so optional texts pass through here before
// they are copied.
std::string OrEmpty(const char* text) {
    return text ? text : "";
}

// Null entries are skipped, so the list may be shorter than count: "a", null, "b" with a count of
// 3 gives two texts. The array itself must not be null unless count is 0; callers check it first.
std::vector<std::string> CopyList(const char** texts, unsigned count) {
    std::vector<std::string> list;
    for (unsigned i = 0; i < count; ++i)
        if (texts[i]) list.emplace_back(texts[i]);
    return list;
}

// Public records come from outside: their texts may lack the end.
template <size_t size>
std::string CopyField(const char (&text)[size]) {
    // strnlen stops at the end of the array, so a field filled to its last byte gives a string of
    // the full field size instead of a read beyond it.
    return {text, strnlen(text, size)};
}

// Operations without a sequence number have no other way to refuse.
struct Needed {
    const void* argument;
    const char* refusal;
};
// Stops at the first missing argument, so one line is logged however many are null. Only null is
// refused; an empty text passes.
bool AreGiven(std::initializer_list<Needed> arguments) {
    for (const Needed& needed : arguments) {
        if (needed.argument) continue;
        TV_LOG(ESYSLOG_ERROR, "%s", needed.refusal);
        return false;
    }
    return true;
}

// For a log line.
const char* Shown(const char* text) {
    // Printing a null pointer with %s is undefined, so it becomes an empty text.
    return text ? text : "";
}
// Shows whether there was any content without writing it to the log.
const char* Hidden(const char* text) {
    return text && *text ? "***" : "";
}

}  // namespace

// The session keeps lambdas that refer to the module, so the module must outlive the room. The
// callback is set before Init is posted, so that nothing Init reports can be missed.
CVumoRoom::CVumoRoom(VumoRoomImpl& module)
    : m_module(module),
      m_show(module.GetSetting(),
             std::make_shared<VumoRoomClient>(module.GetSetting(), module.GetTask(),
                                              [&module] { return module.GetHttpCenter(); }),
             [&module] { return module.NextSeq(); }) {
    m_show.SetCallback(this);
    Post([this] { m_show.Init(); });
}

// Uninit comes first, while this object still receives what the session reports. The registry was
// given the address of m_show, so it has to drop it before the member is destroyed.
CVumoRoom::~CVumoRoom() {
    m_show.Uninit();
    m_show.SetCallback(nullptr);
    m_module.GetSessions().RemoveSession(&m_show);
}

bool CVumoRoom::Post(std::function<void()> job) {
    // PostTask returns 0 when it doesn't take the job, and that becomes false for the caller. True
    // says nothing about how the job ends.
    return BASE::CVumoQueueRunner::PostTask(&m_runner, std::move(job), m_module.GetTask()) != 0;
}

bool CVumoRoom::SetCallback(IVumoRoomCallback* callback) {
    // Taken at the time of the call, so the numbers follow the order of the calls and not the
    // order in which the jobs run.
    const uint32_t seq = NextRequestSeq();
    void* const shown = callback;
    // Captures by value because the posted job below holds a copy of this lambda and may run after
    // SetCallback has returned.
    const auto log = [=](const char* format, auto... more) {
        vumolog_print(1, ESYSLOG_NOTICE, "QueueRunner", __LINE__, format, shown, more...);
    };
    log("[SetCallbackInner] %p, task seq: %u", seq);
    // Clearing must not wait: the application is about to destroy its callback. The numbers keep
    // what is still queued from undoing it.
    if (!callback || !m_module.GetTask()->IsRunning()) {
        // Also taken when the task isn't running, since a posted job would then have nothing to
        // run it. Example: setting a callback draws 5 and is queued, clearing it draws 6 and takes
        // effect here; the job with 5 then comes too late to count.
        m_show.GetCallbackCenter().SetCallbackInner(callback, seq);
        return true;
    }
    Post([=, this] {
        log("[SetCallbackInner] %p");
        m_show.GetCallbackCenter().SetCallbackInner(callback, seq);
    });
    log("[SetCallbackInner] %p, add task to mt");
    return true;
}

void CVumoRoom::SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) {
    Post([=, this] {
        TV_LOG(ESYSLOG_NOTICE, "[SetRoomConfig] audienceCreateRoom %d, userStateUpdate %d",
               audienceCreateRoom, userStateUpdate);
        m_show.SetRoomConfig(audienceCreateRoom, userStateUpdate);
    });
}

void CVumoRoom::SetCustomToken(const char* token) {
    // The token is copied into the job, as the caller's text need not outlive the call. The log
    // gets its length only.
    Post([this, token = OrEmpty(token)] {
        TV_LOG(ESYSLOG_NOTICE, "[SetCustomToken] %zu", token.size());
        m_show.SetCustomToken(token);
    });
}

bool CVumoRoom::LoginRoom(const char* userID, const char* userName, VumoRoomRole role,
                          const char* roomID, const char* roomName) {
    // This line runs before the null checks, hence the OrEmpty calls.
    TV_LOG(ESYSLOG_NOTICE, "[API::LoginRoom] userID:%s userName:%s, roomID:%s",
           OrEmpty(userID).c_str(), OrEmpty(userName).c_str(), OrEmpty(roomID).c_str());
    // The user name may be empty but not null, and the room name may be either. A refusal here is
    // told by the return value alone, without a callback.
    if (!userID || !userName || !roomID || !*userID || !*roomID) return false;
    return Post([this, userID = std::string(userID), userName = std::string(userName), role,
                 roomID = std::string(roomID), roomName = OrEmpty(roomName)] {
        TV_LOG(ESYSLOG_NOTICE, "[LoginRoom] userId %s, userName %s, role %d, roomId %s",
               userID.c_str(), userName.c_str(), role, roomID.c_str());
        // CreateConversation reads the ID and name back from the setting to add the user to the
        // members, so both are stored before the session logs in.
        m_module.GetSetting().SetUserID(userID);
        m_module.GetSetting().SetUserName(userName);
        m_show.LoginRoom(userID, role, roomID, roomName);
    });
}

bool CVumoRoom::LogoutRoom() {
    TV_LOG(ESYSLOG_NOTICE, "[API::LogoutRoom]");
    // The token is made while the lambda is built, on the caller's thread, so a Wait right after
    // LogoutRoom already counts this logout. If the job isn't taken, it is destroyed together with
    // its token and the count falls again.
    return Post([this, token = GetPendingLogouts().Begin()] {
        TV_LOG(ESYSLOG_NOTICE, "[LogoutRoom]");
        // The session gets its own share of the token, since the job ends before the service has
        // answered.
        m_show.LogoutRoom(token);
        m_module.GetSessions().RemoveRoom(m_roomID, &m_show, true);
        // Cleared last, as RemoveRoom above still needs the ID that the login left here.
        m_roomID.clear();
    });
}

// --- Streams and users ---

bool CVumoRoom::GetCurrentStreamList() {
    TV_LOG(ESYSLOG_NOTICE, "[GetCurrentStreamList]");
    return Do(&VumoRoomShow::streams, &RoomStreams::GetCurrentStreamList);
}

int CVumoRoom::UpdateStreamInfo(VumoStreamUpdateType type, const char* streamID,
                                const char* extraInfo, const char* title) {
    // Null and empty are both refused here, with -1 and a log line as the only answer.
    if (OrEmpty(streamID).empty()) {
        TV_LOG(ESYSLOG_ERROR, "[API::UpdateStreamInfo] streamId is NULL");
        return -1;
    }
    if (type != kStreamAdded && type != kStreamDeleted) {
        TV_LOG(ESYSLOG_ERROR, "[API::UpdateStreamInfo] type is not matched");
        return -1;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::UpdateStreamInfo] streamId %s, type %d", streamID, type);
    // The number is drawn after the checks, so refused calls use none up. It goes to OwnStreams
    // and back to the caller, who can match the later answer by it.
    const int seq = static_cast<int>(m_module.NextSeq());
    return Do(&VumoRoomShow::ownStreams, &OwnStreams::UpdateStreamInfo, type, OrEmpty(streamID),
              OrEmpty(extraInfo), OrEmpty(title), seq)
               ? seq
               : -1;
}

int CVumoRoom::UpdateStreamExtraInfo(const char* streamID, const char* extraInfo) {
    if (!AreGiven({{streamID, "[API::UpdateStreamExtraInfo] streamId is NULL"}})) return -1;
    TV_LOG(ESYSLOG_NOTICE, "[API::UpdateStreamExtraInfo] streamId %s, extraInfo %s", streamID,
           Hidden(extraInfo));
    const int seq = static_cast<int>(m_module.NextSeq());
    return Do(&VumoRoomShow::ownStreams, &OwnStreams::UpdateStreamExtraInfo, OrEmpty(streamID),
              OrEmpty(extraInfo), seq)
               ? seq
               : -1;
}

bool CVumoRoom::GetUserList() {
    TV_LOG(ESYSLOG_NOTICE, "[API::GetUserList]");
    return Do(&VumoRoomShow::users, &RoomUsers::GetServerUserList);
}

bool CVumoRoom::GetLatestUserList() {
    TV_LOG(ESYSLOG_NOTICE, "[API::GetLatestUserList]");
    return Do(&VumoRoomShow::users, &RoomUsers::GetServerLatestUserList);
}

// --- Signals ---

std::string CVumoRoom::NewRequestID(char* buffer, unsigned size) {
    const std::string id = m_module.MakeRequestID();
    if (buffer && size > id.size()) std::copy_n(id.c_str(), id.size() + 1, buffer);
    return id;
}

bool CVumoRoom::RequestJoinLive(char* requestID, unsigned size) {
    TV_LOG(ESYSLOG_NOTICE, "[API::RequestJoinLive]");
    return Do(&VumoRoomShow::signals, &RoomSignals::RequestJoinLive, NewRequestID(requestID, size));
}

// Takes the ID of the request being answered, so none is made here. Both arguments share one
// refusal text, and the log doesn't tell which was missing.
bool CVumoRoom::JoinLiveResult(const char* requestID, const char* toUserID, bool accept) {
    if (!AreGiven({{requestID, "[API::JoinLiveResult] requestId is NULL or toUserId is NULL"},
                   {toUserID, "[API::JoinLiveResult] requestId is NULL or toUserId is NULL"}}))
        return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::JoinLiveResult] requestId %s, toUserId %s, result %d", requestID,
           toUserID, accept);
    return Do(&VumoRoomShow::signals, &RoomSignals::JoinLiveResult, OrEmpty(requestID),
              OrEmpty(toUserID), accept);
}

bool CVumoRoom::InviteJoinLive(const char* toUserID, char* requestID, unsigned size) {
    if (!AreGiven({{toUserID, "[API::InviteJoinLive] toUserId is NULL"}})) return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::InviteJoinLive] toUserId: %s", toUserID);
    return Do(&VumoRoomShow::signals, &RoomSignals::InviteJoinLive, OrEmpty(toUserID),
              NewRequestID(requestID, size));
}

bool CVumoRoom::EndJoinLive(const char* toUserID, char* requestID, unsigned size) {
    if (!AreGiven({{toUserID, "[API::EndJoinLive] toUserId is NULL"}})) return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::EndJoinLive] toUserId: %s", toUserID);
    return Do(&VumoRoomShow::signals, &RoomSignals::EndJoinLive, OrEmpty(toUserID),
              NewRequestID(requestID, size));
}

bool CVumoRoom::RequestVideoTalk(const char** userIDs, unsigned count, const char* content,
                                 char* requestID, unsigned size) {
    // Has to come before CopyList, which reads from the array without a check. If both are
    // missing, the content is the one logged.
    if (!AreGiven({{content, "[API::RequestVideoTalk] content is NULL"},
                   {userIDs, "[API::RequestVideoTalk] userIdList is NULL"}}))
        return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::RequestVideoTalk content %s", Hidden(content));
    return Do(&VumoRoomShow::signals, &RoomSignals::RequestVideoTalk, CopyList(userIDs, count),
              OrEmpty(content), NewRequestID(requestID, size));
}

bool CVumoRoom::CancelVideoTalk(const char* requestID, const char** userIDs, unsigned count) {
    if (!AreGiven({{requestID, "[API:: CancelVideoTalk] requestId is NULL"},
                   {userIDs, "[API::CancelVideoTalk] userList is NULL"}}))
        return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::CancelVideoTalk] requestId %s", requestID);
    // The application's ID names the earlier request, so NewRequestID is not used.
    return Do(&VumoRoomShow::signals, &RoomSignals::CancelVideoTalk, CopyList(userIDs, count),
              OrEmpty(requestID));
}

bool CVumoRoom::RespondVideoTalk(const char* requestID, const char* userID, bool accept) {
    if (!AreGiven({{requestID, "[API::RespondVideoTalk] requestId is NULL"},
                   {userID, "[API::RespondVideoTalk] userId is NULL"}}))
        return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::RespondVideoTalk] requestId %s", requestID);
    return Do(&VumoRoomShow::signals, &RoomSignals::RespondRequestVideoTalk, OrEmpty(requestID),
              OrEmpty(userID), accept);
}

bool CVumoRoom::SendCustomCommand(const char** userIDs, unsigned count, const char* content,
                                  char* requestID, unsigned size) {
    if (!AreGiven({{content, "[API::SendCustomCommand] content is NULL"},
                   {userIDs, "[API::SendCustomCommand] userIdList is NULL"}}))
        return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::SendCumstomCommand] content: %s", Hidden(content));
    return Do(&VumoRoomShow::signals, &RoomSignals::SendCustomCommand, CopyList(userIDs, count),
              OrEmpty(content), NewRequestID(requestID, size));
}

// --- Messages. What can't be sent is answered by the callback, a missing text as an empty one. ---

bool CVumoRoom::SendRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                                VumoMessagePriority priority, const char* content) {
    TV_LOG(ESYSLOG_NOTICE, "[API::SendRoomMessage] content %s", Hidden(content));
    return Do(&VumoRoomShow::messages, &RoomMessages::SendRoomMessage, type, category, priority,
              OrEmpty(content), seq);
}

bool CVumoRoom::GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID,
                               int count) {
    return Do(&VumoRoomShow::messages, &RoomMessages::GetRoomMessage, priority, ascending,
              messageID, count);
}

bool CVumoRoom::CreateConversation(int seq, const char* name, const VumoUser* members,
                                   unsigned count) {
    TV_LOG(ESYSLOG_NOTICE, "[API::CreateConversation] name %s", Shown(name));
    Conversations::Members users;
    // A null array counts as an empty one whatever count says.
    for (unsigned i = 0; members && i < count; ++i)
        users.emplace_back(CopyField(members[i].userID), CopyField(members[i].userName));
    const std::string self = m_module.GetSetting().GetUserID();
    const bool hasSelf =
        std::any_of(users.begin(), users.end(), [&](const auto& u) { return u.first == self; });
    // Nobody talks to himself: without others it stays empty, and is refused.
    if (!users.empty() && !hasSelf) users.emplace_back(self, m_module.GetSetting().GetUserName());
    return Do(&VumoRoomShow::conversations, &Conversations::SendCreateConversation, OrEmpty(name),
              users, seq);
}

bool CVumoRoom::GetConversationInfo(const char* conversationID) {
    if (!AreGiven({{conversationID, "[API::GetConversationInfo] conversationId is empty"}}))
        return false;
    TV_LOG(ESYSLOG_NOTICE, "[API::GetConversationInfo] %s", conversationID);
    return Do(&VumoRoomShow::conversations, &Conversations::GetConversationInfo,
              OrEmpty(conversationID));
}

bool CVumoRoom::SendConversationMessage(int seq, const char* conversationID, VumoMessageType type,
                                        const char* content) {
    TV_LOG(ESYSLOG_NOTICE, "[API::SendConversationMessage] %s, content %s", Shown(conversationID),
           Hidden(content));
    return Do(&VumoRoomShow::conversations, &Conversations::SendConversationMessage,
              OrEmpty(conversationID), type, OrEmpty(content), seq);
}

bool CVumoRoom::SendBigRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                                   const char* content) {
    TV_LOG(ESYSLOG_NOTICE, "[API::SendBigRoomMessage] content %s", Hidden(content));
    return Do(&VumoRoomShow::bigRoom, &BigRoom::SendBigRoomMessage, type, category,
              OrEmpty(content), seq);
}

bool CVumoRoom::Relay(int seq, VumoRelayType type, const char* data) {
    // The namespace is needed: inside this class the plain name Relay means the method, not the
    // feature class.
    return Do(&VumoRoomShow::relay, &ROOM::Relay::Send, type, OrEmpty(data), seq);
}

bool CVumoRoom::SendReliableMessage(int seq, const char* type, const char* content) {
    // Missing content arrives as an empty text, which ReliableMessages answers with
    // kRoomNotLoggedIn through the callback.
    return Do(&VumoRoomShow::reliableMessages, &ReliableMessages::SendReliableMessage,
              OrEmpty(type), OrEmpty(content), seq);
}

bool CVumoRoom::GetReliableMessage(int seq, const char* type, unsigned latestSeq) {
    return Do(&VumoRoomShow::reliableMessages, &ReliableMessages::GetReliableMessage, OrEmpty(type),
              latestSeq, seq);
}

// --- What the session tells ---

bool CVumoRoom::OnLoginRoomShowResult(uint64_t uid, const std::vector<PushServer>& servers,
                                      const std::string& key, const std::string& roomID,
                                      const std::string& token) {
    // Remembered for LogoutRoom, which gets no room ID from the application.
    m_roomID = roomID;
    // The room is registered before the push client logs in, so that its session can already be
    // found by the room ID once that login is under way.
    m_module.GetSessions().UpdateRoomInfo(roomID, &m_show);
    return m_module.GetSessions().PushClientLogin(uid, servers, key, roomID, token);
}

bool CVumoRoom::OnHeartBeatError(int error, const std::string& roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoRoom::OnHeartBeatError] errorCode %d, roomID %s", error,
           roomID.c_str());
    // An empty ID means there is no room to remove. m_roomID keeps its value, so a LogoutRoom
    // after this calls RemoveRoom for the same room again.
    if (!roomID.empty()) m_module.GetSessions().RemoveRoom(roomID, &m_show, true);
    return true;
}

bool CVumoRoom::OnSessionError(const std::string& roomID, uint64_t sessionID,
                               const std::string& userID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoRoom::OnSessionError] roomID %s", roomID.c_str());
    // Unlike a heartbeat error, a rejected session goes through KickOut, with the user, the
    // session ID and a reason, and not straight to RemoveRoom.
    if (!roomID.empty())
        m_module.GetSessions().KickOut(m_show, userID, sessionID, roomID, kKickoutSessionRejected);
    return true;
}

bool CVumoRoom::OnLogoutRoom(const std::string& roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoRoom::OnLogoutRoom] roomID %s", roomID.c_str());
    // After LogoutRoom the same room may already have been removed by its job, so this can be the
    // second call for it.
    if (!roomID.empty()) m_module.GetSessions().RemoveRoom(roomID, &m_show, true);
    return true;
}

}  // namespace VUMO::ROOM
