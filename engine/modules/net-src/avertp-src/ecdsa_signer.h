#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

struct evp_pkey_st;

namespace AVE {

// Signs with a key pair of its own, made at construction and never stored: ECDSA on the curve
// secp128r1. Any thread.
class CEasyECDSA {
public:
    static constexpr size_t kNumber = 16;  // bytes of each number on the curve
    // A byte 0x10, r and s.
    using Signature = std::array<uint8_t, 1 + 2 * kNumber>;

    CEasyECDSA();
    // The one that all sessions of the process share.
    static const CEasyECDSA& Shared();

    // 17 bytes, a compressed point. Empty when the system could make no key.
    std::span<const uint8_t> PublicKey() const { return m_publicKey; }
    // Signs the first 16 bytes as they are; a shorter message counts as filled up with zeros.
    std::optional<Signature> Sign(std::span<const uint8_t> message) const;

private:
    std::shared_ptr<evp_pkey_st> m_key;
    std::vector<uint8_t> m_publicKey;
};

}  // namespace AVE
