/*
 * Records six seconds of a tone whose sender changes between AAC and HE-AAC halfway, in either
 * direction, and checks that one file in the first codec comes out. Every second is made by an
 * encoder of its own and goes straight into the record's audio input. The tone and the timestamps
 * run on from one second to the next, so the change of codec is the only break.
 */
#include "engine/control/play_record.h"

#include <gtest/gtest.h>

#include "engine/audio/tone.h"
#include "support/decode_errors.h"
#include "support/media_content.h"
#include "support/temp_folder.h"

namespace AVE {
namespace {

constexpr int kRate = 44100;
constexpr int kTone = 1000;

// A second of it, from second `at` on, as a sender with this encoder gives it.
void SendTone(int encoderId, int at, const ModulePin& pin) {
    const auto encoder = CAudioEncoder::Create(encoderId);
    encoder->output = pin;
    ASSERT_TRUE(encoder->Init(kRate, 2, 64000));
    auto pcm = test::Tone(kTone, 8000, kRate, 2, int64_t{at} * kRate, kRate);
    MediaFrame frame;
    // Times count 100 ns, so 10000000 is one second. The stream begins at second 100, not at 0.
    frame.dts = frame.pts = (at + 100) * int64_t{10000000};
    frame.planes[0] = {reinterpret_cast<uint8_t*>(pcm.data()), int(pcm.size() * 2), 0};
    encoder->Encode(frame, false);
}

// The record goes on in the codec that it began with, in one file.
TEST(PlayRecord, ASenderMayChangeBetweenAacAndHeAac) {
#ifndef TIVORA_HE_AAC
    GTEST_SKIP() << "built without an encoder for HE-AAC";
#endif
    const test::TempFolder folder;
    CEngineReceivers receivers;
    CEngineContext context;
    for (const std::string name : {"he.mp4", "lc.mp4", "he.flv"}) {
        SCOPED_TRACE(name);
        const bool beginsHe = name.starts_with("he");
        CPlayRecord play(0, receivers, CPlayRecord::Notices::Mine, [] {});
        CModuleGraph graph(context);
        play.AddTo(graph);
        graph.Start();
        const std::string path = folder.Path() + "/" + name;
        const MuxType type = name.ends_with("mp4") ? MuxType::Mp4 : MuxType::Flv;
        ASSERT_EQ(play.Target().Start({.path = path, .streams = kStreamAudio, .type = type}), 0);
        const ModulePin audio = play.Parser().GetInputPin(CPlayRecord::kAudioInput);
        // A file that begins with "he" gets HE-AAC in seconds 0 to 2 and AAC in 3 to 5; "lc" gets
        // the reverse.
        for (int second = 0; second < 6; ++second)
            SendTone(beginsHe == (second < 3) ? CAudioEncoder::kHeAac : CAudioEncoder::kAac, second,
                     audio);
        play.Target().Stop();
        graph.Stop();

        // A second file begun at the change would be counted here. This relies on the removal at
        // the end of each round.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 1);
        EXPECT_EQ(test::DecodeErrors(path), "");
        const auto profile = test::OutputOf(
            "ffprobe -v error -show_entries stream=profile -of csv=p=0 '" + path + "'");
        EXPECT_EQ(std::string(profile.begin(), profile.end()), beginsHe ? "HE-AAC\n" : "LC\n");
        const auto pcm = test::SoundOf(path);
        EXPECT_NEAR(double(pcm.size()) / 8000, 6, 0.2);
        // Second 1 lies before the change and second 4 after it. Half a second of each, 4000
        // samples at 8000 Hz, must hold the tone.
        for (const int at : {1, 4})
            EXPECT_GT(
                test::ToneLevel(std::span(pcm).subspan(size_t(at) * 8000, 4000), kTone, 8000, 1),
                5000);
        std::filesystem::remove(path);
    }
}

}  // namespace
}  // namespace AVE
