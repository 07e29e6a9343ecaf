/*
 * Tests the way of pictures and sound that an application pushes itself: CExternalVideoSource
 * checks and converts them and gives them a common time, and the two transfers hand them on to a
 * mixer and an encoder. The sinks at the output pins keep what arrives, so a test pushes and then
 * looks there. Time is under the tests' control: g_nowMs is the source's clock, and the context's
 * AudioTick and VideoTick are the mixer's. Pins are set before Start, and the data source is
 * fetched after it, anew for each stream. Two tests use real threads, one against Stop and one
 * against the record's own timer.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <thread>

#include "engine/audio/pcm_sink.h"
#include "engine/audio/tone.h"
#include "engine/framework/engine_context.h"
#include "engine/modules/net-src/external-src/audio_transfer.h"
#include "engine/modules/net-src/external-src/external_video_source.h"
#include "engine/modules/net-src/external-src/video_transfer.h"
#include "support/pictures.h"

namespace AVE {
namespace {

using test::Yuv;

uint32_t g_nowMs = 0;

// Keeps what a module sends about pictures; for receivers on threads of their own too.
class PictureSink {
public:
    ModulePin Pin() {
        return {.data =
                    [this](MediaFrame& frame) {
                        std::lock_guard lock(m_mutex);
                        m_frames.emplace_back(CDataBlockPool::Create()).CopyFrom(&frame);
                        return 0;
                    },
                .format =
                    [this](const MediaFormat& format) {
                        std::lock_guard lock(m_mutex);
                        m_formats.push_back(format);
                        return 0;
                    }};
    }
    size_t Count() {
        std::lock_guard lock(m_mutex);
        return m_frames.size();
    }
    size_t FormatCount() {
        std::lock_guard lock(m_mutex);
        return m_formats.size();
    }
    // Needs at least one kept picture, and the next one to arrive may move the vector and end the
    // reference. It takes no lock, so it is for tests that push from their own thread.
    MediaFrame& Last() { return m_frames.back(); }

private:
    std::mutex m_mutex;
    std::vector<MediaFrame> m_frames;
    std::vector<MediaFormat> m_formats;
};

// The defaults make a valid red I420 picture, so a test names just what it changes.
struct Pushed {
    int width = 64;
    int height = 48;
    int format = 1;
    int64_t time = 1000;
    int32_t scale = 1000;
    int strideCut = 0;  // bytes less than a row
    int missingPlane = -1;
    std::array<uint8_t, 4> bytes{81, 90, 240, 0};  // I420: of the planes; packed: of a pixel
};
// Builds the planes and pushes them: three for format 1, whose second and third have rows of half
// the width rounded up, 33 bytes for 65; else one plane with 4 bytes a pixel. Returns what
// PushVideoFrame says.
int Push(CExternalDataSource& to, const Pushed& p) {
    std::vector<uint8_t> planes[3];
    ExternalVideoPlanes data{};
    ExternalVideoStrides strides{};
    const int count = p.format == 1 ? 3 : 1;
    for (int i = 0; i < count; ++i) {
        const int row = count == 1 ? p.width * 4 : i == 0 ? p.width : (p.width + 1) / 2;
        // The buffer keeps its full size; the stride merely claims less than a row holds.
        strides.bytes[i] = row - p.strideCut;
        // At least one byte, so that a width of 0 or a negative height still comes with a real
        // pointer and is refused for its size.
        for (int n = 0; n < std::max(row * p.height, 1); ++n)
            planes[i].push_back(p.bytes[count == 1 ? n % 4 : i]);
        data.data[i] = i == p.missingPlane ? nullptr : planes[i].data();
    }
    return to.PushVideoFrame(data, 0, p.width, p.height, strides, p.format, p.time, p.scale);
}

// pcm holds interleaved samples, so its size counts those of all channels; length is in bytes, two
// for each.
int PushSound(CExternalDataSource& to, const std::vector<int16_t>& pcm, int rate, int channels) {
    return to.PushAudioFrame({.samplesPerChannel = int(pcm.size()) / channels,
                              .channels = channels,
                              .sampleRate = rate,
                              .length = int(pcm.size() * 2),
                              .data = pcm.data()});
}

class ExternalSource : public testing::Test {
protected:
    ExternalSource() {
        // The clock is global and would otherwise keep the time of the test before.
        g_nowMs = 0;
        source.SetOutputPin(0, video.Pin());
        source.SetOutputPin(1, sound.Pin());
        source.Start("", nullptr, 0);
        feed = source.GetDataSource();
    }

    PictureSink video;
    test::PcmSink sound;
    NetSourceStatus status;
    // Declared after the sinks and so destroyed before them, as its pins point into them.
    CExternalVideoSource source{status, [] { return g_nowMs; }};
    std::shared_ptr<CExternalDataSource> feed;
};

TEST_F(ExternalSource, PicturesOfEveryFormatBecomeI420) {
    const struct {
        const char* what;
        Pushed pushed;
    } cases[] = {
        {"I420", {}},
        {"ARGB in memory", {.format = 4, .bytes = {255, 255, 0, 0}}},
        {"ABGR in memory", {.format = 5, .bytes = {255, 0, 0, 255}}},
        {"RGBA in memory", {.format = 6, .bytes = {255, 0, 0, 255}}},
        {"BGRA in memory", {.format = 7, .bytes = {0, 0, 255, 255}}},
        {"an odd size loses its last row and column", {.width = 65, .height = 49}},
    };
    int64_t time = 1000;
    for (auto c : cases) {
        // 40 ms further each time. Pictures closer together than a thirtieth of a second could be
        // refused for their rate instead.
        c.pushed.time = time += 40;
        ASSERT_EQ(Push(*feed, c.pushed), 0) << c.what;
        const MediaFrame& picture = video.Last();
        EXPECT_EQ(picture.format.width, 64) << c.what;
        EXPECT_EQ(picture.format.height, 48) << c.what;
        // The two opposite corners show that the conversion covers the whole picture and not just
        // its beginning.
        for (const auto& [x, y] : {std::pair{0, 0}, std::pair{63, 47}})
            EXPECT_TRUE(test::Near(test::PixelAt(picture, x, y), test::kRed))
                << c.what << ": " << test::PixelAt(picture, x, y);
    }
}

TEST_F(ExternalSource, RefusesWhatMakesNoSense) {
    // One fault each. A width of 1 leaves nothing once the odd column is cut, and INT64_MAX
    // seconds overflow when turned into units of 100 ns.
    const Pushed pictures[] = {
        {.scale = 0},
        {.scale = -1},
        {.width = 0},
        {.width = 1},
        {.height = -48},
        {.format = 2},
        {.format = 0},
        {.strideCut = 1},
        {.missingPlane = 0},
        {.missingPlane = 2},
        {.time = INT64_MAX, .scale = 1},
    };
    for (const Pushed& p : pictures)
        EXPECT_EQ(Push(*feed, p), -1) << p.width << "x" << p.height << " format " << p.format;

    const std::vector<int16_t> pcm(960);
    // 480 samples of 2 channels at 2 bytes make the 1920. Each block below breaks one field;
    // INT32_MAX samples times 4 bytes no longer fit 32 bits.
    const ExternalAudioFrame good{480, 2, 48000, 1920, pcm.data()};
    const ExternalAudioFrame blocks[] = {
        {0, 2, 48000, 1920, pcm.data()},   {480, 3, 48000, 1920, pcm.data()},
        {480, 2, 22050, 1920, pcm.data()}, {480, 2, 48000, 1919, pcm.data()},
        {480, 2, 48000, 1920, nullptr},    {INT32_MAX, 2, 48000, 1920, pcm.data()},
    };
    for (const auto& block : blocks) EXPECT_EQ(feed->PushAudioFrame(block), -1);
    EXPECT_EQ(video.Count(), 0u);
    EXPECT_TRUE(sound.blocks.empty());

    EXPECT_EQ(Push(*feed, {}), 0) << "refused ones take no other's place";
    EXPECT_EQ(feed->PushAudioFrame(good), 0);
    source.Stop();
    // A full second after the last picture, so it is the stop that refuses it and not the rate.
    EXPECT_EQ(Push(*feed, {.time = 2000}), -1) << "after the end";
    EXPECT_EQ(feed->PushAudioFrame(good), -1) << "after the end";
    EXPECT_EQ(sound.commands, std::vector<int>{ModuleCommand::kEndOfStream});
}

TEST_F(ExternalSource, KeepsThirtyPicturesASecond) {
    int kept = 0;
    // 120 pictures at 60 a second last 2 seconds, of which every second picture is enough for 30.
    for (int i = 1; i <= 120; ++i) kept += Push(*feed, {.time = i, .scale = 60}) == 0;
    EXPECT_EQ(kept, 60);
    // The application's clock went back: the stream goes on.
    kept = 0;
    // The time falls from 2 seconds back to a thirtieth. Up to two pictures may be lost until the
    // new time is taken on.
    for (int i = 1; i <= 10; ++i) kept += Push(*feed, {.time = i, .scale = 30}) == 0;
    EXPECT_GE(kept, 8);
}

TEST_F(ExternalSource, PicturesAndSoundShareTheirTime) {
    const std::vector<int16_t> pcm(960);
    g_nowMs = 5000;
    PushSound(*feed, pcm, 48000, 1);
    EXPECT_EQ(sound.blocks[0].pts, 0);
    g_nowMs = 5250;
    Push(*feed, {.time = 777000});
    // In units of 100 ns. The first picture is placed by the source's clock, 5250 less 5000,
    // whatever number the application gives it.
    EXPECT_EQ(video.Last().pts, 2500000) << "began 250 ms after the sound";
    Push(*feed, {.time = 777040});
    // The clock has not moved; the application's own 40 ms set the distance to the picture before.
    EXPECT_EQ(video.Last().pts, 2900000);

    source.Stop();
    source.Start("", nullptr, 0);
    feed = source.GetDataSource();
    Push(*feed, {.time = 100});
    EXPECT_EQ(video.Last().pts, 0) << "a new stream begins anew";
    g_nowMs = 5300;
    PushSound(*feed, pcm, 48000, 1);
    // Now the picture came first and is the zero, and the sound follows 50 ms behind it.
    EXPECT_EQ(sound.blocks.back().pts, 500000);

    // Weeks without a picture.
    for (int hour = 0; hour < 1000; ++hour) {
        g_nowMs += 3600000;
        PushSound(*feed, pcm, 48000, 1);
    }
    // 1000 hours are 3.6 billion ms, more than a signed 32-bit number holds. The blocks last 20 ms
    // and come an hour apart, so their time has to follow the clock.
    EXPECT_EQ(sound.blocks.back().pts, 500000 + 1000 * int64_t{3600} * 10000000);
}

TEST_F(ExternalSource, SoundKeepsTheFormatOfItsFirstBlock) {
    PushSound(*feed, test::Tone(1000, 8000, 48000, 2, 0, 960), 48000, 2);
    sound.pcm.clear();
    for (int i = 0; i < 20; ++i)
        PushSound(*feed, test::Tone(1000, 8000, 16000, 1, i * 320, 320), 16000, 1);
    // 320 samples at 16000 are 20 ms, which become 960 at 48000 in each of the two channels.
    EXPECT_EQ(sound.pcm.size(), 20u * 960 * 2);
    // The blocks continue one tone, so seams between them that lose or repeat samples would show
    // in its level.
    EXPECT_NEAR(test::ToneLevel(sound.pcm, 1000, 48000, 2), 8000, 400);
}

// Each run ends under pushes from two threads. Meant for the sanitizers.
TEST(ExternalStream, EndsWhileTheApplicationPushes) {
    CVideoTransfer pictures;
    CAudioTransfer sounds;
    std::atomic<int> encoded{0};
    // Called from both pushing threads, hence the atomic counter.
    const ModulePin encoder{.data = [&](MediaFrame&) { return ++encoded, 0; }};
    pictures.SetOutputPin(1, encoder);
    sounds.SetOutputPin(1, encoder);
    // The transfers live on from run to run while the source is new each time, so they also have
    // to take up a stream after Stop.
    for (int run = 0; run < 5; ++run) {
        NetSourceStatus status;
        CExternalVideoSource source(status);
        source.SetOutputPin(0, pictures.GetInputPin(0));
        source.SetOutputPin(1, sounds.GetInputPin(0));
        source.Start("", nullptr, 0);
        pictures.EnableEncoder(true);
        sounds.EnableEncoder(true);
        const auto feed = source.GetDataSource();
        std::atomic<int> pushed{0};
        std::thread video([&] {
            // Times a thirtieth of a second apart keep the rate limit out of it: a refusal means
            // the end here, and the loop stops at the first.
            for (int64_t i = 1; Push(*feed, {.time = i, .scale = 30}) == 0; ++i) ++pushed;
        });
        std::thread sound([&] {
            while (PushSound(*feed, std::vector<int16_t>(960), 48000, 1) == 0) ++pushed;
        });
        while (pushed < 50) std::this_thread::yield();
        // In odd runs the record ends before the source, in even ones it still goes on while the
        // source stops.
        if (run % 2) pictures.EnableEncoder(false);
        // Has to come before the joins, as the threads leave their loops only when a push is
        // refused.
        source.Stop();
        video.join();
        sound.join();
        pictures.Stop();
        sounds.Stop();
    }
    EXPECT_GT(encoded, 0);
}

class Transfers : public testing::Test {
protected:
    Transfers() {
        sounds.SetContext(&context);
        pictures.SetContext(&context);
    }
    void PushPicture(int width) {
        MediaFrame frame = test::MakePicture(width, 48, test::kBlue);
        pictures.GetInputPin(0).Send(frame);
    }
    // samples counts for one channel at 44100, so 882 last 20 ms. The value 7 tells pushed sound
    // from silence.
    void PushSound(int samples, int64_t time = 0) {
        test::PcmFrame frame(std::vector<int16_t>(size_t(samples) * 2, 7), time, 44100, 2);
        sounds.GetInputPin(0).Send(frame);
    }
    static constexpr ModuleCommand kEnd{.code = ModuleCommand::kEndOfStream};

    // First, so that it is destroyed after the transfers that were given its address.
    CEngineContext context;
    CAudioTransfer sounds;
    CVideoTransfer pictures;
};

TEST_F(Transfers, MixerGetsABlockOfSoundEveryTick) {
    test::PcmSink mixer;
    sounds.SetOutputPin(0, mixer.Pin());
    constexpr int kNothing = -1;
    const auto tick = [&] {
        mixer.blocks.clear();
        context.AudioTick();
        return mixer.blocks.empty() ? kNothing : mixer.blocks[0].bytes;
    };
    EXPECT_EQ(tick(), kNothing) << "nothing has come yet";
    for (int stream = 0; stream < 2; ++stream) {
        // Three times 441 are 1323 samples for each channel. A tick takes 882 of them, 3528 bytes
        // with two channels of 2 bytes; the second finds 441 and the third none.
        PushSound(441);
        PushSound(441);
        PushSound(441);
        EXPECT_EQ(tick(), 3528);
        EXPECT_EQ(mixer.formats.size(), size_t(stream + 1)) << "announced for each stream";
        EXPECT_EQ(tick(), 3528) << "silence fills the block";
        // The stream's 1323 samples in both channels, none lost and none doubled.
        EXPECT_EQ(std::ranges::count(mixer.pcm, 7), 3 * 882);
        EXPECT_EQ(tick(), 3528) << "silence";
        sounds.GetInputPin(0).Send(kEnd);
        EXPECT_EQ(tick(), kNothing) << "after the end";
    }
}

TEST_F(Transfers, SoundThatComesTooFastIsCutBack) {
    test::PcmSink mixer;
    sounds.SetOutputPin(0, mixer.Pin());
    for (int i = 0; i < 1000; ++i) PushSound(882);
    int blocks = 0;
    do context.AudioTick();
    while (mixer.pcm.back() == 7 && ++blocks < 1000);
    // 20 seconds were pushed at once. What is kept lasts about one second, 50 ticks of 20 ms, and
    // no less than 200 ms.
    EXPECT_LE(blocks, 52);
    EXPECT_GE(blocks, 10);
}

// An application that was held up pushes what it missed. Silence has taken its place.
TEST_F(Transfers, SoundThatWasLateOnceIsInStepAgain) {
    test::PcmSink mixer;
    sounds.SetOutputPin(0, mixer.Pin());
    const auto run = [&](int ticks, int pushed) {
        for (int i = 0; i < ticks; ++i) {
            for (int n = 0; n < pushed; ++n) PushSound(882);
            context.AudioTick();
        }
    };
    // How long the sound lasts that waits.
    const auto waitingTicks = [&] {
        for (int ticks = 0;; ++ticks) {
            context.AudioTick();
            if (mixer.pcm.back() != 7) return ticks;
        }
    };
    // 20 blocks come and one is played. From then on one comes and one goes, so 19 go on waiting.
    run(1, 20);
    run(300, 1);
    EXPECT_EQ(waitingTicks(), 19) << "what came ahead of its time keeps it";

    // One block, then 20 ticks of silence, then 21 blocks at once. The 20 late ones would wait for
    // good if they weren't cut, since silence was played in their place.
    run(1, 1);
    run(20, 0);
    run(1, 21);
    run(300, 1);
    EXPECT_LE(waitingTicks(), 5);
}

TEST_F(Transfers, PicturesGoToTheMixerOneATick) {
    PictureSink mixer;
    pictures.SetOutputPin(0, mixer.Pin());
    for (int width : {64, 64, 32}) PushPicture(width);
    for (int tick = 1; tick <= 4; ++tick) {
        context.VideoTick(tick * 200000);
        // The fourth tick finds nothing waiting and sends nothing; a picture isn't repeated.
        EXPECT_EQ(mixer.Count(), size_t(std::min(tick, 3)));
    }
    // One for the width of 64, announced once for two pictures, and one for 32.
    EXPECT_EQ(mixer.FormatCount(), 2u);
    pictures.GetInputPin(0).Send(kEnd);
    PushPicture(32);
    context.VideoTick(1000000);
    EXPECT_EQ(mixer.FormatCount(), 3u) << "a new stream announces its size whatever it is";

    for (int i = 0; i < 1000; ++i) PushPicture(64);
    const size_t before = mixer.Count();
    for (int tick = 0; tick < 100; ++tick) context.VideoTick(1000000);
    EXPECT_LE(mixer.Count() - before, 15u) << "the oldest go when they come too fast";
}

TEST_F(Transfers, EachRecordHearsTheFormatFirst) {
    PictureSink encoder;
    pictures.SetOutputPin(1, encoder.Pin());
    PushPicture(64);
    for (size_t record = 1; record <= 2; ++record) {
        pictures.EnableEncoder(true);
        PushPicture(64);
        // The size never changes here, so the second announcement is due to the new record alone.
        pictures.EnableEncoder(false);
        EXPECT_EQ(encoder.Count(), record) << "only what comes during the record";
        EXPECT_EQ(encoder.FormatCount(), record);
    }
}

// Without a mixer there is no clock, so the record's own timer asks for the sound.
TEST_F(Transfers, RecordWithoutMixerGetsItsSoundInTime) {
    std::mutex mutex;
    std::vector<int64_t> times;
    std::atomic<size_t> count{0};
    sounds.SetOutputPin(1, {.data = [&](MediaFrame& frame) {
                            std::lock_guard lock(mutex);
                            times.push_back(frame.dts);
                            count = times.size();
                            return 0;
                        }});
    PushSound(882, 0);  // long before the record
    sounds.EnableEncoder(true);
    // One block is pushed during the record but three are awaited, 20 ms apart, so the timer has
    // to go on when no sound comes.
    PushSound(882, 5000000);
    while (count < 3) std::this_thread::yield();
    // Comes before times is read, as from here on the test does without the lock. More than three
    // blocks may have arrived by then.
    sounds.EnableEncoder(false);
    times.resize(3);
    EXPECT_EQ(times, (std::vector<int64_t>{5000000, 5200000, 5400000}));
}

}  // namespace
}  // namespace AVE
