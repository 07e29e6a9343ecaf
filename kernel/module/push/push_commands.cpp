// What the client and the push server say to each other.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

#include "base/encoding.h"
#include "base/log.h"
#include "kernel/module/push/push_cipher.h"
#include "kernel/module/push/push_client.h"
#include "kernel/module/push/push_packet.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "VumoPush";

using namespace proto_vpush;

constexpr size_t kRandomSize = 16;
// Heartbeats and acknowledgements of a server that takes nothing any more. Its silence ends the
// connection; until then further packets are refused.
constexpr size_t kMaxPending = kMaxPushBody;

constexpr char kHandShakeReq[] = "[DoHandShakeReq]";

uint32_t NowMs() {
    using namespace std::chrono;
    return uint32_t(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

// Numbers in the enciphered blocks are little-endian.
template <typename T>
void Append(std::string& block, T value) {
    for (size_t i = 0; i < sizeof value; ++i) block += char(value >> (8 * i));
}

std::string Encipher(const std::string& block, const std::string& key) {
    TeaKey teaKey;
    std::copy_n(key.begin(), teaKey.size(), teaKey.begin());
    return TeaEncrypt(block, teaKey);
}

template <typename Message>
bool Parse(Message& message, std::string_view body) {
    return message.ParseFromArray(body.data(), int(body.size()));
}

}  // namespace

void VumoPushClient::OnRecv(CVUMOITCPSocket* socket) {
    const char* error = nullptr;
    std::string bytes;
    if (!socket) {
        error = "[OnRecv], !pTCPSocket";
    } else if (const int available = socket->GetRecvAvailable(); available <= 0) {
        error = "[OnRecv], datalen == 0";
    } else {
        bytes.resize(size_t(available));
        const int count = socket->Recv(bytes.data(), available);
        if (count <= 0) error = "[OnRecv], lenRecv == 0";
        bytes.resize(size_t(std::max(count, 0)));
    }
    if (error) {
        TV_LOG(ESYSLOG_ERROR, "%s", error);
        SetPushConnectionState(State::kIdle);
        return;
    }
    m_received += bytes;
    ProcessRecvPacket();
}

void VumoPushClient::ProcessRecvPacket() {
    // A handler may end this connection, and even begin another: then the rest is nobody's.
    const uint64_t generation = m_generation;
    std::string received = std::exchange(m_received, {});
    size_t at = 0;
    for (;;) {
        const PushPacket packet = ReadPushPacket(std::string_view(received).substr(at));
        if (packet.status == PushPacket::Status::kIncomplete) break;
        if (packet.status == PushPacket::Status::kBad) {
            TV_LOG(ESYSLOG_ERROR, "%s, bad packet", "ProcessRecvPacket");
            SetPushConnectionState(State::kIdle);
            return;
        }
        TV_LOG(ESYSLOG_DEBUG, "%s, cmd=%d, seq=%d", "[ProcessRecvPacket]", int(packet.head.cmd()),
               int(packet.head.seq()));
        HandlePacket(packet.head, packet.body);
        if (generation != m_generation) return;
        at += packet.size;
    }
    received.erase(0, at);
    m_received = std::move(received);
}

void VumoPushClient::HandlePacket(const Head& head, std::string_view body) {
    bool isGood = true;
    switch (head.cmd()) {
        case CMD_HANDSHAKE_RSP:
            isGood = DoHandShakeRes(head, body);
            break;
        case CMD_LOGIN_RSP:
            isGood = DoLoginRes(head, body);
            break;
        case CMD_LOGOUT_RSP:
            TV_LOG(ESYSLOG_DEBUG, "[DoLogoutRes] errorCode:%d", int(head.error_code()));
            break;
        case CMD_HEARTBEAT_RSP:
            DoKeepAliveRes(head, body);
            break;
        case CMD_PUSH_REQ:
            DoPushReq(head, body);
            break;
        case CMD_MERGE_PUSH_REQ:
            DoMergePushReq(head, body);
            break;
        default:
            break;
    }
    if (!isGood) TV_LOG(ESYSLOG_ERROR, "%s, process packet failed", "[ProcessRecvPacket]");
}

Head VumoPushClient::MakeHead(uint32_t command) const {
    static std::atomic<uint32_t> lastSeq{0};
    Head head;
    head.set_appid(m_setting.GetAppID());
    head.set_uid(m_uid);
    head.set_session_id(m_sessionID);
    head.set_kind(HEAD_KIND_PUSH);
    head.set_cmd(command);
    head.set_seq(++lastSeq);
    return head;
}

bool VumoPushClient::SendToServer(const Head& head, const MessageLite* body) {
    const auto packet = WritePushPacket(head, body);
    if (!packet) return false;
    TV_LOG(ESYSLOG_DEBUG, "%s cmd:%d, seq: %u session id is %d", "[SendToServer]", int(head.cmd()),
           head.seq(), int(head.session_id()));
    if (!m_socket || m_pending.size() + packet->size() > kMaxPending) return false;
    m_pending += *packet;
    Flush();
    return true;
}

void VumoPushClient::OnSend(CVUMOITCPSocket* /*socket*/) {
    Flush();
}

// What the socket doesn't take now goes out when it is writable again.
void VumoPushClient::Flush() {
    if (!m_socket || m_pending.empty()) return;
    const int sent = m_socket->Send(m_pending.data(), unsigned(m_pending.size()));
    if (sent > 0) m_pending.erase(0, size_t(sent));
}

bool VumoPushClient::DoHandShakeReq() {
    TV_LOG(ESYSLOG_DEBUG, "%s", kHandShakeReq);
    const Head head = MakeHead(CMD_HANDSHAKE_REQ);
    const std::string clientRandom = Md5Digest(PushRandom(4));

    std::string block(1, '\0');
    Append(block, m_setting.GetAppID());
    Append(block, m_setting.GetUID());
    Append(block, head.seq());
    Append(block, uint16_t{Setting::kTerminalType});
    block += clientRandom;
    block.append(6, '\0');
    Append(block, NowMs());
    block.append(64, '\0');

    CmdHandShakeReq request;
    request.set_cipher(Encipher(block, m_key));
    request.set_token(m_token);
    if (!SendToServer(head, &request)) {
        TV_LOG(ESYSLOG_ERROR, "%s, send tos failed", kHandShakeReq);
        return false;
    }
    m_clientRandom = clientRandom;
    return true;
}

bool VumoPushClient::DoHandShakeRes(const Head& head, std::string_view body) {
    TV_LOG(ESYSLOG_DEBUG, "%s", "[DoHandShakeRes]");
    CmdHandShakeRsp answer;
    const bool isGood = head.error_code() == 0 && Parse(answer, body) &&
                        answer.server_random().size() >= kRandomSize;
    const uint64_t generation = m_generation;
    if (isGood) {
        m_serverRandom = answer.server_random();
        TV_LOG(ESYSLOG_NOTICE, "[DoHandeShakeRes] server_random %s",
               HexEncodeToString(m_serverRandom.data(), m_serverRandom.size()).str().c_str());
    } else {
        TV_LOG(ESYSLOG_ERROR, "%s, parse packet failed", "[DoHandShakeRes]");
    }
    if (m_callback) m_callback->OnDoPushInnerHandShake(isGood);
    if (generation == m_generation)
        SetPushConnectionState(isGood ? State::kLoggingIn : State::kIdle);
    return isGood;
}

bool VumoPushClient::DoLoginReq() {
    TV_LOG(ESYSLOG_DEBUG, "[DoLoginReq] %p", static_cast<void*>(this));
    const std::string clientDigest = Md5Digest(PushRandom(4));
    const uint32_t now = NowMs();
    std::string block;
    Append(block, Setting::kProtocolVersion);
    Append(block, now);
    block += clientDigest;
    block += m_serverRandom.substr(0, kRandomSize);

    CmdLoginReq request;
    if (const std::string userID = m_setting.GetUserID(); !userID.empty()) {
        request.set_user_id(userID);
        request.set_user_name(m_setting.GetUserName());
    }
    request.set_term_type(TERM_TYPE_LINUX);
    request.set_version(Setting::kProtocolVersion);
    request.set_login_time(now);
    request.set_client_random(m_clientRandom);
    request.set_cipher(Encipher(block, m_key));
    request.set_token(m_token);
    if (!SendToServer(MakeHead(CMD_LOGIN_REQ), &request)) return false;
    m_clientDigest = clientDigest;
    return true;
}

// What both sides of a login know: it answers the login and signs the logout.
std::string VumoPushClient::SessionDigest() const {
    return Md5Digest(m_clientDigest + m_serverRandom.substr(0, kRandomSize));
}

bool VumoPushClient::DoLoginRes(const Head& head, std::string_view body) {
    if (m_wasLoggedIn) m_reconnectTries = 0;
    const int error = int(head.error_code());
    TV_LOG(ESYSLOG_DEBUG, "[DoLoginRes] errorCode %d, %p", error, static_cast<void*>(this));
    CmdLoginRsp answer;
    const bool isParsed = Parse(answer, body);
    const bool isAnswer = error == 0 && isParsed;
    bool isGood = false;
    if (!isAnswer) {
        TV_LOG(ESYSLOG_ERROR, "%s, parse packet failed, errorcode %d, result %d", "DoLoginRes",
               error, isParsed);
    } else {
        m_sessionID = head.session_id();
        TV_LOG(ESYSLOG_DEBUG, "[DoLoingRes] session id %d", int(m_sessionID));
        isGood =
            !m_clientDigest.empty() && answer.digest().substr(0, kRandomSize) == SessionDigest();
        if (!isGood) TV_LOG(ESYSLOG_ERROR, "%s, check md5 failed", "DoLoginRes");
    }
    if (isGood && answer.hb_interval() != 0) {
        m_heartbeatIntervalMs = answer.hb_interval();
        TV_LOG(ESYSLOG_NOTICE, "[DoLoginRes] heartbeat interval:%d", int(m_heartbeatIntervalMs));
    }
    if (isGood && answer.hb_timeout() != 0) {
        m_heartbeatTimeoutMs = answer.hb_timeout();
        TV_LOG(ESYSLOG_NOTICE, "[DoLoginRes] heartbeat timeout:%d", int(m_heartbeatTimeoutMs));
    }
    const uint64_t generation = m_generation;
    if (m_callback) m_callback->OnDoPushInnerLogin(error);
    if (generation == m_generation)
        SetPushConnectionState(isGood ? State::kLoggedIn : State::kIdle);
    return isGood;
}

bool VumoPushClient::DoLogoutReq() {
    TV_LOG(ESYSLOG_DEBUG, "%s", "[DoLogoutReq]");
    if (m_clientDigest.empty() || m_serverRandom.empty()) {
        TV_LOG(ESYSLOG_ERROR, "%s, has reset", "[DoLogoutReq]");
        return false;
    }
    CmdLogoutReq request;
    request.set_reason(0);
    request.set_digest(SessionDigest());
    return SendToServer(MakeHead(CMD_LOGOUT_REQ), &request);
}

bool VumoPushClient::DoKeepAliveReq() {
    if (uint64_t{m_unansweredHeartbeats} * m_heartbeatIntervalMs >= m_heartbeatTimeoutMs) {
        TV_LOG(ESYSLOG_ERROR, "[DoKeepAliveReq] is timeout: %d", int(m_heartbeatTimeoutMs));
        SetPushConnectionState(State::kIdle);
        return false;
    }
    ++m_unansweredHeartbeats;
    const CmdHeartBeatReq request;
    return SendToServer(MakeHead(CMD_HEARTBEAT_REQ), &request);
}

bool VumoPushClient::DoKeepAliveRes(const Head& head, std::string_view body) {
    CmdHeartBeatRsp answer;
    if (head.error_code() != 0 || !Parse(answer, body)) {
        TV_LOG(ESYSLOG_ERROR, "[DoKeepAliveRes] errorCode: %d", int(head.error_code()));
        return false;
    }
    m_unansweredHeartbeats = 0;
    if (answer.hb_interval() != 0 && answer.hb_interval() != m_heartbeatIntervalMs) {
        m_heartbeatIntervalMs = answer.hb_interval();
        TV_LOG(ESYSLOG_NOTICE, "[DoKeepAliveRes] heartbeat interval:%d",
               int(m_heartbeatIntervalMs));
    }
    if (answer.hb_timeout() != 0 && answer.hb_timeout() != m_heartbeatTimeoutMs) {
        m_heartbeatTimeoutMs = answer.hb_timeout();
        TV_LOG(ESYSLOG_NOTICE, "[DoKeepAliveRes] heartbeat timeout:%d", int(m_heartbeatTimeoutMs));
    }
    // Not before the login: the timer's tick would find none.
    if (IsLoggedIn()) StartTimer(kKeepAliveTimer, m_heartbeatIntervalMs, false);
    return true;
}

bool VumoPushClient::DoPushReq(const Head& head, std::string_view body) {
    CmdPushReq push;
    if (head.error_code() != 0 || !Parse(push, body)) {
        TV_LOG(ESYSLOG_ERROR, "%s, parse packet failed, errcode=%d", "[DoPushReq]",
               int(head.error_code()));
        return false;
    }
    const uint64_t generation = m_generation;
    HandlePush(push.subcmd(), push.payload());
    if (generation != m_generation || !IsLoggedIn() || push.need_ack() == 0) return true;

    CmdPushRsp answer;
    answer.set_subcmd(push.subcmd());
    answer.set_push_id(push.push_id());
    answer.set_push_id64(push.push_id64());
    answer.set_need_ack(push.need_ack());
    answer.set_push_tag(push.push_tag());
    if (push.has_push_stamp()) answer.set_push_stamp(push.push_stamp());
    return SendToServer(MakeHead(CMD_PUSH_RSP), &answer);
}

bool VumoPushClient::DoMergePushReq(const Head& head, std::string_view body) {
    CmdMergePushReq push;
    if (head.error_code() != 0 || !Parse(push, body)) {
        TV_LOG(ESYSLOG_ERROR, "%s, parse packet failed, errcode=%d", "[DoPushReq]",
               int(head.error_code()));
        return false;
    }
    const uint64_t generation = m_generation;
    CmdMergePushRsp answer;
    for (const CmdMergePushInfo& item : push.items()) {
        HandleMergedPush(item.subcmd(), item.payload());
        if (generation != m_generation) return true;
        CmdMergePushRspInfo& answered = *answer.add_items();
        answered.set_subcmd(item.subcmd());
        answered.set_push_id(item.push_id());
        answered.set_push_tag(item.push_tag());
    }
    if (!IsLoggedIn() || push.need_ack() == 0) return true;
    return SendToServer(MakeHead(CMD_MERGE_PUSH_RSP), &answer);
}

}  // namespace VUMO::ROOM
