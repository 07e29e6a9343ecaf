/*
 * Tests CTcpClient against a peer on the loopback interface that the test plays with plain socket
 * calls. The fixture's delegates turn what the client reports into words in one string, and Expect
 * waits until that string has the wanted content. Tests that need more control replace onData,
 * through which all received data goes, to count, to block or to work slowly. The later tests
 * measure how long ReadNow and Disconnect let a busy or stuck delegate hold them up.
 */
#include "engine/net/tcp_client.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <ctime>
#include <filesystem>
#include <future>
#include <string>
#include <thread>

namespace AVE {
namespace {

// Listens on a free port of this machine; the test plays the peer by hand.
class Listener {
public:
    // The address names port 0, so the kernel picks a free one, and getsockname reads back which
    // it was.
    Listener() {
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(m_fd, reinterpret_cast<sockaddr*>(&address), size), 0);
        // The kernel completes connections up to this backlog by itself, so a client may connect
        // before anybody calls Accept.
        EXPECT_EQ(listen(m_fd, 8), 0);
        getsockname(m_fd, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
    }
    ~Listener() { close(m_fd); }
    // Gives up after 5 s with -1, so that a missing connection fails a test instead of hanging it.
    // The caller owns the returned descriptor and closes it.
    int Accept() {
        pollfd fd{.fd = m_fd, .events = POLLIN};
        return poll(&fd, 1, 5000) == 1 ? accept(m_fd, nullptr, nullptr) : -1;
    }
    uint16_t port = 0;

private:
    const int m_fd = socket(AF_INET, SOCK_STREAM, 0);
};

// Only a view: the string must outlive the call that gets it. A temporary does, as it lives until
// the end of the full expression.
std::span<const uint8_t> Bytes(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Keeps the client's calls as words: "up", "down", and what data came.
struct TcpClientTest : testing::Test {
    Listener server;
    std::mutex mutex;
    std::condition_variable changed;
    std::string calls;
    // Returns how many bytes it used. Fewer than it got leaves the rest for the next call, and a
    // negative number ends the connection.
    std::function<int(const std::string&)> onData = [](const std::string& d) { return d.size(); };
    // Declared last and so destroyed first: the delegates use the members above for as long as the
    // client lives.
    CTcpClient client;

    void SetUp() override {
        client.SetConnectDelegate([this] { Note("up "); });
        client.SetDisconnectDelegate([this] { Note("down "); });
        client.SetDataDelegate([this](std::span<uint8_t> data) {
            const std::string text(data.begin(), data.end());
            // Runs before the mutex is taken in Note, so a test may block in here without stopping
            // Expect. A word in the string means that onData has returned.
            const int used = onData(text);
            Note("<" + text + "> ");
            return used;
        });
        client.StartThread("test");
    }
    void Note(const std::string& word) {
        std::lock_guard lock(mutex);
        calls += word;
        changed.notify_all();
    }
    // Waits until the calls so far are these.
    void Expect(const std::string& expected) {
        std::unique_lock lock(mutex);
        // Compares the whole string, so a test must not cause further calls before it has seen
        // these. Words that came before the wait count too, as the condition is checked first.
        changed.wait_for(lock, std::chrono::seconds(5), [&] { return calls == expected; });
        EXPECT_EQ(calls, expected);
    }
    // Returns the peer's end of the connection, which the test has to close.
    int Connect() {
        EXPECT_EQ(client.Connect("127.0.0.1", server.port), 0);
        return server.Accept();
    }
};

TEST_F(TcpClientTest, UnusedBytesComeAgainWithNewOnes) {
    // "ab" is too short and stays, "abcd" uses two bytes, and the "cd" left over comes again as
    // "cdef", which gets -1.
    onData = [](const std::string& data) { return data.size() < 4 ? 0 : data == "abcd" ? 2 : -1; };
    const int peer = Connect();
    Expect("up ");
    send(peer, "ab", 2, 0);
    Expect("up <ab> ");
    send(peer, "cd", 2, 0);
    Expect("up <ab> <abcd> ");
    send(peer, "ef", 2, 0);  // refused: the connection ends
    Expect("up <ab> <abcd> <cdef> down ");
    char byte;
    // A result of 0 is the orderly end of the connection, so the client has really closed its
    // socket and not just reported it.
    EXPECT_EQ(recv(peer, &byte, 1, 0), 0);
    close(peer);
}

TEST_F(TcpClientTest, ReconnectEndsTheOldConnectionFirst) {
    const int first = Connect();
    Expect("up ");
    const int second = Connect();
    Expect("up down up ");
    // The first peer is still open here, yet one more "down" is all that follows: the old
    // connection has no say any more.
    close(second);
    Expect("up down up down ");
    EXPECT_EQ(client.Send(Bytes("late")), -1);
    close(first);
}

TEST_F(TcpClientTest, RefusedConnectionOnlyReportsItsEnd) {
    // The temporary listener is gone at the end of its statement, which leaves a port where nobody
    // listens.
    uint16_t unused = 0;
    { unused = Listener().port; }
    client.Connect("127.0.0.1", unused);
    Expect("down ");
    client.Connect("", 1);
    Expect("down down ");
}

// More than the sockets hold: the rest waits, in order, and leaves when the peer reads on.
TEST_F(TcpClientTest, SendsInOrderThroughAFullSocket) {
    const int peer = Connect();
    Expect("up ");
    std::string all;
    // The peer does not read yet, so data piles up in the client once the sockets are full. The
    // 100 MB bound ends the loop if it never does.
    while (client.GetPendingSendBytes() < 500000 && all.size() < 100000000) {
        // Neighbouring parts have different letters: the first is all 'a', the second all 'b', the
        // 27th 'a' again. A lost or swapped part shows in the comparison.
        const std::string part(100000, static_cast<char>('a' + all.size() / 100000 % 26));
        ASSERT_EQ(client.Send(Bytes(part)), 0);
        all += part;
    }
    EXPECT_EQ(client.SendQueueGrade(), 3);
    std::string received(all.size(), 0);
    ASSERT_EQ(recv(peer, received.data(), received.size(), MSG_WAITALL),
              static_cast<ssize_t>(all.size()));
    // Not EXPECT_EQ, which would print megabytes on a failure.
    EXPECT_TRUE(received == all);
    close(peer);
    Expect("up down ");
    EXPECT_EQ(client.GetPendingSendBytes(), 0u);
}

TEST_F(TcpClientTest, PeerThatNeverReadsIsCutOff) {
    const int peer = Connect();
    Expect("up ");
    const std::string part(1 << 20, 'x');
    int result = 0;
    // At most 100 MiB are offered, and long before that Send has to refuse. The peer closes after
    // "down" was seen, so the end comes from the client.
    for (int i = 0; i < 100 && result == 0; ++i) result = client.Send(Bytes(part));
    EXPECT_EQ(result, -1);
    Expect("up down ");
    close(peer);
}

TEST_F(TcpClientTest, IdleRunsWhenTheAskedTimeIsOver) {
    std::promise<void> idle;
    client.SetPollTimeoutDelegate([] { return 1; });
    // Idle may run many times, but a second set_value on the promise would throw.
    client.SetIdleDelegate([&, done = false]() mutable {
        if (!std::exchange(done, true)) idle.set_value();
    });
    const int peer = Connect();
    EXPECT_EQ(idle.get_future().wait_for(std::chrono::seconds(5)), std::future_status::ready);
    // Disconnect is final: a second one and a new Connect both give -1.
    EXPECT_EQ(client.Disconnect(), 0);
    EXPECT_EQ(client.Disconnect(), -1);
    EXPECT_EQ(client.Connect("127.0.0.1", server.port), -1);
    close(peer);
}

// What nobody waits for comes in batches, but never late when somebody does.
TEST_F(TcpClientTest, ReadsInBatchesWhenItMay) {
    // Hides the fixture's string of the same name, which is why that one is reached through this->
    // below.
    std::atomic<int> calls = 0;
    std::atomic<size_t> bytes = 0;
    onData = [&](const std::string& data) {
        ++calls;
        bytes += data.size();
        return data.size();
    };
    client.SetBatchDelegate([] { return true; });
    const int peer = Connect();
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(send(peer, "ab", 2, 0), 2);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // The pairs came 5 ms apart, so reading each on arrival would have meant about a hundred
    // calls.
    EXPECT_LT(calls, 50);
    // The kernel may take its time on a busy machine.
    for (int i = 0; i < 10000 && bytes < 200; ++i) client.ReadNow();
    EXPECT_EQ(bytes, 200u);

    EXPECT_EQ(send(peer, "end", 3, 0), 3);
    close(peer);
    std::unique_lock lock(mutex);
    // How the earlier bytes were split varies, so just the end is compared: the last data must
    // come before the "down".
    EXPECT_TRUE(changed.wait_for(lock, std::chrono::seconds(5),
                                 [&] { return this->calls.ends_with("end> down "); }));
    lock.unlock();
    client.ReadNow();  // nothing to wait for
}

// A delegate may end in code of the application, which waits for whoever waits here. And twelve
// records are stopped one after the other.
TEST_F(TcpClientTest, ReadingNowDoesNotWaitForEver) {
    std::promise<void> inside, release;
    onData = [&](const std::string& data) {
        // A promise can be set once, so the test sends a single piece and onData must not run a
        // second time.
        inside.set_value();
        release.get_future().wait();
        return data.size();
    };
    client.SetBatchDelegate([] { return true; });
    const int peer = Connect();
    EXPECT_EQ(send(peer, "ab", 2, 0), 2);
    inside.get_future().wait();
    auto reading = std::async(std::launch::async, [this] {
        for (int i = 0; i < 12; ++i) client.ReadNow();
    });
    EXPECT_EQ(reading.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    // Comes after the check, so the twelve calls had to return while the delegate was still stuck.
    release.set_value();
    close(peer);
}

// Burns processor time, as std::clock counts that of the process and not the time of day. On a
// busy machine it takes longer than a millisecond.
void WorkForAMillisecond() {
    for (const auto begin = std::clock(); std::clock() - begin < CLOCKS_PER_SEC / 1000;) {
    }
}

// What one read brought may take longer to handle than anybody wants to wait.
TEST_F(TcpClientTest, NobodyWaitsForAllThatABusyPeerSent) {
    constexpr size_t kMessages = 2000;
    std::promise<void> first, sent;
    std::atomic<size_t> handled = 0;
    onData = [&](const std::string& data) {
        size_t used = 0;
        for (; used < data.size() && client.WantsMore(); ++used) {
            // Holds the first byte until the other 2000 are in the socket, so that a later read
            // brings a large lot at once. Handling all of it would take about 2 s.
            if (handled++ == 0) {
                first.set_value();
                sent.get_future().wait();
            }
            WorkForAMillisecond();
        }
        return used;
    };
    client.SetBatchDelegate([] { return true; });
    const int peer = Connect();
    EXPECT_EQ(send(peer, "a", 1, 0), 1);
    first.get_future().wait();
    const std::string rest(kMessages, 'b');
    EXPECT_EQ(send(peer, rest.data(), rest.size(), 0), ssize_t(rest.size()));
    sent.set_value();
    while (handled < 2) std::this_thread::yield();
    client.ReadNow();
    EXPECT_LT(handled, kMessages / 2);
    client.Disconnect();
    EXPECT_LT(handled, kMessages / 2);
    close(peer);
}

// It would use up the time that the stops of honest ones need.
TEST_F(TcpClientTest, APeerThatIsBusyTimeAndAgainIsNotWaitedFor) {
    // At a millisecond a byte, one burst takes three quarters of the limit and stays within it,
    // while three together make 2.25 times the limit.
    const std::string burst(CTcpClient::kMaxBacklogMs * 3 / 4, 'b');
    std::atomic<size_t> handled = 0;
    onData = [&](const std::string& data) {
        for (size_t i = 0; i < data.size() && client.WantsMore(); ++i, ++handled)
            WorkForAMillisecond();
        return data.size();
    };
    client.SetBatchDelegate([] { return true; });
    const int peer = Connect();
    for (size_t sent = 0; sent < 3 * burst.size(); sent += burst.size()) {
        while (handled < sent) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(send(peer, burst.data(), burst.size(), 0), ssize_t(burst.size()));
    }
    client.ReadNow();
    EXPECT_LT(handled, 3 * burst.size());
    client.Disconnect();
    close(peer);
}

TEST_F(TcpClientTest, LeavesNothingBehind) {
    const auto count = [](const char* what) {
        const auto entries = std::filesystem::directory_iterator(what);
        return std::distance(begin(entries), end(entries));
    };
    client.Disconnect();
    // The listing itself has a descriptor open while it counts, but so it has in the second count.
    const auto files = count("/proc/self/fd");
    const auto threads = count("/proc/self/task");
    for (int i = 0; i < 200; ++i) {
        CTcpClient other;
        other.StartThread(nullptr);
        other.Connect("127.0.0.1", server.port);
        // Odd rounds leave the end to the destructor, even ones call Disconnect first. Both ways
        // have to give back threads and descriptors.
        if (i % 2)
            close(server.Accept());
        else
            other.Disconnect();
    }
    EXPECT_EQ(count("/proc/self/fd"), files);
    // The system lists a thread a little longer than join waits for it.
    for (int i = 0; i < 500 && count("/proc/self/task") > threads; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_LE(count("/proc/self/task"), threads);
}

}  // namespace
}  // namespace AVE
