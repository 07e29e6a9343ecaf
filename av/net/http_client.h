// One try of one HTTP(S) request: its options going in, its answer coming out.
//
// Created by the request centre, filled by the request's builder and run, all on "hc". Certificates
// are checked against the service's own clock; before that is known, their dates don't count.
#pragma once

#include <curl/curl.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "av/net/hook.h"
#include "base/net_address.h"

namespace VUMO::BASE {

// PEM texts of the trusted roots. False or no certificate in them: the built-in ones count.
extern Hook<bool(std::string& pem)>& RootCertLoader;
// Seconds since 1970, 0 while unknown.
extern Hook<uint64_t()>& ServerTimeGetter;

// Timing and connection figures of one event, by name.
using HttpNumbers = std::vector<std::pair<std::string, int>>;
using HttpTexts = std::vector<std::pair<std::string, std::string>>;
using HttpStatisticsHandler =
    std::function<void(int seq, const char* event, HttpNumbers&& numbers, HttpTexts&& texts)>;

class CVumoHttpClient {
public:
    explicit CVumoHttpClient(bool forceNewConnection);
    ~CVumoHttpClient();
    CVumoHttpClient(const CVumoHttpClient&) = delete;
    CVumoHttpClient& operator=(const CVumoHttpClient&) = delete;

    // For builders. False: an argument is empty, nothing was set.
    bool SetUrl(const std::string& url);
    bool Post(const std::string& url, std::string_view body, bool json);
    bool Upload(const std::string& url, const std::string& fieldName, const std::string& filePath);
    void AddFormField(const std::string& name, const std::string& value);
    void SetUserAgent(const std::string& userAgent);
    // Lines added here and the content type are two lists: the one set last is sent.
    // A line with a line break in it is dropped.
    void AddHeader(const std::string& line);
    void SetContentType(const std::string& type);
    // Where to connect for the URL's host and port; a redirect to others looks those up itself.
    // IPv6 addresses stand in brackets.
    void AddConnectTo(const std::string& host, const std::string& port, const std::string& address);

    // Trusts the built-in roots beside those of the loader. No other request gets this one's
    // connection or TLS session.
    void KeepBuiltInRoots();
    bool KeepsBuiltInRoots() const { return m_keepsBuiltInRoots; }

    // libcurl's options of these names. At start: no proxy, the peer and its name are checked,
    // a connection may take 5000 ms.
    void SetProxy(const std::string& proxy) { Set(CURLOPT_PROXY, proxy.c_str()); }
    void SetProxyAuth(const std::string& user, const std::string& password) {
        Set(CURLOPT_PROXYUSERNAME, user.c_str());
        Set(CURLOPT_PROXYPASSWORD, password.c_str());
    }
    void SetConnectOnly(bool on) { Set(CURLOPT_CONNECT_ONLY, long{on}); }
    void SetVerifyPeer(bool on) { Set(CURLOPT_SSL_VERIFYPEER, long{on}); }
    void SetVerifyHost(bool on) { Set(CURLOPT_SSL_VERIFYHOST, on ? 2L : 0L); }
    void SetCAInfo(const std::string& file) {
        Set(CURLOPT_CAINFO, file.empty() ? nullptr : file.c_str());
    }
    void SetWithBody(bool on) { Set(CURLOPT_NOBODY, long{!on}); }
    void SetTimeout(long ms) { Set(CURLOPT_TIMEOUT_MS, ms); }
    void SetConnectTimeout(long ms) { Set(CURLOPT_CONNECTTIMEOUT_MS, ms); }
    void SetVerbose(bool on);  // libcurl's own texts in the log

    // Bytes so far and in all, 0 while unknown. Called on "hc" while the transfer runs.
    using Progress = std::function<void(int64_t downloadTotal, int64_t downloaded,
                                        int64_t uploadTotal, int64_t uploaded)>;
    Progress onProgress;
    void EnableProgress(bool on) { Set(CURLOPT_NOPROGRESS, long{!on}); }

    // Sent also when its path was asked for too often. For requests that end something on the
    // service: held back, they would leave it there.
    bool ignoresLimit = false;

    // A failed transfer is its answer, and no reason to try again.
    bool isTriedOnce = false;

    // For answers that bring the service's clock.
    bool ignoresDates = false;

    // Which try this is, and which address of the list it takes.
    int retryCount = 0;
    int lineIndex = 0;

    // How long a try may take once it is connected. The more of it has moved, the longer: a large
    // one gets its time on a slow line, a trickle holds up nobody.
    int64_t transferMs = 15000;

    // A longer answer ends the try with libcurl's write error. Rooms of 40,000 streams send 10 MB.
    size_t maxBody = 32 << 20;

    CURL* Handle() const { return m_easy; }
    long GetResponseCode() const;
    std::string GetEffectiveUrl() const;
    std::string GetPrimaryIp() const;
    uint16_t GetPort() const { return m_port; }
    // Headers of every response of the try, redirects included.
    const std::string& GetResponseHeader() const { return m_header; }
    std::string TakeResponseBody() { return std::move(m_body); }
    // Logs the try's figures and reports them as the event "http_time".
    void CollectData(int seq, const HttpStatisticsHandler& handler) const;

private:
    template <class Value>
    void Set(CURLoption option, Value value) {
        curl_easy_setopt(m_easy, option, value);
    }
    struct ListFree {
        void operator()(curl_slist* list) const { curl_slist_free_all(list); }
    };
    using List = std::unique_ptr<curl_slist, ListFree>;
    static void Append(List& list, const std::string& line);
    curl_mime* Form();

    static size_t WriteHeader(char* data, size_t size, size_t count, void* client);
    static size_t WriteBody(char* data, size_t size, size_t count, void* client);
    static int ReportProgress(void* client, curl_off_t downloadTotal, curl_off_t downloaded,
                              curl_off_t uploadTotal, curl_off_t uploaded);
    static int Debug(CURL* handle, curl_infotype type, char* text, size_t size, void* client);

    CURL* m_easy;
    const bool m_forceNewConnection;
    bool m_keepsBuiltInRoots = false;
    std::string m_header;
    std::string m_body;
    std::string m_address;
    uint16_t m_port = 0;
    List m_connectTo, m_headers, m_contentType;
    curl_mime* m_form = nullptr;
};

using HttpClientPtr = std::shared_ptr<CVumoHttpClient>;

}  // namespace VUMO::BASE

// Addresses of a host, best first.
using HostAddresses = std::vector<ResolvedAddress>;

enum HttpSetupResult : int {
    kHttpSetupOk = 0,
    kHttpSetupNoAddress = 1,  // another URL may do better
    kHttpSetupRefused = 2,    // empty URL or body
};

// Prepare a client for one try: the address is the list's entry at the client's line index, modulo
// its length; the port is the URL's.
int SetupHttpClient(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                    const HostAddresses& addresses, const std::string& userAgent);
int HttpClientGet(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                  const HostAddresses& addresses);
int HttpClientUpload(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                     std::string_view body, bool json, const HostAddresses& addresses,
                     const std::string& userAgent);
