#include "av/net/tls_context.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509_vfy.h>

#include <memory>

#include "base/log.h"

namespace VUMO::BASE {
namespace {

constexpr char kTag[] = "HttpClient";

// Calls take(certificate) for each one until it answers false; how many it took.
template <typename Take>
int ReadCertificates(std::string_view pem, Take take) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> reader(
        BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
    if (!reader) return 0;
    int count = 0;
    while (X509* certificate = PEM_read_bio_X509(reader.get(), nullptr, nullptr, nullptr)) {
        const bool taken = take(certificate);
        X509_free(certificate);
        if (!taken) break;
        ++count;
    }
    ERR_clear_error();  // the end of the text is one, and libcurl would take it for its own
    return count;
}

}  // namespace

int CountCertificates(std::string_view pem) {
    return ReadCertificates(pem, [](X509*) { return true; });
}

int SetTrustedCerts(SSL_CTX* context, std::string_view pem) {
    // A store of its own: libcurl may share one between connections, and then certificates and the
    // verification time of the last connection would stay.
    X509_STORE* store = X509_STORE_new();
    if (!store) return 0;
    SSL_CTX_set_cert_store(context, store);
    X509_STORE_set_flags(store, X509_V_FLAG_TRUSTED_FIRST | X509_V_FLAG_PARTIAL_CHAIN);
    return ReadCertificates(pem, [store](X509* certificate) {
        if (X509_STORE_add_cert(store, certificate) == 1) return true;
        vumolog_print(1, ESYSLOG_ERROR, kTag, __LINE__,
                      "[CVumoHttpClient::CURLSSLCtxCallback] error adding certificate");
        return false;
    });
}

void SetVerifyTime(SSL_CTX* context, uint64_t seconds) {
    X509_VERIFY_PARAM* param = X509_STORE_get0_param(SSL_CTX_get_cert_store(context));
    if (seconds != 0) {
        X509_VERIFY_PARAM_clear_flags(param, X509_V_FLAG_NO_CHECK_TIME);
        X509_VERIFY_PARAM_set_time(param, static_cast<time_t>(seconds));
        vumolog_print(1, ESYSLOG_NOTICE, kTag, __LINE__,
                      "[CVumoHttpClient::CURLSSLCtxCallback] set check time %llu",
                      static_cast<unsigned long long>(seconds));
        return;
    }
    X509_VERIFY_PARAM_set_flags(param, X509_V_FLAG_NO_CHECK_TIME);
    vumolog_print(1, ESYSLOG_WARNING, kTag, __LINE__,
                  "[CVumoHttpClient::CURLSSLCtxCallback] NO CHECK TIME!");
}

}  // namespace VUMO::BASE
