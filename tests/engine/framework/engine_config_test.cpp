/*
 * Checks that settings given as text can be read back as strings, switches and numbers, and that
 * log messages reach the callback with their level. The second of two settings of the same name
 * wins, and the default stands in for a name that was not set.
 */
#include "engine/framework/engine_config.h"

#include <gtest/gtest.h>

#include "engine/framework/log.h"

namespace AVE {
namespace {

TEST(EngineConfig, ReadsWhatWasSet) {
    CEngineConfig config;
    for (const char* text : {"a=1=2", "abc", "no=false", "No=False", "zero=0", "n=12abc", "twice=1",
                             "twice= 2", "empty=", "huge=99999999999"})
        config.SetConfig(text);
    config.SetConfig(nullptr);
    // Only the first '=' divides; a text without one is its own value.
    EXPECT_EQ(config.GetString("a", ""), "1=2");
    EXPECT_EQ(config.GetString("abc", ""), "abc");
    EXPECT_EQ(config.GetString("empty", "x"), "");
    EXPECT_EQ(config.GetString("absent", "x"), "x");
    // Just the lower-case "false" switches off; "False" and "0" count as on.
    EXPECT_FALSE(config.GetBool("no", true));
    EXPECT_TRUE(config.GetBool("No", false));
    EXPECT_TRUE(config.GetBool("zero", false));
    EXPECT_EQ(config.GetInt("n", 7), 12);
    // A value that is no number gives 0, not the default.
    EXPECT_EQ(config.GetInt("abc", 7), 0);
    EXPECT_EQ(config.GetInt("absent", 7), 7);
    EXPECT_EQ(config.GetInt("twice", 7), 2);
    EXPECT_EQ(config.GetInt("huge", 7), 2147483647);
    EXPECT_EQ(config.GetString("video_encoder_rc", ""), "ABR");
}

TEST(EngineLog, CutsLongMessagesForTheCallback) {
    // Static, because the callback captures nothing.
    static std::string text;
    static int lastLevel;
    SetLogCallback([](int level, const char* message) {
        lastLevel = level;
        text = message;
    });
    LogWithLevel(1, "%s", std::string(5000, 'x').c_str());
    EXPECT_EQ(text.size(), 2047u);
    EXPECT_EQ(lastLevel, 1);
    LogError("[ERROR] %d", 5);
    EXPECT_EQ(text, "[ERROR] 5");
    EXPECT_EQ(lastLevel, 0);
    SetLogCallback(nullptr);
}

}  // namespace
}  // namespace AVE
