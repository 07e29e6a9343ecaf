// One session, driven by the answers and pushes that it would get. No network.
#include "room/room_show.h"

#include <algorithm>
#include <climits>

#include "base/log_capture.h"
#include "room/show_fixture.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using RoomShowTest = ShowTest;

// Answers a row of heartbeats with the given codes, in a new login for each case. Failures count
// only in a row: the fourth ends the session with 101, while a success after three starts the
// count again, so six failures around a 0 do no harm. A heartbeat that was not even sent, -2,
// doesn't count. The codes 0x100069 and 0x10008D end the session at once.
TEST_F(RoomShowTest, HeartBeatAnswersEndTheSession) {
    struct {
        const char* what;
        std::vector<int> codes;
        std::vector<std::string> lines;
    } cases[] = {
        {"not in the room", {0x100069}, {"state 1 105 r"}},
        {"unknown session", {0x10008D}, {"kicked out 3 r"}},
        {"three failures", {0x1007, 5, 0x1007}, {}},
        {"four failures", {0x1007, 5, 0x1007, 0x100001}, {"state 1 101 r"}},
        {"one success in between", {0x1007, 5, 0x1007, 0, 0x1007, 5, 0x1007}, {}},
        {"not even sent", {-2, -2, -2, -2, -2}, {}},
    };
    for (const auto& c : cases)
        Run([&] {
            Login();
            for (const int code : c.codes) HeartBeat(code);
            EXPECT_EQ(recorder.Take(), c.lines) << c.what;
            // The session must be gone exactly when an end was reported.
            EXPECT_EQ(show->IsLoggedIn(), c.lines.empty()) << c.what;
            show->Uninit();
            Init();
        });
}

// The interval shows just in the log, so the test counts log lines. The counts add up from Install
// onwards, over the later logins too.
TEST_F(RoomShowTest, HeartBeatsComeAtTheIntervalThatTheServiceNames) {
    using Log = CLogCapture<1>;
    Run([&] {
        Login();
        Log::Install();
        HeartBeat(0x1007);
        // Not sooner than others: four failures within seconds would end the session.
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 30000"), 1);
        // A sensible interval is taken as it is, here 2500. The 1 that follows is raised to 1000.
        HeartBeat(0, R"({"hb_interval":2500})");
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 2500"), 1);
        HeartBeat(0, R"({"hb_interval":1})");
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 1000"), 1) << "within reason";

        const auto loginAgain = [&] {
            HeartBeat(0x1007D1);
            AnswerLogin();
            show->OnPushLogin(true);
        };
        // The first login came before Install, so this second one gives the first 3000 in the log.
        loginAgain();
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 3000"), 1) << "soon after a login";
        // Three more logins in the same stay go straight to the interval of 1000. With the one
        // logged above that makes 4, while 3000 remains at 1.
        for (int i = 0; i < 3; ++i) loginAgain();
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 3000"), 1) << "but the service takes none";
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 1000"), 4);

        // A new Init begins a new stay, in which the first two logins may start with 3000 again: 1
        // from before and 2 now make 3.
        show->Uninit();
        Init();
        Login();
        loginAgain();
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 3000"), 3) << "both logins of a new stay";
    });
}

TEST_F(RoomShowTest, AnswersThatComeTooLateChangeNothing) {
    Run([&] {
        // The logout comes before the answer, so the answer must not lead to a push login.
        AskLogin();
        show->LogoutRoom();
        AnswerLogin();
        EXPECT_EQ(pushLogins, 0) << "after the logout";

        // The service has forgotten the session already.
        for (const int code : {0x100069, 0x10008D, 0x1007D1}) {
            Login();
            // Both requests have to be open before the logout, so that their answers meet a room
            // that is being left. Outside a logout these codes would end the session or start a
            // new login.
            show->heartBeat.Send();
            show->users.GetServerUserList();
            show->LogoutRoom();
            requests->Answer(kHeartBeat, code);
            requests->Answer(kUsers, 0x10008D);
            EXPECT_THAT(recorder.Take(), IsEmpty()) << "during the logout";
            EXPECT_TRUE(show->IsLoggedIn()) << "until the logout is answered";
        }

        Login();
        HeartBeat(0x1007D1);
        // The network goes while the room is logging in again. The answer to that login is
        // ignored, and the return of the network starts another, which alone leads to state 4.
        show->HandleNetTypeDidChange(kNetTypeNone);
        AnswerLogin();
        EXPECT_THAT(recorder.Take(), ElementsAre("state 2 0 r")) << "while the network is away";
        show->HandleNetTypeDidChange(kNetLine);
        AnswerLogin();
        show->OnPushLogin(true);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 3 0 r", "state 4 0 r"));
    });
}

TEST_F(RoomShowTest, ALoginThatIsGivenUpLeavesNothingBehind) {
    using Log = CLogCapture<1>;
    Run([&] {
        // Names another room than the one that was asked for, so it can't complete the login.
        const auto answerForOther = [&] { AnswerLogin(R"("room_id":"other")"); };
        AskLogin();
        answerForOther();
        Log::Install();
        AskLogin();
        EXPECT_EQ(Log::Count("[VumoRoomShow::LoginRoom] login the same room: r"), 1)
            << "no other answer will come";
        AskLogin("next");
        EXPECT_THAT(left, ElementsAre("r")) << "replaced by another room";

        requests->Forget();
        Login();
        show->HandleNetTypeDidChange(kNetTypeNone);
        // Without a network the logout can't be sent, so it returns false, but the room is left
        // all the same: when the network returns, no state 3 follows.
        EXPECT_FALSE(show->LogoutRoom());
        show->HandleNetTypeDidChange(kNetLine);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 2 0 r")) << "logged out without a network";

        Login();
        // A short timeout, so that the test can wait for the end. The new login fails on the wrong
        // room without a line of its own, and the end is reported some time later, which is why it
        // is awaited outside Run.
        HeartBeat(0, R"({"hb_timeout":10})");
        HeartBeat(0x1007D1);
        answerForOther();
    });
    EXPECT_THAT(recorder.Until("state 1 0 r"), ElementsAre("state 1 0 r")) << "no silent end";
    Run([&] { EXPECT_EQ(left.back(), "r"); });
}

TEST_F(RoomShowTest, ALoginThatIsNeverAnsweredDoesntKeepTheNextBack) {
    Run([&] {
        AskLogin();
        show->LogoutRoom();
        AskLogin();
        // The second login is held back while the first is unanswered, but not for good: after a
        // while both are open.
        EXPECT_EQ(requests->Open(kLogin).size(), 1u) << "it may still arrive last";
    });
    ASSERT_TRUE(WaitForRequests(kLogin, 2));
    Run([&] {
        // The first answer belongs to the login that was given up, so its session 6 is ended
        // without a line. The second answer completes the login that the application still wants.
        AnswerLogin(R"("session_id":6)");
        EXPECT_EQ(requests->ended.size(), 1u) << "the abandoned one";
        AnswerLogin();
        show->OnPushLogin(true);
        EXPECT_THAT(recorder.Take(), ElementsAre("login 0 r"));
        EXPECT_EQ(requests->ended.size(), 1u);
    });
}

// Else the service would list the user until it gives him up.
TEST_F(RoomShowTest, ASessionThatNobodyWantsAnyMoreIsEnded) {
    constexpr char kLogout[] = "/tivora/logout";
    Run([&] {
        // Expects one logout for the given room with the session ID of the login answer, then
        // answers it and clears the list, so that the next use starts from nothing.
        const auto endsSessionOf = [&](const std::string& roomID) {
            EXPECT_EQ(requests->Open(kLogout).size(), 1u) << roomID;
            ASSERT_EQ(requests->ended.size(), 1u) << roomID;
            EXPECT_EQ(requests->ended.back().roomID, roomID);
            EXPECT_EQ(requests->ended.back().sessionID, 5u) << roomID;
            requests->ended.clear();
            requests->Answer(kLogout, 0);
        };
        AskLogin();
        show->LogoutRoom();
        // A logout has to name the session, so it can't go out before the login is answered.
        EXPECT_THAT(requests->Open(kLogout), IsEmpty()) << "the session isn't known yet";
        AnswerLogin();
        endsSessionOf("r");
        EXPECT_FALSE(show->LogoutRoom()) << "done";

        AskLogin();
        show->LogoutRoom();
        AskLogin();
        show->LogoutRoom();
        EXPECT_EQ(requests->Open(kLogin).size(), 1u) << "the second waited for the first";
        AnswerLogin();
        endsSessionOf("r");
        EXPECT_THAT(requests->Open(kLogin), IsEmpty()) << "and isn't wanted any more";

        AskLogin();
        // A change of network in the middle of the login must not make the show forget that it
        // owes a logout.
        show->HandleNetTypeDidChange(kNetLine);
        show->LogoutRoom();
        AnswerLogin();
        endsSessionOf("r");
        recorder.Take();

        // The answers come in the order of the logins: the first is for a, whose session is ended,
        // and the second for b, which goes on as usual.
        AskLogin("a");
        AskLogin("b");
        AnswerLogin();
        endsSessionOf("a");
        AnswerLogin();
        show->OnPushLogin(true);
        EXPECT_THAT(recorder.Take(), ElementsAre("login 0 b"));
        EXPECT_THAT(requests->Open(kLogout), IsEmpty());

        AskLogin("c");
        // Answers the logout of b, which the login to c set off, so that the one counted below is
        // that of c.
        requests->Answer(kLogout, 0);
        AnswerLogin();
        AskLogin("d");
        EXPECT_EQ(requests->Open(kLogout).size(), 1u) << "left during its push login";
    });
}

// A login that the room started by itself reports through state lines, one that the application
// asked for through login lines. The room keeps apart which of them is waiting.
TEST_F(RoomShowTest, ReloginReportsTheConnectionAndLoginTheLogin) {
    Run([&] {
        const auto loginAgain = [&] { HeartBeat(0x1007D1); };

        Login();
        loginAgain();
        // The code of a failed new login is raised by 65536: 0x100005 is 1048581 and becomes
        // 1114117. An answer of 0 without contents gives 65639, which is 65536 + 103.
        requests->Answer(kLogin, 0x100005);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 1 1114117 r"));
        EXPECT_THAT(left, ElementsAre("r"));

        Login();
        loginAgain();
        requests->Answer(kLogin, 0);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 1 65639 r"));

        Login();
        loginAgain();
        AnswerLogin();
        show->OnPushLogin(false);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 1 102 r"));

        // The application asks for the room while that is coming back by itself.
        Login(R"("stream_info":[{"id_name":"a","stream_id":"s"}])");
        show->OnPushReconnecting();
        // No login answer is given here. The room is still held, so once the connection is back
        // the request is answered from it, with its stream s.
        AskLogin();
        show->OnPushReloginSuccess();
        EXPECT_THAT(recorder.Take(), ElementsAre("state 3 102 r", "state 4 0 r", "login 0 r s"));
        show->OnPushReconnecting();
        AskLogin();
        // The waiting request gets the failure in place of a state 1, so the end is reported once.
        show->OnPushDisconnect();
        EXPECT_THAT(recorder.Take(), ElementsAre("state 3 102 r", "login 102 r"));

        // A login that met a connection which was being made again.
        AskLogin();
        AnswerLogin();
        // Stands in for the push login here and completes it, without a state 4, as the
        // application knew of no interruption.
        show->OnPushReloginSuccess();
        EXPECT_THAT(recorder.Take(), ElementsAre("login 0 r"));
    });
}

// A kick-out must name this user and the session 5 of the login; the message for session 4 is
// meant for an earlier one. The last call comes when the room has already ended, so it is ignored
// and just one line is reported.
TEST_F(RoomShowTest, KickOutsOfOthersAreIgnored) {
    Run([&] {
        Login();
        EXPECT_FALSE(show->OnRecvKickoutMsg("", 0, 1));
        EXPECT_FALSE(show->OnRecvKickoutMsg("you", 0, 1));
        EXPECT_FALSE(show->OnRecvKickoutMsg("me", 4, 1));
        EXPECT_TRUE(show->OnRecvKickoutMsg("me", 5, 2));
        EXPECT_FALSE(show->OnRecvKickoutMsg("me", 0, 1));
        EXPECT_THAT(recorder.Take(), ElementsAre("kicked out 2 r"));
    });
}

}  // namespace
}  // namespace VUMO::ROOM
