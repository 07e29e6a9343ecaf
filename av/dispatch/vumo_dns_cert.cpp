// The certificate bundle that HTTPS requests to the service's domains trust.

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <memory>

#include "av/dispatch/http_request.h"
#include "av/dispatch/vumo_dns.h"
#include "av/dispatch/vumo_dns_util.h"
#include "av/net/log_writer.h"
#include "av/settings/av_context.h"
#include "av/settings/callback_center.h"
#include "av/settings/local_pattern.h"
#include "av/settings/setting.h"
#include "base/time_util.h"

namespace VUMO::AV {

static constexpr char kTag[] = "VumoDNS";

// The bundle comes over plain HTTP and replaces the trusted roots, so it must at least be one: one
// certificate or more, and nothing but certificates of authorities.
bool IsCABundle(const std::string& pem) {
    // The reader works on the bytes of pem without copying them, so pem must stay unchanged until
    // the function returns.
    const std::unique_ptr<BIO, decltype(&BIO_free)> reader(
        BIO_new_mem_buf(pem.data(), int(pem.size())), BIO_free);
    int count = 0;
    // Counts only certificates that passed the check below, as a failed read leaves the loop
    // before the increment.
    for (;; ++count) {
        const std::unique_ptr<X509, decltype(&X509_free)> certificate(
            PEM_read_bio_X509(reader.get(), nullptr, nullptr, nullptr), X509_free);
        if (!certificate) break;
        // Compared with 0 because several positive values stand for kinds of authorities. A single
        // certificate of another kind refuses the whole bundle.
        if (X509_check_ca(certificate.get()) == 0) return false;
    }
    // Reading ends with an error even at a regular end of the text.
    const bool isRegularEnd = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
    // The queue belongs to the thread; an entry left here could be taken for the failure of a
    // later TLS call.
    ERR_clear_error();
    // The count is needed as well, since an empty text also ends with "no start line".
    return count > 0 && isRegularEnd;
}

void CVumoDNS::FetchCertData(bool useHttps, int retried) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchCertData] enter");
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    // Without an HTTP center nothing is fetched, and the roots in use stay.
    if (!http) return;

    const auto build = [useHttps](int, const BASE::HttpClientPtr& client) {
        const Setting& setting = GetSetting();
        const std::string url = std::string(useHttps ? "https" : "http") + "://" +
                                setting.GetFlexibleDomain() + "/root/cert." +
                                (setting.IsDefaultFlexibleDomain() ? "2020" : "2018") +
                                "?vumotoken=" + std::to_string(GetCurrentTimeMs());
        return HttpGetSingleUrl(client, url) == kHttpSetupOk;
    };
    const auto answer = [this, useHttps, retried, session = m_session](
                            int, const std::shared_ptr<std::string>& body, int error, int) {
        // An answer to an ended or earlier session is dropped before it can touch anything.
        if (session != m_session) return;
        // A failed request leaves both the roots in use and the stored bundle alone, and isn't
        // repeated from here.
        if (error != 0) {
            if (GetSetting().verbose.Get())
                PrintConsoleLog("Get Cert Data Error. Error[%d]: %s", error,
                                "You Should Contact Vumo Support");
            return;
        }
        std::string text;
        if (body && !body->empty() &&
            CVumoLocalPattern::DecryptContent(*body, text, PatternKey::Store)) {
            TV_LOG(ESYSLOG_NOTICE, "[FetchCertData RSP], length: %u", unsigned(text.size()));
            // Stands before both the callback and the storing, so a refused text is neither used
            // now nor kept for later. It doesn't lead to the HTTPS request either.
            if (!IsCABundle(text)) {
                TV_LOG(ESYSLOG_ERROR, "[FetchCertData RSP], not a bundle of CA certificates");
                return;
            }
            GetCallbackCenter().OnCACertUpdated(text);
            GetLocalPattern().SaveLocalPattern(text, GetSetting().GetRootCertName(),
                                               PatternKey::Store);
            return;
        }
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchCertData], RSP WITH NO USEFULL CONTENT, ERROR: %u",
               0);
        // An empty body ends the attempt; only content that can't be deciphered is asked for
        // again.
        if (!body || body->empty()) return;
        TV_LOG(ESYSLOG_ERROR, "[CVumoDNS::FetchCertData]: %s", body->c_str());
        // The second request is made with true and 1, and either value stops it here, so there are
        // at most two.
        if (retried != 0 || useHttps) return;
        FetchCertData(true, 1);
        TV_LOG(ESYSLOG_NOTICE, "[CVumoDNS::FetchCertData] going to launch https request");
    };
    http->StartRequest(build, answer);
}

}  // namespace VUMO::AV
