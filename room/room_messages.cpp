#include "room/room_messages.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr char kPath[] = "/tivora/im";
constexpr int kSendCommand = 3001;
constexpr int kPullCommand = 3002;
constexpr size_t kMaxContent = 512;
constexpr size_t kMaxPulledUserID = 511;
constexpr int kPageSize = 50;
constexpr size_t kMaxDelivered = 1000;
constexpr size_t kMaxHeld = 1000;  // further ones are delivered at once
constexpr size_t kMaxOwnIDs = 1000;
constexpr int kMaxPageFailures = 6;  // two minutes with the waits below
constexpr unsigned kRetryMs = 2000;  // doubled with every failure

std::vector<RoomMessage> ReadMessages(const AV::CVumoJson& list, size_t maxUserID,
                                      size_t maxContent) {
    std::vector<RoomMessage> messages;
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const AV::CVumoJson item = list[i];
        RoomMessage message{.userID = ReadText(item["id_name"]),
                            .userName = ReadText(item["nick_name"]),
                            .role = item.HasMember("role") ? item["role"].GetInt() : kRoleAudience,
                            .messageID = item["msg_id"].GetUInt64(),
                            .category = item["msg_category"].GetInt(),
                            .type = item["msg_type"].GetInt(),
                            .priority = item["msg_priority"].GetInt(),
                            .content = ReadText(item["msg_content"]),
                            .sendTime = item["send_time"].GetUInt64()};
        if (!message.userID.empty() && message.userID.size() <= maxUserID &&
            !message.content.empty() && message.content.size() <= maxContent)
            messages.push_back(std::move(message));
    }
    if (messages.size() < list.GetArraySize())
        TV_LOG(ESYSLOG_ERROR,
               "[ReadMessages] %zu of %u messages are left out: no user, no content, or too long",
               list.GetArraySize() - messages.size(), list.GetArraySize());
    return messages;
}

std::vector<VumoRoomMessage> MakeRoomMessageArray(const std::vector<RoomMessage>& messages) {
    return MakeArray<VumoRoomMessage>(messages, [](VumoRoomMessage& to, const RoomMessage& from) {
        to.role = from.role;
        CopyText(to.content, from.content);
        to.messageID = from.messageID;
        to.type = from.type;
        to.priority = from.priority;
        to.category = from.category;
        to.sendTime = from.sendTime;
    });
}

}  // namespace

void RoomMessages::Reset() {
    KillTimer(kAllTimers);
    m_pull = {};
    m_isMissed = false;
    m_wantedFromMs = 0;
    m_lastBeforeLogin = 0;
    ForgetNumbers();
    m_deliveredTimes.clear();
    m_held.clear();
}

void RoomMessages::ForgetNumbers() {
    m_delivered.clear();
    m_lastID = 0;
    m_ownIDs.clear();
}

void RoomMessages::SendRoomMessage(VumoMessageType type, VumoMessageCategory category,
                                   VumoMessagePriority priority, const std::string& content,
                                   int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[SendRoomMessage] type %d, category %d, content %s", type, category,
           Hidden(content));
    if (const int error = Refuse("SendRoomMessage", {{content, kMaxContent}}))
        return m_room.callbacks.OnSendRoomMessage(error, nullptr, seq, 0u);
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::SendRoomMessage] seq %d, %zu bytes", seq,
           content.size());
    m_room.Ask({.path = kPath,
                .name = "SendRoomMessage",
                .answerText = "[SendRoomMessage] error: %u, rsp: %s",
                .members = RequestMembers(kSendCommand, {{"msg_content", content},
                                                         {"msg_type", type},
                                                         {"msg_category", category},
                                                         {"msg_priority", priority}}),
                .msgs = {{"type", type},
                         {"category", category},
                         {"priority", priority},
                         {"RoomId", m_room.info.session.roomID},
                         {"messageContent", content},
                         {"sendSeq", uint32_t(seq)}}},
               [this, seq](const RoomAnswer& answer) {
                   TV_LOG(ESYSLOG_NOTICE, "[OnSendRoomMessage] %d", answer.result);
                   const AV::CVumoJson contents = AnswerContents(answer);
                   const uint64_t id = contents["msg_id"].GetUInt64();
                   CountOwn(contents["msg_id"].GetInt());
                   const std::string roomID = m_room.info.session.roomID;
                   m_room.callbacks.OnSendRoomMessage(answer.result, roomID.c_str(), seq, id);
               });
}

RoomRequest RoomMessages::MakePull(VumoMessagePriority priority, bool ascending, int messageID,
                                   int count) {
    return {.path = kPath,
            .name = "GetRoomMessage",
            .answerText = "[GetRoomMessage] error: %d, rsp: %s",
            .members = RequestMembers(kPullCommand, {{"msg_id", messageID},
                                                     {"msg_priority", priority},
                                                     {"msg_count", count},
                                                     {"sort_type", ascending ? 0 : 1}}),
            .msgs = {{"fromMessageId", messageID},
                     {"prioroty", uint32_t(priority)},
                     {"messageCount", uint32_t(count)}},
            .hidesAnswer = true};
}

void RoomMessages::GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID,
                                  int count) {
    TV_LOG(ESYSLOG_NOTICE, "[GetRoomMessage] ascendOrder %d, messageId %d, messageCount %d",
           ascending, messageID, count);
    int error = Refuse("GetRoomMessage");
    if (!error && count <= 0) {
        TV_LOG(ESYSLOG_ERROR, "[GetRoomMessage] messageCount is 0");
        error = kRoomBadArgument;
    }
    if (error) return m_room.callbacks.OnGetRoomMessage(error, nullptr, 0u, nullptr, false);
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoRoomShow::GetRoomMessage] ascendOrder %d, messageId %d, messageCount %d",
           ascending, messageID, count);
    m_room.Ask(MakePull(priority, ascending, messageID, count), [this, ascending](
                                                                    const RoomAnswer& answer) {
        const AV::CVumoJson contents = AnswerContents(answer);
        const int current = contents["ret_msg_id"].GetInt();
        const bool hasMore =
            ascending ? current != contents["server_msg_id"].GetInt() : current > 1;
        const auto array = MakeRoomMessageArray(
            ReadMessages(contents["msg_data"], kMaxPulledUserID, std::string::npos));
        TV_LOG(
            ESYSLOG_NOTICE,
            "[OnGetRoomMessageContent] errorCode %d, currentSeq %d, serverSeq %d, commentList %d",
            answer.result, current, contents["server_msg_id"].GetInt(), int(array.size()));
        const std::string roomID = m_room.info.session.roomID;
        m_room.callbacks.OnGetRoomMessage(answer.result, array.data(), unsigned(array.size()),
                                          roomID.c_str(), hasMore);
    });
}

// --- Messages of the others ---

bool RoomMessages::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command != kPushRoomMessage) return false;
    const int last = push["ret_msg_id"].GetInt();
    const int newest = push["server_msg_id"].GetInt();
    const AV::CVumoJson list = push["msg_data"];
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvRoomMsg] vecCommentList %d, seq %d", int(list.GetArraySize()),
           last);
    if (list.GetArraySize() == 0) {
        m_pull.newest = std::max(m_pull.newest, newest);
        if (last < newest) StartPull(last);
        return true;
    }
    Count(last, int(list.GetArraySize()));
    Messages messages = ReadMessages(list, kMaxUserID, kMaxContent);
    if (m_pull.isRunning && m_pull.failures == 0 && m_held.size() < kMaxHeld) {
        std::move(messages.begin(), messages.end(), std::back_inserter(m_held));
    } else {
        Deliver(std::move(messages));
    }
    return true;
}

void RoomMessages::CountOwn(int messageID) {
    if (messageID <= m_lastID) return;
    m_ownIDs.insert(messageID);
    if (m_ownIDs.size() > kMaxOwnIDs) m_ownIDs.erase(m_ownIDs.begin());
}

void RoomMessages::Count(int lastID, int count) {
    // A push shows that the connection has lasted: nothing was missed before his own first one.
    if (m_lastID == 0 && !m_ownIDs.empty()) m_lastID = *m_ownIDs.begin();
    if (lastID <= m_lastID) return;
    while (m_ownIDs.erase(m_lastID + 1)) ++m_lastID;
    const bool isMissing = m_lastID != 0 && lastID - count > m_lastID;
    if (isMissing || m_pull.isRunning) {
        m_pull.newest = std::max(m_pull.newest, lastID);
        StartPull(m_lastID + 1);
    } else {
        m_lastID = lastID;
    }
}

void RoomMessages::StartPull(int from) {
    if (m_pull.isRunning) return;
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvRoomMsg] fetch comments: %d", from);
    m_pull.isRunning = true;
    m_pull.next = from;
    m_pull.failures = 0;
    PullPage();
}

void RoomMessages::StartPullOfNewest() {
    m_pull = {.isRunning = true, .isOfNewest = true};
    PullPage();
}

void RoomMessages::OnLoginAnswer(const AV::CVumoJson& /*data*/) {
    const int own = m_ownIDs.empty() ? 0 : *m_ownIDs.rbegin();
    m_lastBeforeLogin = std::max({m_lastID, m_pull.newest, own});
    m_pull.failures = 0;  // so that what is pushed from now on waits for the page
    ++m_page;             // one that is still to come may be older than what was pushed since
}

// Nobody may say anything for a long time now, so that the next push would show the gap too late.
void RoomMessages::OnReady() {
    if (m_pull.isRunning) return PullPage();
    if (m_wantedFromMs == 0) {
        // Messages may have their time in whole seconds.
        m_wantedFromMs = m_room.nowMs() + uint64_t(m_room.info.session.serverClockOffsetMs);
        m_wantedFromMs -= m_wantedFromMs % 1000;
    } else if (m_lastID != 0) {
        StartPull(m_lastID);  // which is there, so that the page isn't empty
    } else {
        StartPullOfNewest();
    }
}

void RoomMessages::OnHeartBeat(const AV::CVumoJson& /*data*/) {
    if (std::exchange(m_isMissed, false)) OnReady();
}

void RoomMessages::PullPage() {
    if (!m_pull.isRunning || !m_room.IsLoggedIn()) return;
    KillTimer(kAllTimers);
    m_room.Ask(MakePull(kPriorityDefault, !m_pull.isOfNewest, m_pull.next, kPageSize),
               [this, page = ++m_page](const RoomAnswer& answer) {
                   if (page == m_page) OnPage(answer);
               });
}

void RoomMessages::OnPage(const RoomAnswer& answer) {
    const AV::CVumoJson contents = AnswerContents(answer);
    if (!contents.IsValid()) {
        TV_LOG(ESYSLOG_ERROR, "[OnGetRoomMessageContent] errorCode %d, page %d", answer.result,
               m_pull.next);
        if (++m_pull.failures > kMaxPageFailures) {
            m_lastID = std::max(m_lastID, m_pull.newest);
            m_pull = {};
        } else {
            SetTimer(kRetryMs << (m_pull.failures - 1), 1, true);
        }
        return Deliver(std::exchange(m_held, {}));  // rather out of order than late
    }
    m_pull.failures = 0;
    Messages messages = ReadMessages(contents["msg_data"], kMaxPulledUserID, std::string::npos);
    int current = contents["ret_msg_id"].GetInt();
    const int newest = contents["server_msg_id"].GetInt();
    if (newest < std::exchange(m_lastBeforeLogin, 0)) {
        // The service has begun anew: its new messages would pass for old ones.
        ForgetNumbers();
        return StartPullOfNewest();
    }
    m_pull.newest = std::max(m_pull.newest, newest);
    if (m_pull.isOfNewest) {
        const bool isFirst = m_pull.next == 0;
        if (isFirst) m_pull.backFrom = newest;
        const bool isOlder = isFirst || current <= m_pull.next;
        if (HoldOlder(std::move(messages)) && isOlder && current > 1) {
            m_pull.next = current - 1;
            return PullPage();
        }
        messages = std::exchange(m_held, {});
        current = m_pull.backFrom;
        m_pull.next = 0;
        m_pull.isOfNewest = false;
    }
    // Pages that don't advance would go on for ever.
    if (current < m_pull.newest && current >= m_pull.next) {
        m_pull.next = current + 1;
        PullPage();
    } else {
        m_lastID = std::max({m_lastID, current, m_pull.newest});
        m_pull = {};
        std::move(m_held.begin(), m_held.end(), std::back_inserter(messages));
        m_held.clear();
    }
    Deliver(std::move(messages));
}

bool RoomMessages::HoldOlder(Messages page) {
    bool isWanted = !page.empty();
    for (const RoomMessage& message : page) {
        if (message.sendTime >= m_wantedFromMs) continue;
        m_delivered.insert(message.messageID);  // never to be
        isWanted = false;
    }
    m_held.insert(m_held.begin(), std::make_move_iterator(page.rbegin()),
                  std::make_move_iterator(page.rend()));
    return isWanted && m_held.size() < kMaxHeld;
}

void RoomMessages::Deliver(Messages messages) {
    const std::string self = m_room.setting.GetUserID();
    std::erase_if(messages, [&](const RoomMessage& message) {
        if (message.userID == self) return true;
        if (message.messageID == 0) return false;
        if (!m_delivered.insert(message.messageID).second) return true;
        return message.sendTime != 0 &&
               !m_deliveredTimes.emplace(message.sendTime, message.messageID).second;
    });
    while (m_delivered.size() > kMaxDelivered) m_delivered.erase(m_delivered.begin());
    while (m_deliveredTimes.size() > kMaxDelivered) {
        m_wantedFromMs = std::max(m_wantedFromMs, m_deliveredTimes.begin()->first + 1);
        m_deliveredTimes.erase(m_deliveredTimes.begin());
    }
    if (messages.empty()) return;
    const std::string roomID = m_room.info.session.roomID;
    const auto array = MakeRoomMessageArray(messages);
    m_room.callbacks.OnRecvRoomMessage(array.data(), unsigned(array.size()), roomID.c_str());
}

}  // namespace VUMO::ROOM
