// Mixed records, application-fed streams and snapshots from end to end: the stand-in's room, a real
// media server, the exported functions, and what a player finds in the files.

#include <fstream>
#include <set>

#include "engine/audio/tone.h"
#include "facade/application.h"
#include "support/decode_errors.h"
#include "support/media_content.h"

using namespace VUMO::TIVORA;
using namespace std::chrono_literals;

namespace {

constexpr char kFont[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

// Hears of each kind of decoded media once.
class Viewer : public test::Application {
public:
    // Ends the SDK while m_heard and the overrides still exist; in the base's destructor it would
    // be too late.
    ~Viewer() { End(); }

private:
    void OnPlayVideoData(uint8_t** planes, int*, const char* stream, int width, int height,
                         int* strides, int) override {
        if (planes[0] && planes[2] && strides[0] >= width)
            AddOnce("picture", stream, width, height);
    }
    void OnPlayAudioData(const char* stream, AVE::ChannelAudioFrame frame) override {
        // 20 ms of 16-bit sound: at 16000 Hz and one channel 320 samples, 640 bytes.
        if (frame.data && frame.length == frame.sampleRate / 50 * frame.channels * 2)
            AddOnce("sound", stream, frame.sampleRate, frame.channels);
    }
    void AddOnce(const std::string& word, const char* stream, int a, int b) {
        {
            // The lock is given back before Add, which runs the test's action. The key holds the
            // width or rate but not the last number, so a change of height or channels alone adds
            // no line.
            std::lock_guard lock(m_mutex);
            if (!m_heard.insert(word + stream + std::to_string(a)).second) return;
        }
        Add(word, stream, a, b);
    }
    std::mutex m_mutex;
    std::set<std::string> m_heard;
};

// One half of a canvas of 640 x 360, and a record with such a canvas.
VumoStreamConfig Input(const std::string& stream, int left, const char* label = nullptr) {
    VumoStreamConfig input;
    snprintf(input.streamID, sizeof input.streamID, "%s", stream.c_str());
    input.left = left;
    input.right = left + 320;
    input.bottom = 360;
    input.label = label;
    input.labelLeft = input.labelTop = 0;
    input.labelWidth = 100;
    input.labelHeight = 40;
    input.labelBackground = 0xFFFFFFFF;
    return input;
}
// Of the caller's configuration the timecode and the watermark survive, while the fields set here
// are overwritten. attachMp3 and soundLevels make the .mp3 and .sw files beside the record.
// config.inputs points into the parameter, which is gone when this returns.
bool StartMix(const std::string& path, std::vector<VumoStreamConfig> inputs,
              VumoMixStreamRecordConfig config = {}) {
    snprintf(config.outputPath, sizeof config.outputPath, "%s", path.c_str());
    config.attachMp3 = config.soundLevels = true;
    config.fps = 15;
    config.videoBitrate = 800000;
    config.width = 640;
    config.height = 360;
    config.audioBitrate = 96000;
    config.inputs = inputs.data();
    config.inputCount = int(inputs.size());
    return StartRecordMixStream(&config);
}

// Three streams, each of one colour and one tone.
class MixRoom : public testing::Test {
protected:
    static void SetUpTestSuite() {
        media = new test::MediaServer;
        ASSERT_TRUE(media->Start());
        for (const auto& [stream, hertz] : kTones) {
            const std::string tone = "0.2*sin(2*PI*" + std::to_string(hertz) + "*t)";
            const auto clip = media->MakeClip(
                stream + ".flv",
                {.seconds = 60,
                 .fps = 15,
                 .gop = 15,
                 .extra = {"-vf",
                           "drawbox=c=" + Color(stream) +
                               ":t=fill,scale=out_color_matrix=" + Matrix(stream),
                           "-colorspace", Matrix(stream), "-af", "aeval=" + tone + "|" + tone}});
            ASSERT_FALSE(clip.empty());
        }
    }
    static void TearDownTestSuite() { delete media; }

    void SetUp() override {
        std::vector<standin::LiveStream> streams;
        // "silent" has no tone and so no clip and no feed: the room and the service list it, but
        // nothing is ever published. The snapshot test needs such a stream.
        for (const char* stream : {"red", "green", "blue", "silent"}) {
            streams.push_back({.alias = stream, .rtmpUrls = {media->RtmpUrl(stream)}});
            app.service.room.AddStream("room", {.userId = "u", .streamId = stream});
            if (kTones.count(stream))
                feeds.push_back(media->Publish(
                    media->Dir().File("www/" + std::string(stream) + ".flv"), stream));
        }
        app.service.live.SetStreams(streams);
        SetFontFile(kFont);
    }
    // The mode belongs to the library, not to app, and would carry over into the next test.
    void TearDown() override { EnableSingleAndMixRecordMode(false); }

    // ffmpeg's "green" is half as bright.
    static std::string Color(const std::string& stream) {
        return stream == "green" ? "lime" : stream;
    }
    static std::string Matrix(const std::string& stream) {
        return stream == "green" ? "bt709" : "smpte170m";
    }
    std::string Path(const std::string& name) { return app.dir.File(name); }

    // A null stream asks for the mixed record. No status counts as 0 ms.
    static int RecordedMs(const char* stream) {
        VumoRecordStatus status;
        return GetRecordStatus(stream, status) ? status.timeMs : 0;
    }
    // Seconds in the record by then.
    static double WaitForMore(const char* stream, int ms) {
        // Counts the record's own time, not the clock's, and gives up after about 20 seconds. The
        // result may lie past the wanted time; the tests use it as a position in the finished
        // file.
        const int wanted = RecordedMs(stream) + ms;
        for (int i = 0; i < 2000 && RecordedMs(stream) < wanted; ++i)
            std::this_thread::sleep_for(10ms);
        EXPECT_GE(RecordedMs(stream), wanted);
        return RecordedMs(stream) / 1000.0;
    }
    // The streams that are heard.
    static std::string HeardIn(const std::string& file, double from, double seconds) {
        const auto pcm = test::SoundOf(file, from, seconds);
        std::string heard;
        // The map sorts by name, so with all three tones the result is "blue green red ", each
        // name with a space behind it.
        for (const auto& [stream, hertz] : kTones)
            if (test::ToneLevel(pcm, hertz, 8000, 1) > 400) heard += stream + " ";
        return heard;
    }

    inline static const std::map<std::string, int> kTones{
        {"red", 500}, {"green", 900}, {"blue", 1400}};
    inline static test::MediaServer* media = nullptr;
    Viewer app;
    std::vector<test::ChildProcess> feeds;
};

TEST_F(MixRoom, InputsComeMoveAndGoBesideASingleRecord) {
    EnableSingleAndMixRecordMode(true);
    app.EnterRoom();
    const std::string mix = Path("mix.flv"), single = Path("blue.flv");
    ASSERT_TRUE(StartMix(mix, {Input("red", 0, "red")}));
    ASSERT_TRUE(app.WaitFor("mixed red"));  // the levels tell of every stream that plays
    ASSERT_TRUE(StartRecordSingleStream("blue", single.c_str(), kMuxerBoth, 0, nullptr));
    ASSERT_TRUE(app.WaitFor("begin blue " + single));
    // Each stage lasts until the record has grown by so much, and its end is kept in seconds. The
    // checks afterwards look one second before each end, well inside the stage.
    const double first = WaitForMore(nullptr, 2500);

    // Red moves to the right half and green takes the left. The line names green first although
    // red leads the array.
    VumoStreamConfig both[] = {Input("red", 320), Input("green", 0)};
    EXPECT_TRUE(UpdateInputStreamConfig(both, 2));
    EXPECT_TRUE(app.WaitFor("mixed green+red"));
    const double second = WaitForMore(nullptr, 3000);

    EXPECT_TRUE(PauseRecordMixStream());
    // The record may still grow a little after the pause, but by less than half of the second that
    // passes.
    const int paused = RecordedMs(nullptr);
    std::this_thread::sleep_for(1s);
    EXPECT_LT(RecordedMs(nullptr) - paused, 500);
    EXPECT_TRUE(ResumeRecordMixStream());

    EXPECT_TRUE(UpdateInputStreamConfig(&both[1], 1));
    EXPECT_TRUE(app.WaitFor("mixed green"));
    const double third = WaitForMore(nullptr, 3000);
    EXPECT_TRUE(StopRecordMixStream());
    EXPECT_TRUE(app.WaitFor("end mix " + mix + " 0"));
    EXPECT_TRUE(app.WaitFor("end blue " + single + " 0"));

    EXPECT_EQ(test::DecodeErrors(mix), "");
    // The points are the middles of the halves, 160 and 480 across and 180 down. 90, 10 lies
    // inside the label of 100 x 40, near its right edge, where its background shows.
    EXPECT_EQ(test::ColorAt(mix, first - 1, 160, 180), "red");
    EXPECT_EQ(test::ColorAt(mix, first - 1, 90, 10), "white") << "its label";
    EXPECT_EQ(test::ColorAt(mix, first - 1, 480, 180), "black") << "blue is no input";
    EXPECT_EQ(HeardIn(mix, first - 1, 0.8), "red ");
    EXPECT_EQ(test::ColorAt(mix, second - 1, 480, 180), "red");
    EXPECT_EQ(test::ColorAt(mix, second - 1, 160, 180), "green");
    EXPECT_EQ(HeardIn(mix, second - 1, 0.8), "green red ");
    EXPECT_EQ(test::ColorAt(mix, third - 1, 480, 180), "black") << "red has left";
    EXPECT_EQ(HeardIn(mix, third - 1, 0.8), "green ");

    EXPECT_EQ(HeardIn(Path("mix.mp3"), first - 1, 0.8), "red ");
    std::ifstream levels(Path("mix.sw"));
    std::string line;
    EXPECT_TRUE(std::getline(levels, line) && line.find("\"red\"") != line.npos) << line;

    EXPECT_EQ(test::DecodeErrors(single), "");
    EXPECT_EQ(test::ColorAt(single, 2, 160, 90), "blue");
    EXPECT_EQ(HeardIn(single, 2, 1), "blue ");
}

// The service can't list the streams for a while, and never knows one. Many applications name what
// is missing again inside the callback, and each time takes one of the few requests a minute.
TEST_F(MixRoom, AnInputThatNeverBeganIsToldToBeOutAndComesBackOnRequest) {
    app.EnterRoom();
    app.service.live.SetCode(1);
    VumoStreamConfig inputs[] = {Input("red", 0), Input("green", 320), Input("nobody", 0)};
    app.Inside("mixed", [&] { UpdateInputStreamConfig(inputs, 3); });
    ASSERT_TRUE(StartMix(Path("mix.flv"), {inputs[0], inputs[1], inputs[2]}));
    EXPECT_TRUE(app.WaitFor("mixed "));
    // The action has just asked again. If that were answered at once, the callback and the request
    // would chase each other, so no second line may come within a second.
    EXPECT_FALSE(app.WaitFor("mixed ", 2, 1s));

    app.service.live.SetCode(0);
    EXPECT_TRUE(app.WaitFor("mixed green+red", 1, 30s));
    EXPECT_EQ(app.Count("mixed "), 2);
    // The action refers to the local inputs, and app outlives them because the fixture destroys it
    // after the test body.
    app.Inside("mixed", nullptr);
    StopRecordMixStream();
    EXPECT_TRUE(app.WaitFor("end mix " + Path("mix.flv") + " 0"));
}

TEST_F(MixRoom, TheNextRecordShowsNothingOfTheFormer) {
    app.EnterRoom();
    const std::string white = Path("white.ppm");
    // A picture of 8 x 8 white pixels, three bytes each. The temporary stream closes the file at
    // the end of the statement, before the library reads it.
    std::ofstream(white) << "P6 8 8 255\n" << std::string(8 * 8 * 3, '\xFF');
    VumoTimecodeConfig timecode{0, 200, 40};
    VumoImageWaterMarkConfig mark{white.c_str(), 320, 200, 40, 40, 1};
    const struct {
        std::string path;
        const char* label;
        VumoMixStreamRecordConfig config;
    } records[] = {
        {Path("full.flv"), "label", {.timecode = &timecode, .waterMark = &mark}},
        {Path("plain.flv"), nullptr, {}},
    };
    for (const auto& record : records) {
        ASSERT_TRUE(StartMix(record.path, {Input("red", 0, record.label)}, record.config));
        WaitForMore(nullptr, 1500);
        // The mark moves after 1.5 seconds of the first record, so it is looked for at 320 after 1
        // second and at 480 after 2.5. The second record has no label and skips the update.
        mark.left = 480;
        if (record.label) UpdateImageWaterMarkConfig(&mark);
        WaitForMore(nullptr, 1500);
        StopRecordMixStream();
        ASSERT_TRUE(app.WaitFor("end mix " + record.path + " 0"));
    }
    const std::string& full = records[0].path;
    EXPECT_EQ(test::ColorAt(full, 1, 340, 220), "white");
    EXPECT_EQ(test::ColorAt(full, 2.5, 340, 220), "black");
    EXPECT_EQ(test::ColorAt(full, 2.5, 500, 220), "white") << "the watermark has moved";
    // crop takes width, height, left and top. The right half holds no input, so brightness there
    // comes from what is drawn over the canvas.
    const auto brightest = [](const std::string& file, const char* area) {
        const auto pixels =
            test::OutputOf("ffmpeg -v quiet -ss 1 -i " + file + " -vf crop=" + area +
                           " -frames:v 1 -pix_fmt gray -f rawvideo -");
        return pixels.empty() ? -1 : int(*std::ranges::max_element(pixels));
    };
    EXPECT_GT(brightest(full, "320:100:320:0"), 150) << "the time of day";
    const std::string& plain = records[1].path;
    EXPECT_LT(brightest(plain, "310:360:330:0"), 40);
    EXPECT_EQ(test::ColorAt(plain, 1.5, 90, 10), "red") << "no label";
}

TEST_F(MixRoom, TheRecordThatRunsGoesOnWhereOnlyOneKindCan) {
    app.EnterRoom();
    const std::string mix = Path("mix.mp4");
    ASSERT_TRUE(StartMix(mix, {Input("red", 0)}));
    ASSERT_TRUE(app.WaitFor("mixed red"));
    WaitForMore(nullptr, 500);
    EnableExternalRender(true);
    EnableExternalAudioData(true, 16000, 1);
    EXPECT_TRUE(app.WaitFor("picture red 320 180"));
    EXPECT_TRUE(app.WaitFor("sound red 16000 1"));
    EnableExternalRender(false);
    EnableExternalAudioData(false, 0, 0);
    // Without the mode for both kinds, the later record is refused with 1001 and the running mix
    // must not notice: it has to grow by another second below.
    StartRecordSingleStream("blue", Path("blue.flv").c_str(), kMuxerBoth, 0, nullptr);
    EXPECT_TRUE(app.WaitFor("end blue " + Path("blue.flv") + " 1001"));
    EXPECT_FALSE(TakeStreamSnapshot("blue", Path("blue.jpg").c_str()));
    StartMix(Path("second.mp4"), {Input("blue", 0)});
    EXPECT_TRUE(app.WaitFor("end mix " + Path("second.mp4") + " 1001"));
    WaitForMore(nullptr, 1000);
    EXPECT_TRUE(TakeStreamSnapshot("red", Path("red.jpg").c_str()));
    EXPECT_TRUE(app.WaitFor("snapshot 0 red " + Path("red.jpg")));
    StopRecordMixStream();
    EXPECT_TRUE(app.WaitFor("end mix " + mix + " 0"));
    EXPECT_FALSE(PauseRecordMixStream());
    EXPECT_EQ(test::DecodeErrors(mix), "");
    EXPECT_EQ(test::ColorAt(Path("red.jpg"), 0, 160, 90), "red");

    // The engine still runs as for that mix.
    EnableSingleAndMixRecordMode(true);
    StartRecordSingleStream("blue", Path("none.flv").c_str(), kMuxerBoth, 0, nullptr);
    EXPECT_TRUE(app.WaitFor("end blue " + Path("none.flv") + " 11"));
    EnableSingleAndMixRecordMode(false);

    // What can't be made leaves what runs alone.
    StartRecordSingleStream("blue", Path("blue.flv").c_str(), kMuxerBoth, 0, nullptr);
    ASSERT_TRUE(app.WaitFor("begin blue " + Path("blue.flv")));
    // No folder can be made under /proc, so this mix ends with 1000 and the record of blue must go
    // on growing.
    StartMix("/proc/none/mix.flv", {});
    EXPECT_TRUE(app.WaitFor("end mix /proc/none/mix.flv 1000"));
    WaitForMore("blue", 500);
}

// A mixed record failed, and the application goes on with single ones.
TEST_F(MixRoom, ARecordOutlivesTheMixAndItsMode) {
    EnableSingleAndMixRecordMode(true);
    app.EnterRoom();
    const std::string mix = Path("mix.flv"), blue = Path("blue.flv"), green = Path("green.flv");
    // /dev/full can be opened, but every write to it fails for want of space, so the mix breaks
    // off while blue goes on.
    std::filesystem::create_symlink("/dev/full", mix);
    ASSERT_TRUE(StartMix(mix, {Input("red", 0)}));
    ASSERT_TRUE(StartRecordSingleStream("blue", blue.c_str(), kMuxerBoth, 0, nullptr));
    ASSERT_TRUE(app.WaitFor("begin blue " + blue));
    ASSERT_TRUE(app.WaitFor("end mix " + mix + " " + std::to_string(kRecordDiskFull)));
    EnableSingleAndMixRecordMode(false);
    StartRecordSingleStream("green", green.c_str(), kMuxerBoth, 0, nullptr);
    EXPECT_TRUE(app.WaitFor("begin green " + green));
    EXPECT_EQ(app.Count("end blue " + blue + " 0"), 0);
}

TEST_F(MixRoom, WhatIsWrittenBesideARecordEndsWithIt) {
    app.EnterRoom();
    const std::string mix = Path("mix.flv");
    std::filesystem::create_symlink("/dev/full", mix);
    ASSERT_TRUE(StartMix(mix, {Input("red", 0)}));
    ASSERT_TRUE(app.WaitFor("end mix " + mix + " " + std::to_string(kRecordDiskFull), 1));
    // The sound file lies on the real disk and could go on growing after the mix has failed. Its
    // size at the end line must still hold two seconds later.
    const auto size = std::filesystem::file_size(Path("mix.mp3"));
    std::this_thread::sleep_for(2s);
    EXPECT_EQ(std::filesystem::file_size(Path("mix.mp3")), size);
}

TEST_F(MixRoom, SnapshotsEndInTimeAndLeaveNothingBehind) {
    app.EnterRoom();
    StartRecordSingleStream("red", Path("red.flv").c_str(), kMuxerAudio, 0, nullptr);
    ASSERT_TRUE(app.WaitFor("begin red " + Path("red.flv")));
    const auto begin = std::chrono::steady_clock::now();
    // Nothing here creates this folder, so the first snapshots depend on the library to make it.
    const std::string folder = Path("new/");
    for (const std::string stream : {"red", "green", "silent"})
        EXPECT_TRUE(TakeStreamSnapshot(stream.c_str(), (folder + stream + ".jpg").c_str()));
    EXPECT_FALSE(TakeStreamSnapshot("silent", Path("again.jpg").c_str()));
    EXPECT_FALSE(TakeStreamSnapshot("blue", "/proc/none/blue.jpg"));

    for (const std::string stream : {"red", "green"}) {
        const std::string file = folder + stream + ".jpg";
        EXPECT_TRUE(app.WaitFor("snapshot 0 " + stream + " " + file));
        // Scaled to a single pixel the picture becomes its mean colour, three bytes, each allowed
        // to be off by 10.
        const auto rgb = test::OutputOf("ffmpeg -v quiet -i '" + file +
                                        "' -vf scale=1:1 -pix_fmt rgb24 -f rawvideo -");
        ASSERT_EQ(rgb.size(), 3u);
        EXPECT_NEAR(rgb[0], stream == "red" ? 255 : 0, 10);
        EXPECT_NEAR(rgb[1], stream == "green" ? 255 : 0, 10);
        EXPECT_NEAR(rgb[2], 0, 10);
    }
    // Nothing is published as "silent", so its snapshot ends with 2 after about 5 seconds, counted
    // from before the requests.
    EXPECT_TRUE(app.WaitFor("snapshot 2 silent " + folder + "silent.jpg"));
    const auto took = std::chrono::steady_clock::now() - begin;
    EXPECT_GE(took, 4900ms);
    EXPECT_LE(took, 8s);

    // Only the record's play is left: a stop of the others finds nothing to report.
    EXPECT_TRUE(TakeStreamSnapshot("green", Path("second.jpg").c_str())) << "a new one";
    EXPECT_TRUE(app.WaitFor("snapshot 0 green " + Path("second.jpg")));
    std::filesystem::create_symlink("/dev/full", Path("full.jpg"));
    EXPECT_TRUE(TakeStreamSnapshot("green", Path("full.jpg").c_str()));
    EXPECT_TRUE(app.WaitFor("snapshot 1 green " + Path("full.jpg")));
    WaitForMore("red", 500);
    StopRecordSingleStream("red");
    EXPECT_TRUE(app.WaitFor("end red " + Path("red.flv") + " 0"));
    EXPECT_EQ(test::DecodeErrors(Path("red.flv")), "");
    EXPECT_EQ(test::BrightnessOf(Path("red.flv")).size(), 0u) << "a record of sound alone";
}

// An application that feeds a stream of its own: once a second a white picture and a tone.
class Feeder : public test::Application {
public:
    // End comes first, so that no callback can start another thread after Stop has joined the last
    // one. A thread still joinable when m_thread is destroyed would end the process.
    ~Feeder() {
        End();
        Stop();
    }

    // Keeps the last source also after it was taken away, for the test that pushes too late. It
    // isn't owned.
    std::atomic<AVE::CExternalDataSource*> last{nullptr};

private:
    void OnExternalMediaDataSource(const char* stream, AVE::CExternalDataSource* source) override {
        // The former thread is joined before the callback returns, so it no longer touches its
        // source by then. A null source means that the stream isn't wanted any more and starts no
        // thread.
        Stop();
        if (source) last = source;
        if (source) m_thread = std::thread([this, source] { Feed(*source); });
        Add("source", stream, source ? "on" : "off");
    }
    void Stop() {
        m_isStopping = true;
        if (m_thread.joinable()) m_thread.join();
        // Set back after the join, or the next thread would end before its first tick.
        m_isStopping = false;
    }
    void Feed(AVE::CExternalDataSource& source) {
        constexpr int kWidth = 320, kHeight = 180, kRate = 44100;
        const auto begin = std::chrono::steady_clock::now();
        for (int64_t tick = 1; !m_isStopping; ++tick) {
            // Waits for a point on the clock, not for a span, so delays don't add up. A tick is 10
            // ms, or 441 samples at 44100 Hz, and tick * 441 carries the tone on from block to
            // block.
            std::this_thread::sleep_until(begin + tick * 10ms);
            // On for 30 ticks of 100, so each second has 300 ms of white and tone and 700 ms of
            // black and silence.
            const bool isOn = tick % 100 < 30;
            const auto pcm = test::Tone(700, isOn ? 9000 : 0, kRate, 2, tick * 441, 441);
            source.PushAudioFrame({441, 2, kRate, int(pcm.size() * 2), pcm.data()});
            // A picture at every fifth tick makes 20 a second. Its time is given as tick over 100:
            // tick 250 is 2.5 seconds.
            if (tick % 5) continue;
            std::vector<uint8_t> pixels(size_t(kWidth) * kHeight * 4, isOn ? 255 : 0);
            source.PushVideoFrame({{pixels.data()}}, 0, kWidth, kHeight, {{kWidth * 4}}, 6, tick,
                                  100);
        }
    }

    std::atomic<bool> m_isStopping{false};
    std::thread m_thread;
};

// Times at which it begins to be above the limit, in ms.
template <class Value>
std::vector<int> Rises(const std::vector<Value>& values, int limit, int perSecond) {
    std::vector<int> rises;
    // A rise counts after at least 200 ms without a value above the limit. A tone dips below it in
    // every wave, but for far less time, so one beep gives one rise. What begins within the first
    // 200 ms is left out, since it may be cut off. At 100 values a second, a rise at index 130
    // gives 1300.
    const size_t pause = size_t(perSecond) / 5;
    size_t quiet = pause;
    for (size_t i = 0; i < values.size(); ++i) {
        if (values[i] <= limit) {
            ++quiet;
            continue;
        }
        if (quiet >= pause && i > pause) rises.push_back(int(i * 1000 / size_t(perSecond)));
        quiet = 0;
    }
    return rises;
}

TEST(ExternalStream, IsRecordedSinglyAndInTheMixInStepWithItself) {
    Feeder app;
    EnableSingleAndMixRecordMode(true);
    app.EnterRoom();
    const std::string mix = app.dir.File("mix.flv"), single = app.dir.File("mine.flv");
    VumoStreamConfig input = Input("mine", 0);
    input.right = 640;
    input.isExternal = true;
    ASSERT_TRUE(StartMix(mix, {input}));
    VumoRecordSingleStreamConfig external;
    external.isExternal = true;
    ASSERT_TRUE(StartRecordSingleStream("mine", single.c_str(), kMuxerBoth, 0, &external));
    ASSERT_TRUE(app.WaitFor("source mine on"));
    EXPECT_TRUE(app.WaitFor("mixed mine"));
    ASSERT_TRUE(app.WaitFor("begin mine " + single));
    // Flashes come once a second, so 4 or 5 seconds hold the three that are asked for below.
    std::this_thread::sleep_for(5s);
    StopRecordSingleStream("mine");
    EXPECT_TRUE(app.WaitFor("end mine " + single + " 0"));
    EXPECT_EQ(app.Count("source mine off"), 0) << "the mix still needs it";
    StopRecordMixStream();
    EXPECT_TRUE(app.WaitFor("source mine off"));
    EXPECT_TRUE(app.WaitFor("end mix " + mix + " 0"));
    EnableSingleAndMixRecordMode(false);
    const std::vector<int16_t> pcm(441);
    EXPECT_EQ(app.last.load()->PushAudioFrame({441, 1, 44100, 882, pcm.data()}), -1) << "too late";

    // Without a mixer the engine has no clock.
    const std::string alone = app.dir.File("alone.flv");
    ASSERT_TRUE(StartRecordSingleStream("mine", alone.c_str(), kMuxerBoth, 0, &external));
    ASSERT_TRUE(app.WaitFor("begin mine " + alone));
    std::this_thread::sleep_for(4s);
    StopRecordSingleStream("mine");
    EXPECT_TRUE(app.WaitFor("end mine " + alone + " 0"));
    EXPECT_TRUE(app.WaitFor("source mine off", 2));

    for (const std::string& file : {single, mix, alone}) {
        SCOPED_TRACE(file);
        EXPECT_EQ(test::DecodeErrors(file), "");
        const auto flashes = Rises(test::BrightnessOf(file), 128, 100);
        const auto beeps = Rises(test::SoundOf(file), 2000, 8000);
        ASSERT_GE(flashes.size(), 3u);
        ASSERT_GE(beeps.size(), 3u);
        const int apart = flashes[1] - beeps[1];
        // Flash and beep may be counted from different seconds, so whole seconds are taken out:
        // 980 ms apart gives 2480 % 1000 - 500 = -20, which passes. Half a second either way is
        // the largest difference that can show, and 120 ms is allowed.
        EXPECT_LE(std::abs((apart + 1500) % 1000 - 500), 120) << flashes[1] << " " << beeps[1];
    }
}

TEST(ExternalStream, AFileHasOneWriter) {
    Feeder app;
    app.EnterRoom();
    VumoRecordSingleStreamConfig external;
    external.isExternal = true;
    const auto start = [&](const char* stream, const std::string& path) {
        StartRecordSingleStream(stream, path.c_str(), kMuxerBoth, 0, &external);
    };
    for (const auto type : {kMuxerToFile, kMuxerToCallback}) {
        SCOPED_TRACE(type);
        SetMuxerOutType(type);
        const std::string path = app.dir.File(std::to_string(type) + ".flv");
        const std::string next = app.dir.File(std::to_string(type) + "-next.flv");
        const int closed = app.Count("source mine off");
        start("mine", path);
        ASSERT_TRUE(app.WaitFor("begin mine " + path));
        start("other", path);
        EXPECT_TRUE(app.WaitFor("end other " + path + " " + std::to_string(kRecordRefused)));
        EXPECT_EQ(app.Count("source mine off"), closed) << "its record goes on";

        // The next record starts without waiting for the end of the former, which must still have
        // ended exactly once, and without an error, when the second is over.
        StopRecordSingleStream("mine");
        start("mine", next);
        EXPECT_TRUE(app.WaitFor("begin mine " + next));
        StopRecordSingleStream("mine");
        EXPECT_TRUE(app.WaitFor("end mine " + next + " 0"));
        EXPECT_EQ(app.Count("end mine " + path + " 0"), 1);
        EXPECT_EQ(test::DecodeErrors(path), "");
        StopRecordSingleStream("other");
    }
    SetMuxerOutType(kMuxerToFile);
}

}  // namespace
