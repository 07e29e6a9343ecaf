/*
 * Drives a CallbackCenter with mock application objects and checks who is told what, when and on
 * which terms. Registrations carry a number that decides whether they still apply, and events then
 * go to the newer or the older interface. Several tests rest on StrictMock, which fails on a call
 * nobody expected, so a line without an expectation proves that the event was kept back. The later
 * tests cover calls back into the centre, taking an object back while it is in use, and delivery
 * through the main task.
 */
#include "av/settings/av_callback_center.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "av/settings/engine_setting.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

using testing::_;
using testing::StrEq;

struct Older : IVumoLiveCallback {
    virtual ~Older() = default;
    MOCK_METHOD(void, OnInitSDK, (int), (override));
    MOCK_METHOD(void, OnPublishStateUpdate, (const char*, const char*, VumoAVAPIState, const char*),
                (override));
    MOCK_METHOD(void, OnRecordBegin, (const char*, const char*), (override));
    MOCK_METHOD(void, OnPlayQulityUpdate, (const char*, PlayQuality), (override));
    MOCK_METHOD(void, OnPlayQualityLegacy, (const char*, int, double, double), (override));
};

struct Newer : IVumoLiveCallback2 {
    MOCK_METHOD(void, OnInitSDK, (int), (override));
    MOCK_METHOD(void, OnAVEngineStop, (), (override));
    MOCK_METHOD(void, OnExternalRecordEnd, (int, const char*, int), (override));
    MOCK_METHOD(void, OnPlayStateUpdate, (const char*, const char*, VumoAVAPIState, const char*),
                (override));
};

TEST(CallbackCenter, AnOvertakenRegistrationIsDropped) {
    CallbackCenter center;
    testing::StrictMock<Newer> first, second;
    center.SetCallbackInner(&first, 5);
    // Number 4 is lower than the 5 already seen, so this registration came too late and the first
    // object stays.
    center.SetCallbackInner(&second, 4);
    EXPECT_CALL(first, OnAVEngineStop);
    center.OnAVEngineStop();
    // An equal number is accepted; just a lower one is dropped.
    center.SetCallbackInner(&second, 5);
    EXPECT_CALL(second, OnAVEngineStop);
    center.OnAVEngineStop();
    center.Uninit();
    // After Uninit the number 5 no longer suffices. Both expectations are used up, so a call to
    // either object would fail the test.
    center.SetCallbackInner(&first, 5);
    center.OnAVEngineStop();
}

TEST(CallbackCenter, TheOlderInterfaceHearsOnlyWhatTheNewerDoesNotTake) {
    CallbackCenter center;
    testing::StrictMock<Older> older;
    testing::NiceMock<Newer> newer;
    center.SetCallbackInner(&older, 1);
    // No expectation covers this, so the test fails if the older interface is told of it.
    center.OnRecordBegin("s", "/r.flv");
    EXPECT_CALL(older, OnPlayQulityUpdate(StrEq("s"), _));
    EXPECT_CALL(older, OnPlayQualityLegacy(StrEq("s"), 2, 25.0, 800.0));
    // One quality report reaches the older interface as two calls, the struct and the separate
    // values for quality, frame rate and video bitrate.
    center.OnPlayQulityUpdate("s", {.fps = 25, .videoKbps = 800, .quality = 2});
    EXPECT_CALL(older, OnPublishStateUpdate(StrEq("u"), StrEq("c"), kStateBegin, StrEq("s")));
    center.OnPublishStateUpdate("u", "c", kStateBegin, "s", {}, 1, kPublishMain);

    // The expectations on the older object are used up by now. A second call would fail, which
    // shows that it is passed over once a newer object is set.
    center.SetCallbackInner(&newer, 1);
    center.OnPlayQulityUpdate("s", {});
    center.OnPublishStateUpdate("u", "c", kStateBegin, "s", {}, 1, kPublishMain);
}

TEST(CallbackCenter, TellsTheApplicationOfItsInitialisationOnce) {
    CallbackCenter center;
    testing::StrictMock<Newer> newer;
    int answers = 0;
    center.SetCallbackInner(&newer, 1);
    center.SetInitDoneDelegate([&](int) { ++answers; }, 1);
    EXPECT_CALL(newer, OnInitSDK(7)).Times(2);
    // In each round the application hears the first result, 7, and not the 0 after it, while the
    // delegate hears both, hence four answers. Init makes the centre ready to tell the application
    // again.
    for (int i = 0; i < 2; ++i) {
        center.Init();
        center.OnInitDone(7);
        center.OnInitDone(0);
    }
    EXPECT_EQ(answers, 4);
}

TEST(CallbackCenter, ACallbackMayComeBackIntoTheCentre) {
    CallbackCenter center;
    testing::StrictMock<Newer> newer;
    center.SetCallbackInner(&newer, 1);
    // Runs while the centre is in the middle of a call. The nested event must still arrive, and
    // Uninit must not wait for the very callback it is called from, or the test would hang.
    EXPECT_CALL(newer, OnInitSDK).WillOnce([&](int) {
        center.OnAVEngineStop();
        center.Uninit();
    });
    EXPECT_CALL(newer, OnAVEngineStop);
    center.OnInitDone(0);
    // Comes after the nested Uninit, so the application must not hear a second stop.
    center.OnAVEngineStop();
}

// The application frees its object once it has taken it back.
TEST(CallbackCenter, TakingBackWaitsForWhatStillRuns) {
    CallbackCenter center;
    testing::NiceMock<Newer> newer;
    center.SetCallbackInner(&newer, 1);
    std::promise<void> entered, leave;
    std::atomic<bool> hasReturned{false};
    EXPECT_CALL(newer, OnExternalRecordEnd).WillOnce([&](auto&&...) {
        entered.set_value();
        leave.get_future().wait();
        hasReturned = true;
    });
    std::thread media([&] { center.OnExternalRecordEnd(1, "", 0); });
    // Makes sure the callback is running before the object is taken back; otherwise there might be
    // nothing to wait for.
    entered.get_future().wait();
    // Lets the callback go after 50 ms, while the main thread is meant to be blocked in
    // SetCallbackInner. Had that call returned at once, hasReturned would still be false.
    std::thread release([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        leave.set_value();
    });
    // The cast chooses the newer interface, as a bare nullptr fits either kind of pointer.
    center.SetCallbackInner(static_cast<IVumoLiveCallback2*>(nullptr), 2);
    EXPECT_TRUE(hasReturned);
    media.join();
    release.join();
}

TEST(CallbackCenter, CountsExternalChannelsFromZero) {
    CallbackCenter center;
    testing::StrictMock<Newer> newer;
    center.SetCallbackInner(&newer, 1);
    // With 12 channels of its own, the engine's channel 13 is the application's external channel
    // 13 - 12 = 1.
    const AVContext context{.engine = {.getMaxChannels = [] { return 12; }}};
    InstallAVContext(&context);
    EXPECT_CALL(newer, OnExternalRecordEnd(1, StrEq("/x"), 3));
    center.OnExternalRecordEnd(13, "/x", 3);
    // The installed context is a local of this test, so it is taken out before it goes out of
    // scope.
    InstallAVContext(nullptr);
}

TEST(CallbackCenter, PlayStatesArriveAfterTheCurrentJob) {
    test::AVFixture av;
    testing::StrictMock<Newer> newer;
    av.callbacks.SetCallbackInner(&newer, 1);
    std::promise<void> heard;
    std::atomic<bool> jobEnded{false};
    EXPECT_CALL(newer, OnPlayStateUpdate(StrEq("u"), StrEq(""), kStateEnd, StrEq("s")))
        .WillOnce([&](auto&&...) {
            EXPECT_TRUE(jobEnded);
            heard.set_value();
        });
    RunOnMainTask([&] {
        // Called inside the job, but the application must hear of it after the job has ended: a
        // direct call would find jobEnded still false. The null channel arrives as an empty
        // string.
        av.callbacks.OnPlayStateUpdate("u", nullptr, kStateEnd, "s");
        jobEnded = true;
    });
    // Also keeps the locals that the callback refers to alive until it has run.
    heard.get_future().wait();
}

}  // namespace
}  // namespace VUMO::AV
