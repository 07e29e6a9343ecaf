/*
 * Checks the lines that vumolog_print hands to a hook: their layout, the threshold, the flood
 * limit, cutting and escaping. The tests share one capture on channel 1 and begin with Install,
 * which empties it. The level set with vumolog_set_level outlasts a test, so a test that changes
 * it must set it back.
 */
#include "base/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

#include "base/log_capture.h"
#include "base/thread.h"

using Log = CLogCapture<1>;

TEST(Log, LineHasDateThreadLevelAndSource) {
    Log::Install();
    std::thread([] {
        // The name belongs to the calling thread, so the line printed after the join still says
        // unnamed thread.
        vumothread_set_name("mt");
        vumolog_print(1, 1, "Impl", 120, "lost %d of %s", 3, "room");
    }).join();
    vumolog_print(1, 0, "Impl", 7, "x");

    const auto lines = Log::Lines();
    ASSERT_EQ(lines.size(), 2u);
    const std::string stamp = "\\[....-..-.. ..:..:..\\]\\[[0-9]{1,10}\\]";
    EXPECT_THAT(lines[0].text,
                testing::MatchesRegex(
                    stamp + "\\[error   \\]\\[mt:[0-9]+\\]\\[Impl:120\\]: lost 3 of room"));
    EXPECT_EQ(lines[0].message, "lost 3 of room");
    EXPECT_THAT(lines[1].text,
                testing::MatchesRegex(
                    stamp + "\\[important   \\]\\[unnamed thread:[0-9]+\\]\\[Impl:7\\]: x"));
}

TEST(Log, ThresholdAndUnknownChannelsDrop) {
    Log::Install();
    // Smaller numbers are more serious: at 2 a 2 passes and a 3 is dropped.
    vumolog_set_level(1, 2);
    vumolog_print(1, 3, "t", 1, "notice");
    vumolog_print(1, 2, "t", 1, "warning");
    vumolog_set_level(1, 4);
    EXPECT_EQ(vumolog_set_hook(5, [](esyslog_type, const char*, int, const char*, int) {}), 0);
    vumolog_print(5, 0, "t", 1, "nowhere");
    ASSERT_EQ(Log::Lines().size(), 1u);
    EXPECT_EQ(Log::Lines()[0].message, "warning");
}

TEST(Log, FirstHookStays) {
    Log::Install();
    errno = 0;
    EXPECT_EQ(vumolog_set_hook(1, [](esyslog_type, const char*, int, const char*, int) {}), EEXIST);
    EXPECT_EQ(errno, EEXIST);
    vumolog_print(1, 4, "t", 1, "still here");
    EXPECT_EQ(Log::Count("still here"), 1);
}

TEST(Log, APeerCanNotFloodIt) {
    Log::Install();
    for (int i = 0; i < 5000; ++i) vumolog_print(1, 3, "t", 1, "stream %d begins", i);
    // Level, tag and line are the same as in the loop, so the limit has to tell the formats apart.
    vumolog_print(1, 3, "t", 1, "another text");
    EXPECT_GE(Log::Lines().size(), 300u);
    // Two allowances of 300 make 600, and 3 further lines are tolerated.
    EXPECT_LE(Log::Lines().size(), 603u) << "when a minute has ended meanwhile";
    EXPECT_EQ(Log::Count("another text"), 1);
}

TEST(Log, LongLineIsCutBetweenCharacters) {
    Log::Install();
    vumolog_print(1, 4, "t", 1, "%s", std::string(20000, 'a').c_str());
    ASSERT_EQ(Log::Lines().size(), 1u);
    const auto ascii = Log::Lines()[0];
    EXPECT_EQ(ascii.text.size(), 10243u);
    EXPECT_TRUE(ascii.text.ends_with("a..."));

    // A two-byte character on the last two places.
    std::string message(10240 - 2 - (ascii.text.size() - ascii.message.size()), 'a');
    message += "\xc3\xa4 and more";
    vumolog_print(1, 4, "t", 1, "%s", message.c_str());
    const std::string cut = Log::Lines()[1].text;
    // The letters end at byte 10238 and the character would fill 10239 and 10240. It is dropped
    // whole, and the dots make 10241.
    EXPECT_EQ(cut.size(), 10241u);
    EXPECT_TRUE(cut.ends_with("a..."));
}

TEST(Log, StrangersMakeNoLinesAndSteerNoTerminal) {
    Log::Install();
    // Control characters become a backslash, an x and two hex digits, also C2 9B, which some
    // terminals take for the start of a command. The other multi-byte characters stay, and a
    // newline at the end is dropped.
    const struct {
        const char* text;
        const char* message;
    } cases[] = {
        {"a\n[2030-01-01 00:00:00] forged", "a\\x0a[2030-01-01 00:00:00] forged"},
        {"\x1b[2J\r\x7f", "\\x1b[2J\\x0d\\x7f"},
        {"\xc2\x9b[2J", "\\xc2\\x9b[2J"},
        {"J\xc3\xbcrgen \xe4\xbd\xa0", "J\xc3\xbcrgen \xe4\xbd\xa0"},
        {"brings its end along\n", "brings its end along"},
    };
    for (const auto& c : cases) {
        vumolog_print(1, 4, "t", 1, "%s", c.text);
        EXPECT_EQ(Log::Lines().back().message, c.message);
    }
    // Each byte grows to four characters, 36000 in all, so the cut must come after the escaping.
    vumolog_print(1, 4, "t", 1, "%s", std::string(9000, '\x1b').c_str());
    const std::string cut = Log::Lines().back().text;
    EXPECT_LE(cut.size(), 10243u);
    EXPECT_TRUE(cut.ends_with("..."));
}
