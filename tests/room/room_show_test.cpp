// One session, driven by the answers and pushes that it would get. No network.
#include "room/room_show.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "av/net/http_center.h"
#include "base/log_capture.h"
#include "base/task_thread.h"
#include "room/room_recorder.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class RoomShowTest : public testing::Test, public IVumoRoomShowCallback {
protected:
    RoomShowTest() {
        Run([this] {
            show = std::make_unique<VumoRoomShow>(setting, m_thread.Get());
            show->Init();
            show->SetCallback(this);
            show->GetCallbackCenter().SetCallbackInner(&recorder, 1);
            setting.SetUserID("me");
        });
    }
    ~RoomShowTest() override {
        Run([this] { show.reset(); });
    }
    void Run(std::function<void()> job) { m_thread.Run(std::move(job)); }

    CVUMOTaskIO* Task() const { return m_thread.Get(); }

    // On the room task.
    IVumoRoomClientCallback& Client() { return *show; }
    void AskLogin() { show->LoginRoom("me", kRoleAudience, "r", ""); }
    void AnswerLogin(std::vector<StreamInfo> streams = {}, int streamSeq = 10) {
        RoomLoginRsp rsp{.pushServers = {{"h", 1}}, .tokenKey = "key"};
        rsp.streams = std::move(streams);
        rsp.streamSeq = streamSeq;
        rsp.sessionID = 5;
        Client().OnLoginRoomResult(0, rsp);
    }
    void Login(std::vector<StreamInfo> streams = {}) {
        AskLogin();
        AnswerLogin(std::move(streams));
        show->OnPushLogin(true);
        recorder.Take();
    }

    bool OnLoginRoomShowResult(uint64_t, const std::vector<PushServer>&, const std::string&,
                               const std::string&, const std::string&) override {
        ++pushLogins;
        return true;
    }
    bool OnHeartBeatError(int, const std::string& roomID) override { return OnLogoutRoom(roomID); }
    bool OnSessionError(const std::string&, uint64_t sessionID,
                        const std::string& userID) override {
        return show->OnRecvKickoutMsg(userID, sessionID, kKickoutSessionRejected);
    }
    bool OnLogoutRoom(const std::string& roomID) override {
        left.push_back(roomID);
        return true;
    }

    Setting setting;
    RoomRecorder recorder;
    std::unique_ptr<VumoRoomShow> show;
    int pushLogins = 0;
    std::vector<std::string> left;  // rooms that the owner was told to forget

private:
    CTaskThread m_thread;
};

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
    };
    for (const auto& c : cases)
        Run([&] {
            Login();
            for (const int code : c.codes) Client().OnHeartBeat(code, {}, "");
            EXPECT_EQ(recorder.Take(), c.lines) << c.what;
            EXPECT_EQ(show->IsLoggedIn(), c.lines.empty()) << c.what;
            show->Uninit();
            show->Init();
            show->GetCallbackCenter().SetCallbackInner(&recorder, 1);
        });
}

TEST_F(RoomShowTest, AFailedFirstHeartBeatIsSentAgain) {
    using Log = CLogCapture<1>;
    Run([&] {
        Login();
        Log::Install();
        Client().OnHeartBeat(0x1007, {}, "");
        // Not sooner than others: four failures within seconds would end the session.
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 30000"), 1);
        Client().OnHeartBeat(0, {.heartBeatMs = 2500}, "");
        EXPECT_EQ(Log::Count("[StartRoomHeartBeat] time 2500"), 1);
    });
}

TEST_F(RoomShowTest, AnswersThatComeTooLateChangeNothing) {
    Run([&] {
        AskLogin();
        show->LogoutRoom();
        AnswerLogin();
        EXPECT_EQ(pushLogins, 0) << "after the logout";

        // The service has forgotten the session already.
        for (const int code : {0x100069, 0x10008D, 0x1007D1}) {
            Login();
            show->LogoutRoom();
            Client().OnHeartBeat(code, {}, "");
            Client().OnGetCurrentUserList(0x10008D, 0, {});
            EXPECT_THAT(recorder.Take(), IsEmpty()) << "during the logout";
            EXPECT_TRUE(show->IsLoggedIn()) << "until the logout is answered";
        }

        Login();
        show->HandleNetTypeDidChange(kNetTypeNone);
        AnswerLogin();
        RoomLoginRsp none;
        Client().OnLoginRoomResult(0x1007, none);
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
        RoomLoginRsp other{.roomID = "other"};
        AskLogin();
        Client().OnLoginRoomResult(0, other);
        Log::Install();
        AskLogin();
        EXPECT_EQ(Log::Count("[VumoRoomShow::LoginRoom] login the same room: r"), 1)
            << "no other answer will come";
        show->LoginRoom("me", kRoleAudience, "next", "");
        EXPECT_THAT(left, ElementsAre("r")) << "replaced by another room";

        Login();
        show->HandleNetTypeDidChange(kNetTypeNone);
        EXPECT_FALSE(show->LogoutRoom());
        show->HandleNetTypeDidChange(kNetLine);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 2 0 r")) << "logged out without a network";

        Login();
        Client().OnHeartBeat(0, {.heartBeatTimeoutMs = 10}, "");
        Client().OnHeartBeat(0x1007D1, {}, "");
        Client().OnLoginRoomResult(0, other);
    });
    EXPECT_THAT(recorder.Until("state 1 0 r"), ElementsAre("state 1 0 r")) << "no silent end";
    Run([&] { EXPECT_EQ(left.back(), "r"); });
}

TEST_F(RoomShowTest, ReloginReportsTheConnectionAndLoginTheLogin) {
    Run([&] {
        const auto loginAgain = [&] { Client().OnHeartBeat(0x1007D1, {}, ""); };
        RoomLoginRsp none;

        Login();
        loginAgain();
        Client().OnLoginRoomResult(0x100005, none);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 1 1114117 r"));
        EXPECT_THAT(left, ElementsAre("r"));

        Login();
        loginAgain();
        Client().OnLoginRoomResult(0, none);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 1 65639 r"));

        Login();
        loginAgain();
        AnswerLogin();
        show->OnPushLogin(false);
        EXPECT_THAT(recorder.Take(), ElementsAre("state 1 102 r"));

        // The application asks for the room while that is coming back by itself.
        Login({{.userID = "a", .streamID = "s"}});
        show->OnPushReconnecting();
        AskLogin();
        show->OnPushReloginSuccess();
        EXPECT_THAT(recorder.Take(), ElementsAre("state 3 102 r", "state 4 0 r", "login 0 r s"));
        show->OnPushReconnecting();
        AskLogin();
        show->OnPushDisconnect();
        EXPECT_THAT(recorder.Take(), ElementsAre("state 3 102 r", "login 102 r"));

        // A login that met a connection which was being made again.
        AskLogin();
        AnswerLogin();
        show->OnPushReloginSuccess();
        EXPECT_THAT(recorder.Take(), ElementsAre("login 0 r"));
    });
}

StreamInfo Stream(const char* id, int version, const char* extra = "") {
    return {.userID = "a", .streamID = id, .extraInfo = extra, .version = version};
}

TEST_F(RoomShowTest, StreamPushesFollowTheCount) {
    using Streams = std::vector<StreamInfo>;
    using Push = void (VumoRoomShow::*)(const Streams&, const std::string&, int);
    const Push added = &VumoRoomShow::OnRecvStreamAddedMsg;
    const Push deleted = &VumoRoomShow::OnRecvStreamDeletedMsg;
    const Push updated = &VumoRoomShow::OnRecvStreamUpdateMsg;
    struct {
        const char* what;
        Push push;
        Streams streams;
        int seq;
        std::vector<std::string> lines;
        std::string list;
    } cases[] = {
        {"new one", added, {Stream("t", 1)}, 11, {"added r t"}, " s t"},
        {"gap", added, {Stream("t", 1)}, 12, {}, " s"},
        {"count far away", added, {Stream("t", 1)}, INT_MIN, {}, " s"},
        {"as old as known", added, {Stream("s", 3)}, 11, {}, " s"},
        {"newer than known", added, {Stream("s", 4)}, 11, {"added r s"}, " s"},
        {"own one", added, {{.userID = "me", .streamID = "t"}}, 11, {}, " s"},
        {"one of two is known",
         deleted,
         {Stream("s", 4), Stream("t", 1)},
         12,
         {"deleted r s t"},
         ""},
        {"none is known", deleted, {Stream("t", 1)}, 11, {}, " s"},
        {"change", updated, {Stream("s", 4, "x")}, 11, {"changed r s=x"}, " s"},
        {"old change", updated, {Stream("s", 2, "x")}, 11, {}, " s"},
    };
    for (const auto& c : cases)
        Run([&] {
            Login({Stream("s", 3)});
            (show.get()->*c.push)(c.streams, "r", c.seq);
            EXPECT_EQ(recorder.Take(), c.lines) << c.what;
            show->GetCurrentStreamList();
            EXPECT_THAT(recorder.Take(), ElementsAre("list 0 r" + c.list)) << c.what;
            show->OnPushDisconnect();
        });
}

TEST_F(RoomShowTest, AFetchedStreamListIsReportedAsChanges) {
    Run([&] {
        Login({Stream("s", 3), Stream("t", 3), Stream("u", 3)});
        StreamListRsp failed;
        Client().OnGetCurrentStreamList(kUnreadableAnswer, failed);
        StreamListRsp other{.roomID = "other"};
        Client().OnGetCurrentStreamList(0, other);
        EXPECT_THAT(recorder.Take(), IsEmpty());
        StreamListRsp list{
            .streams = {Stream("v", 0), Stream("t", 0, "x"), Stream("s", 0), {.userID = "me"}},
            .streamSeq = 20};
        Client().OnGetCurrentStreamList(0, list);
        EXPECT_THAT(recorder.Take(), ElementsAre("added r v", "deleted r u", "changed r t=x"));
        show->OnRecvStreamAddedMsg({Stream("w", 1)}, "r", 21);
        EXPECT_THAT(recorder.Take(), ElementsAre("added r w"));

        const auto missPush = [&] { show->OnRecvStreamAddedMsg({}, "r", 99); };
        missPush();
        show->OnRecvStreamAddedMsg({Stream("x", 1)}, "r", 22);
        StreamListRsp older{.streams = {Stream("w", 1)}, .streamSeq = 21};
        Client().OnGetCurrentStreamList(0, older);
        EXPECT_THAT(recorder.Take(), ElementsAre("added r x")) << "a push overtook the list";
        missPush();
        StreamListRsp empty;
        Client().OnGetCurrentStreamList(0, empty);
        EXPECT_THAT(recorder.Take(), ElementsAre("deleted r v t s w x"));
    });
}

std::vector<RoomUser> Users(std::initializer_list<const char*> ids, int flag = kUserAdded) {
    std::vector<RoomUser> users;
    for (const char* id : ids) users.push_back({id, "", flag, kRoleAudience});
    return users;
}

TEST_F(RoomShowTest, UserPagesAndPushesMakeOneList) {
    // Takes the requests; that there is no address for them is answered after the test's turn.
    BASE::CVumoHttpCenter center;
    center.Init(nullptr, Task());
    BASE::SetHttpCenter(&center);
    Run([&] {
        show->SetRoomConfig(true, true);
        Login();
        const auto page = [&](uint32_t index, std::vector<RoomUser> users, uint32_t last) {
            Client().OnGetCurrentUserList(
                0, index,
                {.users = std::move(users), .lastIndex = last, .serverIndex = 3, .userSeq = 7});
        };
        const auto push = [&](std::vector<RoomUser> users, int seq) {
            show->OnRecvUserInfoUpdateMsg(users, "r", seq);
        };
        show->GetServerUserList();
        page(0, Users({"a", "me", "x"}), 1);
        push(Users({"x"}, kUserDeleted), 8);
        push(Users({"c", "y"}), 10);
        page(2, Users({"b", "c"}), 3);
        push(Users({"d"}), 11);
        push(Users({"a", "b"}, kUserDeleted), 13);
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("all users r +a +b +c +y", "users r +d", "users r -a -b"));

        // A push was missed. The fetch fails on its way: the next push tries again, though its
        // number follows the page that came.
        push(Users({"e"}), 20);
        page(0, Users({"x"}), 1);
        Client().OnGetCurrentUserList(5, 2, {});
        push(Users({"f"}), 8);
        page(0, Users({"x"}), 1);
        page(2, Users({"y"}), 1);  // would go on for ever
        page(2, Users({"z"}), 3);  // nobody waits for it any more
        EXPECT_THAT(recorder.Take(), IsEmpty());
    });
    BASE::SetHttpCenter(nullptr);
}

// Both sides of every comparison may have that many.
TEST_F(RoomShowTest, HugeListsAreCompared) {
    constexpr int kCount = 50000;
    Run([&] {
        std::vector<StreamInfo> streams;
        for (int i = 0; i < kCount; ++i) streams.push_back(Stream(std::to_string(i).c_str(), 0));
        Login(streams);
        std::reverse(streams.begin(), streams.end());
        StreamListRsp list{.streams = streams, .streamSeq = 10};
        Client().OnGetCurrentStreamList(0, list);
        EXPECT_THAT(recorder.Take(), IsEmpty());
        show->OnRecvStreamUpdateMsg(streams, "r", 10 + kCount);
        EXPECT_EQ(recorder.Take().size(), 1u);
    });
}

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
