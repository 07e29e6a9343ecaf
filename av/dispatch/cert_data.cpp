/*
 * Fetches the service's CA bundle through ConfigSource, checks it and holds it in memory for HTTPS
 * requests on other threads. Fetch sends a query at once; FetchMissing does so when the time in
 * m_nextFetchMs has come. The answer sets that time anew, and a good bundle goes to the
 * application's callback and then to Keep. The mutex guards the text alone, since the time is used
 * on "mt".
 */
#include "av/dispatch/cert_data.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <limits>

#include "av/dispatch/config_source.h"
#include "av/net/http_center.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/log.h"
#include "base/system.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";

constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

// The service has no bundle. Or a gateway says so in place of a server that is away.
constexpr int kNotFound = BASE::kHttpStatusError | 404;
constexpr int64_t kNotFoundRetryMs = 600000;

// The flag changes nothing: the query names no stored copy, so ConfigSource asks over HTTPS alone.
std::string CertUrl(bool) {
    const Setting& setting = GetSetting();
    return "https://" + setting.GetFlexibleDomain() + "/root/cert." +
           (setting.IsDefaultFlexibleDomain() ? "2020" : "2018");
}

}  // namespace

bool IsCABundle(const std::string& pem) {
    // The reader works on the caller's text without copying it, so pem has to outlive it.
    const std::unique_ptr<BIO, decltype(&BIO_free)> reader(
        BIO_new_mem_buf(pem.data(), int(pem.size())), BIO_free);
    int count = 0;
    for (;; ++count) {
        const std::unique_ptr<X509, decltype(&X509_free)> certificate(
            PEM_read_bio_X509(reader.get(), nullptr, nullptr, nullptr), X509_free);
        if (!certificate) break;
        // One certificate that isn't an authority's spoils the whole bundle.
        if (X509_check_ca(certificate.get()) == 0) return false;
    }
    // Reading ends with an error even at a regular end of the text.
    const bool isRegularEnd = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
    // The error queue belongs to the thread; what stayed in it could be taken for the failure of a
    // later OpenSSL call.
    ERR_clear_error();
    return count > 0 && isRegularEnd;
}

bool CertData::Get(std::string& pem) const {
    std::lock_guard lock(m_mutex);
    pem = m_pem;
    return !pem.empty();
}

void CertData::Keep(const std::string& pem) {
    std::lock_guard lock(m_mutex);
    m_pem = pem;
}

// Nothing has been kept at this moment, so the built-in roots vouch for the answer.
void CertData::Fetch(const std::weak_ptr<char>& owner) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchCertData] enter");
    // Closed until the answer comes, so that FetchMissing can't send a second query meanwhile.
    m_nextFetchMs = kNever;
    const auto done = [this](int error, const std::string& text) {
        // After a 404 the next query waits 600000 ms, ten minutes; after other failures, an empty
        // text or a refused one, retryMs, 10 s by default.
        m_nextFetchMs = vumo_steady_ms() + (error == kNotFound ? kNotFoundRetryMs : retryMs);
        if (text.empty()) return;
        if (!IsCABundle(text)) {
            TV_LOG(ESYSLOG_ERROR, "[FetchCertData RSP], not a bundle of CA certificates");
            return;
        }
        m_nextFetchMs = kNever;
        GetCallbackCenter().OnCACertUpdated(text);
        Keep(text);
    };
    const auto logUnreadable = [](const std::string& body) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchCertData], RSP WITH NO USEFULL CONTENT, ERROR: %u",
               0u);
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchCertData]: %s", body.c_str());
    };
    m_source.Ask({.name = "Cert",
                  .url = CertUrl,
                  .key = PatternKey::Store,
                  .done = done,
                  .logUnreadable = logUnreadable,
                  .owner = owner});
}

void CertData::FetchMissing(const std::weak_ptr<char>& owner) {
    if (vumo_steady_ms() >= m_nextFetchMs) Fetch(owner);
}

}  // namespace VUMO::AV
