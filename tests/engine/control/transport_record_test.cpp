// Streams of the own transport on their way into files.
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "engine/control/engine_fixture.h"
#include "service/media/transport_server.h"
#include "support/decode_errors.h"
#include "support/media_content.h"
#include "support/media_server.h"

namespace AVE {
namespace {

using standin::TransportServer;

// Takes each packet of the file for one frame.
int CountFrames(const std::string& file, bool video) {
    const auto packets = test::ProbePackets(file);
    return int(std::ranges::count(packets, video, &test::Packet::video));
}

TEST_F(EngineTest, RecordsTheOwnTransportFrameByFrame) {
    auto& layout = m_engine->Layout();
    layout.LockMix();
    layout.SetCanvasSize(320, 180);
    // The rectangle takes 180 before 320, the other way round than the canvas size above.
    layout.SetLayout(0, 0, {0, 0, 180, 320}, 0);
    layout.UnlockMix();
    // Where nothing is mixed, the file must hold as many pictures as the clip. Mixed records are
    // judged by their colour and loudness instead, as their number of frames need not be the
    // clip's.
    const struct {
        const char* name;
        const char* codec;
        TransportServer::Options options;
        bool mixes = false;
    } cases[] = {
        {"good.flv", "libx264", {}},
        {"h265.mp4", "libx265", {}},
        {"bad.mp4",
         "libx264",
         {.packets = {.fecMedia = 10, .fecRepair = 2},
          .network = standin::BadNetwork(0.1, 0.05, 50, 7, 1700ms)}},
        {"mixed.mp4", "libx264", {}, true},
        {"vp8.mp4", "libvpx", {}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::MediaServer files;  // only encodes
        // Opus has no 44100 Hz mode, so the VP8 clip gets 48000 Hz, and a Matroska file to hold
        // both codecs.
        const bool isVp8 = std::string(c.codec) == "libvpx";
        const auto clip = files.MakeClip(isVp8 ? "clip.mkv" : "clip.mp4",
                                         {.seconds = 2,
                                          .sampleRate = isVp8 ? 48000 : 44100,
                                          .videoCodec = c.codec,
                                          .audioCodec = isVp8 ? "libopus" : "aac"});
        TransportServer server;
        ASSERT_TRUE(server.Start(standin::ReadClip(clip), c.options));
        const auto path = files.Dir().File(c.name);
        ASSERT_EQ(m_engine->Start(c.mixes ? EngineMode::MixAndRecord : EngineMode::RecordOnly), 0);
        const int channel = c.mixes ? kMixedChannel : 0;
        // The record starts before the play, so that it can't miss the first frames.
        EXPECT_EQ(m_engine->StartRecord(channel, {.path = path}), 0);
        EXPECT_EQ(m_engine->StartPlay(server.Url("s").c_str(), 0, nullptr, 0, "s"), 0);
        // The last frames are held back until the record stops, the more the worse the network is.
        EXPECT_TRUE(WaitForRecordedTime(channel, c.mixes ? 1900 : 1000));
        while (server.Finished() == 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        // Finished speaks only for the server. Frames still under way must reach the file before
        // the record stops, or the count below would fall short.
        if (!c.mixes) WaitForQuietRecord(channel);
        EXPECT_EQ(m_engine->StopRecord(channel), 0);
        PlayOutStatus status;
        EXPECT_EQ(m_engine->GetPlayOutStatus(0, &status), 0);
        EXPECT_EQ(status.width, 320);
        // The status has shown a width of 320 by now; after the picture is switched off the same
        // call must bring it back to 0.
        EXPECT_EQ(m_engine->ActivateVideoPlayStream(0, false, -1), 0);
        EXPECT_EQ(m_engine->GetPlayOutStatus(0, &status), 0);
        EXPECT_EQ(status.width, 0) << "no picture is received";
        // Each round leaves the engine stopped, since the next one starts it again, maybe in
        // another mode.
        EXPECT_EQ(StopEngine(), 0);
        EXPECT_EQ(test::DecodeErrors(path), "");
        if (!c.mixes) {
            // Equal and not just enough: on the bad network too no picture may be missing or
            // doubled.
            EXPECT_EQ(CountFrames(path, true), CountFrames(clip, true));
            continue;
        }
        EXPECT_EQ(test::ColorAt(path, 1.5, 10, 100), "red");
        EXPECT_GT(std::ranges::max(test::SoundOf(path, 1, 0.5)), 2000);
    }
}

// The tone's length, whatever silence lies between.
double SecondsOfTone(const std::string& file) {
    constexpr size_t kWindow = 400;  // 50 ms
    const auto samples = test::SoundOf(file);
    int loud = 0;
    // The windows don't overlap, and a rest shorter than one is left out: 1000 samples give
    // windows at 0 and 400. One sample above 1000 makes a window loud.
    for (size_t i = 0; i + kWindow <= samples.size(); i += kWindow)
        loud += *std::max_element(&samples[i], &samples[i] + kWindow) > 1000;
    // 100 loud windows make 5 seconds.
    return loud * 0.05;
}

// The publisher is away while the server keeps the connection. Silence stands in, which must not
// cost what follows.
TEST_F(EngineTest, NothingIsLostAfterALongPauseOfTheOwnTransport) {
    test::MediaServer files;  // only encodes
    const auto clip = standin::ReadClip(files.MakeClip("clip.mp4", {.seconds = 5}));
    // About 1.5 s play before the pause and 4.5 s after it. A live server skips the pause, which
    // leaves 6 s of tone, more than 5. The other one sends the 21 s of the pause later, which
    // makes 27 s, more than 26.
    const struct {
        const char* what;
        std::string path;
        TransportServer::Options options;
        double leastSeconds;
    } cases[] = {
        {"goes on in time",
         files.Dir().File("skipped.flv"),
         {.isEndless = true, .isLive = true},
         5},
        {"sends what it held back", files.Dir().File("late.flv"), {.isEndless = true}, 26},
    };
    TransportServer servers[2];
    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    // The index stands for the case, its server and its channel at once.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(servers[i].Start(clip, cases[i].options));
        EXPECT_EQ(m_engine->StartRecord(i, {.path = cases[i].path}), 0);
        EXPECT_EQ(m_engine->StartPlay(servers[i].Url("s").c_str(), i, nullptr, 0, "s"), 0);
    }
    // Only channel 0 is watched; the other play was started right after it.
    EXPECT_TRUE(WaitForRecordedTime(0, 1500));
    for (auto& server : servers) server.SetPaused(true);
    std::this_thread::sleep_for(21s);  // silence comes after 20 s at the latest
    for (auto& server : servers) server.SetPaused(false);
    std::this_thread::sleep_for(4500ms);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(m_engine->StopRecord(i), 0);
        EXPECT_GT(SecondsOfTone(cases[i].path), cases[i].leastSeconds) << cases[i].what;
        // At 25 pictures a second this asks for more than 125 and 650 pictures.
        EXPECT_GT(CountFrames(cases[i].path, true), 25 * cases[i].leastSeconds) << cases[i].what;
        EXPECT_EQ(test::DecodeErrors(cases[i].path), "") << cases[i].what;
    }
}

}  // namespace
}  // namespace AVE
