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

int CountFrames(const std::string& file, bool video) {
    const auto packets = test::ProbePackets(file);
    return int(std::ranges::count(packets, video, &test::Packet::video));
}

TEST_F(EngineTest, RecordsTheOwnTransportFrameByFrame) {
    auto& layout = m_engine->Layout();
    layout.LockMix();
    layout.SetCanvasSize(320, 180);
    layout.SetLayout(0, 0, {0, 0, 180, 320}, 0);
    layout.UnlockMix();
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
          .network = standin::BadNetwork(0.1, 0.05, 50, 7)}},
        {"mixed.mp4", "libx264", {}, true},
        {"vp8.mp4", "libvpx", {}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::MediaServer files;  // only encodes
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
        EXPECT_EQ(m_engine->StartRecord(channel, {.path = path}), 0);
        EXPECT_EQ(m_engine->StartPlay(server.Url("s").c_str(), 0, nullptr, 0, "s"), 0);
        // The last frames are held back until the record stops, the more the worse the network is.
        EXPECT_TRUE(WaitForRecordedTime(channel, c.mixes ? 1900 : 1000));
        while (server.Finished() == 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        if (!c.mixes) WaitForQuietRecord(channel);
        EXPECT_EQ(m_engine->StopRecord(channel), 0);
        PlayOutStatus status;
        EXPECT_EQ(m_engine->GetPlayOutStatus(0, &status), 0);
        EXPECT_EQ(status.width, 320);
        EXPECT_EQ(m_engine->ActivateVideoPlayStream(0, false, -1), 0);
        EXPECT_EQ(m_engine->GetPlayOutStatus(0, &status), 0);
        EXPECT_EQ(status.width, 0) << "no picture is received";
        EXPECT_EQ(m_engine->Stop(), 0);
        EXPECT_EQ(test::DecodeErrors(path), "");
        if (!c.mixes) {
            EXPECT_EQ(CountFrames(path, true), CountFrames(clip, true));
            continue;
        }
        EXPECT_EQ(test::ColorAt(path, 1.5, 10, 100), "red");
        EXPECT_GT(std::ranges::max(test::SoundOf(path, 1, 0.5)), 2000);
    }
}

}  // namespace
}  // namespace AVE
