// The life of rooms, through the exported functions and against a stand-in of the service.
#include <gmock/gmock.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <thread>

#include "av/dispatch/vumo_dns.h"
#include "base/event.h"
#include "base/json.h"
#include "base/log_capture.h"
#include "room/room_fixture.h"
#include "support/test_certificates.h"

namespace VUMO::ROOM {
namespace {

using standin::PushServer;
using standin::RoomService;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(Room, TellsStreamsAndUsersFromLoginToLogout) {
    RoomFixture fixture;
    auto& service = fixture.service.room;
    // s1 is there before the login and comes with its result. The stream "old" belongs to the user
    // himself and is told in a call of its own.
    service.AddStream("r", {"anna", "s1", "x"});
    service.AddStream("r", {"me", "old", ""});  // left over from an earlier session
    service.AddUser("r", "anna", kRoleAnchor);

    TestRoom me;
    me.room->SetRoomConfig(true, true);
    ASSERT_TRUE(me.Login("r"));
    EXPECT_THAT(me.recorder.Until("own streams r old"),
                ElementsAre("login 0 r s1", "own streams r old"));

    me.room->GetUserList();
    EXPECT_THAT(me.recorder.Until("all users r +anna"), ElementsAre("all users r +anna"));

    service.AddStream("r", {"bert", "s2", ""});
    service.AddStream("r", {"bert", "s2", "new"});
    service.AddUser("r", "bert");
    service.RemoveStream("r", "s1");
    service.RemoveUser("r", "bert");
    // The lines are compared in the order in which they came. The second "s2" must be heard as a
    // change of the first and not as another stream.
    EXPECT_THAT(me.recorder.Until("users r -bert"),
                ElementsAre("added r s2", "changed r s2=new", "users r +bert", "deleted r s1",
                            "users r -bert"));

    // The list is asked for ahead of the logout, so it must be answered ahead of it too, while
    // there still is a session.
    me.room->GetCurrentStreamList();
    me.room->LogoutRoom();
    EXPECT_THAT(me.recorder.Until("logout 0 r"), ElementsAre("list 0 r s2", "logout 0 r"));
    // The user must be gone at the service as well, not just in the client. The push connection
    // logs out too, since no other room uses it.
    EXPECT_THAT(service.Users("r"), ElementsAre("anna"));
    EXPECT_TRUE(fixture.service.push.WaitFor(PushServer::kLogout, 1));
}

// Held back by the limit of requests a minute, it would leave the user in the room.
TEST(Room, ALogoutIsSentHoweverManyThereWere) {
    RoomFixture fixture;
    std::atomic<int> limit{0};  // none
    // The getter reads a local variable that ends before the fixture does, so it is taken out
    // again at the end of the test.
    BASE::GetHttpCenter()->FrequencyThresholdGetter = [&] { return int(limit); };
    TestRoom me;
    for (int i = 0; i < 3; ++i) {
        limit = 0;
        me.Login("r");
        me.recorder.Until("login 0 r");
        // Set after the login, whose own requests already reach a limit of 1; the logout has to go
        // out in spite of that. The limit is lifted again for the login of the next round.
        limit = 1;
        me.room->LogoutRoom();
        me.recorder.Until("logout 0 r");
    }
    EXPECT_THAT(fixture.service.room.Users("r"), IsEmpty());
    BASE::GetHttpCenter()->FrequencyThresholdGetter = nullptr;
}

// One that arrives last at the service would take the place of the session that is wanted.
TEST(Room, ALoginThatWasGivenUpDoesntOvertakeTheNext) {
    // With "" the first login is given up by a logout, with "other" by a login to another room.
    for (const char* between : {"", "other"}) {
        RoomFixture fixture;
        auto& service = fixture.service.room;
        // Waits for up to 500 times 10 ms and then returns without a failure; the checks that
        // follow decide.
        const auto waitFor = [&](const char* path, size_t count) {
            for (int i = 0; i < 500 && service.Requests(path).size() < count; ++i)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
        };
        TestRoom me;
        // The delay holds the first login up, and the wait below sees to it that the service has
        // the request before the login is given up. Otherwise the two might not meet at the
        // service at all.
        service.DelayNext(RoomService::kLogin, 150);
        me.Login("r");
        waitFor(RoomService::kLogin, 1);
        if (*between) {
            me.Login(between);
        } else {
            me.room->LogoutRoom();
        }
        me.Login("r");
        // One line altogether: neither the first login nor the one to "other" may be reported.
        EXPECT_THAT(me.recorder.Until("login 0 r"), ElementsAre("login 0 r"));
        // A login that was given up is followed by its own logout, which makes two when "other"
        // came in between. Waiting for them gives a stray logout the time to end the wanted
        // session before that session is put to the test.
        waitFor(RoomService::kLogout, *between ? 2 : 1);
        // Hearing of anna proves that the service still holds the session of the last login.
        service.AddUser("r", "anna");
        me.room->GetUserList();
        EXPECT_THAT(me.recorder.Until("users r +anna", std::chrono::seconds(5)),
                    ElementsAre("users r +anna"))
            << between;
    }
}

TEST(Room, LoginFailsWithTheReason) {
    const auto answer = [](const char* body, int status = 200) {
        return standin::Answer{.status = status, .body = body};
    };
    struct {
        const char* what;
        standin::Answer answer;
        // What the application is told. The service's code 5 becomes 0x100005, the HTTP status 404
        // becomes 1000000404, and a body that can't be read gives 0x100001. 103 stands for an
        // answer without a usable server, 101 for a key that is too short and 102 for a push
        // server that can't be reached.
        int error;
    } cases[] = {
        {"refused by the service", answer(R"({"code":5})"), 0x100005},
        {"HTTP status", answer("", 404), 1000000404},
        {"a proxy's page", answer("<html>please log in</html>"), 0x100001},
        {"cut", answer(R"({"code":0,"data":{"token_key":"0123456789abcdef")"), 0x100001},
        {"no object", answer("[]"), 0x100001},
        {"empty", answer(""), 103},
        {"no data", answer(R"({"code":0})"), 103},
        {"wrong types", answer(R"({"code":0,"data":{"push_servers":7,"token_key":[],"id":{}}})"),
         103},
        {"unusable servers",
         answer(R"({"code":0,"data":{"token_key":"0123456789abcdef","push_servers":[
             {"push_ip":"","push_port":80},{"push_ip":"127.0.0.1","push_port":0},
             {"push_ip":"127.0.0.1","push_port":70000},5]}})"),
         103},
        {"short key", answer(R"({"code":0,"data":{"token_key":"short","push_servers":[
             {"push_ip":"127.0.0.1","push_port":9}]}})"),
         101},
        {"nobody at the push server",
         answer(R"({"code":0,"data":{"token_key":"0123456789abcdef","push_servers":[
             {"push_ip":"127.0.0.1","push_port":9}]}})"),
         102},
    };
    RoomFixture fixture;
    TestRoom me;
    for (const auto& c : cases) {
        // Replaces one answer, so each login of the loop meets its own row and the login after the
        // loop gets the usual answer.
        fixture.service.room.Override(RoomService::kLogin, c.answer, 1);
        me.Login("r");
        const std::string line = "login " + std::to_string(c.error) + " r";
        // Exactly one line: a failed login is told once, and no change of state comes with it.
        EXPECT_THAT(me.recorder.Until(line), ElementsAre(line)) << c.what;
    }
    me.Login("r");  // and nothing is left of the failures
    EXPECT_THAT(me.recorder.Until("login 0 r"), ElementsAre("login 0 r"));
}

TEST(Room, SurvivesLossOfPushConnectionAndOfHttp) {
    RoomFixture fixture;
    auto& service = fixture.service;
    service.room.AddStream("r", {"anna", "s1", ""});
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r s1");

    service.push.DropConnections();
    // State 3 tells of the loss, with the error 102, and 4 of the new connection. The application
    // doesn't log in again.
    EXPECT_THAT(me.recorder.Until("state 4 0 r"), ElementsAre("state 3 102 r", "state 4 0 r"));

    // The HTTP service is away while the push connection is made again.
    const int port = service.http.Port();
    // The push server stays up, so state 4 has to come although no HTTP request can be answered
    // meanwhile.
    service.http.Stop();
    service.push.DropConnections();
    EXPECT_THAT(me.recorder.Until("state 4 0 r"), ElementsAre("state 3 102 r", "state 4 0 r"));
    ASSERT_TRUE(service.http.Start(port));

    // Shows that pushes are still taken after both breaks.
    service.room.AddStream("r", {"anna", "s2", ""});
    EXPECT_THAT(me.recorder.Until("added r s2"), ElementsAre("added r s2"));
}

TEST(Room, ComesBackWithTheNetwork) {
    RoomFixture fixture;
    auto& service = fixture.service;
    service.room.AddStream("r", {"anna", "s1", ""});
    service.room.AddStream("r", {"anna", "s2", ""});
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r s1 s2");

    SetNetType(kNetNone);
    // Losing the network is told as state 2 with error 0, unlike a broken connection, which is 3
    // with 102. State 3 follows here once there is a network again.
    EXPECT_THAT(me.recorder.Until("state 2 0 r"), ElementsAre("state 2 0 r"));
    // These changes happen while the client is away. The list it gets later is compared with the
    // known s1 and s2: s3 is added, s1 is deleted, and s2 isn't mentioned.
    service.room.RemoveStream("r", "s1");
    service.room.AddStream("r", {"anna", "s3", ""});
    SetNetType(kNetLine);
    EXPECT_THAT(me.recorder.Until("deleted r s1"),
                ElementsAre("state 3 0 r", "state 4 0 r", "added r s3", "deleted r s1"));
    service.room.AddStream("r", {"anna", "s4", ""});
    EXPECT_THAT(me.recorder.Until("added r s4"), ElementsAre("added r s4"));
}

TEST(Room, SurvivesLossOfEverythingForAWhile) {
    RoomFixture fixture;
    auto& service = fixture.service;
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r");

    // Here the push server and HTTP are both away, so the client can't get beyond state 3 until
    // they are back at the same port.
    const int port = service.http.Port();
    service.Stop();
    EXPECT_THAT(me.recorder.Until("state 3 102 r"), ElementsAre("state 3 102 r"));
    service.room.AddStream("r", {"anna", "s1", ""});  // nobody is told
    ASSERT_TRUE(service.Start(port));
    // The heartbeat that follows the reconnection shows what was missed.
    EXPECT_THAT(me.recorder.Until("added r s1"), ElementsAre("state 4 0 r", "added r s1"));
}

// Two rooms share one push connection, which a later login uses with its own key.
TEST(Room, RoomsShareTheConnectionUntilTheLastOneEnds) {
    RoomFixture fixture;
    auto& service = fixture.service;
    TestRoom first, second;
    first.Login("one");
    first.recorder.Until("login 0 one");
    second.Login("two");
    second.recorder.Until("login 0 two");
    // Both rooms are logged in, yet the push server sees a single login.
    EXPECT_EQ(service.push.LoggedIn(), 1u);

    service.room.KickOut("one", "me");
    EXPECT_THAT(first.recorder.Until("kicked out 1 one"), ElementsAre("kicked out 1 one"));
    service.room.AddStream("two", {"anna", "s", ""});
    EXPECT_THAT(second.recorder.Until("added two s"), ElementsAre("added two s"));
    // The end of "one" must leave the connection up because "two" still uses it, as the pushed
    // stream has just shown.
    EXPECT_EQ(service.push.Count(PushServer::kLogout), 0u);

    // Another room in place of this one.
    second.Login("three");
    EXPECT_THAT(second.recorder.Until("login 0 three"), ElementsAre("login 0 three"));
    second.room->LogoutRoom();
    EXPECT_THAT(second.recorder.Until("logout 0 three"), ElementsAre("logout 0 three"));
    // "one" is over, so the change from "two" to "three" left the connection without a room, and
    // so did the logout from "three". That makes two.
    EXPECT_TRUE(service.push.WaitFor(PushServer::kLogout, 2));
    EXPECT_THAT(first.recorder.Take(), IsEmpty());
}

TEST(Room, AFailedLoginOverTheSharedConnectionIsToldToAllRooms) {
    RoomFixture fixture;
    TestRoom first, second;
    first.Login("one");
    first.recorder.Until("login 0 one");
    // Puts unreadable bytes in place of the answer to a push login and lets other packets pass, so
    // the login of "two" fails on a connection that was working for "one".
    fixture.service.push.SetFilter([](uint32_t command, const std::string& packet) {
        return command == PushServer::kLoginAnswer ? std::string(50, '\xEE') : packet;
    });
    second.Login("two");
    EXPECT_THAT(second.recorder.Until("login 102 two"), ElementsAre("login 102 two"));
    // State 1 ends the session: the connection isn't made again by itself, and "one" has to log in
    // anew below.
    EXPECT_THAT(first.recorder.Until("state 1 102 one"), ElementsAre("state 1 102 one"));

    fixture.service.push.SetFilter(nullptr);
    first.Login("one");
    EXPECT_THAT(first.recorder.Until("login 0 one"), ElementsAre("login 0 one"));
}

TEST(Room, ALoginWithoutAUsableKeyLeavesTheOthersAlone) {
    RoomFixture fixture;
    auto& service = fixture.service;
    TestRoom first, second;
    first.Login("one");
    first.recorder.Until("login 0 one");
    for (const int port : {service.push.Port(), 9}) {  // the connection's server, and another
        const std::string body = R"({"code":0,"data":{"token_key":"short","push_servers":[)"
                                 R"({"push_ip":"127.0.0.1","push_port":)" +
                                 std::to_string(port) + "}]}}";
        service.room.Override(RoomService::kLogin, {.body = body}, 1);
        second.Login("two");
        EXPECT_THAT(second.recorder.Until("login 101 two"), ElementsAre("login 101 two"));
    }
    // The stream is the first thing that "one" hears since its own login, so the refused logins of
    // "two" neither broke the connection nor changed its state.
    service.room.AddStream("one", {"anna", "s", ""});
    EXPECT_THAT(first.recorder.Until("added one s"), ElementsAre("added one s"));
}

// The connection breaks while another room logs in over it.
TEST(Room, ABreakDuringASharedLoginEndsForAllRooms) {
    struct {
        const char* what;
        // Decides what the push server sends after the break: its proper packets, or bytes that
        // can't be read.
        bool comesBack;
        const char *first, *second;
    } cases[] = {
        {"comes back", true, "state 4 0 one", "login 0 two"},
        {"refused", false, "state 1 102 one", "login 102 two"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RoomFixture fixture;
        auto& push = fixture.service.push;
        TestRoom first, second;
        first.Login("one");
        first.recorder.Until("login 0 one");
        // With an empty text in place of the server's packets the login of "two" can't finish, so
        // the break is sure to fall into it.
        push.SetFilter([](uint32_t, const std::string&) { return std::string(); });
        second.Login("two");
        // The first handshake was that of "one"; the second shows that the login of "two" has
        // reached the push server.
        ASSERT_TRUE(push.WaitFor(PushServer::kHandShake, 2));
        push.SetFilter([&c](uint32_t, const std::string& packet) {
            return c.comesBack ? packet : std::string(50, '\xEE');
        });
        push.DropConnections();
        EXPECT_THAT(second.recorder.Until(c.second), ElementsAre(c.second));
        // "one" had a session and hears of the loss before the outcome. "two" had none yet, so it
        // gets the result of its login and nothing else.
        EXPECT_THAT(first.recorder.Until(c.first), ElementsAre("state 3 102 one", c.first));
    }
}

TEST(Room, LogsInOverHttpsWithAKnownAuthorityOnly) {
    const test::TestAuthority known("Known"), stranger("Stranger");
    std::string trusted = known.Pem();
    // Copies trusted whenever it is called, so the authority can be exchanged during the test.
    // Because it refers to local variables it is taken out at the end, after the inner block has
    // ended the fixture.
    BASE::RootCertLoader = [&](std::string& pem) {
        pem = trusted;
        return true;
    };
    {
        RoomFixture fixture;
        auto& service = fixture.service;
        const std::string pem = fixture.av.folder / "server.pem";
        // Valid for this name from an hour ago to an hour ahead, so that the authority is the one
        // thing that can be wrong with the certificate.
        known.Issue("room.example", time(nullptr) - 3600, time(nullptr) + 3600, pem);
        service.http.UseTls(pem);
        ASSERT_TRUE(service.http.Start());
        // Leads each name to this machine. The client thus connects under the name in the
        // certificate and needs no entry in a real DNS.
        AV::GetVumoDNS().GetCache().SetResolver([](const std::string&) {
            return HostAddresses{{"127.0.0.1", AF_INET}};
        });
        AV::ServiceValues values = AV::GetServiceValues();
        values.alphaRoomHost = "room.example:" + std::to_string(service.http.Port());
        AV::RunOnMainTaskAndWait([&] { AV::SetServiceValues(values); });  // read there
        UpdateDomainName("", "", true);

        TestRoom me;
        me.Login("r");
        EXPECT_THAT(me.recorder.Until("login 0 r"), ElementsAre("login 0 r"));
        service.room.AddStream("r", {"anna", "s", ""});  // pushed with the key that came over TLS
        EXPECT_THAT(me.recorder.Until("added r s"), ElementsAre("added r s"));
        me.room->LogoutRoom();
        EXPECT_THAT(me.recorder.Until("logout 0 r"), ElementsAre("logout 0 r"));

        // The server keeps its certificate and only the trusted authority changes, so the next
        // login must fail for that reason.
        trusted = stranger.Pem();
        // A failure of libcurl is reported as its own code with 0x1000 set.
        const std::string refused =
            "login " + std::to_string(CURLE_PEER_FAILED_VERIFICATION | 0x1000) + " r";
        me.Login("r");
        EXPECT_THAT(me.recorder.Until(refused), ElementsAre(refused));
    }
    BASE::RootCertLoader = nullptr;
}

TEST(Room, FetchesTheListAfterAMissedPushUntilItCanBeRead) {
    RoomFixture fixture;
    auto& service = fixture.service.room;
    service.AddStream("r", {"anna", "s0", ""});
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r s0");

    // s1 is added without a push. The push of s2 then shows a gap in the count, which makes the
    // client ask for the list.
    service.SetPushing(false);
    service.AddStream("r", {"anna", "s1", ""});
    service.SetPushing(true);
    service.Override(RoomService::kStreams, {.body = "<html></html>"}, 1);
    service.AddStream("r", {"anna", "s2", ""});
    // The request that gets the unreadable page must have come before s2 is removed, or the
    // removal couldn't cause a second try.
    ASSERT_TRUE(fixture.service.http.WaitFor(RoomService::kStreams, 1));
    // s0 is not given up. The next change, or the next heartbeat, tries again.
    service.RemoveStream("r", "s2");
    // s2 came and went before a list could be read, so it isn't mentioned, and s0 must not be
    // reported as deleted.
    EXPECT_THAT(me.recorder.Until("added r s1"), ElementsAre("added r s1"));
}

// The newest users come first, and those of the next page are older.
TEST(Room, ListsTheLatestUsersFirstAndEveryOneOnce) {
    RoomFixture fixture;
    auto& service = fixture.service.room;
    // Four users make two pages, d with c and then b with a. They arrive in one line, so the pages
    // are joined before the application hears of them.
    service.SetUserPageSize(2);
    for (const char* user : {"a", "b", "c", "d"}) service.AddUser("r", user);
    TestRoom me;
    me.room->SetRoomConfig(true, true);
    me.Login("r");
    me.recorder.Until("login 0 r");
    me.room->GetLatestUserList();
    EXPECT_THAT(me.recorder.Until("all users r +d +c +b +a"),
                ElementsAre("all users r +d +c +b +a"));
}

TEST(Room, IsKickedOutWhenTheServiceForgotTheSession) {
    RoomFixture fixture;
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r");
    fixture.service.room.ForgetSession("r", "me");
    // The client finds out from the service's answer to this request. The reason is 3 here,
    // against 1 for a user whom the service kicks out itself.
    me.room->GetUserList();
    EXPECT_THAT(me.recorder.Until("kicked out 3 r"), ElementsAre("kicked out 3 r"));
    EXPECT_TRUE(fixture.service.push.WaitFor(PushServer::kLogout, 1));
}

TEST(Room, OutlivesBadPushes) {
    RoomFixture fixture;
    auto& service = fixture.service;
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r");

    const auto push = [](const std::string& payload) {
        return PushServer::Packet(PushServer::kPush, PushServer::PushBody(12001, payload, false));
    };
    std::string wrongEnd = push("{}");
    // Spoils the last byte of a packet that is otherwise right; the client must get over it
    // without losing the connection.
    wrongEnd.back() = 7;
    // Packets with odd contents are skipped and the session goes on; bytes that can't be taken for
    // a packet end it. The start of the oversized row is given with its length of 7, since a plain
    // literal would stop at the first zero byte.
    struct {
        const char* what;
        std::string bytes;
        bool ends;  // the connection, and with it the session
    } cases[] = {
        {"unknown command", PushServer::Packet(77, "body"), false},
        {"unknown push",
         PushServer::Packet(PushServer::kPush, PushServer::PushBody(99999, "{}", false)), false},
        {"no JSON", push("no json"), false},
        {"wrong types", push(R"({"room_id":7,"stream_seq":[],"stream_info":{"a":1}})"), false},
        {"other room", push(R"({"room_id":"other","stream_seq":2,"stream_info":[]})"), false},
        {"wrong end", wrongEnd, false},
        {"garbage", std::string(100, '\xEE'), true},
        {"oversized", std::string("\0\0\x04\xFF\xFF\xFF\xFF", 7) + std::string(100, 'x'), true},
    };
    // The streams of the rows so far, with a space before each, just as the recorder writes them
    // behind "login 0 r" and "list 0 r".
    std::string known;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        service.push.SendRaw(c.bytes);
        if (c.ends) {
            EXPECT_THAT(me.recorder.Until("state 1 102 r"), ElementsAre("state 1 102 r"));
            me.Login("r");
            EXPECT_THAT(me.recorder.Until("login 0 r" + known), ElementsAre("login 0 r" + known));
        }
        // The length of the text serves as a new stream ID. It grows with each row, so no ID comes
        // twice: 0, 2, 4, 6, 8, 10, 13, 16.
        const std::string stream = std::to_string(known.size());
        service.room.AddStream("r", {"anna", stream, ""});
        // The new stream is the one thing heard, so the bad bytes left nothing behind and the
        // count of the pushes still fits.
        EXPECT_THAT(me.recorder.Until("added r " + stream), ElementsAre("added r " + stream));
        known += " " + stream;
        me.room->GetCurrentStreamList();
        EXPECT_THAT(me.recorder.Until("list 0 r" + known), ElementsAre("list 0 r" + known));
    }
    // Half a packet, and then nothing more.
    service.push.SendRaw(push("{}").substr(0, 20));
    // The half packet has to go with its connection. If it were kept, the first bytes of the next
    // connection would be taken for its rest.
    service.push.DropConnections();
    EXPECT_THAT(me.recorder.Until("state 4 0 r"), ElementsAre("state 3 102 r", "state 4 0 r"));
}

TEST(Room, LogsNoSecrets) {
    using Log = CLogCapture<1>;
    // Installed ahead of the fixture, so that the start of the module is captured as well.
    Log::Install();
    RoomFixture fixture;
    TestRoom me;
    me.room->SetCustomToken("custom-hush");
    SetToken("api-hush");
    // This answer breaks off inside the key and can't be read, so the test also covers what is
    // logged about a failure. The error 1048577 awaited below is 0x100001.
    fixture.service.room.Override(RoomService::kLogin,
                                  {.body = R"({"code":0,"data":{"token_key":"cut-hush)"}, 1);
    me.Login("r");
    me.recorder.Until("login 1048577 r");
    me.Login("r");
    me.recorder.Until("login 0 r");
    fixture.service.room.ForgetSession("r", "me");
    me.room->GetUserList();
    me.recorder.Until("kicked out 3 r");

    // "hush" is part of both tokens and of the key that was cut off. Some secrets are also looked
    // for as hexadecimal digits, the form in which bytes might be logged.
    std::vector<std::string> secrets = {"hush",
                                        "SECRETPART",
                                        "vp-",
                                        "tv-1",
                                        standin::Hex(standin::Md5("key of vp-1")),
                                        standin::Hex("0123456789abcdef"),
                                        standin::Hex("SECRETPART")};
    // Signatures aren't known beforehand, so they are read from the requests that the service got.
    for (const char* path : {RoomService::kLogin, RoomService::kUsers})
        for (const std::string& request : fixture.service.room.Requests(path)) {
            secrets.push_back(AV::CVumoJson(request.c_str())["signature"].GetStdString());
            // An empty text is found in every line and would make the search below fail for no
            // reason.
            ASSERT_FALSE(secrets.back().empty());
        }
    // Without a captured line the loops below would pass and prove nothing.
    EXPECT_FALSE(Log::Lines().empty());
    for (const auto& line : Log::Lines())
        for (const std::string& secret : secrets)
            EXPECT_EQ(line.message.find(secret), std::string::npos) << line.message;
}

// An application may end everything from inside a callback.
TEST(Room, EndsInsideACallback) {
    // Ends the room and the platform while one of its callbacks is still running: the one of the
    // login, or the one of the logout that was asked for there.
    struct Quitter : IVumoRoomCallback {
        void OnLoginRoom(int, const char*, const VumoStreamInfo*, unsigned) override {
            endsAtLogout ? void(room->LogoutRoom()) : End();
        }
        // On "mt", which need not be the room's own task.
        void OnLogoutRoom(int, const char*) override { End(); }
        // The callback is taken out first, so that the quitter isn't called while the rest comes
        // down. The event is set last, because the test destroys the quitter once its wait
        // returns.
        void End() {
            room->SetCallback(nullptr);
            ReleaseInstance(room);
            DestroyPlatform();
            done.Set();
        }
        bool endsAtLogout = false;
        IVumoRoom* room = nullptr;
        CVUMOEvent done;
    };
    // Four runs: both kinds of task, each with the end at login and at logout. Each needs a
    // fixture of its own, since the platform is gone afterwards.
    for (const auto task : {RoomFixture::Task::Main, RoomFixture::Task::Own})
        for (const bool endsAtLogout : {false, true}) {
            RoomFixture fixture(task);
            Quitter quitter;
            quitter.endsAtLogout = endsAtLogout;
            quitter.room = CreateInstance();
            quitter.room->SetCallback(&quitter);
            quitter.room->LoginRoom("me", "", kRoleAudience, "r", "");
            // 0 means that the event came within ten seconds; if End got stuck in the callback,
            // the wait would run out instead.
            ASSERT_EQ(quitter.done.Wait(10000), 0);
            EXPECT_EQ(CreateInstance(), nullptr);
        }
}

// Several threads at once; TIVORA_ROOM_LOGINS sets how often.
TEST(Room, LogsInAndOutOfTwoRoomsOverAndOver) {
    const char* const wanted = getenv("TIVORA_ROOM_LOGINS");
    // The number is shared between the two rooms: 20 makes 10 rounds in each.
    const int rounds = (wanted ? atoi(wanted) : 20) / 2;
    RoomFixture fixture(RoomFixture::Task::Own);
    fixture.service.room.AddStream("a", {"anna", "s", ""});
    fixture.service.room.AddStream("b", {"anna", "s", ""});
    std::atomic<bool> stop = false;
    TestRoom a, b;
    // Checks the last line alone, since the other thread's calls on the same room may put lines of
    // their own before it. A failed assertion leaves this function and so ends its thread, while
    // the other threads go on.
    const auto drive = [&](TestRoom& me, const std::string& roomID) {
        for (int i = 0; i < rounds; ++i) {
            me.Login(roomID.c_str());
            ASSERT_EQ(me.recorder.Until("login 0 " + roomID + " s").back(),
                      "login 0 " + roomID + " s");
            me.room->LogoutRoom();
            ASSERT_EQ(me.recorder.Until("logout 0 " + roomID).back(), "logout 0 " + roomID);
        }
    };
    // Works on the same room as drive, so its calls meet the room before, during and after a
    // login. Setting the callback that is already set loses no lines, and a further room is made
    // and ended in each round.
    const auto meddle = [&](TestRoom& me) {
        while (!stop) {
            char requestID[64];
            me.room->RequestJoinLive(requestID, sizeof requestID);
            me.room->GetCurrentStreamList();
            me.room->GetUserList();
            me.room->SetCallback(&me.recorder);
            TestRoom other;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    };
    std::thread threads[] = {std::thread(drive, std::ref(a), "a"),
                             std::thread(drive, std::ref(b), "b"), std::thread(meddle, std::ref(a)),
                             std::thread(meddle, std::ref(b))};
    // The first two threads end by their count and the others by the flag, so the flag is set in
    // between. Both rooms are in use until the last join.
    threads[0].join();
    threads[1].join();
    stop = true;
    threads[2].join();
    threads[3].join();
}

}  // namespace
}  // namespace VUMO::ROOM
