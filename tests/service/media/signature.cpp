/*
 * Checks a client's ECDSA signature with OpenSSL. VerifySignature tests the sizes, builds a key
 * from the bare point, has Der bring the signature into the form that OpenSSL reads, and verifies
 * it.
 */
#include "service/media/signature.h"

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <memory>

namespace standin {
namespace {

const uint8_t* Bytes(std::string_view text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

std::string Der(std::string_view signature) {
    ECDSA_SIG* parts = ECDSA_SIG_new();
    // r is in bytes 1 to 16, s in 17 to 32. The signature object takes over both numbers, so they
    // are freed with it.
    ECDSA_SIG_set0(parts, BN_bin2bn(Bytes(signature.substr(1, 16)), 16, nullptr),
                   BN_bin2bn(Bytes(signature.substr(17, 16)), 16, nullptr));
    // A null pointer makes i2d_ECDSA_SIG allocate the buffer, which must go back through
    // OPENSSL_free.
    uint8_t* der = nullptr;
    const int length = i2d_ECDSA_SIG(parts, &der);
    std::string out(reinterpret_cast<char*>(der), length);
    OPENSSL_free(der);
    ECDSA_SIG_free(parts);
    return out;
}

}  // namespace

bool VerifySignature(const std::string& publicKey, const std::string& message,
                     std::string_view signature) {
    // 33 is the leading byte and two numbers of 16. Der relies on this check, as it cuts at fixed
    // places.
    if (signature.size() != 33 || signature[0] != 0x10 || message.size() != 16) return false;
    // Copies, since the parameters want writable memory. They only point to it, so both must live
    // until the key is made.
    std::string group = "secp128r1", point = publicKey;
    OSSL_PARAM parts[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group.data(), 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
        OSSL_PARAM_construct_end()};
    std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> maker(
        EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* made = nullptr;
    // A text that is no point of the curve ends here.
    if (EVP_PKEY_fromdata_init(maker.get()) <= 0 ||
        EVP_PKEY_fromdata(maker.get(), &made, EVP_PKEY_PUBLIC_KEY, parts) <= 0)
        return false;
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(made, EVP_PKEY_free);
    std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> check(
        EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    const std::string der = Der(signature);
    // The 16 bytes are verified as the digest itself, without hashing. Errors are negative, so
    // only 1 may count as a fit.
    return EVP_PKEY_verify_init(check.get()) > 0 &&
           EVP_PKEY_verify(check.get(), Bytes(der), der.size(), Bytes(message), 16) == 1;
}

}  // namespace standin
