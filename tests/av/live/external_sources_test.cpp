// Streams that the application feeds, through the exported functions, with a fake engine below.

#include "av/live/engine_owner.h"
#include "av_application.h"
#include "fake_engine.h"

using namespace VUMO::AV;

namespace {

// The tests compare only this object's address, so both pushes just answer -1.
class Feed : public AVE::CExternalDataSource {
public:
    int PushVideoFrame(const AVE::ExternalVideoPlanes&, int, int, int,
                       const AVE::ExternalVideoStrides&, int, int64_t, int32_t) override {
        return -1;
    }
    int PushAudioFrame(const AVE::ExternalAudioFrame&) override { return -1; }
};

class ExternalStreams : public testing::Test {
protected:
    // The factory captures this fixture and must not outlive it. This body runs before the members
    // are destroyed, so app goes down with the factory already cleared.
    ~ExternalStreams() override { EngineOwner::SetFactory(nullptr); }

    using Handed = std::pair<int, AVE::CExternalDataSource*>;
    bool WaitForSource(const Handed& handed) {
        return app->WaitFor(
            [&] { return !app->externalSources.empty() && app->externalSources.back() == handed; });
    }

    const std::shared_ptr<Feed> feed = std::make_shared<Feed>();
    test::FakeEngine* engine = nullptr;
    // Members are initialised in order of declaration: feed must exist before the factory can hand
    // it out, and the factory must be set before app is built. The comma operator makes the value
    // true once SetFactory has run.
    const bool isFaked = (EngineOwner::SetFactory([this] {
                              engine = new test::FakeEngine;
                              engine->externalSource = feed;
                              return engine;
                          }),
                          true);
    const std::unique_ptr<test::AvApplication> app = std::make_unique<test::AvApplication>();
};

TEST_F(ExternalStreams, SourceIsOpenWhileSomethingRecordsIt) {
    SetConfig("max_channels=20");
    PauseRecord();  // waits until that is done
    EXPECT_EQ(AVE::GetMaxChannels(), 12) << "the engine has its channels";
    // External channels are 0 to 2, so 3 and -1 are the nearest numbers on either side of the
    // range.
    EXPECT_FALSE(StartExternalVideoPlay(3, "mine"));
    EXPECT_FALSE(StartExternalVideoPlay(-1, "mine"));
    StartExternalVideoPlay(1, "mine");  // nothing records it: ignored
    StartRecord("1.flv", 1, 3, 0, true, 0, {});
    StartExternalVideoPlay(1, "mine");
    EXPECT_TRUE(WaitForSource({1, feed.get()}));
    // BeginRecord throws for a path that StartRecord has not noted yet, so it comes after the
    // wait.
    engine->BeginRecord("1.flv");
    EXPECT_TRUE(app->WaitFor([&] { return app->records["1.flv"].begun == 1; }));
    EXPECT_EQ(app->records["1.flv"].stream, "mine");

    StopExternalVideoPlay(1);
    EXPECT_TRUE(WaitForSource({1, nullptr}));
    // The fixture and the fake engine hold one reference each; a count above 2 means the source is
    // still held elsewhere.
    EXPECT_GT(feed.use_count(), 2) << "an application may still push";
    StopRecord(1, true, 5);
    PauseRecord();
    engine->EndRecord("1.flv");
    EXPECT_TRUE(app->WaitFor([&] { return !app->records["1.flv"].ends.empty(); }));
    // The 5 given to StopRecord wins over the kRecordEndedWell that EndRecord sends by default.
    EXPECT_EQ(app->records["1.flv"].ends, std::vector{5});
    EXPECT_EQ(app->records["1.flv"].stream, "external 1");
    // The feed and then null: the refused and ignored starts left no entry.
    EXPECT_EQ(app->externalSources.size(), 2u);
}

TEST_F(ExternalStreams, EngineThatStopsTakesTheSourceBack) {
    StartRecord("1.flv", 0, 3, 0, true, 0, {});
    StartExternalVideoPlay(0, "mine");
    EXPECT_TRUE(WaitForSource({0, feed.get()}));
    // StopExternalVideoPlay is not called, so the null has to come from the shutdown itself.
    UninitSDK();
    EXPECT_TRUE(WaitForSource({0, nullptr}));
}

}  // namespace
