#include "room/room_callback_center.h"

#include <gmock/gmock.h>

#include "room/room_recorder.h"
#include "support/av_context.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(RoomCallbackCenter, TheNewestRegistrationCounts) {
    const auto center = std::make_shared<CallbackCenter>();
    RoomRecorder first, second;
    center->SetCallbackInner(&first, 5);
    center->SetCallbackInner(&second, 3);
    center->OnKickOut("r", 1);
    EXPECT_THAT(first.Take(), ElementsAre("kicked out 1 r"));
    center->SetCallbackInner(&second, 5);
    center->OnKickOut("r", 1);
    EXPECT_THAT(second.Take(), ElementsAre("kicked out 1 r"));
    center->Uninit();
    center->OnKickOut("r", 1);
    center->SetCallbackInner(&first, 1);
    center->OnKickOut("r", 2);
    EXPECT_THAT(first.Take(), ElementsAre("kicked out 2 r"));
    EXPECT_THAT(second.Take(), IsEmpty());
}

TEST(RoomCallbackCenter, LogoutIsReportedOnMtUnlessTheRoomIsGone) {
    test::AVFixture av;
    RoomRecorder recorder;
    auto center = std::make_shared<CallbackCenter>();
    center->SetCallbackInner(&recorder, 1);
    center->OnLogoutRoom(0, "r");
    EXPECT_THAT(recorder.Until("logout 0 r"), ElementsAre("logout 0 r"));

    AV::RunOnMainTaskAndWait([&] {
        center->OnLogoutRoom(0, "r");
        EXPECT_THAT(recorder.Take(), IsEmpty());
        center.reset();
    });
    av.Drain(av.mt.get());
    EXPECT_THAT(recorder.Take(), IsEmpty());
}

TEST(RoomCallbackCenter, ACallbackMayRegisterFromInside) {
    struct Leaver : IVumoRoomCallback {
        void OnKickOut(const char*, unsigned) override {
            ++calls;
            center->SetCallbackInner(nullptr, 2);
        }
        std::shared_ptr<CallbackCenter> center = std::make_shared<CallbackCenter>();
        int calls = 0;
    } leaver;
    leaver.center->SetCallbackInner(&leaver, 1);
    leaver.center->OnKickOut("r", 1);
    leaver.center->OnKickOut("r", 1);
    EXPECT_EQ(leaver.calls, 1);
}

}  // namespace
}  // namespace VUMO::ROOM
