#include "engine/record/ts_convertor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

// Audio and video of one stream, in ms.
struct Line {
    CTsConvertor time{0};
    int64_t duration = 0;  // of a frame
    static constexpr auto audio = CTsConvertor::Medium::Audio;
    static constexpr auto video = CTsConvertor::Medium::Video;

    int64_t Put(CTsConvertor::Medium medium, int64_t ms, int64_t wallMs) {
        return (time.Convert(medium, ms * kMs, wallMs, duration * kMs) - CTsConvertor::kBegin) /
               kMs;
    }
};

TEST(TsConvertor, GoesOnAfterAReconnect) {
    struct {
        const char* what;
        int64_t secondsOfMedia, wallOfSecond, expected;
    } cases[] = {{"5 s without media", 30, 35, 35},
                 {"media had run ahead of the clock", 30, 27, 30}};
    for (const auto& c : cases) {
        Line line;
        for (int64_t ms = 0; ms <= c.secondsOfMedia * 1000; ms += 1000)
            EXPECT_EQ(line.Put(line.video, 777 + ms, 1000 + ms), ms);
        line.time.Reset();
        const int64_t wall = 1000 + c.wallOfSecond * 1000;
        EXPECT_EQ(line.Put(line.video, 0, wall), c.expected * 1000) << c.what;
        EXPECT_EQ(line.Put(line.audio, 10, wall), c.expected * 1000 + 10) << c.what;
        EXPECT_EQ(line.Put(line.video, 40, wall + 40), c.expected * 1000 + 40) << c.what;
    }
}

// The stream went on while the connection to its server was made anew. What it holds of that time
// may still come.
TEST(TsConvertor, TheSameStreamGoesOnAfterAReconnect) {
    for (const int64_t missedMs : {0, 2000, 4900}) {
        Line line;
        for (int64_t ms = 0; ms <= 10000; ms += 40) {
            line.Put(line.video, 777 + ms, ms);
            line.Put(line.audio, 777 + ms - 300, ms);
        }
        line.time.Reset();
        for (int64_t ms = 10040 + missedMs; ms <= 20000; ms += 40) {
            EXPECT_EQ(line.Put(line.audio, 777 + ms - 300, 15000), ms - 300);
            EXPECT_EQ(line.Put(line.video, 777 + ms, 15000), ms);
        }
    }
}

// Alone, and encoded anew: the first frame of an encoder overlaps the last one of that before.
TEST(TsConvertor, SoundThatRepeatsALittleGoesOnAfterAReconnect) {
    Line line;
    for (int64_t ms = 0; ms <= 10000; ms += 20) line.Put(line.audio, 777 + ms, ms);
    line.time.Reset();
    for (int64_t ms = 9997; ms < 11000; ms += 20)
        EXPECT_NEAR(double(line.Put(line.audio, 777 + ms, 15000)), double(ms), 5);
}

// Frames of 40 ms; the stream's times change, the line doesn't, and both media stay together.
TEST(TsConvertor, JumpsOfTheStreamLeaveNoTrace) {
    constexpr int64_t kHour = 3600 * 1000;
    struct {
        const char* what;
        int64_t (*streamTime)(int frame);
    } cases[] = {
        {"restart at 0", [](int n) -> int64_t { return kHour + (n < 100 ? n : n - 100) * 40; }},
        {"one frame hours away",
         [](int n) -> int64_t { return n * 40 + (n == 100 ? 5 * kHour : 0); }},
        {"one frame hours ago",
         [](int n) -> int64_t { return 9 * kHour + n * 40 - (n == 100 ? 5 * kHour : 0); }},
        {"the first frame far off", [](int n) -> int64_t { return n == 0 ? kHour : n * 40; }},
        {"32-bit wrap", [](int n) -> int64_t { return (0xFFFFF000LL + n * 40) & 0xFFFFFFFFLL; }},
        {"jump ahead", [](int n) -> int64_t { return n * 40 + (n >= 100 ? 2 * kHour : 0); }}};
    for (const auto& c : cases) {
        Line line;
        for (int n = 0; n < 300; ++n) {
            const int64_t wall = 500 + n * 40;
            const int64_t video = line.Put(line.video, c.streamTime(n), wall);
            const int64_t audio = line.Put(line.audio, c.streamTime(n) + 5, wall + 5);
            ASSERT_NEAR(double(video), n * 40, 45) << c.what << ", frame " << n;
            ASSERT_NEAR(double(audio), double(n * 40 + 5), 45) << c.what << ", frame " << n;
        }
    }
}

// Audio joins a running video with a first frame, or all of its frames, hours away.
TEST(TsConvertor, AMediumThatJoinsStaysWithTheOther) {
    constexpr int64_t kHour = 3600 * 1000;
    for (const int64_t off : {kHour, -kHour}) {
        for (const int strayFrames : {1, 1000}) {
            Line line;
            for (int n = 0; n < 300; ++n) {
                const int64_t wall = 500 + n * 40;
                const int64_t time = 5 * kHour + n * 40;
                ASSERT_NEAR(double(line.Put(line.video, time, wall)), n * 40, 45) << off;
                if (n < 10) continue;
                const int64_t stray = n < 10 + strayFrames ? off : 0;
                ASSERT_NEAR(double(line.Put(line.audio, time + stray, wall)), n * 40, 65)
                    << off << ", frame " << n;
            }
        }
    }
}

// Sound comes some frames behind the pictures, so that at each restart old sound follows new ones.
TEST(TsConvertor, RestartsWithinSecondsLeaveNoHole) {
    for (const int framesOfRun : {40, 200, 240}) {  // of 40 ms
        for (const int soundBehind : {0, 10}) {
            Line line;
            for (int n = 0; n < 5 * framesOfRun; ++n) {
                const int64_t wall = 500 + n * 40;
                ASSERT_NEAR(double(line.Put(line.video, n % framesOfRun * 40, wall)), n * 40, 45)
                    << "frame " << n;
                const int sound = n - soundBehind;
                if (sound < 0) continue;
                ASSERT_NEAR(double(line.Put(line.audio, sound % framesOfRun * 40, wall)),
                            sound * 40, 45)
                    << "frame " << sound << " of sound";
            }
        }
    }
}

// Ten thousand small tags that come within two seconds, each with a gap that might be a pause.
TEST(TsConvertor, GapsDontAddUpToHours) {
    for (const int64_t gapMs : {9900, 990, 99}) {
        Line line{.duration = 23};
        int64_t last = 0;
        for (int n = 0; n < 10000; ++n) last = line.Put(line.audio, n * gapMs, n / 5);
        EXPECT_LT(last, 75000) << gapMs;
        // The stream then behaves, and so does its time.
        for (int n = 1; n < 1000; ++n)
            EXPECT_NEAR(double(line.Put(line.audio, 99000000 + n * 40, 2000 + n * 40)),
                        double(last + n * 40), 100);
    }
    // A whole file that comes at once keeps its length.
    Line line{.duration = 40};
    for (int n = 0; n < 10000; ++n) EXPECT_EQ(line.Put(line.audio, n * 40, n / 100), n * 40);
    // But no file lasts days.
    int64_t last = 0;
    for (int64_t n = 0; n < 3000000; ++n) last = line.Put(line.video, n * 100, n / 100);
    EXPECT_LT(last, 7 * 3600 * 1000);
}

// A publisher's times are his own: picture and sound jump by hours, apart or together, and the
// stream begins anew again and again.
TEST(TsConvertor, NoPatternOfJumpsRunsAwayFromTheClock) {
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        Line line;
        int64_t ahead[2] = {};
        const int64_t jump = std::array{9000, 50000, 900000}[random() % 3];
        for (int64_t wall = 0; wall < 20000; wall += 20) {
            if (random() % 15 == 0) {
                const int moves = 1 + random() % 3;
                const int64_t by = (int(random() % 5) - 1) * jump;
                if (moves & 1) ahead[0] += by;
                if (moves & 2) ahead[1] += by;
            }
            if (round % 4 == 0 && random() % 50 == 0) line.time.Reset();
            const bool sound = random() % 2;
            const int64_t out =
                line.Put(sound ? line.audio : line.video, wall + ahead[sound], wall);
            ASSERT_LT(out, wall + 75000) << "round " << round;
        }
    }
}

TEST(TsConvertor, APauseOfTheStreamStays) {
    Line line;
    line.Put(line.video, 0, 0);
    EXPECT_EQ(line.Put(line.video, 60000, 60000), 60000);
    EXPECT_EQ(line.Put(line.video, 69000, 60000), 69000) << "a burst may run ahead";
}

TEST(TsConvertor, ALongPauseLeavesNoLead) {
    Line line;
    for (const int64_t ms : {0, 70000}) line.Put(line.audio, ms, ms);
    EXPECT_EQ(line.Put(line.audio, 79000, 78800), 79000);
}

// The sound's encoder gives out the last of before a pause with the first behind it.
TEST(TsConvertor, SoundThatWasHeldBackKeepsItsPlace) {
    struct {
        const char* what;
        int64_t pauseTo, stallTo;
    } cases[] = {{"a short pause", 10000, 0},
                 {"a long pause", 77000, 0},
                 {"a pause that begins in a stall", 31000, 19000}};
    for (const auto& c : cases) {
        Line line;
        const auto wall = [&](int64_t ms) { return ms < 5000 ? ms : std::max(ms, c.stallTo); };
        for (int64_t ms = 0; ms < c.pauseTo; ms += 20) {
            line.Put(line.video, 100 + ms, wall(ms));
            if (ms < 7000) line.Put(line.audio, 100 + ms, wall(ms));
        }
        EXPECT_EQ(line.Put(line.audio, 7100, wall(7000)), 7000) << c.what;
        for (int64_t ms = c.pauseTo; ms < c.pauseTo + 1000; ms += 20) {
            EXPECT_EQ(line.Put(line.audio, 100 + ms, ms), ms) << c.what;
            EXPECT_EQ(line.Put(line.video, 100 + ms, ms), ms) << c.what;
        }
    }
}

// The stream begins anew while the machine is busy: pictures overtake the first sound, which the
// encoder still holds.
TEST(TsConvertor, SoundThatWasHeldBackFindsItsPictures) {
    Line line;
    for (int64_t ms = 0; ms <= 10000; ms += 40) {
        line.Put(line.video, 100 + ms, ms);
        line.Put(line.audio, 100 + ms, ms < 9900 ? ms : 10550);
    }
    EXPECT_EQ(line.Put(line.video, 0, 10600), 10600);
    for (int64_t ms = 40; ms <= 120; ms += 40)
        EXPECT_EQ(line.Put(line.video, ms, 11600), 10600 + ms);
    EXPECT_EQ(line.Put(line.audio, 0, 10600), 10600);
}

// It begins anew while a buffer still holds its last pictures, and the sound is well ahead.
TEST(TsConvertor, PicturesThatWereHeldBackStayBesideTheirSound) {
    Line line;
    const auto put = [&line](auto medium, int64_t from, int64_t to, int64_t beginMs) {
        for (int64_t ms = from; ms < to; ms += 20)
            ASSERT_EQ(line.Put(medium, ms, beginMs + ms), beginMs + ms);
    };
    put(line.video, 0, 6000, 0);
    put(line.audio, 0, 10000, 0);
    put(line.audio, 0, 6000, 18000);
    put(line.video, 6000, 10000, 0);
    put(line.video, 0, 6000, 18000);
}

// Pictures stop for a while, some of them behind a stall of the connection, in a stream whose times
// jump before, during or after that. They come back beside the sound.
TEST(TsConvertor, MediaStayTogetherAcrossAPauseOfOne) {
    struct {
        const char* what;
        int64_t pauseFrom, pauseTo, jumpAt, jumpBy, stallFrom, stallTo;
    } cases[] = {{"long after a jump", 30000, 42000, 10000, -6800, 0, 0},
                 {"a jump back by as much", 10000, 19000, 15000, -9010, 0, 0},
                 {"a stall as it begins", 7000, 31000, 0, 0, 5000, 17000},
                 {"a stall and a jump", 7000, 18000, 8000, 2340000, 5000, 11000}};
    for (const auto& c : cases) {
        Line line;
        for (int64_t ms = 0; ms < 60000; ms += 40) {
            const int64_t wall = ms >= c.stallFrom && ms < c.stallTo ? c.stallTo : ms;
            const int64_t time = 100000 + ms + (ms >= c.jumpAt ? c.jumpBy : 0);
            const int64_t sound = line.Put(line.audio, time, wall);
            if (ms >= c.pauseFrom && ms < c.pauseTo) continue;
            const int jitter = ms % 3 * 5;
            ASSERT_NEAR(double(line.Put(line.video, time + jitter, wall)), double(sound), 60)
                << c.what << ", at " << ms;
        }
    }
}

// Pictures step back alone, and then the whole stream does.
TEST(TsConvertor, MediaWithClocksOfTheirOwnStayTogether) {
    Line line;
    for (int64_t ms = 0; ms < 30000; ms += 40) {
        const int64_t time = 100000 + ms - (ms < 20000 ? 0 : 50000);
        const int64_t picture = line.Put(line.video, time - (ms < 10000 ? 0 : 4000), ms);
        ASSERT_NEAR(double(line.Put(line.audio, time, ms)), double(picture), 60) << ms;
    }
}

// The camera is off for as long as the stream stepped back before. Then its pictures come later.
TEST(TsConvertor, APauseTakesNoJumpBack) {
    Line line;
    for (int64_t ms = 0; ms < 30000; ms += 40) {
        const int64_t time = 100000 + ms - (ms < 5000 ? 0 : 14000);
        const int64_t sound = line.Put(line.audio, time, ms);
        const int64_t late = ms < 20000 ? 0 : 200;
        if (ms >= 10000 && ms - late < 24000) continue;
        ASSERT_NEAR(double(line.Put(line.video, time - late, ms)), double(sound - late), 60) << ms;
    }
}

// A publisher begins anew after 10 s, and his sound comes behind his pictures.
TEST(TsConvertor, PicturesThatBeginARunStayBesideItsSound) {
    struct {
        const char* what;
        int64_t cameraFrom, stallTo, soundBehind;
    } cases[] = {{"first without his camera, then again with it", 24000, 0, 300},
                 {"as the connection stalls", 10000, 15000, 300},
                 {"with his sound further behind", 10000, 0, 2500}};
    for (const auto& c : cases) {
        Line line;
        int64_t picture = 0;
        const auto stamp = [&](int64_t ms) {
            return ms - (ms < 10000 ? 0 : ms < c.cameraFrom ? 10000 : c.cameraFrom);
        };
        for (int64_t ms = 0; ms < 40000; ms += 20) {
            const int64_t wall = ms < 10000 ? ms : std::max(ms, c.stallTo);
            const bool isOff = ms >= 10000 && ms < c.cameraFrom;
            if (!isOff && ms % 40 == 0) picture = line.Put(line.video, stamp(ms), wall);
            const int64_t behind = ms < 10300 ? 300 : c.soundBehind;
            if (ms < 300 || (ms >= 10300 && ms < 10000 + behind)) continue;
            const int64_t sound = line.Put(line.audio, stamp(ms - behind), wall);
            if (isOff || ms < c.stallTo) continue;
            ASSERT_NEAR(double(picture), double(sound + behind), 100) << c.what << ", at " << ms;
        }
    }
}

// The stream begins anew with a picture, and then brings the sound of before it.
TEST(TsConvertor, SoundIsSoonBesideThePictureThatBeganARun) {
    Line line;
    for (int64_t ms = 0; ms <= 10000; ms += 20) {
        line.Put(line.video, 5000 + ms, ms);
        line.Put(line.audio, 5000 + ms, ms);
    }
    line.time.Reset();
    for (int64_t ms = 600; ms < 3000; ms += 20) {
        const int64_t picture = line.Put(line.video, ms, 9400 + ms);
        const int64_t sound = line.Put(line.audio, ms - 600, 9400 + ms);
        if (ms < 1300) continue;
        ASSERT_NEAR(double(sound), double(picture - 600), 50) << ms;
    }
}

// A camera's clock that jitters moves no picture far from its sound.
TEST(TsConvertor, JitterLeavesSoundAndPicturesTogether) {
    Line line;
    std::mt19937 random(1);
    for (int64_t ms = 1000; ms < 60000; ms += 16) {
        const int64_t sound = line.Put(line.audio, ms, ms);
        const int64_t jitter = int64_t(random() % 90) - 45;
        ASSERT_NEAR(double(line.Put(line.video, ms + jitter, ms)), double(sound), 100) << ms;
    }
}

TEST(TsConvertor, AMediumMayBeginBeforeTheOther) {
    for (const auto& [earlier, expected] : {std::pair(1500, -1500), {3000, 20}}) {
        Line line;
        line.Put(line.audio, 100000, 0);
        EXPECT_EQ(line.Put(line.video, 100000 - earlier, 0), expected);
        EXPECT_EQ(line.Put(line.video, 100040 - earlier, 40), expected + 40);
    }
}

TEST(TsConvertor, WhatStepsBackALittleStillRises) {
    const struct {
        const char* what;
        int64_t ts, wallMs, expected;  // of the frame after those of 1000 and 1023
    } cases[] = {{"in time", 1046, 1046, 1046},
                 {"same time again", 1023, 1046, 1023},
                 {"back", 1018, 1044, 1024},
                 {"back after a stall", 1018, 4000, 1024}};
    for (const auto& c : cases) {
        Line line;
        for (int64_t ms : {0, 1000, 1023}) line.Put(line.audio, ms, ms);
        EXPECT_EQ(line.Put(line.audio, c.ts, c.wallMs), c.expected) << c.what;
        EXPECT_EQ(line.Put(line.audio, 9000, 9000), 9000) << c.what;
    }
}

// Jitter, steps back and restarts leave no lead behind that adds up over a long record.
TEST(TsConvertor, RepairsDoNotAddUp) {
    const struct {
        const char* what;
        int64_t stepMs;  // of the stream behind its first second
        int jitterEvery, jitterMs;
    } cases[] = {{"jitter", 0, 50, 25},         {"much jitter", 0, 3, 25},
                 {"strays", 0, 100, 700},       {"restarted", -9000, 50, 25},
                 {"stepped back", -500, 7, 25}, {"steps back again and again", -900, 0, 0}};
    for (const auto& c : cases) {
        Line line;
        int64_t stream = 10000, last = 0;
        for (int64_t i = 0; i < 10000; ++i, stream += 20) {
            if (i == 50 || (c.jitterEvery == 0 && i % 50 == 0 && i > 0 && i < 500))
                stream += c.stepMs;
            const bool stray = c.jitterEvery && i % c.jitterEvery == 2;
            const int64_t out = line.Put(line.audio, stream - (stray ? c.jitterMs : 0), i * 20);
            ASSERT_GE(out, last) << c.what;
            last = out;
        }
        EXPECT_GT(last, 9999 * 20 - 1500) << c.what;
        EXPECT_LT(last, 9999 * 20 + 200) << c.what;
    }
}

}  // namespace
}  // namespace AVE
