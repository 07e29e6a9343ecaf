/*
 * Checks two value types of the room by themselves, without a session or a network: how the
 * setters of Setting change its answers, and what a RoomInfo hands on when it is copied.
 */
#include "room/room_setting.h"

#include <gtest/gtest.h>

#include "room/room_info.h"

namespace VUMO::ROOM {
namespace {

TEST(RoomSetting, TellsWhatWasSet) {
    Setting setting;
    for (const int type : {kNetTypeNone, kNetTypeUnset, kNetTypeUnknown, int(kNetLine)}) {
        setting.SetNetType(type);
        // Just the real network type counts; the three special values all mean that there is none.
        EXPECT_EQ(setting.HasNet(), type == kNetLine) << type;
    }
    EXPECT_FALSE(setting.IsTestEnv() || setting.IsAlphaEnv());
    setting.SetUseTestEnv(true);
    EXPECT_TRUE(setting.IsTestEnv() && !setting.IsAlphaEnv());
    setting.SetUseAlphaEnv(true);
    EXPECT_TRUE(setting.IsAlphaEnv());
    EXPECT_EQ(setting.GetPlatform(), "Linux");
    setting.SetPlatform("box");
    EXPECT_EQ(setting.GetPlatform(), "box");
    // A sign of 31 characters is too short and one of 32 is whole.
    EXPECT_FALSE(Setting::IsWholeSign(std::string(31, 's')));
    EXPECT_TRUE(Setting::IsWholeSign(std::string(32, 's')));
}

// A test must not end in a room of the real users when its server is down.
TEST(RoomSetting, OnlyTheOnlineServiceHasABackup) {
    Setting setting;
    setting.Init(1, {});
    setting.SetDomainName("main.test", "back.test", true);
    EXPECT_EQ(setting.GetBaseUrls().size(), 2u);
    setting.SetUseTestEnv(true);
    EXPECT_EQ(setting.GetBaseUrls().size(), 1u);
}

TEST(RoomInfo, ACopyIsTheRoomWithoutItsSession) {
    RoomInfo room;
    room.userStateFlag = true;
    room.customToken = "token";
    room.session = {.role = kRoleAnchor, .roomID = "r", .sessionID = 5, .tvKey = "key"};
    // Differs from the default, so the check below can tell a reset interval from a copied one.
    room.session.heartBeatMs = 1;
    const RoomInfo copy = room;
    EXPECT_TRUE(copy.userStateFlag);
    EXPECT_EQ(copy.session.role, kRoleAnchor);
    EXPECT_EQ(copy.session.roomID, "r");
    EXPECT_EQ(copy.session.sessionID, 0u);
    EXPECT_EQ(copy.session.heartBeatMs, kHeartBeatMs);
    // Joined, so that one check shows both to be empty.
    EXPECT_EQ(copy.session.tvKey + copy.customToken, "");
}

}  // namespace
}  // namespace VUMO::ROOM
