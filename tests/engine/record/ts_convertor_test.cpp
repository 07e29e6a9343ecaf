#include "engine/record/ts_convertor.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace AVE {
namespace {

constexpr int64_t kMs = 10000;

// Audio and video of one stream, in ms.
struct Line {
    CTsConvertor time;
    CTsConvertor::Medium audio;
    CTsConvertor::Medium video;

    int64_t Put(CTsConvertor::Medium& medium, int64_t ms, int64_t wallMs) {
        const int64_t converted = time.Convert(ms * kMs, wallMs, medium);
        time.Passed(converted, wallMs, medium);
        return converted / kMs;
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
    for (const int64_t gapMs : {9900, 990}) {
        Line line;
        int64_t last = 0;
        for (int n = 0; n < 10000; ++n) last = line.Put(line.audio, n * gapMs, n / 5);
        EXPECT_LT(last, 75000) << gapMs;
        // The stream then behaves, and so does its time.
        for (int n = 1; n < 1000; ++n)
            EXPECT_NEAR(double(line.Put(line.audio, 99000000 + n * 40, 2000 + n * 40)),
                        double(last + n * 40), 100);
    }
    // A whole file that comes at once keeps its length.
    Line line;
    for (int n = 0; n < 10000; ++n) EXPECT_EQ(line.Put(line.audio, n * 40, n / 100), n * 40);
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

}  // namespace
}  // namespace AVE
