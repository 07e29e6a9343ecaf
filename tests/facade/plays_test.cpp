// What is received of a played stream, with a fake engine below.

#include "av/live/engine_owner.h"
#include "av/live/fake_engine.h"
#include "av/settings/task_runner.h"
#include "facade/application.h"
#include "support/pictures.h"

using namespace VUMO;
using namespace VUMO::TIVORA;

namespace {

// A room in which a mixed record already runs, on an engine that is a fake. The tests switch the
// stream "s" through the exported functions and then read from the fake what it was told to
// receive.
class PlayRoom : public testing::Test {
protected:
    void SetUp() override {
        // Must be set before the room is entered. The pointer kept here is how the tests reach the
        // engine that the library uses.
        AV::EngineOwner::SetFactory([this] {
            engine = new test::FakeEngine;
            engine->begins = true;
            return engine;
        });
        app.service.live.SetStreams({{.alias = "s", .rtmpUrls = {"rtmp://127.0.0.1:1/live/s"}}});
        EnableSingleAndMixRecordMode(true);
        app.EnterRoom();
        VumoMixStreamRecordConfig mix;
        snprintf(mix.outputPath, sizeof mix.outputPath, "%s", app.dir.File("mix.flv").c_str());
        StartRecordMixStream(&mix);
    }
    void TearDown() override {
        // The application ends before the mode and the factory are put back, since its engine came
        // from that factory.
        app.End();
        EnableSingleAndMixRecordMode(false);
        AV::EngineOwner::SetFactory(nullptr);
    }

    void Play() {
        StartPlayingStream("s", nullptr, nullptr);
        // The play is only asked for above, so this polls for up to ten seconds (1000 times 10 ms)
        // until the engine has been called.
        for (int i = 0; i < 1000 && engine->TakeCalls().find("play s") == std::string::npos; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    void Record(MuxerStreamType type) {
        StartRecordSingleStream("s", app.dir.File("s.flv").c_str(), type, 0, nullptr);
    }
    static void Mix(bool isInput) {
        VumoStreamConfig input;
        strcpy(input.streamID, "s");
        UpdateInputStreamConfig(&input, isInput ? 1 : 0);
    }
    void AskForSnapshot() { EXPECT_TRUE(TakeStreamSnapshot("s", app.dir.File("s.jpg").c_str())); }
    void TakeSnapshot() {
        const std::string taken = "snapshot 0 s " + app.dir.File("s.jpg");
        // Cases share the file name, so a report of an earlier snapshot may already be there.
        // Waiting for one more than before makes sure that this one is meant.
        const int before = app.Count(taken);
        AskForSnapshot();
        // The fake decodes nothing, so the picture the snapshot waits for is handed in on the
        // channel of the latest play.
        engine->onPicture(engine->LastPlay().channel, test::MakePicture(16, 16, test::kRed));
        EXPECT_TRUE(app.WaitFor(taken, before + 1));
    }
    std::string Received() {
        // An empty job that is waited for: whatever was queued on the main task thread before it
        // has run by then.
        AV::RunOnMainTaskAndWait([] {});
        const size_t channel = size_t(engine->LastPlay().channel);
        // What isn't received is left out, and the layer comes last: "pictures 1" means pictures
        // without sound on layer 1, "-1" neither of the two on the automatic layer.
        return std::string(engine->receivesSound[channel] ? "sound " : "") +
               (engine->receivesPictures[channel] ? "pictures " : "") +
               std::to_string(engine->layers[channel]);
    }

    test::Application app;
    test::FakeEngine* engine = nullptr;
};

TEST_F(PlayRoom, WhatTheApplicationSwitchesStaysSo) {
    const auto sound = [](bool on) { ActivateAudioPlayStream("s", on); };
    const auto pictures = [](bool on, AV::VideoStreamLayer layer = AV::kVideoLayerAuto) {
        ActivateVideoPlayStream("s", on, layer);
    };
    const struct {
        const char* what;
        std::function<void()> course;
        const char* received;
    } cases[] = {
        {"a record gets what it needs", [&] { Record(kMuxerAudio); }, "sound -1"},
        {"a snapshot of a record without sound",
         [&] {
             Record(kMuxerBoth);
             sound(false);
             TakeSnapshot();
         },
         "pictures -1"},
        {"one that would bring pictures back into a record",
         [&] {
             Record(kMuxerBoth);
             pictures(false);
             // The snapshot stays without its picture here, so the state is read while it still
             // waits. The record keeps the pictures off even then.
             AskForSnapshot();
         },
         "sound -1"},
        {"one that brings them to nobody else",
         [&] {
             pictures(false);
             // Without a record the waiting snapshot may turn the pictures on, although the
             // application has switched them off.
             AskForSnapshot();
         },
         "sound pictures -1"},
        {"the same afterwards",
         [&] {
             pictures(false);
             // Once the snapshot has its picture, the application's own choice holds again.
             TakeSnapshot();
         },
         "sound -1"},
        {"a recorded stream that leaves the mix",
         [&] {
             Mix(true);
             Record(kMuxerBoth);
             sound(false);
             pictures(false);
             // The record still uses the stream, and leaving the mix must not undo what was
             // switched off for it.
             Mix(false);
         },
         "-1"},
        {"a record that begins later",
         [&] {
             sound(false);
             pictures(false, AV::kVideoLayerExtended);
             // The switches came first, so the record turns both back on and returns the layer
             // from extended to automatic.
             Record(kMuxerBoth);
         },
         "sound pictures -1"},
        {"a mix that begins later",
         [&] {
             sound(false);
             pictures(false, AV::kVideoLayerExtended);
             Mix(true);
         },
         "sound pictures -1"},
        {"a record that begins beside the mix",
         [&] {
             // Here the stream is in use before it is switched, so the record that joins later
             // finds the choice already made and leaves it, the layer included.
             Mix(true);
             sound(false);
             pictures(true, AV::kVideoLayerExtended);
             Record(kMuxerBoth);
         },
         "pictures 1"},
        {"switched on again",
         [&] {
             Record(kMuxerBoth);
             sound(false);
             sound(true);
             TakeSnapshot();
         },
         "sound pictures -1"},
        {"the next play",
         [&] {
             sound(false);
             pictures(false);
             // The switches belong to one play and are forgotten with it.
             StopPlayingStream("s");
             Play();
         },
         "sound pictures -1"},
    };
    for (const auto& c : cases) {
        Play();
        c.course();
        EXPECT_EQ(Received(), c.received) << c.what;
        // A course may leave an input of the mix, a record or a waiting snapshot behind, so both
        // are undone before the next case plays the stream again.
        Mix(false);
        StopPlayingStream("s");
    }
}

// Each time on another channel.
TEST_F(PlayRoom, ASmallPictureThatComesAndGoesStaysOnTheBigOne) {
    const std::vector<std::string> urls = {"rtmp://127.0.0.1:1/live/s"};
    app.service.live.SetStreams(
        {{.alias = "s", .rtmpUrls = urls}, {.alias = "t", .rtmpUrls = urls}});
    VumoStreamConfig inputs[2];
    strcpy(inputs[0].streamID, "s");
    strcpy(inputs[1].streamID, "t");
    inputs[0].right = inputs[0].bottom = 200;
    inputs[1].right = inputs[1].bottom = 100;
    // One round more than there can be records, so that the stream that comes and goes gets past
    // the last channel and round to a used one.
    for (int i = 0; i <= GetMaxRecordCount(); ++i) {
        UpdateInputStreamConfig(inputs, 1);
        // The second input joins here and is dropped by the shorter list of the next round.
        UpdateInputStreamConfig(inputs, 2);
        AV::RunOnMainTaskAndWait([] {});
        const auto layout = engine->Layout().Current();
        // The last in the order lies on top. It has to be the small picture, whose right edge is
        // 100 and not 200.
        EXPECT_EQ(layout->inputs[size_t(layout->order.back())].rect.right, 100) << i;
    }
}

}  // namespace
