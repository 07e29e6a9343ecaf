// The live-stream service: logins that publish, heartbeats, and the list of a channel's streams.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "service/cipher.h"
#include "service/http_table.h"

namespace standin {

struct LiveStream {
    std::string alias;  // what applications call it
    std::vector<std::string> rtmpUrls;
    std::vector<std::string> flvUrls;
    std::vector<std::string> ultraUrls;  // of the service's own transport
};

class LiveService {
public:
    LiveService(HttpTable& http, const Secrets& secrets);

    // The streams that every channel has from now on.
    void SetStreams(std::vector<LiveStream> streams);
    // How long an answer is on its way. It tells the streams of when its request came.
    void SetDelay(int ms) { m_delayMs = ms; }
    // The live that the lists tell of; that of a login is always 7.
    void SetListedLive(int id) { m_listedLive = id; }
    // "code" of the answers from now on.
    void SetCode(int code) { m_code = code; }

    // The deciphered requests of a path, in the order of arrival.
    std::vector<std::string> Requests(const std::string& path) const;

private:
    Answer Serve(const Request& request);
    Answer Make(const Request& request);

    HttpTable& m_http;
    const Secrets m_secrets;
    std::atomic<int> m_code{0};
    std::atomic<int> m_delayMs{0};
    std::atomic<int> m_listedLive{7};
    std::mutex m_mutex;
    std::vector<LiveStream> m_streams;
    int m_version = 1;  // of the list
};

}  // namespace standin
