/*
 * Sends and fetches numbered messages and delivers those of other users, dropping what is not
 * newer than the application already has. Two maps by type carry the state: m_seqs holds the
 * newest number seen, m_told the newest one handed over. Pushes and fetches both pass through
 * RaiseTold, so the order in which they arrive doesn't matter. A heartbeat lists the service's
 * numbers, and CatchUp fetches where m_seqs lags behind. A login saves a copy of m_seqs, which the
 * next listed numbers are compared with.
 */
#include "room/reliable_messages.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/log.h"
#include "room/public_records.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr char kPath[] = "/tivora/trans";
constexpr int kSendCommand = 5001;
constexpr int kFetchCommand = 5002;
constexpr size_t kMaxType = 128;
constexpr size_t kMaxData = 10240;
constexpr size_t kMaxTypes = 1000;  // messages of further ones are delivered, but not caught up

ReliableMessage ReadMessage(const AV::CVumoJson& json) {
    return {.type = json["trans_type"].GetStdString(),
            .data = json["trans_data"].GetStdString(),
            .seq = json["trans_seq"].GetUInt(),
            .fromUserID = json["trans_idname"].GetStdString(),
            .fromUserName = json["trans_nickname"].GetStdString(),
            .sendTime = json["trans_send_time"].GetUInt64()};
}

// The newest number of each type, in the order in which a heartbeat lists them.
std::vector<std::pair<std::string, uint32_t>> ReadSeqs(const AV::CVumoJson& list) {
    std::vector<std::pair<std::string, uint32_t>> seqs;
    for (unsigned i = 0, count = list.GetArraySize(); i < count; ++i)
        seqs.emplace_back(list[i]["trans_type"].GetStdString(),
                          list[i]["trnas_seq"].GetUInt());  // the service's spelling
    return seqs;
}

}  // namespace

void ReliableMessages::Reset() {
    m_seqs.clear();
    m_told.clear();
    m_seqsBeforeLogin.clear();
    m_fetching.clear();
}

// A new type is stored with whatever number it has, even 0, and counts as raised. With 5 known, 4
// and 5 return false and 6 is stored. At the limit of types the known ones still go on; only new
// ones are turned away.
bool ReliableMessages::RaiseSeq(const std::string& type, uint32_t seq) {
    if (type.empty() || type.size() > kMaxType ||
        (m_seqs.size() >= kMaxTypes && !m_seqs.contains(type)))
        return false;
    const auto [known, isNew] = m_seqs.try_emplace(type, seq);
    if (!isNew && known->second >= seq) return false;
    known->second = seq;
    return true;
}

bool ReliableMessages::RaiseTold(const ReliableMessage& message) {
    // The result is not used, because m_seqs may be ahead through the user's own messages. If an
    // own message raised it to 7 and the application was last told 5, a late 6 of somebody else
    // must still get through.
    RaiseSeq(message.type, message.seq);
    // Without a number, or with a type that m_seqs didn't take, there is nothing to compare with,
    // so such a message passes each time it comes.
    if (message.seq == 0 || !m_seqs.contains(message.type)) return true;
    const auto [told, isNew] = m_told.try_emplace(message.type, message.seq);
    if (!isNew && told->second >= message.seq) return false;
    told->second = message.seq;
    return true;
}

void ReliableMessages::SendReliableMessage(const std::string& type, const std::string& data,
                                           int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[SendReliableMessage] reqSeq %d", seq);
    // Without data it is as if nobody were logged in: callers know that code.
    const int error = data.empty()
                          ? int(kRoomNotLoggedIn)
                          : Refuse("SendReliableMessage", {{type, kMaxType}, {data, kMaxData}});
    if (error) return m_room.callbacks.OnSendReliableMessage(error, nullptr, seq, nullptr, 0u);
    m_room.Ask(
        {.path = kPath,
         .name = "SendReliableMessage",
         .answerText = "[SendReliableMessage] error: %u, rsp: %s",
         .members = {{"trans_type", type}, {"trans_data", data}, {"trans_subcmd", kSendCommand}}},
        [this, seq](const RoomAnswer& answer) {
            TV_LOG(ESYSLOG_NOTICE, "[OnSendReliableMessage] %d", answer.result);
            const ReliableMessage sent =
                answer.result == 0 ? ReadMessage(answer.data) : ReliableMessage();
            // Noting the own number keeps the next heartbeat from fetching the message back.
            // m_told stays as it is, so that lower numbers of other users are still delivered.
            if (answer.result == 0) RaiseSeq(sent.type, sent.seq);
            const std::string roomID = m_room.info.session.roomID;
            m_room.callbacks.OnSendReliableMessage(answer.result, roomID.c_str(), seq,
                                                   sent.type.c_str(), sent.seq);
        });
}

RoomRequest ReliableMessages::MakeFetch(const std::string& type, uint32_t localSeq) const {
    return {.path = kPath,
            .name = "GetReliableMessage",
            .answerText = "[GetReliableMessage] error: %u, rsp: %s",
            .members = {{"trans_type", type},
                        {"trans_local_seq", localSeq},
                        {"trans_subcmd", kFetchCommand}},
            .hidesAnswer = true};
}

void ReliableMessages::GetReliableMessage(const std::string& type, uint32_t localSeq, int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[GetReliableMessage] reqSeq %d", seq);
    if (const int error = Refuse("GetReliableMessage", {{type, kMaxType}}))
        return m_room.callbacks.OnGetReliableMessage(error, nullptr, seq, nullptr, nullptr, 0u,
                                                     nullptr, nullptr, 0u);
    m_room.Ask(MakeFetch(type, localSeq), [this, seq](const RoomAnswer& answer) {
        TV_LOG(ESYSLOG_NOTICE, "[OnGetReliableMessage] %d", answer.result);
        const ReliableMessage got =
            answer.result == 0 ? ReadMessage(answer.data) : ReliableMessage();
        // Marks the message as handed over, so that a push of the same number is dropped later.
        // The result doesn't matter here: the application asked, and gets its answer either way.
        if (answer.result == 0) RaiseTold(got);
        const std::string roomID = m_room.info.session.roomID;
        m_room.callbacks.OnGetReliableMessage(answer.result, roomID.c_str(), seq, got.type.c_str(),
                                              got.data.c_str(), got.seq, got.fromUserID.c_str(),
                                              got.fromUserName.c_str(), got.sendTime);
    });
}

// --- Messages of the others ---

void ReliableMessages::ForgetRestarted(std::map<std::string, uint32_t> listed) {
    // The exchange empties the saved numbers, so the comparison is made once per login. A type
    // that isn't listed counts as 0. With 40 saved, 3 listed and 40 still in m_seqs, the type is
    // forgotten and 3 passes as new; if m_seqs has moved on since the login, the type is kept.
    for (const auto& [type, seq] : std::exchange(m_seqsBeforeLogin, {})) {
        if (listed[type] >= seq || m_seqs[type] != seq) continue;
        m_seqs.erase(type);
        m_told.erase(type);
    }
}

void ReliableMessages::OnHeartBeat(const AV::CVumoJson& data) {
    const AV::CVumoJson list = data["trans_seqs"];
    const auto seqs = ReadSeqs(list);
    // Has to run before the loop, which then takes forgotten types for unknown ones and fetches
    // them at once. A heartbeat without a list leaves the saved numbers for a later one.
    if (list.IsArray()) ForgetRestarted({seqs.begin(), seqs.end()});
    for (const auto& [type, seq] : seqs) {
        // Types that RaiseSeq would refuse are left out here and below. Their number could never
        // be stored, so every heartbeat would fetch them again.
        if (type.size() > kMaxType) continue;
        const auto known = m_seqs.find(type);
        if (seq == 0) {
            // A zero is noted without a fetch, and changes nothing for a type that is already
            // known.
            RaiseSeq(type, 0);
        } else if (known == m_seqs.end() ? !type.empty() && m_seqs.size() < kMaxTypes
                                         : known->second < seq) {
            CatchUp(type, seq);
        }
    }
}

// The number is raised by the answer: a fetch that fails is repeated after the next heartbeat.
void ReliableMessages::CatchUp(const std::string& type, uint32_t seq) {
    // One fetch per type at a time: heartbeats that come before the answer don't start another.
    if (!m_fetching.insert(type).second) return;
    m_room.Ask(MakeFetch(type, seq), [this, type, seq](const RoomAnswer& answer) {
        // Erased before the result is looked at, or a failed fetch would block its type until
        // Reset.
        m_fetching.erase(type);
        TV_LOG(ESYSLOG_NOTICE, "[OnGetReliableMessage] %d, missed %u", answer.result, seq);
        if (answer.result != 0 || !answer.data.IsValid()) return;
        ReliableMessage message = ReadMessage(answer.data);
        // If the answer has a lower number than the list, the listed one counts: with 9 listed and
        // 0 answered, 9 is stored. Otherwise the type would stay behind and be fetched again. The
        // type is taken from the request for the same reason.
        message.seq = std::max(message.seq, seq);
        message.type = type;
        if (RaiseTold(message)) Deliver(message);  // else it was pushed meanwhile
    });
}

bool ReliableMessages::OnPush(uint32_t command, const AV::CVumoJson& push) {
    if (command != kPushReliableMessage) return false;
    const ReliableMessage message = ReadMessage(push);
    // Own messages are claimed but not delivered; the answer to SendReliableMessage reports them
    // to the application.
    if (message.fromUserID == m_room.setting.GetUserID()) return true;
    // An ID of 64 characters is already too long for the application's records. True is still
    // returned, as the command belongs to this class.
    if (message.fromUserID.empty() || message.fromUserID.size() > kMaxUserID) {
        TV_LOG(ESYSLOG_ERROR, "[OnRecvReliableMsg] seq %u has no user, or one too long",
               message.seq);
        return true;
    }
    // Pushes that waited for a stalled connection may come after newer ones.
    if (RaiseTold(message)) Deliver(message);
    return true;
}

void ReliableMessages::Deliver(const ReliableMessage& message) {
    TV_LOG(ESYSLOG_NOTICE, "[OnRecvReliableMsg] %s, seq %u, %zu bytes", message.type.c_str(),
           message.seq, message.data.size());
    // The callback gets a pointer into this copy, which stays valid even if the session's room ID
    // changes during the call.
    const std::string roomID = m_room.info.session.roomID;
    m_room.callbacks.OnRecvReliableMessage(
        roomID.c_str(), message.type.c_str(), message.data.c_str(), message.seq,
        message.fromUserID.c_str(), message.fromUserName.c_str(), message.sendTime);
}

}  // namespace VUMO::ROOM
