// Certificates made for a test: an authority, and servers that it vouches for.
#pragma once

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <ctime>
#include <fstream>
#include <memory>
#include <string>

namespace test {

// Builds X.509 certificates in memory with OpenSSL. The constructor makes a P-256 key and a root
// that signs itself; Issue then has the same key sign a server certificate with a fresh key of its
// own. Both go through Make, which tells the two cases apart by m_cert and altName.
class TestAuthority {
public:
    explicit TestAuthority(const std::string& name) : m_key(EVP_EC_gen("P-256")) {
        const time_t now = time(nullptr);
        // m_cert is still null during this call, so Make names the root as its own issuer. It is
        // valid from a day ago until a day ahead.
        m_cert = Make(name, m_key, now - 86400, now + 86400, "CA:TRUE", nullptr);
    }
    ~TestAuthority() {
        X509_free(m_cert);
        EVP_PKEY_free(m_key);
    }
    // A copy would free the same key and certificate twice.
    TestAuthority(const TestAuthority&) = delete;
    TestAuthority& operator=(const TestAuthority&) = delete;

    std::string Pem() const { return ToPem(m_cert); }

    // Writes a server's certificate followed by its key.
    void Issue(const std::string& host, time_t from, time_t until, const std::string& file) const {
        EVP_PKEY* key = EVP_EC_gen("P-256");
        X509* cert = Make(host, key, from, until, "CA:FALSE", ("DNS:" + host).c_str());
        // The temporary stream closes at the end of this statement, so the file is complete when
        // Issue returns.
        std::ofstream(file) << ToPem(cert) << KeyToPem(key);
        X509_free(cert);
        EVP_PKEY_free(key);
    }

private:
    X509* Make(const std::string& name, EVP_PKEY* key, time_t from, time_t until, const char* ca,
               const char* altName) const {
        X509* cert = X509_new();
        // The field counts from zero: 2 means version 3, which extensions require.
        X509_set_version(cert, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(cert), altName ? 2 : 1);
        ASN1_TIME_set(X509_getm_notBefore(cert), from);
        ASN1_TIME_set(X509_getm_notAfter(cert), until);
        X509_set_pubkey(cert, key);
        X509_NAME* subject = X509_get_subject_name(cert);
        X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
        X509_set_issuer_name(cert, m_cert ? X509_get_subject_name(m_cert) : subject);
        Extend(cert, NID_basic_constraints, ca);
        if (altName) Extend(cert, NID_subject_alt_name, altName);
        // Comes last because the signature covers all fields and extensions set above.
        X509_sign(cert, m_key, EVP_sha256());
        return cert;
    }
    static void Extend(X509* cert, int nid, const char* value) {
        X509V3_CTX context;
        X509V3_set_ctx(&context, cert, cert, nullptr, nullptr, 0);
        X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, nid, value);
        // Adds a copy at the end, so the original is still ours to free.
        X509_add_ext(cert, extension, -1);
        X509_EXTENSION_free(extension);
    }
    static std::string Take(BIO* bio) {
        char* data = nullptr;
        const long length = BIO_get_mem_data(bio, &data);
        // data points into the BIO's own memory, so the text is copied before the BIO goes.
        std::string text(data, length);
        BIO_free(bio);
        return text;
    }
    static std::string ToPem(X509* cert) {
        BIO* bio = BIO_new(BIO_s_mem());
        PEM_write_bio_X509(bio, cert);
        return Take(bio);
    }
    static std::string KeyToPem(EVP_PKEY* key) {
        BIO* bio = BIO_new(BIO_s_mem());
        // Without a cipher the key is written unencrypted, and no passphrase is needed to load it.
        PEM_write_bio_PrivateKey(bio, key, nullptr, nullptr, 0, nullptr, nullptr);
        return Take(bio);
    }

    EVP_PKEY* m_key;
    X509* m_cert = nullptr;
};

}  // namespace test
