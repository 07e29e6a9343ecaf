/*
 * Runs the push client against a server in the same process, from login through pushes, heartbeats
 * and reconnecting to the end of the connection. The client lives on a task, so the tests reach it
 * through OnTask, which waits for the job. What the client reports goes into Notices as short
 * texts, and the test's own thread waits for these. The server's filter replaces or swallows its
 * answers, and FireTimer stands for intervals that would take too long. Wait for a notice or a
 * packet before looking at its effects, since client and server work beside the test.
 */
#include "kernel/module/push/push_client.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/log_capture.h"
#include "service/push_server.h"
#include "service/wire_message.h"
#include "support/av_context.h"

using namespace std::chrono_literals;
using namespace std::string_literals;
using Server = standin::PushServer;

namespace VUMO::ROOM {
namespace {

constexpr uint64_t kUid = 42;
constexpr char kKey[] = "the token's key, and more";
constexpr char kToken[] = "token-1";

// Keeps the notices as short texts, and lets a test act inside one.
class Notices : public IVumoPushClientCallback {
public:
    // Waits for the notice, and forgets it and all before it.
    bool WaitFor(const std::string& notice, std::chrono::milliseconds timeout = 30s) {
        std::unique_lock lock(m_mutex);
        auto found = m_notices.end();
        // The search is repeated at each wake-up, because a notice added meanwhile may have moved
        // the vector's elements. After a timeout nothing is erased, so a later wait can still find
        // what came before.
        const bool isThere = m_changed.wait_for(lock, timeout, [&] {
            found = std::find(m_notices.begin(), m_notices.end(), notice);
            return found != m_notices.end();
        });
        // With "reconnecting" and "reconnected" in the list, waiting for the second drops both.
        // Wait for notices in the order in which they come, or the earlier one is lost.
        if (isThere) m_notices.erase(m_notices.begin(), found + 1);
        return isThere;
    }
    std::vector<std::string> All() {
        std::lock_guard lock(m_mutex);
        return m_notices;
    }

    // Runs on the task, once, inside the notice.
    void Inside(const std::string& notice, std::function<void()> action) {
        std::lock_guard lock(m_mutex);
        // A second action for the same notice replaces the first if that has not run yet.
        m_actions[notice] = std::move(action);
    }

    void OnPushLogin(bool ok) override { Add(ok ? "login" : "login failed"); }
    void OnPushLogout(bool) override { Add("logout"); }
    void OnPushReconnecting() override { Add("reconnecting"); }
    void OnPushReloginSuccess() override { Add("reconnected"); }
    void OnPushDisconnect() override { Add("disconnect"); }

    void OnPushMissed() override { Add("missed"); }
    void OnPushed(uint32_t command, const std::string& json, bool isMerged) override {
        Add((isMerged ? "merged " : "pushed ") + std::to_string(command) + " " + json);
    }

private:
    void Add(const std::string& notice) {
        // Taken out of the map under the lock but run after it is released: an action may log in
        // or out, which can lead to the next notice, and the mutex cannot be locked twice by one
        // thread. Taking it out also makes it run just once.
        std::function<void()> action;
        {
            std::lock_guard lock(m_mutex);
            m_notices.push_back(notice);
            if (const auto found = m_actions.find(notice); found != m_actions.end()) {
                action = std::move(found->second);
                m_actions.erase(found);
            }
        }
        // A waiting test can wake up before the action has run. A job sent through OnTask
        // afterwards comes behind it, as the notice is given on the task.
        m_changed.notify_all();
        if (action) action();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_notices;
    std::map<std::string, std::function<void()>> m_actions;
};

class PushClientTest : public testing::Test {
protected:
    PushClientTest() {
        CLogCapture<1>::Install();
        // The server has to know the token and listen before a test logs in, as Servers() takes
        // the port from it.
        server.Allow(kToken, kKey, kUid);
        EXPECT_TRUE(server.Start());
        OnTask([this] {
            client = std::make_unique<VumoPushClient>([] {
                return PushUser{.appID = 7, .uid = kUid, .userID = "me", .userName = "My Name"};
            });
        });
    }
    ~PushClientTest() override {
        // The client is made and destroyed on its task. It goes first, so that the lines it logs
        // at its end are searched for the key and the token as well.
        OnTask([this] { client.reset(); });
        for (const auto& line : CLogCapture<1>::Lines())
            for (const char* secret : {kKey, kToken})
                EXPECT_EQ(line.text.find(secret), std::string::npos) << line.text;
    }

    void OnTask(std::function<void()> job) { AV::RunOnTaskAndWait(std::move(job), m_av.mt.get()); }
    // Just begins the login; how it ends comes as a notice. The job may use references to locals
    // since OnTask returns after it has run.
    void StartLogin(const std::string& token = kToken) {
        OnTask([&] { EXPECT_TRUE(client->PushLogin(kUid, Servers(), kKey, token, &notices)); });
    }
    // A failed ASSERT leaves this helper, not the test that called it.
    void Login() {
        StartLogin();
        ASSERT_TRUE(notices.WaitFor("login"));
    }
    std::vector<PushServer> Servers() const { return {{"127.0.0.1", uint16_t(server.Port())}}; }
    // Calls the handler directly, as if the timer had run out, so no test has to sit through a
    // real interval.
    void FireTimer(unsigned id) {
        OnTask([&] { client->OnTimer(id); });
    }
    // True when the client is neither connected nor remembers a server. As a job on the task, it
    // also comes after a handler that is still running there.
    bool IsIdle() {
        bool isIdle = false;
        OnTask([&] { isIdle = client->IsDisconnected() && !client->GetConnectedServer(); });
        return isIdle;
    }
    static std::string Push(uint32_t subCommand, const std::string& payload) {
        return Server::Packet(Server::kPush, Server::PushBody(subCommand, payload, true));
    }
    static std::string Packet() { return Push(10002, "{}"); }
    // What Notices makes of the push in Packet(); the two have to be changed together.
    static constexpr char kNotice[] = "pushed 10002 {}";

    Server server;
    Notices notices;

private:
    // Declared after the server and the notices, so the task ends before the objects that its jobs
    // refer to.
    test::AVFixture m_av;

protected:
    std::unique_ptr<VumoPushClient> client;
};

TEST_F(PushClientTest, LogsInAndOut) {
    Login();
    OnTask([&] { EXPECT_EQ(client->GetConnectedServer(), Servers()[0]); });
    EXPECT_EQ(server.LoggedIn(), 1u);
    const auto login = standin::WireMessage::Read(server.Bodies(Server::kLogin)[0]);
    EXPECT_EQ(login->Text(1), "me");
    EXPECT_EQ(login->Text(2), "My Name");

    OnTask([&] { client->PushLogout(true); });
    EXPECT_TRUE(notices.WaitFor("logout"));
    EXPECT_TRUE(IsIdle());
    // The notice tells nothing about what the server has read, so the packet is awaited before its
    // body is taken.
    ASSERT_TRUE(server.WaitFor(Server::kLogout, 1));
    const auto logout = standin::WireMessage::Read(server.Bodies(Server::kLogout)[0]);
    EXPECT_TRUE(logout->Has(1));
    EXPECT_EQ(logout->Text(2).size(), 16u);
}

// No servers, too short a key and no callback are each turned down by the return value at once,
// without a notice and before the existing connection is touched.
TEST_F(PushClientTest, RefusesALoginThatCannotWork) {
    Login();
    OnTask([&] {
        EXPECT_FALSE(client->PushLogin(kUid, {}, kKey, kToken, &notices));
        EXPECT_FALSE(client->PushLogin(kUid, Servers(), "short key", kToken, &notices));
        EXPECT_FALSE(client->PushLogin(kUid, Servers(), kKey, kToken, nullptr));
        EXPECT_TRUE(client->IsLoggedIn()) << "the connection that exists must not suffer";
    });
}

TEST_F(PushClientTest, TriesTheServersInOrder) {
    Server refusing;  // its port was free a moment ago
    ASSERT_TRUE(refusing.Start());
    // Starting and stopping yields a port where nobody listens, so connecting to it is refused.
    refusing.Stop();
    const PushServer nobody{"127.0.0.1", uint16_t(refusing.Port())};
    // The host is a name here to show that the client reports the server as it was given, not by
    // its resolved address.
    const PushServer named{"localhost", uint16_t(server.Port())};
    OnTask([&] {
        EXPECT_TRUE(client->PushLogin(kUid, {nobody, {"no.such.host.invalid", 1}, named}, kKey,
                                      kToken, &notices));
    });
    ASSERT_TRUE(notices.WaitFor("login", 10s));
    OnTask([&] { EXPECT_EQ(client->GetConnectedServer(), named); });

    Server closing;
    ASSERT_TRUE(closing.Start());
    // Unlike the refusing server, this one takes the connection and the handshake before it
    // closes, so the client has to move on at a later step of the login.
    closing.SetClosing(true);
    const PushServer dead{"127.0.0.1", uint16_t(closing.Port())};
    OnTask([&] { client->PushLogin(kUid, {dead, Servers()[0]}, kKey, kToken, &notices); });
    EXPECT_TRUE(notices.WaitFor("login"));

    OnTask([&] { client->PushLogin(kUid, {dead}, kKey, kToken, &notices); });
    EXPECT_TRUE(notices.WaitFor("login failed"));
    // The login above reached this server once and then went on to the next. Alone in the list it
    // is tried twice, which makes 1 + 2 = 3.
    EXPECT_EQ(closing.Count(Server::kHandShake), 3u) << "one before, and one more try";

    OnTask([&] { client->PushLogin(kUid, {nobody, nobody}, kKey, kToken, &notices); });
    EXPECT_TRUE(notices.WaitFor("login failed"));
    EXPECT_TRUE(IsIdle());
}

TEST_F(PushClientTest, BadAnswersFailTheLogin) {
    using standin::WireWriter;
    const std::string garbage = "\xFF\xFF\xFF";
    struct {
        const char* what;
        // The server's answer that gets replaced. The command inside the replacement may differ,
        // as in the case of a login answer that comes in place of the handshake's.
        uint32_t command;
        // Most cases spoil one thing: 15 bytes are one short of enough, and the digest of sixteen
        // bytes has the right length but the wrong content. The HTTP text, read as a packet,
        // announces a body of 0x502F312E bytes, so the login has to fail without waiting for them.
        std::string answer;
    } cases[] = {
        {"random too short", Server::kHandShakeAnswer,
         Server::Packet(Server::kHandShakeAnswer, WireWriter().Bytes(1, "15 bytes long..").Text())},
        {"no random", Server::kHandShakeAnswer, Server::Packet(Server::kHandShakeAnswer, "")},
        {"unreadable handshake", Server::kHandShakeAnswer,
         Server::Packet(Server::kHandShakeAnswer, garbage)},
        {"refused handshake", Server::kHandShakeAnswer,
         Server::Packet(Server::kHandShakeAnswer, "", 0, 9)},
        {"wrong digest", Server::kLoginAnswer,
         Server::Packet(Server::kLoginAnswer, WireWriter().Bytes(1, "sixteen bytes...").Text())},
        {"short digest", Server::kLoginAnswer,
         Server::Packet(Server::kLoginAnswer, WireWriter().Bytes(1, "x").Text())},
        {"unreadable login", Server::kLoginAnswer, Server::Packet(Server::kLoginAnswer, garbage)},
        {"refused login", Server::kLoginAnswer, Server::Packet(Server::kLoginAnswer, "", 1, 9)},
        {"login before the handshake", Server::kHandShakeAnswer,
         Server::Packet(Server::kLoginAnswer, "")},
        {"no packet at all", Server::kHandShakeAnswer, "HTTP/1.1 400 Bad Request\r\n\r\n"},
        {"endless packet", Server::kLoginAnswer, "\0\0\1\xFF\xFF\xFF\xFF"s},
    };
    for (const auto& c : cases) {
        server.SetFilter([&c](uint32_t command, const std::string& packet) {
            return command == c.command ? c.answer : packet;
        });
        StartLogin();
        EXPECT_TRUE(notices.WaitFor("login failed")) << c.what;
        EXPECT_TRUE(IsIdle()) << c.what;
    }
    // Ends the replacing, so that the unknown token is refused by the server itself. The last
    // login shows that the same client still works after all these failures.
    server.SetFilter(nullptr);
    StartLogin("unknown token");
    EXPECT_TRUE(notices.WaitFor("login failed"));
    Login();
}

TEST_F(PushClientTest, ASilentServerFailsTheLogin) {
    server.SetFilter([](uint32_t, const std::string&) { return ""; });
    StartLogin();
    // The timer must not fire before the login is under way, and the handshake at the server
    // proves that it is.
    ASSERT_TRUE(server.WaitFor(Server::kHandShake, 1));
    FireTimer(VumoPushClient::kLoginTimer);
    EXPECT_TRUE(notices.WaitFor("login failed"));
    EXPECT_TRUE(IsIdle());
}

TEST_F(PushClientTest, HandsOnAndAcknowledgesWhatIsPushed) {
    Login();
    server.Push(kUid, 10001, R"({"room_id":"r"})");
    // The payload is handed on without being parsed, so text that is no JSON, an unknown command
    // and an empty payload are reported and acknowledged too.
    server.Push(kUid, 13001, "no json");
    server.Push(kUid, 99999, "");
    // The notices are read right after this without another wait, so the test counts on the client
    // giving each notice before its acknowledgement.
    ASSERT_TRUE(server.WaitFor(Server::kPushAck, 3));
    EXPECT_THAT(notices.All(), testing::ElementsAre(R"(pushed 10001 {"room_id":"r"})",
                                                    "pushed 13001 no json", "pushed 99999 "));
    const auto answer = standin::WireMessage::Read(server.Bodies(Server::kPushAck).back());
    // The last acknowledgement belongs to the last push. The 7 is the appID that the fixture gives
    // the client.
    EXPECT_EQ(answer->Number(1), 99999u);
    EXPECT_EQ(answer->Number(2), 7u);
    EXPECT_EQ(answer->Text(5), "tag");
    EXPECT_FALSE(answer->Has(6));

    // Two pushes in one packet give two notices but one acknowledgement. Waiting for them in this
    // order also checks their order, as the first wait would drop a "b" that came too early.
    server.PushMerged(kUid, {{14001, "a"}, {13001, "b"}});
    ASSERT_TRUE(server.WaitFor(Server::kMergedPushAck, 1));
    EXPECT_TRUE(notices.WaitFor("merged 14001 a"));
    EXPECT_TRUE(notices.WaitFor("merged 13001 b"));
}

TEST_F(PushClientTest, BadPacketsEndTheConnectionAndOddOnesDont) {
    struct {
        const char* what;
        std::string bytes;
        // Whether the client must drop the connection. It does when the packet's frame or head
        // cannot be used, because the start of the next packet is then unknown. A bad body in a
        // good frame costs just that packet.
        bool ends;
    } cases[] = {
        {"unknown command", Server::Packet(77, "xyz"), false},
        {"unreadable push", Server::Packet(Server::kPush, "\xFF\xFF"), false},
        {"push with an error", Server::Packet(Server::kPush, "", 0, 3), false},
        {"unreadable heartbeat answer", Server::Packet(Server::kHeartbeatAnswer, "\xFF"), false},
        {"no head", std::string(8, '\0'), true},
        {"unreadable head", "\0\0\2\0\0\0\0\xFF\xFF\1"s, true},
        {"oversized", "\0\0\2\x7F\0\0\0"s, true},
    };
    for (const auto& c : cases) {
        Login();
        // The good packet travels right behind the odd one, so its notice proves that the client
        // found the next packet in the stream. The oversized case announces 0x7F000000 bytes,
        // about 2 GB, and must end without waiting for them.
        server.SendRaw(c.bytes + Packet());
        EXPECT_TRUE(notices.WaitFor(c.ends ? "disconnect" : kNotice)) << c.what;
        EXPECT_EQ(IsIdle(), c.ends) << c.what;
    }
}

TEST_F(PushClientTest, ReadsPacketsThatComeInPieces) {
    Login();
    const std::string push = Packet();
    // Two packets, so that the second one begins with what the first has left in the buffer.
    for (const char byte : push + push) server.SendRaw({byte});
    EXPECT_TRUE(notices.WaitFor(kNotice));
    EXPECT_TRUE(notices.WaitFor(kNotice));
}

// Else a flood would hold up the task, and fill the memory with what the pushes have posted there.
TEST_F(PushClientTest, PushesTakeTurnsWithOtherWork) {
    Login();
    size_t heard = 0;
    // The action runs while the first push is being handled and posts a job to the same task. The
    // job counts the notices that exist when its turn comes.
    notices.Inside(kNotice, [&] {
        vumotask_push_current({nullptr, [&] { return unsigned(heard = notices.All().size()); }});
    });
    // Sent together so that one read can bring more than one packet. Handled in one go, the pushes
    // would all be noticed before the job ran, and it would count more than 1.
    server.SendRaw(Packet() + Packet() + Server::Packet(Server::kPush, std::string(600'000, 'x')));
    EXPECT_TRUE(notices.WaitFor("missed")) << "too large to be handled";
    EXPECT_EQ(heard, 1u) << "the work that the first push posted comes before the second one";
}

TEST_F(PushClientTest, SendsTheRestOfAPacketWhenTheSocketTakesItAgain) {
    Login();
    // Together more than the system's buffers take at once.
    const std::string tag(500'000, 't');
    // Built by hand because Push() takes no tag. The client returns the tag in its
    // acknowledgement, so 20 pushes of 500,000 bytes make it send about 10 MB.
    const std::string push = Server::Packet(
        Server::kPush, standin::WireWriter().Number(1, 1).Number(4, 1).Bytes(5, tag).Text());
    std::string pushes;
    for (int i = 0; i < 20; ++i) pushes += push;
    server.SendRaw(pushes);
    ASSERT_TRUE(server.WaitFor(Server::kPushAck, 20));
    // Had the client gone on at the wrong byte after a partial write, a tag would be damaged or
    // the packets after it unreadable.
    for (const std::string& answer : server.Bodies(Server::kPushAck))
        EXPECT_EQ(standin::WireMessage::Read(answer)->Text(5), tag);
}

TEST_F(PushClientTest, ReconnectsAfterALoss) {
    Login();
    server.DropConnections();
    // After the first loss the client comes back without the retry timer being fired.
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    EXPECT_TRUE(notices.WaitFor("reconnected"));

    // No storm of logins to a server that drops them.
    server.DropConnections();
    // This wait fails and so erases nothing: the "reconnecting" of the second loss stays in the
    // list until "reconnected" is found below.
    EXPECT_FALSE(notices.WaitFor("reconnected", 300ms));
    FireTimer(VumoPushClient::kRetryConnectTimer);
    EXPECT_TRUE(notices.WaitFor("reconnected"));

    // While the server is away, each tick of the retry timer is one attempt.
    server.Stop();
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    FireTimer(VumoPushClient::kRetryConnectTimer);
    // The client knows the port from its login, so the server has to come back on the same one.
    ASSERT_TRUE(server.Start());
    // An attempt may still fail while the server starts, so the timer is fired again each time 20
    // ms pass without success.
    for (int i = 0; i < 100 && !notices.WaitFor("reconnected", 20ms); ++i)
        FireTimer(VumoPushClient::kRetryConnectTimer);
    // The lost connections must not linger as further logins.
    EXPECT_EQ(server.LoggedIn(), 1u);
}

TEST_F(PushClientTest, OutlivesAServerThatClosesEachConnectionForAWhile) {
    Login();
    server.SetClosing(true);
    server.DropConnections();
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    // Being connected and then closed at once is no reason to give up; the client stays in
    // reconnecting until a later attempt works.
    EXPECT_FALSE(notices.WaitFor("disconnect", 500ms));
    server.SetClosing(false);
    FireTimer(VumoPushClient::kRetryConnectTimer);
    EXPECT_TRUE(notices.WaitFor("reconnected"));
}

TEST_F(PushClientTest, GivesUpReconnectingAfterTheHeartbeatTimeout) {
    server.SetHeartbeat(0, 12000);  // two attempts, 6000 ms each
    Login();
    server.Stop();
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    // The ticks come 20 ms apart, so the limit is reached by counting attempts, not by 12 seconds
    // going by.
    for (int i = 0; i < 100 && !notices.WaitFor("disconnect", 20ms); ++i)
        FireTimer(VumoPushClient::kRetryConnectTimer);
    EXPECT_TRUE(IsIdle());
    const auto lines = CLogCapture<1>::Lines();
    EXPECT_EQ(std::count_if(lines.begin(), lines.end(),
                            [](const auto& line) {
                                // Has to match the client's log line letter for letter, or the
                                // count is 0.
                                return line.message.starts_with("[Reconnect] try reconnet count");
                            }),
              2);
}

TEST_F(PushClientTest, HeartbeatsKeepTheConnectionUntilNobodyAnswers) {
    server.SetHeartbeat(10, 5000);
    Login();
    for (size_t count = 1; count <= 20; ++count) {
        FireTimer(VumoPushClient::kKeepAliveTimer);
        // Waiting in each round keeps the ticks from running ahead of the packets.
        ASSERT_TRUE(server.WaitFor(Server::kHeartbeat, count));
    }
    EXPECT_TRUE(notices.All().empty());
    // Leaves room for one heartbeat beyond the twenty that the loop waits for.
    EXPECT_LE(server.Count(Server::kHeartbeat), 21u) << "every 10 ms, as the server asks";

    // The server still reads but no longer answers, so the connection stays open and the missing
    // answers alone must end it.
    server.SetFilter([](uint32_t, const std::string&) { return ""; });
    for (int i = 0; i < 6; ++i) FireTimer(VumoPushClient::kKeepAliveTimer);
    EXPECT_TRUE(notices.WaitFor("disconnect"));
}

TEST_F(PushClientTest, LogsInAgainOverTheOpenConnection) {
    server.SetHeartbeat(5, 1000);
    Login();
    // The new login takes longer than a heartbeat interval.
    std::string held;
    server.SetFilter([&](uint32_t command, const std::string& packet) {
        if (command != Server::kHandShakeAnswer) return packet;
        // Keeps the handshake answer back instead of losing it, so the test can deliver it later
        // and let the login go on from there.
        held = packet;
        return ""s;
    });
    server.Allow("token-2", "another key, also long", kUid);
    OnTask([&] { client->PushRelogin("another key, also long", "token-2", Servers()); });
    // The first handshake was that of Login(), the second is that of the new login.
    ASSERT_TRUE(server.WaitFor(Server::kHandShake, 2));
    // 1100 ms is also more than the 1000 ms set as heartbeat timeout, so neither may cut the
    // waiting login short.
    EXPECT_FALSE(notices.WaitFor("login failed", 1100ms));
    // Removed first, so that the answer to the login itself gets through once the held one is
    // sent.
    server.SetFilter(nullptr);
    server.SendRaw(held);
    EXPECT_TRUE(notices.WaitFor("login"));
    EXPECT_EQ(server.LoggedIn(), 1u);
}

TEST_F(PushClientTest, CallbacksMayEndTheConnectionOrBeginAnother) {
    // The second packet of the same read belongs to a connection that is gone.
    Login();
    // Calls the client without OnTask because a notice already runs on the task.
    notices.Inside(kNotice, [&] { client->PushLogout(false); });
    server.SendRaw(Packet() + Packet());
    EXPECT_TRUE(notices.WaitFor(kNotice));
    EXPECT_TRUE(IsIdle());
    // Neither the second push nor a notice of the logout may follow; the first push was erased by
    // the wait.
    EXPECT_TRUE(notices.All().empty());

    Login();
    // The new login starts while the old connection is still being ended, and what the client does
    // after the notice must not tear it down.
    notices.Inside("disconnect",
                   [&] { client->PushLogin(kUid, Servers(), kKey, kToken, &notices); });
    // Eight zero bytes form a packet without a head, which ends the connection.
    server.SendRaw(std::string(8, '\0'));
    EXPECT_TRUE(notices.WaitFor("disconnect"));
    EXPECT_TRUE(notices.WaitFor("login"));
}

}  // namespace
}  // namespace VUMO::ROOM
