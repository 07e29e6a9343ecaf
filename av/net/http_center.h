// Carries every HTTP(S) request of the AV layer and the room: one thread "hc", one libcurl multi
// handle. Requests come from any thread; builders and hooks run on "hc"; answers are delivered on
// the owner's task, exactly one for each request, unless the owner or the centre dies first.
#pragma once

#include <curl/curl.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "av/net/hook.h"
#include "av/net/http_client.h"
#include "av/net/request_frequency.h"
#include "base/ref_ptr.h"
#include "base/task_io.h"

namespace VUMO::BASE {

class CVumoSocketEvent;

// Prepares one try, on "hc". Called again for every retry. False: nothing is sent.
using HttpRequestBuilder = std::function<bool(int seq, const HttpClientPtr& client)>;

// The outcome. The body is null when nothing was sent; error is one of:
//   0                      status 200
//   below 1000000000       libcurl's code of a failed transfer
//   1000000000 | status    any other status
//   -1                     the builder refused
//   -2                     too many requests to this URL path within a minute
using HttpResponseHandler =
    std::function<void(int seq, std::shared_ptr<std::string> body, int error, int retryCount)>;

constexpr int kHttpStatusError = 1000000000;
constexpr int kHttpBuilderRefused = -1;
constexpr int kHttpFrequencyLimited = -2;

// A failure before an HTTP status arrived. Not so: 0, statuses, and the frequency limit.
bool IsHttpClientError(int error);

enum class HttpErrorAction : int {
    GiveUp = 0,
    RetrySameLine = 1,
    RetryNextLine = 2,
};

class CVumoHttpCenter {
public:
    // Retries after a failed transfer, and after an answer that the response check refused.
    static constexpr int kMaxRetries = 5;

    CVumoHttpCenter();
    ~CVumoHttpCenter();
    CVumoHttpCenter(const CVumoHttpCenter&) = delete;
    CVumoHttpCenter& operator=(const CVumoHttpCenter&) = delete;

    // Answers are posted to the task and dropped once the scope's object is gone. Without a task
    // they are given on "hc".
    void Init(CRefCount* scope, CVUMOTaskBase* task);
    void Uninit() {}
    // For good: ends running transfers without an answer and waits for "hc". Any thread may still
    // ask for requests; there will be none.
    void Stop();

    // The request's number; 0 and no request without a response function or after the stop.
    // `numbered` hears the number inside the call, before "hc" reports anything about the request.
    int StartRequest(const HttpRequestBuilder& builder, const HttpResponseHandler& response,
                     const std::function<void(uint32_t seq)>& numbered = nullptr);

    // The network changed: no connection made before is used again.
    void SetNeedsCleanCacheConnections();

    // Failed to connect, timed out, or broke while sending or receiving.
    static bool IsNetworkError(int error);

    int retryDelayMs = 50;  // before the first retry; each further one waits twice as long

    // What to do about a failed transfer.
    Hook<HttpErrorAction(const std::string& url, const std::string& ip, uint16_t port, uint32_t seq,
                         uint32_t error, int triedCount)>
        ErrorActionHandler;
    // Requests to one URL path a minute; 0: no limit.
    Hook<int()> FrequencyThresholdGetter;
    Hook<int()> SeqGenerator;  // on the requester's thread
    Hook<void(const std::string& url, const std::string& header)> ResponseHeaderHandler;
    Hook<void(int seq, const char* event, HttpNumbers&& numbers, HttpTexts&& texts)>
        StatisticsHandler;
    // 1: the answer is wrong, ask again.
    Hook<int(uint32_t seq, const std::string& url, std::shared_ptr<std::string> body)>
        ResponseCheckHandler;

private:
    struct RequestInfo {
        int seq = 0;
        HttpRequestBuilder builder;
        HttpResponseHandler response;
        int retryCount = 0;
        int lineIndex = 0;
        HttpClientPtr client;
        int64_t startMs = 0;
    };

    // Starts "hc" when it is needed first. The job is dropped once the scope's object is gone.
    void PostToHc(std::function<void()> job, CRefCount* scope = nullptr, int delayMs = 0);
    void StartTry(RequestInfo request, int delayMs = 0);
    void LaunchTry(RequestInfo request);
    void Respond(const RequestInfo& request, std::shared_ptr<std::string> body, int error);
    void OnRequestFinished(CURLcode result, RequestInfo request);

    void CreateMulti();
    void CleanConnections();
    void SocketAction(curl_socket_t socket, int flags);
    void CollectFinished();
    void SetTransferTimer(long ms);
    static int CURLSocketCallback(CURL* easy, curl_socket_t socket, int what, void* center,
                                  void* socketData);
    static int CURLTimerCallback(CURLM* multi, long ms, void* center);

    CRefPtr<CVUMOTaskIO> m_hc;
    std::atomic<bool> m_isStopped{false};

    std::mutex m_ownerMutex;
    CRefPtr<CRefCount> m_scope;
    CRefPtr<CVUMOTaskBase> m_task;

    // Only on "hc".
    CURLM* m_multi = nullptr;
    std::map<CURL*, RequestInfo> m_requests;
    std::map<curl_socket_t, std::unique_ptr<CVumoSocketEvent>> m_sockets;
    RequestFrequency m_frequency;
    uint64_t m_timerRound = 0;  // a timer of an older round is stale
    bool m_forceNewConnection = false;
    bool m_closed = false;
};

// The centre of the AV implementation object. Null without one. Any thread.
CVumoHttpCenter* GetHttpCenter();

}  // namespace VUMO::BASE
