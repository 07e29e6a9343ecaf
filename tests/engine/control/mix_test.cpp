// The mixed record of real streams.
#include <gtest/gtest.h>

#include <fstream>
#include <optional>

#include "engine/control/engine_fixture.h"
#include "support/decode_errors.h"
#include "support/media_server.h"
#include "support/shortages.h"

namespace AVE {
namespace {

// The mean colour of 40 x 200 pixels in the middle of the file: "red", or its three bytes.
std::string ColorAt(const std::string& file, int x, int y) {
    // x and y give the crop's top left corner in pixels. Area scaling averages the crop down to 2
    // x 2, and -frames:v 1 ends the output after one picture, of which the first three bytes are
    // read below.
    const std::string command = "ffmpeg -v error -ss 1.5 -i " + file +
                                " -vf crop=40:200:" + std::to_string(x) + ":" + std::to_string(y) +
                                ",scale=2:2:flags=area -frames:v 1 -pix_fmt rgb24 -f rawvideo -";
    FILE* pipe = popen(command.c_str(), "r");
    uint8_t rgb[3] = {};
    // A pipe that fails to open or gives fewer than three bytes leaves isRead false. The result is
    // then the text of rgb, which began as zeros, so a check for "red" fails instead of passing on
    // a file that could not be read.
    const bool isRead = pipe && fread(rgb, 1, 3, pipe) == 3;
    if (pipe) pclose(pipe);
    // The limits are wide because the colour has been through a lossy encoder. A mean of 200, 60,
    // 70 counts as red, while 170, 60, 70 comes back as "170 60 70" and shows up in the failure
    // message.
    if (isRead && rgb[0] > 180 && rgb[1] < 80 && rgb[2] < 80) return "red";
    return std::to_string(rgb[0]) + " " + std::to_string(rgb[1]) + " " + std::to_string(rgb[2]);
}

// Four inputs that differ in size, frame rate, sample rate or sound codec fill the four quarters
// of one canvas. The mix and the first input are recorded side by side, then the files are probed
// for decode errors, for the place of the pictures and for the names in the level log.
TEST_F(EngineTest, MixesStreamsOfEveryKindIntoOneFile) {
    test::MediaServer server;
    ASSERT_TRUE(server.Start());
    struct Input {
        const char* name;
        test::ClipOptions clip;
        // The order is top, left, bottom, right: {0, 640, 360, 1280} is the upper right quarter of
        // the 1280 x 720 canvas.
        LayoutRect rect;
    };
    const Input inputs[] = {
        {"a", {.seconds = 8, .width = 640, .height = 360}, {0, 0, 360, 640}},
        {"b",
         {.seconds = 8, .width = 320, .height = 240, .fps = 15, .sampleRate = 22050},
         {0, 640, 360, 1280}},
        {"c",
         {.seconds = 8, .width = 360, .height = 640, .fps = 50, .sampleRate = 48000},
         {360, 0, 720, 640}},
        {"d", {.seconds = 8, .fps = 30, .audioCodec = "libmp3lame"}, {360, 640, 720, 1280}},
    };
    auto& layout = m_engine->Layout();
    m_engine->SetVideoFps(25);
    m_engine->SetVideoBitrate(2000000);
    layout.LockMix();
    layout.SetCanvasSize(1280, 720);
    layout.SetCanvasColor(0, 0, 128);
    // The index is the channel that StartPlay gets below, so the two loops must walk the inputs in
    // the same order. The last argument alternates, which puts both of its values to use in one
    // picture.
    for (int i = 0; i < 4; ++i) layout.SetLayout(i, 0, inputs[i].rect, i % 2);
    layout.UnlockMix();

    ASSERT_EQ(m_engine->Start(EngineMode::MixAndSingle), 0);
    std::vector<test::ChildProcess> feeds;
    // Each clip is encoded and its play opened before anything is published. Encoding time thus
    // cannot push the feeds apart, and the players are already waiting when their streams begin.
    for (int i = 0; const auto& input : inputs) {
        const auto clip = server.MakeClip(std::string(input.name) + ".flv", input.clip);
        ASSERT_FALSE(clip.empty());
        EXPECT_EQ(
            m_engine->StartPlay(server.RtmpUrl(input.name).c_str(), i++, nullptr, 0, input.name),
            0);
    }
    for (const auto& input : inputs)
        feeds.push_back(server.Publish(server.Dir().File("www/" + std::string(input.name) + ".flv"),
                                       input.name));
    // Four sizes for four inputs: what follows needs pictures from all of them, channel 0 above
    // all, since it is switched off and on next.
    ASSERT_TRUE(m_receiver.WaitFor([&] { return m_receiver.sizes.size() == 4; }));
    // Pictures that were switched off come back.
    for (const bool on : {false, true}) {
        EXPECT_EQ(m_engine->ActivateVideoPlayStream(0, on, -1), 0);
        // The width starts on the wrong side of what is awaited, 1 when switching off and 0 when
        // switching on, so the loop below asks the engine at least once.
        PlayOutStatus status{.width = !on};
        // Switching takes effect after a while, so the status is polled for up to 300 x 10 ms, 3
        // seconds. On the way back the width has to be the clip's own 640.
        for (int i = 0; i < 300 && (status.width > 0) != on; ++i) {
            std::this_thread::sleep_for(10ms);
            m_engine->GetPlayOutStatus(0, &status);
        }
        EXPECT_EQ(status.width, on ? 640 : 0);
    }
    const auto path = server.Dir().File("mix.mp4"), single = server.Dir().File("single.flv");
    // The two extra outputs are read back below as mix.mp3 and mix.sw, named after the record's
    // path with another extension.
    EXPECT_EQ(m_engine->StartRecord(kMixedChannel,
                                    {.path = path, .attachMp3 = true, .soundLevels = true}),
              0);
    EXPECT_EQ(m_engine->StartRecord(0, {.path = single}), 0);
    // ColorAt looks at second 1.5, so the mixed record has to be clearly longer than that.
    EXPECT_TRUE(WaitForRecordedTime(kMixedChannel, 3000));
    EXPECT_TRUE(WaitForRecordedTime(0, 2000));
    EXPECT_EQ(m_engine->StopRecord(kMixedChannel), 0);
    // The record of channel 0 has not been stopped by hand. It ends with the engine, and must
    // report the same clean end as the one that was stopped.
    EXPECT_EQ(StopEngine(), 0);

    for (const auto& file : {path, single}) {
        // A vector of one zero demands both that the record ended with reason 0 and that it was
        // reported exactly once.
        EXPECT_EQ(m_receiver.records[file].ends, std::vector{0});
        EXPECT_EQ(test::DecodeErrors(file), "");
    }
    EXPECT_EQ(test::DecodeErrors(server.Dir().File("mix.mp3")), "");
    // Each input's picture is there: its red column stands where the layout has it.
    for (const auto& [x, y] : {std::pair(20, 120), {740, 120}, {20, 480}, {660, 480}})
        EXPECT_EQ(ColorAt(path, x, y), "red") << x << ", " << y;
    std::ifstream levels(server.Dir().File("mix.sw"));
    std::string line;
    // The first line alone has to name all four inputs, by the names passed to StartPlay. A
    // missing file leaves the line empty, which fails every search below.
    std::getline(levels, line);
    for (const auto& input : inputs)
        EXPECT_NE(line.find("{\"stream_id\":\"" + std::string(input.name) + "\", \"volume\":"),
                  std::string::npos)
            << line;
}

// Players stumble over a file whose pictures come late.
TEST_F(EngineTest, MixWithoutInputsShowsItsBackgroundFromTheBeginning) {
    const test::TempDir dir;
    const auto path = dir.File("mix.mp4");
    auto& layout = m_engine->Layout();
    layout.LockMix();
    layout.SetCanvasSize(640, 360);
    // Nothing is played in this test, so this red can come from the canvas alone.
    layout.SetCanvasColor(255, 0, 0);
    layout.UnlockMix();
    ASSERT_EQ(m_engine->Start(EngineMode::MixAndRecord), 0);
    EXPECT_EQ(m_engine->StartRecord(kMixedChannel, {.path = path}), 0);
    // Two seconds are needed because ColorAt seeks to 1.5.
    EXPECT_TRUE(WaitForRecordedTime(kMixedChannel, 2000));
    EXPECT_EQ(m_engine->StopRecord(kMixedChannel), 0);
    const auto packets = test::ProbePackets(path);
    const auto first = std::ranges::find(packets, true, &test::Packet::video);
    // This has to stop the test, as the next line reads through the iterator.
    ASSERT_NE(first, packets.end());
    EXPECT_LT(first->ptsMs, 150);
    EXPECT_EQ(ColorAt(path, 100, 100), "red");
}

// The separate sound's codec decides, whatever the path's extension says.
TEST_F(EngineTest, MixedSoundFitsItsFile) {
    const test::TempDir dir;
    ASSERT_EQ(m_engine->Start(EngineMode::MixAndRecord), 0);
    // Extension and codec are crossed on purpose: an .aac path gets MP3 and an .mp3 path gets AAC.
    // A choice made by extension would be wrong in both rounds.
    for (const auto& [name, separate] :
         {std::pair("a.aac", SeparateAudio::Mp3), std::pair("b.mp3", SeparateAudio::Aac)}) {
        const auto path = dir.File(name);
        m_engine->StartRecord(kMixedChannel, {.path = path, .separateAudio = separate});
        EXPECT_TRUE(WaitForRecordedTime(kMixedChannel, 200, 3s)) << name;
        m_engine->StopRecord(kMixedChannel);
        EXPECT_EQ(m_receiver.records[path].ends, std::vector{0}) << name;
    }
    // An mp4 could hold pictures, but with streams limited to sound the mix must leave them out.
    const auto sound = dir.File("sound.mp4");
    m_engine->StartRecord(kMixedChannel, {.path = sound, .streams = kStreamAudio});
    EXPECT_TRUE(WaitForRecordedTime(kMixedChannel, 200, 3s));
    m_engine->StopRecord(kMixedChannel);
    EXPECT_TRUE(std::ranges::none_of(test::ProbePackets(sound),
                                     [](const auto& packet) { return packet.video; }));
}

// The application's own pictures and sound, recorded singly and as an input of the mix.
TEST_F(EngineTest, RecordsAndMixesWhatTheApplicationFeeds) {
    const test::TempDir dir;
    const auto mixed = dir.File("mix.mp4"), single = dir.File("single.mp4");
    constexpr int kChannel = 12;  // behind the play channels
    auto& layout = m_engine->Layout();
    layout.LockMix();
    layout.SetCanvasSize(640, 360);
    // Top 0, left 320, bottom 360, right 640: the right half of the canvas. Hence the probes at
    // the end, with 400 inside the picture and 200 beside it.
    layout.SetLayout(kChannel, 0, {0, 320, 360, 640}, 0);
    layout.UnlockMix();
    ASSERT_EQ(m_engine->Start(EngineMode::MixAndSingle), 0);
    // The source exists only while the channel plays a vext URL, so it is fetched after StartPlay
    // and checked for null.
    EXPECT_EQ(m_engine->GetExternalDataSource(kChannel), nullptr);
    ASSERT_EQ(m_engine->StartPlay("vext://0", kChannel, nullptr, 0, "own"), 0);
    const auto source = m_engine->GetExternalDataSource(kChannel);
    ASSERT_NE(source, nullptr);
    EXPECT_EQ(m_engine->StartRecord(kMixedChannel, {.path = mixed}), 0);
    EXPECT_EQ(m_engine->StartRecord(kChannel, {.path = single}), 0);

    const std::vector<uint8_t> y(320 * 240, 81), u(160 * 120, 90), v(160 * 120, 240);  // red
    // 48000 / 25 = 1920 samples are 40 ms, as long as one picture and as the sleep in the loop.
    std::vector<int16_t> pcm(48000 / 25);
    // The sign changes every 24 samples, a period of 48, which makes a square wave of 1000 Hz.
    for (size_t i = 0; i < pcm.size(); ++i) pcm[i] = i / 24 % 2 ? 8000 : -8000;
    // 75 rounds of 40 ms are 3 seconds. The pause lasts from round 25 to round 50, which is 1
    // second, and feeding goes on meanwhile.
    for (int i = 0; i < 75; ++i) {
        // A second of the mix is left out.
        if (i == 25) {
            EXPECT_EQ(m_engine->PauseRecord(), 0);
        }
        if (i == 50) {
            EXPECT_EQ(m_engine->ResumeRecord(), 0);
        }
        // The last two arguments are the time as a fraction of a second: picture 50 of 25 a second
        // stands at 2 s.
        source->PushVideoFrame({{y.data(), u.data(), v.data()}}, 0, 320, 240, {{320, 160, 160}}, 1,
                               i, 25);
        source->PushAudioFrame(
            {int32_t(pcm.size()), 1, 48000, int32_t(pcm.size() * 2), pcm.data()});
        std::this_thread::sleep_for(40ms);
    }
    EXPECT_EQ(m_engine->StopRecord(kMixedChannel), 0);
    EXPECT_EQ(m_engine->StopRecord(kChannel), 0);
    EXPECT_EQ(StopEngine(), 0);
    for (const auto& file : {mixed, single}) {
        EXPECT_EQ(m_receiver.records[file].ends, std::vector{0});
        EXPECT_EQ(test::DecodeErrors(file), "");
    }
    // The time of the last packet stands for the length, so the file must have at least one.
    const auto lengthMs = [](const std::string& file) {
        return test::ProbePackets(file).back().ptsMs;
    };
    // The pause cuts the mix and not the single record. They should differ by about 1000 ms, and
    // 600 leaves room for a slow machine.
    EXPECT_GT(lengthMs(single) - lengthMs(mixed), 600);
    EXPECT_EQ(ColorAt(single, 100, 100), "red");
    EXPECT_EQ(ColorAt(mixed, 400, 100), "red");
    EXPECT_NE(ColorAt(mixed, 200, 100), "red");
}

// The application ends its stream and begins it anew while the record goes on.
TEST_F(EngineTest, AFeedThatBeginsAnewKeepsPicturesAndSoundTogether) {
    const test::TempDir dir;
    const auto path = dir.File("a.mkv");
    constexpr int kChannel = 12;
    ASSERT_EQ(m_engine->Start(EngineMode::RecordOnly), 0);
    // The record starts before there is a play on its channel and stays open across both of them.
    EXPECT_EQ(m_engine->StartRecord(kChannel, {.path = path}), 0);
    const std::vector<uint8_t> y(320 * 240, 81), u(160 * 120, 90), v(160 * 120, 240);
    std::vector<int16_t> pcm(48000 / 25);
    for (const bool again : {false, true}) {
        if (again) std::this_thread::sleep_for(1500ms);
        ASSERT_EQ(m_engine->StartPlay("vext://0", kChannel, nullptr, 0, "own"), 0);
        const auto source = m_engine->GetExternalDataSource(kChannel);
        ASSERT_NE(source, nullptr);
        // Taken anew in each round, so the second feed's times start from 0 again, although the
        // record is already past 2 seconds.
        const auto begin = std::chrono::steady_clock::now();
        for (int i = 0; i < 20; ++i) {
            const auto time = (std::chrono::steady_clock::now() - begin) / 1ms;
            source->PushVideoFrame({{y.data(), u.data(), v.data()}}, 0, 320, 240, {{320, 160, 160}},
                                   1, time, 1000);
            source->PushAudioFrame(
                {int32_t(pcm.size()), 1, 48000, int32_t(pcm.size() * 2), pcm.data()});
            std::this_thread::sleep_for(40ms);
        }
        EXPECT_EQ(m_engine->StopPlay(kChannel), 0);
    }
    EXPECT_EQ(m_engine->StopRecord(kChannel), 0);
    EXPECT_EQ(StopEngine(), 0);
    int64_t endMs[2] = {};
    // Index 0 collects sound and index 1 pictures. Later packets overwrite earlier ones, which
    // leaves the end of each kind.
    for (const auto& packet : test::ProbePackets(path)) endMs[packet.video] = packet.ptsMs;
    // If one kind kept the pause and the other lost it, the ends would lie about 1500 apart, more
    // than twice the tolerance.
    EXPECT_NEAR(double(endMs[0]), double(endMs[1]), 700) << "the pause took 1500";
    // 20 rounds of 40 ms, the pause and 20 more rounds make 800 + 1500 + 800 = 3100 ms, so the
    // pause has to be in the file.
    EXPECT_GT(endMs[1], 2800);
}

// Each round starts the engine under one shortage, first of threads and then of descriptors, and
// expects both Start and the record to fail. With the shortage lifted, the same engine object must
// start and record as usual.
TEST_F(EngineTest, AMixThatGetsNoClockEndsAtOnceAndTheNextOneRecords) {
    const test::TempDir dir;
    const std::string refused = dir.File("refused.flv"), good = dir.File("good.flv");
    for (const bool lacksThreads : {true, false}) {
        // Optionals let a shortage begin here and end in the middle of the round, before the
        // second Start.
        std::optional<NoThreads> threads;
        std::optional<NoDescriptors> descriptors;
        lacksThreads ? void(threads.emplace()) : void(descriptors.emplace());
        EXPECT_NE(m_engine->Start(EngineMode::MixAndRecord), 0);
        EXPECT_NE(m_engine->StartRecord(kMixedChannel, {.path = refused}), 0);
        // The engine did not start, yet the record must still report its end, once and with reason
        // 9. The exchange empties the list, so the next round sees its own ends alone.
        EXPECT_EQ(std::exchange(m_receiver.records[refused].ends, {}), std::vector{9});

        threads.reset();
        descriptors.reset();
        ASSERT_EQ(m_engine->Start(EngineMode::MixAndRecord), 0);
        m_engine->StartRecord(kMixedChannel, {.path = good});
        EXPECT_TRUE(WaitForRecordedTime(kMixedChannel, 500));
        // No StopRecord comes first: stopping the engine has to finish the file by itself.
        m_engine->Stop();
        EXPECT_EQ(std::exchange(m_receiver.records[good].ends, {}), std::vector{0});
    }
}

}  // namespace
}  // namespace AVE
