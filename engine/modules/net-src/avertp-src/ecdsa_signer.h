#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

struct evp_pkey_st;

namespace AVE {

// Signs and verifies with ECDSA on the curve secp128r1. Begins without a key, and fails until it
// has one. One that is not changed any more may be used by any number of threads.
class CEasyECDSA {
public:
    static constexpr size_t kNumber = 16;  // bytes of each number on the curve
    // A byte 0x10, r and s.
    using Signature = std::array<uint8_t, 1 + 2 * kNumber>;

    // The one that all sessions of the process share. Its key pair is its own and never stored.
    static const CEasyECDSA& Shared();

    // Makes a key pair, unless there is a key.
    bool GenerateKey();
    // Somebody else's, in the form of PublicKey, which is enough to verify. A key that is there
    // stays; false then, unless it is the same.
    bool SetPublicKey(std::span<const uint8_t> key);
    void ClearKey();

    // 17 bytes, a compressed point. Empty without a key.
    std::span<const uint8_t> PublicKey() const { return m_publicKey; }
    // Signs the first 16 bytes as they are; a shorter message counts as filled up with zeros.
    std::optional<Signature> Sign(std::span<const uint8_t> message) const;
    bool Verify(std::span<const uint8_t> message, std::span<const uint8_t> signature) const;

private:
    std::shared_ptr<evp_pkey_st> m_key;
    std::vector<uint8_t> m_publicKey;
};

}  // namespace AVE
