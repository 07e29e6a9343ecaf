// The proofs of one login to the push server: the client shows that it holds the key, and checks
// that the server does. Bytes and messages only.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "kernel/module/push/protocol/vp_push.pb.h"
#include "kernel/module/push/push_user.h"

namespace VUMO::ROOM {

class PushHandshake {
public:
    static constexpr size_t kMinKeySize = 16;

    // The key has at least kMinKeySize bytes.
    void SetKey(const std::string& key, const std::string& token);
    void Forget();

    proto_vpush::CmdHandShakeReq MakeHandShake(const PushUser& user, uint32_t seq);
    // False: no usable answer.
    bool TakeHandShake(std::string_view answer);
    // After the handshake's answer.
    proto_vpush::CmdLoginReq MakeLogin(const PushUser& user);
    // False: the server doesn't hold the key.
    bool Check(const proto_vpush::CmdLoginRsp& answer) const;
    // Nothing without a login.
    std::optional<proto_vpush::CmdLogoutReq> MakeLogout() const;

private:
    // What both sides of a login know: it answers the login and signs the logout.
    std::string SessionDigest() const;

    std::string m_key;
    std::string m_token;
    std::string m_clientRandom;
    std::string m_clientDigest;
    std::string m_serverRandom;
};

}  // namespace VUMO::ROOM
