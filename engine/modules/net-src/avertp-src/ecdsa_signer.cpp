#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"

#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/evp.h>

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {

CEasyECDSA::CEasyECDSA() {
    m_key.reset(EVP_EC_gen("secp128r1"), EVP_PKEY_free);
    // A byte 4 and both coordinates; one of them and the other's parity say as much.
    uint8_t* point = nullptr;
    if (m_key && EVP_PKEY_get1_encoded_public_key(m_key.get(), &point) == 1 + 2 * kNumber) {
        m_publicKey.assign(point, point + 1 + kNumber);
        m_publicKey[0] = 2 | (point[2 * kNumber] & 1);
    }
    OPENSSL_free(point);
    if (m_publicKey.empty()) LogError("[ERROR] auth -- %p ecdsa generate key fail\n", this);
}

const CEasyECDSA& CEasyECDSA::Shared() {
    // Never destroyed: connections may still run when the process exits.
    static const CEasyECDSA& signer = *new CEasyECDSA;
    return signer;
}

std::optional<CEasyECDSA::Signature> CEasyECDSA::Sign(std::span<const uint8_t> message) const {
    if (m_publicKey.empty()) {
        LogError("[ERROR] auth -- %p ecdsa sign not init\n", this);
        return {};
    }
    uint8_t value[kNumber] = {};
    std::copy_n(message.begin(), std::min(message.size(), kNumber), value);

    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new(m_key.get(), nullptr), EVP_PKEY_CTX_free);
    uint8_t der[64];
    size_t size = sizeof der;
    const uint8_t* in = der;
    std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> numbers(nullptr, ECDSA_SIG_free);
    if (context && EVP_PKEY_sign_init(context.get()) > 0 &&
        EVP_PKEY_sign(context.get(), der, &size, value, sizeof value) > 0)
        numbers.reset(d2i_ECDSA_SIG(nullptr, &in, static_cast<long>(size)));
    Signature signature = {kNumber};
    if (!numbers || BN_bn2binpad(ECDSA_SIG_get0_r(numbers.get()), &signature[1], kNumber) < 0 ||
        BN_bn2binpad(ECDSA_SIG_get0_s(numbers.get()), &signature[1 + kNumber], kNumber) < 0) {
        LogError("[ERROR] auth -- %p ecdsa sign error\n", this);
        return {};
    }
    return signature;
}

}  // namespace AVE
