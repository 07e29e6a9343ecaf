#include "kernel/module/push/push_handshake.h"

#include <algorithm>

#include "base/time_util.h"
#include "kernel/module/push/push_cipher.h"

namespace VUMO::ROOM {
namespace {

using namespace proto_vpush;

constexpr size_t kRandomSize = 16;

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

}  // namespace

void PushHandshake::SetKey(const std::string& key, const std::string& token) {
    m_key = key;
    m_token = token;
}

void PushHandshake::Forget() {
    *this = {};
}

CmdHandShakeReq PushHandshake::MakeHandShake(const PushUser& user, uint32_t seq) {
    m_clientRandom = PushRandom(kRandomSize);
    std::string block(1, '\0');
    Append(block, user.appID);
    Append(block, user.uid);
    Append(block, seq);
    Append(block, uint16_t{kTerminalType});
    block += m_clientRandom;
    block.append(6, '\0');
    Append(block, uint32_t(GetCurrentTimeMs()));
    block.append(64, '\0');

    CmdHandShakeReq request;
    request.set_cipher(Encipher(block, m_key));
    request.set_token(m_token);
    return request;
}

bool PushHandshake::TakeHandShake(std::string_view answer) {
    CmdHandShakeRsp message;
    if (!message.ParseFromArray(answer.data(), int(answer.size())) ||
        message.server_random().size() < kRandomSize)
        return false;
    m_serverRandom = message.server_random();
    return true;
}

CmdLoginReq PushHandshake::MakeLogin(const PushUser& user) {
    m_clientDigest = PushRandom(kRandomSize);
    const auto now = uint32_t(GetCurrentTimeMs());
    std::string block;
    Append(block, kProtocolVersion);
    Append(block, now);
    block += m_clientDigest;
    block += m_serverRandom.substr(0, kRandomSize);

    CmdLoginReq request;
    if (!user.userID.empty()) {
        request.set_user_id(user.userID);
        request.set_user_name(user.userName);
    }
    request.set_term_type(TERM_TYPE_LINUX);
    request.set_version(kProtocolVersion);
    request.set_login_time(now);
    request.set_client_random(m_clientRandom);
    request.set_cipher(Encipher(block, m_key));
    request.set_token(m_token);
    return request;
}

std::string PushHandshake::SessionDigest() const {
    return Md5Digest(m_clientDigest + m_serverRandom.substr(0, kRandomSize));
}

bool PushHandshake::Check(const CmdLoginRsp& answer) const {
    return !m_clientDigest.empty() && answer.digest().substr(0, kRandomSize) == SessionDigest();
}

std::optional<CmdLogoutReq> PushHandshake::MakeLogout() const {
    if (m_clientDigest.empty() || m_serverRandom.empty()) return std::nullopt;
    CmdLogoutReq request;
    request.set_reason(0);
    request.set_digest(SessionDigest());
    return request;
}

}  // namespace VUMO::ROOM
