/*
 * Runs requests through libcurl's event-driven multi interface. A request goes from StartRequest()
 * through StartTry() to LaunchTry(), which has a client built and hands it to libcurl. libcurl
 * then asks for socket events and a timer through two callbacks, and both lead back into
 * SocketAction(). CollectFinished() takes out what has ended, and OnRequestFinished() either sends
 * the request round again through StartTry() or ends it in Respond(). The multi handle, the
 * request map and the sockets have no lock because they belong to "hc" once it runs; the owner's
 * scope and task do have one.
 */
#include "av/net/http_center.h"

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "av/net/log_url.h"
#include "av/net/socket_event.h"
#include "av/settings/av_context.h"
#include "base/fd_event.h"
#include "base/ids.h"
#include "base/log.h"
#include "base/queue_runner.h"
#include "base/system.h"

namespace VUMO::BASE {
namespace {

constexpr char kTag[] = "HttpCenter";
constexpr int kDefaultThreshold = 30;

// The event table of "hc" has 64 places. Further transfers wait inside libcurl.
constexpr long kMaxConnections = 60;

// Held while libcurl or a request's builder may use OpenSSL, whose tables go when the process
// exits. "hc" may still be running then: from that moment this is false, and both have to be left
// alone.
class TlsUse {
public:
    // The flag is read after this lock is taken, so a holder that finds the gate open makes
    // EndForGood() wait for it. The mutex is recursive: a nested use on the same thread doesn't
    // block itself.
    TlsUse() : m_lock(Gate().mutex) {}
    explicit operator bool() const { return !Gate().closed; }

    static void EndForGood() {
        // Set before the lock is tried: whoever takes the mutex from now on sees it, and just the
        // present holder has to be waited for.
        Gate().closed = true;
        // A call that is still running may end.
        std::unique_lock lock(Gate().mutex, std::try_to_lock);
        // 2000 rounds of 1 ms, so about two seconds; after that the process exits even if the
        // mutex is still held. When the holder's own thread calls exit(), the recursive mutex lets
        // it through at once.
        for (int ms = 0; !lock && ms < 2000; ++ms) {
            vumo_sleep_ms(1);
            (void)lock.try_lock();
        }
    }

private:
    struct State {
        std::recursive_mutex mutex;
        // Atomic because EndForGood() writes it without holding the mutex.
        std::atomic<bool> closed{false};
    };
    static State& Gate() {
        // Never freed, since "hc" may still lock the mutex after static objects have been
        // destroyed.
        static State& state = *new State;
        return state;
    }
    std::lock_guard<std::recursive_mutex> m_lock;
};

}  // namespace

CVumoHttpCenter* GetHttpCenter() {
    return VUMO::AV::GetAVContext().http;
}

// Decides by range: 28 is libcurl's code and gives true, 1000000404 carries a status and gives
// false, and of the negative codes just the builder's refusal counts.
bool IsHttpClientError(int error) {
    return error == kHttpBuilderRefused || (error > 0 && error < kHttpStatusError);
}

bool CVumoHttpCenter::IsNetworkError(int error) {
    return error == CURLE_COULDNT_CONNECT || error == CURLE_OPERATION_TIMEDOUT ||
           error == CURLE_SEND_ERROR || error == CURLE_RECV_ERROR;
}

CVumoHttpCenter::CVumoHttpCenter() : m_hc(MakeRef<CVUMOTaskIO>("hc", 10, 1)) {
    static std::once_flag once;
    std::call_once(once, [] {
        curl_global_init(CURL_GLOBAL_ALL);  // never undone: the application may use libcurl as well
        // After OpenSSL has registered its clean-up, so that this runs before.
        std::atexit(TlsUse::EndForGood);
    });
    // Still on the creating thread. "hc" starts with the first PostToHc(), so nothing else can
    // touch m_multi yet.
    CreateMulti();
}

CVumoHttpCenter::~CVumoHttpCenter() {
    // Posted jobs and libcurl's callbacks hold a bare `this`, so the thread has to be over before
    // the members go.
    Stop();
}

void CVumoHttpCenter::Stop() {
    // The first call does the work; a later one returns at once, even while the first is still
    // waiting.
    if (m_isStopped.exchange(true)) return;
    const auto close = [this] {
        // Jobs that run after this, such as a retry whose delay has just ended or an old timer,
        // test it and do nothing.
        m_closed = true;
        m_sockets.clear();
        const TlsUse tls;
        if (!tls) {
            // Kept for what is left of the process, with all that they point at.
            static auto& remains = *new std::vector<std::pair<CURLM*, decltype(m_requests)>>;
            // The clients move along with the handle, because their destructors would call
            // curl_easy_cleanup().
            remains.emplace_back(m_multi, std::move(m_requests));
            return;
        }
        // The handles have to leave the multi handle before clear() destroys the clients that own
        // them, and the multi handle goes last.
        for (const auto& [easy, request] : m_requests) curl_multi_remove_handle(m_multi, easy);
        m_requests.clear();
        curl_multi_cleanup(m_multi);
        // Cleared again because libcurl may call CURLSocketCallback() during the lines above,
        // which can put an entry back.
        m_sockets.clear();
    };
    // Everything posted before runs first; what comes after finds the centre closed.
    if (m_hc->IsRunning()) PostToHc(close);
    if (!m_hc->Stop()) close();  // it has no thread
}

// A null argument leaves the earlier value in place, so an owner can be replaced here but not
// withdrawn.
void CVumoHttpCenter::Init(CRefCount* scope, CVUMOTaskBase* task) {
    std::lock_guard lock(m_ownerMutex);
    if (scope) m_scope = CRefPtr<CRefCount>(scope);
    if (task) m_task = CRefPtr<CVUMOTaskBase>(task);
}

void CVumoHttpCenter::PostToHc(std::function<void()> job, CRefCount* scope, int delayMs) {
    if (!m_hc->IsRunning()) m_hc->Start();
    CVumoQueueRunner::PostDelayedTask(scope, std::move(job), m_hc.get(), delayMs);
}

int CVumoHttpCenter::StartRequest(const HttpRequestBuilder& builder,
                                  const HttpResponseHandler& response,
                                  const std::function<void(uint32_t seq)>& numbered) {
    if (m_isStopped) return 0;
    // A copy of the hook, so it can't be withdrawn between the test and the call. The number is
    // used up even if the missing response function then ends the call.
    const auto generate = SeqGenerator.Get();
    const int seq = generate ? generate() : static_cast<int>(NextGlobalSeq());
    if (!response) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoHttpCenter::StartRequestInner] seq: %d, rsp is nullptr, will not "
               "launch req!",
               seq);
        return 0;
    }
    if (numbered) numbered(uint32_t(seq));
    RequestInfo request;
    request.seq = seq;
    request.builder = builder;
    request.response = response;
    StartTry(std::move(request));
    return seq;
}

// Used for the first try and, with a delay, for retries. Posting under the owner's scope drops a
// waiting try once the owner is gone.
void CVumoHttpCenter::StartTry(RequestInfo request, int delayMs) {
    CRefPtr<CRefCount> scope;
    {
        std::lock_guard lock(m_ownerMutex);
        scope = m_scope;
    }
    PostToHc([this, request = std::move(request)]() mutable { LaunchTry(std::move(request)); },
             scope.get(), delayMs);
}

// Prepares one try: a fresh client, then the builder, then the limit, then libcurl. TlsUse is held
// throughout, for the builder's signing as well as for the libcurl calls. A closed centre or an
// exiting process drops the request without an answer.
void CVumoHttpCenter::LaunchTry(RequestInfo request) {
    if (m_closed) return;
    const TlsUse tls;  // the builder signs the request with OpenSSL
    if (!tls) return;
    request.client = std::make_shared<CVumoHttpClient>(m_forceNewConnection);
    request.client->retryCount = request.retryCount;
    request.client->lineIndex = request.lineIndex;
    if (const auto report = StatisticsHandler.Get()) report(request.seq, "start_req", {}, {});

    const bool ok = request.builder && request.builder(request.seq, request.client);
    const std::string url = request.client->GetEffectiveUrl();
    const auto threshold = FrequencyThresholdGetter.Get();
    // Has to follow the builder, which sets the URL. The order of the tests matters too: retries
    // and clients with ignoresLimit never reach ShouldControl(), so they are neither held back nor
    // counted there.
    const bool controlled = request.retryCount == 0 && !request.client->ignoresLimit &&
                            m_frequency.ShouldControl(
                                url, threshold ? threshold() : kDefaultThreshold, vumo_steady_ms());
    if (controlled || !ok) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoHttpCenter::StartRequestInner] req result: %d, frequence controled: "
               "%d",
               ok, controlled);
        // If the limit and the builder both say no, the limit's code is the one reported.
        Respond(request, nullptr, controlled ? kHttpFrequencyLimited : kHttpBuilderRefused);
        return;
    }

    request.startMs = vumo_steady_ms();
    CURL* easy = request.client->Handle();
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoHttpCenter::StartRequestInner] handle: %p, started req: %d, retry count: "
           "%d, current running req count: %d, url: %s",
           easy, request.seq, request.retryCount, static_cast<int>(m_requests.size()) + 1,
           LogUrl(url).c_str());
    // The entry owns the client, and with it the easy handle, for as long as libcurl works on the
    // transfer.
    m_requests[easy] = std::move(request);
    // Nothing is sent yet. libcurl asks for a time-out through CURLTimerCallback(), and
    // SocketAction() starts the transfer on a later pass of "hc".
    curl_multi_add_handle(m_multi, easy);
}

void CVumoHttpCenter::Respond(const RequestInfo& request, std::shared_ptr<std::string> body,
                              int error) {
    // Copied under the lock and used outside it, so that a response running right here may call
    // Init() without a deadlock.
    CRefPtr<CRefCount> scope;
    CRefPtr<CVUMOTaskBase> task;
    {
        std::lock_guard lock(m_ownerMutex);
        scope = m_scope;
        task = m_task;
    }
    auto deliver = [response = request.response, seq = request.seq, body = std::move(body), error,
                    retryCount = request.retryCount] { response(seq, body, error, retryCount); };
    if (!task) return deliver();
    CVumoQueueRunner::PostTask(scope.get(), std::move(deliver), task.get());
}

void CVumoHttpCenter::CollectFinished() {
    int left = 0;
    // One pass of libcurl can end several transfers, so the queue is read until it is empty.
    while (CURLMsg* message = curl_multi_info_read(m_multi, &left)) {
        if (message->msg != CURLMSG_DONE) continue;
        CURL* easy = message->easy_handle;
        // Progress ends what takes too long, and nothing else.
        const CURLcode result = message->data.result == CURLE_ABORTED_BY_CALLBACK
                                    ? CURLE_OPERATION_TIMEDOUT
                                    : message->data.result;
        {
            // Held for the removal alone; the hooks and the response called further down run
            // without it. When the process exits, the request stays in the map, so its handle
            // isn't freed.
            const TlsUse tls;
            if (!tls) return;
            curl_multi_remove_handle(m_multi, easy);  // message is gone
        }
        // Out of the map before any hook runs. A retry comes back later under the handle of a new
        // client.
        auto found = m_requests.extract(easy);
        if (!found) continue;
        RequestInfo request = std::move(found.mapped());
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoHttpCenter::CheckFinishedCallback] handle: %p, seq: %d, time "
               "consumed: %llu",
               easy, request.seq,
               static_cast<unsigned long long>(vumo_steady_ms() - request.startMs));
        OnRequestFinished(result, std::move(request));
    }
    // The last transfer on an old connection is over, so the multi handle can be replaced. Retries
    // that wait for their delay aren't in the map and don't hold this up.
    if (m_forceNewConnection && m_requests.empty()) CleanConnections();
}

// Settles one ended try in a fixed order: statistics, the decision about a failed transfer, the
// status, the header hook, the check of the body, the answer. The client is taken out of the
// request because a retry gets a new one; this one dies on return.
void CVumoHttpCenter::OnRequestFinished(CURLcode result, RequestInfo request) {
    const HttpClientPtr client = std::move(request.client);
    client->CollectData(request.seq, StatisticsHandler.Get());
    const std::string url = client->GetEffectiveUrl();
    int error = result;

    const auto retry = [&](int lineIndex, const char* why) {
        // The shift uses the count before it is raised: with 50 ms the five retries wait 50, 100,
        // 200, 400 and 800 ms.
        const int delayMs = retryDelayMs << request.retryCount++;
        request.lineIndex = lineIndex;
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoHttpCenter::OnRequestFinished] %sretry sending seq %d success, retry "
               "count: %d",
               why, request.seq, request.retryCount);
        StartTry(std::move(request), delayMs);
    };

    if (const auto decide = ErrorActionHandler.Get(); error != 0 && decide) {
        const int tried = request.retryCount + 1;
        const std::string ip = client->GetPrimaryIp();
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoHttpCenter::OnRequestFinished], handle: %p, seq: %u, HTTP CLIENT "
               "ERROR: %d, has tried %d times, url: %s, ip: %s, port:%u",
               client->Handle(), request.seq, error, tried, LogUrl(url).c_str(), ip.c_str(),
               client->GetPort());
        const HttpErrorAction action =
            decide(url, ip, client->GetPort(), request.seq, error, tried);
        // Five retries make six tries at most. If one of these tests fails, the error goes on to
        // the requester below.
        if (action != HttpErrorAction::GiveUp && !client->isTriedOnce &&
            request.retryCount < kMaxRetries)
            return retry(request.lineIndex + (action == HttpErrorAction::RetryNextLine ? 1 : 0),
                         "");
    }

    const int status = static_cast<int>(client->GetResponseCode());
    if (error == 0 && status != 200) {
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoHttpCenter::OnRequestFinished], handle: %p, seq: %d, http rsp code: "
               "%d, url: %s",
               client->Handle(), request.seq, status, LogUrl(url).c_str());
        // The low nine bits of the constant are zero, so 404 becomes 1000000404.
        error = kHttpStatusError | status;
    }
    // Reached by each try that wasn't sent again above, so also by a failed transfer, whose
    // headers may be empty.
    if (const auto handle = ResponseHeaderHandler.Get()) handle(url, client->GetResponseHeader());
    // The check and the requester share this one string, so a change made by the check reaches the
    // requester. A body that came with another status than 200 is delivered too, along with its
    // error.
    auto body = std::make_shared<std::string>(client->TakeResponseBody());
    // These retries draw on the same count as those after failed transfers. Once it is used up,
    // the answer is delivered as it is.
    if (const auto check = ResponseCheckHandler.Get(); error == 0 && check)
        if (check(request.seq, url, body) == 1 && request.retryCount < kMaxRetries)
            return retry(request.lineIndex, "http error, ");
    Respond(request, std::move(body), error);
}

void CVumoHttpCenter::SetNeedsCleanCacheConnections() {
    PostToHc([this] {
        if (m_closed) return;
        // Idle connections live in the multi handle, which can go at once when nothing runs.
        // Otherwise running transfers keep their connections, new clients are told to open fresh
        // ones, and CollectFinished() cleans up after the last.
        if (m_requests.empty()) return CleanConnections();
        if (m_forceNewConnection) return;
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoHttpCenter::SetNeedsCleanCacheConnections] will FOURCE NEW CONNECTION "
               "for all new req!");
        m_forceNewConnection = true;
    });
}

// Requires an empty m_requests: no easy handle may still be attached to the multi handle that is
// cleaned up here.
void CVumoHttpCenter::CleanConnections() {
    const TlsUse tls;
    if (!tls) return;
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoHttpCenter::SetNeedsCleanCacheConnections] CLEANUP MULTI HANDLE %p.", m_multi);
    const CURLMcode result = curl_multi_cleanup(m_multi);
    if (result != CURLM_OK)
        TV_LOG(ESYSLOG_ERROR,
               "[CVumoHttpCenter::SetNeedsCleanCacheConnections] CLEANUP MULTI HANDLE "
               "FAILED %d",
               result);
    // The old connections' sockets are closed now, so their events must not be watched any longer.
    m_sockets.clear();
    CreateMulti();
    TV_LOG(ESYSLOG_NOTICE, "[CVumoHttpCenter::SetNeedsCleanCacheConnections] new multi: %p",
           m_multi);
    m_forceNewConnection = false;
}

void CVumoHttpCenter::CreateMulti() {
    m_multi = curl_multi_init();
    curl_multi_setopt(m_multi, CURLMOPT_SOCKETFUNCTION, CURLSocketCallback);
    curl_multi_setopt(m_multi, CURLMOPT_SOCKETDATA, this);
    curl_multi_setopt(m_multi, CURLMOPT_TIMERFUNCTION, CURLTimerCallback);
    curl_multi_setopt(m_multi, CURLMOPT_TIMERDATA, this);
    // No multiplexing: transfers that run at the same time get a connection each.
    curl_multi_setopt(m_multi, CURLMOPT_PIPELINING, CURLPIPE_NOTHING);
    curl_multi_setopt(m_multi, CURLMOPT_MAX_TOTAL_CONNECTIONS, kMaxConnections);
}

void CVumoHttpCenter::SocketAction(curl_socket_t socket, int flags) {
    {
        const TlsUse tls;
        if (!tls) return m_sockets.clear();  // or they would report for ever
        int running = 0;
        curl_multi_socket_action(m_multi, socket, flags, &running);
    }
    // After the block, so that TlsUse is released first. libcurl only queues what has ended; it
    // has to be fetched after each action.
    CollectFinished();
}

int CVumoHttpCenter::CURLTimerCallback(CURLM*, long ms, void* user) {
    static_cast<CVumoHttpCenter*>(user)->SetTransferTimer(ms);
    return 0;
}

// Called by libcurl inside its own functions, which refuse further calls from here: even a time-out
// of 0 has to wait for the thread's next pass.
void CVumoHttpCenter::SetTransferTimer(long ms) {
    // A posted job can't be taken back, so it is outdated instead. If libcurl asks for 200 ms and
    // then for 0, the first job finds a newer round and does nothing.
    const uint64_t round = ++m_timerRound;
    // libcurl deletes its timer with -1; raising the round has already done that.
    if (ms < 0) return;
    CVumoQueueRunner::PostDelayedTask(
        static_cast<CRefCount*>(nullptr),
        [this, round] {
            if (round == m_timerRound && !m_closed) SocketAction(CURL_SOCKET_TIMEOUT, 0);
        },
        m_hc.get(), ms);
}

int CVumoHttpCenter::CURLSocketCallback(CURL* easy, curl_socket_t socket, int what, void* user,
                                        void*) {
    static constexpr const char* kActions[] = {"CURL_POLL_NONE", "CURL_POLL_IN", "CURL_POLL_OUT",
                                               "CURL_POLL_INOUT", "CURL_POLL_REMOVE"};
    TV_LOG(ESYSLOG_DEBUG,
           "[CVumoHttpCenter::CURLSocketCallback] handle: %p, socket: %d, action: %s", easy, socket,
           what >= 0 && what <= CURL_POLL_REMOVE ? kActions[what] : "UNKOWN");
    auto* self = static_cast<CVumoHttpCenter*>(user);
    if (what == CURL_POLL_NONE) return 0;
    if (what == CURL_POLL_REMOVE) {
        // libcurl is about to let go of the socket, and the system may give its number to the next
        // one.
        self->m_sockets.erase(socket);
        return 0;
    }
    // Makes an empty entry for a socket seen for the first time; later calls just change what the
    // existing event waits for.
    auto& event = self->m_sockets[socket];
    if (!event) {
        event = std::make_unique<CVumoSocketEvent>(socket, [self](int fd, int events) {
            self->SocketAction(fd, (events & VUMOFE_READ ? CURL_CSELECT_IN : 0) |
                                       (events & VUMOFE_WRITE ? CURL_CSELECT_OUT : 0) |
                                       (events & VUMOFE_ERROR ? CURL_CSELECT_ERR : 0));
        });
    }
    // CURL_POLL_INOUT is 3, the bits of IN (1) and OUT (2) together, so it sets both.
    event->SelectEvent((what & CURL_POLL_IN ? VUMOFE_READ : 0) |
                       (what & CURL_POLL_OUT ? VUMOFE_WRITE : 0));
    return 0;
}

}  // namespace VUMO::BASE
