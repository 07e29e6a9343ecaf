// What the exported functions and the room object decide on the caller's thread.
#include <gmock/gmock.h>

#include "base/json.h"
#include "room/room_fixture.h"

namespace VUMO::ROOM {
namespace {

TEST(RoomObject, WithoutThePlatformNothingHappens) {
    EXPECT_EQ(CreateInstance(), nullptr);
    EXPECT_FALSE(InitSDK(1, nullptr, -1));
    EXPECT_TRUE(UninitSDK());
    SetNetType(kNetLine);
    UpdateDomainName(nullptr, "backup", true);
    UpdateRootCert(nullptr);
    EXPECT_EQ(SetToken(nullptr), 0);
    ReleaseInstance(nullptr);
    DestroyPlatform();
}

TEST(RoomObject, ChecksArgumentsAndNumbersRequests) {
    InitPlatform(nullptr);  // its task never starts: nothing is sent
    IVumoRoom* const room = CreateInstance();
    EXPECT_FALSE(room->LoginRoom("", "n", kRoleAudience, "r", "n"));
    EXPECT_FALSE(room->LoginRoom("u", "n", kRoleAudience, "", "n"));
    EXPECT_FALSE(room->LoginRoom("u", nullptr, kRoleAudience, "r", "n"));
    EXPECT_TRUE(room->LoginRoom("u", "", kRoleAudience, "r", nullptr));

    char id[8] = "before";
    EXPECT_TRUE(room->RequestJoinLive(id, sizeof id));
    EXPECT_STREQ(id, "-1");
    EXPECT_EQ(room->UpdateStreamInfo(kStreamAdded, "s", nullptr, nullptr), 2);
    EXPECT_TRUE(room->InviteJoinLive("u", id, 2));  // doesn't fit, goes out anyway
    EXPECT_STREQ(id, "-1");
    EXPECT_TRUE(room->EndJoinLive("u", id, 3));
    EXPECT_STREQ(id, "-4");

    EXPECT_EQ(room->UpdateStreamInfo(VumoStreamUpdateType(2003), "s", "", ""), -1);
    EXPECT_EQ(room->UpdateStreamInfo(kStreamAdded, "", "", ""), -1);
    EXPECT_EQ(room->UpdateStreamExtraInfo(nullptr, ""), -1);
    EXPECT_FALSE(room->JoinLiveResult(nullptr, "u", true));
    EXPECT_FALSE(room->SendCustomCommand(nullptr, 1, "c", nullptr, 0));
    EXPECT_FALSE(room->GetConversationInfo(nullptr));
    EXPECT_TRUE(room->SendRoomMessage(1, {}, {}, {}, nullptr));
    EXPECT_TRUE(room->Relay(1, kRelayNone, "x"));
    DestroyPlatform();
}

// The whole request, in the order in which the service gets it.
TEST(RoomObject, RequestsSayWhoAsksAndWhere) {
    RoomFixture fixture;
    TestRoom me;
    me.room->SetCustomToken("token");
    SetRoomScene(kSceneRtv);
    me.Login("r");
    me.recorder.Until("login 0 r");
    me.room->GetUserList();
    me.room->LogoutRoom();
    me.recorder.Until("logout 0 r");

    const std::string common =
        R"(\{"signature":"[0-9a-f]{32}","AppSecret":"53454352455450415254",)"
        R"("third_token":"token","timestamp":[0-9]+,"appid":4711,"session_secret":"[0-9]+",)"
        R"("seq":[0-9]+,"version":1644233985,"biz_type":2,"room_id":"r","role":2,)";
    const std::string session =
        R"("id_name":"me","nick_name":"My Name","net_type":32,"term_itype":5,)";
    const std::string config = R"("config_list":\{"room_create_flag":1,"user_state_flag":0\})";
    const struct {
        const char* path;
        std::string request;
    } cases[] = {
        {standin::RoomService::kLogin, R"("session_id":0,"id":0,)" + session +
                                           R"("room_name":"a name",)" + config + R"(,"tv_key":"")"},
        {standin::RoomService::kUsers,
         R"("session_id":1,"id":1001,)" + session + R"("user_index":0,"sort_type":1)"},
        {standin::RoomService::kLogout, R"("session_id":1,"id":1001,)" + session + config},
    };
    for (const auto& c : cases)
        EXPECT_THAT(fixture.service.room.Requests(c.path),
                    testing::ElementsAre(testing::MatchesRegex(common + c.request + "\\}")));
    // One number for the body, the next for the header.
    const auto requests = fixture.service.http.Requests(standin::RoomService::kLogin);
    ASSERT_EQ(requests.size(), 1u);
    const AV::CVumoJson body(
        fixture.service.room.Requests(standin::RoomService::kLogin)[0].c_str());
    EXPECT_EQ(requests[0].headers.at("user-agent"),
              "Mozilla/4.0 (compatible; VUMO Linux 2.0; 4711; " +
                  std::to_string(body["seq"].GetUInt() + 1) + ")");
    EXPECT_EQ(requests[0].headers.at("content-type"), "application/json; charset=utf-8");
}

}  // namespace
}  // namespace VUMO::ROOM
