/*
 * Plays tones through a jitter buffer under made-up arrival times and checks the result for gaps,
 * clicks, level and delay. ToneStream holds the packets, Play sends those that are due, and each
 * Tick pulls one 20 ms block into the sink and then moves the clock. The buffer reads the same
 * clock, so an hour runs without waiting, except in the last test, where real threads race. Most
 * tests let the buffer settle first, empty the sink and judge only what follows.
 */
#include "engine/audio/jitter.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <thread>

#include "engine/audio/pcm_sink.h"
#include "engine/audio/tone.h"
#include "engine/codec/audio/audio_encoder.h"
#include "engine/framework/engine_context.h"

namespace AVE {
namespace {

constexpr double kLevel = 8000;
constexpr double kHertz = 440;

// A tone as a source sends it, in packets that are stamped in whole milliseconds.
struct ToneStream {
    MediaFormat format;
    std::vector<std::vector<uint8_t>> packets;

    ToneStream(int encoderId, int rate, int channels, int seconds) {
        auto encoder = CAudioEncoder::Create(encoderId);
        // Set before Init, so that the format is caught whether it is announced there or while
        // encoding.
        encoder->output = {.data =
                               [this](MediaFrame& f) {
                                   packets.emplace_back(f.Payload().begin(), f.Payload().end());
                                   return 0;
                               },
                           .format =
                               [this](const MediaFormat& f) {
                                   format = f;
                                   return 0;
                               }};
        EXPECT_TRUE(encoder->Init(rate, channels, 128000));
        test::PcmFrame pcm(test::Tone(kHertz, kLevel, rate, channels, 0, rate * seconds), 0, rate,
                           channels);
        encoder->Encode(pcm, false);
    }
    // Not encoded, for long runs: one second that repeats.
    explicit ToneStream(int rate) {
        format.SetAudio(kCodecPcm, rate, 1, rate / 50);
        // 440 whole periods fit into one second, so the end joins the beginning without a step.
        const auto second = test::Tone(kHertz, kLevel, rate, 1, 0, rate);
        const auto* bytes = reinterpret_cast<const uint8_t*>(second.data());
        for (int i = 0; i < 50; ++i)
            packets.emplace_back(bytes + i * rate / 25, bytes + (i + 1) * rate / 25);
    }
    int64_t TimeMs(size_t i) const {
        // Rounds down as a careless source would: AAC packets of 1024 samples at 44100 get 0, 23
        // and 46 ms, though they last 23.2.
        return int64_t(i) * format.samplesPerFrame * 1000 / format.sampleRate;
    }
};

struct JitterTest : testing::Test {
    CEngineContext context;
    int64_t now = 0;  // ms
    // Holds a reference to now, through which the tests alone decide how time passes.
    CJitter jitter{[this] { return now; }};
    test::PcmSink sink;

    JitterTest() {
        jitter.SetContext(&context);
        jitter.SetOutputPin(0, sink.Pin());
        jitter.Start();
    }
    void Send(ToneStream& stream, size_t i, int64_t offsetMs = 0) {
        // The packets start over when the stream is used up, while the time goes on with i.
        auto& data = stream.packets[i % stream.packets.size()];
        MediaFrame frame;
        frame.dts = frame.pts = (stream.TimeMs(i) + offsetMs) * 10000;
        // Wraps at 65536, which the 180000 packets of the hour's run pass twice.
        frame.sequence = uint16_t(i);
        frame.planes[0] = {.data = data.data(), .length = int32_t(data.size())};
        jitter.GetInputPin(0).Send(frame);
    }
    void Command(ModuleCommand::Code code) { jitter.GetInputPin(0).SendCommand(code); }
    void Tick() {
        // The block is pulled before the clock moves, so a packet due now must be sent ahead of
        // this call.
        context.AudioTick();
        now += 20;
    }
    // Packets by the time they arrive; the clock runs until `endMs`.
    void Play(ToneStream& stream, const std::multimap<int64_t, size_t>& arrivals, int64_t endMs,
              int64_t offsetMs = 0) {
        // Starts at the first arrival not before now, so the same map can be played on in several
        // calls with a later end. All packets that are due go out before the tick.
        for (auto next = arrivals.lower_bound(now); now < endMs; Tick())
            for (; next != arrivals.end() && next->first <= now; ++next)
                Send(stream, next->second, offsetMs);
    }
    int Gaps() const {
        // A block of 0 bytes is how the buffer says that it had nothing to play.
        return int(std::ranges::count(sink.blocks, 0, &test::PcmSink::Block::bytes));
    }
    // How long ago the source made what plays now, if it is as far as `now`.
    int64_t DelayMs() const {
        int64_t time;
        int mode;
        EXPECT_TRUE(jitter.GetPlayPosition(&time, &mode));
        // Play times count from the stream's own zero, so a caller whose stream began later, or is
        // offset, must correct the result.
        return now - time / 10000;
    }
};

// Steps between samples that the tone itself does not have.
int Clicks(std::span<const int16_t> pcm, int rate, int channels) {
    // The steepest step of a sine is level * 2 pi * hertz / rate, about 501 at 44100; 30 percent
    // more, 652, leaves room for the codec.
    const double step = 1.3 * kLevel * 2 * std::numbers::pi * kHertz / rate;
    int clicks = 0;
    for (size_t i = channels; i < pcm.size(); ++i)
        clicks += std::abs(pcm[i] - pcm[i - channels]) > step;
    return clicks;
}

TEST_F(JitterTest, LatePacketsAreNotHeard) {
    struct {
        const char* what;
        int encoder, rate, channels, spreadMs;
    } cases[] = {{"AAC", CAudioEncoder::kAac, 44100, 2, 5},
                 {"AAC, much jitter", CAudioEncoder::kAac, 44100, 2, 70},
                 {"AAC, long frames", CAudioEncoder::kAac, 22050, 1, 40},
                 {"AAC 48000", CAudioEncoder::kAac, 48000, 2, 40},
                 {"MP3", CAudioEncoder::kMp3, 44100, 2, 40},
                 {"Opus", CAudioEncoder::kOpus, 48000, 2, 70}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ToneStream stream(c.encoder, c.rate, c.channels, 12);
        // The fixed seed makes the same packets late in every run.
        std::mt19937 random(1);
        // Several packets may arrive in the same millisecond, and a spread wider than a packet
        // puts them out of order.
        std::multimap<int64_t, size_t> arrivals;
        for (size_t i = 0; i < stream.packets.size(); ++i)
            arrivals.emplace(now + stream.TimeMs(i) + random() % c.spreadMs, i);
        Command(ModuleCommand::kBeginOfStream);
        jitter.GetInputPin(0).Send(stream.format);
        // The clock is not reset between cases, so arrivals and delay are counted from here.
        const int64_t begin = now;
        Play(stream, arrivals, begin + 2000);  // learns
        sink = {};
        Play(stream, arrivals, begin + 11000);
        // Nine seconds of 20 ms blocks.
        EXPECT_EQ(sink.blocks.size(), 450u);
        EXPECT_EQ(Gaps(), 0);
        EXPECT_EQ(Clicks(sink.pcm, c.rate, c.channels), 0);
        const std::span some = std::span(sink.pcm).last(c.rate * c.channels / 5);
        EXPECT_NEAR(test::ToneLevel(some, kHertz, c.rate, c.channels), kLevel, kLevel * 0.07);
        // The delay has to fit the jitter: a spread of 70 ms allows less than 220, one of 5 ms
        // less than 90.
        EXPECT_LT(DelayMs() - begin, 80 + 2 * c.spreadMs);
        Command(ModuleCommand::kEndOfStream);
        Tick();
    }
}

// Some encoders stamp sound with the time at which they happened to look.
TEST_F(JitterTest, SoundWithCarelessTimesIsWhole) {
    ToneStream stream(CAudioEncoder::kAac, 44100, 2, 12);
    std::mt19937 random(1);
    jitter.GetInputPin(0).Send(stream.format);
    for (size_t sent = 0; now < 11000; Tick()) {
        // The packets arrive in order and in time; just their stamps are up to 15 ms late. Taken
        // at their word, they would tear holes into sound that is whole.
        for (; stream.TimeMs(sent) <= now; ++sent) Send(stream, sent, int64_t(random() % 16));
        if (now == 2000) sink = {};
    }
    EXPECT_EQ(Gaps(), 0);
    EXPECT_EQ(Clicks(sink.pcm, 44100, 2), 0);
}

// The play position goes on evenly while lost packets are filled: the picture follows it.
TEST_F(JitterTest, LostPacketsAreFilled) {
    ToneStream stream(CAudioEncoder::kOpus, 48000, 1, 20);
    std::multimap<int64_t, size_t> arrivals;
    // The first 50 packets all arrive, so play-out is steady before about one in twenty is lost.
    std::mt19937 random(1);
    for (size_t i = 0; i < stream.packets.size(); ++i)
        if (i < 50 || random() % 20) arrivals.emplace(stream.TimeMs(i) + random() % 30, i);
    jitter.GetInputPin(0).Send(stream.format);
    Play(stream, arrivals, 1000);
    sink = {};
    Play(stream, arrivals, 19000);
    EXPECT_EQ(Gaps(), 0);
    // Each step must be between 3 and 37 ms, so the position may never stand still or go back.
    for (size_t i = 1; i < sink.blocks.size(); ++i)
        EXPECT_NEAR(double(sink.blocks[i].pts - sink.blocks[i - 1].pts), 200000, 170000);
    EXPECT_GT(test::ToneLevel(std::span(sink.pcm).last(9600), kHertz, 48000, 1), kLevel * 0.8);
    const PlayoutStatistics statistics = jitter.GetPlayOutStat();
    EXPECT_NEAR(statistics.outputBlocks, 950, 5);
    // Filled losses do not count as breaks.
    EXPECT_EQ(statistics.breakCount, 0);
    EXPECT_LT(statistics.qualityScore, 450);
    EXPECT_GT(statistics.qualityScore, 400);
}

TEST_F(JitterTest, ClocksApartForAnHour) {
    // 200 millionths of an hour are 720 ms, so a buffer that did not adapt its speed would run dry
    // or fall behind.
    for (const int ppm : {200, -200}) {
        SCOPED_TRACE(ppm);
        ToneStream stream(16000);
        jitter.GetInputPin(0).Send(stream.format);
        const int64_t begin = now;
        size_t sent = 0;
        int gaps = 0, clicks = 0;
        int64_t least = 1000, most = 0;
        for (int tick = 0; tick < 180000; ++tick) {
            const double sourceMs = double(now - begin) * (1 + ppm * 1e-6);
            while (double(stream.TimeMs(sent)) <= sourceMs) Send(stream, sent++);
            Tick();
            // The first two seconds, in which the buffer settles, are not judged.
            if (tick < 100) {
                sink = {};
                continue;
            }
            // The clock cancels out, which leaves the source's own time minus the play position.
            // sourceMs was taken before Tick, so the result may be slightly below zero.
            const int64_t delay = DelayMs() - begin + int64_t(sourceMs) - (now - begin);
            least = std::min(least, delay);
            most = std::max(most, delay);
            // Checks and empties the sink every 10 s, so that it never holds the whole hour.
            if (tick % 500) continue;
            gaps += Gaps();
            clicks += Clicks(sink.pcm, 16000, 1);
            sink = {};
        }
        EXPECT_EQ(gaps, 0);
        EXPECT_EQ(clicks, 0);
        EXPECT_GT(least, -20);
        EXPECT_LT(most, 120);
        // Ends the stream so that the second drift starts with an empty buffer.
        Command(ModuleCommand::kEndOfStream);
        Tick();
    }
}

// After a gap play-out begins anew, as far behind as it must.
TEST_F(JitterTest, DelayKeepsToItsBounds) {
    ToneStream stream(16000);
    jitter.GetInputPin(0).Send(stream.format);
    jitter.Configure(0, 300);
    struct {
        const char* what;
        int lower;
        bool clearLevel;
        int delayMs;
    } cases[] = {
        {"the bound", 600, false, 600}, {"configured", 0, false, 300}, {"none", 0, true, 0}};
    for (const auto& c : cases) {
        // A bound of 600 outweighs the configured 300, a bound of 0 leaves the 300 in force, and
        // clearing the level lets the delay fall to almost nothing.
        jitter.SetLevelBounds(c.lower, 2000, c.clearLevel);
        std::multimap<int64_t, size_t> arrivals;
        // Packets 50 to 149 are left out, which is a gap of two seconds. The index starts at now /
        // 20, so stamps equal the clock and DelayMs needs no correction.
        for (size_t i = 0; i < 175; ++i)
            if (i < 50 || i >= 150) arrivals.emplace(now + 20 * int64_t(i), size_t(now / 20) + i);
        Play(stream, arrivals, now + 3500);
        EXPECT_NEAR(double(DelayMs()), c.delayMs, 100) << c.what;
    }
}

// After a minute without packets the source goes on, once with the time that passed and once with
// all that was held up.
TEST_F(JitterTest, ComesBackAfterAGap) {
    ToneStream stream(16000);
    jitter.GetInputPin(0).Send(stream.format);
    std::multimap<int64_t, size_t> arrivals;
    // Sound until 10 s, nothing until 70 s, then on time until 80 s. What belongs to 80 to 83 s
    // arrives in one heap at 83 s.
    for (size_t i = 0; i < 500; ++i) arrivals.emplace(stream.TimeMs(i), i);
    for (size_t i = 3500; i < 4000; ++i) arrivals.emplace(stream.TimeMs(i), i);
    for (size_t i = 4000; i < 5000; ++i)
        arrivals.emplace(std::max<int64_t>(83000, stream.TimeMs(i)), i);

    Play(stream, arrivals, 60000);
    // 60 s are 3000 blocks, so a tick without sound still gives an empty one.
    EXPECT_EQ(sink.blocks.size(), 3000u) << "it keeps its place";
    EXPECT_EQ(sink.blocks.back().bytes, 0);
    int64_t time;
    int mode;
    EXPECT_FALSE(jitter.GetPlayPosition(&time, &mode));
    // Two seconds to settle again before gaps count.
    Play(stream, arrivals, 72000);
    sink = {};
    Play(stream, arrivals, 80000);
    EXPECT_EQ(Gaps(), 0);
    EXPECT_LT(DelayMs(), 150);
    Play(stream, arrivals, 84000);
    EXPECT_GT(DelayMs(), 1000) << "three seconds were held up";
    sink = {};
    Play(stream, arrivals, 99000);
    EXPECT_EQ(Gaps(), 0);
    EXPECT_EQ(Clicks(sink.pcm, 16000, 1), 0);
    EXPECT_LT(DelayMs(), 300) << "played faster until it has caught up";
}

TEST_F(JitterTest, FollowsJumpsOfTheStreamsTime) {
    ToneStream stream(CAudioEncoder::kAac, 44100, 1, 10);
    jitter.GetInputPin(0).Send(stream.format);
    std::multimap<int64_t, size_t> arrivals;
    for (size_t i = 0; i < stream.packets.size(); ++i) arrivals.emplace(stream.TimeMs(i), i);
    int64_t end = 0;
    // The stamps leap forward twice, then far back, then back by just one second.
    for (const int64_t offset : {0, 300000, 3000000, 100000, 99000}) {
        SCOPED_TRACE(offset);
        // Some sources end the stream at a jump, and go on without a new format.
        if (offset == 3000000) Command(ModuleCommand::kEndOfStream);
        // The first second at each offset is for finding the new place; the next one is judged.
        Play(stream, arrivals, end += 1000, offset);
        sink = {};
        Play(stream, arrivals, end += 1000, offset);
        EXPECT_EQ(Gaps(), 0);
        // The stamps run ahead of the clock by offset, so adding it gives the true delay, which
        // must lie between 0 and 120 ms.
        EXPECT_NEAR(double(DelayMs() + offset), 60, 60);
    }
}

TEST_F(JitterTest, AnnouncesEachFormatAheadOfItsSound) {
    struct {
        int encoder, rate, channels;
    } streams[] = {{CAudioEncoder::kAac, 44100, 2},
                   {CAudioEncoder::kAac, 44100, 2},
                   {CAudioEncoder::kOpus, 48000, 1},
                   {CAudioEncoder::kMp3, 44100, 1}};
    for (const auto& s : streams) {
        ToneStream stream(s.encoder, s.rate, s.channels, 2);
        jitter.GetInputPin(0).Send(stream.format);
        std::multimap<int64_t, size_t> arrivals;
        for (size_t i = 0; i < stream.packets.size(); ++i)
            arrivals.emplace(now + stream.TimeMs(i), i);
        Play(stream, arrivals, now + 1500);
        EXPECT_EQ(sink.formats.back().sampleRate, s.rate);
        EXPECT_EQ(sink.formats.back().channels, s.channels);
        // Blocks last 20 ms whatever the codec's frame: 882 samples at 44100, where an AAC packet
        // has 1024.
        EXPECT_EQ(sink.formats.back().samplesPerFrame, s.rate / 50);
        EXPECT_NEAR(test::ToneLevel(std::span(sink.pcm).last(s.rate / 5 * s.channels), kHertz,
                                    s.rate, s.channels),
                    kLevel, kLevel * 0.07);
    }
    // The first two streams have the same format, so four streams give three announcements.
    EXPECT_EQ(sink.formats.size(), 3u);
    MediaFormat picture;
    picture.SetVideo(kCodecH264, 0, 0);
    EXPECT_EQ(jitter.GetInputPin(0).Send(picture), -1);
}

TEST_F(JitterTest, ReportsBreaksAndTheEnd) {
    struct Events : ITraceProcessor {
        std::vector<int> types;
        int Process(const TraceEvent& event) override {
            types.push_back(event.type);
            return 0;
        }
    } events;
    auto tracer = MakeRef<CEventTracer>();
    for (auto type :
         {TraceEvent::kFirstAudio, TraceEvent::kAudioBreakBegin, TraceEvent::kAudioBreakEnd})
        tracer->AddObserver(type, &events);
    // Added before the first tick, so that no event is missed.
    context.AddService(tracer);

    Tick();
    EXPECT_TRUE(sink.blocks.empty()) << "no stream, nothing to say";
    EXPECT_EQ(jitter.GetPlayOutStat().qualityScore, -1);
    ToneStream stream(CAudioEncoder::kOpus, 48000, 1, 5);
    jitter.GetInputPin(0).Send(stream.format);
    std::multimap<int64_t, size_t> arrivals;
    // Leaves out packets 50 to 100, a loss too long to be filled, so it is reported as a break.
    for (size_t i = 0; i < stream.packets.size(); ++i)
        if (i < 50 || i > 100) arrivals.emplace(stream.TimeMs(i), i);
    Play(stream, arrivals, 1500);
    EXPECT_EQ(events.types, (std::vector<int>{16, 10}));
    Play(stream, arrivals, 3000);
    EXPECT_EQ(events.types, (std::vector<int>{16, 10, 11}));
    EXPECT_EQ(jitter.GetPlayOutStat().breakCount, 1);
    EXPECT_NEAR(jitter.TakeSoundLevel(), kLevel, kLevel * 0.1);
    // Taking the level clears it, and no tick has run since.
    EXPECT_EQ(jitter.TakeSoundLevel(), 0);

    Command(ModuleCommand::kEndOfStream);
    const size_t blocks = sink.blocks.size();
    for (int i = 0; i < 10; ++i) Tick();
    EXPECT_EQ(sink.commands, std::vector<int>{ModuleCommand::kEndOfStream});
    // The end is passed on once, and at most one more block may follow it in ten ticks.
    EXPECT_LE(sink.blocks.size(), blocks + 1);
}

// People in two streams talk to each other: both are held back as long as the worse one needs.
TEST_F(JitterTest, TakesTheDelayOfTheWorstStream) {
    ToneStream stream(16000);
    jitter.GetInputPin(0).Send(stream.format);
    for (size_t i = 0; i < 1500; ++i) {
        Send(stream, i);
        Tick();
        // In each round the shared delay is cleared, this stream adds its own need, and the 400 of
        // the other stream comes last, so it stands when the next tick plays.
        context.ClearSharedDelay();
        jitter.CollectLevel();
        EXPECT_GE(context.SharedDelayMs(), 20);
        context.RaiseSharedDelay(400);
    }
    EXPECT_NEAR(double(DelayMs()), 400, 80);
}

TEST_F(JitterTest, SourceAndClockRunSideBySide) {
    ToneStream stream(16000);
    // Declared after the stream, so it is stopped and joined before the packets it sends are
    // destroyed.
    std::jthread source([&](std::stop_token stop) {
        for (size_t i = 0; !stop.stop_requested(); ++i) {
            // Every 500 packets the stream ends and begins again, and every tenth packet is left
            // out, so ends, formats and losses all meet running ticks.
            if (i % 500 == 0) Command(ModuleCommand::kEndOfStream);
            if (i % 500 == 0) jitter.GetInputPin(0).Send(stream.format);
            if (i % 10) Send(stream, i);
            std::this_thread::yield();
        }
    });
    // Runs until the sink holds 20 s of sound. Tick is not used: now is a plain integer that the
    // buffer may read on either thread, so it stays unchanged here.
    while (sink.pcm.size() < 320 * 1000) {
        context.AudioTick();
        jitter.CollectLevel();
        jitter.GetPlayOutStat();
        std::this_thread::yield();
    }
}

}  // namespace
}  // namespace AVE
