/*
 * Wraps one libcurl easy handle for one try of a request. The constructor sets the rules for
 * transport and TLS, a builder adds address, URL, headers and body, static callbacks gather what
 * arrives, and the getters and CollectData() read the outcome. The free functions at the end do
 * the usual building: they tie the client to an address that is already resolved, then prepare a
 * GET or an upload. libcurl keeps plain pointers to the object and its lists, so the object must
 * not move and must outlive the transfer.
 */
#include "av/net/http_client.h"

#include <charconv>

#include "av/net/ca_bundle.h"
#include "av/net/log_url.h"
#include "av/net/service_request.h"
#include "av/net/tls_context.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/log.h"
#include "base/system.h"
#include "base/url.h"

namespace VUMO::BASE {
namespace {

constexpr char kTag[] = "HttpClient";
constexpr size_t kMaxHeader = 1 << 20;  // of all responses of a try

// What has moved gives a transfer more time. An answer gets less of it: the other side decides how
// long it is.
constexpr curl_off_t kUploadBytesPerMs = 2;
constexpr curl_off_t kDownloadBytesPerMs = 50;

// libcurl's info texts name whole URLs.
std::string_view WithoutQuery(std::string_view text) {
    const size_t scheme = text.find("://");
    return scheme == std::string_view::npos ? text : text.substr(0, text.find('?', scheme));
}

// The small bundle covers just the service's own hosts; with another domain configured, a
// certificate may come from any public root.
std::string_view BuiltInRoots() {
    const bool serviceOnly = VUMO::AV::GetSetting().IsDefaultFlexibleDomain();
    return GetBuiltInCACerts(serviceOnly ? CABundle::Service : CABundle::Full);
}

// libcurl calls this while it sets up a TLS connection, before the handshake. Roots from the
// loader come first and the built-in ones are the fallback; then the time for checking certificate
// dates is set.
CURLcode OnTlsContext(CURL*, void* tlsContext, void* user) {
    const auto* client = static_cast<CVumoHttpClient*>(user);
    SSL_CTX* context = static_cast<SSL_CTX*>(tlsContext);
    const int64_t begin = vumo_steady_ms();
    std::string pem;
    int count = 0;
    const auto load = RootCertLoader.Get();
    const bool isLoaded = load && load(pem);
    const int64_t loaded = vumo_steady_ms();
    if (isLoaded) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CURLSSLCtxCallback] use pem from config file");
        // Both sets in one text. The line break keeps the last certificate of one apart from the
        // first of the other.
        if (client->KeepsBuiltInRoots()) pem = std::string(BuiltInRoots()) + "\n" + pem;
        count = SetTrustedCerts(context, pem);
    }
    // Covers three cases: no loader, a loader that failed, and loaded text from which no
    // certificate could be taken.
    if (count == 0) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CURLSSLCtxCallback] use default pem");
        count = SetTrustedCerts(context, BuiltInRoots());
    }
    const int64_t end = vumo_steady_ms();
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoHttpClient::CURLSSLCtxCallback] certificate added, ca count: %d, consume "
           "time load: %llu ms, add: %llu ms, total: %llu ms",
           count, static_cast<unsigned long long>(loaded - begin),
           static_cast<unsigned long long>(end - loaded),
           static_cast<unsigned long long>(end - begin));
    // 0 is passed on if the client ignores dates or no getter is installed.
    const auto serverTime = client->ignoresDates ? nullptr : ServerTimeGetter.Get();
    SetVerifyTime(context, serverTime ? serverTime() : 0);
    return CURLE_OK;
}

// CURL_SOCKET_BAD when the handle has no open connection, as before the transfer starts. Used for
// the log.
int SocketOf(CURL* easy) {
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(easy, CURLINFO_ACTIVESOCKET, &socket);
    return socket;
}

// -1 marks a value that libcurl couldn't give; CollectData() leaves it out.
double Seconds(CURL* easy, CURLINFO info) {
    double value = -1;
    return curl_easy_getinfo(easy, info, &value) == CURLE_OK ? value : -1;
}

}  // namespace

// Leaked on purpose: "hc" may still call them while the process exits.
Hook<bool(std::string&)>& RootCertLoader = *new Hook<bool(std::string&)>;
Hook<uint64_t()>& ServerTimeGetter = *new Hook<uint64_t()>;

CVumoHttpClient::CVumoHttpClient(bool forceNewConnection)
    : m_easy(curl_easy_init()), m_forceNewConnection(forceNewConnection) {
    if (forceNewConnection) {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CVumoHttpClient] FORCE NEW CONNECTION!");
        // Keeps this transfer off connections that libcurl still holds from before.
        Set(CURLOPT_FRESH_CONNECT, 1L);
    }
    Set(CURLOPT_HEADERFUNCTION, WriteHeader);
    Set(CURLOPT_HEADERDATA, this);
    Set(CURLOPT_WRITEFUNCTION, WriteBody);
    Set(CURLOPT_WRITEDATA, this);
    Set(CURLOPT_DEBUGFUNCTION, Debug);
    Set(CURLOPT_DEBUGDATA, this);
    Set(CURLOPT_XFERINFOFUNCTION, ReportProgress);
    Set(CURLOPT_XFERINFODATA, this);
    EnableProgress(true);
    SetVerbose(true);

    // HTTP/2 would share one socket between transfers and send header names in lower case, which
    // readers of the "Date: " line don't expect.
    Set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    // Redirects are followed, and the server chooses their target; this keeps them from leading to
    // other schemes such as file.
    Set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    // Without it libcurl may use signals for time-outs in name lookups, which doesn't work in a
    // process with several threads.
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_FOLLOWLOCATION, 1L);
    Set(CURLOPT_MAXREDIRS, 10L);
    Set(CURLOPT_AUTOREFERER, 1L);
    SetProxy("");
    SetConnectTimeout(5000);
    Set(CURLOPT_LOW_SPEED_LIMIT, 1L);  // less than a byte a second
    // Ten such seconds in a row end the transfer with CURLE_OPERATION_TIMEDOUT, the code that
    // CollectFinished() also gives to transfers stopped by ReportProgress().
    Set(CURLOPT_LOW_SPEED_TIME, 10L);

    SetVerifyPeer(true);
    SetVerifyHost(true);
    // Trust comes from the context callback alone, not from files of the machine.
    SetCAInfo("");
    Set(CURLOPT_CAPATH, static_cast<char*>(nullptr));
    Set(CURLOPT_CA_CACHE_TIMEOUT, 0L);  // or libcurl puts an earlier connection's in its place
    Set(CURLOPT_SSL_CTX_FUNCTION, OnTlsContext);
    Set(CURLOPT_SSL_CTX_DATA, this);
}

CVumoHttpClient::~CVumoHttpClient() {
    // The handle goes before what it points at: the form is freed next, and the header lists go
    // with the members after this body. By then the handle must have left the multi handle.
    curl_easy_cleanup(m_easy);
    curl_mime_free(m_form);
}

void CVumoHttpClient::Append(List& list, const std::string& line) {
    // Null means that nothing was appended and the old list is still valid. On success the head is
    // usually the same pointer as before, so without release() the reset() would free the list it
    // has just been given.
    if (curl_slist* head = curl_slist_append(list.get(), line.c_str())) {
        (void)list.release();
        list.reset(head);
    }
}

bool CVumoHttpClient::SetUrl(const std::string& url) {
    return !url.empty() && curl_easy_setopt(m_easy, CURLOPT_URL, url.c_str()) == CURLE_OK;
}

bool CVumoHttpClient::Post(const std::string& url, std::string_view body, bool json) {
    // An empty body is refused before anything is set, and HttpClientUpload() reports that as
    // kHttpSetupRefused.
    if (body.empty() || !SetUrl(url)) return false;
    if (json) SetContentType("application/json; charset=utf-8");
    curl_easy_setopt(m_easy, CURLOPT_POST, 1L);
    // Must come before the body: CURLOPT_COPYPOSTFIELDS copies as many bytes as are set here.
    // Without a size it would look for a terminating zero, which a string_view need not have and
    // binary data may contain early.
    curl_easy_setopt(m_easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    curl_easy_setopt(m_easy, CURLOPT_COPYPOSTFIELDS, body.data());
    return true;
}

curl_mime* CVumoHttpClient::Form() {
    // Made on first use, so fields and the file end up in one form whichever is added first. It
    // belongs to the client until the destructor.
    if (!m_form) m_form = curl_mime_init(m_easy);
    return m_form;
}

bool CVumoHttpClient::Upload(const std::string& url, const std::string& fieldName,
                             const std::string& filePath) {
    if (url.empty() || fieldName.empty() || filePath.empty()) return false;
    SetUrl(url);
    AddHeader("Expect:");  // don't wait for the server's "100 Continue"
    curl_mimepart* part = curl_mime_addpart(Form());
    curl_mime_name(part, fieldName.c_str());
    // Fails if the file can't be read. The form isn't attached to the handle then, and false tells
    // the builder not to send.
    if (curl_mime_filedata(part, filePath.c_str()) != CURLE_OK) return false;
    curl_mime_type(part, "application/octet-stream");
    TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::Upload] handle: %p, socket: %d, name: %s", m_easy,
           SocketOf(m_easy), fieldName.c_str());
    // This attaches the form. Fields from AddFormField() alone are gathered but not sent.
    return curl_easy_setopt(m_easy, CURLOPT_MIMEPOST, m_form) == CURLE_OK;
}

void CVumoHttpClient::AddFormField(const std::string& name, const std::string& value) {
    // A field without a name or a value is left out silently.
    if (name.empty() || value.empty()) return;
    curl_mimepart* part = curl_mime_addpart(Form());
    curl_mime_name(part, name.c_str());
    // The explicit size lets a value contain zero bytes; libcurl makes its own copy.
    curl_mime_data(part, value.data(), value.size());
}

void CVumoHttpClient::SetUserAgent(const std::string& userAgent) {
    curl_easy_setopt(m_easy, CURLOPT_USERAGENT, userAgent.c_str());
}

void CVumoHttpClient::AddHeader(const std::string& line) {
    // Values from outside must not smuggle in further headers.
    if (line.find_first_of("\r\n") != std::string::npos) return;
    Append(m_headers, line);
    // Set again each time because the first line gives the list its head.
    curl_easy_setopt(m_easy, CURLOPT_HTTPHEADER, m_headers.get());
}

void CVumoHttpClient::SetContentType(const std::string& type) {
    Append(m_contentType, "Content-Type:" + type);
    curl_easy_setopt(m_easy, CURLOPT_HTTPHEADER, m_contentType.get());
}

void CVumoHttpClient::KeepBuiltInRoots() {
    m_keepsBuiltInRoots = true;
    // libcurl knows nothing of the callback's roots: it would pass both on to any request.
    Set(CURLOPT_FORBID_REUSE, 1L);
    Set(CURLOPT_SSL_SESSIONID_CACHE, 0L);
}

void CVumoHttpClient::SetVerbose(bool on) {
    TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::SetVerbose] %d", on);
    Set(CURLOPT_VERBOSE, long{on});
}

// libcurl calls this regularly during a transfer. It passes the numbers to onProgress and then
// measures the time since the connection was ready against a limit that grows with the bytes
// moved.
int CVumoHttpClient::ReportProgress(void* client, curl_off_t downloadTotal, curl_off_t downloaded,
                                    curl_off_t uploadTotal, curl_off_t uploaded) {
    const auto* self = static_cast<CVumoHttpClient*>(client);
    if (self->onProgress) self->onProgress(downloadTotal, downloaded, uploadTotal, uploaded);
    curl_off_t connectedUs = 0, totalUs = 0;
    curl_easy_getinfo(self->m_easy, CURLINFO_PRETRANSFER_TIME_T, &connectedUs);
    curl_easy_getinfo(self->m_easy, CURLINFO_TOTAL_TIME_T, &totalUs);
    // 1,000,000 bytes sent add 500,000 ms to transferMs, but the same amount received adds just
    // 20,000 ms. A transfer that keeps moving fast enough is thus never cut off for its size.
    const curl_off_t mostMs =
        self->transferMs + uploaded / kUploadBytesPerMs + downloaded / kDownloadBytesPerMs;
    // The first time stays 0 until connecting and the TLS handshake are done, so neither counts
    // here. Both times are in microseconds, the limit in milliseconds.
    const bool isTooSlow = connectedUs > 0 && (totalUs - connectedUs) / 1000 > mostMs;
    return isTooSlow ? 1 : 0;  // 1: libcurl ends the transfer
}

void CVumoHttpClient::AddConnectTo(const std::string& host, const std::string& port,
                                   const std::string& address) {
    // An entry reads "host:port:address:port". libcurl connects to the address, while the Host
    // header and the certificate check still use the URL's host.
    Append(m_connectTo, host + ":" + port + ":" + address + ":" + port);
    curl_easy_setopt(m_easy, CURLOPT_CONNECT_TO, m_connectTo.get());
    m_address = address;
    // Zero first, because from_chars() leaves the value alone if the text doesn't start with a
    // number.
    m_port = 0;
    std::from_chars(port.data(), port.data() + port.size(), m_port);
}

// 0 if no response arrived; after redirects, the status of the last one.
long CVumoHttpClient::GetResponseCode() const {
    long code = 0;
    curl_easy_getinfo(m_easy, CURLINFO_RESPONSE_CODE, &code);
    return code;
}

// Before the transfer this is the URL that was set, which LaunchTry() relies on for its limit;
// after redirects it is the last one. The text belongs to the handle and is therefore copied.
std::string CVumoHttpClient::GetEffectiveUrl() const {
    char* url = nullptr;
    curl_easy_getinfo(m_easy, CURLINFO_EFFECTIVE_URL, &url);
    return url ? url : "";
}

std::string CVumoHttpClient::GetPrimaryIp() const {
    char* ip = nullptr;
    curl_easy_getinfo(m_easy, CURLINFO_PRIMARY_IP, &ip);
    // libcurl has no address if no connection came about. The intended one is returned then, so
    // that a failure can still be assigned to it.
    return ip && *ip ? ip : m_address;
}

size_t CVumoHttpClient::WriteHeader(char* data, size_t size, size_t count, void* user) {
    auto* self = static_cast<CVumoHttpClient*>(user);
    const size_t length = size * count;
    // Taking fewer bytes than offered makes libcurl end the transfer with CURLE_WRITE_ERROR.
    if (self->m_header.size() + length > kMaxHeader) return 0;
    self->m_header.append(data, length);
    // Comes once for each response, so a redirect logs it more than once, with a total that keeps
    // growing.
    if (length == 2)  // the empty line that ends the headers
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::WriteHeader] handle: %p, socket: %d, total: %d",
               self->m_easy, SocketOf(self->m_easy), static_cast<int>(self->m_header.size()));
    return length;
}

size_t CVumoHttpClient::WriteBody(char* data, size_t size, size_t count, void* user) {
    auto* self = static_cast<CVumoHttpClient*>(user);
    const size_t length = size * count;
    // A body of exactly maxBody bytes still fits. With a limit of 100 and 90 received, 10 more are
    // taken, while 11 end the transfer as in WriteHeader().
    if (self->m_body.size() + length > self->maxBody) return 0;
    self->m_body.append(data, length);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoHttpClient::WriteBody] handle: %p, socket: %d, length: %d, total: %d",
           self->m_easy, SocketOf(self->m_easy), static_cast<int>(length),
           static_cast<int>(self->m_body.size()));
    return length;
}

int CVumoHttpClient::Debug(CURL* handle, curl_infotype type, char* text, size_t size, void*) {
    // Headers and bodies pass through here as well and stay out of the log.
    if (type != CURLINFO_TEXT) return 0;
    // The text has no terminating zero, so its length goes along, down to the "%.*s" below.
    const std::string_view content = WithoutQuery({text, size});
    TV_LOG(ESYSLOG_DEBUG,
           "[CVumoHttpClient::Debug] handle: %p, socket: %d, type: %d, content: %.*s", handle,
           SocketOf(handle), type, static_cast<int>(content.size()), content.data());
    return 0;
}

// Called once for each try that ended, failed ones included. Without a handler the figures are
// just logged.
void CVumoHttpClient::CollectData(int seq, const HttpStatisticsHandler& handler) const {
    HttpTexts texts;
    HttpNumbers numbers;
    const std::string ip = GetPrimaryIp();
    texts.emplace_back("n_0_primary_ip", ip);
    if (!ip.empty())
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CollectData] handle: %p, primary ip: %s", m_easy,
               ip.c_str());
    if (m_forceNewConnection) texts.emplace_back("force_new_connection", "true");

    // libcurl counts each of these from the start of the transfer, so a phase is the difference of
    // two: connected at 0.120 and TLS ready at 0.200 means a handshake of 80 ms.
    static constexpr struct {
        CURLINFO info;
        const char* key;
        const char* words;
    } kTimes[] = {
        {CURLINFO_NAMELOOKUP_TIME, "n_1_dns_time", "dns time"},
        {CURLINFO_CONNECT_TIME, "n_2_tcp_connect_time", "connect time"},
        {CURLINFO_APPCONNECT_TIME, "n_3_app_connect_time", "app connect time"},
        {CURLINFO_PRETRANSFER_TIME, "n_4_pre_transfer_time", "pre-transfer time"},
        {CURLINFO_STARTTRANSFER_TIME, "n_5_start_transfer_time", "start transfer time"},
        {CURLINFO_TOTAL_TIME, "n_6_total_time", "total time"},
    };
    for (const auto& time : kTimes) {
        const double seconds = Seconds(m_easy, time.info);
        if (seconds < 0) continue;
        // Whole milliseconds, cut off rather than rounded: 0.1234 s becomes 123.
        numbers.emplace_back(time.key, static_cast<int>(seconds * 1000));
        TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpClient::CollectData] handle: %p, %s: %.3f", m_easy,
               time.words, seconds);
    }
    curl_off_t speed = 0;
    if (curl_easy_getinfo(m_easy, CURLINFO_SPEED_UPLOAD_T, &speed) == CURLE_OK) {
        numbers.emplace_back("n_7_upload_speed_BytesPerSec", static_cast<int>(speed));
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoHttpClient::CollectData] handle: %p, upload speed %lld bytes/sec", m_easy,
               static_cast<long long>(speed));
    }
    if (handler) handler(seq, "http_time", std::move(numbers), std::move(texts));
}

}  // namespace VUMO::BASE

namespace {

constexpr char kTag[] = "HttpClient";
constexpr unsigned kIPv6 = 10;

}  // namespace

// Binds the client to one of the resolved addresses, so libcurl has no name to look up for this
// host. The URL itself is left to the caller.
int SetupHttpClient(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                    const HostAddresses& addresses, const std::string& userAgent) {
    if (addresses.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[SetupHttpClient] DNS FAILED, url: %s", LogUrl(url).c_str());
        return kHttpSetupNoAddress;
    }
    std::string port = GetUrlPort(url);
    // The port has to be spelled out for the entry that AddConnectTo() makes, even where the URL
    // leaves it to the scheme.
    if (port.empty()) port = url.starts_with("https") ? "443" : "80";
    // The line index grows with each retry on the next line and wraps around: with three
    // addresses, index 4 takes the second.
    const ResolvedAddress& address = addresses[client->lineIndex % addresses.size()];
    // An IPv6 address contains colons, which also separate the parts of the entry, so it needs
    // brackets: "::1" becomes "[::1]".
    client->AddConnectTo(GetBaseUrl(url).str(), port,
                         address.family == kIPv6 ? "[" + address.text + "]" : address.text);
    TV_LOG(ESYSLOG_NOTICE,
           "[SetupHttpClient], url: %s, ip: %s, port: %s, tried count: %d, line index: %d",
           LogUrl(url).c_str(), address.text.c_str(), port.c_str(), client->retryCount,
           client->lineIndex);
    client->SetUserAgent(userAgent);
    return kHttpSetupOk;
}

int HttpClientGet(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                  const HostAddresses& addresses) {
    TV_LOG(ESYSLOG_NOTICE, "[HttpClientGet] url: %s, ip count: %u", LogUrl(url).c_str(),
           static_cast<unsigned>(addresses.size()));
    // Any result but 0 ends the building here, so this relies on kHttpSetupOk being 0.
    if (const int result = SetupHttpClient(client, url, addresses, BuildUserAgent())) return result;
    if (client->SetUrl(url)) return kHttpSetupOk;
    TV_LOG(ESYSLOG_ERROR, "[HttpClientGet] HTTP CLIENT FAILED, url: %s", LogUrl(url).c_str());
    return kHttpSetupRefused;
}

int HttpClientUpload(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                     std::string_view body, bool json, const HostAddresses& addresses,
                     const std::string& userAgent) {
    TV_LOG(ESYSLOG_NOTICE, "[HttpClientUpload] url: %s, ip count: %u, data length: %u",
           LogUrl(url).c_str(), static_cast<unsigned>(addresses.size()),
           static_cast<unsigned>(body.size()));
    // The address is settled first, so a missing one is reported as such even if the body is empty
    // as well. Unlike HttpClientGet(), the caller chooses the user agent.
    if (const int result = SetupHttpClient(client, url, addresses, userAgent)) return result;
    if (client->Post(url, body, json)) return kHttpSetupOk;
    TV_LOG(ESYSLOG_ERROR, "[HttpClientUpload] HTTP CLIENT FAILED, url: %s", LogUrl(url).c_str());
    return kHttpSetupRefused;
}
