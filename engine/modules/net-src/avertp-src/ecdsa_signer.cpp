/*
 * Signs and verifies values of 16 bytes through OpenSSL, and translates between its DER signatures
 * and the compact form of a length byte, r and s. A filled m_publicKey is the mark that a key is
 * there: it is set only once m_key holds one, and Sign and Verify test nothing else before they
 * use m_key. A key is not replaced while it is there, so ClearKey has to come before another one.
 * After SetPublicKey there is no private half, so Verify works but Sign fails.
 */
#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"

#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr char kCurve[] = "secp128r1";

using Context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;
using Numbers = std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)>;
using Field = std::array<uint8_t, CEasyECDSA::kNumber>;

// At most 16 bytes, with zeros behind a shorter one.
Field ReadField(std::span<const uint8_t> bytes) {
    Field field{};
    std::copy_n(bytes.begin(), std::min(bytes.size(), field.size()), field.begin());
    return field;
}

// Null when the lengths do not fit together. Only the low 7 bits of the first byte count as the
// length of r.
Numbers ReadSignature(std::span<const uint8_t> signature) {
    Numbers numbers(nullptr, ECDSA_SIG_free);
    const size_t lengthR = signature.empty() ? 0 : signature[0] & 0x7F;
    // With 16 bytes of r, 18 to 33 bytes in all pass. The upper bound is needed because ReadField
    // would silently cut an s of more than 16 bytes.
    if (signature.size() <= CEasyECDSA::kNumber || lengthR < 1 || lengthR > CEasyECDSA::kNumber ||
        signature.size() < 1 + lengthR + 1 || signature.size() > 1 + lengthR + CEasyECDSA::kNumber)
        return numbers;
    const Field r = ReadField(signature.subspan(1, lengthR));
    const Field s = ReadField(signature.subspan(1 + lengthR));
    numbers.reset(ECDSA_SIG_new());
    // The signature takes over both numbers and frees them with itself.
    ECDSA_SIG_set0(numbers.get(), BN_bin2bn(r.data(), r.size(), nullptr),
                   BN_bin2bn(s.data(), s.size(), nullptr));
    return numbers;
}

}  // namespace

const CEasyECDSA& CEasyECDSA::Shared() {
    // Never destroyed: connections may still run when the process exits.
    static const CEasyECDSA& signer = *[] {
        auto* made = new CEasyECDSA;
        // Runs once, even when several threads ask first at the same time. If it fails, the signer
        // stays without a key, and Sign and Verify report that at each call.
        made->GenerateKey();
        return made;
    }();
    return signer;
}

bool CEasyECDSA::GenerateKey() {
    if (!m_publicKey.empty()) return true;
    m_key.reset(EVP_EC_gen(kCurve), EVP_PKEY_free);
    // A byte 4 and both coordinates; one of them and the other's parity say as much.
    uint8_t* point = nullptr;
    if (m_key && EVP_PKEY_get1_encoded_public_key(m_key.get(), &point) == 1 + 2 * kNumber) {
        m_publicKey.assign(point, point + 1 + kNumber);
        // 2 stands for an even y and 3 for an odd one. The point has 33 bytes, so point[32] is the
        // last byte of y and its lowest bit is the parity.
        m_publicKey[0] = 2 | (point[2 * kNumber] & 1);
    }
    OPENSSL_free(point);
    if (m_publicKey.empty()) LogError("[ERROR] auth -- %p ecdsa generate key fail\n", this);
    return !m_publicKey.empty();
}

bool CEasyECDSA::SetPublicKey(std::span<const uint8_t> key) {
    if (!m_publicKey.empty()) return std::ranges::equal(key, m_publicKey);
    if (key.size() != 1 + kNumber) return false;
    std::string curve = kCurve;
    // "parts" only points into "curve" and "point", so both must stay unchanged until OpenSSL has
    // built the key. The point becomes m_publicKey after that.
    std::vector<uint8_t> point(key.begin(), key.end());
    OSSL_PARAM parts[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, curve.data(), 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
        OSSL_PARAM_construct_end()};
    const Context context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* made = nullptr;
    if (!context || EVP_PKEY_fromdata_init(context.get()) <= 0 ||
        EVP_PKEY_fromdata(context.get(), &made, EVP_PKEY_PUBLIC_KEY, parts) <= 0)
        return false;
    // Members change only after success: an x that is not on the curve makes OpenSSL fail above,
    // and the object is still without a key.
    m_key.reset(made, EVP_PKEY_free);
    m_publicKey = std::move(point);
    return true;
}

void CEasyECDSA::ClearKey() {
    m_key.reset();
    m_publicKey.clear();
}

std::optional<CEasyECDSA::Signature> CEasyECDSA::Sign(std::span<const uint8_t> message) const {
    if (m_publicKey.empty()) {
        LogError("[ERROR] auth -- %p ecdsa sign not init\n", this);
        return {};
    }
    const Field value = ReadField(message);
    // A context of its own for each call keeps the signer unchanged, which lets threads share it.
    const Context context(EVP_PKEY_CTX_new(m_key.get(), nullptr), EVP_PKEY_CTX_free);
    // Enough for the longest DER form: two numbers of up to 17 bytes with 2 bytes before each, and
    // 2 bytes before both, make 40.
    uint8_t der[64];
    size_t size = sizeof der;
    // d2i_ECDSA_SIG moves the pointer it is given, so it gets one apart from the array.
    const uint8_t* in = der;
    Numbers numbers(nullptr, ECDSA_SIG_free);
    if (context && EVP_PKEY_sign_init(context.get()) > 0 &&
        EVP_PKEY_sign(context.get(), der, &size, value.data(), value.size()) > 0)
        numbers.reset(d2i_ECDSA_SIG(nullptr, &in, static_cast<long>(size)));
    Signature signature = {kNumber};
    // DER drops leading zeros; these calls put them back, so that r always fills bytes 1 to 16 and
    // s bytes 17 to 32.
    if (!numbers || BN_bn2binpad(ECDSA_SIG_get0_r(numbers.get()), &signature[1], kNumber) < 0 ||
        BN_bn2binpad(ECDSA_SIG_get0_s(numbers.get()), &signature[1 + kNumber], kNumber) < 0) {
        LogError("[ERROR] auth -- %p ecdsa sign error\n", this);
        return {};
    }
    return signature;
}

bool CEasyECDSA::Verify(std::span<const uint8_t> message,
                        std::span<const uint8_t> signature) const {
    if (m_publicKey.empty()) {
        LogError("[ERROR] auth -- %p ecdsa verify not init\n", this);
        return false;
    }
    const Field value = ReadField(message);
    const Numbers numbers = ReadSignature(signature);
    const Context context(EVP_PKEY_CTX_new(m_key.get(), nullptr), EVP_PKEY_CTX_free);
    uint8_t* der = nullptr;
    // OpenSSL verifies the DER form only. As "der" is null, the call allocates the memory, which
    // is freed below on every path.
    const int size = numbers ? i2d_ECDSA_SIG(numbers.get(), &der) : 0;
    const bool good = size > 0 && context && EVP_PKEY_verify_init(context.get()) > 0 &&
                      EVP_PKEY_verify(context.get(), der, size, value.data(), value.size()) == 1;
    OPENSSL_free(der);
    if (good)
        LogWithLevel(3, "[DEBUG] auth -- %p ecdsa verify success\n", this);
    else
        LogError("[ERROR] auth -- %p ecdsa verify error\n", this);
    return good;
}

}  // namespace AVE
