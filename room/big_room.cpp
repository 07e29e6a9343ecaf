#include "room/big_room.h"

#include <map>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr int kSendCommand = 4001;
constexpr size_t kMaxContent = 512;
constexpr size_t kBatch = 20;

}  // namespace

BigRoom::BigRoom(RoomContext& room)
    : RoomFeature(room),
      m_queue(room,
              {.timerText = "[OnTimer] bigim timer",
               .armedText = "[CreateBigimTimer] tw: %u, interval: %d, residue: %d",
               .batch = kBatch,
               .delayMs =
                   [](const SendWindow& now) { return now.RestMs() + RandomDelay(now.lengthMs); },
               .send =
                   [this](const std::vector<Message>& messages) {
                       if (const SendWindow now = m_queue.Now(); now.lengthMs)
                           m_lastIndex = now.Index();
                       Send(messages);
                   }}) {}

void BigRoom::Reset() {
    m_queue.Clear();
    m_lastIndex = 0;
}

void BigRoom::OnLoginAnswer(const AV::CVumoJson& data) {
    m_queue.SetWindow(data["bigim_time_window"].GetUInt());
}

void BigRoom::SendBigRoomMessage(VumoMessageType type, VumoMessageCategory category,
                                 const std::string& content, int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[SendBigRoomMessage] type %d, category %d, content %s", type, category,
           Hidden(content));
    if (const int error = Refuse("SendBigRoomMessage", {{content, kMaxContent}}))
        return m_room.callbacks.OnSendBigRoomMessage(error, nullptr, seq, nullptr);
    Message message{.seq = seq,
                    .category = category,
                    .type = type,
                    .content = content,
                    .sendTimeMs = m_room.nowMs()};
    const SendWindow now = m_queue.Now();
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomShow::SendBigRoomMessage]");
    if (now.lengthMs)
        TV_LOG(ESYSLOG_NOTICE, "[SendBigRoomMessage] lastIndex:%u, curIndex:%u", m_lastIndex,
               now.Index());
    const bool isNewWindow = now.lengthMs == 0 || now.Index() > m_lastIndex;
    if (m_queue.IsEmpty() && isNewWindow) {
        TV_LOG(ESYSLOG_NOTICE, "[SendBigRoomMessage] direct, current time window available");
        if (now.lengthMs) m_lastIndex = now.Index();
        Send({std::move(message)});
    } else if (!m_queue.Add(std::move(message))) {
        m_room.callbacks.OnSendBigRoomMessage(kRoomTooManyRequests, nullptr, seq, nullptr);
    }
}

void BigRoom::Send(const std::vector<Message>& messages) {
    std::vector<JsonObject> items;
    std::vector<int> seqs;
    for (const Message& message : messages) {
        items.push_back({{"msg_category", message.category},
                         {"msg_type", message.type},
                         {"msg_content", message.content},
                         {"msg_timestamp", int64_t(message.sendTimeMs)},
                         {"bigmsg_client_id", std::to_string(uint32_t(message.seq))}});
        seqs.push_back(message.seq);
    }
    JsonObject members = {{"dst_ids", std::vector<JsonObject>{}}};
    for (JsonMember& member : RequestMembers(kSendCommand, {{"msgs", std::move(items)}}))
        members.push_back(std::move(member));
    m_room.Ask({.path = "/tivora/bigim",
                .name = "SendBigRoomMessage",
                .answerText = "[SendBigRoomMessage] error: %u, rsp: %s",
                .members = std::move(members)},
               [this, seqs = std::move(seqs)](const RoomAnswer& answer) {
                   OnSendBigRoomMessage(seqs, answer);
               });
}

// The answer names the messages that the service took. Each one gets its own result.
void BigRoom::OnSendBigRoomMessage(const std::vector<int>& seqs, const RoomAnswer& answer) {
    TV_LOG(ESYSLOG_NOTICE, "[OnSendBigRoomMessage] %d, %zu messages", answer.result, seqs.size());
    std::map<int, std::string> ids;
    const AV::CVumoJson list = AnswerContents(answer)["result"];
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i)
        ids[int(list[i]["bigmsg_client_id"].GetUInt())] = list[i]["bigmsg_id"].GetStdString();
    const std::string roomID = m_room.info.session.roomID;
    const uint64_t stay = m_room.stay;
    for (const int seq : seqs) {
        const int error =
            answer.result == 0 && !ids.contains(seq) ? kUnreadableAnswer : answer.result;
        m_room.callbacks.OnSendBigRoomMessage(error, roomID.c_str(), seq, ids[seq].c_str());
        if (stay != m_room.stay) return;
    }
}

bool BigRoom::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command != kPushBigRoomMessage) return false;
    const std::string self = m_room.setting.GetUserID();
    std::vector<VumoBigRoomMessage> messages;
    int leftOut = 0;
    const AV::CVumoJson list = push["msg_data"];
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i) {
        const AV::CVumoJson item = list[i];
        VumoBigRoomMessage message;
        const std::string userID = item["id_name"].GetStdString();
        const std::string content = item["msg_content"].GetStdString();
        if (userID == self) continue;
        if (!CopyText(message.userID, userID) || !CopyText(message.content, content)) {
            ++leftOut;
            continue;
        }
        CopyText(message.userName, item["nick_name"].GetStdString());
        CopyText(message.messageID, item["msg_id"].GetStdString());
        message.role = item.HasMember("role") ? item["role"].GetInt() : kRoleAudience;
        message.category = item["msg_category"].GetInt();
        message.type = item["msg_type"].GetInt();
        message.sendTime = item["msg_timestamp"].GetUInt64();
        messages.push_back(message);
    }
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvBigRoomMsg] vecCommentList %zu", messages.size());
    if (leftOut)
        TV_LOG(ESYSLOG_ERROR,
               "[OnRecvBigRoomMsg] %d are left out: no user, no content, or too long", leftOut);
    if (messages.empty()) return true;
    const std::string roomID = m_room.info.session.roomID;
    m_room.callbacks.OnRecvBigRoomMessage(messages.data(), unsigned(messages.size()),
                                          roomID.c_str());
    return true;
}

}  // namespace VUMO::ROOM
