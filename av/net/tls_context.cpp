#include "av/net/tls_context.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509_vfy.h>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/log.h"

namespace VUMO::BASE {
namespace {

constexpr char kTag[] = "HttpClient";

// Calls take(certificate) for each one, and answers their number.
template <typename Take>
int ReadCertificates(std::string_view pem, Take take) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> reader(
        BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
    if (!reader) return 0;
    int count = 0;
    while (X509* certificate = PEM_read_bio_X509(reader.get(), nullptr, nullptr, nullptr)) {
        take(certificate);
        X509_free(certificate);
        ++count;
    }
    ERR_clear_error();  // the end of the text is one, and libcurl would take it for its own
    return count;
}

}  // namespace

int CountCertificates(std::string_view pem) {
    return ReadCertificates(pem, [](X509*) {});
}

int SetTrustedCerts(SSL_CTX* context, std::string_view pem) {
    // Reading all public roots takes 30 ms, in which every other request waits: those read last are
    // kept. Never destroyed, since "hc" may still run while the process exits.
    struct Cache {
        std::mutex mutex;
        std::string pem;
        std::vector<X509*> certificates;
    };
    static Cache& cache = *new Cache;
    std::lock_guard lock(cache.mutex);
    if (cache.certificates.empty() || cache.pem != pem) {
        for (X509* certificate : cache.certificates) X509_free(certificate);
        cache.certificates.clear();
        cache.pem = pem;
        ReadCertificates(pem, [](X509* certificate) {
            X509_up_ref(certificate);
            cache.certificates.push_back(certificate);
        });
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoHttpClient::CURLSSLCtxCallback] PEM read bio x509 return null");
    }
    // A store for each connection: libcurl adds the roots to it that one client alone trusts.
    X509_STORE* const store = X509_STORE_new();
    X509_STORE_set_flags(store, X509_V_FLAG_TRUSTED_FIRST | X509_V_FLAG_PARTIAL_CHAIN);
    int count = 0;
    for (X509* certificate : cache.certificates) {
        if (X509_STORE_add_cert(store, certificate) == 1) {
            ++count;
        } else {
            TV_LOG(ESYSLOG_ERROR, "[CVumoHttpClient::CURLSSLCtxCallback] error adding certificate");
        }
    }
    SSL_CTX_set_cert_store(context, store);  // which owns it from here on
    return count;
}

void SetVerifyTime(SSL_CTX* context, uint64_t seconds) {
    // The context's own parameters: the store's are shared by all connections.
    X509_VERIFY_PARAM* param = SSL_CTX_get0_param(context);
    TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CURLSSLCtxCallback] currentTime %llu",
           static_cast<unsigned long long>(seconds));
    if (seconds != 0) {
        X509_VERIFY_PARAM_set_time(param, static_cast<time_t>(seconds));
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CURLSSLCtxCallback] set check time %llu",
               static_cast<unsigned long long>(seconds));
        return;
    }
    X509_VERIFY_PARAM_set_flags(param, X509_V_FLAG_NO_CHECK_TIME);
    TV_LOG(ESYSLOG_WARNING, "[CVumoHttpClient::CURLSSLCtxCallback] NO CHECK TIME!");
}

}  // namespace VUMO::BASE
