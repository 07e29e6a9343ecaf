/*
 * Drives the HTTP centre against small servers on the loopback interface and checks results,
 * retries, limits, connections and the end of the process. A test hands over a callback that
 * prepares the client and returns whether the request may go out; it runs anew for each try. What
 * comes back is an HttpOutcome with error, body and number of retries. An error is 0, a negative
 * code of the centre, a code of libcurl, or 1000000000 plus the HTTP status. Handlers set on the
 * centre steer retries and limits or listen to reports, so they have to be in place before the
 * request they concern.
 */
#include "av/net/http_center.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <httplib.h>
#include <openssl/sha.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <mutex>
#include <thread>
#include <vector>

#include "av/net/http_fixture.h"

namespace VUMO::BASE {
namespace {

using standin::Answer;

// For /proc/self/fd the iterator's own descriptor is counted too. That adds the same to each
// count, so comparisons still hold.
size_t CountEntries(const char* folder) {
    using std::filesystem::directory_iterator;
    return std::distance(directory_iterator(folder), directory_iterator());
}

// The centre belongs to the HttpFixture base and the server is a member, so the server is
// destroyed first and the centre outlives it.
class HttpCenterTest : public testing::Test, protected HttpFixture {
protected:
    void SetUp() override {
        ASSERT_TRUE(server.Start());
        server.On("GET", "/ok", Answer{200, "fine"});
    }
    std::string Url(const std::string& path) const { return server.Url() + path; }

    standin::HttpTable server;
};

// A status other than 200 becomes an error, 404 giving 1000000404, but the body is still handed
// over. Only a request that was never sent has no body at all.
TEST_F(HttpCenterTest, TellsStatusesAndRefusalsApart) {
    server.On("GET", "/gone", Answer{404, "no such thing"});
    server.On("GET", "/broken", Answer{500, ""});
    const struct {
        const char* path;
        int error;
        const char* body;
    } cases[] = {
        {"/ok", 0, "fine"}, {"/gone", 1000000404, "no such thing"}, {"/broken", 1000000500, ""}};
    for (const auto& c : cases) {
        const HttpOutcome outcome = Get(Url(c.path));
        EXPECT_EQ(outcome.error, c.error) << c.path;
        ASSERT_TRUE(outcome.body) << c.path;
        EXPECT_EQ(*outcome.body, c.body) << c.path;
    }
    const HttpOutcome noAddress = Get(Url("/ok"), {});
    EXPECT_EQ(noAddress.error, -1);
    EXPECT_FALSE(noAddress.body);
    // Without a callback for the result the request is refused, and 0 stands for no request
    // number.
    EXPECT_EQ(center->StartRequest([](int, const HttpClientPtr&) { return true; }, nullptr), 0);

    // 7 is a code of libcurl and -1 a failed preparation. The refusal for frequency, -2, and HTTP
    // statuses do not count as errors of the client.
    EXPECT_TRUE(IsHttpClientError(7));
    EXPECT_TRUE(IsHttpClientError(-1));
    for (int error : {0, -2, 1000000404}) EXPECT_FALSE(IsHttpClientError(error)) << error;
}

// Who opens a task for the request finds everything that happens to it in there.
TEST_F(HttpCenterTest, NumbersARequestBeforeItReportsAboutIt) {
    std::atomic<int> number{0};
    std::promise<int> numberAtFirstReport;
    center->StatisticsHandler = [&](int, const std::string& event, auto&&, auto&&) {
        if (event == "start_req") numberAtFirstReport.set_value(number);
    };
    // The preparation returns false, so nothing goes over the network, yet the start is still
    // reported.
    const int seq =
        center->StartRequest([](int, const HttpClientPtr&) { return false; }, [](auto&&...) {},
                             [&](uint32_t seq) {
                                 // The pause gives a report that does not wait for this callback
                                 // time to come too early. It would then find 0 instead of the
                                 // request's number.
                                 std::this_thread::sleep_for(std::chrono::milliseconds(50));
                                 number = int(seq);
                             });
    EXPECT_EQ(numberAtFirstReport.get_future().get(), seq);
    // The handler refers to locals of this test, which end before the centre does.
    center->StatisticsHandler = nullptr;
}

TEST_F(HttpCenterTest, PostsABodyAndUploadsAFile) {
    server.On("POST", "/in", Answer{200, "{}"});
    const HostAddresses loopback{{"127.0.0.1", 2}};
    const HttpOutcome posted =
        Start([&](int, const HttpClientPtr& client) {
            return HttpClientUpload(client, Url("/in"), "{\"a\":1}", true, loopback, "me") == 0;
        }).get();
    EXPECT_EQ(posted.error, 0);

    // The process number keeps test runs at the same time from sharing a file.
    const std::string file = testing::TempDir() + "upload" + std::to_string(getpid());
    std::FILE* out = std::fopen(file.c_str(), "w");
    std::fputs("log lines", out);
    std::fclose(out);
    const HttpOutcome uploaded = Start([&](int, const HttpClientPtr& client) {
                                     SetupHttpClient(client, Url("/in"), loopback, "me");
                                     client->AddFormField("device", "d1");
                                     return client->Upload(Url("/in"), "log", file);
                                 }).get();
    // The file may go only now, because get() has waited until the upload was over.
    std::filesystem::remove(file);
    EXPECT_EQ(uploaded.error, 0);

    // The upload began after the post had ended, so the order of the two entries is certain.
    const auto requests = server.Requests("/in");
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].body, "{\"a\":1}");
    EXPECT_EQ(requests[0].headers.at("content-type"), "application/json; charset=utf-8");
    EXPECT_EQ(requests[0].headers.at("user-agent"), "me");
    EXPECT_EQ(requests[1].files.at("log"), "log lines");
    EXPECT_EQ(requests[1].files.at("device"), "d1");
}

// The first try goes to an address where nobody listens and the second to the next in the list,
// which makes one retry.
TEST_F(HttpCenterTest, TriesTheNextAddressWhenOneIsDead) {
    center->ErrorActionHandler = [](auto&&...) { return HttpErrorAction::RetryNextLine; };
    const HttpOutcome outcome = Get(Url("/ok"), {{"127.0.0.9", 2}, {"127.0.0.1", 2}});
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(outcome.retryCount, 1);
    EXPECT_EQ(*outcome.body, "fine");
}

// A service that is away for a moment is found again by the request that met the outage, and by
// those behind it.
TEST_F(HttpCenterTest, SixTriesTakeTheirTimeAndCountAsOneRequest) {
    // A limit of 1 lets two requests for a path through, as 2 lets three through further down. If
    // each of the six tries counted, the last Get of this test would be refused.
    center->FrequencyThresholdGetter = [] { return 1; };
    // The callbacks need not run on the thread of the test, hence the lock around both lists.
    std::mutex mutex;
    std::vector<int> lines, tried;
    center->ErrorActionHandler = [&](const std::string&, const std::string& ip, uint16_t port,
                                     uint32_t, uint32_t error, int triedCount) {
        EXPECT_EQ(ip, "127.0.0.9");
        EXPECT_EQ(port, server.Port());
        EXPECT_TRUE(CVumoHttpCenter::IsNetworkError(error));
        std::lock_guard lock(mutex);
        tried.push_back(triedCount);
        return HttpErrorAction::RetryNextLine;
    };
    const auto begin = std::chrono::steady_clock::now();
    const HttpOutcome outcome =
        Start([&](int, const HttpClientPtr& client) {
            std::lock_guard lock(mutex);
            lines.push_back(client->lineIndex);
            return HttpClientGet(client, Url("/ok"), {{"127.0.0.9", 2}}) == 0;
        }).get();
    EXPECT_EQ(outcome.error, CURLE_COULDNT_CONNECT);
    EXPECT_EQ(outcome.retryCount, 5);
    // The line index goes on counting although the list has one address, which is then used for
    // each try.
    EXPECT_EQ(lines, (std::vector<int>{0, 1, 2, 3, 4, 5}));
    EXPECT_EQ(tried, (std::vector<int>{1, 2, 3, 4, 5, 6}));
    // A refused connection fails at once, so the 1.5 s can only come from pauses between the
    // tries.
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(1500));
    EXPECT_EQ(Get(Url("/ok")).error, 0);
}

TEST_F(HttpCenterTest, EndsATryThatIsNeverAnswered) {
    standin::SilentServer silent;
    const std::string url = "http://127.0.0.1:" + std::to_string(silent.Port()) + "/";
    const HttpOutcome outcome =
        Start([&](int, const HttpClientPtr& client) {
            const bool ok = HttpClientGet(client, url, {{"127.0.0.1", 2}}) == 0;
            // Set after HttpClientGet, so that nothing which that call sets can replace it.
            curl_easy_setopt(client->Handle(), CURLOPT_LOW_SPEED_TIME, 1L);  // not 10, to save time
            return ok;
        }).get();
    EXPECT_EQ(outcome.error, CURLE_OPERATION_TIMEDOUT);
}

// By how much has come, not by whether something comes.
TEST_F(HttpCenterTest, EndsATryWhoseAnswerTrickles) {
    httplib::Server slow;
    slow.set_keep_alive_max_count(1);
    const auto answer = [&](const char* path, const std::string& piece) {
        // The piece is captured by copy, because the provider runs long after answer() has
        // returned.
        slow.Get(path, [piece](const auto&, httplib::Response& to) {
            // Both answers come in 20 pieces 30 ms apart and so take at least 600 ms, well above
            // the transferMs of 200. They differ only in size, 20 bytes against 2000000, and only
            // the small one may be cut off.
            to.set_content_provider(piece.size() * 20, "text",
                                    [piece](size_t, size_t, httplib::DataSink& sink) {
                                        std::this_thread::sleep_for(std::chrono::milliseconds(30));
                                        return sink.write(piece.data(), piece.size());
                                    });
        });
    };
    answer("/trickle", "x");
    answer("/large", std::string(100000, 'x'));
    // Binding comes before the thread, so the port is known when the first URL is built.
    const int port = slow.bind_to_any_port("127.0.0.1");
    std::thread serving([&] { slow.listen_after_bind(); });
    const auto get = [&](const std::string& path) {
        const std::string url = "http://127.0.0.1:" + std::to_string(port) + path;
        return Start([url](int, const HttpClientPtr& client) {
                   client->transferMs = 200;
                   return HttpClientGet(client, url, {{"127.0.0.1", 2}}) == 0;
               })
            .get()
            .error;
    };
    EXPECT_EQ(get("/trickle"), CURLE_OPERATION_TIMEDOUT);
    EXPECT_EQ(get("/large"), 0);
    slow.stop();
    serving.join();
}

TEST_F(HttpCenterTest, AsksAgainForARefusedAnswerButNotForever) {
    std::atomic<int> refusals{1};
    // Anything but 0 refuses the answer. With refusals at 1 the first answer is refused and the
    // second accepted.
    center->ResponseCheckHandler = [&](auto&&...) { return refusals-- > 0 ? 1 : 0; };
    HttpOutcome outcome = Get(Url("/ok"));
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(outcome.retryCount, 1);

    refusals = 1000;
    outcome = Get(Url("/ok"));
    EXPECT_EQ(outcome.error, 0);
    // All six answers are refused here. After the fifth retry the last one is delivered as it is,
    // without an error.
    EXPECT_EQ(outcome.retryCount, 5);
    EXPECT_EQ(*outcome.body, "fine");
}

TEST_F(HttpCenterTest, RefusesTheTryAboveTheLimitOfAPath) {
    center->FrequencyThresholdGetter = [] { return 2; };
    // The limit of 2 is exceeded only by the fourth request. The queries differ but the path is
    // the same, so they count together.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Get(Url("/ok?" + std::to_string(i))).error, 0);
    const HttpOutcome outcome = Get(Url("/ok?more"));
    EXPECT_EQ(outcome.error, -2);
    EXPECT_FALSE(outcome.body);
}

// Answers only once nobody new has connected for a while, so that connections pile up.
class HesitantServer {
public:
    HesitantServer() : m_listener(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{.sin_family = AF_INET};
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // Port 0 lets the system choose a free port, and getsockname tells which one it was.
        socklen_t length = sizeof address;
        bind(m_listener, reinterpret_cast<sockaddr*>(&address), length);
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &length);
        listen(m_listener, 1000);
        m_port = ntohs(address.sin_port);
        // The thread starts last, when the socket is listening and the port is set.
        m_thread = std::thread([this] { Serve(); });
    }
    ~HesitantServer() {
        // The loop sees the flag after its current poll, at most 100 ms later, or after its
        // current round of answers. The listener is closed only after the join, since the loop
        // still polls it.
        m_stop = true;
        m_thread.join();
        close(m_listener);
    }
    int Port() const { return m_port; }
    size_t MostAtOnce() const { return m_mostAtOnce; }

private:
    void Serve() {
        std::vector<int> waiting;
        while (!m_stop) {
            pollfd ready{.fd = m_listener, .events = POLLIN};
            // Every new connection starts the 100 ms afresh. Only when that time passes without
            // one are all the waiting connections answered together.
            if (poll(&ready, 1, 100) > 0) {
                waiting.push_back(accept(m_listener, nullptr, nullptr));
                // Only this thread writes the maximum, so reading and storing it in two steps
                // loses nothing.
                m_mostAtOnce = std::max(m_mostAtOnce.load(), waiting.size());
                continue;
            }
            for (int fd : waiting) {
                char request[4096];
                recv(fd, request, sizeof request, 0);
                constexpr char kAnswer[] = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
                // The length leaves out the closing zero of the literal. MSG_NOSIGNAL turns a
                // connection that the other side has closed into an error instead of a signal that
                // would end the process.
                send(fd, kAnswer, sizeof kAnswer - 1, MSG_NOSIGNAL);
                close(fd);
            }
            waiting.clear();
        }
    }

    const int m_listener;
    int m_port = 0;
    std::atomic<bool> m_stop{false};
    std::atomic<size_t> m_mostAtOnce{0};
    std::thread m_thread;
};

// The event table of "hc" has 64 places: further transfers have to wait for one.
TEST_F(HttpCenterTest, AnswersMoreRequestsThanItHasPlacesFor) {
    HesitantServer hesitant;
    // 0 switches the limit off, as 200 requests go to the same path.
    center->FrequencyThresholdGetter = [] { return 0; };
    std::vector<std::future<HttpOutcome>> running;
    for (int i = 0; i < 200; ++i)
        running.push_back(StartGet("http://127.0.0.1:" + std::to_string(hesitant.Port())));
    for (auto& request : running) EXPECT_EQ(request.get().error, 0);
    // Shows that connections really piled up. Without that the upper bound below would prove
    // nothing.
    EXPECT_GT(hesitant.MostAtOnce(), 50u);
    EXPECT_LE(hesitant.MostAtOnce(), 64u);
}

TEST_F(HttpCenterTest, DropsOldConnectionsAfterANetworkChange) {
    standin::SilentServer silent;
    std::atomic<int> reported{0};
    center->StatisticsHandler = [&](int, const char*, HttpNumbers&&, HttpTexts&& texts) {
        // The comparison adds 1 for a request that reports a forced new connection, so the sum
        // counts such reports.
        for (const auto& [key, value] : texts) reported += key == "force_new_connection";
    };
    auto slow = Start([&](int, const HttpClientPtr& client) {
        const bool ok = HttpClientGet(client, "http://127.0.0.1:" + std::to_string(silent.Port()),
                                      {{"127.0.0.1", 2}}) == 0;
        curl_easy_setopt(client->Handle(), CURLOPT_LOW_SPEED_TIME, 1L);
        return ok;
    });
    // The slow transfer is already under way and keeps its connection busy, so the centre cannot
    // simply drop everything at this moment.
    center->SetNeedsCleanCacheConnections();
    EXPECT_EQ(Get(Url("/ok")).error, 0);
    EXPECT_EQ(reported, 1) << "while a transfer of the old network runs";
    // The silent server never answers, so this waits for the transfer to fail. Its result does not
    // matter, only that no old transfer is left.
    slow.get();
    EXPECT_EQ(Get(Url("/ok")).error, 0);
    // The sum stays at 1: the forced new connection was needed once and must not go on for each
    // later request.
    EXPECT_EQ(reported, 1) << "after it ended";
}

TEST_F(HttpCenterTest, FollowsARedirectOverANewConnection) {
    httplib::Server hops;
    // One answer per connection, so the second step of the redirect has to open a new one.
    hops.set_keep_alive_max_count(1);
    hops.Get("/from", [](const auto&, httplib::Response& to) { to.set_redirect("/to"); });
    hops.Get("/to", [](const auto&, httplib::Response& to) { to.set_content("landed", "text"); });
    const int port = hops.bind_to_any_port("127.0.0.1");
    std::thread serving([&] { hops.listen_after_bind(); });
    std::string headers;
    center->ResponseHeaderHandler = [&](const std::string&, const std::string& h) { headers = h; };
    const HttpOutcome outcome = Get("http://127.0.0.1:" + std::to_string(port) + "/from");
    hops.stop();
    serving.join();
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(*outcome.body, "landed");
    // The handler keeps only the last string it was given, so both statuses in it show that the
    // headers of all steps arrive together.
    EXPECT_NE(headers.find(" 302 "), std::string::npos);
    EXPECT_NE(headers.find(" 200 "), std::string::npos);
}

TEST_F(HttpCenterTest, FollowsARedirectToAnotherServer) {
    httplib::Server hop;
    // The redirect leads to another host and another port, so what was set up for the first server
    // does not fit the second.
    hop.Get("/", [&](const auto&, httplib::Response& to) { to.set_redirect(Url("/ok")); });
    const int port = hop.bind_to_any_port("127.0.0.1");
    std::thread serving([&] { hop.listen_after_bind(); });
    const HttpOutcome outcome = Get("http://first.test:" + std::to_string(port) + "/");
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(*outcome.body, "fine");
    hop.stop();
    serving.join();
}

TEST_F(HttpCenterTest, AClientTakesItsOptions) {
    std::vector<int64_t> sizes;
    const auto ask = [&](const std::string& url, auto setOptions) {
        return Start([=](int, const HttpClientPtr& client) {
                   // The options are set before the URL, and again for each try, because the
                   // preparation runs anew each time.
                   setOptions(*client);
                   return client->SetUrl(url);
               })
            .get();
    };
    HttpOutcome outcome = ask(Url("/ok"), [&sizes](CVumoHttpClient& client) {
        client.onProgress = [&](int64_t total, int64_t, int64_t, int64_t) {
            sizes.push_back(total);
        };
    });
    EXPECT_EQ(*outcome.body, "fine");
    ASSERT_FALSE(sizes.empty());
    // "fine" has 4 bytes, which the total must show by the last report.
    EXPECT_EQ(sizes.back(), 4);

    server.On("HEAD", "/ok", Answer{200, "fine"});
    // The request then goes out as HEAD, which is why the table needs an entry of its own for it.
    // The body stays empty although the entry has one.
    outcome = ask(Url("/ok"), [](CVumoHttpClient& client) { client.SetWithBody(false); });
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(*outcome.body, "");

    // Clears the list of requests, so that the one through the proxy is the only entry.
    server.Forget();
    ask("http://elsewhere.test/", [&](CVumoHttpClient& client) {
        client.SetProxy(server.Url());
        client.SetProxyAuth("me", "secret");
    });
    ASSERT_EQ(server.Requests().size(), 1u);
    // The table server plays the proxy. It is the one connected to, while the host header still
    // names the real target.
    EXPECT_EQ(server.Requests()[0].headers.at("host"), "elsewhere.test");
    EXPECT_EQ(server.Requests()[0].headers.at("proxy-authorization"), "Basic bWU6c2VjcmV0");

    standin::SilentServer silent;
    outcome = ask("http://127.0.0.1:" + std::to_string(silent.Port()),
                  [](CVumoHttpClient& client) { client.SetTimeout(50); });
    EXPECT_EQ(outcome.error, CURLE_OPERATION_TIMEDOUT);
}

TEST_F(HttpCenterTest, CutsAnAnswerWithoutEnd) {
    // The limit itself is still allowed: "fine" has 4 bytes, passes with 4 and breaks off with 3.
    for (const auto& [limit, error] : {std::pair{4, 0}, {3, int{CURLE_WRITE_ERROR}}}) {
        const HttpOutcome outcome =
            Start([&, limit = limit](int, const HttpClientPtr& client) {
                client->maxBody = size_t(limit);
                return HttpClientGet(client, Url("/ok"), {{"127.0.0.1", 2}}) == 0;
            }).get();
        EXPECT_EQ(outcome.error, error) << limit;
    }
}

// The AV object is never destroyed in a program that just returns from main().
TEST(HttpCenterDeathTest, TheProcessMayExitInTheMiddleOfRequests) {
    // In this style the child starts the test program anew instead of going on from a fork, so it
    // does not inherit a process whose other threads are missing.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto exitBusy = [] {
        // Server and fixture are made with new and never deleted, so no destructor ends the
        // requests before std::exit runs the exit handlers.
        auto* server = new standin::HttpTable;
        server->Start();
        auto* http = new HttpFixture;
        for (int i = 0; i < 300; ++i)
            http->StartGet("https://127.0.0.1:" + std::to_string(server->Port()) + "/" +
                           std::to_string(i));
        // Long enough for some requests to be under way and too short for all 300 to end. What is
        // met at the exit varies, hence the repeated runs.
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        std::exit(0);
    };
    for (int i = 0; i < 3; ++i) EXPECT_EXIT(exitBusy(), testing::ExitedWithCode(0), "");

    // Requests are signed with OpenSSL as well.
    const auto exitSigning = [] {
        auto* http = new HttpFixture;
        for (int i = 0; i < 300; ++i)
            http->Start([](int, const HttpClientPtr&) {
                unsigned char digest[SHA256_DIGEST_LENGTH] = {};
                // The hashing keeps the threads inside OpenSSL while the process exits. Returning
                // false then saves the network.
                for (int n = 0; n < 100000; ++n) SHA256(digest, 16, digest);
                return false;
            });
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        std::exit(0);
    };
    for (int i = 0; i < 5; ++i) EXPECT_EXIT(exitSigning(), testing::ExitedWithCode(0), "");

    // As a static object does that was made before the centre.
    const auto destroyAtExit = [&] {
        static HttpFixture* http;
        // Exit handlers run in reverse order of registration. This one is registered before the
        // fixture exists, so whatever the centre registers later has already been cleaned up when
        // the delete runs.
        std::atexit([] { delete http; });
        // If the delete hangs, the signal ends the child after 30 s and the test fails instead of
        // blocking.
        alarm(30);
        // std::exit does not unwind the stack, so the silent server stays open and the request is
        // still pending during the delete.
        standin::SilentServer silent;
        http = new HttpFixture;
        auto unanswered = http->StartGet("http://127.0.0.1:" + std::to_string(silent.Port()));
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        std::exit(0);
    };
    EXPECT_EXIT(destroyAtExit(), testing::ExitedWithCode(0), "");
}

TEST(HttpCenter, StartsAndStopsWithoutLeaks) {
    standin::HttpTable server;
    ASSERT_TRUE(server.Start());
    const auto round = [&] {
        HttpFixture http;
        // Nobody waits for the result: the fixture is destroyed at the end of the round, with the
        // request perhaps still running.
        auto unanswered = http.StartGet(server.Url() + "/");
    };
    // The first rounds let libraries open what they keep for good, so that it is part of the
    // numbers to compare with.
    for (int i = 0; i < 5; ++i) round();
    const size_t files = CountEntries("/proc/self/fd");
    const size_t threads = CountEntries("/proc/self/task");
    for (int i = 0; i < 500; ++i) round();
    // The server closes its ends a little later.
    for (int i = 0; i < 100 && CountEntries("/proc/self/fd") > files; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_LE(CountEntries("/proc/self/fd"), files);
    EXPECT_LE(CountEntries("/proc/self/task"), threads);
}

}  // namespace
}  // namespace VUMO::BASE
