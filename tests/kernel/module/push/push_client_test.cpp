#include "kernel/module/push/push_client.h"

#include <gtest/gtest.h>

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
        const bool isThere = m_changed.wait_for(lock, timeout, [&] {
            found = std::find(m_notices.begin(), m_notices.end(), notice);
            return found != m_notices.end();
        });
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
        m_actions[notice] = std::move(action);
    }

    void OnPushLogin(bool ok) override { Add(ok ? "login" : "login failed"); }
    void OnPushLogout(bool) override { Add("logout"); }
    void OnPushReconnecting() override { Add("reconnecting"); }
    void OnPushReloginSuccess() override { Add("reconnected"); }
    void OnPushDisconnect() override { Add("disconnect"); }

    void OnRecvRequestJoinMsg(const std::string&, const std::string& from, const std::string&,
                              const std::string&) override {
        Add("request " + from);
    }
    void OnRecvJoinLiveResultMsg(const std::string&, const std::string& from, const std::string&,
                                 bool accepted, const std::string&) override {
        Add("result " + from + (accepted ? " yes" : " no"));
    }
    void OnRecvEndJoinLiveMsg(const std::string&, const std::string& from, const std::string&,
                              const std::string&) override {
        Add("end " + from);
    }
    void OnRecvInviteJoinMsg(const std::string&, const std::string& from, const std::string&,
                             const std::string&) override {
        Add("invite " + from);
    }
    void OnRecvCustomCommandMsg(const std::string&, const std::string& from, const std::string&,
                                const std::string&, const std::string& content) override {
        Add("custom " + from + " " + content);
    }
    void OnRecvStreamAddedMsg(const std::vector<StreamInfo>& streams, const std::string& room,
                              int seq) override {
        AddStreams("added", streams, room, seq);
    }
    void OnRecvStreamDeletedMsg(const std::vector<StreamInfo>& streams, const std::string& room,
                                int seq) override {
        AddStreams("deleted", streams, room, seq);
    }
    void OnRecvStreamUpdateMsg(const std::vector<StreamInfo>& streams, const std::string& room,
                               int seq) override {
        AddStreams("updated", streams, room, seq);
    }
    void OnRecvUserInfoUpdateMsg(const std::vector<RoomUser>& users, const std::string& room,
                                 int seq) override {
        std::string text = "users " + room + " " + std::to_string(seq);
        for (const auto& user : users) text += " " + user.userID + std::to_string(user.updateFlag);
        Add(text);
    }
    void OnRecvKickoutMsg(const std::string& user, uint64_t session, const std::string& room,
                          int reason) override {
        Add("kickout " + user + " " + std::to_string(session) + " " + room + " " +
            std::to_string(reason));
    }
    void OnRecvRoomMsg(const std::vector<RoomMessage>& messages, int, int,
                       const std::string& room) override {
        AddMessages("messages", messages, room);
    }
    void OnRecvConversationMsg(const ConversationMessage& message, const std::string& room,
                               const std::string& conversation) override {
        Add("conversation " + room + " " + conversation + " " + message.content);
    }
    void OnRecvBigRoomMsg(const std::vector<BigRoomMessage>& messages,
                          const std::string& room) override {
        AddMessages("big", messages, room);
    }
    void OnRecvReliableMsg(const ReliableMessage& message, const std::string& room) override {
        Add("reliable " + room + " " + message.data + " " + std::to_string(message.seq));
    }

private:
    void AddStreams(std::string text, const std::vector<StreamInfo>& streams,
                    const std::string& room, int seq) {
        text += " " + room + " " + std::to_string(seq);
        for (const auto& stream : streams) text += " " + stream.streamID;
        Add(text);
    }
    template <typename Messages>
    void AddMessages(std::string text, const Messages& messages, const std::string& room) {
        text += " " + room;
        for (const auto& message : messages)
            text +=
                " " + message.userID + ":" + message.content + ":" + std::to_string(message.role);
        Add(text);
    }
    void Add(const std::string& notice) {
        std::function<void()> action;
        {
            std::lock_guard lock(m_mutex);
            m_notices.push_back(notice);
            if (const auto found = m_actions.find(notice); found != m_actions.end()) {
                action = std::move(found->second);
                m_actions.erase(found);
            }
        }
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
        m_setting.Init(7, vumo::stream("0123456789abcdef0123456789abcdef"));
        m_setting.SetUserID("me");
        m_setting.SetUserName("My Name");
        m_setting.SetUID(kUid);
        server.Allow(kToken, kKey, kUid);
        EXPECT_TRUE(server.Start());
        OnTask([this] { client = std::make_unique<VumoPushClient>(m_setting); });
    }
    ~PushClientTest() override {
        OnTask([this] { client.reset(); });
        for (const auto& line : CLogCapture<1>::Lines())
            for (const char* secret : {kKey, kToken})
                EXPECT_EQ(line.text.find(secret), std::string::npos) << line.text;
    }

    void OnTask(std::function<void()> job) { AV::RunOnTaskAndWait(std::move(job), m_av.mt.get()); }
    void StartLogin(const std::string& token = kToken) {
        OnTask([&] { EXPECT_TRUE(client->PushLogin(kUid, Servers(), kKey, token, &notices)); });
    }
    void Login() {
        StartLogin();
        ASSERT_TRUE(notices.WaitFor("login"));
    }
    std::vector<PushServer> Servers() const { return {{"127.0.0.1", uint16_t(server.Port())}}; }
    void FireTimer(unsigned id) {
        OnTask([&] { client->OnTimer(id); });
    }
    bool IsIdle() {
        bool isIdle = false;
        OnTask([&] { isIdle = client->IsDisconnected() && !client->GetConnectedServer(); });
        return isIdle;
    }
    static std::string Push(uint32_t subCommand, const std::string& payload) {
        return Server::Packet(Server::kPush, Server::PushBody(subCommand, payload, true));
    }
    static std::string Kickout() {
        return Push(10002, R"({"id_name":"me","room_id":"r","session_id":5,"kickout_reason":2})");
    }

    Server server;
    Notices notices;

private:
    test::AVFixture m_av;

protected:
    Setting m_setting;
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
    ASSERT_TRUE(server.WaitFor(Server::kLogout, 1));
    const auto logout = standin::WireMessage::Read(server.Bodies(Server::kLogout)[0]);
    EXPECT_TRUE(logout->Has(1));
    EXPECT_EQ(logout->Text(2).size(), 16u);
}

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
    refusing.Stop();
    const PushServer nobody{"127.0.0.1", uint16_t(refusing.Port())};
    const PushServer named{"localhost", uint16_t(server.Port())};
    OnTask([&] {
        EXPECT_TRUE(client->PushLogin(kUid, {nobody, {"no.such.host.invalid", 1}, named}, kKey,
                                      kToken, &notices));
    });
    ASSERT_TRUE(notices.WaitFor("login", 10s));
    OnTask([&] { EXPECT_EQ(client->GetConnectedServer(), named); });

    OnTask([&] { client->PushLogin(kUid, {nobody, nobody}, kKey, kToken, &notices); });
    EXPECT_TRUE(notices.WaitFor("login failed"));
    EXPECT_TRUE(IsIdle());
}

TEST_F(PushClientTest, BadAnswersFailTheLogin) {
    using standin::WireWriter;
    const std::string garbage = "\xFF\xFF\xFF";
    struct {
        const char* what;
        uint32_t command;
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
    server.SetFilter(nullptr);
    StartLogin("unknown token");
    EXPECT_TRUE(notices.WaitFor("login failed"));
    Login();
}

TEST_F(PushClientTest, ASilentServerFailsTheLogin) {
    server.SetFilter([](uint32_t, const std::string&) { return ""; });
    StartLogin();
    ASSERT_TRUE(server.WaitFor(Server::kHandShake, 1));
    FireTimer(VumoPushClient::kLoginTimer);
    EXPECT_TRUE(notices.WaitFor("login failed"));
    EXPECT_TRUE(IsIdle());
}

TEST_F(PushClientTest, HandsPushesToTheirReceivers) {
    Login();
    const std::string streams =
        R"({"room_id":"r","stream_seq":12,"stream_info":[{"id_name":"u","stream_id":"a"},)"
        R"({"id_name":"","stream_id":"b"},{"id_name":"u"},{"id_name":")" +
        std::string(64, 'u') + R"(","stream_id":"c"},{"id_name":"u","stream_id":"d"}]})";
    const std::string messages =
        R"({"room_id":"r","msg_data":[{"id_name":"u","msg_content":"hi","role":1},)"
        R"({"id_name":"me","msg_content":"own"},{"id_name":"v","msg_content":""},)"
        R"({"id_name":"v","msg_content":"yo"}]})";
    const auto signal = [](const std::string& to) {
        return R"({"request_id":"q","room_id":"r","from_userid":"u","result":1,)"
               R"("custom_content":"c","to_userid":")" +
               to + "\"}";
    };
    struct {
        uint32_t subCommand;
        std::string payload;
        const char* notice;  // empty: none
    } cases[] = {
        {10001, R"({"room_id":"r","server_user_seq":3,"user_list":[{"id_name":"u","action":2}]})",
         "users r 3 u2"},
        {10002, R"({"id_name":"me","room_id":"r","session_id":5,"kickout_reason":3})",
         "kickout me 5 r 1"},
        {12001, streams, "added r 12 a d"},
        {12002, streams, "deleted r 12 a d"},
        {12003, streams, "updated r 12 a d"},
        {12001, "no json", "added  0"},  // the room fetches its list again
        {12001, R"({"room_id":7,"stream_seq":{},"stream_info":"x"})", "added  0"},
        {13001, messages, "messages r u:hi:1 v:yo:2"},
        {13105, R"({"room_id":"r","cvst_id":"c","msg_content":"hi"})", "conversation r c hi"},
        {15001, R"({"room_id":"r","trans_idname":"u","trans_data":"d","trans_seq":4})",
         "reliable r d 4"},
        {15001, R"({"room_id":"r","trans_idname":"me"})", ""},
        {11001, signal("me"), "request u"},
        {11001, signal("you"), ""},
        {11001, R"({"to_userid":"me","from_userid":"u"})", ""},
        {11002, signal("me"), "result u yes"},
        {11003, signal("me"), "invite u"},
        {11004, signal("me"), "end u"},
        {11005, signal("you"), "custom u c"},
        {10002, "", ""},
        {13001, "[", ""},
        {14001, messages, ""},  // only in merged pushes
        {99999, "{}", ""},
    };
    std::vector<std::string> expected;
    for (const auto& c : cases) {
        server.Push(kUid, c.subCommand, c.payload);
        if (*c.notice) expected.push_back(c.notice);
    }
    // Every one is acknowledged, also those that nobody handles.
    ASSERT_TRUE(server.WaitFor(Server::kPushAck, std::size(cases)));
    EXPECT_EQ(notices.All(), expected);
    const auto answer = standin::WireMessage::Read(server.Bodies(Server::kPushAck).back());
    EXPECT_EQ(answer->Number(1), 99999u);
    EXPECT_EQ(answer->Number(2), 7u);
    EXPECT_EQ(answer->Text(5), "tag");
    EXPECT_FALSE(answer->Has(6));

    server.PushMerged(kUid, {{14001, messages}, {13001, messages}});
    ASSERT_TRUE(server.WaitFor(Server::kMergedPushAck, 1));
    EXPECT_TRUE(notices.WaitFor("big r u:hi:1 v:yo:2"));
    EXPECT_TRUE(notices.All().empty());
}

TEST_F(PushClientTest, BadPacketsEndTheConnectionAndOddOnesDont) {
    struct {
        const char* what;
        std::string bytes;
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
        server.SendRaw(c.bytes + Kickout());
        EXPECT_TRUE(notices.WaitFor(c.ends ? "disconnect" : "kickout me 5 r 2")) << c.what;
        EXPECT_EQ(IsIdle(), c.ends) << c.what;
    }
}

TEST_F(PushClientTest, ReadsPacketsThatComeInPieces) {
    Login();
    const std::string push = Kickout();
    for (const char byte : push + push) server.SendRaw({byte});
    EXPECT_TRUE(notices.WaitFor("kickout me 5 r 2"));
    EXPECT_TRUE(notices.WaitFor("kickout me 5 r 2"));
}

TEST_F(PushClientTest, SendsTheRestOfAPacketWhenTheSocketTakesItAgain) {
    Login();
    const std::string tag(10'000'000, 't');  // more than the system's buffers take at once
    server.SendRaw(Server::Packet(
        Server::kPush, standin::WireWriter().Number(1, 1).Number(4, 1).Bytes(5, tag).Text()));
    ASSERT_TRUE(server.WaitFor(Server::kPushAck, 1));
    EXPECT_EQ(standin::WireMessage::Read(server.Bodies(Server::kPushAck)[0])->Text(5), tag);
}

TEST_F(PushClientTest, ReconnectsAfterALoss) {
    Login();
    server.DropConnections();
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    EXPECT_TRUE(notices.WaitFor("reconnected"));

    // While the server is away, each tick of the retry timer is one attempt.
    server.Stop();
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    FireTimer(VumoPushClient::kRetryConnectTimer);
    ASSERT_TRUE(server.Start());
    for (int i = 0; i < 100 && !notices.WaitFor("reconnected", 20ms); ++i)
        FireTimer(VumoPushClient::kRetryConnectTimer);
    EXPECT_EQ(server.LoggedIn(), 1u);
}

TEST_F(PushClientTest, GivesUpReconnectingAfterTheHeartbeatTimeout) {
    server.SetHeartbeat(0, 12000);  // two attempts, 6000 ms each
    Login();
    server.Stop();
    EXPECT_TRUE(notices.WaitFor("reconnecting"));
    for (int i = 0; i < 100 && !notices.WaitFor("disconnect", 20ms); ++i)
        FireTimer(VumoPushClient::kRetryConnectTimer);
    EXPECT_TRUE(IsIdle());
    const auto lines = CLogCapture<1>::Lines();
    EXPECT_EQ(std::count_if(lines.begin(), lines.end(),
                            [](const auto& line) {
                                return line.message.starts_with("[Reconnect] try reconnet count");
                            }),
              2);
}

TEST_F(PushClientTest, HeartbeatsKeepTheConnectionUntilNobodyAnswers) {
    server.SetHeartbeat(10, 5000);
    Login();
    ASSERT_TRUE(server.WaitFor(Server::kHeartbeat, 20));
    EXPECT_TRUE(notices.All().empty());
    server.SetHeartbeat(10, 60);  // told with the next answer
    ASSERT_TRUE(server.WaitFor(Server::kHeartbeat, server.Count(Server::kHeartbeat) + 2));
    server.SetFilter([](uint32_t, const std::string&) { return ""; });
    EXPECT_TRUE(notices.WaitFor("disconnect"));
}

TEST_F(PushClientTest, LogsInAgainOverTheOpenConnection) {
    server.SetHeartbeat(5, 1000);
    Login();
    // The new login takes longer than a heartbeat interval.
    std::string held;
    server.SetFilter([&](uint32_t command, const std::string& packet) {
        if (command != Server::kHandShakeAnswer) return packet;
        held = packet;
        return ""s;
    });
    server.Allow("token-2", "another key, also long", kUid);
    OnTask([&] { client->PushRelogin("another key, also long", "token-2", Servers()); });
    ASSERT_TRUE(server.WaitFor(Server::kHandShake, 2));
    EXPECT_FALSE(notices.WaitFor("login failed", 50ms));
    server.SetFilter(nullptr);
    server.SendRaw(held);
    EXPECT_TRUE(notices.WaitFor("login"));
    EXPECT_EQ(server.LoggedIn(), 1u);
}

TEST_F(PushClientTest, CallbacksMayEndTheConnectionOrBeginAnother) {
    // The second packet of the same read belongs to a connection that is gone.
    Login();
    notices.Inside("kickout me 5 r 2", [&] { client->PushLogout(false); });
    server.SendRaw(Kickout() + Kickout());
    EXPECT_TRUE(notices.WaitFor("kickout me 5 r 2"));
    EXPECT_TRUE(IsIdle());
    EXPECT_TRUE(notices.All().empty());

    Login();
    notices.Inside("disconnect",
                   [&] { client->PushLogin(kUid, Servers(), kKey, kToken, &notices); });
    server.SendRaw(std::string(8, '\0'));
    EXPECT_TRUE(notices.WaitFor("disconnect"));
    EXPECT_TRUE(notices.WaitFor("login"));
}

}  // namespace
}  // namespace VUMO::ROOM
